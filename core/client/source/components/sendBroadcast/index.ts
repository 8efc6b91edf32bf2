import { html, nothing, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { DownloadUploadManager } from "../../../modules/ovtools/files/downloadUploadManager.ts";
import { UnsentFiles } from "../../../modules/ovtools/files/unsentFiles.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { userKey } from "../../../modules/ovtools/other/ovStorage.ts";
import { readFileBody } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toCrlf } from "../../service/outbox/outgoingBody.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PersistedRecord, PersistedText } from "../../service/persistedText.ts";
import type { View } from "../../service/views.ts";
import { dateTimeField, isInFuture } from "../../ui/dateTimeField.ts";
import { emptyState, icon, toolButton } from "../../ui/elements.ts";
import { checkbox, selectField } from "../../ui/fields.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { toast } from "../../ui/overlays.ts";
import { text, words } from "../../ui/texts.ts";
import { filePreview, picturePreview, withOwnName } from "../chatFiles/previews.ts";
import { type Attached, delivery, type Written } from "./delivery.ts";
import { loadPeople } from "./people.ts";
import { Recipients } from "./recipients.ts";

const { RS, msgType } = CMD;
const lastMinute = [23, 55] as const;
/** In the order of the server's numbers. */
const kinds = [634, 635, 636] as const;

/** A notice to many at once: what it says, how long it counts, and who gets it. */
export function createView(root: RootScope): View<"SendBroadcast"> {
  const draft = new PersistedText(root, "SendBroadcast");
  const keptFiles = new PersistedRecord<Attached[]>(root, "SendBroadcastFiles");
  const sending = delivery(root, { arrived, changed: draw });
  const unsent = new UnsentFiles(({ chatType }) => chatType === "SendBroadcast");
  const done = (_target: unknown, { Msg }: { Msg: string }) => attach(Msg);
  const manager = new DownloadUploadManager(root, { name: "SendBroadcast", done, unsent });
  manager.listen(root);
  void unsent.left([]).then((left) => manager.uploads.offer(left), console.warn);
  const recipients = new Recipients(draw);
  let place: HTMLElement | undefined;
  let field: HTMLElement | undefined;
  let kind = 1;
  let wantsReceipt = false;
  let expires: Date | undefined;
  let files: Attached[] = [];
  /** Whoever has only looked at a page that lay over this one comes back to the people whom he has chosen. */
  let wasLeft = true;
  // From there he may also go on to a dialog.
  root.$on("setChatViewAndTools", () => {
    if (wasLeft || root.GetChatType() === "SendBroadcast") return;
    wasLeft = true;
    // One of the lists may hold everybody who is registered.
    recipients.sources = [];
  });
  /** For whom the text in the field was begun, and by which user: the people of a dialog that he looks into don't get it. */
  let begunFor: { user: string; uins: readonly number[] } | undefined;

  async function load(): Promise<void> {
    await Promise.all([draft.load("after"), keptFiles.load()]);
    files = keptFiles.value ?? files;
    draw();
    void sending.resume();
  }

  function setFiles(next: Attached[]): void {
    files = next;
    if (files.length) keptFiles.keep(files);
    else keptFiles.forget();
    draw();
  }

  function attach(message: string): void {
    const file = readFileBody(message);
    if (!file || files.some(({ Hash }) => Hash === file.Hash)) return;
    const OriginalFileName = ovService.extractFileName(file.FileName);
    setFiles([...files, { OriginalFileName, Size: file.Size, Hash: file.Hash }]);
  }

  /** Of how many choices the strip doesn't know yet: a busy host takes a while to tell where files lie. */
  let choices = 0;
  async function upload(chosen: readonly File[] | Promise<readonly File[]>): Promise<void> {
    choices++;
    try {
      await manager.uploads.uploadFiles(await chosen, msgType.FILE_NEW, { chatType: "SendBroadcast", ID: 0 });
    } finally {
      choices--;
    }
  }

  async function paste(event: ClipboardEvent): Promise<void> {
    const pasted = [...(event.clipboardData?.files ?? [])];
    const [first] = pasted;
    if (!first || !ovService.checkRights(RS.QAllowImagesInBroadcasts)) return;
    event.preventDefault();
    const area = event.currentTarget as HTMLTextAreaElement;
    const caption = event.clipboardData?.getData("text/plain") ?? "";
    const insert = (text: string) => void ovService.insertAtCursor(area, text);
    const wording = { title: ovService.Lang(641), confirm: words.ok };
    const isPicture = pasted.length === 1 && first.type.startsWith("image/");
    const isMeant = isPicture
      ? await picturePreview(first, insert, wording)
      : await filePreview(
          pasted.map(({ name }) => name),
          { write: insert, wording },
        );
    if (isMeant) void upload(isPicture ? Promise.all([withOwnName(first)]) : pasted);
    // Copied cells come as their picture and their text.
    else if (caption) insert(caption);
  }

  function send(): void {
    const written = draft.text.trim();
    if (!written) {
      toast(ovService.Lang(645), "error");
      return;
    }
    if (!recipients.chosen.size || sending.isAwaited || !ovConst.LoggedIn) return;
    if (choices || !manager.strip.isEmpty) {
      toast(text("broadcast.filesLeft"), "error");
      return;
    }
    const broadcast = {
      UsersList: [...recipients.chosen].sort((a, b) => a - b).join(),
      ActualTo: ovService.formatDate(isInFuture(expires, ...lastMinute), "dd.mm.yyyy.hh.nn"),
      MsgType: kind,
      ReadingNotify: wantsReceipt,
      Msg: toCrlf(written),
      Files: files,
    };
    sending.send({ text: written, files }, broadcast);
  }

  function arrived({ text: written, files: gone }: Written): void {
    draft.removeSent(written);
    // What was attached since belongs to the next one, too.
    setFiles(files.filter(({ Hash }) => !gone.some((file) => file.Hash === Hash)));
    toast(ovService.Lang(642));
  }

  function draw(): void {
    if (place?.hidden !== false) return;
    drawFramePage(place, {
      title: html`${icon("bullhorn")} ${ovService.Lang(623)}`,
      close: () => root.leavePage(),
      wide: true,
      body: html`${manager.strip.element}
        <div
          class="ov-send-broadcast"
          @keydown=${(event: KeyboardEvent) => {
            if (event.key !== "Enter" || !event.ctrlKey || event.repeat) return;
            // A time that was typed counts when its field is left.
            place?.querySelector("textarea")?.focus();
            send();
          }}
        >
          <div class="ov-card-form">${form()}</div>
          <div class="ov-recipients">
            ${field}${checkbox("onlyChosen", ovService.Lang(630), recipients.onlyChosen, (checked) => {
              recipients.onlyChosen = checked;
            })}${recipients.element}${recipients.isEmpty ? emptyState("search", text("contacts.notFound")) : nothing}
          </div>
        </div>`,
    });
  }

  function form(): TemplateResult {
    const count = recipients.chosen.size;
    return html`${selectField({
      id: "broadcastKind",
      label: ovService.Lang(623),
      choices: kinds.map((label, index) => ({ value: String(index), label: ovService.Lang(label) })),
      value: String(kind),
      choose(value) {
        kind = Number(value);
        draw();
      },
    })}
      ${dateTimeField("actualTo", ovService.Lang(633), isInFuture(expires, ...lastMinute), (moment) => {
        expires = moment;
        draw();
      })}
      ${checkbox("readReceipt", ovService.Lang(637), wantsReceipt, (checked) => {
        wantsReceipt = checked;
      })}
      <textarea
        id="broadcastText"
        placeholder=${ovService.Lang(629)}
        aria-label=${ovService.Lang(629)}
        .value=${draft.text}
        @input=${({ target }: Event) => draft.keep((target as HTMLTextAreaElement).value)}
        @paste=${(event: ClipboardEvent) => void paste(event)}
      ></textarea>
      ${files.length ? html`<h4>${ovService.Lang(622)} [${files.length}]</h4>` : nothing} ${files.map(fileRow)}
      <div class="ov-page-buttons">
        <label class="ov-file-button">
          ${ovService.Lang(641)}
          <input
            type="file"
            multiple
            @change=${({ currentTarget }: Event) => {
              const input = currentTarget as HTMLInputElement;
              void upload([...(input.files ?? [])]);
              input.value = "";
            }}
          />
        </label>
        <button
          type="button"
          id="sendBroadcast"
          class="ov-primary"
          ?data-unsaved=${count > 0}
          ?disabled=${!count || sending.isAwaited}
          @click=${({ detail }: MouseEvent) => {
            // The field may be empty again before the second half of a double click.
            if (detail < 2) send();
          }}
        >
          ${ovService.Lang(623)}${count ? ` (${count})` : ""}
        </button>
      </div>`;
  }

  function fileRow(file: Attached): TemplateResult {
    const remove = () => {
      setFiles(files.filter((other) => other !== file));
    };
    return html`<div class="ov-item ov-person-row">
      ${icon("file-o")}<b class="ov-cut">${file.OriginalFileName}</b>
      <span class="ov-item-time">${ovService.formatFileSize(file.Size)}</span>
      ${toolButton({ icon: "trash-o", label: ovService.Lang(644), run: remove })}
    </div>`;
  }

  return {
    show(element) {
      place = element;
      field ??= ovService.FilterFiled({
        id: "filterRecipients",
        filter: (text) => recipients.filter(text),
        keyEvents: { [ovConst.keyCodes.adown]: () => recipients.focusRows() },
      }).element;
      if (wasLeft) {
        wasLeft = false;
        recipients.onlyChosen = false;
        loadPeople(root, recipients, begunFor?.user === userKey() ? begunFor.uins : undefined);
      }
      void load();
      draw();
      element.querySelector("textarea")?.focus();
    },
    hide() {
      const isBegun = draft.text.trim() !== "" || files.length > 0;
      begunFor = isBegun ? { user: userKey(), uins: [...recipients.chosen] } : undefined;
    },
  };
}
