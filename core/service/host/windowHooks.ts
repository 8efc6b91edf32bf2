import { X509Certificate } from "node:crypto";
import type { BrowserWindow, ContextMenuParams, MenuItemConstructorOptions } from "electron";
import { error, messageOf, reason, warn } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { ovServerURL } from "../text.ts";
import { ovLang } from "../textTables.ts";
import { checkedCertificate } from "../tools/webRequest.ts";
import type { HostContext } from "./handlers.ts";
import { pictures } from "./linkRoutes.ts";
import { refreshFilesSid } from "./links.ts";
import { isAllowedRequest, isEmbedUrl, isNetworkUrl, responseVerdict, stripHost } from "./netGuard.ts";
import type { Shell } from "./program.ts";

/** The page never leaves its window: every link goes to `openLink`. */
export function guardNavigation(window: BrowserWindow, openLink: (address: string) => void): void {
  window.webContents.on("will-navigate", (event) => {
    if (event.url === window.webContents.getURL()) return;
    event.preventDefault();
    openLink(event.url);
  });
  window.webContents.setWindowOpenHandler(({ url }) => {
    openLink(url);
    return { action: "deny" };
  });
  // Pages of other hosts have no place in here: a link to them would leave the user without the page and without them.
  window.webContents.on("will-frame-navigate", async (event) => {
    const { url, frame, initiator, isMainFrame } = event;
    // What a page within a page shows at first is chosen by the one around it.
    if (isMainFrame || !frame || frame.frameTreeNodeId !== initiator?.frameTreeNodeId) return;
    if (/^(?:blob|data|about):/.test(url) || URL.parse(url)?.hostname === URL.parse(frame.url)?.hostname) return;
    event.preventDefault();
    if (await frame.executeJavaScript("navigator.userActivation.isActive")) openLink(url);
  });
}

/**
 * A page of the server that holds something unsaved can stop its user from leaving it. Browsers then ask him; Electron stays
 * there without a word. Whoever ends the program is not asked.
 */
export function askBeforeLeaving({ dialog }: Pick<Shell, "dialog">, window: BrowserWindow): void {
  let isClosing = false;
  window.on("close", ({ defaultPrevented }) => {
    isClosing = !defaultPrevented;
  });
  window.webContents.on("will-prevent-unload", (event) => {
    const question = { message: ovLang(9), buttons: [ovLang(10), ovLang(6)], defaultId: 1, cancelId: 1 };
    // The host stands still until the answer, so a page that moves on by itself asks nobody who is away.
    const isAgreed = (): boolean => window.isFocused() && dialog.showMessageBoxSync(window, question) === 0;
    if (isClosing || isAgreed()) event.preventDefault();
  });
}

/** What the browser finds when it doesn't know who has issued a certificate; and the answers that accept it, or leave it at that. */
const unknownAuthority = -202;
const accepted = 0;
const asFound = -3;

/**
 * The host trusts more authorities than the browser does. When that doesn't know the chat server's, the host has the server
 * show its certificate to itself, and accepts the one that it has checked.
 */
export function acceptTrustedCertificates({ webContents }: Pick<BrowserWindow, "webContents">): void {
  const isChecked = async (certificate: string): Promise<boolean> =>
    new X509Certificate(certificate).fingerprint256 === (await checkedCertificate(ovServerURL())).fingerprint256;
  webContents.session.setCertificateVerifyProc(async ({ hostname, certificate, errorCode }, answer) => {
    const isInDoubt = errorCode === unknownAuthority && stripHost(hostname) === stripHost(OVServer.ipNode);
    const isGood = isInDoubt && (await isChecked(certificate.data).catch((failure) => warn(messageOf(failure))));
    answer(isGood ? accepted : asFound);
  });
}

/**
 * Holds back requests and responses that the client has no use for. A session keeps one listener of each kind, so no
 * other part may install its own: it would silently take this one's place.
 */
export function guardRequests(window: BrowserWindow, host: HostContext, myUIN: () => number | undefined): void {
  const { webRequest } = window.webContents.session;
  const embedsAllowed = (): boolean => Number(host.settings.client_settings.EmbedSocialSnippets) === 1;

  const judgeRequest = (url: string): { cancel?: boolean; redirectURL?: string } => {
    const fresh = refreshFilesSid(url, host.settings.webPath.AliasFiles, myUIN());
    if (!fresh) return { cancel: true };
    const mapTiles = host.settings.client_settings.MapTiles;
    if (!isAllowedRequest(fresh, { server: OVServer.ipNode, embeds: embedsAllowed(), mapTiles })) {
      logGuardOnce(url, "host");
      return { cancel: true };
    }
    return fresh === url ? {} : { redirectURL: fresh };
  };
  webRequest.onBeforeRequest(({ url }, answer) => answer(failClosed(url, () => judgeRequest(url))));

  const judgeResponse = (url: string, headers: Record<string, string | string[]> = {}): { cancel?: boolean } => {
    // The hosts of the embeds send what this guard stops elsewhere; allowing them is the user's choice.
    if (!isNetworkUrl(url) || (embedsAllowed() && isEmbedUrl(url))) return {};
    const verdict = responseVerdict(headers);
    if (!verdict) return {};
    logGuardOnce(url, verdict);
    return { cancel: true };
  };
  webRequest.onHeadersReceived(({ url, responseHeaders }, answer) =>
    answer(failClosed(url, () => judgeResponse(url, responseHeaders))),
  );
}

function failClosed<Verdict extends { cancel?: boolean }>(
  url: string,
  judge: () => Verdict,
): Verdict | { cancel: true } {
  try {
    return judge();
  } catch (failure) {
    error(reason(failure));
    logGuardOnce(url, "error");
    return { cancel: true };
  }
}

const guardLogged = new Set<string>();

function logGuardOnce(url: string, why: string): void {
  const host = URL.parse(url)?.host ?? url.slice(0, 200);
  const line = `${why} ${host}`;
  if (guardLogged.has(line)) return;
  guardLogged.add(line);
  warn(`CVE-2026-111497 guard: ${line}`);
}

/**
 * Right-click menu of a window: spelling, editing, and what lies under the pointer. In a window that is there for a picture
 * this one lies everywhere.
 */
export function attachContextMenu(
  shell: Shell,
  window: BrowserWindow,
  savePicture: (address: string) => Promise<void>,
  picture?: string,
): void {
  const contents = window.webContents;
  contents.on("context-menu", (_event, target) => {
    const found = picture ? { ...target, mediaType: "image" as const, srcURL: picture } : target;
    const items = menuFor(found, {
      correct: (word) => contents.replaceMisspelling(word),
      learn: (word) => contents.session.addWordToSpellCheckerDictionary(word),
      copy: (text) => shell.clipboard.writeText(text),
      saveImage: (address) => void savePicture(address).catch((failure) => error(reason(failure))),
    });
    if (items.length) shell.Menu.buildFromTemplate(items).popup({ window });
  });
}

export type MenuTarget = Pick<
  ContextMenuParams,
  | "misspelledWord"
  | "dictionarySuggestions"
  | "isEditable"
  | "editFlags"
  | "selectionText"
  | "linkURL"
  | "mediaType"
  | "srcURL"
>;
export interface MenuActions {
  correct(word: string): void;
  learn(word: string): void;
  copy(text: string): void;
  saveImage?: ((address: string) => void) | undefined;
}

export function menuFor(target: MenuTarget, actions: MenuActions): MenuItemConstructorOptions[] {
  const items: MenuItemConstructorOptions[] = [];
  const separator: MenuItemConstructorOptions = { type: "separator" };
  const { misspelledWord, dictionarySuggestions, editFlags, linkURL, srcURL } = target;
  if (misspelledWord) {
    items.push(...dictionarySuggestions.map((word) => ({ label: word, click: () => actions.correct(word) })));
    if (items.length) items.push(separator);
    items.push({ label: ovLang(14), click: () => actions.learn(misspelledWord) }, separator);
  }
  if (target.isEditable) {
    items.push(
      { role: "cut", label: ovLang(11), enabled: editFlags.canCut },
      { role: "copy", label: ovLang(12), enabled: editFlags.canCopy },
      { role: "paste", label: ovLang(13), enabled: editFlags.canPaste },
    );
  } else if (target.selectionText) {
    items.push({ role: "copy", label: ovLang(12) });
  }
  if (linkURL) items.push({ label: ovLang(15), click: () => actions.copy(linkURL) });

  // In a conversation a picture is a small one inside the link to its file.
  const isSmall = /^data:/i.test(srcURL) || pictures.test(URL.parse(linkURL)?.pathname.toLowerCase() ?? "");
  const image = linkURL && isSmall ? linkURL : srcURL || linkURL;
  const { saveImage } = actions;
  // The host has no access to pictures of the page's own memory, and the client's own icons are no content.
  if (saveImage && target.mediaType === "image" && /^(?:https?|data):/i.test(image)) {
    if (items.length) items.push(separator);
    items.push({ label: ovLang(16), click: () => saveImage(image) });
  }
  return items;
}
