/*
 * Checks the tool assembly against a test bridge: which workspace and access tier it reports for a
 * session, how it splits citations into events, and what happens if a service can't be created.
 * Each test builds its own bridge and assembly with `startAssembly`. The registered services are
 * shared, so they are reset after each test.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import * as toolServices from '../../tools/toolServices.ts';
import { createTestBridge, SESSION } from '../testBridge.ts';
import { registerTestSubAgents } from './testServices.ts';
import { makeCloudAgent, makeToolServices, TOOL_SERVICES, type ToolAssembly } from './toolAssembly.ts';
import { createToolAssembly } from './toolHooks.ts';

afterEach(toolServices.resetSharedToolServices);

function startAssembly() {
  // `activeWorkspaceId` reads `open` at each call, so assigning `context.open` later acts as
  // switching the workspace.
  const context = { open: 'case A', ownerScope: () => 'user', activeWorkspaceId: () => context.open };
  const tested = createTestBridge({
    deps: { getApprovalWorkspaceContext: async () => context },
  });
  const decisions = {} as Pick<ToolAssembly, 'broker' | 'channel' | 'ensureSessionTier'>;
  return { ...tested, context, assembly: createToolAssembly(tested.bridge, context, decisions) };
}

test('a turn keeps the workspace and the access tier in which its question was asked', async () => {
  const { assembly, context, prompt, session, subscribe, request } = startAssembly();
  const { workspaceOf, tierOf } = assembly;
  registerTestSubAgents({ parentOf: (id) => (id === 'sub' ? SESSION : null) });
  await subscribe();
  assert.equal(workspaceOf(SESSION), 'case A');
  await prompt('r1');
  session.start();
  context.open = 'case B';
  await request('dsh.accessMode', { op: 'set', mode: 'full' });
  // This question waits behind the running one. It was asked in case B, so neither case A nor case
  // C, which is opened next, may apply to it.
  await prompt('r2');
  context.open = 'case C';
  assert.deepEqual([workspaceOf(SESSION), tierOf(SESSION)], ['case A', 'view-only']);
  assert.deepEqual([workspaceOf('sub'), tierOf('sub')], ['case A', 'view-only']);
  session.end();
  assert.deepEqual([workspaceOf(SESSION), tierOf(SESSION)], ['case B', 'full']);
  session.start();
  session.end();
  // With no turn running, the session keeps its last workspace, while a session without a question
  // falls back to the open one.
  assert.deepEqual([workspaceOf(SESSION), workspaceOf('other')], ['case B', 'case C']);
});

test('a long list of citations is sent to the page in several events', async () => {
  const { assembly, subscribe, sent, clock } = startAssembly();
  await subscribe();
  const citations = Array.from({ length: 120 }, (_, index) => ({ document_title: `第${index}条` }));
  // The 120 sources need three events, starting at 0, 50 and 100, with the task ids `task`,
  // `task-from-51` and `task-from-101`.
  assembly.showCitations(SESSION, 'task', citations);
  await clock.advance(1000);
  const shown = sent
    .flatMap(({ event }) => (event.kind === 'events' ? event.events : []))
    .filter(({ type }) => type === 'citations.attached')
    .map((event) => (event as unknown as { citations: object[] }).citations);
  assert.deepEqual(
    shown.map(({ length }) => length),
    [50, 50, 20],
  );
  assert.deepEqual(shown.flat(), citations);
});

test('a service is registered for every tool', () => {
  const { assembly, log } = startAssembly();
  makeToolServices(assembly);
  makeCloudAgent(assembly);
  const slots = Object.entries(toolServices).filter(([name]) => name.startsWith('getShared'));
  const emptySlots = slots.filter(([, get]) => (get as () => unknown)() === null).map(([name]) => name);
  // If the getters' prefix changed, the list would be empty and the next check would pass without
  // checking anything.
  assert.notEqual(slots.length, 0);
  assert.deepEqual(emptySlots, [], log.join('\n'));
});

test('if one tool service can’t be created, the others still are', (t) => {
  const { assembly, log } = startAssembly();
  const made: string[] = [];
  const services = TOOL_SERVICES as Record<string, ((assembly: ToolAssembly) => void) | null>;
  const originalServices = { ...services };
  // `makeToolServices` reads this shared object when it is called, so replaced entries take effect
  // and have to be put back.
  t.after(() => Object.assign(services, originalServices));
  for (const name of Object.keys(services)) services[name] = () => void made.push(name);
  services.workspace = () => {
    throw new Error('no reader');
  };
  makeToolServices(assembly);
  assert.deepEqual(made.slice(0, 2), ['document', 'documentReading']);
  // Its entry was replaced too, so a call would have been recorded.
  assert.equal(made.includes('cloudAgent'), false);
  assert.match(log.join('\n'), /error tool service workspace left out: Error: no reader/);
});
