/*
 * Checks the rules for storing, finding, listing and revoking grants, using a test store whose
 * clock the test moves by hand. One valid grant serves as the base, and the cases change some of
 * its fields. Malformed input must be refused when saving, but merely not found when looking up or
 * revoking.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestStore } from '../testStore.ts';

const owner = 'vokt-customer:7';
const workspaceId = `lws_${'a'.repeat(32)}`;
const grant = { ownerScope: owner, workspaceId, capabilityKey: 'tool:web_search' };

test('granting again updates the existing grant, which counts only for its owner, workspace and capability', (t) => {
  const { store, clock } = openTestStore(t);
  store.upsertWorkspaceApprovalGrant({ ...grant, toolName: 'web_search' });
  clock.now += 1000;
  const renewedRow = {
    workspace_id: workspaceId,
    capability_key: 'tool:web_search',
    tool_name: 'search2',
    content_class: 'excerpt',
    created_at: '2026-03-01T08:00:00.000Z',
    updated_at: '2026-03-01T08:00:01.000Z',
  };
  const renewalRequest = { ...grant, toolName: 'search2', contentClass: 'excerpt' } as const;
  // `created_at` stays at 08:00:00 although this call comes a second later; only `updated_at`
  // moves.
  assert.deepEqual(store.upsertWorkspaceApprovalGrant(renewalRequest), renewedRow);
  // A letter and 127 hyphens make 128 characters, the longest key allowed.
  const newerGrant = { ...grant, capabilityKey: `t${'-'.repeat(127)}` };
  clock.now += 1000;
  assert.equal(
    store.upsertWorkspaceApprovalGrant({ ...newerGrant, toolName: 'x' }).content_class,
    'local-only',
  );
  // The other grant was saved a second later and comes first, so the renewed one is at index 1.
  assert.deepEqual(store.listWorkspaceApprovalGrants({ ownerScope: owner })[1], renewedRow);
  assert.equal(store.listWorkspaceApprovalGrants({ ownerScope: owner, workspaceId }).length, 2);

  // The first two are well formed but name another owner or workspace. `lws_1` and the capital
  // letter in `tool:Web_search` break the patterns, and the answer must still be false, not an
  // error.
  const unknownGrants = [
    { ...grant, ownerScope: 'vokt-customer:8' },
    { ...grant, workspaceId: `lws_${'b'.repeat(32)}` },
    { ...grant, workspaceId: 'lws_1' },
    { ...grant, capabilityKey: '' },
    { ...grant, capabilityKey: 'tool:Web_search' },
  ];
  for (const unknownGrant of unknownGrants) {
    assert.equal(store.hasWorkspaceApprovalGrant(unknownGrant), false);
    assert.equal(store.revokeWorkspaceApprovalGrant(unknownGrant), false);
  }
  assert.equal(store.hasWorkspaceApprovalGrant(grant), true);
  assert.deepEqual(
    [1, 2].map(() => store.revokeWorkspaceApprovalGrant(grant)),
    [true, false],
  );
  assert.equal(store.hasWorkspaceApprovalGrant(grant), false);
});

test('a grant with an invalid field is refused and not stored', (t) => {
  const { store } = openTestStore(t);
  // A key of 129 characters is one too long. Null is refused although a left-out content class
  // becomes `local-only`: a default value replaces only undefined.
  const cases = [
    [{ workspaceId: 'lws_1' }, 'workspace id invalid'],
    [{ capabilityKey: 'tool:Web' }, 'GRANT_CAPABILITY_KEY_INVALID'],
    [{ capabilityKey: 'a'.repeat(129) }, 'GRANT_CAPABILITY_KEY_INVALID'],
    [{ toolName: undefined }, 'GRANT_TOOL_NAME_INVALID'],
    [{ contentClass: '' }, 'GRANT_CONTENT_CLASS_INVALID'],
    [{ contentClass: null }, 'GRANT_CONTENT_CLASS_INVALID'],
  ] as const;
  for (const [fields, message] of cases) {
    const request = { ...grant, toolName: 'x', ...fields } as Parameters<
      typeof store.upsertWorkspaceApprovalGrant
    >[0];
    assert.throws(() => store.upsertWorkspaceApprovalGrant(request), { message });
  }
  assert.deepEqual(store.listWorkspaceApprovalGrants({ ownerScope: owner }), []);
});
