import { html, render, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ToolName } from "../../service/views.ts";
import { panelHead, toolButton } from "../../ui/pieces.ts";
import { resizer } from "../../ui/resizer.ts";
import { text } from "../../ui/texts.ts";
import { ownHead } from "./ownHead.ts";
import type { RightSide } from "./rightSide.ts";
import { tools } from "./tools.ts";

/** The columns of the window. What stands in them are views of other units, which put themselves into the containers. */
export interface WrapperState {
  leftShown: boolean;
  leftWidth: number;
  rightWidth: number;
  right: RightSide;
}

export interface WrapperActions {
  resize(side: "left" | "right", width: number): void;
  /** A click on the button of a tool. */
  press(tool: ToolName): void;
  pin(tool: ToolName): void;
  close(): void;
}

const { left, center, right } = ovConst.containers;
const byId = (id: string) => () => document.getElementById(id);

export function drawWrapper(host: HTMLElement, root: RootScope, state: WrapperState, actions: WrapperActions): void {
  const { offered, shown, isNarrow } = state.right;
  render(
    html`<aside id="leftSide" style="width: ${state.leftWidth}px" ?hidden=${!state.leftShown}>
        ${ownHead(root)}
        <div id=${left} class="ov-views"></div>
      </aside>
      ${resizer({
        id: "leftSideResizer",
        axis: "x",
        label: text("window.resizeLeft"),
        sized: byId("leftSide"),
        hidden: !state.leftShown,
        resize: (width) => actions.resize("left", width),
      })}
      <main id=${center} class="ov-views"></main>
      ${resizer({
        id: "rightSideResizer",
        axis: "x",
        label: text("window.resizeRight"),
        sized: byId("rightSide"),
        behind: true,
        hidden: !shown || isNarrow,
        resize: (width) => actions.resize("right", width),
      })}
      <aside id="rightSide" style="width: ${state.rightWidth}px" ?data-over=${isNarrow} ?hidden=${!shown}>
        ${shown ? toolHead(shown, state, actions) : ""}
        <div id=${right} class="ov-views"></div>
      </aside>
      <nav id="rightToolbarChatWrapper" ?hidden=${!offered.length}>
        ${offered.map((tool) =>
          toolButton({
            id: `btn_${tool}`,
            icon: tools[tool].icon,
            label: ovService.Lang(tools[tool].label),
            pressed: tool === shown,
            run: () => actions.press(tool),
          }),
        )}
      </nav>`,
    host,
  );
}

function toolHead(tool: ToolName, state: WrapperState, actions: WrapperActions): TemplateResult {
  return panelHead(
    ovService.Lang(tools[tool].title),
    toolButton({
      id: `pin${tool}`,
      icon: "thumb-tack",
      label: ovService.Lang(511),
      pressed: state.right.pinned === tool,
      hidden: !tools[tool].pinnable,
      run: () => actions.pin(tool),
    }),
    toolButton({ icon: "times", label: text("tool.close"), run: actions.close }),
  );
}
