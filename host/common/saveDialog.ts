import type { FileFilter, SaveDialogOptions } from 'electron';

/** Passes the file's type to the dialog, so that Windows adds the extension if the user types a name without it. */
export function createSaveDialogOptions(title: string, defaultPath: string): SaveDialogOptions {
  return { title, defaultPath, filters: fileFiltersFor(defaultPath) };
}

/** Returns an empty list for a name without an extension. */
function fileFiltersFor(name: string): FileFilter[] {
  const [, extension] = /[^\\/]\.([a-z0-9]{1,10})$/i.exec(name) ?? [];
  return extension
    ? [{ name: `${extension.toUpperCase()} 文件`, extensions: [extension.toLowerCase()] }]
    : [];
}
