import { existsSync, readFileSync } from "node:fs";
import type { Socket } from "node:net";
import type { SecureContext, TLSSocket } from "node:tls";
import { domainToASCII } from "node:url";
import { getProfilePath } from "../Profile.ts";

/**
 * Starts TLS on an open connection. Requests the server by its fixed name, but checks the certificate against `host`.
 */
export function secureSocket(socket: Socket, host: string): TLSSocket {
  const { checkServerIdentity, connect } = tls();
  return connect({
    socket,
    servername: "OrvaneServer",
    secureContext: createTrustedContext(),
    // Certificates contain names in ASCII only. `domainToASCII` returns an empty text for an IPv6 address.
    checkServerIdentity: (_name, certificate) => checkServerIdentity(domainToASCII(host) || host, certificate),
  });
}

let cached: { ownAuthority: string; context: SecureContext } | undefined;

/**
 * Returns a TLS context that trusts the authorities of the system and that of the organisation, if its certificate is
 * in the profile as "ca.pem". Cached, because reading all certificates takes longer than connecting.
 */
export function createTrustedContext(): SecureContext {
  const path = `${getProfilePath()}/ca.pem`;
  const ownAuthority = existsSync(path) ? readFileSync(path, "utf8") : "";
  if (cached?.ownAuthority !== ownAuthority) {
    const { createSecureContext, getCACertificates } = tls();
    const ca = [...getCACertificates("default"), ...getCACertificates("system"), ownAuthority];
    cached = { ownAuthority, context: createSecureContext({ ca }) };
  }
  return cached.context;
}

/** Loaded lazily, because most sessions don't use TLS. */
const tls = () => process.getBuiltinModule("node:tls");
