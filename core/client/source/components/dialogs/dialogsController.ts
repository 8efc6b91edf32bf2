import { html, render } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { registerView } from "../chatWrapper/views.ts";

/** The panel on the left: the user's conferences and private dialogs. */
export function dialogsController(root: RootScope): void {
  registerView(root, "Dialogs", {
    show: (place) => render(html`<div class="ov-panel"></div>`, place),
  });
}
