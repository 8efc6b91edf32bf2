/*
 * Asks the chat server once whether a newer client exists and reduces every outcome to an offer.
 * The request runs only if the handshake module permits it; the body is then collected up to a
 * size limit and parsed by a helper that compares versions. Failures end in the same "none"
 * result, so callers needn't catch them.
 */
import { info, messageOf, warn } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { canUpdate } from "../session/handshake.ts";
import { getUpdateFilePath, ovServerURL, versionToInt } from "../text.ts";
import { ask, isTimeout } from "../tools/webRequest.ts";

/** The server's answer to the search for an update. */
export interface UpdateOffer {
  available: boolean;
  version: string | null;
}

const timeoutMs = 10_000;
/** In characters. */
const maxResponseLength = 4096;

/** Asks the server for a newer version of the client. Errors are logged and count as "none". */
export async function checkUpdate(): Promise<UpdateOffer> {
  const none = { available: false, version: null };
  if (!canUpdate()) return none;
  // Tells the catch block how far it got: a failed connection logs "request error", a broken body
  // "read error".
  let step = "request";
  try {
    const answer = await ask(`${ovServerURL()}${getUpdateFilePath()}?version=1`, { timeout: timeoutMs });
    step = "read";
    if (answer.statusCode !== 200) {
      // The body is never read here, so the response must be destroyed to release its connection.
      answer.destroy();
      warn(`checkUpdate: server answered ${answer.statusCode}`);
      return none;
    }
    let text = "";
    for await (const chunk of answer.setEncoding("utf8")) {
      text += chunk;
      // Leaving the loop closes the connection.
      if (text.length > maxResponseLength) return none;
    }
    return readOffer(text) ?? none;
  } catch (failure) {
    warn(isTimeout(failure) ? "checkUpdate: timeout" : `checkUpdate: ${step} error: ${messageOf(failure)}`);
    return none;
  }
}

function readOffer(text: string): UpdateOffer | undefined {
  let packet: { code?: unknown; exists?: unknown; version?: unknown } | null;
  try {
    packet = JSON.parse(text);
  } catch {
    warn("checkUpdate: bad answer from server");
    return undefined;
  }
  // The JSON text "null" parses to null, which can't be destructured.
  const { code, exists, version } = packet ?? {};
  const isNewer = versionToInt(version, true) > versionToInt(OVServer.ClientVersion, true);
  // Strict comparison: a code of "0" as text, or an equal version, yields no offer.
  const available = code === 0 && exists === true && isNewer;
  info(`checkUpdate: packet ${version || "none"}, client ${OVServer.ClientVersion}, available: ${available}`);
  return available ? { available, version: String(version) } : undefined;
}
