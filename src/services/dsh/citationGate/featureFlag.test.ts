/*
 * Checks how the citation gate is switched by its environment variable, and who may turn it off
 * for a request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveGateMode } from '../runtimeFeatureFlag.ts';
import { CITATION_GATE_FLAG_ENV, resolveCitationGateEnabled } from './featureFlag.ts';

test('1, true, 0 and false switch the citation gate; with any other value, the default applies', () => {
  // Null means that `devDefault` decides. ' true ' counts because the value is trimmed, but 'TRUE'
  // doesn't, because letter case matters.
  const cases: [string | undefined, boolean | null][] = [
    [' true ', true],
    ['1', true],
    ['0', false],
    ['false', false],
    ['TRUE', null],
    ['', null],
    [undefined, null],
  ];
  for (const [value, expected] of cases) {
    for (const devDefault of [true, false]) {
      const isOn = resolveCitationGateEnabled({ [CITATION_GATE_FLAG_ENV]: value }, { devDefault });
      // `??` replaces only null, so an expected false stays false even when `devDefault` is true.
      assert.equal(isOn, expected ?? devDefault, `${value}`);
    }
  }
});

test('only test accounts in development can switch to an answer without the citation gate', () => {
  for (const production of [true, false]) {
    for (const isTestAccount of [true, false]) {
      const mode = resolveGateMode({
        gateEnabled: true,
        requestedSlot: 'original',
        production,
        isTestAccount,
      });
      // Of the four combinations, only a test account outside production gets the requested
      // 'original' slot.
      assert.equal(mode.effectiveGate, production || !isTestAccount);
      assert.equal(mode.slot, mode.effectiveGate ? 'gated' : 'original');
    }
  }
});
