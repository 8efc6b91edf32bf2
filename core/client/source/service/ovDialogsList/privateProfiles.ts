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
  /** Nobody has looked at the dialog for long: its partner's picture comes again with it. */
  forget(uin: number): void;
  askActiveWindow(uin: number): void;
}

/** The host's cache of profiles may fail, and who has no picture still has a profile. */
const patience = 5000;
const neededFields = ["DISPLAYNAME", "SEX", "UIN"];

/** What the partners of private dialogs tell about themselves. */
export function privateProfiles(list: OVPrivatesList): PrivateProfiles {
  const { root } = list;
  /** Partners whose stored profile has other fields than are wanted now. */
  const outdated = new Set<number>();

  function get(uin: number, changeId: number | undefined, take: (profile: UserProfile) => void): void {
    const dialog = list.get(uin);
    if (!dialog) return;
    const { UIN, ChangeID } = dialog.info;
    const isRight = !outdated.has(UIN) && ChangeID === changeId && dialog.profile.DISPLAYNAME !== undefined;
    if (isRight) take({ ...dialog.profile });
    else void load(dialog, changeId || ChangeID, take);
  }

  async function load(dialog: PrivateEntry, changeId: number, take: (profile: UserProfile) => void): Promise<void> {
    const { UIN } = dialog.info;
    const fields = wantedFields();
    const server = root.UNIT.ctrlServersManager.getServerIdByServID(ovConst.ClientSettings.ServID);
    const key = [server, UIN] as const;
    const stored = outdated.delete(UIN) ? undefined : await within(patience, askHost(CMD.ce_profile_get, ...key));
    const { _fields, ...profile } = ovService.isObject(stored?.profile) ? stored.profile : {};
    const isRight = Number(stored?.change_id) !== 0 && Number(stored?.change_id) === changeId && _fields === fields;
    if (isRight) {
      dialog.profile = profile;
    } else {
      dialog.profile = await askProfile(UIN, fields);
      tellHost(CMD.ce_profile_save, ...key, changeId, { ...dialog.profile, _fields: fields });
    }
    const photo = await askServer(root, [CMD.cs_get_uin_foto, UIN], { patience });
    if (photo) dialog.profile.Photo = photo;
    take({ ...dialog.profile });
  }

  function askProfile(uin: number, fields: string): Promise<UserProfile> {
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

/** The profile fields to ask for; the client itself needs some of them. */
function wantedFields(): string {
  const fields = ovConst.ClientSettings.AdditionalPrivateInfoFields.split(",");
  for (const name of neededFields) if (!fields.includes(name)) fields.unshift(name);
  return fields.join(",");
}
