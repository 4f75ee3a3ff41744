// Keeps a copy of the system key on Windows. Electron encrypts our data key with this system key, which it stores only
// in its settings file. If that file is damaged, Electron creates a new system key, and the workspace's data could
// never be read again. On other systems, the settings contain no system key, and nothing is copied.
import path from 'node:path';
import { isRecord } from '#shared/simpleValues.ts';
import { errorText } from '../common/errorText.ts';
import { readJsonDocument, replaceFile } from '../common/smallDocument.ts';
import { readIfPresent } from './local-agent-crypto.ts';

/** The copy is in the same folder as the data key. */
const COPY_NAME = 'system-key';

const settingsPath = (userDataDir: string) => path.join(userDataDir, 'Local State');

/**
 * Call this after a data key from an earlier run has been decrypted: this proves that the settings contain the right
 * system key. If the data key is new, wait a while first, because the system key may not be in the settings yet.
 */
export function backUpSystemKey(userDataDir: string, storeDir: string): void {
  tryOrWarn('kept', () => {
    const { key } = readSettings(userDataDir);
    if (key !== null && key !== readCopy(storeDir)) replaceFile(path.join(storeDir, COPY_NAME), key);
  });
}

/**
 * Puts the copy back into the settings if they contain no system key or a different one. Call this at the very start,
 * before Electron reads its settings.
 */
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

/** Prints errors instead of throwing them: the copy is needed only if Electron's settings are damaged. */
function tryOrWarn(action: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.warn(`[local-workspace] the system key could not be ${action}: ${errorText(error)}`);
  }
}
