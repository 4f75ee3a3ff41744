// Stands in for Electron's menus. They aren't shown, but tests can read and click their items.
import type {
  Menu as ElectronMenu,
  MenuItem as ElectronMenuItem,
  MenuItemConstructorOptions,
  PopupOptions,
} from 'electron';
import { app } from './app.ts';
import { BrowserWindow } from './browserWindow.ts';
import { desk } from './desktopState.ts';

/**
 * Turns Electron menu templates into plain objects and stores the application menu and the last
 * opened context menu on the shared `desk`. `Menu.buildFromTemplate` and the `MenuItem`
 * constructor call each other for nested arrays, so one call builds the whole tree. A click runs
 * the item's own handler or, without one, the action of its role, on the window that has the focus
 * at that moment.
 */
type Role = NonNullable<MenuItemConstructorOptions['role']>;

/** What a click does on an item with a standard role, such as "copy". Other roles do nothing here. */
const ACTIONS_BY_ROLE: Partial<Record<Role, (window: BrowserWindow | null) => void>> = {
  quit: () => app.quit(),
  close: (window) => window?.close(),
  minimize: (window) => window?.minimize(),
  reload: (window) => window?.webContents.reload(),
  ...Object.fromEntries(
    (['undo', 'redo', 'cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'] as const).map(
      (role) => [role, (window: BrowserWindow | null) => window?.webContents[role]()],
    ),
  ),
};

export class MenuItem
  implements Pick<ElectronMenuItem, 'label' | 'type' | 'role' | 'enabled' | 'visible' | 'click'>
{
  readonly label: string;
  readonly type: ElectronMenuItem['type'];
  readonly role: ElectronMenuItem['role'];
  readonly submenu: Menu | undefined;
  enabled: boolean;
  visible: boolean;
  readonly click: () => void;

  constructor(options: MenuItemConstructorOptions) {
    const { label = '', role, type, submenu, enabled = true, visible = true, click } = options;
    this.label = label;
    this.role = role as ElectronMenuItem['role'];
    // An explicit type wins. Without one, an item with a submenu gets "submenu", and one with only
    // a label gets "normal".
    this.type = type ?? (submenu ? 'submenu' : 'normal');
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as Menu | undefined);
    this.enabled = enabled;
    this.visible = visible;
    this.click = () => {
      const window = BrowserWindow.getFocusedWindow();
      // The item's own handler replaces the action of its role, so an item with both runs only the
      // handler. The event is an empty object.
      if (click) click(this as never, window as never, {} as never);
      else if (role) ACTIONS_BY_ROLE[role]?.(window);
    };
  }
}

export class Menu implements Pick<ElectronMenu, 'popup'> {
  items: MenuItem[] = [];

  static buildFromTemplate(template: (MenuItemConstructorOptions | MenuItem)[]): Menu {
    const menu = new Menu();
    // Finished items are kept as the same objects, so later changes to their `enabled` also show
    // in this menu.
    menu.items = template.map((item) => (item instanceof MenuItem ? item : new MenuItem(item)));
    return menu;
  }
  static setApplicationMenu(menu: Menu | null) {
    desk.applicationMenu = menu;
  }
  static getApplicationMenu = () => desk.applicationMenu;

  append(item: MenuItem) {
    this.items.push(item);
  }
  popup(_options?: PopupOptions) {
    desk.contextMenu = this;
  }

  /** Clicks the item with this label, as a user would. */
  choose(label: string) {
    const item = this.items.find((candidate) => candidate.label === label);
    // Throws for a missing item as well as a disabled one. Only this menu's own items are
    // searched, not those of submenus.
    if (!item?.enabled) throw new Error(`No menu item "${label}" to click`);
    item.click();
  }
}
