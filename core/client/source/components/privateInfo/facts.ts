import { name as shortName } from "../../../modules/ovtools/other/fields.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type TextKey, text } from "../../ui/texts.ts";

/** Icon and label of each profile field. Functions return what is the same in every language. */
const facts: Readonly<Record<string, readonly [icon: string, ...texts: (TextKey | (() => string))[]]>> = {
  UIN: ["asterisk", () => "UIN"],
  IGNORE: ["ban", "person.ignored"],
  ROLE: ["users", "profile.role"],
  INTERNALNICKNAME: ["at", "profile.nick"],
  FIRSTNAME: ["user-o", "profile.firstName"],
  MIDDLENAME: ["id-card-o", "profile.middleName"],
  LASTNAME: ["vcard-o", "profile.lastName"],
  EMAIL: ["envelope-o", "profile.email"],
  IP_ADDRESS: ["globe", "profile.ipAddress"],
  LOCAL_IP_ADDRESS: ["plug", "profile.localAddresses"],
  MAC_ADDRESS: ["barcode", "profile.macAddress"],
  COMPUTER_NET_NAME: ["desktop", "profile.computer"],
  UINHARDWAREID: ["microchip", () => "HardwareID"],
  USERDOMAINNAME: ["server", "profile.domain"],
  CLIENTVERSION: ["comments", "profile.client"],
  LASTACCESS: ["sign-in", "profile.lastAccess"],
  REGISTERED: ["calendar-plus-o", "profile.registered"],
  HOME_BIRTHDAY: ["birthday-cake", "profile.birthday"],
  HOME_BIRTHDAY_WITHOUT_YEAR: ["birthday-cake", "profile.birthday"],
  HOME_MARITALSTATUS: ["heart-o", "profile.maritalStatus"],
  HOME_PHONE: ["phone-square", "profile.homePhone"],
  HOME_CELLULAR: ["mobile", "profile.mobile"],
  HOME_FAX: ["print", "profile.homeFax"],
  HOME_STREETADDRESS: ["home", "profile.homeAddress", "profile.street"],
  HOME_CITY: ["map-marker", "profile.homeAddress", "profile.city"],
  HOME_STATE: ["map-o", "profile.homeAddress", "profile.region"],
  HOME_ZIP: ["inbox", "profile.homeAddress", "profile.zip"],
  HOME_COUNTRY: ["flag-o", "profile.homeAddress", "profile.country"],
  HOME_WWW: ["link", "profile.personalWebsite"],
  WORK_COMPANYNAME: ["building-o", "profile.company"],
  WORK_POSITION: ["briefcase", "profile.position"],
  WORK_DIVDEPT: ["sitemap", "profile.department"],
  WORK_OFFICE: ["suitcase", "profile.office"],
  WORK_PHONE: ["phone", "profile.workPhone"],
  WORK_FAX: ["fax", "profile.workFax"],
  WORK_PAGER: ["tty", "profile.pager"],
  WORK_STREETADDRESS: ["map-signs", "profile.workAddress", "profile.street"],
  WORK_CITY: ["map-pin", "profile.workAddress", "profile.city"],
  WORK_STATE: ["map", "profile.workAddress", "profile.region"],
  WORK_ZIP: ["envelope-open-o", "profile.workAddress", "profile.zip"],
  WORK_COUNTRY: ["flag", "profile.workAddress", "profile.country"],
  WORK_WWW: ["external-link", "profile.workWebsite"],
};

/** Returns the icon and tooltip of a profile field. The server may send fields that aren't listed here. */
export function signOf(name: string): { icon: string; label: string } {
  const [icon, ...texts] = facts[name] ?? ["info-circle", () => name];
  const label = texts.map((part) => (typeof part === "string" ? text(part) : part()).trim().replace(/:$/, ""));
  return { icon, label: label.join(": ") };
}

/** Returns the text of a profile field, or an empty string if it should be left out. */
export function valueOfFact(name: string, value: unknown): string {
  const text = shortName(value).trim();
  return name === "HOME_BIRTHDAY" ? ovService.birthday(text) : text;
}
