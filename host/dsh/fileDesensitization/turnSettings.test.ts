import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addExtraTermsOf,
  createDesensitizeTurnSettingsStore,
  normalizeDesensitizeTurnSettings,
} from './turnSettings.ts';

test('from the settings of another question, only the words to mask are added', () => {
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

test('only the latest sessions keep their settings, and clearAll removes them all', () => {
  const store = createDesensitizeTurnSettingsStore({ maxSessions: 2 });
  const settings = normalizeDesensitizeTurnSettings({});
  for (const session of ['s1', 's2', 's1', 's3', '']) store.set(session, settings);
  assert.deepEqual([store.size(), store.get('s1'), store.get('s2')], [2, settings, null]);
  assert.deepEqual([store.clearAll(), store.size(), store.get('s1')], [2, 0, null]);
});
