// What the local workspace asks of the desktop: the system's dialogs, its other programs, and the main window's page.
import type { BaseWindow, MessageBoxOptions, OpenDialogOptions } from 'electron';
import { WORKSPACE_PUSH_CHANNELS, type WorkspacePush } from '../../../src/services/dsh/workspaceChannels.ts';
import type { WorkspaceNews } from '../../../src/services/dsh/workspaceRequests.ts';
import { livePageOf } from '../../common/callerCheck.ts';
import { errorText } from '../../common/errorText.ts';
import type { MainWindowSource, Shell } from '../../common/platform.ts';
import { saveDialogFor } from '../../common/saveDialog.ts';
import { storeError } from '../store/errors.ts';

export type Desktop = ReturnType<typeof createDesktop>;

export function createDesktop(
  { dialog, shell }: Pick<Shell, 'dialog' | 'shell'>,
  { getMainWindow }: MainWindowSource,
) {
  /** Comes before a dialog's options: the window to which it belongs or, while there is none, nothing. */
  const parent = () => {
    const window = getMainWindow();
    return (window?.isDestroyed() === false ? [window] : []) as unknown as [BaseWindow];
  };

  /** Whoever listens misses it while there is no window. */
  const push = <Push extends WorkspacePush>(listener: Push, payload: WorkspaceNews<Push>): void => {
    livePageOf(getMainWindow())?.send(WORKSPACE_PUSH_CHANNELS[listener], payload);
  };

  return {
    push,

    /** Tells whether the window of now is in front, at once and with every change. */
    followFront(tell: (isInFront: boolean) => void): void {
      const window = getMainWindow();
      tell(window?.isFocused() ?? false);
      window?.on('focus', () => tell(true)).on('blur', () => tell(false));
    },

    /** A push of which nobody waits to hear that it failed. */
    announce<Push extends WorkspacePush>(
      listener: Push,
      payload: WorkspaceNews<Push>,
      subject: string,
    ): void {
      try {
        push(listener, payload);
      } catch (error) {
        console.info(`${subject} broadcast failed: ${errorText(error)}`);
      }
    },

    /** The chosen paths; empty when the user cancelled. */
    async chooseToOpen(options: OpenDialogOptions): Promise<string[]> {
      const { canceled, filePaths } = await dialog.showOpenDialog(...parent(), options);
      return canceled ? [] : filePaths;
    },

    async chooseToSave(title: string, suggestedName: string): Promise<string | null> {
      const options = saveDialogFor(title, suggestedName);
      const { canceled, filePath } = await dialog.showSaveDialog(...parent(), options);
      return canceled ? null : filePath || null;
    },

    /** The index of the button that the user chose. */
    async ask(options: MessageBoxOptions): Promise<number> {
      return (await dialog.showMessageBox(...parent(), options)).response;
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
