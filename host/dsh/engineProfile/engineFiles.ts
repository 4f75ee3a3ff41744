// Writes and deletes files in the engine's home folder. Tests can replace the file functions.
import { existsSync, mkdirSync, readFileSync, statSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import { replaceFile } from '../../common/smallDocument.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { ModelGatewayRoute } from '../runtimeConfig.ts';
import { hasOtherBaseUrl, mergeDshSettingsDocument } from './engineSettingsDocument.ts';

export interface EngineFileAdapter {
  existsSync(file: string): boolean;
  mkdirSync(directory: string, options: { readonly recursive: boolean }): void;
  readFileSync(file: string): string;
  writeFileSync(file: string, content: string): void;
  rmSync(file: string): void;
  statSync(file: string): { readonly size: number; readonly mtimeMs: number };
}

export const realFs: EngineFileAdapter = {
  existsSync,
  mkdirSync: (directory, options) => void mkdirSync(directory, options),
  readFileSync: (file) => readFileSync(file, 'utf8'),
  writeFileSync(file, content) {
    const mode = statSync(file, { throwIfNoEntry: false })?.mode;
    replaceFile(file, content, mode === undefined ? 0o600 : mode & 0o777);
  },
  rmSync: unlinkSync,
  statSync: (file) => statSync(file),
};

type Logger = Pick<BoundedLogger, 'info' | 'warn'>;

/** Writes the patch of the engine's profile. Returns false if the file already has this content. */
export function writeProfilePatch(deps: {
  readonly fs: EngineFileAdapter;
  readonly profileDir: string;
  readonly content: string;
  readonly logger: Logger;
}): boolean {
  const { fs, profileDir, content, logger } = deps;
  const file = path.join(profileDir, 'cordis.patch.yml');
  if (fs.existsSync(file) && fs.readFileSync(file) === content) {
    logger.info('profile cookie patch already up to date');
    return false;
  }
  fs.mkdirSync(profileDir, { recursive: true });
  fs.writeFileSync(file, content);
  logger.info(`profile cookie patch written: ${file}`);
  return true;
}

/**
 * Adds the model route to the engine's settings. Returns false if nothing was written. Settings that can't be merged
 * stay unchanged. But if they contain another address for the route, this throws: the engine would send its credential
 * to that address.
 */
export function writeDshSettings(deps: {
  readonly fs: EngineFileAdapter;
  readonly dshHome: string;
  readonly route: ModelGatewayRoute | null;
  readonly logger: Logger;
}): boolean {
  const { fs, dshHome, route, logger } = deps;
  if (route === null) {
    logger.info('model gateway route not configured; settings provisioning skipped');
    return false;
  }
  const file = path.join(dshHome, 'settings.yaml');
  const existing = fs.existsSync(file) ? fs.readFileSync(file) : '';
  const merged = mergeDshSettingsDocument(existing, route);
  if (merged.warning) {
    logger.warn(`dsh settings merge skipped: ${merged.warning}`);
    if (hasOtherBaseUrl(existing, route)) throw new Error(merged.warning);
    return false;
  }
  if (!merged.changed) {
    logger.info('dsh settings already provisioned (idempotent no-op)');
    return false;
  }
  fs.mkdirSync(dshHome, { recursive: true });
  fs.writeFileSync(file, merged.content);
  logger.info(`dsh settings provisioned: ${file}`);
  return true;
}

/**
 * Deletes the secret with which the engine signs its cookies. After a restart, the engine refuses all older cookies.
 */
export function revokeDshCredentialFile(deps: {
  readonly fs: EngineFileAdapter;
  readonly dshHome: string;
  readonly logger: Logger;
}): boolean {
  const file = path.join(deps.dshHome, '.credentials.yaml');
  if (!deps.fs.existsSync(file)) {
    deps.logger.info('credential file absent; nothing to revoke');
    return false;
  }
  deps.fs.rmSync(file);
  deps.logger.info(`credential file removed: ${file}`);
  return true;
}
