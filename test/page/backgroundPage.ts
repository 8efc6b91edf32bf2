import { prepareCustomImage } from "../../core/client/source/components/chatBackground/ownPicture.ts";
import { ovChatBackground } from "../../core/client/source/service/ovChatBackground.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import type { RootScope } from "../../core/client/modules/ovtools/other/ovComponents.ts";

const frames = new Map(["UIN-1", "UIN-2"].map((id) => [id, document.createElement("div")]));
const canvas = document.createElement("div");
let open = "UIN-1";
let stored: unknown = "not a record";
const COMMON = {
  load: async () => stored,
  save: async (_server: string, _user: string, _name: string, value: unknown) => {
    stored = value;
  },
};
const root = { Storage: { COMMON }, GetChatTypeID: () => open } as unknown as RootScope;
const start = () => ovChatBackground(root, { canvas, frame: () => frames.get(open) });

/** Returns the first characters of the address of a dialog's background. */
async function behind(backgrounds: ReturnType<typeof start>, dialog: string): Promise<string> {
  open = dialog;
  await backgrounds.apply(dialog);
  return [frames.get(dialog), canvas]
    .map((node) => /[\w-]+\.svg|data:\w+/.exec(node?.style.background ?? "")?.[0] ?? "")
    .join("|");
}

async function picture(name: string, width: number, height: number): Promise<File> {
  const drawing = new OffscreenCanvas(width, height);
  drawing.getContext("2d");
  return new File([await drawing.convertToBlob({ type: "image/png" })], name);
}

const tools = { start, behind, picture, prepareCustomImage };
export type BackgroundPage = typeof tools;
Object.assign(globalThis, tools);
