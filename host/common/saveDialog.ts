// What the system's save dialogs are told of the file.
import type { FileFilter, SaveDialogOptions } from 'electron';

/** With the kind of file: on Windows a name that the user types without an extension gets none otherwise. */
export function createSaveDialogOptions(title: string, defaultPath: string): SaveDialogOptions {
  return { title, defaultPath, filters: fileFiltersFor(defaultPath) };
}

/** Empty for a name without an extension. */
function fileFiltersFor(name: string): FileFilter[] {
  const [, extension] = /[^\\/]\.([a-z0-9]{1,10})$/i.exec(name) ?? [];
  return extension
    ? [{ name: `${extension.toUpperCase()} 文件`, extensions: [extension.toLowerCase()] }]
    : [];
}
