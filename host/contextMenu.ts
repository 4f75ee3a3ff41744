// The context menu for text that can be edited or copied.
import type { BrowserWindow, ContextMenuParams, MenuItemConstructorOptions } from 'electron';
import type { Shell } from './common/platform.ts';

/**
 * Only what decides the menu's content. A full ContextMenuParams fits too, which is how
 * attachEditContextMenu passes its event data.
 */
export type EditTarget = Pick<ContextMenuParams, 'isEditable' | 'selectionText' | 'editFlags'>;

export function shouldShowEditContextMenu({ isEditable, selectionText }: EditTarget): boolean {
  // The selection isn't trimmed, so a single selected space is enough. In plain page content with
  // nothing selected, no menu opens.
  return isEditable || selectionText !== '';
}

export function createEditContextMenuTemplate(
  { isEditable, editFlags }: EditTarget,
  isMac: boolean,
): MenuItemConstructorOptions[] {
  const copy: MenuItemConstructorOptions = { label: '复制', role: 'copy', enabled: editFlags.canCopy };
  // Text that can't be edited gets a menu of one item, greyed out if editFlags.canCopy is false.
  if (!isEditable) return [copy];
  return [
    { label: '撤销', role: 'undo', enabled: editFlags.canUndo },
    { label: '重做', role: 'redo', enabled: editFlags.canRedo },
    { type: 'separator' },
    { label: '剪切', role: 'cut', enabled: editFlags.canCut },
    copy,
    { label: '粘贴', role: 'paste', enabled: editFlags.canPaste },
    ...(isMac ? [{ label: '粘贴并匹配样式', role: 'pasteAndMatchStyle' } as const] : []),
    { label: '删除', role: 'delete', enabled: editFlags.canDelete },
    { type: 'separator' },
    { label: '全选', role: 'selectAll', enabled: editFlags.canSelectAll },
  ];
}

export function attachEditContextMenu(window: BrowserWindow, Menu: Shell['Menu'], isMac: boolean): void {
  // Each call adds a listener, so a second call for the same window would open the menu twice for
  // one click.
  window.webContents.on('context-menu', (_event, target) => {
    if (!shouldShowEditContextMenu(target)) return;
    // With the source type, a menu opened from the keyboard appears at the text and not at the mouse pointer.
    const { x, y, menuSourceType: sourceType } = target;
    Menu.buildFromTemplate(createEditContextMenuTemplate(target, isMac)).popup({ window, x, y, sourceType });
  });
}
