import { ovConst } from "../../source/service/ovConst.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

/** Returns the title of the main window. After the login it follows the template in the user's settings. */
export function windowTitle(): string {
  const { ClientSettings, ClientSettingsData, ServerInfo, UserInfo } = ovConst;
  const version = ClientSettingsData?.ClientVersion ?? "";
  const defaultTitle = `Orvane Client ${version}`;
  if (!ovConst.LoggedIn) return defaultTitle;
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
    (title, [placeholder, value]) => title.replaceAll(placeholder, () => String(value ?? "")),
    String(ClientSettings.AdditionalProgramCaption),
  );
  // With an empty title, the window would show the name of the page's file.
  return title.trim() ? title : defaultTitle;
}
