import { ovConst } from "../../source/service/ovConst.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

/** The title of the main window: the user's own template while logged in. */
export function windowTitle(): string {
  const { ClientSettings, ClientSettingsData, ServerInfo, UserInfo } = ovConst;
  const version = ClientSettingsData?.ClientVersion ?? "";
  const usual = `Orvane Client ${version}`;
  if (!ovConst.LoggedIn) return usual;
  const values = {
    "%program%": "Orvane Client",
    "%ver%": version,
    "%nickname%": UserInfo.Nick,
    "%company%": UserInfo.CompanyName,
    "%state%": ovService.getMyStatusTxt(),
    "%uin%": UserInfo.UIN,
    "%server%": ServerInfo.Host,
    "%servname%": UserInfo.ServerName,
  };
  const title = Object.entries(values).reduce(
    (title, [place, value]) => title.replaceAll(place, () => String(value ?? "")),
    String(ClientSettings.AdditionalProgramCaption),
  );
  // A window without a title would be called after the page's file.
  return title.trim() ? title : usual;
}
