/** Colours the code in messages, a moment after they are drawn. The worker is started for the first of them. */
let worker: Worker | undefined;

/** Longer texts stay plain: finding out their language takes too long. */
const longest = 20_000;

export function colorCode(node: Element): void {
  const place = node.querySelector(".code_snippet");
  const code = place?.textContent ?? "";
  if (!place || !code || code.length > longest) return;
  const { port1: answer, port2: question } = new MessageChannel();
  answer.onmessage = ({ data }: MessageEvent<string>) => {
    place.innerHTML = data;
    answer.close();
  };
  worker ??= new Worker("build/codeColors.worker.js");
  worker.postMessage(code, [question]);
}
