/** What is marked on the page, as text. Smileys are pictures there, which the browser leaves out. */
export function markedText(): string {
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
  // The browser leaves out what has come before the first picture.
  selection.removeAllRanges();
  selection.addRange(range);
  const text = selection.toString();
  for (const name of names) name.remove();
  return text;
}
