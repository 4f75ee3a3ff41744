import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import { MirrorInboxStore } from '../mirror-inbox.ts';
import { createTurnEntry } from '../mirror-outbox/testTurn.ts';
import { MirrorOutboxStore } from '../mirror-outbox.ts';
import { testKeyProtector } from '../testStore.ts';
import { WorkspaceFileMirrorStore } from '../workspace-file-mirror.ts';

const OWNER = { ownerScope: 'vokt-customer:1' };
const PAGE_SIZE = 16384;

test('a damaged outbox or inbox database is renamed and replaced, but not the database of cloud copies', (t) => {
  const baseDir = temporaryFolder(t);
  const options = { baseDir, keyProtector: testKeyProtector };
  const damage = (name: string, from: number) => {
    const file = path.join(baseDir, name);
    writeFileSync(file, readFileSync(file).fill('x', from));
    return readFileSync(file);
  };
  const openOutbox = () => {
    const store = new MirrorOutboxStore(options);
    store.initialize();
    return store;
  };
  const add = (store: MirrorOutboxStore) => store.enqueueTurn({ ...OWNER, entry: createTurnEntry() }).outcome;

  const first = openOutbox();
  add(first);
  first.close();
  // The first page of the file stays intact. So the database can be opened, and fails only when a turn is added.
  const damaged = damage('mirror-outbox.sqlite', PAGE_SIZE);
  const second = openOutbox();
  assert.equal(add(second), 'inserted');
  assert.deepEqual(readFileSync(path.join(baseDir, 'mirror-outbox.damaged.sqlite')), damaged);
  second.close();

  const createInbox = () => new MirrorInboxStore(options);
  const [before, after] = [createInbox(), createInbox()];
  before.initialize();
  before.close();
  damage('mirror-inbox.sqlite', 0);
  after.initialize();
  assert.deepEqual(after.listTargets(OWNER), []);
  after.close();

  // This database records which files were deleted on the web. If it were replaced by an empty one, these files would
  // be sent to the cloud again.
  const ledger = new WorkspaceFileMirrorStore(options);
  ledger.initialize();
  ledger.close();
  damage('workspace-file-mirror.sqlite', 0);
  assert.throws(() => ledger.initialize(), /not a database/);
});
