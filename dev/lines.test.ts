// What another program has taken out of a text, line by line.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { linesOnlyIn } from './ui/files/lines.ts';

test('a line is missed only where its words stand nowhere else', () => {
  const written = '一、付款\n  二、交货\n\n三、验收\n';
  for (const [others, missed] of [
    [['三、验收\n  一、付款\n新的一行\n二、交货'], ''],
    [['一、付款\n三、验收合格'], '二、交货\n\n三、验收'],
    [['一、付款', '二、交货'], '三、验收'],
  ] as const)
    assert.equal(linesOnlyIn(written, others), missed);
});
