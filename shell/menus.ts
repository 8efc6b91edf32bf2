import type { WebContents } from "./contents.ts";
import type { MenuRow } from "./page/contract.ts";
import { record } from "./testHooks.ts";
import { BrowserWindow } from "./window.ts";

interface Template {
  label?: string;
  type?: MenuRow["type"];
  role?: string;
  enabled?: boolean;
  visible?: boolean;
  checked?: boolean;
  submenu?: Template[] | Menu;
  click?(item: MenuItem, window?: BrowserWindow): void;
}

const editingRoles = ["cut", "copy", "paste", "selectAll", "undo", "redo"] as const;

class MenuItem {
  readonly label: string;
  readonly type: MenuRow["type"];
  readonly role: string | undefined;
  readonly submenu: Menu | undefined;
  readonly click: (window?: BrowserWindow) => void;
  enabled: boolean;
  visible: boolean;
  checked: boolean;

  constructor(template: Template) {
    const { label, type, role, submenu, enabled = true, visible = true, checked = false, click } = template;
    const words = role?.replace(/([A-Z])/g, (letter) => ` ${letter.toLowerCase()}`) ?? "";
    this.label = label ?? words.charAt(0).toUpperCase() + words.slice(1);
    this.type = type ?? (submenu ? "submenu" : "normal");
    this.role = role;
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : submenu;
    this.enabled = enabled;
    this.visible = visible;
    this.checked = checked;
    this.click = (window) => (click ? click(this, window) : this.#edit(window?.webContents));
  }

  #edit(contents: WebContents | undefined): void {
    const command = editingRoles.find((role) => role === this.role);
    if (command) void contents?.edit(command);
  }
}

/** Menus open inside the page, at the pointer. */
export class Menu {
  static setApplicationMenu = (menu: Menu | null) => record("Menu.setApplicationMenu", menu);
  static buildFromTemplate(templates: Template[]): Menu {
    const menu = new Menu();
    for (const template of templates) menu.append(template instanceof MenuItem ? template : new MenuItem(template));
    return menu;
  }

  readonly items: MenuItem[] = [];

  append(item: MenuItem): void {
    this.items.push(item);
  }

  popup({ window = BrowserWindow.getAllWindows()[0], x, y, callback }: PopupOptions = {}): void {
    if (!window) return;
    const rows = this.items.filter(({ visible }) => visible);
    const position = window.webContents.menuPosition;
    void window.webContents
      .ask("menu", rows.map(describe), x ?? position.x, y ?? position.y)
      // The menu disappears if the page is left.
      .catch(() => -1)
      .then((choice) => {
        const item = rows[choice];
        if (item?.submenu) item.submenu.popup({ window });
        else item?.click(window);
        callback?.();
      });
  }
}

interface PopupOptions {
  window?: BrowserWindow;
  x?: number;
  y?: number;
  callback?(): void;
}

const describe = ({ label, type, enabled, checked }: MenuItem): MenuRow => ({ label, type, enabled, checked });
