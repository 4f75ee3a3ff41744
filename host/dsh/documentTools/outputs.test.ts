/*
 * Runs tables of names through the two naming functions of the document tool, comparing exact
 * results. The cases cover folders, colons, names with nothing usable left, and overlong stems.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { convertTargetName, desiredGenerateName } from './outputs.ts';

test('a new file is named as requested or after its source file, with the right extension', () => {
  const names: readonly (readonly [requested: string, source: string, name: string])[] = [
    ['', '', '生成文档.docx'],
    ['', '起诉状.v2.pdf', '起诉状.v2.docx'],
    ['起诉状.docx ', '', '起诉状.docx'],
    ['起诉状.pdf', '', '起诉状.pdf.docx'],
    ['../案件\\函: 第1号', '', '函 第1号.docx'],
    ['..()[]', '材料.md', '生成文档.docx'],
    ['名'.repeat(80), '', `${'名'.repeat(64)}.docx`],
  ];
  for (const [requested, source, name] of names)
    assert.equal(desiredGenerateName(requested, source, 'docx'), name);
  // Only the last extension is replaced. For `.docx` nothing remains before the dot, so the
  // fallback stem is used.
  const converted = { '合同.v2.docx': '合同.v2.pdf', 合同: '合同.pdf', '.docx': 'converted.pdf' };
  for (const [source, name] of Object.entries(converted)) assert.equal(convertTargetName(source), name);
  assert.equal(convertTargetName(`${'名'.repeat(90)}.doc`), `${'名'.repeat(80)}.pdf`);
});
