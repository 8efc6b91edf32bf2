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

/** Prevents the window from leaving its page: links are passed to `openLink`. */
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
  // Pages from other hosts are blocked by the request guard, so a link to one would only leave an empty frame. It opens
  // outside instead.
  window.webContents.on("will-frame-navigate", async (event) => {
    const { url, frame, initiator, isMainFrame } = event;
    // The first address of a frame is set by the page around it, not by a link in the frame.
    if (isMainFrame || !frame || frame.frameTreeNodeId !== initiator?.frameTreeNodeId) return;
    if (/^(?:blob|data|about):/.test(url) || URL.parse(url)?.hostname === URL.parse(frame.url)?.hostname) return;
    event.preventDefault();
    if (await frame.executeJavaScript("navigator.userActivation.isActive")) openLink(url);
  });
}

/**
 * Asks the user before leaving a server page with unsaved changes. Browsers do so themselves, but Electron silently
 * stays on the page. Doesn't ask when the program is closing.
 */
export function askBeforeLeaving({ dialog }: Pick<Shell, "dialog">, window: BrowserWindow): void {
  let isClosing = false;
  window.on("close", ({ defaultPrevented }) => {
    isClosing = !defaultPrevented;
  });
  window.webContents.on("will-prevent-unload", (event) => {
    const question = { message: ovLang(9), buttons: [ovLang(10), ovLang(6)], defaultId: 1, cancelId: 1 };
    // The dialog blocks the host. If the window isn't focused, the user may be away, and the page stays without asking.
    const isAgreed = (): boolean => window.isFocused() && dialog.showMessageBoxSync(window, question) === 0;
    if (isClosing || isAgreed()) event.preventDefault();
  });
}

/**
 * Chromium's error for an unknown certificate authority, and the results that accept a certificate or keep Chromium's
 * own decision.
 */
const unknownAuthority = -202;
const accepted = 0;
const asFound = -3;

/**
 * Accepts certificates of the chat server that the host trusts but Chromium doesn't, because the host knows more
 * authorities. The host connects to the server itself, checks the certificate, and compares it with the one that
 * Chromium received.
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
 * Blocks requests and responses that the client doesn't need. A session has only one listener of each kind, so no other
 * module may install one: it would silently replace this guard.
 */
export function guardRequests(window: BrowserWindow, host: HostContext, myUIN: () => number | undefined): void {
  const { webRequest } = window.webContents.session;
  const embedsAllowed = (): boolean => Number(host.settings.client_settings.EmbedSocialSnippets) === 1;

  const checkRequest = (url: string): { cancel?: boolean; redirectURL?: string } => {
    const fresh = refreshFilesSid(url, host.settings.webPath.AliasFiles, myUIN());
    if (!fresh) return { cancel: true };
    const mapTiles = host.settings.client_settings.MapTiles;
    if (!isAllowedRequest(fresh, { server: OVServer.ipNode, embeds: embedsAllowed(), mapTiles })) {
      logGuardOnce(url, "host");
      return { cancel: true };
    }
    return fresh === url ? {} : { redirectURL: fresh };
  };
  webRequest.onBeforeRequest(({ url }, answer) => answer(failClosed(url, () => checkRequest(url))));

  const checkResponse = (url: string, headers: Record<string, string | string[]> = {}): { cancel?: boolean } => {
    // Social networks use formats that are blocked elsewhere. The user has chosen to allow them.
    if (!isNetworkUrl(url) || (embedsAllowed() && isEmbedUrl(url))) return {};
    const verdict = responseVerdict(headers);
    if (!verdict) return {};
    logGuardOnce(url, verdict);
    return { cancel: true };
  };
  webRequest.onHeadersReceived(({ url, responseHeaders }, answer) =>
    answer(failClosed(url, () => checkResponse(url, responseHeaders))),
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
 * Adds the context menu to a window: spelling, editing, and actions for the link or picture under the pointer. With
 * `picture`, the whole window counts as that picture.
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

  // In a chat, a picture is a small preview inside a link to the full file.
  const isSmall = /^data:/i.test(srcURL) || pictures.test(URL.parse(linkURL)?.pathname.toLowerCase() ?? "");
  const image = linkURL && isSmall ? linkURL : srcURL || linkURL;
  const { saveImage } = actions;
  // The host can't access pictures in the page's memory, and the client's own icons aren't worth saving.
  if (saveImage && target.mediaType === "image" && /^(?:https?|data):/i.test(image)) {
    if (items.length) items.push(separator);
    items.push({ label: ovLang(16), click: () => saveImage(image) });
  }
  return items;
}
