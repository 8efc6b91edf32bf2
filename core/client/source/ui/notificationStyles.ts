import { css, registerStyles } from "@vaadin/vaadin-themable-mixin/register-styles.js";

/** Messages have large margins. Without this rule, buttons behind these would get no clicks. */
const takeNoClicks = css`
  [region] {
    pointer-events: none;
  }
`;
registerStyles("vaadin-notification-container", takeNoClicks);
