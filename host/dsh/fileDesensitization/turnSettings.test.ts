import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addExtraTermsOf,
  createDesensitizeTurnSettingsStore,
  normalizeDesensitizeTurnSettings,
} from './turnSettings.ts';

test('of a question that waits only the words to mask count, not the name of its copy', () => {
  const waitingSettings = normalizeDesensitizeTurnSettings({
    extraTerms: ['李四'],
    outputStem: '李四借款合同',
    outputFormat: 'pdf',
    supplementary: '保留李四的地址',
  });
  const ownSettings = normalizeDesensitizeTurnSettings({ extraTerms: ['张三'], outputFormat: 'txt' });
  for (const [settings, expected] of [
    [ownSettings, { ...ownSettings, extraTerms: ['张三', '李四'] }],
    [null, normalizeDesensitizeTurnSettings({ extraTerms: ['李四'] })],
  ] as const)
    assert.deepEqual(addExtraTermsOf(settings, [waitingSettings]), expected);
  assert.equal(addExtraTermsOf(null, []), null);
});

test('the settings of the sessions that were given some last are kept, until all are dropped', () => {
  const store = createDesensitizeTurnSettingsStore({ maxSessions: 2 });
  const settings = normalizeDesensitizeTurnSettings({});
  for (const session of ['s1', 's2', 's1', 's3', '']) store.set(session, settings);
  assert.deepEqual([store.size(), store.get('s1'), store.get('s2')], [2, settings, null]);
  assert.deepEqual([store.clearAll(), store.size(), store.get('s1')], [2, 0, null]);
});
