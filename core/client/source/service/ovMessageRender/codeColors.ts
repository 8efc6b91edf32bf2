/**
 * Syntax highlighting for code in messages, done in a worker after they are drawn. The worker is started when first
 * needed.
 */
let worker: Worker | undefined;

/** Longer texts stay plain: detecting their language takes too long. */
const maxLength = 20_000;

export function colorCode(node: Element): void {
  const snippet = node.querySelector(".code_snippet");
  const code = snippet?.textContent ?? "";
  if (!snippet || !code || code.length > maxLength) return;
  const { port1: answer, port2: question } = new MessageChannel();
  answer.onmessage = ({ data }: MessageEvent<string>) => {
    snippet.innerHTML = data;
    answer.close();
  };
  worker ??= new Worker("build/codeColors.worker.js");
  worker.postMessage(code, [question]);
}
