// What the user would see outside the pages: tray icons, notifications, menus, dialogs and opened links. They are
// recorded here for tests.
import type { Menu } from './menus.ts';
import type { ShownNotice, Tray } from './tray.ts';

export type DialogKind = 'open' | 'save' | 'message' | 'error';

export const desk = {
  trays: new Set<Tray>(),
  notices: [] as ShownNotice[],
  applicationMenu: null as Menu | null,
  /** The context menu that was opened last. */
  contextMenu: null as Menu | null,
  /** Every dialog that was shown, with the options that the host gave it. */
  dialogs: [] as { kind: DialogKind; options: object }[],
  /** Answers to the next dialogs, in order. Tests add them here. */
  answers: [] as object[],
  /** URLs and paths that the system was asked to open. */
  opened: [] as string[],
};
