import { html, nothing, render, type TemplateResult } from "lit";
import { toolbarActions } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ToolName, WindowName } from "../../service/views.ts";
import { actionButtons } from "../../ui/actionButtons.ts";
import { cardList } from "../../ui/cards.ts";
import { panelHead, toolButton } from "../../ui/elements.ts";
import { resizer } from "../../ui/resizer.ts";
import { text } from "../../ui/texts.ts";
import { tools } from "../views.ts";
import type { LeftColumn } from "./leftColumn.ts";
import type { RightSide } from "./rightSide.ts";

/** State of the window's columns. Other units add their views to the containers in them. */
export interface WrapperState {
  leftShown: boolean;
  leftWidth: number;
  rightWidth: number;
  left: LeftColumn;
  right: RightSide;
}

export interface WrapperActions {
  resize(side: "left" | "right", width: number): void;
  /** Called when the button of a tool is clicked. */
  press(tool: ToolName): void;
  openWindow(name: WindowName): void;
  pin(tool: ToolName): void;
  close(): void;
}

const { left, center, right } = ovConst.containers;
const byId = (id: string) => () => document.getElementById(id);

export function drawWrapper(host: HTMLElement, state: WrapperState, actions: WrapperActions): void {
  const { offered, shown, isNarrow, windows } = state.right;
  const added = actionButtons(toolbarActions, "plugins", undefined);
  render(
    html`<aside id="leftSide" style="width: ${state.leftWidth}px" ?hidden=${!state.leftShown}>
        ${state.left.head()}
        <div id=${left} class="ov-views"></div>
        ${state.leftShown ? cardList() : nothing}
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
      <nav id="rightToolbarChatWrapper" ?hidden=${!offered.length && !windows.length && !added.length}>
        ${offered.map((tool) =>
          toolButton({
            id: `btn_${tool}`,
            icon: tools[tool].button.icon,
            label: tools[tool].button.label(),
            pressed: tool === shown,
            run: () => actions.press(tool),
          }),
        )}
        ${windows.map(({ name, button }) =>
          toolButton({
            id: `btn_${name}`,
            icon: button.icon,
            label: button.label(),
            run: () => actions.openWindow(name),
          }),
        )}
        ${added}
      </nav>
      ${state.leftShown ? nothing : cardList()}`,
    host,
  );
}

function toolHead(tool: ToolName, state: WrapperState, actions: WrapperActions): TemplateResult {
  const { button, title, pinnable } = tools[tool];
  return panelHead(
    (title ?? button.label)(),
    toolButton({
      id: `pin${tool}`,
      icon: "thumb-tack",
      label: text("tool.pin"),
      pressed: state.right.pinned === tool,
      hidden: !pinnable,
      run: () => actions.pin(tool),
    }),
    toolButton({ icon: "times", label: text("tool.close"), run: actions.close }),
  );
}
