/** The background of the conversation: a built-in pattern or the user's own picture. */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { userKey } from "../../modules/ovtools/other/ovStorage.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "./ovConst.ts";

export interface ChatBackground {
  type: "preset" | "custom";
  /** The name of a pattern, or a picture as a data URL. */
  src: string;
  mode: "tile" | "center" | "cover";
}

/** The choices of one user. Null means no background. */
interface Choices {
  default: ChatBackground | null;
  perChat: Record<string, ChatBackground | null>;
}

interface Nodes {
  /** Stays in place while the messages scroll. */
  canvas: HTMLElement;
  /** Scrolls with the messages of the open dialog. */
  frame(): HTMLElement | undefined;
}

export const presetFolder = "modules/ovtools/chatImages/backgrounds";

const modes = {
  tile: { repeat: "repeat", position: "left top", size: "auto" },
  center: { repeat: "no-repeat", position: "center", size: "contain" },
  cover: { repeat: "no-repeat", position: "center", size: "cover" },
};

const ownPicture = /^data:image\/jpeg;base64,[\w+/=]+$/;

export type OvChatBackground = ReturnType<typeof ovChatBackground>;

export function ovChatBackground(root: RootScope, { canvas, frame }: Nodes) {
  let choices: Choices = { default: null, perChat: {} };
  let owner = "";
  let loading: Promise<void> | undefined;
  let drawn: { background: string; frame: HTMLElement | undefined } | undefined;

  async function load(): Promise<void> {
    const stored = ovService.StringToObj((await root.Storage.COMMON.load("", "", ovConst.storageOpts.CHATBG)) ?? "");
    const known = ovService.isObject(stored) ? (stored as Partial<Choices>) : {};
    choices = { default: known.default ?? null, perChat: { ...known.perChat } };
  }

  function getFor(dialog: string): ChatBackground | null {
    const own = choices.perChat[dialog];
    return own === undefined ? choices.default : own;
  }

  /** Draws a background without saving it. */
  function preview(background: ChatBackground | null): void {
    const next = { background: JSON.stringify(background), frame: frame() };
    if (drawn?.background === next.background && drawn.frame === next.frame) return;
    for (const node of [canvas, drawn?.frame, next.frame]) node?.style.removeProperty("background");
    drawn = next;
    if (!background) return;
    const { type, src, mode } = background;
    const { repeat, position, size } = modes[mode] ?? modes.tile;
    const placement = `${position} / ${size} ${repeat}`;
    if (type === "preset") {
      const file = `${presetFolder}/${encodeURIComponent(src)}.svg`;
      next.frame?.style.setProperty("background", `url("${file}") ${placement} local`);
    } else if (ownPicture.test(src)) {
      const dim = "linear-gradient(var(--chatbg-dim), var(--chatbg-dim))";
      canvas.style.setProperty("background", `${dim}, url("${src}") ${placement}`);
    }
  }

  /** Draws the background of the dialog that was just opened. */
  async function apply(dialog: string): Promise<void> {
    const user = userKey();
    if (owner !== user) {
      owner = user;
      loading = load();
    }
    await loading;
    if (root.GetChatTypeID() === dialog) preview(getFor(dialog));
  }

  return {
    getFor,
    isFromDefault: (dialog: string) => choices.default !== null && choices.perChat[dialog] === undefined,
    apply,
    preview,
    /** Saves the background of one dialog, or the same one for all. */
    async commit(dialog: string, background: ChatBackground | null, forAll: boolean): Promise<void> {
      if (forAll) choices = { default: background, perChat: {} };
      else choices.perChat[dialog] = background;
      await root.Storage.COMMON.save("", "", ovConst.storageOpts.CHATBG, JSON.stringify(choices));
      await apply(root.GetChatTypeID());
    },
  };
}
