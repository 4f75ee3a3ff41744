/*
 * Runs the note's functions against real child processes and real files, so that signals, start
 * times and deletion behave as on the host's own system. In the first three tests, a helper
 * launches a child and saves its note. Each `openNote()` call then builds a new object over the
 * same folder, so only the file links them, as between two runs of the host. The last test reads
 * start times without a note.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { realClock } from '../../common/clock.ts';
import { temporaryFolder } from '../../common/testFolder.ts';
import { realFs } from '../engineProfile/engineFiles.ts';
import { createEngineNote, ENGINE_NOTE_FILE, startTimeOf } from './engineNote.ts';

const logger = { info() {}, warn() {} };

/** Starts a process that ignores SIGTERM, and saves its id as if it were the engine. */
async function startNotedProcess(t: { after(clean: () => unknown): void }) {
  const dshHome = temporaryFolder(t);
  // Taken before the launch, because the real start time must lie between this value and the one
  // that `write` adds afterwards.
  const launchedAt = Date.now();
  const script = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); console.log('up')";
  const child: ChildProcess = spawn(process.execPath, ['-e', script], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The child ignores SIGTERM, so only SIGKILL is sure to clear it away when a test fails halfway.
  t.after(() => child.kill('SIGKILL'));
  const openNote = () =>
    createEngineNote({ fs: realFs, dshHome, clock: realClock, logger, stopTimeoutMs: 500 });
  openNote().write(child.pid, launchedAt);
  // The output shows that the SIGTERM handler is installed. Without this wait, the first signal
  // could end the child, and SIGKILL would go untested.
  await once(child.stdout!, 'data');
  return { child, openNote, file: path.join(dshHome, ENGINE_NOTE_FILE) };
}

test('an engine that an earlier run has left running is ended, even if it ignores SIGTERM', async (t) => {
  const { child, openNote } = await startNotedProcess(t);
  // Listens before the process is ended: an exit event that came during `endLeftover` would
  // otherwise be missed, and the test would wait forever.
  const ended = once(child, 'exit');
  await openNote().endLeftover();
  assert.equal(await startTimeOf(child.pid!), null);
  await ended;
});

test("a process is left running if it isn't certain that it is the engine", async (t) => {
  const { child, openNote, file } = await startNotedProcess(t);
  const { pid, startedBetween } = JSON.parse(readFileSync(file, 'utf8'));
  // An hour is far beyond the tolerance of two seconds, so the id matches but the start time
  // doesn't.
  const hourEarlier = startedBetween.map((time: number) => time - 3_600_000);
  for (const note of [
    { pid, startedBetween: hourEarlier },
    { pid },
    { pid: -pid, startedBetween },
    { pid: 0, startedBetween },
    'torn',
  ]) {
    // For 'torn', the JSON text is cut after three characters, which leaves an unclosed string
    // that can't be parsed. The other notes are written whole.
    writeFileSync(file, JSON.stringify(note).slice(0, note === 'torn' ? 3 : undefined));
    await openNote().endLeftover();
    // A child has an exit code or a signal code once it has ended, so null means that it is still
    // running.
    assert.equal(child.exitCode ?? child.signalCode, null, JSON.stringify(note));
  }
});

test("the engine's note is deleted only when that engine ends", async (t) => {
  const { child, openNote, file } = await startNotedProcess(t);
  openNote().remove(child.pid! + 1);
  assert.ok(existsSync(file));
  openNote().remove(child.pid);
  assert.ok(!existsSync(file));
});

test('the start time of a process is null if the process has ended or the system is unknown', async () => {
  assert.equal(await startTimeOf(process.pid, 'aix'), null);
  const ownStartTime = await startTimeOf(process.pid);
  assert.ok(ownStartTime !== null && Math.abs(ownStartTime - performance.timeOrigin) < 2_000);
  // The function for macOS calls `ps`, which doesn't exist on Windows.
  const asOnMacs = process.platform === 'win32' ? ownStartTime : await startTimeOf(process.pid, 'darwin');
  assert.ok(asOnMacs !== null && Number.isFinite(asOnMacs));
  // 4,194,305 is more than the highest process id that Linux gives out, so no process can have it.
  assert.equal(await startTimeOf(2 ** 22 + 1), null);
  assert.equal(await startTimeOf(2 ** 22 + 1, 'darwin'), null);
});
