/*
 * Pins down three guards on access: tier names must match exactly, stored older modes give no more
 * than view-only, and a tool skips the question to the user only if its id is on the list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDshAccessMode, tierOfLegacyMode } from './accessMode.ts';
import { isLocalWorkspaceAutoAllowTool } from './autoAllowList.ts';

test('only the exact names of the tiers are accepted', () => {
  for (const tier of ['view-only', 'workspace-write', 'full']) assert.equal(isDshAccessMode(tier), true);
  for (const other of ['Full', ' full', 'full-access', null, ['full']])
    assert.equal(isDshAccessMode(other), false);
});

test('older and unknown modes become view-only', () => {
  assert.deepEqual(tierOfLegacyMode('full-access'), { tier: 'view-only', needsReselect: true });
  // 'full' and 'workspace-write' are valid tiers, yet as older modes they still give view-only.
  // Only 'full-access' asks for a new choice.
  for (const mode of ['default', 'full', 'workspace-write', null, 1]) {
    assert.deepEqual(tierOfLegacyMode(mode), { tier: 'view-only', needsReselect: false });
  }
});

test('only the tools that read the workspace run without asking the user', () => {
  const ids = [
    'workspace_read',
    'workspace_search',
    'read',
    'document_capability',
    'Workspace_read',
    undefined,
  ];
  assert.deepEqual(ids.map(isLocalWorkspaceAutoAllowTool), [true, true, false, false, false, false]);
});
