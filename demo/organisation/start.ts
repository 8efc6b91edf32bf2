import type { DemoServer } from "../control.ts";
import { type ServerOptions, startServer } from "../server.ts";
import { simulateColleagues } from "../simulatedUsers.ts";
import { crowd } from "./crowd.ts";
import { fillOrganisation, ORGANISATION, organisationPeople } from "./index.ts";

export interface OrganisationOptions extends ServerOptions {
  /** Multiplies the delays of colleagues who answer. 1 is realistic. */
  pace?: number;
  /** Number of additional people in the directory. */
  crowd?: number;
}

/** Starts a server with the demo organisation: its people, days of messages, and colleagues who answer. */
export async function startOrganisation(options: OrganisationOptions = {}): Promise<DemoServer> {
  const server = await startServer({
    name: ORGANISATION,
    organisation: ORGANISATION,
    people: [...organisationPeople(), ...crowd(options.crowd ?? 0)],
    fill: fillOrganisation,
    discovery: true,
    ...options,
  });
  const rest = simulateColleagues(server.hub, server.uin("maya"), options.pace);
  server.atClose(rest);
  return server;
}
