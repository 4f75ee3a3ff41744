// Secret storage. The key lies in a file beside the data that it seals: right for trying things out, and for no more.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { SafeStorage } from 'electron';
import { app } from './app.ts';

const CIPHER = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;

export const safeStorage: Pick<SafeStorage, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'> = {
  isEncryptionAvailable: () => app.isReady(),
  // The result is the IV (12 bytes), the tag (16 bytes) and then the ciphertext, which in GCM is
  // as long as the UTF-8 text: "abc" gives 31 bytes.
  encryptString(plainText) {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(CIPHER, key(), iv);
    const sealed = Buffer.concat([cipher.update(plainText, 'utf8'), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), sealed]);
  },
  decryptString(encrypted) {
    const decipher = createDecipheriv(CIPHER, key(), encrypted.subarray(0, IV_BYTES));
    // `final` checks this tag and throws if the key or the data doesn't match, so the tag must be
    // set before it.
    decipher.setAuthTag(encrypted.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
    return (
      decipher.update(encrypted.subarray(IV_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
    );
  },
};

function key(): Buffer {
  const file = path.join(app.getPath('userData'), 'shell-secret.key');
  try {
    return readFileSync(file);
  } catch {
    const made = randomBytes(32);
    // With `wx`, writing fails if the file exists. So a key that is there but couldn't be read
    // isn't replaced, which would make earlier data impossible to decrypt.
    writeFileSync(file, made, { mode: 0o600, flag: 'wx' });
    return made;
  }
}
