import type { TemplateResult } from "lit";
import type { Action, ContributionPoint } from "./contributions.ts";
import { toolButton } from "./elements.ts";
import { openMenu } from "./overlays.ts";

/** Returns the actions of a group as buttons. */
export function actionButtons<Subject, Group extends string>(
  point: ContributionPoint<Subject, Action<Subject, Group>>,
  group: Group,
  subject: Subject,
): TemplateResult[] {
  return point.offered(subject, group).map((action) =>
    toolButton({
      id: action.id,
      icon: action.icon,
      label: action.label(subject),
      caption: action.caption?.(subject) ?? "",
      danger: action.danger ?? false,
      disabled: action.isDisabled?.(subject) ?? false,
      run({ currentTarget, detail }) {
        // Ignores the second click of a double-click: the button that ends a call takes the place of the one that
        // starts it.
        if (detail > 1) return;
        const button = currentTarget as Element;
        if (action.choices) openMenu(action.choices(subject), button);
        else action.run(subject, button);
      },
    }),
  );
}
