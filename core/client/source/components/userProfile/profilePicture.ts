import { html, nothing, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { pictureAddress } from "../../../modules/ovtools/other/pictureData.ts";
import { ovConst } from "../../service/ovConst.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { readPictureFile } from "../../ui/pictureFile.ts";
import { text } from "../../ui/texts.ts";

interface Picture {
  uin: number;
  /** A data URL, or an empty string if there is no picture. */
  address: string;
}

const kinds = ["jpg", "jpeg", "png"];

/** The picture in the shown profile. Users can change their own. */
export function profilePicture(root: RootScope, draw: () => void) {
  let shown: Picture | undefined;

  function load(picture: Picture, loaded = (_checksum: number) => {}): void {
    root.SendCMDToServer([
      CMD.cs_get_uin_foto,
      ovConst.SessionID,
      picture.uin,
      ({ CRC32, Foto }) => {
        picture.address = CRC32 ? pictureAddress(Foto) : "";
        loaded(CRC32);
        draw();
      },
    ]);
  }

  async function upload(input: HTMLInputElement): Promise<void> {
    const [file] = input.files ?? [];
    input.value = "";
    const picture = shown;
    if (!file || !picture) return;
    try {
      send(picture, await readPictureFile(file, { kinds, fit: smallSize }));
    } catch (failure) {
      root.$broadcast("ErrorMsg", ["client", (failure as Error).message]);
    }
  }

  async function clear(): Promise<void> {
    const picture = shown;
    const question = { message: text("profile.askDeletePicture"), confirm: text("delete"), cancel: text("cancel") };
    if (!picture || !(await askConfirmation({ ...question, danger: true }))) return;
    send(picture, "");
  }

  function send(picture: Picture, address: string): void {
    sendReliably(root, () => {
      const { SessionID } = ovConst;
      picture.address = address;
      root.SendCMDToServer([CMD.cs_set_uin_foto, SessionID, address.slice(address.indexOf(",") + 1)]);
      // The server never answers this command, even if it refuses the picture. As it handles requests in order, the
      // picture that it returns next shows the result.
      load(picture, (Avatar) => {
        // The server may only tell others of the change.
        root.$broadcast("setAllUsersInfo", [[{ UIN: picture.uin, Avatar }], true]);
        // After a reconnect, this request is repeated before the picture is sent again.
        if (!address && !picture.address && SessionID === ovConst.SessionID) toast(text("profile.pictureDeleted"));
      });
      draw();
    });
  }

  return {
    show(uin: number): void {
      shown = { uin, address: "" };
      load(shown);
    },
    hide(): void {
      shown = undefined;
    },
    /** `more` is shown below the buttons of an editable picture. */
    draw(isEditable: boolean, more: Content): TemplateResult {
      const address = shown?.address;
      const buttons = html`<label class="ov-file-button">
          ${text("profile.uploadPicture")}
          <input
            type="file"
            id="uploadPhoto"
            accept=".jpg,.jpeg,.png"
            @change=${({ currentTarget }: Event) => void upload(currentTarget as HTMLInputElement)}
          />
        </label>
        <button type="button" class="ov-plain" ?disabled=${!address} @click=${clear}>${text("profile.clearPicture")}</button>
        ${more}`;
      return html`<div class="ov-profile-picture">
        ${address ? html`<img src=${address} alt="" />` : html`<span>${icon("user")}</span>`}
        ${isEditable ? buttons : nothing}
      </div>`;
    },
  };
}

/** Returns the size to which a picture is reduced, as pictures are only shown small. */
function smallSize(width: number, height: number): [width: number, height: number] {
  const { w, h } = ovConst.userFoto;
  if (width <= w && height <= h) return [width, height];
  return height <= width ? [w, (height * w) / width] : [(width * h) / height, h];
}
