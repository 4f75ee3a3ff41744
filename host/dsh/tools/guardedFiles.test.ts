import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createApprovalChannel } from '../permissionBroker/approvalChannel.ts';
import { createApprovalGrants } from '../permissionBroker/approvalGrants.ts';
import { createPermissionBroker } from '../permissionBroker/permissionBroker.ts';
import type { ClientToolRequest } from '../permissionBroker/toolDecision.ts';
import { authorizeFileCall, forgetGuardedFiles, noteFilesToMask } from './guardedFiles.ts';

const SESSION = 'dshs_guard';
const CALL = { requestId: 'r', sessionId: SESSION, callId: '', arguments: {}, capabilityVersion: 'v1' };

/** The broker lets every tool pass, so whoever is asked is asked because of the file. */
function openDesk() {
  const state = { answer: async (): Promise<'allowed-once' | 'rejected'> => 'allowed-once', asked: 0 };
  const authority = {
    broker: {
      decide: ({ toolId }: ClientToolRequest) =>
        ({ kind: 'allow', via: 'read-only-workspace', capabilityKey: toolId }) as const,
    },
    channel: {
      askLocal() {
        state.asked += 1;
        return state.answer();
      },
    },
  };
  /** Whether the user was asked. */
  const isAsked = async (toolId: string, fileId: string, more: object = {}) => {
    const before = state.asked;
    await authorizeFileCall(
      authority,
      { ...CALL, toolId },
      { reason: '' },
      { fileIds: ['other', fileId], ...more },
    );
    return state.asked > before;
  };
  return { state, isAsked };
}

test('a file that was refused to one tool is asked about by every other until the turn ends', async () => {
  const { state, isAsked } = openDesk();
  assert.equal(await isAsked('workspace_read', 'a'), false);
  state.answer = async () => 'rejected';
  assert.equal(await isAsked('document_reading', 'a', { mustAsk: true }), true);
  state.answer = async () => 'allowed-once';
  for (const toolId of ['workspace_read', 'workspace_read', 'file_desensitization'])
    assert.equal(await isAsked(toolId, 'a', { isForModel: toolId === 'workspace_read' }), true);
  forgetGuardedFiles(SESSION, Date.now());
  assert.equal(await isAsked('workspace_read', 'a'), false);

  // The turn's end takes the card away, which nobody has answered.
  state.answer = async () => {
    forgetGuardedFiles(SESSION, Date.now());
    return 'rejected';
  };
  await isAsked('document_reading', 'b', { mustAsk: true });
  assert.equal(await isAsked('workspace_read', 'b'), false);
});

test('a file that is only to be masked is asked about before it is read for the model', async () => {
  const { isAsked } = openDesk();
  noteFilesToMask(SESSION, ['c']);
  assert.equal(await isAsked('file_desensitization', 'c', { isForModel: false }), false);
  assert.equal(await isAsked('workspace_read', 'c'), true);
  assert.equal(await isAsked('workspace_read', 'd'), false);
  forgetGuardedFiles(SESSION);
  assert.equal(await isAsked('workspace_read', 'c'), false);
});

test('a consent to keep doesn’t answer for a file that was refused', async () => {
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
  const [refused = '', allowed = ''] = cards;
  await channel.decide({ approvalId: refused, decision: 'reject' });
  await calls[0];
  await channel.decide({ approvalId: allowed, decision: 'allow-once', grant: 'session' });
  calls.push(read('b'), read('a', 'b'));
  await channel.decide({ approvalId: cards[2] ?? '', decision: 'reject' });
  assert.deepEqual(
    (await Promise.all(calls)).map(({ ok }) => ok),
    [false, true, true, false],
  );
  forgetGuardedFiles(SESSION);
});
