import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeDesensitizeTurnSettings, withWordsOf } from './turnSettings.ts';

test('of a question that waits only the words to mask count, not the name of its copy', () => {
  const waiting = normalizeDesensitizeTurnSettings({
    extraTerms: ['李四'],
    outputStem: '李四借款合同',
    outputFormat: 'pdf',
    supplementary: '保留李四的地址',
  });
  const own = normalizeDesensitizeTurnSettings({ extraTerms: ['张三'], outputFormat: 'txt' });
  for (const [settings, expected] of [
    [own, { ...own, extraTerms: ['张三', '李四'] }],
    [null, normalizeDesensitizeTurnSettings({ extraTerms: ['李四'] })],
  ] as const)
    assert.deepEqual(withWordsOf(settings, [waiting]), expected);
  assert.equal(withWordsOf(null, []), null);
});
