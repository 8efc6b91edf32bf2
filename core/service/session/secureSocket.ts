import { existsSync, readFileSync } from "node:fs";
import type { Socket } from "node:net";
import type { TLSSocket } from "node:tls";
import { domainToASCII } from "node:url";
import { getProfilePath } from "../Profile.ts";

/** Starts TLS on an open connection. The server is asked for by its own name and checked by the address that was dialled. */
export function secureSocket(socket: Socket, host: string): TLSSocket {
  const { checkServerIdentity, connect } = tls();
  return connect({
    socket,
    servername: "OrvaneServer",
    ca: trustedCertificates(),
    // Certificates write names in ASCII alone; an IPv6 address is no name.
    checkServerIdentity: (_name, certificate) => checkServerIdentity(domainToASCII(host) || host, certificate),
  });
}

/**
 * Servers on premises often have a certificate of the organisation's own authority. It counts when the system trusts
 * it, or when its certificate lies in the profile as "ca.pem".
 */
export function trustedCertificates(): string[] {
  const { getCACertificates } = tls();
  const trusted = [...getCACertificates("default"), ...getCACertificates("system")];
  const path = `${getProfilePath()}/ca.pem`;
  return existsSync(path) ? [...trusted, readFileSync(path, "utf8")] : trusted;
}

/** Loaded when it is needed: most sessions do without. */
const tls = () => process.getBuiltinModule("node:tls");
