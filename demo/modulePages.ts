import type { Hub } from "./hub.ts";
import { personOf } from "./people.ts";
import { takeToken } from "./session.ts";

type Row = readonly [head: string, ...entries: string[]];

/** Content of the server's web modules. Each column begins with its heading. */
const pages: Record<string, { title: string; columns: (hub: Hub) => readonly Row[] }> = {
  kanban: {
    title: "Kanban",
    columns: () => [
      ["To do", "Photos for the catalogue", "Second lift truck: offers"],
      ["Doing", "Oak tables for the theatre", "Move to the second floor"],
      ["Done", "New coffee machine", "File server: disks"],
    ],
  },
  forum: {
    title: "Forum",
    columns: () => [
      ["Workshop", "Which varnish for bathrooms?", "Noise after 18:00"],
      ["Office", "Lunch: the list of good places", "Lost and found"],
    ],
  },
  admin: {
    title: "Administration",
    columns: (hub) => [["Here now", ...hub.everyone().map(({ uin }) => personOf(hub.store, uin)?.name ?? String(uin))]],
  },
};

export const isModulePage = (place: string): boolean => Object.hasOwn(pages, place);

const escaped = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/**
 * Returns the page of a web module. It reports an invalid token to the client's window. Like real ones, not every page
 * reports a successful login.
 */
export function modulePage(hub: Hub, place: string, query: URLSearchParams, address: string | undefined): string {
  const { title, columns } = pages[place] as (typeof pages)[string];
  const token = takeToken(hub.store, query.get("token") ?? "", address);
  const owner = token?.place === place ? personOf(hub.store, token.uin) : undefined;
  const signal = JSON.stringify(owner ? place !== "kanban" && { ovLoggedIn: place } : { ovTokenInvalid: place });
  const body = owner
    ? `<p>${escaped(owner.name)}</p><p>This is an example. Your own server shows its page here.</p><main>${columns(hub)
        .map(
          ([head, ...entries]) =>
            `<section><h2>${head}</h2>${entries.map((entry) => `<p>${escaped(entry)}</p>`).join("")}</section>`,
        )
        .join("")}</main>`
    : "<p>Please open this page from the messenger.</p>";
  return `<!doctype html><meta charset="utf-8"><title>${title}</title><style>
    :root { color-scheme: light dark }
    body { margin: 24px; font: 15px/1.5 system-ui, sans-serif }
    main { display: flex; gap: 16px } section { flex: 1; padding: 4px 16px; border-radius: 12px; background: #8892 }
    section p { padding: 10px; border-radius: 8px; background: light-dark(#fff, #fff1) }
    </style><h1>${title}</h1>${body}<script>parent.postMessage(${signal}, "*")</script>`;
}
