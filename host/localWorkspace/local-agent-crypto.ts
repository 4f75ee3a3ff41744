// Encryption for the local stores. Each store's folder has a data key, which only the secret storage of the operating
// system can decrypt. This module also makes the tokens of the search index and the ids of local records.
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  type DecipherGCM,
  hkdfSync,
  type KeyObject,
  randomBytes,
  randomUUID,
} from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { writeFileAtomically } from './atomicWrite.ts';

/** The system's secret storage, bound to the user's account. */
export interface KeyProtector {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(sealed: Buffer): string;
}

/** The bytes of a key, or a KeyObject made from them. Short texts are encrypted much faster with a KeyObject. */
export type SecretKey = Uint8Array | KeyObject;

const KEY_FILE_NAME = 'key.enc';
const KEY_BYTES = 32;
/** Standard Base64 of exactly 32 bytes. */
const KEY_TEXT_PATTERN = /^[A-Za-z0-9+/]{43}=$/;

const CIPHER = 'aes-256-gcm';
/**
 * An encrypted value begins with these bytes. The IV, the authentication tag and the ciphertext follow in this order.
 */
const FIELD_MAGIC = Buffer.from('QKR1');
const IV_START = 4;
const TAG_START = 16;
/** The ciphertext begins after this many bytes. */
export const HEADER_BYTES = 32;
/** Data is encrypted in pieces of this size. With one large piece, the whole ciphertext would be in memory twice. */
const PIECE_BYTES = 1024 * 1024;

const INDEX_KEY_SALT = 'quintessa-vault-marker';
const INDEX_KEY_INFO = 'search-index-v1';

export function dataKeyPath(baseDir: string): string {
  return path.join(baseDir, KEY_FILE_NAME);
}

/**
 * Returns the data key of a store's folder, and creates it if there is none. A key file that can't be decrypted is
 * never replaced: once the secret storage works again, the data can be read again.
 */
export function openDataKey(baseDir: string, keyProtector: KeyProtector | null): Buffer {
  if (keyProtector?.isEncryptionAvailable() !== true) throw new Error('secure storage unavailable');
  mkdirSync(baseDir, { recursive: true, mode: 0o700 });
  const sealedKey = readIfPresent(dataKeyPath(baseDir));
  if (sealedKey === null) return createDataKey(baseDir, keyProtector);
  const keyText = keyProtector.decryptString(sealedKey);
  if (!KEY_TEXT_PATTERN.test(keyText)) throw new Error('secure storage key invalid');
  return Buffer.from(keyText, 'base64');
}

function createDataKey(baseDir: string, keyProtector: KeyProtector): Buffer {
  const key = randomBytes(KEY_BYTES);
  writeFileAtomically(dataKeyPath(baseDir), keyProtector.encryptString(key.toString('base64')));
  return key;
}

/** Returns the file's content, or null if the file doesn't exist. Throws if the file can't be read. */
export function readIfPresent(filePath: string): Buffer | null {
  try {
    return readFileSync(filePath);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/** Encrypts a value in pieces. `finish` returns the header, which comes before the ciphertext. */
export function createEncryption(key: SecretKey) {
  const iv = randomBytes(TAG_START - IV_START);
  const cipher = createCipheriv(CIPHER, key, iv);
  return {
    update: (piece: Uint8Array): Buffer => cipher.update(piece),
    finish(): Buffer {
      cipher.final();
      return Buffer.concat([FIELD_MAGIC, iv, cipher.getAuthTag()]);
    },
  };
}

export function encryptBuffer(key: SecretKey, plain: Uint8Array): Buffer {
  const encryption = createEncryption(key);
  const sealed = Buffer.allocUnsafe(HEADER_BYTES + plain.length);
  for (let start = 0; start < plain.length; start += PIECE_BYTES) {
    const piece = encryption.update(plain.subarray(start, start + PIECE_BYTES));
    sealed.set(piece, HEADER_BYTES + start);
    // Frees the piece's memory at once, so that a large file doesn't need twice the memory.
    if (piece.length === PIECE_BYTES) (piece.buffer as ArrayBuffer).transfer(0);
  }
  sealed.set(encryption.finish(), 0);
  return sealed;
}

export function decryptBuffer(key: SecretKey, sealed: Uint8Array): Buffer {
  return decryptChecked(key, sealed);
}

export function encryptField(key: SecretKey, text: string): Buffer {
  return encryptBuffer(key, Buffer.from(text));
}

export function decryptField(key: SecretKey, sealed: Uint8Array): string {
  return decryptChecked(key, sealed, 'encrypted field invalid').toString();
}

/**
 * Decrypts a value in pieces. The header is the beginning of the encrypted value. `final` throws if the value has been
 * changed or was encrypted with another key.
 */
export function createDecryption(
  key: SecretKey,
  header: Uint8Array,
  invalidMessage = 'encrypted buffer invalid',
): DecipherGCM {
  if (header.length < HEADER_BYTES || !FIELD_MAGIC.equals(header.subarray(0, IV_START))) {
    throw new Error(invalidMessage);
  }
  const decipher = createDecipheriv(CIPHER, key, header.subarray(IV_START, TAG_START));
  decipher.setAuthTag(header.subarray(TAG_START, HEADER_BYTES));
  return decipher;
}

/** Throws if the value has been changed or was encrypted with another key. */
function decryptChecked(key: SecretKey, sealed: Uint8Array, invalidMessage?: string): Buffer {
  const decipher = createDecryption(key, sealed, invalidMessage);
  const plain = decipher.update(sealed.subarray(HEADER_BYTES));
  decipher.final();
  return plain;
}

export function deriveIndexKey(dataKey: SecretKey): Buffer {
  return Buffer.from(hkdfSync('sha256', dataKey, INDEX_KEY_SALT, INDEX_KEY_INFO, KEY_BYTES));
}

/**
 * Returns the token that the search index stores instead of a word. Equal words have equal tokens, but nobody can read
 * the word from its token.
 */
export function hmacToken(indexKey: SecretKey, word: string): string {
  return createHmac('sha256', indexKey).update(word).digest('hex');
}

/**
 * Returns the different words of a text, in lower case. A word is a run of at least two letters or digits, so Chinese
 * text without spaces or punctuation is one word.
 */
export function normalizeSearchTokens(text: string | null | undefined): string[] {
  const words = (text ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .match(/[\p{L}\p{N}]{2,}/gu);
  return [...new Set(words)];
}

/**
 * Hashes an id, so that the database can find its records without containing the id itself. This doesn't protect ids
 * that can be guessed.
 */
export function hashIdentity(value: string): string {
  return createHash('sha256').update(value).digest('hex');
}

export type LocalIdPrefix = 'lws' | 'lf' | 'lfb' | 'lae' | 'ac';

export function createLocalId(prefix: LocalIdPrefix): string {
  return `${prefix}_${randomUUID().replaceAll('-', '')}`;
}
