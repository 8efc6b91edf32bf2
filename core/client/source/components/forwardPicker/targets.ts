/** Where a message can be forwarded to: a dialog of the user, or a person found by the server. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { isWebVisitor } from "../../ui/person.ts";
import type { FoundUser } from "../search/findUsers.ts";

export interface Target {
  /** "UIN-12" or "UID-3". */
  id: string;
  isConference: boolean;
  number: number;
  name: string;
  /** For a conference one of `confType`, for a person their presence. */
  kind: number;
}

const person = (number: number, name: string, kind: number): Target => {
  return { id: `UIN-${number}`, isConference: false, number, name, kind };
};
const canReceive = ({ number, name }: Target) => !ovService.IM(number) && !isWebVisitor(name);

export const mayForward = {
  toConferences: () => ovService.checkRights(CMD.RS.QAllowForwardMessages),
  toPeople: () => ovService.checkRights(CMD.RS.QAllowForwardMessagesPrivate),
};

export function ownDialogs(root: RootScope): Target[] {
  let found: Target[] = [];
  root.$broadcast("getForwardTargets", [
    ({ privates, confs }) => {
      const conferences = confs.map(({ UID, Name, Type }): Target => {
        return { id: `UID-${UID}`, isConference: true, number: UID, name: Name, kind: Type };
      });
      const people = privates.map(({ UIN, Name, state }) => person(UIN, Name, state));
      const { VerlaUIN, VerlaName, states } = ovConst;
      const others = people.filter((target) => target.number !== VerlaUIN && canReceive(target));
      found = [
        ...(mayForward.toConferences() ? conferences : []),
        ...(mayForward.toPeople() ? [person(VerlaUIN, VerlaName, states.online), ...others] : []),
      ];
    },
  ]);
  return found;
}

export function targetsAmong(users: readonly FoundUser[]): Target[] {
  return users.map(({ UIN, DISPLAYNAME, STATE }) => person(UIN, DISPLAYNAME, STATE)).filter(canReceive);
}
