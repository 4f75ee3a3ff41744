/*
 * Runs the applier against a fake engine that records each command and answers from a list, so the
 * tests can check which `/permission` commands a session gets and in which order. Tests change the
 * tier or mark a session as busy through shared objects, then call the applier as the host would
 * before a prompt, after a tier change or at the end of a turn. Promises that a test resolves by
 * hand hold a command open, which makes the overlaps between commands, tier changes and an engine
 * stop repeatable.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DshAccessMode } from '#shared/accessMode.ts';
import { createSessionTierApplier, type SessionTierApplierDeps } from './sessionTierApplier.ts';

/**
 * The given deps replace whole top-level fields. A test that passes its own `tierSource` therefore
 * loses the default `hasActiveTurn`, and the returned `state` and `busy` have no effect there.
 */
function startApplier(deps: Partial<SessionTierApplierDeps> = {}) {
  const commands: string[] = [];
  const busy = new Set<string>();
  const state = { tier: 'view-only' as DshAccessMode };
  /** The engine's responses to the next commands. If the list is empty, commands succeed. */
  const answers: Promise<{ result: { kind: string; text?: string } }>[] = [];
  const applier = createSessionTierApplier({
    client: {
      commandsExecute(sessionId, line) {
        // Recorded before the answer settles, so failed and unanswered commands count as well.
        commands.push(`${sessionId} ${line}`);
        return answers.shift() ?? Promise.resolve({ result: { kind: 'success' } });
      },
    },
    tierSource: { currentTier: () => state.tier, hasActiveTurn: (sessionId) => busy.has(sessionId) },
    ...deps,
  });
  return { applier, commands, busy, state, answers };
}

test('a prompt waits until the engine has applied the access tier, and later prompts send no further command', async () => {
  const { applier, commands, state, answers } = startApplier();
  assert.deepEqual(await applier.ensureAppliedStrict(''), { ok: false, reason: 'invalid session id' });
  // The first command throws and the second is answered without success. Both must give the same
  // reason, and neither failure may keep the next prompt from trying again.
  answers.push(Promise.reject(new Error('reset')), Promise.resolve({ result: { kind: 'error' } }));
  const reason = 'native preset apply not confirmed (desired=read-only, status=failed)';
  assert.deepEqual(await applier.ensureAppliedStrict('s1'), { ok: false, reason });
  assert.deepEqual(await applier.ensureAppliedStrict('s1'), { ok: false, reason });
  // The first round sends the third command, which succeeds. The second finds the preset confirmed
  // and sends nothing, so there are three read-only commands in total.
  for (let prompt = 0; prompt < 2; prompt += 1)
    assert.deepEqual(await applier.ensureAppliedStrict('s1'), { ok: true });
  state.tier = 'full';
  await applier.onTierChanged();
  assert.deepEqual(commands, [
    ...Array(3).fill('s1 /permission read-only'),
    's1 /permission danger-full-access',
  ]);
});

test('a tier that is changed during a turn is applied when the turn ends', async () => {
  const { applier, commands, busy, state } = startApplier();
  await applier.ensureApplied('s1');
  assert.ok(applier.nativeSandboxPassThrough('s1', 'write'));
  busy.add('s1');
  state.tier = 'workspace-write';
  await applier.onTierChanged();
  // The status is now "pending", so the engine's sandbox no longer counts as the limit, although
  // the engine still has the old preset.
  assert.equal(applier.nativeSandboxPassThrough('s1', 'write'), false);
  assert.equal(commands.length, 1);
  await applier.applyDeferred('s1');
  // The second call sends nothing, because the status is "applied" by then. The session is still
  // in `busy`: `applyDeferred` doesn't check that and relies on being called at the right time.
  await applier.applyDeferred('s1');
  assert.deepEqual(commands.slice(1), ['s1 /permission workspace-write']);
  assert.ok(applier.nativeSandboxPassThrough('s1', 'edit'));
});

test('if the tier changes while a command is running, the new tier is applied afterwards', async () => {
  const { applier, commands, state, answers } = startApplier();
  const slowAnswer = Promise.withResolvers<{ result: { kind: string } }>();
  state.tier = 'full';
  answers.push(slowAnswer.promise);
  const prompt = applier.ensureAppliedStrict('s1');
  // Lets the queued step run until it has read the tier and sent its command. Without this line,
  // the tier would change first and only the read-only command would be sent.
  await Promise.resolve();
  state.tier = 'view-only';
  const changed = applier.onTierChanged();
  slowAnswer.resolve({ result: { kind: 'success' } });
  // The first command succeeds but no longer fits the tier, so the prompt loops and waits behind
  // the step of `onTierChanged`. Its own second step then finds read-only confirmed, which is why
  // there are two commands and not three.
  assert.deepEqual(await prompt, { ok: true });
  await changed;
  assert.deepEqual(commands, ['s1 /permission danger-full-access', 's1 /permission read-only']);
});

test("two prompts that wait for the same command don't block each other", async () => {
  let asked = 0;
  const currentTier = () => {
    asked += 1;
    // Ends an endless loop, which would block the whole test process.
    if (asked > 100) throw new Error('the prompts wait for each other');
    return 'full' as const;
  };
  const { applier, commands } = startApplier({ tierSource: { currentTier } });
  // Both calls start before a command is sent. The second step waits for the first and then finds
  // the preset confirmed.
  const prompts = ['stopped', 'sent again'].map(() => applier.ensureAppliedStrict('s1'));
  assert.deepEqual(await Promise.all(prompts), [{ ok: true }, { ok: true }]);
  assert.equal(commands.length, 1);
});

test('late responses of a stopped engine are ignored', async () => {
  const { applier, commands, answers } = startApplier();
  const slowAnswer = Promise.withResolvers<{ result: { kind: string } }>();
  answers.push(slowAnswer.promise);
  const prompt = applier.ensureAppliedStrict('s1');
  await Promise.resolve();
  applier.forgetAll();
  slowAnswer.resolve({ result: { kind: 'success' } });
  // The late success is written to a state object that is no longer in the map. The prompt finds
  // no session, takes the status as "none" and gives up instead of looping.
  assert.equal((await prompt).ok, false);
  assert.equal(applier.nativePresetActive('s1'), false);
  await applier.ensureApplied('s1');
  assert.equal(commands.length, 2);
});

test("the engine's sandbox decides only about the engine's own file tools", async () => {
  const { applier } = startApplier();
  // No command has been confirmed for this session yet, so even a file tool isn't passed through.
  assert.equal(applier.nativeSandboxPassThrough('s1', 'write'), false);
  await applier.ensureApplied('s1');
  assert.equal(applier.nativeSandboxPassThrough('s1', 'bash'), false);
  const applierWithoutFsTools = startApplier({ fsToolsAssembled: () => false }).applier;
  await applierWithoutFsTools.ensureApplied('s1');
  assert.equal(applierWithoutFsTools.nativeSandboxPassThrough('s1', 'write'), false);
  const disabled = startApplier({ enabled: false });
  // When the feature is off, prompts must not be held back, but the preset must not be reported as
  // active either.
  assert.deepEqual(await disabled.applier.ensureAppliedStrict('s1'), { ok: true });
  assert.deepEqual([disabled.commands, disabled.applier.nativePresetActive('s1')], [[], false]);
});
