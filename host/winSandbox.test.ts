/*
 * Compares the drive of the program with the system drive, for different spellings of both.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shouldDisableWindowsSandbox } from './winSandbox.ts';

test('the sandbox is disabled only if the program is on another drive than Windows', () => {
  // A missing or blank system drive counts as C:. A network share has its own root, which equals
  // no drive.
  for (const [execPath, systemDrive, isDisabled] of [
    ['c:\\Program Files\\Hollarvine\\Hollarvine.exe', 'C:', false],
    ['C:/Hollarvine/Hollarvine.exe', undefined, false],
    ['D:\\Hollarvine.exe', ' ', true],
    ['D:\\Hollarvine.exe', ' d: ', false],
    ['\\\\server\\share\\Hollarvine.exe', 'C:', true],
  ] as const) {
    assert.equal(shouldDisableWindowsSandbox(execPath, systemDrive), isDisabled, execPath);
  }
});
