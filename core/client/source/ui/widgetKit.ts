/** The parts of the widget kit with which something comes up over the page. They are loaded when the first of it does. */
import "@vaadin/button";
import "@vaadin/confirm-dialog";
import "@vaadin/context-menu";
import "@vaadin/dialog";
import "@vaadin/password-field";
import "@vaadin/text-field";

export { Notification } from "@vaadin/notification";

// Else the kit reads every rule of every style sheet as text, in search of those for its other look.
Object.assign(document, { __lumoInjectorDisabled: true });

// The kit's own look. It comes first, so that the client's has the last word.
const theme = document.createElement("link");
theme.rel = "stylesheet";
theme.href = "build/theme.css";
document.head.prepend(theme);
await new Promise((resolve) => {
  theme.onload = theme.onerror = resolve;
});
