import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, tellHost, within } from "../../../modules/ovtools/other/askHost.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { OVPrivatesList } from "./ovPrivatesList.ts";
import type { PrivateEntry } from "./privateDialog.ts";
import type { UserProfile } from "./records.ts";

interface PrivateProfiles {
  get(uin: number, changeId: number | undefined, take: (profile: UserProfile) => void): void;
  invalidate(): void;
  /** Frees the profile of a dialog that hasn't been open for long. */
  forget(uin: number): void;
  askActiveWindow(uin: number): void;
}

/** The timeout for the host's cache and for the picture. The profile is shown without them. */
const timeoutMs = 5000;
const neededFields = ["DISPLAYNAME", "SEX", "UIN"];

/** Loads and caches the profiles of partners. */
export function privateProfiles(list: OVPrivatesList): PrivateProfiles {
  const { root } = list;
  /** Partners whose stored profile lacks newly requested fields. */
  const outdated = new Set<number>();

  function get(uin: number, changeId: number | undefined, take: (profile: UserProfile) => void): void {
    const dialog = list.get(uin);
    if (!dialog) return;
    const { UIN, ChangeID } = dialog.info;
    const isCurrent = !outdated.has(UIN) && ChangeID === changeId && dialog.profile.DISPLAYNAME !== undefined;
    if (isCurrent) take({ ...dialog.profile });
    else void load(dialog, changeId || ChangeID, take);
  }

  async function load(dialog: PrivateEntry, changeId: number, take: (profile: UserProfile) => void): Promise<void> {
    const { UIN } = dialog.info;
    const fields = requestedFields();
    const server = root.UNIT.ctrlServersManager.getServerIdByServID(ovConst.ClientSettings.ServID);
    const key = [server, UIN] as const;
    const stored = outdated.delete(UIN) ? undefined : await within(timeoutMs, askHost(CMD.ce_profile_get, ...key));
    const { _fields, ...profile } = ovService.isObject(stored?.profile) ? stored.profile : {};
    // If another server gets the address, it gives the same user numbers to other people.
    const source = `${ovConst.UserInfo.ServID} ${fields}`;
    const isCurrent = Number(stored?.change_id) !== 0 && Number(stored?.change_id) === changeId && _fields === source;
    if (isCurrent) {
      dialog.profile = profile;
    } else {
      dialog.profile = await requestProfile(UIN, fields);
      tellHost(CMD.ce_profile_save, ...key, changeId, { ...dialog.profile, _fields: source });
    }
    const photo = await askServer(root, [CMD.cs_get_uin_foto, UIN], { timeoutMs });
    if (photo) dialog.profile.Photo = photo;
    take({ ...dialog.profile });
  }

  function requestProfile(uin: number, fields: string): Promise<UserProfile> {
    return new Promise((resolve) => {
      const take = Object.assign((profile: UserProfile) => resolve(profile), { uin });
      root.SendCMDToServer([CMD.cs_get_private_info, ovConst.SessionID, uin, fields, take]);
    });
  }

  return {
    get,
    invalidate() {
      for (const { info } of list.all()) outdated.add(info.UIN);
    },
    forget(uin) {
      const dialog = list.get(uin);
      if (dialog) dialog.profile = {};
    },
    askActiveWindow(uin) {
      if (!ovService.checkRights(CMD.RS.QAllowViewRemoteUserActiveProcess)) return;
      root.SendCMDToServer([
        CMD.cs_get_active_window_caption,
        ovConst.SessionID,
        uin,
        (active) => root.$broadcast("updateUserActiveProcess", [active.UINFrom, active]),
      ]);
    },
  };
}

/** Returns the configured profile fields, and those that the client itself needs. */
function requestedFields(): string {
  const fields = ovConst.ClientSettings.AdditionalPrivateInfoFields.split(",");
  for (const name of neededFields) if (!fields.includes(name)) fields.unshift(name);
  return fields.join(",");
}
