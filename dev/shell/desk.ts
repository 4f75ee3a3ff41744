// What the user would see around the windows: trays, menus, notices, dialogs, opened links. A browser shows none of
// it, so it is kept here, for tests to read and click and for the terminal to tell.
import type { Menu } from './menus.ts';
import type { ShownNotice, Tray } from './tray.ts';

export type DialogKind = 'open' | 'save' | 'message' | 'error';

export const desk = {
  trays: new Set<Tray>(),
  notices: [] as ShownNotice[],
  applicationMenu: null as Menu | null,
  /** The menu that was popped up last. */
  contextMenu: null as Menu | null,
  /** Every dialog that was shown, with the options that the host gave it. */
  dialogs: [] as { kind: DialogKind; options: object }[],
  /** What the user will answer to the next dialogs, in order; without an answer a dialog is cancelled. */
  answers: [] as object[],
  /** URLs and paths handed to the system. */
  opened: [] as string[],
};
