import { html, render } from "lit";
import { ovConst } from "../../service/ovConst.ts";

/** The columns of the window. What stands in them are views of other units, which put themselves into the containers. */
export interface WrapperState {
  leftShown: boolean;
}

const { left, center, right } = ovConst.containers;

export function drawWrapper(host: HTMLElement, state: WrapperState): void {
  render(
    html`<aside id="leftSide" ?hidden=${!state.leftShown}><div id=${left} class="ov-views"></div></aside>
      <main id=${center} class="ov-views"></main>
      <aside id="rightSide" hidden><div id=${right} class="ov-views"></div></aside>`,
    host,
  );
}
