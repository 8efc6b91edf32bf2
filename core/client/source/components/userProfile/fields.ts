import type { TextNumber } from "../../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

/** A field of the profile. The lists below have the order of the page. */
export interface ProfileField {
  name: string;
  /** A text, or its number. */
  label: TextNumber | string;
  choices?: () => readonly { id: string; value: string }[];
  isDate?: true;
  /** Managed by the organisation, so users can't change it. */
  fixed?: true;
  /** Shown in a read-only profile even if it is empty. */
  always?: true;
}

const sexes = () => ([74, 75, 76] as const).map((text, id) => ({ id: String(id), value: ovService.Lang(text) }));
const countries = () => ovService.GetCountriesList();
const maritalStates = () => ovService.GetMaritalStatusList();

export const accountFields: readonly ProfileField[] = [
  { name: "UIN", label: "UIN:", fixed: true, always: true },
  { name: "FirstName", label: 68 },
  { name: "MiddleName", label: 69 },
  { name: "LastName", label: 70 },
  { name: "Nick", label: 57, always: true },
  { name: "Sex", label: 71, choices: sexes, always: true },
  { name: "Email", label: 72 },
];

export const companyFields: readonly ProfileField[] = [
  { name: "WorkCompanyName", label: 126, always: true },
  { name: "WorkPosition", label: 124, fixed: true },
  { name: "WorkDept", label: 123, fixed: true },
  { name: "WorkOffice", label: 122 },
  { name: "WorkPhone", label: 121 },
  { name: "WorkFax", label: 120 },
  { name: "WorkPager", label: 119 },
  { name: "WorkCity", label: 164 },
  { name: "WorkStreetAddress", label: 163 },
  { name: "WorkState", label: 165 },
  { name: "WorkZIP", label: 166 },
  { name: "WorkCountry", label: 167, choices: countries },
  { name: "WorkWWW", label: 178 },
];

export const personalFields: readonly ProfileField[] = [
  { name: "Birthday", label: 149, isDate: true },
  { name: "MaritalStatus", label: 150, choices: maritalStates },
  { name: "HomePhone", label: 159 },
  { name: "HomeFax", label: 160 },
  { name: "HomeCellular", label: 161 },
  { name: "HomeStreetAddress", label: 163 },
  { name: "HomeCity", label: 164 },
  { name: "HomeState", label: 165 },
  { name: "HomeZIP", label: 166 },
  { name: "HomeCountry", label: 167, choices: countries },
  { name: "HomeWWW", label: 168 },
];

/** Returns the label without a final colon, which only some of the texts have. */
export function labelOf({ label }: ProfileField): string {
  return (typeof label === "number" ? ovService.Lang(label) : label).trim().replace(/:$/, "");
}
