/**
 * The parts of the widget kit that questions, windows and messages over the page need. Loaded with the first of them,
 * or with the session.
 */
import "@vaadin/button";
import "@vaadin/confirm-dialog";
import "@vaadin/context-menu";
import "@vaadin/dialog";
import "@vaadin/password-field";
import "@vaadin/text-field";
// Before the element that it is for.
import "./notificationStyles.ts";
import { Notification as NotificationElement } from "@vaadin/notification";

/** A constant, because the bundler puts the module of a re-exported class before the styles. */
export const Notification = NotificationElement;

// Otherwise the kit parses all style sheets, looking for the rules of a theme that isn't used here.
Object.assign(document, { __lumoInjectorDisabled: true });

// The theme of the kit. It comes first, so that the client's styles override it.
const theme = document.createElement("link");
theme.rel = "stylesheet";
theme.href = "build/theme.css";
document.head.prepend(theme);
await new Promise((resolve) => {
  theme.onload = theme.onerror = resolve;
});
