// The id of this PC as a device in the user's cloud account. Only the device agent writes the file with the id.
import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { isRecord, toText } from '#shared/simpleValues.ts';
import { readJsonDocument, replaceFile } from '../../common/smallDocument.ts';

const DEVICE_ID_PATTERN = /^desktop_[A-Za-z0-9_.-]{4,60}$/;

/** Returns null if no valid id is saved. */
export function readDeviceId(stateDir: string): string | null {
  return deviceIdOf(readJsonDocument(deviceFilePath(stateDir)));
}

export function deviceIdOf(record: unknown): string | null {
  const id = isRecord(record) ? toText(record.device_id) : '';
  return DEVICE_ID_PATTERN.test(id) ? id : null;
}

export function createDeviceId(): string {
  return `desktop_${randomBytes(8).toString('hex')}`;
}

/** Saves the id. If that fails, the id is lost when the application ends. */
export function writeDeviceId(stateDir: string, deviceId: string): void {
  try {
    mkdirSync(stateDir, { recursive: true, mode: 0o700 });
    replaceFile(deviceFilePath(stateDir), `${JSON.stringify({ device_id: deviceId }, null, 2)}\n`);
  } catch {}
}

function deviceFilePath(stateDir: string): string {
  return path.join(stateDir, 'device.json');
}
