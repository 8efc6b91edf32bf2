import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type TextKey, text } from "../../ui/texts.ts";

/** A field of the profile. The lists below have the order of the page. */
export interface ProfileField {
  name: string;
  /** The name, if there is no label. */
  label?: TextKey;
  choices?: () => readonly { id: string; value: string }[];
  isDate?: true;
  /** Managed by the organisation, so users can't change it. */
  fixed?: true;
  /** Shown in a read-only profile even if it is empty. */
  always?: true;
}

const sexes = () => [
  { id: "0", value: text("profile.sexUnknown") },
  { id: "1", value: text("profile.male") },
  { id: "2", value: text("profile.female") },
];
const countries = () => ovService.GetCountriesList();
const maritalStates = () => ovService.GetMaritalStatusList();

export const accountFields: readonly ProfileField[] = [
  { name: "UIN", fixed: true, always: true },
  { name: "FirstName", label: "profile.firstName" },
  { name: "MiddleName", label: "profile.middleName" },
  { name: "LastName", label: "profile.lastName" },
  { name: "Nick", label: "profile.nick", always: true },
  { name: "Sex", label: "profile.sex", choices: sexes, always: true },
  { name: "Email", label: "profile.email" },
];

export const companyFields: readonly ProfileField[] = [
  { name: "WorkCompanyName", label: "profile.company", always: true },
  { name: "WorkPosition", label: "profile.position", fixed: true },
  { name: "WorkDept", label: "profile.department", fixed: true },
  { name: "WorkOffice", label: "profile.office" },
  { name: "WorkPhone", label: "profile.phoneNumber" },
  { name: "WorkFax", label: "profile.fax" },
  { name: "WorkPager", label: "profile.pager" },
  { name: "WorkCity", label: "profile.city" },
  { name: "WorkStreetAddress", label: "profile.street" },
  { name: "WorkState", label: "profile.region" },
  { name: "WorkZIP", label: "profile.zip" },
  { name: "WorkCountry", label: "profile.country", choices: countries },
  { name: "WorkWWW", label: "profile.website" },
];

export const personalFields: readonly ProfileField[] = [
  { name: "Birthday", label: "profile.birthday", isDate: true },
  { name: "MaritalStatus", label: "profile.maritalStatus", choices: maritalStates },
  { name: "HomePhone", label: "profile.telephone" },
  { name: "HomeFax", label: "profile.fax" },
  { name: "HomeCellular", label: "profile.mobile" },
  { name: "HomeStreetAddress", label: "profile.street" },
  { name: "HomeCity", label: "profile.city" },
  { name: "HomeState", label: "profile.region" },
  { name: "HomeZIP", label: "profile.zip" },
  { name: "HomeCountry", label: "profile.country", choices: countries },
  { name: "HomeWWW", label: "profile.personalWebsite" },
];

/** Returns the label without a final colon, which only some of the texts have. */
export function labelOf({ name, label }: ProfileField): string {
  return label ? text(label).trim().replace(/:$/, "") : name;
}
