import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertLinearForRepeats } from '../../../common/testSpeed.ts';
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
  ['号码是 810000 19900101 0019', '号码是 [已脱敏:身份证]'],
  ['100235 20230315 1500', '100235 20230315 1500'],
  // Numbers that are divided by a line break, by the boxes of a form, or by the number of a paragraph.
  ['张三11010519491\n231002X，1 | 110105 | 19491231 | 002X', '张三[已脱敏:身份证]，1 | [已脱敏:身份证]'],
  ['110105 1949\n[段12] 1231 002X', '[已脱敏:身份证]'],
  ['卡号6222 0212 3\n456 7894 1500元', '卡号[已脱敏:银行卡] 1500元'],
  ['联系电话：138001\n38000，手机号 150 1200 3450', '联系电话：[已脱敏:手机号]，手机号 [已脱敏:手机号]'],
  ['电　　话：138 001 38000', '电　　话：[已脱敏:手机号]'],
  ['电话：~~138 001 38000~~', '电话：~~[已脱敏:手机号]~~'],
  // The label is in a cell of its own, which may cover several columns.
  ['电话： | 138 001 38000', '电话： | [已脱敏:手机号]'],
  ['身份证号码 |  |  | 110105 19491231 0021', '身份证号码 |  |  | [已脱敏:身份证]'],
  // Numbers with a wrong digit, as in a bad scan.
  ['身份证号：110105 19491231 0021', '身份证号：[已脱敏:身份证]'],
  ['4367 4212 3456 7890，6222 0200 3450 7891', '[已脱敏:银行卡]，[已脱敏:银行卡]'],
  // A card number followed by an amount.
  ['4367 4212\n3456 7896 1512，6222 0212 3456 7894 120,000', '[已脱敏:银行卡] 1512，[已脱敏:银行卡] 120,000'],
  ['4367 4212\r\n3456 7896 1512', '[已脱敏:银行卡] 1512'],
  [
    '4367 4212 3456 7890 520,000，6222 0212 3456 7890 520.00',
    '[已脱敏:银行卡] 520,000，[已脱敏:银行卡] 520.00',
  ],
  // Figures in a row that are not masked: wages, or the number and date of an invoice.
  ['5838 1275 2798 700，62813341 20250402', '5838 1275 2798 700，62813341 20250402'],
  ['150 1200 1350，6200 3300 4300 2800', '150 1200 1350，6200 3300 4300 2800'],
  ['340000 2015 06 30 1200，110105 20150630 1500', '340000 2015 06 30 1200，110105 20150630 1500'],
  [
    '4512 3200 4810 5133，4312 4519 5123 6116 4520 4612',
    '4512 3200 4810 5133，4312 4519 5123 6116 4520 4612',
  ],
  // Amounts and dates, which are not masked. The digits in the first line happen to form two valid ID numbers.
  ['134600 | 2017-04-28 | 1004，1105 20200512 2016 02', '134600 | 2017-04-28 | 1004，1105 20200512 2016 02'],
  ['13460020170428 6789', '13460020170428 6789'],
  ['6234 1200 4561 2017-04-28，150 1234 2017-04-28', '6234 1200 4561 2017-04-28，150 1234 2017-04-28'],
  // ID numbers that are divided by a line break.
  ['110105-1949-12-\n31-002X，11010519491231\n0021', '[已脱敏:身份证]，[已脱敏:身份证]'],
  // Card numbers in the cells of a CSV file.
  ['6222 0212 3456 7890,650\r\n6222 0212 3456 7890 123,6500', '[已脱敏:银行卡],650\r\n[已脱敏:银行卡],6500'],
  ['张三,6222 0212 3456 7890 123,742', '张三,[已脱敏:银行卡],742'],
  // A card number in which one group begins with 62.
  ['6013 8264 6252 1137 092 26800', '[已脱敏:银行卡] 26800'],
  // An amount directly before a card number in the next line.
  ['5883\n6217 0016 8648 5644', '5883\n[已脱敏:银行卡]'],
  ['4367 4258 5667 7644 1170\n6225 8843 7915 7715', '[已脱敏:银行卡] 1170\n[已脱敏:银行卡]'],
  // With hyphens, a card number may begin with any digit. Years and round figures are not masked.
  ['1234-5678-9012-3456，2019-2020-2021-2022', '[已脱敏:银行卡]，2019-2020-2021-2022'],
  ['1230-5670-9012-3456，1234 5678 9012 3456', '1230-5670-9012-3456，1234 5678 9012 3456'],
  // A purchase of 15 mobile phones is not masked, but a phone number is.
  ['手机 | 15 | 2999 | 44985，手机 1 3 8 0 0 1 3 8 0 0 0', '手机 | 15 | 2999 | 44985，手机 [已脱敏:手机号]'],
  // Amounts of eleven digits.
  [
    '资产总计 15234567890.12、注册资本13500000000元，15000000000股普通股，18000000000美元，15234567890(元)',
    '资产总计 15234567890.12、注册资本13500000000元，15000000000股普通股，18000000000美元，15234567890(元)',
  ],
  // Phone numbers that are followed by a date, another number or a word like a unit.
  ['13800138000.13900139000.2、李四13800138000', '[已脱敏:手机号].[已脱敏:手机号].2、李四[已脱敏:手机号]'],
  [
    '13800138000 元某，13800138000元旦后，13800138000股东',
    '[已脱敏:手机号] 元某，[已脱敏:手机号]元旦后，[已脱敏:手机号]股东',
  ],
  // Digits inside file IDs and hashes are not masked.
  [`lf_${HEX_WITH_PHONE} lws_${HEX_WITH_PHONE}`, `lf_${HEX_WITH_PHONE} lws_${HEX_WITH_PHONE}`],
  [`sha256:${HEX_WITH_PHONE.repeat(2)}`, `sha256:${HEX_WITH_PHONE.repeat(2)}`],
  [`sha256=${HEX_WITH_PHONE.repeat(2)}`, `sha256=${HEX_WITH_PHONE.repeat(2)}`],
  [`id_${HEX_WITH_PHONE}`, `id_a[已脱敏:手机号]b${'c'.repeat(19)}`],
];

test('email addresses and the numbers of phones, ID cards and bank cards are masked, but similar figures are not', () => {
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

test('the time grows only linearly with the text', () =>
  assertLinearForRepeats(
    ['a', '@', 'a@', 'a.', '1', '1 ', '1234 ', '6 2 ', 'a@b.'],
    300_000,
    redactSensitiveContent,
  ));

test('if masking fails, an error is thrown and no text is returned', (t) => {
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
