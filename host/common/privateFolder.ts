// Folders whose files concern nobody but the user who runs the application.
import { chmodSync, mkdirSync } from 'node:fs';

/** Makes the folder where it is missing, and closes it to the other accounts of the machine in any case. */
export function makePrivateFolder(folder: string): void {
  mkdirSync(folder, { recursive: true });
  chmodSync(folder, 0o700);
}
