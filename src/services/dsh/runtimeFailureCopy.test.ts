/*
 * Checks the wording of failure messages and the order in which the two classifiers weigh their
 * inputs. Many rows combine several problems at once, so they fix which one wins, not just which
 * ones are recognised.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  classifyDshRuntimeGate,
  classifyDshStartupPrecheck,
  DSH_RUNTIME_FAILURE_COPY,
  dshRuntimeFailureCopy,
  RUNTIME_FAILURE_JARGON_TOKENS,
} from './runtimeFailureCopy.ts';

test('messages about failures contain no technical words, and an unknown failure has a message, too', () => {
  // includes is case-sensitive, which is why the word list holds spellings such as "gateway" and
  // "Gateway" separately.
  for (const { userCopy } of Object.values(DSH_RUNTIME_FAILURE_COPY))
    for (const word of RUNTIME_FAILURE_JARGON_TOKENS)
      assert.ok(!userCopy.includes(word), `${userCopy}: ${word}`);
  // "constructor" is inherited by plain objects, so it must get the fallback entry and not the
  // inherited function.
  for (const unknown of ['waiting-credential', 'constructor'])
    assert.equal(dshRuntimeFailureCopy(unknown).scenario, 'unknown');
});

test('the reason why no turn can start is found from the states of the engine and the gateway', () => {
  // A session that can't start a turn decides before the engine does: "active" with a crashed
  // engine gives "starting". If the session can start turns, or is null, only managerStatus
  // counts, so "relogin-required" is ignored in the fifth row.
  for (const [gatewayStatus, canStartNewTurn, gatewayDetail, managerStatus, expected] of [
    ['active', false, null, 'crashed', 'starting'],
    ['expired', false, null, 'ready', 'auth-expired'],
    ['degraded', false, 'relogin-required', 'ready', 'auth-expired'],
    ['degraded', false, 'sidecar-delivery-failed', 'ready', 'runtime-down'],
    ['degraded', true, 'relogin-required', 'crashed', 'runtime-down'],
    ['active', true, null, 'ready', 'unknown'],
    [null, false, null, 'stopped', 'runtime-down'],
    [null, false, null, 'starting', 'starting'],
  ] as const)
    assert.equal(
      classifyDshRuntimeGate({ gatewayStatus, canStartNewTurn, gatewayDetail, managerStatus }),
      expected,
      `${gatewayStatus} ${managerStatus}`,
    );
});

test("if several problems are found after the application's start, only the most important one is reported", () => {
  // Rejected credentials come first, then the network, then the sidecar. "invalid" gives
  // "starting" only when the other checks pass. `as const` keeps the literal types that
  // credentialState requires.
  for (const [credentialState, backendReachable, sidecarReady, expected] of [
    ['auth-rejected', false, false, 'auth-expired'],
    ['ok', false, false, 'network'],
    ['invalid', true, false, 'runtime-down'],
    ['unreachable', true, true, 'starting'],
    ['absent', true, true, null],
  ] as const)
    assert.equal(classifyDshStartupPrecheck({ credentialState, backendReachable, sidecarReady }), expected);
});
