// Tests that the page and the host have the same limits: the host must accept every question that the page can send.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DSH_BRIDGE_LIMITS as LIMITS, MAX_MOUNTED_KB_IDS } from '#shared/protocol/bridgeTables.ts';
import { checkPayload } from '../../host/dsh/ipcBridge/requests/payloadCheck.ts';

// The path is in a variable, so that TypeScript doesn't check the page's module with Node's types.
const modulePath: string = './prompt.ts';
const { promptOf }: { promptOf(draft: object): { readonly text: string } } = await import(modulePath);

const createId = (prefix: string) => `${prefix}_${'0123456789abcdef'.repeat(2)}`;

test('the host accepts the largest question that the page can send', () => {
  const file = {
    workspace_id: createId('lws'),
    id: createId('lf'),
    // On Linux, a file name can't be longer than this.
    name: `${'证'.repeat(83)}.pdf`,
    content_hash: 'a'.repeat(64),
  };
  const knowledgeBases = Array.from({ length: MAX_MOUNTED_KB_IDS }, () => ({
    id: 'k'.repeat(64),
    name: '库',
  }));
  const draft = (length: number) => ({
    text: '问'.repeat(length),
    files: Array(LIMITS.maxWorkspaceResourceFilesPerTurn).fill(file),
    choices: { capabilityId: 'legal.contract.review', knowledgeBases },
  });
  const overhead = promptOf(draft(1)).text.length - 1;
  const prompt = promptOf(draft(LIMITS.maxTextLength - overhead));
  const request = { protocolVersion: 0, requestId: crypto.randomUUID(), sessionId: 'dshs_1', ...prompt };
  const result = checkPayload('dsh.prompt', request, Buffer.byteLength);
  assert.ok(result.ok, JSON.stringify(result).slice(0, 300));
});
