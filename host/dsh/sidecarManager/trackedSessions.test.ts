/*
 * Checks which folders and commands reach the engine, and in which order, with fake clients that
 * only record what they receive. The second test sends commands through two engines in turn that
 * share one set of tracked sessions and one sandbox. The first engine creates the sessions; the
 * second knows none of them, as after a restart.
 */
import assert from 'node:assert/strict';
import { rmSync, statSync } from 'node:fs';
import { test } from 'node:test';
import { temporaryFolder } from '../../common/testFolder.ts';
import type { SessionCreateOptions, SidecarClient } from '../sidecarClient.ts';
import { createSidecarSandboxController, sessionFolderOf } from '../sidecarSandbox.ts';
import { createTrackedSessions } from './trackedSessions.ts';

test("sessions work in the sandbox's root folder if the sandbox has no folders for them", async () => {
  const receivedFolders: unknown[] = [];
  const engine = {
    async sessionCreate({ sessionId, cwd }: SessionCreateOptions) {
      receivedFolders.push(cwd);
      return { sessionId };
    },
  } as unknown as SidecarClient;
  // This sandbox lacks `ensureSessionFolder`, so the root is used. The caller's own `cwd` is
  // ignored.
  await createTrackedSessions({ ensureRoot: () => '/root' }, { warn() {} })
    .wrapClient(engine)
    .sessionCreate({ cwd: '/' });
  assert.deepEqual(receivedFolders, ['/root']);
});

test('each session has its own folder, and a restarted engine gets this folder before any other command', async (t) => {
  const tempDir = temporaryFolder(t);
  const sandbox = createSidecarSandboxController({ tempDir: () => tempDir, isDev: false });
  const sessions = createTrackedSessions(sandbox, { warn() {} });
  // Folders and commands go into the same list, so that their order can be compared.
  const receivedCommands: (string | undefined)[] = [];
  // Each call wraps a new client, whose record of known sessions starts empty.
  const startEngine = () =>
    sessions.wrapClient({
      async sessionCreate({ sessionId, cwd }: SessionCreateOptions) {
        receivedCommands.push(cwd);
        return { sessionId };
      },
      commandsExecute: async (_: string, line: string) => void receivedCommands.push(line),
      sessionPrompt: async () => void receivedCommands.push('prompt'),
    } as unknown as SidecarClient);
  const folderOf = (sessionId: string) => sessionFolderOf(sandbox.root(), sessionId);
  const sendPrompt = (engine: SidecarClient, sessionId: string) =>
    engine.sessionPrompt({ requestId: 'r', sessionId, mode: 'queue', content: [] });

  let engine = startEngine();
  // The hook reads `engine` when it runs. The new session is already recorded by then, so this
  // command doesn't create it a second time.
  sessions.setOnCreated((sessionId) => void engine.commandsExecute(sessionId, '/permission'));
  const { sessionId } = await engine.sessionCreate({ cwd: '/' });
  await engine.sessionCreate({ sessionId: '../x' });
  // Creates a session with a new id that works for the first one, so the first folder is expected
  // again as the third entry below.
  await engine.sessionCreate({ askingSessionId: sessionId });
  await sendPrompt(engine, sessionId);
  const folders = [folderOf(sessionId), folderOf('../x'), folderOf(sessionId)];
  // `splice(0)` also empties the list, so the last comparison sees only what the second engine
  // received.
  assert.deepEqual(receivedCommands.splice(0), [
    ...folders.flatMap((folder) => [folder, '/permission']),
    'prompt',
  ]);
  // The mask removes the file type and keeps the permissions: 0o40700 becomes 0o700, which gives
  // access to the owner only.
  assert.equal(statSync(folderOf(sessionId)).mode & 0o777, 0o700);

  rmSync(folderOf(sessionId), { recursive: true });
  engine = startEngine();
  // Without the hook, the '/permission' below can only come from the direct call.
  sessions.setOnCreated(null);
  await engine.commandsExecute(sessionId, '/permission');
  // The command before has already created the session, so neither prompt may create it again.
  for (let times = 0; times < 2; times += 1) await sendPrompt(engine, sessionId);
  assert.deepEqual(receivedCommands, [folderOf(sessionId), '/permission', 'prompt', 'prompt']);
  assert.ok(statSync(folderOf(sessionId)).isDirectory());
});
