import { name as shortName } from "../../../modules/ovtools/other/fields.ts";
import type { TextNumber } from "../../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

/** Icon and label of each profile field. */
const facts: Readonly<Record<string, readonly [icon: string, ...texts: (TextNumber | string)[]]>> = {
  UIN: ["asterisk", "UIN"],
  IGNORE: ["ban", 50],
  ROLE: ["users", 73],
  INTERNALNICKNAME: ["at", 57],
  FIRSTNAME: ["user-o", 68],
  MIDDLENAME: ["id-card-o", 69],
  LASTNAME: ["vcard-o", 70],
  EMAIL: ["envelope-o", 72],
  IP_ADDRESS: ["globe", 115],
  LOCAL_IP_ADDRESS: ["plug", 1108],
  MAC_ADDRESS: ["barcode", 114],
  COMPUTER_NET_NAME: ["desktop", 116],
  UINHARDWAREID: ["microchip", "HardwareID"],
  USERDOMAINNAME: ["server", 1109],
  CLIENTVERSION: ["comments", 1110],
  LASTACCESS: ["sign-in", 113],
  REGISTERED: ["calendar-plus-o", 1111],
  HOME_BIRTHDAY: ["birthday-cake", 149],
  HOME_BIRTHDAY_WITHOUT_YEAR: ["birthday-cake", 149],
  HOME_MARITALSTATUS: ["heart-o", 150],
  HOME_PHONE: ["phone-square", 1112],
  HOME_CELLULAR: ["mobile", 161],
  HOME_FAX: ["print", 1113],
  HOME_STREETADDRESS: ["home", 162, 163],
  HOME_CITY: ["map-marker", 162, 164],
  HOME_STATE: ["map-o", 162, 165],
  HOME_ZIP: ["inbox", 162, 166],
  HOME_COUNTRY: ["flag-o", 162, 167],
  HOME_WWW: ["link", 168],
  WORK_COMPANYNAME: ["building-o", 126],
  WORK_POSITION: ["briefcase", 124],
  WORK_DIVDEPT: ["sitemap", 123],
  WORK_OFFICE: ["suitcase", 122],
  WORK_PHONE: ["phone", 1114],
  WORK_FAX: ["fax", 1115],
  WORK_PAGER: ["tty", 119],
  WORK_STREETADDRESS: ["map-signs", 1116, 163],
  WORK_CITY: ["map-pin", 1116, 164],
  WORK_STATE: ["map", 1116, 165],
  WORK_ZIP: ["envelope-open-o", 1116, 166],
  WORK_COUNTRY: ["flag", 1116, 167],
  WORK_WWW: ["external-link", 1117],
};

/** Returns the icon and tooltip of a profile field. The server may send fields that aren't listed here. */
export function signOf(name: string): { icon: string; label: string } {
  const [icon, ...texts] = facts[name] ?? ["info-circle", name];
  const label = texts.map((part) => (typeof part === "number" ? ovService.Lang(part) : part).trim().replace(/:$/, ""));
  return { icon, label: label.join(": ") };
}

/** Returns the text of a profile field, or an empty string if it should be left out. */
export function valueOfFact(name: string, value: unknown): string {
  const text = shortName(value).trim();
  return name === "HOME_BIRTHDAY" ? ovService.birthday(text) : text;
}
