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

/** A process that ends on no polite word, noted as the engine of a home. */
async function startNotedProcess(t: { after(clean: () => unknown): void }) {
  const dshHome = temporaryFolder(t);
  const launchedAt = Date.now();
  const script = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); console.log('up')";
  const child: ChildProcess = spawn(process.execPath, ['-e', script], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  t.after(() => child.kill('SIGKILL'));
  const openNote = () =>
    createEngineNote({ fs: realFs, dshHome, clock: realClock, logger, stopTimeoutMs: 500 });
  openNote().write(child.pid, launchedAt);
  await once(child.stdout!, 'data');
  return { child, openNote, file: path.join(dshHome, ENGINE_NOTE_FILE) };
}

test('what an earlier run has left is gone once that is said', async (t) => {
  const { child, openNote } = await startNotedProcess(t);
  const ended = once(child, 'exit');
  await openNote().endLeftover();
  assert.equal(await startTimeOf(child.pid!), null);
  await ended;
});

test('a process of which it is not sure that it is the engine goes on', async (t) => {
  const { child, openNote, file } = await startNotedProcess(t);
  const { pid, startedBetween } = JSON.parse(readFileSync(file, 'utf8'));
  const hourEarlier = startedBetween.map((time: number) => time - 3_600_000);
  for (const note of [
    { pid, startedBetween: hourEarlier },
    { pid },
    { pid: -pid, startedBetween },
    { pid: 0, startedBetween },
    'torn',
  ]) {
    writeFileSync(file, JSON.stringify(note).slice(0, note === 'torn' ? 3 : undefined));
    await openNote().endLeftover();
    assert.equal(child.exitCode ?? child.signalCode, null, JSON.stringify(note));
  }
});

test('only the end of the noted engine removes its note', async (t) => {
  const { child, openNote, file } = await startNotedProcess(t);
  openNote().remove(child.pid! + 1);
  assert.ok(existsSync(file));
  openNote().remove(child.pid);
  assert.ok(!existsSync(file));
});

test('a system that tells no start time is no reason to end anything', async () => {
  assert.equal(await startTimeOf(process.pid, 'aix'), null);
  const ownStartTime = await startTimeOf(process.pid);
  assert.ok(ownStartTime !== null && Math.abs(ownStartTime - performance.timeOrigin) < 2_000);
  // Windows doesn't have the program that Macs ask.
  const asOnMacs = process.platform === 'win32' ? ownStartTime : await startTimeOf(process.pid, 'darwin');
  assert.ok(asOnMacs !== null && Number.isFinite(asOnMacs));
  assert.equal(await startTimeOf(2 ** 22 + 1), null);
  assert.equal(await startTimeOf(2 ** 22 + 1, 'darwin'), null);
});
