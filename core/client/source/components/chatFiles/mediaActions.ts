import type { BundleDownload, DownloadFile } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { bundleToDownload } from "../../../modules/ovtools/files/ovBundleFilesWriter.ts";
import { showInFolder } from "../../../modules/ovtools/files/showInFolder.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type ChosenMessage, messageActions } from "../../service/contributionPoints.ts";
import { text } from "../../ui/texts.ts";

/** Downloads files of the server. */
interface FetchFiles {
  downloadUrl(url: string, file: DownloadFile): void;
  openDownloadUrl(url: string, file: DownloadFile): void;
  downloadBundle(bundle: BundleDownload): void;
}

/** Adds the menu entries and click handlers for pictures and files in messages. */
export function addMediaActions(root: RootScope, withFiles: (use: (files: FetchFiles) => void) => void): void {
  const download = (link: Element) => withFiles((files) => files.downloadUrl(...fileOf(root, link)));
  const open = (link: Element) => withFiles((files) => files.openDownloadUrl(...fileOf(root, link)));

  function show(link: Element): void {
    const [, { hash = "", uin, filePath }] = fileOf(root, link);
    void showInFolder(hash, uin, filePath);
  }

  const media = { group: "media" } as const;
  const onMedia =
    (act: (link: Element) => void) =>
    ({ media }: ChosenMessage) =>
      media && act(media);
  messageActions.add({
    ...media,
    id: "msgMenuOpenMedia",
    icon: "external-link",
    label: () => text("open"),
    fits: ({ media }) => media !== undefined && !isMissing(media),
    // An open menu blocks clicks outside of it, so this runs after it has closed.
    run: onMedia((link) => void setTimeout(() => (link as HTMLElement).click())),
  });
  messageActions.add({
    ...media,
    id: "msgMenuDownloadFile",
    icon: "download",
    label: () => text("download"),
    fits: ({ media }) => media !== undefined && !isMissing(media),
    run: onMedia(download),
  });
  messageActions.add({
    ...media,
    id: "msgMenuShowInFolder",
    icon: "folder-open-o",
    label: () => text("files.showInFolder"),
    fits: ({ media }) => media !== undefined,
    run: onMedia(show),
  });
  messageActions.add({
    ...media,
    id: "msgMenuCopyImageLink",
    icon: "link",
    right: CMD.RS.QSecurityAllowChatTextSelect,
    label: () => text("copyLink"),
    fits: ({ media }) => media?.matches(".chatImage") === true && !isMissing(media),
    run: ({ media }) => media && void ovService.copyTextToClipboard(media.dataset.address ?? ""),
  });

  Object.assign(root.inChatClick, {
    openOrDownloadFile(link: Element, event: MouseEvent) {
      event.preventDefault();
      open(link);
    },
    ovPlayer__download(button: Element) {
      const media = button.closest(".ovPlayer")?.querySelector(".ovPlayer__el");
      if (media) download(media);
    },
    bundleFilesDownloadAll(button: Element) {
      const bundle = bundleToDownload(button);
      if (bundle) withFiles((files) => files.downloadBundle(bundle));
    },
    downloadFile: (button: Element) => download(linkBeside(button)),
    openInFolder: (button: Element) => show(linkBeside(button)),
    openFolder: (link: Element) => tellHost(CMD.ce_file_open_folder, link.getAttribute("filepath") ?? ""),
  } satisfies typeof root.inChatClick);
}

/** Whether a picture isn't available yet: it gets its address when the server reports that the file is there. */
const isMissing = (link: HTMLAnchorElement): boolean => link.matches(".chatImage:not([data-address])");

const linkBeside = (button: Element): Element => button.parentElement?.querySelector("a") ?? button;

/** Returns the file that a link or picture describes, with its URL for this session. */
function fileOf(root: RootScope, link: Element): [url: string, file: DownloadFile] {
  const source = link.querySelector(":scope > img[hash]") ?? link;
  const read = (name: string) => source.getAttribute(name) ?? "";
  const hash = read("hash");
  const uin = Number(read("uin"));
  const path = read("filepath") || read("fileName");
  const name = ovService.extractFileName(path);
  // A path is only valid on the computer of the user who sent the message.
  const isOwn = ovService.IM(uin) && ovService.IM(Number(link.closest(".msgWrap")?.getAttribute("uin")));
  return [
    ovService.getFileDownloadUrl(hash, name),
    {
      hash,
      uin,
      displayName: read("nick") || root.getDisplayName(uin),
      filePath: isOwn ? path : name,
      fileDT: read("filedt") || read("dt"),
      size: Number(read("filesize")),
    },
  ];
}
