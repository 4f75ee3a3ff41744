import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearInRuns } from '../../../common/testSpeed.ts';
import { MorvelinRedactionError, redactSensitiveContent } from './contentRedaction.ts';

const HEX_WITH_PHONE = `a13800138000b${'c'.repeat(19)}`;

const CASES: readonly (readonly [text: string, redacted: string])[] = [
  ['请联系li.hua+a@sub.example.com或13800138000。', '请联系[已脱敏:邮箱]或[已脱敏:手机号]。'],
  ['a@b.com@c.org', '[已脱敏:邮箱]@c.org'],
  ['a@b@c.com，a@b.c，@b.com，a@.com，x@y.com.1', 'a@[已脱敏:邮箱]，a@b.c，@b.com，a@.com，[已脱敏:邮箱].1'],
  ['身份证11010519491231002X号', '身份证[已脱敏:身份证]号'],
  ['111010519491231002X、110105194913310021', '111010519491231002X、110105194913310021'],
  ['6222 0212 3456 7890', '[已脱敏:银行卡]'],
  ['6222-0212-3456-7890-123', '[已脱敏:银行卡]'],
  ['6222 0212 3456，6222 0212 3456 7890 1234', '6222 0212 3456，6222 0212 3456 7890 1234'],
  ['6222021234567890', '6222021234567890'],
  ['营业收入 1200 1350 1480 1620，2020 2021 2022 2023', '营业收入 1200 1350 1480 1620，2020 2021 2022 2023'],
  ['卡号6222 0212 3456 7890 2024年开户', '卡号[已脱敏:银行卡] 2024年开户'],
  ['6222-0212-3456-7890-2024-05-01', '[已脱敏:银行卡]-2024-05-01'],
  ['6222 0212 3456 7890 2024/5', '[已脱敏:银行卡] 2024/5'],
  ['6222 0212 3456 7890 2024 年 5 月', '[已脱敏:银行卡] 2024 年 5 月'],
  ['6222 0212 3456 7890 2024.05.01', '[已脱敏:银行卡] 2024.05.01'],
  ['6222 0212 3456 7890 123 2024年', '[已脱敏:银行卡] 2024年'],
  ['6222 0212 3456 7890 2024-13', '6222 0212 3456 7890 2024-13'],
  ['138001380001，12800138000', '138001380001，12800138000'],
  ['138 0013 8000，138-0013-8000、+8613800138000', '[已脱敏:手机号]，[已脱敏:手机号]、[已脱敏:手机号]'],
  ['电话１３８００１３８０００，第２条', '电话[已脱敏:手机号]，第２条'],
  ['150 2023 2024，138 00138 000', '150 2023 2024，138 00138 000'],
  ['110105 19491231 002X；1101 0519 4912 3100 2x', '[已脱敏:身份证]；[已脱敏:身份证]'],
  ['１１０１０５１９４９１２３１００２Ｘ', '[已脱敏:身份证]'],
  ['100235 20230315 1500', '100235 20230315 1500'],
  [`lf_${HEX_WITH_PHONE} lws_${HEX_WITH_PHONE}`, `lf_${HEX_WITH_PHONE} lws_${HEX_WITH_PHONE}`],
  [`sha256:${HEX_WITH_PHONE.repeat(2)}`, `sha256:${HEX_WITH_PHONE.repeat(2)}`],
  [`sha256=${HEX_WITH_PHONE.repeat(2)}`, `sha256=${HEX_WITH_PHONE.repeat(2)}`],
  [`id_${HEX_WITH_PHONE}`, `id_a[已脱敏:手机号]b${'c'.repeat(19)}`],
];

test('what identifies people and accounts is masked, and nothing else', () => {
  for (const [text, redacted] of CASES) {
    const result = redactSensitiveContent(text);
    assert.equal(result.text, redacted);
    assert.equal(result.applied, text !== redacted, text);
  }
  assert.deepEqual(redactSensitiveContent('a@b.com、c@d.com、13800138000').appliedCounts, {
    'id-card': 0,
    'bank-card': 0,
    mobile: 1,
    email: 2,
  });
  assert.equal(redactSensitiveContent(null).text, '');
});

test('long runs of one kind take linear time', () =>
  assertLinearInRuns(['a', '@', 'a@', 'a.', '1', '1 ', '1234 ', 'a@b.'], 300_000, redactSensitiveContent));

test('a fault inside a detector gives an error and no text', (t) => {
  t.mock.method(String.prototype, 'replace', () => {
    throw new RangeError('fault');
  });
  assert.throws(
    () => redactSensitiveContent('张三'),
    (error) =>
      error instanceof MorvelinRedactionError &&
      error.message ===
        'morvelin redaction failed (fail-closed): detector threw for kind=id-card (RangeError)',
  );
});
