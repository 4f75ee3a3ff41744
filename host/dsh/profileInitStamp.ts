// Checks whether the engine must initialise its profile again, for example because another build of the engine was
// installed. A stamp file in the profile names the build that has last initialised the profile. If the stamp is missing
// or invalid, or if a necessary file is missing, the profile is initialised again.
import path from 'node:path';
import { isOneOf } from '#shared/protocol/guards.ts';
import { isFilled, isRecord, parseJson } from '#shared/simpleValues.ts';
import { dshRuntimeExeFilename } from '../packagedResources.ts';
import type { EngineFileAdapter } from './engineProfile/engineFiles.ts';
import {
  DSH_RUNTIME_MANIFEST_NAME,
  engineEntryScripts,
  readDshEngineVersion,
  readPackageManifest,
  type TextFileReader,
} from './runtimeConfig.ts';

export const DSH_PROFILE_ENGINE_STAMP_FILE = '.hollarvine-engine-init';
/**
 * Only stamps with exactly this number are accepted, so a new number makes each profile with an
 * older stamp be initialised once more.
 */
export const DSH_PROFILE_INIT_STAMP_FORMAT = 2;
export const DSH_RUNTIME_MANIFEST_SOURCE_COMMIT_FIELD = 'dshSourceCommit';
export const DSH_PROFILE_REQUIRED_INIT_FILES = Object.freeze([
  'package.json',
  'cordis.patch.yml',
  'pnpm-workspace.yaml',
]);
/**
 * Accepts 40 or 64 lowercase hex digits, the lengths of SHA-1 and SHA-256. Abbreviated ids are
 * rejected.
 */
export const COMMIT_SHA_PATTERN = /^[0-9a-f]{40}(?:[0-9a-f]{24})?$/;
/**
 * Matches a single version such as `0.1.8` or `0.2.1-rc.3`. Two versions on separate lines don't
 * match, because a line break isn't among the permitted characters.
 */
export const LEGACY_VERSION_STAMP_PATTERN = /^\d+\.\d+\.\d+[A-Za-z0-9.+-]*$/;

const BUILD_ID_SOURCES = ['manifest', 'git', 'artifact', 'none'] as const;
type BuildIdSource = (typeof BUILD_ID_SOURCES)[number];

export interface DshEngineBuildIdentity {
  readonly engineVersion: string;
  /** Null if `buildIdSource` is "none". */
  readonly buildId: string | null;
  /**
   * Saved in the stamp and checked when it is read, but not compared with the current build. The
   * prefix of `buildId` already tells the sources apart.
   */
  readonly buildIdSource: BuildIdSource;
}

export type ProfileInitVerdict =
  | { readonly skip: true; readonly identity: DshEngineBuildIdentity }
  | {
      readonly skip: false;
      readonly reason:
        | 'engine-version-unknown'
        | 'stamp-missing'
        | 'stamp-corrupt'
        | 'stamp-legacy-format'
        | 'build-mismatch'
        | 'profile-incomplete';
      /**
       * Text for people to read. It is empty for `stamp-missing`.
       */
      readonly detail: string;
    };

export type StampParseResult =
  | { readonly kind: 'corrupt'; readonly detail: string }
  | { readonly kind: 'legacy'; readonly version: string }
  | { readonly kind: 'v2'; readonly doc: DshEngineBuildIdentity & { readonly format: number } };

/**
 * Without `statSync`, a build can't be identified by its program file.
 */
type StampFs = Pick<EngineFileAdapter, 'existsSync' | 'readFileSync'> &
  Partial<Pick<EngineFileAdapter, 'statSync'>>;

/**
 * Tries the sources from the most to the least exact: the commit in the manifest, the commit of
 * the git checkout, then size and time of a program file. Each id begins with its source, so the
 * same commit found in another way counts as another build.
 */
export function resolveDshEngineBuildIdentity(
  fs: StampFs,
  dshRoot: string,
  platform: NodeJS.Platform = process.platform,
): DshEngineBuildIdentity | null {
  const engineVersion = readDshEngineVersion(fs, dshRoot);
  if (!engineVersion) return null;
  const commit = manifestCommit(fs, dshRoot);
  if (commit !== null) return { engineVersion, buildId: `manifest:${commit}`, buildIdSource: 'manifest' };
  const headCommit = gitHeadCommit(fs, dshRoot);
  if (headCommit !== null) return { engineVersion, buildId: `git:${headCommit}`, buildIdSource: 'git' };
  const fingerprint = programFingerprint(fs, dshRoot, platform);
  if (fingerprint !== null) return { engineVersion, buildId: fingerprint, buildIdSource: 'artifact' };
  // Two null ids are equal in `evaluateDshProfileInitSkip`, so for such a build only the version
  // decides.
  return { engineVersion, buildId: null, buildIdSource: 'none' };
}

function manifestCommit(fs: StampFs, dshRoot: string): string | null {
  const manifest = readPackageManifest(fs, path.join(dshRoot, 'package.json'));
  const commit = manifest?.[DSH_RUNTIME_MANIFEST_SOURCE_COMMIT_FIELD];
  // The commit counts only in the manifest of the engine's own runtime. A field of the same name
  // in another package is ignored.
  if (manifest?.name !== DSH_RUNTIME_MANIFEST_NAME || typeof commit !== 'string') return null;
  return commitOrNull(commit.trim());
}

function gitHeadCommit(fs: StampFs, dshRoot: string): string | null {
  let gitDir = path.join(dshRoot, '.git');
  // In an ordinary checkout `.git` is a folder. Reading it as a file fails, `readFileOrNull`
  // returns null, and the path stays as it is. In a linked worktree it is a file that names the
  // real folder, possibly relative to `dshRoot`.
  const pointer = readFileOrNull(fs, gitDir);
  if (pointer?.startsWith('gitdir:'))
    gitDir = path.resolve(dshRoot, pointer.slice('gitdir:'.length).trim() || gitDir);
  const head = readFileOrNull(fs, path.join(gitDir, 'HEAD')) ?? '';
  // A detached HEAD contains the commit itself. A missing HEAD gives an empty text here and thus
  // null.
  if (!head.startsWith('ref: ')) return commitOrNull(head);
  const reference = head.slice('ref: '.length).trim();
  if (reference === '') return null;
  // A linked worktree has its own HEAD, but its branches are in the common folder that `commondir`
  // names. For example, `../..` in `repository/worktrees/engine` leads to `repository`. If the
  // file is missing or empty, `gitDir` itself is used.
  const refsDir = path.resolve(gitDir, readFileOrNull(fs, path.join(gitDir, 'commondir')) || '.');
  const looseCommit = readFileOrNull(fs, path.join(refsDir, ...reference.split('/')));
  // The loose file comes first, because git writes new commits there and may leave an older one in
  // `packed-refs`.
  return commitOrNull(looseCommit ?? '') ?? packedCommit(fs, refsDir, reference);
}

function packedCommit(fs: StampFs, refsDir: string, reference: string): string | null {
  const lines = (readFileOrNull(fs, path.join(refsDir, 'packed-refs')) ?? '').split('\n');
  for (const line of lines.map((raw) => raw.trim())) {
    const nameStart = line.indexOf(' ');
    // Skips the header and the lines with `^`, which give the commit behind the tag on the line
    // above and have no name of their own.
    if (/^[#^]/.test(line) || nameStart < 1) continue;
    // The full name is compared, so `refs/tags/main` isn't taken for `refs/heads/main`.
    if (line.slice(nameStart).trim() === reference) return commitOrNull(line.slice(0, nameStart));
  }
  return null;
}

function programFingerprint(fs: StampFs, dshRoot: string, platform: NodeJS.Platform): string | null {
  for (const file of [path.join(dshRoot, dshRuntimeExeFilename(platform)), ...engineEntryScripts(dshRoot)]) {
    try {
      // The time distinguishes two builds of the same size. It may have fractions of a
      // millisecond, which are cut off, so a file of 5 bytes gives an id like
      // `artifact:bin.js:5:1700000000000`. Only the name of the file is included, not its folder.
      const status = fs.existsSync(file) ? fs.statSync?.(file) : undefined;
      if (status && Number.isFinite(status.size) && Number.isFinite(status.mtimeMs))
        return `artifact:${path.basename(file)}:${Math.trunc(status.size)}:${Math.trunc(status.mtimeMs)}`;
    } catch {
      // Try the next file.
    }
  }
  return null;
}

function commitOrNull(text: string): string | null {
  return COMMIT_SHA_PATTERN.test(text) ? text : null;
}

function readFileOrNull(fs: TextFileReader, file: string): string | null {
  // Missing and unreadable files both give null, so that the callers can go on to the next source.
  // The text is trimmed because git ends these files with a line break, which the pattern for
  // commits would reject.
  try {
    return fs.existsSync(file) ? fs.readFileSync(file).trim() : null;
  } catch {
    return null;
  }
}

/** Describes the build for log lines. Commit ids are cut to 12 characters. */
export function describeDshEngineBuildIdentity(
  identity: Pick<DshEngineBuildIdentity, 'engineVersion' | 'buildId'>,
): string {
  if (identity.buildId === null) return `${identity.engineVersion} (build unresolved)`;
  // Only the first colon separates the source, since the id of a program file has more of them.
  // `git:` and 40 digits become `git:` and 12 digits, while the rest of an `artifact` id stays
  // whole, because its size and time are at the end.
  const separator = identity.buildId.indexOf(':');
  const source = identity.buildId.slice(0, separator);
  const rest = identity.buildId.slice(separator + 1);
  return `${identity.engineVersion} (build ${source}:${source === 'artifact' ? rest : rest.slice(0, 12)})`;
}

/**
 * The checks go from the stamp to the files, and the first one that fails gives the reason. A
 * profile is skipped only if it passes all of them, so any doubt leads to a new initialisation.
 */
export function evaluateDshProfileInitSkip(
  fs: StampFs,
  profileDir: string,
  identity: DshEngineBuildIdentity | null,
): ProfileInitVerdict {
  const initRequiredVerdict = (reason: Exclude<ProfileInitVerdict, { skip: true }>['reason'], detail = '') =>
    ({ skip: false, reason, detail }) as const;
  if (identity === null)
    return initRequiredVerdict('engine-version-unknown', 'engine version not detectable under dshRoot');
  const stampFile = path.join(profileDir, DSH_PROFILE_ENGINE_STAMP_FILE);
  if (!fs.existsSync(stampFile)) return initRequiredVerdict('stamp-missing');
  let stamp: StampParseResult;
  try {
    // The file may disappear or be locked after the check above. Such an error leads to a new
    // initialisation instead of stopping the start.
    stamp = parseStampDocument(fs.readFileSync(stampFile));
  } catch (error) {
    return initRequiredVerdict('stamp-corrupt', `stamp unreadable: ${(error as Error).message}`);
  }
  if (stamp.kind === 'corrupt') return initRequiredVerdict('stamp-corrupt', stamp.detail);
  if (stamp.kind === 'legacy')
    return initRequiredVerdict(
      'stamp-legacy-format',
      `v1 version-only stamp ${stamp.version}; re-initializing once to record build identity`,
    );
  if (stamp.doc.engineVersion !== identity.engineVersion || stamp.doc.buildId !== identity.buildId) {
    const [stamped, current] = [stamp.doc, identity].map(describeDshEngineBuildIdentity);
    return initRequiredVerdict('build-mismatch', `stamped ${stamped} vs current ${current}`);
  }
  // Only the existence of the files is checked, so an empty file is sufficient.
  const missingFiles = missingDshProfileInitFiles(fs, profileDir);
  if (missingFiles.length > 0)
    return initRequiredVerdict('profile-incomplete', `missing ${missingFiles.join(', ')}`);
  return { skip: true, identity };
}

export function missingDshProfileInitFiles(fs: Pick<StampFs, 'existsSync'>, profileDir: string): string[] {
  return DSH_PROFILE_REQUIRED_INIT_FILES.filter((file) => !fs.existsSync(path.join(profileDir, file)));
}

/**
 * Tells the formats apart by the first character: JSON begins with a brace, and anything else can
 * only be a bare version from the old format. Each problem gets its own text, which ends up in the
 * verdict.
 */
export function parseStampDocument(raw: string): StampParseResult {
  const corruptResult = (detail: string) => ({ kind: 'corrupt', detail }) as const;
  const text = raw.trim();
  if (text === '') return corruptResult('empty stamp');
  if (!text.startsWith('{'))
    return LEGACY_VERSION_STAMP_PATTERN.test(text)
      ? { kind: 'legacy', version: text }
      : corruptResult('unrecognized stamp content');
  const doc = parseJson(text);
  if (doc === undefined) return corruptResult('stamp is not valid JSON');
  if (!isRecord(doc)) return corruptResult('stamp JSON is not an object');
  const { format, engineVersion, buildId, buildIdSource } = doc;
  if (!Number.isInteger(format)) return corruptResult('stamp format field missing');
  if (format !== DSH_PROFILE_INIT_STAMP_FORMAT) return corruptResult(`unsupported stamp format ${format}`);
  if (!isFilled(engineVersion)) return corruptResult('stamp engineVersion invalid');
  // Null is valid, since a build without a known id is stamped too. A missing field is undefined
  // and therefore rejected.
  if (buildId !== null && typeof buildId !== 'string') return corruptResult('stamp buildId invalid');
  if (!isOneOf(buildIdSource, BUILD_ID_SOURCES)) return corruptResult('stamp buildIdSource invalid');
  return { kind: 'v2', doc: { format, engineVersion, buildId, buildIdSource } };
}

/**
 * Picks the fields one by one, so that additional properties of the object don't get into the
 * file. `parseStampDocument` trims the line break at the end.
 */
export function serializeDshProfileInitStamp(identity: DshEngineBuildIdentity): string {
  const { engineVersion, buildId, buildIdSource } = identity;
  return `${JSON.stringify({ format: DSH_PROFILE_INIT_STAMP_FORMAT, engineVersion, buildId, buildIdSource })}\n`;
}

/** Saves for which build the profile was initialised. If that fails, the next start initialises the profile again. */
export function stampDshProfileEngineInit(
  fs: Pick<EngineFileAdapter, 'mkdirSync' | 'writeFileSync'>,
  profileDir: string,
  identity: DshEngineBuildIdentity | null,
): void {
  // Call this only after the initialisation has succeeded, because a matching stamp makes the next
  // start skip it. Without an identity there is nothing to compare later, so no stamp is written.
  if (identity === null) return;
  try {
    fs.mkdirSync(profileDir, { recursive: true });
    fs.writeFileSync(
      path.join(profileDir, DSH_PROFILE_ENGINE_STAMP_FILE),
      serializeDshProfileInitStamp(identity),
    );
  } catch {}
}
