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
import { dateTimeField, ensureFuture } from "../../ui/dateTimeField.ts";
import { emptyState, icon, toolButton } from "../../ui/elements.ts";
import { checkbox, selectField } from "../../ui/fields.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { filePreview, picturePreview, withOwnName } from "../chatFiles/previews.ts";
import { type Attached, type BroadcastContent, createDelivery } from "./delivery.ts";
import { loadPeople } from "./people.ts";
import { Recipients } from "./recipients.ts";

const { RS, msgType } = CMD;
const lastMinute = [23, 55] as const;
/** Labels of the types, in the order of the server's numbers. */
const kinds = ["broadcast.plain", "broadcast.mustRead", "broadcast.mustReply"] as const;

/** Sends a notice to many users at once: its text, type, expiry date and recipients. */
export function createView(root: RootScope): View<"SendBroadcast"> {
  const draft = new PersistedText(root, "SendBroadcast");
  const storedFiles = new PersistedRecord<Attached[]>(root, "SendBroadcastFiles");
  const delivery = createDelivery(root, { onSent, onChange: draw });
  const unsent = new UnsentFiles(({ chatType }) => chatType === "SendBroadcast");
  const done = (_target: unknown, { Msg }: { Msg: string }) => attach(Msg);
  const manager = new DownloadUploadManager(root, { name: "SendBroadcast", done, unsent });
  manager.listen(root);
  void unsent.left([]).then((left) => manager.uploads.offerResend(left), console.warn);
  const recipients = new Recipients(draw, () => search?.applyPending());
  let container: HTMLElement | undefined;
  let search: ReturnType<typeof ovService.FilterFiled> | undefined;
  let kind = 1;
  let wantsReceipt = false;
  let expires: Date | undefined;
  let files: Attached[] = [];
  /** Whether the recipients have to be loaded again. They stay as they are while another page only covers this one. */
  let wasLeft = true;
  // From a page that covers this one, the user may go on to a dialog.
  root.$on("setChatViewAndTools", () => {
    if (wasLeft || root.GetChatType() === "SendBroadcast") return;
    wasLeft = true;
    // Frees memory, as a list may contain every registered user.
    recipients.sources = [];
  });
  /**
   * Author and recipients when the page was hidden. They are restored with the text in the field: if the user has looked
   * into a dialog meanwhile, its members must not get the text.
   */
  let chosenBefore: { user: string; uins: readonly number[] } | undefined;

  async function load(): Promise<void> {
    await Promise.all([draft.load("after"), storedFiles.load()]);
    files = storedFiles.value ?? files;
    draw();
    void delivery.resume();
  }

  function setFiles(next: Attached[]): void {
    files = next;
    if (files.length) storedFiles.keep(files);
    else storedFiles.forget();
    draw();
  }

  function attach(message: string): void {
    const file = readFileBody(message);
    if (!file || files.some(({ Hash }) => Hash === file.Hash)) return;
    const OriginalFileName = ovService.extractFileName(file.FileName);
    setFiles([...files, { OriginalFileName, Size: file.Size, Hash: file.Hash }]);
  }

  /** Number of file selections that aren't listed yet, as a busy host takes a while to find their paths. */
  let pendingSelections = 0;
  async function upload(chosen: readonly File[] | Promise<readonly File[]>): Promise<void> {
    pendingSelections++;
    try {
      await manager.uploads.uploadFiles(await chosen, msgType.FILE_NEW, { chatType: "SendBroadcast", ID: 0 });
    } finally {
      pendingSelections--;
    }
  }

  async function paste(event: ClipboardEvent): Promise<void> {
    const pasted = [...(event.clipboardData?.files ?? [])];
    const [first] = pasted;
    if (!first || !ovService.checkRights(RS.QAllowImagesInBroadcasts)) return;
    event.preventDefault();
    const area = event.currentTarget as HTMLTextAreaElement;
    const caption = event.clipboardData?.getData("text/plain") ?? "";
    const message = { field: area, before: area.value };
    const wording = { title: text("files.add"), confirm: text("ok") };
    const isPicture = pasted.length === 1 && first.type.startsWith("image/");
    const target = root.GetChatTypeID();
    const isConfirmed = isPicture
      ? await picturePreview(first, target, message, wording)
      : await filePreview(
          pasted.map(({ name }) => name),
          target,
          message,
          { wording },
        );
    if (isConfirmed) void upload(isPicture ? Promise.all([withOwnName(first)]) : pasted);
    // Copied spreadsheet cells contain a picture and their text.
    else if (caption) ovService.insertAtCursor(area, caption);
  }

  function send(): void {
    const written = draft.text.trim();
    if (!written) {
      toast(text("broadcast.empty"), "error");
      return;
    }
    if (!recipients.chosen.size || delivery.isAwaited || !ovConst.LoggedIn) return;
    if (pendingSelections || !manager.strip.isEmpty) {
      toast(text("broadcast.filesLeft"), "error");
      return;
    }
    const broadcast = {
      UsersList: [...recipients.chosen].sort((a, b) => a - b).join(),
      ActualTo: ovService.formatDate(ensureFuture(expires, ...lastMinute), "dd.mm.yyyy.hh.nn"),
      MsgType: kind,
      ReadingNotify: wantsReceipt,
      Msg: toCrlf(written),
      Files: files,
    };
    delivery.send({ text: written, files }, broadcast);
  }

  function onSent({ text: written, files: sentFiles }: BroadcastContent): void {
    draft.removeSent(written);
    // Files that were attached since belong to the next broadcast.
    setFiles(files.filter(({ Hash }) => !sentFiles.some((file) => file.Hash === Hash)));
    toast(text("broadcast.sent"));
  }

  function draw(): void {
    if (container?.hidden !== false) return;
    drawFramePage(container, {
      title: html`${icon("bullhorn")} ${text("broadcast.send")}`,
      close: () => root.leavePage(),
      wide: true,
      body: html`${manager.strip.element}
        <div
          class="ov-send-broadcast"
          @keydown=${(event: KeyboardEvent) => {
            if (event.key !== "Enter" || !event.ctrlKey || event.repeat) return;
            // A typed time is applied when its field loses the focus.
            container?.querySelector("textarea")?.focus();
            send();
          }}
        >
          <div class="ov-card-form">${form()}</div>
          <div class="ov-recipients">
            ${search?.element}${checkbox(
              "onlyChosen",
              text("broadcast.onlyChosen"),
              recipients.onlyChosen,
              (checked) => {
                recipients.onlyChosen = checked;
              },
            )}${recipients.element}${recipients.isEmpty ? emptyState("search", text("contacts.notFound")) : nothing}
          </div>
        </div>`,
    });
  }

  function form(): TemplateResult {
    const count = recipients.chosen.size;
    return html`${selectField({
      id: "broadcastKind",
      label: text("broadcast.send"),
      choices: kinds.map((label, index) => ({ value: String(index), label: text(label) })),
      value: String(kind),
      choose(value) {
        kind = Number(value);
        draw();
      },
    })}
      ${dateTimeField("actualTo", text("broadcast.until"), ensureFuture(expires, ...lastMinute), (moment) => {
        expires = moment;
        draw();
      })}
      ${checkbox("readReceipt", text("broadcast.receipt"), wantsReceipt, (checked) => {
        wantsReceipt = checked;
      })}
      <textarea
        id="broadcastText"
        placeholder=${text("broadcast.placeholder")}
        aria-label=${text("broadcast.placeholder")}
        .value=${draft.text}
        @input=${({ target }: Event) => draft.keep((target as HTMLTextAreaElement).value)}
        @paste=${(event: ClipboardEvent) => void paste(event)}
      ></textarea>
      ${files.length ? html`<h4>${text("files.title")} [${files.length}]</h4>` : nothing} ${files.map(fileRow)}
      <div class="ov-page-buttons">
        <label class="ov-file-button">
          ${text("files.add")}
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
          ?disabled=${!count || delivery.isAwaited}
          @click=${({ detail }: MouseEvent) => {
            // By the second click of a double click, the text field may already be empty.
            if (detail < 2) send();
          }}
        >
          ${text("broadcast.send")}${count ? ` (${count})` : ""}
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
      ${toolButton({ icon: "trash-o", label: text("files.remove"), run: remove })}
    </div>`;
  }

  return {
    show(element) {
      container = element;
      search ??= ovService.FilterFiled({
        id: "filterRecipients",
        filter: (text) => recipients.filter(text),
        keyEvents: { [ovConst.keyCodes.adown]: () => recipients.focusRows() },
      });
      if (wasLeft) {
        wasLeft = false;
        recipients.onlyChosen = false;
        // Asked now: the text may have been sent since the page was left.
        const isBegun = draft.text.trim() !== "" || files.length > 0;
        loadPeople(root, recipients, isBegun && chosenBefore?.user === userKey() ? chosenBefore.uins : undefined);
      }
      void load();
      draw();
      element.querySelector("textarea")?.focus();
    },
    hide() {
      chosenBefore = { user: userKey(), uins: [...recipients.chosen] };
    },
  };
}
