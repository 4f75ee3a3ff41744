// An open text and what another program has made of it, line by line.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cursorIn, linesOnlyIn } from './ui/files/lines.ts';

test('a line is missed only where its words stand nowhere else', () => {
  const written = '一、付款\n  二、交货\n\n三、验收';
  for (const [others, missed] of [
    [['三、验收\r\n一、付款\r\n新的一行\r\n二、交货'], []],
    [['一、付款\n三、验收合格'], ['二、交货', '三、验收']],
    [['一、付款', '二、交货'], ['三、验收']],
  ] as const)
    assert.deepEqual([...linesOnlyIn(written, others)], missed);
});

test('the cursor stays behind its words', () => {
  for (const [text, next] of [
    ['货已收到|\n未验收', '货已收到|\n未验收\n别人的一行'],
    ['货已收到\n未验收|', '别人的一行\n货已收到\n未验收|\n又一行'],
    ['删去的一行\n货已收到，未|验收', '货已收到，未|验收'],
    ['我方的文字|', '别人的全文|'],
    ['|', '|别人的全文'],
  ] as const) {
    const cursor = cursorIn(next.replace('|', ''), text.replace('|', ''), text.indexOf('|'));
    assert.equal(cursor, next.indexOf('|'), next);
  }
});
