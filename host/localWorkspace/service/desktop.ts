// What the local workspace needs of the desktop: dialogs, other programs to open files, and events for the page.
import type { BaseWindow, MessageBoxOptions, OpenDialogOptions } from 'electron';
import { WORKSPACE_PUSH_CHANNELS, type WorkspacePush } from '#shared/workspaceChannels.ts';
import type { WorkspacePushPayload } from '#shared/workspaceRequests.ts';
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
  /** The first argument for a dialog: the main window. Without a main window, this argument is left out. */
  const parentWindowArgs = () => {
    const window = getMainWindow();
    return (window?.isDestroyed() === false ? [window] : []) as unknown as [BaseWindow];
  };

  /** Sends an event to the page. If there is no main window, the event is lost. */
  const push = <Push extends WorkspacePush>(listener: Push, payload: WorkspacePushPayload<Push>): void => {
    livePageOf(getMainWindow())?.send(WORKSPACE_PUSH_CHANNELS[listener], payload);
  };

  return {
    push,

    /** Calls `onChange` at once, and then each time the current main window gets or loses the focus. */
    watchWindowFocus(onChange: (isInFront: boolean) => void): void {
      const window = getMainWindow();
      onChange(window?.isFocused() ?? false);
      window?.on('focus', () => onChange(true)).on('blur', () => onChange(false));
    },

    /** Sends an event to the page. If that fails, the error is only logged. */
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

    /** Returns the chosen paths, or an empty list if the user cancels. */
    async showOpenDialog(options: OpenDialogOptions): Promise<string[]> {
      const { canceled, filePaths } = await dialog.showOpenDialog(...parentWindowArgs(), options);
      return canceled ? [] : filePaths;
    },

    async showSaveDialog(title: string, suggestedName: string): Promise<string | null> {
      const options = createSaveDialogOptions(title, suggestedName);
      const { canceled, filePath } = await dialog.showSaveDialog(...parentWindowArgs(), options);
      return canceled ? null : filePath || null;
    },

    /** Shows a message. Returns the index of the button that the user clicks. */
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
