// Saves data of the page in a file that the user chooses.
import { textIfWorkspaceOpen } from '../activeWorkspace.ts';
import { notify } from '../common/notices.ts';
import { hollarvineDesktop } from '../host.ts';

/** The workspace from which each file was downloaded, by the name of the file. */
const workspaceByFilename = new Map<string, string>();

hollarvineDesktop.onDownloadSaved(({ filename, path, state }) => {
  // The user may have chosen another name than the one that was proposed.
  const name = path.split(/[/\\]/).at(-1) || filename;
  const outcome = state ? '没有存好，请再试一次' : '已存好';
  notify(
    textIfWorkspaceOpen(workspaceByFilename.get(filename) ?? '', `《${name}》${outcome}`, `文件${outcome}`),
  );
});

/** Asks the user where to save the file. Tells him later whether it was saved. */
export function download(filename: string, content: Blob, workspaceId: string): void {
  workspaceByFilename.set(filename, workspaceId);
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = filename;
  link.click();
  // The download reads the data after the click, so the URL must stay valid for a while.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
