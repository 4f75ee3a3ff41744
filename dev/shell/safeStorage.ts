// Stands in for Electron's encrypted storage. Use it only for development: the key is stored next to the encrypted
// data. As in Electron on Windows, the key is in the file "Local State" and is read once, when the application starts.
// If the file is missing or damaged, a new key is created.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { SafeStorage } from 'electron';
import { app } from './app.ts';

const CIPHER = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;

let key = Buffer.alloc(0);
app.once('ready', () => {
  key = readKey();
});

export const safeStorage: Pick<SafeStorage, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'> = {
  isEncryptionAvailable: () => app.isReady(),
  encryptString(plainText) {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(CIPHER, key, iv);
    const sealed = Buffer.concat([cipher.update(plainText, 'utf8'), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), sealed]);
  },
  decryptString(encrypted) {
    const decipher = createDecipheriv(CIPHER, key, encrypted.subarray(0, IV_BYTES));
    decipher.setAuthTag(encrypted.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
    return (
      decipher.update(encrypted.subarray(IV_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
    );
  },
};

function readKey(): Buffer<ArrayBuffer> {
  const file = path.join(app.getPath('userData'), 'Local State');
  try {
    return Buffer.from(JSON.parse(readFileSync(file, 'utf8')).os_crypt.encrypted_key, 'base64');
  } catch {
    const newKey = randomBytes(32);
    const settings = { os_crypt: { encrypted_key: newKey.toString('base64') } };
    writeFileSync(file, JSON.stringify(settings), { mode: 0o600 });
    return newKey;
  }
}
