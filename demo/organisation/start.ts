import { playColleagues } from "../colleague.ts";
import type { DemoServer } from "../control.ts";
import { type ServerOptions, startServer } from "../server.ts";
import { fillOrganisation, ORGANISATION, organisationPeople } from "./index.ts";

/** Starts a server with the organisation that newcomers find: people, days of talk, and colleagues who answer. */
export async function startOrganisation(options: ServerOptions = {}): Promise<DemoServer> {
  const server = await startServer({
    name: ORGANISATION,
    organisation: ORGANISATION,
    people: organisationPeople(),
    fill: fillOrganisation,
    discovery: true,
    ...options,
  });
  const rest = playColleagues(server.hub, server.uin("maya"));
  server.atClose(rest);
  return server;
}
