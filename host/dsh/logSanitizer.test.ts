/*
 * Pins down what `sanitizeLogText` returns for sample values, and that its running time stays
 * linear. The samples are pairs of a raw text and its expected result, which `assertSanitized`
 * compares. They are grouped by the kind of data that is removed, but each text passes through all
 * steps of the sanitizer. An expected value therefore shows their combined effect, and a change to
 * one step can alter pairs in another group.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../common/testSpeed.ts';
import { sanitizeLogText } from './logSanitizer.ts';

/**
 * Checks the result for each text. Some console lines are sanitized twice, so a second time must not change the result.
 */
function assertSanitized(cases: readonly (readonly [raw: string, sanitized: string])[]): void {
  for (const [raw, sanitized] of cases) {
    assert.equal(sanitizeLogText(raw), sanitized);
    assert.equal(sanitizeLogText(sanitized), sanitized, `changed when sanitized again: ${raw}`);
  }
}

test('null and undefined stay unchanged, and other values become text', () => {
  assert.equal(sanitizeLogText(null), null);
  assert.equal(sanitizeLogText(undefined), undefined);
  assert.equal(sanitizeLogText(42), '42');
  assert.equal(sanitizeLogText(''), '');
});

test('the texts of documents are removed from log lines, even if a closing tag is missing', () => {
  const attached = (text: string) => `【用户提供的文件资料开始】${text}【用户提供的文件资料结束】`;
  // `redactDocumentTexts` tracks whether a frame is open, not which title opened it. So a closing
  // tag with another title ends the frame in the second case. In the third, the opening tag inside
  // the open frame is skipped, and the rest of the text is dropped.
  assertSanitized([
    [
      `a${attached('甲方\n乙方')}b${attached('丙方')}c`,
      `a${attached('<正文已脱敏>')}b${attached('<正文已脱敏>')}c`,
    ],
    [
      '【Hollarvine 云端委托结果开始】甲方【工具检索的公共法律知识结束】',
      '【Hollarvine 云端委托结果开始】<正文已脱敏>【工具检索的公共法律知识结束】',
    ],
    [
      `${attached('甲方')} 【要素式文书模板定义开始】（字段清单）甲方【用户提供的文件资料开始】乙方`,
      `${attached('<正文已脱敏>')} 【要素式文书模板定义开始】<正文已脱敏>…未闭合`,
    ],
  ]);
});

test('markers keep their tag and lose their payload', () => {
  // A closed marker may span lines, as in the third case. The last text has no `]`, so
  // `CUT_MARKER` handles it and stops at the line break, which keeps `next`.
  assertSanitized([
    ['[morvelin-local-file:v2 eyJyZXNvdXJjZUlkIjoicjEifQ]', '[morvelin-local-file:v2 <redacted>]'],
    ['[morvelin-local-file r1 name="合同.docx" ref=local://a/]', '[morvelin-local-file <redacted>]'],
    [
      '[morvelin-kb-search kbtk_1\n] [morvelin-other x]',
      '[morvelin-kb-search <redacted>] [morvelin-other x]',
    ],
    ['"[morvelin-local-file:v2 eyJyZXNv…\nnext', '"[morvelin-local-file:v2 <redacted>\nnext'],
  ]);
});

test('credentials are masked in all their forms', () => {
  // A JSON Web Token needs two dots, so `eyJhbGci.eyJz` stays. `task-abc` stays because no word
  // begins at its `sk-`. A header is masked up to the end of its line, and its value may begin on
  // the next line, as after `Cookie:`.
  assertSanitized([
    ['at host.eyJhbGci.eyJzdWIi.c2ln, eyJhbGci.eyJz', 'at host.<redacted>, eyJhbGci.eyJz'],
    ['eyJhbGci-eyJhbGci.eyJzdWIi.', '<redacted>'],
    ['sent bearer a.b+c/d= and sk-ab12 to task-abc', 'sent Bearer <redacted> and <redacted> to task-abc'],
    [
      'Authorization: Bearer abc\nCookie:\n a=1; b=2\nHost: x',
      'Authorization: <redacted>\nCookie: <redacted>\nHost: x',
    ],
    ['/x?token=ab&secret=cd&n=1 tokens=3', '/x?token=<redacted>&secret=<redacted>&n=1 tokens=3'],
    ['API_KEY = abc, pwd:x', 'API_KEY=<redacted>, pwd:<redacted>'],
    ['请求失败：token=ab\n（Cookie: a=1）', '请求失败：token=<redacted>\n（Cookie: <redacted>'],
    ['postgres://user:p@ss@db/x?to=a@b, http://db/a@b', 'postgres://<redacted>@db/x?to=a@b, http://db/a@b'],
  ]);
});

test('a quoted credential is masked up to its closing quote', () => {
  // Three levels of JSON put 3 backslashes before the quotes around the password, so
  // `findQuotedEnd` counts in groups of 4. A quote inside the password has 7 backslashes, which is
  // 1 complete group: odd, so it belongs to the value. The closing quote comes after the
  // password's own final backslash and has 11, which is 2 groups: even, so the value ends there.
  const nested = (value: unknown) =>
    JSON.stringify({ body: JSON.stringify({ body: JSON.stringify(value) }) });
  // The results are compared as strings, so the members must have the same order as in the raw
  // values.
  const hidden = { password: '<redacted>', n: 1 };
  // A pair that is already masked is copied as it is, so the last case keeps the space after the
  // colon, while the first loses it.
  assertSanitized([
    ['{"password": "correct horse battery"}', '{"password":"<redacted>"}'],
    ['{"authorization":"Basic dXNlcg == x","n":1}', '{"authorization":"<redacted>","n":1}'],
    ["{ 'cookie': 'a=\"1\"; b=2', n: 1 }", "{ 'cookie':'<redacted>', n: 1 }"],
    [nested({ password: 'a "b" \\c\\', n: 1 }), nested(hidden)],
    [JSON.stringify({ password: 'a "b" \\c\\', n: 1 }), JSON.stringify(hidden)],
    ['{"set-cookie":["a=1; b","c=2 d"],"n":[1]}', '{"set-cookie":["<redacted>","<redacted>"],"n":[1]}'],
    [
      '{"token": [\n  "eyJhbGci.eyJzdWIi.c2ln",\n  "a b"\n]}',
      '{"token":[\n  "<redacted>",\n  "<redacted>"\n]}',
    ],
    [
      JSON.stringify({ body: '{ "cookie": [\n  "a b",\n  "c"\n] }' }),
      JSON.stringify({ body: '{ "cookie":[\n  "<redacted>",\n  "<redacted>"\n] }' }),
    ],
    [
      '{"credential":{"kind":"a","pins":[12,{"x": "b"}]},"n":"c"}',
      '{"credential":{"kind":"<redacted>","pins":[<redacted>,{"x": "<redacted>"}]},"n":"c"}',
    ],
    [nested({ credential: { kind: 'a "b"' }, n: 1 }), nested({ credential: { kind: '<redacted>' }, n: 1 })],
    ['{"secret":"correct horse\nnext "line"', '{"secret":"<redacted>\nnext "line"'],
    ['{"secret": "", "token": "<redacted>"}', '{"secret": "", "token": "<redacted>"}'],
  ]);
});

test('names of documents and users are removed, and paths are shortened to their last part', () => {
  // Home folders become `~` before paths are shortened, so `/home/user1/a/notes.txt` is first
  // `~/a/notes.txt`, then `notes.txt`. `/various/x` stays because a root such as `var` must be a
  // whole folder name. A space ends a path, so `C:\Program Files\app\x.log` loses only its drive.
  assertSanitized([
    ['open local://workspace/w1/合同 now', 'open local://<ref> now'],
    ['/Users/user1/案件/张三离婚.DOCX: gone', '<file>.DOCX: gone'],
    ['report.doc.pdf file.pdfx', '<file>.doc.pdf file.pdfx'],
    ['in /Users/user1, C:\\Users\\user1 {"home":"C:\\\\Users\\\\user1"}', 'in ~, ~ {"home":"~"}'],
    ['/home/user1/a/notes.txt C:\\Users\\user1\\a\\notes.txt', 'notes.txt notes.txt'],
    ['at /var/log/app.log:12:5 /various/x /tmp', 'at app.log:12:5 /various/x tmp'],
    ['(file:///tmp/a/b.js:1) FILE:///C:/Users/user1/main.js:1:2 file:///', '(b.js:1) main.js:1:2 <path>'],
    ['打开失败：/Users/user1/notes.txt', '打开失败：notes.txt'],
    ['失败:/home/user1 D:/data/x.log|C:/Users/user1 `/var/log/app.log`', '失败:~ x.log|~ `app.log`'],
    ['《合同.docx》已保存，(见)：证据.pdf”', '<file>.docx》已保存，(见)：<file>.pdf”'],
    ['C:\\Program Files\\app\\x.log', 'Program Files\\app\\x.log'],
    ["open '\\\\nas\\案件\\张三\\notes.txt' \\\\nas\\案件", "open 'notes.txt' 案件"],
    [
      '{"path":"\\\\\\\\nas\\\\案件\\\\notes.txt","pattern":"\\\\d+"}',
      '{"path":"notes.txt","pattern":"\\\\d+"}',
    ],
  ]);
});

test('the time for sanitizing grows only linearly with the text', async () => {
  const units = [
    'a',
    '1',
    ' ',
    '\n',
    '/',
    '\\',
    '"',
    '\\"',
    'a/',
    'eyJabcd-',
    'eyJabcd.',
    'sk-',
    'bearer ',
    'a:',
    '://a',
  ];
  const openers = [
    'token="',
    '"token":["',
    'cookie:\n',
    'file:',
    '【用户提供的文件资料开始】',
    '[morvelin-doc-tool ',
  ];
  await assertLinearForRepeats([...units, ...openers], 150_000, (run) => {
    sanitizeLogText(run);
    // Here the run is the value of a credential. In repeats of a backslash and a quote, each quote
    // counts as part of the value, so `findQuotedEnd` reads to the end of the text.
    sanitizeLogText(`token="${run}`);
  });
});
