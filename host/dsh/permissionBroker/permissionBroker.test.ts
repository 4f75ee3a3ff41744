/*
 * Runs the broker on top of real approval grants and compares its decisions as short strings such
 * as "ask tool:bash". The tests go from rules and access tiers without any grant, through rejected
 * requests, to grants held for a session and grants kept in a workspace store. In the two grant
 * tests the order of the lines matters, because the assertions share one grants object while the
 * session, workspace or owner changes between them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DshAccessMode } from '#shared/accessMode.ts';
import { openTestStore } from '../../localWorkspace/testStore.ts';
import { type ApprovalGrantsDeps, createApprovalGrants } from './approvalGrants.ts';
import { createPermissionBroker } from './permissionBroker.ts';
import type { ClientToolRequest } from './toolDecision.ts';

type Egress = NonNullable<ClientToolRequest['dataEgress']>;

/**
 * The tier is the same for all sessions, because accessMode has no currentFor here and the broker
 * falls back to current().
 */
function createBroker(deps: ApprovalGrantsDeps = {}, tier: DshAccessMode = 'view-only') {
  const grants = createApprovalGrants(deps);
  const broker = createPermissionBroker({ grants, accessMode: { current: () => tier } });
  /** Returns the decision with its reason, and the key under which a grant would be stored. */
  function decide(
    toolId: string,
    {
      action,
      egress,
      sessionId = 's1',
      runtimeOwner = 'dsh_pc',
    }: { action?: string; egress?: unknown; sessionId?: string; runtimeOwner?: string } = {},
  ): string {
    // The cast lets a test send a content class that the type forbids, such as 'everything'.
    const decision = broker.decide({
      requestId: 'r1',
      sessionId,
      turnId: '',
      callId: '',
      runtimeOwner,
      toolId,
      resourceRefs: [],
      arguments: action === undefined ? {} : { action },
      capabilityVersion: '',
      reason: '',
      dataEgress: egress === undefined ? undefined : { contentClass: egress as Egress['contentClass'] },
    });
    // A denial has no capability key, so its reason stands alone. For an allowed call, the first
    // word tells whether a rule, a tier or a grant decided.
    if (decision.kind === 'deny') return decision.reason;
    return `${decision.kind === 'allow' ? decision.via : 'ask'} ${decision.capabilityKey}`;
  }
  return { grants, decide };
}

test('each access tier allows the right tools without asking the user', () => {
  const tiers = ['view-only', 'workspace-write', 'full'] as const;
  // In the order of tiers: view-only has to ask, while the other two allow the call by themselves.
  const answerByTier = ['ask', 'mode-workspace-write', 'mode-full-access'];
  const inEveryTier = (word: string) => [word, word, word];
  const full = 'full-content';
  // Each row holds the tool, the call's options, the expected word for each tier, and the key
  // without its "tool:" prefix. document_capability counts as writing whatever its action, so
  // convert_to_pdf follows the tier although its key gets no action suffix, and so does a read
  // with egress. element_indictment follows the tier only for render. The engine's write tool asks
  // even under full, because the tier is consulted just for the host's own writing tools. The
  // constructor row checks that a name which plain objects inherit is treated like any unknown
  // tool.
  const cases: [string, Parameters<ReturnType<typeof createBroker>['decide']>[1], string[], string][] = [
    ['workspace_read', {}, inEveryTier('read-only-workspace'), 'workspace_read'],
    ['workspace_read', { egress: 'none' }, inEveryTier('read-only-workspace'), 'workspace_read'],
    ['workspace_read', { egress: 'excerpt' }, inEveryTier('ask'), 'workspace_read:egress:excerpt'],
    ['web_search', {}, inEveryTier('basic-capability'), 'web_search'],
    ['web_search', { egress: 'metadata' }, inEveryTier('ask'), 'web_search:egress:metadata'],
    [
      'document_capability',
      { action: 'read', egress: full },
      answerByTier,
      'document_capability:egress:full-content',
    ],
    ['document_capability', { action: 'generate' }, answerByTier, 'document_capability:generate'],
    ['document_capability', { action: 'convert_to_pdf' }, answerByTier, 'document_capability'],
    ['element_indictment', { action: 'render' }, answerByTier, 'element_indictment:render'],
    [
      'element_indictment',
      { action: 'prepare', egress: full },
      inEveryTier('ask'),
      'element_indictment:egress:full-content',
    ],
    ['write', {}, inEveryTier('ask'), 'fs_write'],
    ['bash', {}, inEveryTier('ask'), 'bash'],
    ['constructor', { action: 'generate' }, inEveryTier('ask'), 'constructor'],
  ];
  for (const [toolId, options, words, key] of cases) {
    // A new broker for each tier starts without grants, so the answer comes from the rules and the
    // tier alone.
    const decided = tiers.map((tier) => createBroker({}, tier).decide(toolId, options));
    assert.deepEqual(
      decided,
      words.map((word) => `${word} tool:${key}`),
    );
  }
});

// The full tier shows that these denials come before any rule or tier. A name of 64 characters
// still gets a key, one of 65 doesn't.
test('invalid tool names and requests for another runtime are denied', () => {
  const { decide } = createBroker({}, 'full');
  assert.equal(decide('a'.repeat(64)), `ask tool:${'a'.repeat(64)}`);
  for (const toolId of ['', 'a'.repeat(65), 'a/b', 'bash\n'])
    assert.equal(decide(toolId), 'invalid-capability');
  // Without egress this tool would be allowed in any tier, but an unknown content class yields no
  // key, and a missing key means denial.
  assert.equal(decide('workspace_read', { egress: 'everything' }), 'invalid-capability');
  assert.equal(decide('workspace_read', { runtimeOwner: 'cloud' }), 'runtime-owner-unsupported');
});

test('a permission for a session also covers its sub-agents, but never allows writing', () => {
  const { grants, decide } = createBroker({ askingSessionOf: (id) => (id === 'sub' ? 's1' : id) });
  // Recording a grant for write succeeds too. It just has no effect later, since the broker
  // doesn't look up grants for calls that write.
  for (const toolId of ['bash', 'write', 'workspace_read'])
    assert.equal(grants.recordSessionGrant({ sessionId: 's1', toolId }), true);
  grants.recordSessionGrant({
    sessionId: 's1',
    toolId: 'document_capability',
    dataEgress: { contentClass: 'full-content' },
  });
  // The id s10 begins with s1, so clearing s1 below would also remove this grant if sessions were
  // matched by prefix.
  grants.recordSessionGrant({ sessionId: 's10', toolId: 'bash' });
  assert.equal(grants.recordSessionGrant({ toolId: 'bash' }), false);

  assert.equal(decide('bash'), 'session-grant tool:bash');
  assert.equal(decide('bash', { sessionId: 'sub' }), 'session-grant tool:bash');
  assert.equal(decide('bash', { sessionId: 's2' }), 'ask tool:bash');
  // edit and write share the key fs_write, so the recorded write grant would match here if the
  // broker looked it up.
  assert.equal(decide('edit'), 'ask tool:fs_write');
  // Grants are checked before the rules, so the answer names the grant and not
  // read-only-workspace.
  assert.equal(decide('workspace_read'), 'session-grant tool:workspace_read');
  // A call with egress isn't treated as a write, so its grant is looked up. The same tool without
  // egress is a write and has to ask again.
  const read = { action: 'read', egress: 'full-content' };
  assert.equal(
    decide('document_capability', read),
    'session-grant tool:document_capability:egress:full-content',
  );
  assert.equal(decide('document_capability', { action: 'convert_to_pdf' }), 'ask tool:document_capability');

  // The four are bash, write, workspace_read and document_capability. The second call finds
  // nothing left.
  assert.deepEqual([grants.clearSession('s1'), grants.clearSession('s1')], [4, 0]);
  assert.equal(decide('bash'), 'ask tool:bash');
  assert.equal(decide('bash', { sessionId: 's10' }), 'session-grant tool:bash');
  assert.equal(grants.clearAllSessions(), 1);
});

test('a permission for a workspace is stored, and applies only to this workspace and its owner', (t) => {
  const { store } = openTestStore(t);
  const workspaces: Record<string, string> = { s1: `lws_${'a'.repeat(32)}`, s2: `lws_${'b'.repeat(32)}` };
  let owner: string | null = 'vokt-customer:7';
  // Both functions read variables that the test changes later, so the same broker sees a new owner
  // or workspace at its next decision.
  const workspaceContext = {
    ownerScope() {
      if (owner === null) throw new Error('signed out');
      return owner;
    },
    activeWorkspaceId: (sessionId: string) => workspaces[sessionId] ?? null,
  };
  const { grants, decide } = createBroker({ workspaceStore: store, workspaceContext });
  assert.equal(grants.recordWorkspaceGrant({ sessionId: 's1', toolId: 'bash' }), true);
  // This session has no active workspace, so there is nothing to attach the grant to.
  assert.equal(grants.recordWorkspaceGrant({ sessionId: 'nowhere', toolId: 'bash' }), false);
  // The store rejects keys with capital letters.
  assert.equal(grants.recordWorkspaceGrant({ sessionId: 's1', toolId: 'Bash' }), false);

  // A second broker with its own grants object shares just the store, so the permission must have
  // been read from there.
  const afterRestart = createBroker({ workspaceStore: store, workspaceContext });
  assert.equal(afterRestart.decide('bash'), 'workspace-grant tool:bash');
  assert.equal(decide('bash', { sessionId: 's2' }), 'ask tool:bash');
  // The grant belongs to the workspace and not to the session that recorded it, so s2 gains it by
  // switching to the workspace of s1.
  workspaces.s2 = workspaces.s1;
  assert.equal(decide('bash', { sessionId: 's2' }), 'workspace-grant tool:bash');
  owner = 'vokt-customer:8';
  assert.equal(decide('bash'), 'ask tool:bash');
  // ownerScope now throws. The decision must fall back to asking, and recording must return false,
  // without passing the error on.
  owner = null;
  assert.equal(decide('bash'), 'ask tool:bash');
  assert.equal(grants.recordWorkspaceGrant({ sessionId: 's1', toolId: 'bash' }), false);
  store.close();
  // With the owner restored, the closed store is the one remaining reason why the grant isn't
  // found.
  owner = 'vokt-customer:7';
  assert.equal(decide('bash'), 'ask tool:bash');
});
