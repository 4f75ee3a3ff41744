/*
 * Checks encryption, search tokens and the key file, partly by round trips and partly against
 * fixed values. The fixed values pin the stored format: a change to the layout, the key derivation
 * or the token hash fails here even if encrypting and decrypting still fit each other. The last
 * two tests work on real files in temporary folders.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import {
  decryptBuffer,
  decryptField,
  deriveIndexKey,
  encryptBuffer,
  encryptField,
  hmacToken,
  normalizeSearchTokens,
  openDataKey,
} from './local-agent-crypto.ts';
import { testKeyProtector } from './testStore.ts';

/**
 * The bytes 0 to 31. The key has to stay fixed because the sealed value and the hashes below fit
 * only this one.
 */
const key = Buffer.from(Array.from({ length: 32 }, (_, index) => index));
/**
 * This value and the two hashes below were made by another program. They test that data on users' disks stay readable.
 */
const sealedByOtherProgram = Buffer.from(
  '514b52316465666768696a6b6c6d6e6fbdc6220bd43e210069e77ca47df7e1e5aeba5683f45e767ca4f4b050556f8248f52aa9836ce645',
  'hex',
);

test('data that earlier versions have encrypted can be read, and search tokens stay the same', () => {
  assert.equal(decryptField(key, sealedByOtherProgram), '案卷 ⚖️\n起诉状');
  const indexKey = deriveIndexKey(key);
  assert.equal(indexKey.toString('hex'), '6185a4e7f2d4014d2a18f3fc6961f4b0be2a31c594169ab17ae5832da868e737');
  assert.equal(
    hmacToken(indexKey, '合同'),
    '8d77ecfb3dc6c7a2601eb76da31357d7d3d92d11d2a648f226fc9d949cfa1d0e',
  );
});

test('encrypted data can be decrypted, and encrypting a text twice gives different results', () => {
  // Chosen around the piece size of 1 MiB: 0 skips the loop, 1 MiB is one full piece whose memory
  // is freed, and the last size makes two full pieces and one of 5 bytes.
  for (const size of [0, 1, 1024 * 1024, 2 * 1024 * 1024 + 5]) {
    const plain = Buffer.alloc(size, 'abc');
    const sealed = encryptBuffer(key, plain);
    assert.equal(sealed.length, 32 + size);
    assert.ok(decryptBuffer(key, sealed).equals(plain), `${size} bytes`);
  }
  assert.notDeepEqual(encryptField(key, '').subarray(4), encryptField(key, '').subarray(4));
});

test('decrypting fails if the value was changed, shortened or encrypted with another key', () => {
  // Starts after the four magic bytes, which are checked separately. One flipped bit in the IV,
  // the tag or the ciphertext makes the GCM check in final fail.
  for (let index = 4; index < sealedByOtherProgram.length; index += 1) {
    const changed = Buffer.from(sealedByOtherProgram);
    changed[index] = (changed[index] as number) ^ 1;
    assert.throws(() => decryptField(key, changed), `byte ${index}`);
  }
  assert.throws(() => decryptField(Buffer.alloc(32), sealedByOtherProgram));
  // The first value is one byte shorter than the header. The second is long enough but lacks the
  // magic bytes.
  for (const foreign of [sealedByOtherProgram.subarray(0, 31), Buffer.alloc(40)]) {
    assert.throws(() => decryptField(key, foreign), { message: 'encrypted field invalid' });
    assert.throws(() => decryptBuffer(key, foreign), { message: 'encrypted buffer invalid' });
  }
});

test('a text is split into search words, ignoring character width and letter case', () => {
  // The x and the single 𠀀 are dropped as words of one letter. The pattern's u flag counts 𠀀 as
  // one letter, though it takes two UTF-16 units.
  const cases: [string | undefined, string[]][] = [
    ['ＡＢ１２ 合同法 x', ['ab12', '合同法']],
    ['劳动合同纠纷.docx', ['劳动合同纠纷', 'docx']],
    ['第３条', ['第3条']],
    ['合同 Contract，合同/contract', ['合同', 'contract']],
    ['𠀀 𠀀𠀁', ['𠀀𠀁']],
    ['— , !', []],
    [undefined, []],
  ];
  for (const [text, words] of cases) assert.deepEqual(normalizeSearchTokens(text), words, text);
});

test('the data key is created once and then read from its file', (t) => {
  const baseDir = path.join(temporaryFolder(t), 'a', 'local-agent');
  assert.throws(() => openDataKey(baseDir, { ...testKeyProtector, isEncryptionAvailable: () => false }), {
    message: 'secure storage unavailable',
  });
  // The secret storage is checked before mkdirSync runs, so a refusal leaves no folder behind.
  assert.equal(existsSync(baseDir), false);

  const createdKey = openDataKey(baseDir, testKeyProtector);
  assert.equal(createdKey.length, 32);
  assert.ok(openDataKey(baseDir, testKeyProtector).equals(createdKey));
  assert.deepEqual(readdirSync(baseDir), ['key.enc']);
  assert.equal(statSync(baseDir).mode & 0o777, 0o700);
  assert.equal(statSync(path.join(baseDir, 'key.enc')).mode & 0o777, 0o600);
});

test("a key file that can't be used is never replaced", (t) => {
  const baseDir = temporaryFolder(t);
  const keyFile = path.join(baseDir, 'key.enc');
  mkdirSync(baseDir, { recursive: true });
  // Both invalid keys have 44 characters, so a length check wouldn't find them: the Base64 of 31
  // bytes ends in two equals signs where 32 bytes give one, and a question mark isn't a Base64
  // character.
  const cases: [Buffer, string][] = [
    [Buffer.from('of another user'), 'not sealed by this user'],
    [testKeyProtector.encryptString(Buffer.alloc(31).toString('base64')), 'secure storage key invalid'],
    [testKeyProtector.encryptString('?'.repeat(44)), 'secure storage key invalid'],
  ];
  for (const [content, message] of cases) {
    writeFileSync(keyFile, content);
    assert.throws(() => openDataKey(baseDir, testKeyProtector), { message });
    assert.ok(readFileSync(keyFile).equals(content));
  }
});
