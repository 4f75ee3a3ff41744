// On Windows the key behind the system's secret storage lies only in a settings file of the shell, sealed for the user's
// account. Where that file is damaged, the shell makes a new key, and the workspace could never be opened again. So the
// sealed key has a copy beside the data key that it protects. Other systems keep it themselves, and there is nothing to copy.
import path from 'node:path';
import { isRecord } from '../../src/services/dsh/text.ts';
import { errorText } from '../common/errorText.ts';
import { readJsonDocument, replaceFile } from '../common/smallDocument.ts';
import { readIfPresent } from './local-agent-crypto.ts';

/** Lies in the folder of the data key. */
const COPY_NAME = 'system-key';

const settingsPath = (userDataDir: string) => path.join(userDataDir, 'Local State');

/**
 * For the moment when a data key of an earlier run has been opened: that proves that the settings hold the right key. One
 * that has just been made may be sealed with a key that isn't written yet, so it is for a while later then.
 */
export function backUpSystemKey(userDataDir: string, storeDir: string): void {
  tryOrWarn('kept', () => {
    const { key } = readSettings(userDataDir);
    if (key !== null && key !== readCopy(storeDir)) replaceFile(path.join(storeDir, COPY_NAME), key);
  });
}

/** Has to come before the shell is ready, for only then it reads its settings. */
export function restoreSystemKey(userDataDir: string, storeDir: string): void {
  tryOrWarn('put back', () => {
    const copy = readCopy(storeDir);
    const { settings, encryptionSettings, key } = readSettings(userDataDir);
    if (copy === null || copy === key) return;
    const restored = { ...settings, os_crypt: { ...encryptionSettings, encrypted_key: copy } };
    replaceFile(settingsPath(userDataDir), JSON.stringify(restored));
    console.warn('[local-workspace] the shell had lost the system key; its copy was put back');
  });
}

function readCopy(storeDir: string): string | null {
  return readIfPresent(path.join(storeDir, COPY_NAME))?.toString() || null;
}

function readSettings(userDataDir: string) {
  const document = readJsonDocument(settingsPath(userDataDir));
  const settings = isRecord(document) ? document : {};
  const encryptionSettings = isRecord(settings['os_crypt']) ? settings['os_crypt'] : {};
  const key = encryptionSettings['encrypted_key'];
  return { settings, encryptionSettings, key: typeof key === 'string' && key !== '' ? key : null };
}

/** Without the copy everything works as long as the shell's settings are sound. */
function tryOrWarn(action: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.warn(`[local-workspace] the system key could not be ${action}: ${errorText(error)}`);
  }
}
