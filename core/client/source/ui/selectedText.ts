/**
 * Returns the selected text of the page. The browser leaves out pictures, so emoji get their names as text meanwhile.
 */
export function selectedText(): string {
  const selection = getSelection();
  if (!selection?.rangeCount) return "";
  const range = selection.getRangeAt(0).cloneRange();
  const names = [...document.querySelectorAll<HTMLImageElement>("img[alt]")]
    .filter((picture) => selection.containsNode(picture))
    .map((picture) => {
      const name = new Text(picture.alt);
      picture.before(name);
      return name;
    });
  if (!names.length) return selection.toString();
  // Inserting text shrinks the selection to what follows the first picture, so it is restored.
  selection.removeAllRanges();
  selection.addRange(range);
  const text = selection.toString();
  for (const name of names) name.remove();
  return text;
}
