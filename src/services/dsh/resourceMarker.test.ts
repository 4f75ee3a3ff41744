/*
 * Checks that file markers are written, read, removed and replaced by names in a fixed way. Most
 * tests start from one valid `input` and change a single field or a few characters, so a failure
 * points to one rule. `encode` uses the real encoder, while `createV2Token` builds tokens with
 * Node's `Buffer`, which gives an independent comparison and allows payloads that the encoder
 * refuses. Two tests also measure long texts full of unfinished markers, and the last one compares
 * the UTF-8 and base64url functions with Node.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../../host/common/testSpeed.ts';
import {
  base64UrlDecode,
  base64UrlEncode,
  encodeDurableResourceMarkerV2,
  extractDurableResourceMarkers,
  parseDurableResourceMarkerToken,
  replaceMarkersByNames,
  stripDurableResourceMarkerTokens,
  utf8Decode,
  utf8Encode,
} from './resourceMarker.ts';

const uri = `local://lws_${'1'.repeat(32)}/lf_${'2'.repeat(32)}`;
const contentVersion = `sha256:${'ab'.repeat(32)}`;
const input = { resourceIndex: 1, displayName: '合同.docx', contentVersion, truncated: false, uri };

/**
 * Returns 'none' instead of null, so that callers can slice and compare the result as a string.
 */
function encode(change: object = {}): string {
  return encodeDurableResourceMarkerV2({ ...input, ...change }) ?? 'none';
}

function createV2Token(payload: unknown): string {
  return `[morvelin-local-file:v2 ${Buffer.from(JSON.stringify(payload)).toString('base64url')}]`;
}

/**
 * The order of the keys matters: `JSON.stringify` keeps it, and the first test compares whole
 * lines. It must match the order in `encodeDurableResourceMarkerV2`.
 */
const payload = { resourceId: 'r1', name: '合同.docx', contentVersion, truncated: false, ref: uri };
const v1Token = `[morvelin-local-file r01 name="合同.docx" version=${contentVersion} truncated=true ref=${uri}/]`;

test('a marker line has a fixed form and can be read back', () => {
  const line = encode();
  assert.equal(line, createV2Token(payload));
  const marker = parseDurableResourceMarkerToken(line);
  assert.deepEqual(marker, {
    schema: 'v2',
    resourceId: 'r1',
    name: '合同.docx',
    contentVersion,
    truncated: false,
    uri,
    version: 'ab'.repeat(32),
    ref: {
      uri,
      kind: 'workspace-file',
      origin: 'local',
      displayName: '合同.docx',
      version: 'ab'.repeat(32),
      permissions: ['read'],
    },
    valid: true,
  });
  // Encoding the name and address that were read gives the same line again, so shortening and
  // cleaning a name a second time changes nothing.
  assert.equal(encode({ displayName: marker?.name, uri: marker?.uri }), line);
});

test('a file gets no marker if its number, name, version or address is invalid, and a long name is shortened', () => {
  // Each entry breaks one field. 'first' becomes NaN and infinity stays infinite after rounding
  // down, so neither is a whole number of at least 1. The uppercase version fails because prefix
  // and digits must be lowercase.
  const unusable = [
    { resourceIndex: 0 },
    { resourceIndex: -1 },
    { resourceIndex: 'first' },
    { resourceIndex: Number.POSITIVE_INFINITY },
    { displayName: ' \t' },
    { contentVersion: contentVersion.toUpperCase() },
    { contentVersion: 'ab'.repeat(32) },
    { uri: uri.replace('2', 'A') },
    { uri: undefined },
  ];
  for (const change of unusable) assert.equal(encode(change), 'none', JSON.stringify(change));

  const read = (change: object) => parseDurableResourceMarkerToken(encode(change));
  assert.equal(read({ resourceIndex: 2.9 })?.resourceId, 'r2');
  assert.equal(read({ resourceIndex: '3' })?.resourceId, 'r3');
  // The text 'true' isn't the boolean true, so the marker says false instead of being refused.
  assert.equal(read({ truncated: 'true' })?.truncated, false);
  // A line break of two characters becomes one space. Quotes, brackets and backslashes survive
  // because the payload is encoded. The emoji takes two code units, numbers 128 and 129, so a
  // limit of 128 would split it, and it is dropped whole.
  const names: [string, string][] = [
    [' a\tb\r\nc"]\\/ ', 'a b c"]\\/'],
    ['x'.repeat(130), 'x'.repeat(128)],
    [`${'x'.repeat(127)}😀`, 'x'.repeat(127)],
    ['half \ud83d, half \ude00', 'half \ufffd, half \ufffd'],
  ];
  for (const [displayName, name] of names) {
    const marker = read({ displayName });
    assert.deepEqual([marker?.name, marker?.valid], [name, true]);
  }
});

test("a malformed marker isn't read, and a marker with an invalid field is read as invalid", () => {
  const { ref: _, ...fourMembers } = payload;
  const line = encode();
  // These fail on structure and give null: a key too many or too few, a wrong type, a list,
  // padding, or a missing end. The token with a space after it fails because the pattern must
  // reach the end of the text. `extractDurableResourceMarkers` trims each line first for this
  // reason.
  const malformed = [
    createV2Token({ ...payload, extra: 1 }),
    createV2Token(fourMembers),
    createV2Token({ ...payload, truncated: 'false' }),
    createV2Token([payload]),
    line.replace(']', '=]'),
    line.slice(0, -1),
    '[morvelin-local-file:v2 ]',
    '[morvelin-local-file:v2 e30]',
    v1Token.replace('r01', 'x1'),
    v1Token.replace('/]', ']'),
    `${v1Token} `,
    null,
  ];
  for (const token of malformed) assert.equal(parseDurableResourceMarkerToken(token), null, String(token));

  // Here the structure is right but a value isn't, so the result is a marker with `valid` false
  // and no `ref`. The id 'r' reaches this stage in version 2, whereas in version 1 the pattern for
  // the whole token already demands digits.
  const faulty = [
    createV2Token({ ...payload, name: ' ' }),
    createV2Token({ ...payload, resourceId: 'r' }),
    v1Token.replace('合同.docx', ''),
    v1Token.replace('sha256:', ''),
  ];
  for (const token of faulty) {
    const marker = parseDurableResourceMarkerToken(token);
    assert.deepEqual([marker?.valid, marker?.ref], [false, undefined], token);
  }
  const v1Marker = parseDurableResourceMarkerToken(v1Token);
  assert.deepEqual(
    [v1Marker?.schema, v1Marker?.resourceId, v1Marker?.truncated, v1Marker?.valid],
    ['v1', 'r01', true, true],
  );
});

test('markers on their own lines are removed, markers in code blocks and sentences stay', () => {
  const second = encode({ resourceIndex: 2, displayName: '证据.pdf' });
  const faulty = createV2Token({ ...payload, contentVersion: 'v1' });
  const kept = ['请审查', '```', second, '```', `见 ${second} 一段`];
  // `second` occurs three times: in the code block, inside a sentence and on a line of its own.
  // The last one is removed, and the blank lines around it are trimmed. The version 1 line has
  // spaces and a carriage return around it, yet is still found.
  const text = ['请审查', encode(), ` \t${v1Token}\r`, faulty, ...kept.slice(1), '', second, '', ''].join(
    '\n',
  );
  const result = extractDurableResourceMarkers(text);
  assert.equal(result.text, kept.join('\n'));
  assert.deepEqual(
    result.markers.map((marker) => marker.resourceId),
    ['r1', 'r01', 'r2'],
  );
  assert.equal(result.invalidCount, 1);
});

test('markers are removed from any place in a text', async () => {
  // Removal looks at the form, not the content, so 'YQ' counts as a payload. In the third case
  // four line breaks remain and are reduced to two. In the last two cases an outer marker without
  // its own end either stays, because the inner one ends without a slash, or swallows the inner
  // one up to the shared '/]'.
  const cases: [string, string][] = [
    [`前${encode()}后${v1Token}。`, '前后。'],
    [`问题\n\n${encode()}\n${encode()}\n`, '问题'],
    [`a\n\n${encode()}\n\nb`, 'a\n\nb'],
    ['[morvelin-local-file:v2 ] x', '[morvelin-local-file:v2 ] x'],
    ['[morvelin-local-file:v2 a b] x', '[morvelin-local-file:v2 a b] x'],
    ['[morvelin-local-file /] x', '[morvelin-local-file /] x'],
    ['[morvelin-local-file a\n/] x', '[morvelin-local-file a\n/] x'],
    ['[morvelin-local-file [morvelin-local-file:v2 YQ] x', '[morvelin-local-file  x'],
    ['[morvelin-local-file [morvelin-local-file x/]y', 'y'],
  ];
  for (const [text, stripped] of cases) assert.equal(stripDurableResourceMarkerTokens(text), stripped);

  // No marker here ever ends. Searching for the end anew at each start would take quadratic time,
  // so `replaceMarkers` remembers the last end it found. The expected text is trimmed because
  // trailing spaces are removed even if no marker was.
  await assertLinearForRepeats(['[morvelin-local-file '], 2_000_000, (open) =>
    assert.equal(stripDurableResourceMarkerTokens(open), open.trimEnd()),
  );
});

test('markers are replaced by file names, even if a model has copied them with errors', async () => {
  const line = encode({ displayName: 'a"b\\[1].pdf' });
  // Position 150 lies behind the name in the payload, so a character lost there, or a cut, leaves
  // the name readable. The Chinese text after a marker without its "]" can't belong to the payload
  // and stays. If no name can be read, the token stays as it is.
  const cases: [string, string][] = [
    [`见${line}${encode()}[1]、${v1Token}。`, '见a"b\\[1].pdf合同.docx[1]、合同.docx。'],
    [`${encode().slice(0, 150)}${encode().slice(151)}第三条`, '合同.docx第三条'],
    [`${encode().slice(0, 150)}……]`, '合同.docx……]'],
    [`${encode().slice(0, -1)}第三条\n`, '合同.docx第三条\n'],
    [
      '[morvelin-local-file:v2 e30] [morvelin-local-file r1 x/]',
      '[morvelin-local-file:v2 e30] [morvelin-local-file r1 x/]',
    ],
  ];
  for (const [text, named] of cases) assert.equal(replaceMarkersByNames(text), named);
  const openTokens = ['[morvelin-local-file ', '[morvelin-local-file:v2 a'];
  // Unlike removal, this returns the text with its trailing space, because `replaceMarkersByNames`
  // doesn't trim.
  await assertLinearForRepeats(openTokens, 2_000_000, (open) =>
    assert.equal(replaceMarkersByNames(open), open),
  );
});

test('UTF-8 and base64url are encoded and decoded as in Node, and malformed input always has the same result', () => {
  // In the first case the second byte isn't a continuation byte, but its low six bits are used: 3
  // * 64 + 1 = 193, which is U+00C1. The fourth gives 0x13FFFF, above the Unicode limit, so its
  // four bytes become one U+FFFD.
  const decoded: [number[], string][] = [
    [[0xc3, 0x41], '\u00c1'],
    [[0x41, 0xe4], 'A\ufffd'],
    [[0xed, 0xa0, 0x80], '\ufffd'],
    [[0xf4, 0xbf, 0xbf, 0xbf, 0x41], '\ufffdA'],
    [[0x80, 0xc1, 0xf5], '\ufffd\ufffd\ufffd'],
  ];
  for (const [bytes, text] of decoded) assert.equal(utf8Decode(Uint8Array.from(bytes)), text);

  const text = 'aé合😀\0';
  for (let length = 0; length <= text.length; length += 1) {
    // At length 4 the cut splits the emoji. `toWellFormed` turns the half into U+FFFD, which Node
    // would write as well, so both results agree. The parts have 0, 1, 3, 6, 9, 10 and 11 bytes,
    // which covers each remainder of base64's groups of three.
    const part = text.slice(0, length).toWellFormed();
    const bytes = utf8Encode(part);
    // The strict comparison also compares prototypes, so the `Uint8Array` must become a `Buffer`
    // first.
    assert.deepEqual(Buffer.from(bytes), Buffer.from(part));
    assert.equal(utf8Decode(bytes), part);
    assert.equal(base64UrlEncode(bytes), Buffer.from(part).toString('base64url'));
    // Length 0 is left out because `base64UrlDecode` returns null for an empty string.
    if (length > 0) assert.deepEqual(base64UrlDecode(base64UrlEncode(bytes)), bytes);
  }
  // A lone surrogate is written as three bytes that `utf8Decode` reads as U+FFFD.
  // `markerDisplayName` replaces such halves beforehand, so a name reads back unchanged.
  assert.deepEqual([...utf8Encode('\ud800')], [0xed, 0xa0, 0x80]);
  for (const refused of ['', 'YQ==', 'YR', 'a+b/', 'AAAAB'])
    assert.equal(base64UrlDecode(refused), null, refused);
  // Five characters hold 30 bits: three bytes and six bits left over. They are dropped if they are
  // zero, as here, while 'AAAAB' above is refused.
  assert.deepEqual(base64UrlDecode('AAAAA'), new Uint8Array(3));
});
