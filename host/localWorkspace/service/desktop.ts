// What the local workspace asks of the desktop: the system's dialogs, its other programs, and the main window's page.
import type { BaseWindow, MessageBoxOptions, OpenDialogOptions } from 'electron';
import { WORKSPACE_PUSH_CHANNELS, type WorkspacePush } from '../../../src/services/dsh/workspaceChannels.ts';
import type { WorkspacePushPayload } from '../../../src/services/dsh/workspaceRequests.ts';
import { livePageOf } from '../../common/callerCheck.ts';
import { errorText } from '../../common/errorText.ts';
import type { MainWindowSource, Shell } from '../../common/platform.ts';
import { createSaveDialogOptions } from '../../common/saveDialog.ts';
import { storeError } from '../store/errors.ts';

export type Desktop = ReturnType<typeof createDesktop>;

export function createDesktop(
  { dialog, shell }: Pick<Shell, 'dialog' | 'shell'>,
  { getMainWindow }: MainWindowSource,
) {
  /** Comes before a dialog's options: the window to which it belongs or, while there is none, nothing. */
  const parentWindowArgs = () => {
    const window = getMainWindow();
    return (window?.isDestroyed() === false ? [window] : []) as unknown as [BaseWindow];
  };

  /** Whoever listens misses it while there is no window. */
  const push = <Push extends WorkspacePush>(listener: Push, payload: WorkspacePushPayload<Push>): void => {
    livePageOf(getMainWindow())?.send(WORKSPACE_PUSH_CHANNELS[listener], payload);
  };

  return {
    push,

    /** Tells whether the window of now is in front, at once and with every change. */
    watchWindowFocus(onChange: (isInFront: boolean) => void): void {
      const window = getMainWindow();
      onChange(window?.isFocused() ?? false);
      window?.on('focus', () => onChange(true)).on('blur', () => onChange(false));
    },

    /** A push of which nobody waits to hear that it failed. */
    announce<Push extends WorkspacePush>(
      listener: Push,
      payload: WorkspacePushPayload<Push>,
      subject: string,
    ): void {
      try {
        push(listener, payload);
      } catch (error) {
        console.info(`${subject} broadcast failed: ${errorText(error)}`);
      }
    },

    /** The chosen paths; empty when the user cancelled. */
    async showOpenDialog(options: OpenDialogOptions): Promise<string[]> {
      const { canceled, filePaths } = await dialog.showOpenDialog(...parentWindowArgs(), options);
      return canceled ? [] : filePaths;
    },

    async showSaveDialog(title: string, suggestedName: string): Promise<string | null> {
      const options = createSaveDialogOptions(title, suggestedName);
      const { canceled, filePath } = await dialog.showSaveDialog(...parentWindowArgs(), options);
      return canceled ? null : filePath || null;
    },

    /** The index of the button that the user chose. */
    async askUser(options: MessageBoxOptions): Promise<number> {
      return (await dialog.showMessageBox(...parentWindowArgs(), options)).response;
    },

    async openInSystem(target: string): Promise<true> {
      if (await shell.openPath(target)) throw storeError('SYSTEM_OPEN_FAILED');
      return true;
    },

    revealInFolder(target: string): true {
      shell.showItemInFolder(target);
      return true;
    },
  };
}
