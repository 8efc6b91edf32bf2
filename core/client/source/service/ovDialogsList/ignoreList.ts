import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../ovConst.ts";
import type { IgnoredUser } from "./records.ts";

/** Loads and caches the users that the user ignores. */
export function ignoreList(root: RootScope): void {
  let ignored = new Map<string, IgnoredUser>();

  root.$on("getIgnoreList", (_event, [take]) =>
    root.SendCMDToServer([
      CMD.cs_get_ignores_list,
      ovConst.SessionID,
      ({ Data = "" }) => {
        const [count, ...fields] = Data.split(ovConst.terminator);
        ignored = new Map();
        const most = Math.min(Number(count) * 3, fields.length);
        for (let at = 0; at < most; at += 3) {
          const [UIN, DisplayName = "", Ignores = ""] = fields.slice(at, at + 3);
          if (UIN) ignored.set(UIN, { UIN, DisplayName, Ignores });
        }
        take?.(Object.fromEntries(ignored));
      },
    ]),
  );
  root.$on("getUserIgnoreInfo", (_event, [uin, take]) => take(ignored.get(String(uin)) ?? null));
}
