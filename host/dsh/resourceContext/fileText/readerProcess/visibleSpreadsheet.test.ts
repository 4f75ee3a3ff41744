/*
 * Checks the removal of hidden parts from end to end: spreadsheets are built in memory, passed to
 * `removeHiddenParts`, and the copy is both searched in raw form and read back as text. The search
 * proves that nothing secret remains, the reading that visible cells keep their values and places.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import JSZip from 'jszip';
import { xlsx } from '../../../../common/testDocuments.ts';
import { createTestExtraction } from '../testExtraction.ts';

/** Returns all files in the archive as one text. */
async function unpack(file: Uint8Array): Promise<string> {
  // The parts are compressed, so a search in the file's own bytes would miss texts.
  const archive = await JSZip.loadAsync(file);
  const contents = Object.values(archive.files).map(
    async (entry) => entry.name + (await entry.async('text')),
  );
  return (await Promise.all(contents)).join('\n');
}

test('a copy of a spreadsheet contains nothing of its hidden sheets, columns and rows', async (t) => {
  const { extract, extraction } = createTestExtraction(t);
  // Cells with `t="s"` hold indexes into the shared texts: 0 is 报价, 1 is 秘密列, 2 is 合并标题. No cell
  // here uses 3, 秘密底价.
  const sheet =
    '<worksheet xmlns="urn:s"><cols><col min="2" max="2" hidden="1"/></cols><sheetData>' +
    '<row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1" t="s"><v>1</v></c><c r="C1"><f>底线!A1*2</f><v>500</v></c></row>' +
    '<row r="2" hidden="1"><c r="A2" t="inlineStr"><is><t>秘密行</t></is></c><c r="C2"><v>7</v></c></row>' +
    '<row r="3"><c r="B3" t="s"><v>2</v></c><c r="D3"><f>SUM(C1:C2)</f></c></row></sheetData>' +
    '<mergeCells><mergeCell ref="B3:C3"/></mergeCells><dataValidations><dataValidation><formula1>"秘密列表"</formula1>' +
    '</dataValidation></dataValidations></worksheet>';
  const file = xlsx(
    [
      { name: '底线', rows: [['报价', '秘密列', '合并标题', '秘密底价']], hidden: true },
      { name: '报价单', rows: [] },
    ],
    { 'xl/worksheets/sheet2.xml': sheet, 'xl/comments1.xml': '<comments>秘密批注</comments>' },
  );
  const copy = await extraction.removeHiddenParts(file);
  assert.ok(copy);
  assert.doesNotMatch(await unpack(copy), /秘密|底线|SUM/);
  const read = await extract('xlsx', copy);
  // B3 survives in hidden column B because it is merged with visible C3. C1 keeps its stored 500,
  // while D3 has no stored value.
  assert.equal(read.ok && read.text, '## Sheet: 报价单\n报价 |  | 500\n | 合并标题 |  | ［公式未计算］');
});

test('a spreadsheet without hidden parts isn’t changed, and a damaged one is an error', async (t) => {
  const { extraction } = createTestExtraction(t);
  const remove = extraction.removeHiddenParts;
  const file = xlsx([{ name: '付款', rows: [['一期', 100]] }]);
  assert.equal(await remove(file), null);
  assert.equal(await remove(Buffer.from('%PDF-1.7')), null);
  // A ZIP archive has its directory at the end, so the first 300 bytes can't be opened.
  await assert.rejects(remove(file.subarray(0, 300)));
});
