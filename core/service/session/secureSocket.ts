import { existsSync, readFileSync } from "node:fs";
import type { Socket } from "node:net";
import type { SecureContext, TLSSocket } from "node:tls";
import { domainToASCII } from "node:url";
import { getProfilePath } from "../Profile.ts";

/** Starts TLS on an open connection. The server is asked for by its own name and checked by the address that was dialled. */
export function secureSocket(socket: Socket, host: string): TLSSocket {
  const { checkServerIdentity, connect } = tls();
  return connect({
    socket,
    servername: "OrvaneServer",
    secureContext: createTrustedContext(),
    // Certificates write names in ASCII alone; an IPv6 address is no name.
    checkServerIdentity: (_name, certificate) => checkServerIdentity(domainToASCII(host) || host, certificate),
  });
}

let kept: { ownAuthority: string; context: SecureContext } | undefined;

/**
 * Servers on premises often have a certificate of the organisation's own authority. It counts when the system trusts
 * it, or when its certificate lies in the profile as "ca.pem". To read them all takes longer than a connection does.
 */
export function createTrustedContext(): SecureContext {
  const path = `${getProfilePath()}/ca.pem`;
  const ownAuthority = existsSync(path) ? readFileSync(path, "utf8") : "";
  if (kept?.ownAuthority !== ownAuthority) {
    const { createSecureContext, getCACertificates } = tls();
    const ca = [...getCACertificates("default"), ...getCACertificates("system"), ownAuthority];
    kept = { ownAuthority, context: createSecureContext({ ca }) };
  }
  return kept.context;
}

/** Loaded when it is needed: most sessions do without. */
const tls = () => process.getBuiltinModule("node:tls");
