// Saves whether closing the window hides it or quits the application, and whether the user has seen the notice that
// explains this.
import { existsSync, readFileSync } from 'node:fs';
import type { CloseBehavior } from '#shared/shellRequests.ts';
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import { replaceFile } from './common/smallDocument.ts';

export type { CloseBehavior };

export interface TrayPreferences {
  readonly closeBehavior: CloseBehavior;
  readonly hideHintShown: boolean;
}

export const DEFAULT_TRAY_PREFERENCES: TrayPreferences = { closeBehavior: 'tray', hideHintShown: false };

export interface TrayPreferencesStore {
  load(): TrayPreferences;
  /** Doesn't throw if the file can't be written. */
  save(preferences: TrayPreferences): void;
}

export interface TrayPreferencesFs {
  exists(filePath: string): boolean;
  readText(filePath: string): string;
  writeText(filePath: string, text: string, mode: number): void;
}

const realFiles: TrayPreferencesFs = {
  exists: existsSync,
  readText: (filePath) => readFileSync(filePath, 'utf8'),
  writeText: replaceFile,
};

export function createTrayPreferencesStore(
  filePath: string,
  files: TrayPreferencesFs = realFiles,
): TrayPreferencesStore {
  return {
    load() {
      try {
        if (files.exists(filePath)) return parseTrayPreferences(files.readText(filePath));
      } catch {}
      return { ...DEFAULT_TRAY_PREFERENCES };
    },
    save(preferences) {
      try {
        files.writeText(filePath, serializeTrayPreferences(preferences), 0o600);
      } catch {}
    },
  };
}

export function parseTrayPreferences(text: string): TrayPreferences {
  const value = parseJson(text);
  const stored = isRecord(value) ? value : {};
  return {
    closeBehavior: stored['closeBehavior'] === 'quit' ? 'quit' : 'tray',
    hideHintShown: stored['hideHintShown'] === true,
  };
}

export function serializeTrayPreferences(preferences: TrayPreferences): string {
  return JSON.stringify(preferences);
}
