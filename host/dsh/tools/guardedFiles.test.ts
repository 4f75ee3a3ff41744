/*
 * Checks when the user is asked about a file although the tool itself is allowed. Some tests use a
 * broker that allows every call, so a question comes from the file's state or from `mustAsk`.
 * Others use the real approval channel to cover unanswered cards, late refusals and permission for
 * a session. Refusals and masking notes are held by the module `guardedFiles.ts`, not by the
 * objects made here, so they outlive a test unless it clears them.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import { createApprovalChannel } from '../permissionBroker/approvalChannel.ts';
import { createApprovalGrants } from '../permissionBroker/approvalGrants.ts';
import { createPermissionBroker } from '../permissionBroker/permissionBroker.ts';
import type { ClientToolRequest } from '../permissionBroker/toolDecision.ts';
import type { CallToAuthorize, ToolAuthority } from './authorizeToolCall.ts';
import { UserNotAsked } from './authorizeToolCall.ts';
import {
  allowFiles,
  authorizeFileCall,
  forgetFilesToMask,
  forgetRefusedFiles,
  loadAndPersistRefusedFiles,
  markFilesToMask,
} from './guardedFiles.ts';
import { registerSharedSpawnAgentToolService, resetSharedToolServices } from './toolServices.ts';

const SESSION = 'dshs_guard';
/**
 * Has no `dataEgress`, so a call built from it counts as not sending the text to the model, unless
 * a test adds that.
 */
const CALL = { requestId: 'r', sessionId: SESSION, callId: '', arguments: {}, capabilityVersion: 'v1' };

/** Declared by tools that send the text of a file to the model. */
const TO_MODEL = { destination: 'morvelin-cloud', contentClass: 'full-content' } as const;

type Answer = 'allowed-once' | 'rejected' | 'turn-over';

/** Creates a broker that allows every call. So if `isAsked` returns true, the user is asked because of the file. */
function openDesk() {
  const state = { answer: 'allowed-once' as Answer, asked: 0 };
  const authority = {
    broker: {
      decide: ({ toolId }: ClientToolRequest) =>
        ({ kind: 'allow', via: 'read-only-workspace', capabilityKey: toolId }) as const,
    },
    channel: {
      async askLocal({ onRefused }) {
        state.asked += 1;
        // The caller gets `rejected` for a refusal and for `turn-over` alike. Only the refusal
        // calls `onRefused`, which is what records the file.
        if (state.answer === 'rejected') onRefused?.();
        return state.answer === 'turn-over' ? 'rejected' : state.answer;
      },
    },
  } satisfies ToolAuthority;
  /** Requests permission for a tool call and returns whether the user was asked. */
  const isAsked = async (
    toolId: string,
    fileId: string,
    { sessionId = SESSION, dataEgress, ...more }: Partial<CallToAuthorize> & { isForModel?: boolean } = {},
  ) => {
    const before = state.asked;
    // `other` is never refused, so this also shows that one guarded file among several is enough
    // for a question. If the user is asked, he allows the call, and with `TO_MODEL` this lifts the
    // refusal, so one check can change the result of the next.
    await authorizeFileCall(
      authority,
      { ...CALL, toolId, sessionId, dataEgress },
      { reason: '' },
      { fileIds: ['other', fileId], ...more },
    );
    return state.asked > before;
  };
  /** Asks the user about the file. By default, he refuses it. */
  const refuse = async (fileId: string, answer: Answer = 'rejected', sessionId = SESSION) => {
    state.answer = answer;
    const call = { ...CALL, toolId: 'document_reading', sessionId };
    // `mustAsk` forces a card, because the broker allows the call and a file without a refusal
    // raises no question.
    await authorizeFileCall(authority, call, { reason: '' }, { fileIds: [fileId], mustAsk: true });
    state.answer = 'allowed-once';
  };
  return { isAsked, refuse };
}

test('after the user has refused a file, every tool asks about it until he lets the model read it', async (t) => {
  const { isAsked, refuse } = openDesk();
  t.after(() => forgetRefusedFiles(SESSION));
  assert.equal(await isAsked('workspace_read', 'a'), false);
  await refuse('a');
  assert.equal(await isAsked('workspace_read', 'a', { sessionId: 'dshs_another' }), false);
  // These calls don't declare that they send the text to the model. So the refusal still applies after the user has
  // allowed them.
  for (const toolId of ['file_desensitization', 'document_capability', 'workspace_read'])
    assert.equal(await isAsked(toolId, 'a'), true);
  assert.equal(await isAsked('document_reading', 'a', { dataEgress: TO_MODEL }), true);
  assert.equal(await isAsked('workspace_read', 'a'), false);

  for (const lift of [() => allowFiles(SESSION, ['a']), () => forgetRefusedFiles(SESSION)]) {
    await refuse('a');
    lift();
    assert.equal(await isAsked('workspace_read', 'a'), false);
  }
});

test('a refusal still applies after a restart, unless the conversation was deleted', async (t) => {
  const { isAsked, refuse } = openDesk();
  const filePath = path.join(temporaryFolder(t), 'refused.json');
  loadAndPersistRefusedFiles(filePath);
  await refuse('a');
  // Copied now, because `forgetRefusedFiles` also rewrites the file. Putting the copy back later
  // and loading it imitates a restart, after which the memory is empty.
  const kept = readFileSync(filePath);
  forgetRefusedFiles(SESSION);
  loadAndPersistRefusedFiles(filePath);
  assert.equal(await isAsked('workspace_read', 'a'), false);
  writeFileSync(filePath, kept);
  loadAndPersistRefusedFiles(filePath);
  assert.equal(await isAsked('workspace_read', 'a'), true);
  forgetRefusedFiles(SESSION);
});

test('a refusal to a sub-agent counts for the whole conversation, but an unanswered card isn’t a refusal', async (t) => {
  const { isAsked, refuse } = openDesk();
  t.after(resetSharedToolServices);
  t.after(() => forgetRefusedFiles(SESSION));
  const parentOf = (sessionId: string) => (sessionId === 'dshs_sub' ? SESSION : null);
  registerSharedSpawnAgentToolService({ parentOf } as never);
  // The unanswered card has to come first: a recorded refusal would last into the next round and
  // make `isAsked` true there as well.
  for (const [answer, isRefused] of [
    ['turn-over', false],
    ['rejected', true],
  ] as const) {
    await refuse('b', answer, 'dshs_sub');
    assert.equal(await isAsked('workspace_read', 'b'), isRefused);
  }
});

test('a file counts as refused if the user refuses it, even late, but not if he doesn’t answer', async (t) => {
  t.after(() => forgetRefusedFiles(SESSION));
  const cards: string[] = [];
  // Three cards may wait at once, so the fourth file gets none and its call fails with
  // `UserNotAsked`.
  const channel = createApprovalChannel({
    broker: createPermissionBroker({ grants: createApprovalGrants() }),
    sendResult: async () => {},
    onApprovalRequested: ({ approvalId }) => void cards.push(approvalId),
    maxPending: 3,
  });
  const authority = { broker: { decide: () => ({ kind: 'ask', capabilityKey: '' }) as const }, channel };
  const files = ['refused', 'refused late', 'left', 'without a card'];
  const outcomes = Promise.allSettled(
    files.map((fileId) =>
      authorizeFileCall(
        authority,
        { ...CALL, toolId: 'contract_review' },
        { reason: '' },
        { fileIds: [fileId] },
      ),
    ),
  );
  // `cards` has the order of `files`, so this rejects `refused`. `failClosed` then settles the two
  // calls that still wait, without an answer from the user.
  await channel.decide({ approvalId: cards[0] ?? '', decision: 'reject' });
  channel.failClosed('stream-down');
  const [withoutCard, ...withCard] = (await outcomes).reverse();
  assert.ok(withCard.every((outcome) => outcome.status === 'fulfilled' && !outcome.value.ok));
  assert.ok(withoutCard?.status === 'rejected' && withoutCard.reason instanceof UserNotAsked);
  // The connection is lost, but the page still shows the second card. A late refusal counts.
  await channel.decide({ approvalId: cards[1] ?? '', decision: 'reject' });
  const { isAsked } = openDesk();
  // The checks start together and share one counter, which rises before any of them compares it.
  // So the refused files must come first: an unrefused file would also count the questions started
  // after it and wrongly seem to be asked about.
  assert.deepEqual(await Promise.all(files.map((fileId) => isAsked('workspace_read', fileId))), [
    true,
    true,
    false,
    false,
  ]);
});

test('if a file was attached only for masking, the user is asked before the model may read it, even later', async () => {
  const { isAsked, refuse } = openDesk();
  // This also records a refusal for reading, which remains when the note for the turn is cleared
  // on the next line, and so causes the question.
  markFilesToMask(SESSION, ['c']);
  forgetFilesToMask(SESSION);
  assert.equal(await isAsked('workspace_read', 'c', { dataEgress: TO_MODEL }), true);
  assert.equal(await isAsked('workspace_read', 'c'), false);
  markFilesToMask(SESSION, ['c']);
  assert.equal(await isAsked('file_desensitization', 'c', { isForModel: false }), false);
  assert.equal(await isAsked('workspace_read', 'c'), true);
  // The user attached this file for masking. So masking is allowed even after he has refused the file to other tools.
  await refuse('c');
  assert.equal(await isAsked('file_desensitization', 'c', { isForModel: false }), false);
  forgetRefusedFiles(SESSION);
  assert.equal(await isAsked('workspace_read', 'd'), false);
  // Until this call the masking note still guards `c`, although its refusal is already gone.
  forgetFilesToMask(SESSION);
  assert.equal(await isAsked('workspace_read', 'c'), false);
});

test('permission for the whole session doesn’t include a file that the user has refused', async () => {
  const broker = createPermissionBroker({ grants: createApprovalGrants() });
  const cards: string[] = [];
  const channel = createApprovalChannel({
    broker,
    sendResult: async () => {},
    onApprovalRequested: ({ approvalId }) => void cards.push(approvalId),
  });
  const read = (...fileIds: readonly string[]) =>
    authorizeFileCall(
      { broker, channel },
      { ...CALL, toolId: 'contract_review' },
      { reason: '' },
      { fileIds },
    );
  const calls = [read('a'), read('b')];
  // The cards are read without waiting, so both must have been requested before the calls first
  // pause.
  const [refused = '', allowed = ''] = cards;
  await channel.decide({ approvalId: refused, decision: 'reject' });
  await calls[0];
  await channel.decide({ approvalId: allowed, decision: 'allow-once', grant: 'session' });
  // `b` is covered by the permission for the session and raises no card, so the third card belongs
  // to the call with `a`. Rejecting it fails only that call.
  calls.push(read('b'), read('a', 'b'));
  await channel.decide({ approvalId: cards[2] ?? '', decision: 'reject' });
  assert.deepEqual(
    (await Promise.all(calls)).map(({ ok }) => ok),
    [false, true, true, false],
  );
  // The second rejection recorded `b` too, because a refusal counts for every file of the call.
  forgetRefusedFiles(SESSION);
});
