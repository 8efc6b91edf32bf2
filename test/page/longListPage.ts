import { html } from "lit";
import { LongList } from "../../core/client/source/ui/longList.ts";

declare global {
  var list: LongList<number>;
}

globalThis.list = new LongList<number>(
  20,
  (item) => html`<p tabindex="-1" style="height: 20px; margin: 0">${item}</p>`,
  (item) => item,
);
list.element.style.cssText = "height: 200px; overflow: auto";
list.items = Array.from({ length: 20_000 }, (_, index) => index);
document.body.append(list.element);
