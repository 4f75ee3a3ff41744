// Prepares the engine's profile before each start. The engine creates the profile if needed. Then the host installs the
// plug-in packages that the account's configuration enables, and writes the patch that loads them and sets the
// product's persona.
import { type Clock, withTimeLimit } from '../../common/clock.ts';
import { toError } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import {
  agentPresetsDefaultPatchRow,
  deriveRc3PresetPersonaPatchRow,
  ensurePersonaPresetLayer,
  personaPresetLayerReady,
  standardPresetPatchCandidates,
} from '../personaPreset/index.ts';
import { DSH_PERSONA_PREFIX_TEXT } from '../personaPreset/personaText.ts';
import {
  describeDshEngineBuildIdentity,
  evaluateDshProfileInitSkip,
  missingDshProfileInitFiles,
  resolveDshEngineBuildIdentity,
  stampDshProfileEngineInit,
} from '../profileInitStamp.ts';
import {
  cliBinPath,
  dshEngineAtLeast02,
  profileDir,
  profileInitArgs,
  type RuntimeConfig,
  readDshEngineVersion,
  sidecarSpawnEnv,
  type ToolFaceState,
} from '../runtimeConfig.ts';
import { prepareDshProfile, type SpawnFn, writeProfilePatch } from '../sidecarProcess.ts';
import { TOOL_FACES, type ToolFace, type ToolFaceKey } from '../tools/toolFaces.ts';
import type { EngineFileAdapter } from './engineFiles.ts';
import {
  ensureProfileLayer,
  type ProfileAssemblyFs,
  profileLayerPatchRow,
  realProfileAssemblyFs,
  removeProfileLayer,
} from './profileLayer.ts';
import {
  agentDefaultModelPatchRow,
  dshTrustedHostsExpr,
  profilePatchContentWithToolRows,
  sessionTitlePatchRow,
} from './profilePatchDocument.ts';

export interface PreExecuteGuardState {
  enabled: boolean;
  sourceDir: string | null;
}

export interface EngineProfileDeps {
  readonly config: RuntimeConfig;
  readonly preExecuteGuard?: Readonly<PreExecuteGuardState>;
  readonly fs: EngineFileAdapter;
  /** Replaces the file functions that install the workspace tools, the cloud tools and the persona preset. */
  readonly profileAssemblyFs?: ProfileAssemblyFs;
  readonly preExecuteGuardAssemblyFs?: ProfileAssemblyFs;
  readonly spawnFn: SpawnFn;
  readonly clock: Clock;
  readonly logger: BoundedLogger;
}

/**
 * A tool face with a copy of its state. The copy stays the same during a start, even if the account's configuration
 * changes.
 */
export interface FaceSnapshot extends ToolFaceState {
  readonly face: ToolFace;
}

export async function prepareEngineProfile(
  deps: EngineProfileDeps,
  dshRoot: string,
  signal: AbortSignal,
): Promise<readonly FaceSnapshot[]> {
  const { config, logger } = deps;
  const { dshHome } = config.resolver;
  logger.info(
    `preparing sidecar: profile=${config.profileName} dshHome=${dshHome} cookieMaxAgeDays=${config.cookieMaxAgeDays}`,
  );
  const directory = profileDir(dshHome, config.profileName);
  await initialiseProfile(deps, dshRoot, directory, signal);
  signal.throwIfAborted();
  const faces = takeFaceSnapshots(deps);
  for (const face of faces) installOrRemoveLayer(deps, directory, face);
  const engineVersion = readDshEngineVersion(deps.fs, dshRoot);
  const personaRows = preparePersona(deps, dshRoot, engineVersion);
  const route = config.modelGatewayRoute;
  const rows = [
    ...personaRows.firstRows,
    ...faces.filter(({ enabled }) => enabled).map(({ face }) => profileLayerPatchRow(face)),
    systemPromptPersonaPatchRow(),
    ...personaRows.lastRows,
    ...(route ? [sessionTitlePatchRow(route), agentDefaultModelPatchRow(route)] : []),
  ];
  writeProfilePatch({
    fs: deps.fs,
    profileDir: directory,
    content: profilePatchContentWithToolRows(
      config.cookieMaxAgeDays,
      rows,
      dshTrustedHostsExpr(engineVersion),
    ),
    logger,
  });
  return faces;
}

/** Lets the engine create its profile. Does nothing if the installed build of the engine has already created it. */
async function initialiseProfile(
  { config, fs, spawnFn, clock, logger }: EngineProfileDeps,
  dshRoot: string,
  directory: string,
  signal: AbortSignal,
): Promise<void> {
  const { resolver, profileName, timeouts } = config;
  const identity = resolveDshEngineBuildIdentity(fs, dshRoot);
  if (identity?.buildIdSource === 'none')
    logger.warn(
      `engine build identity unresolved for ${identity.engineVersion} (no manifest dshSourceCommit, git HEAD or ` +
        'entry artifact fingerprint); profile init stamp degrades to version-only',
    );
  const verdict = evaluateDshProfileInitSkip(fs, directory, identity);
  if (verdict.skip) {
    const engine = describeDshEngineBuildIdentity(verdict.identity);
    logger.info(`profile init skipped (profile complete; engine ${engine})`);
    return;
  }
  const isExpected = verdict.reason === 'stamp-missing' || verdict.reason === 'engine-version-unknown';
  const detail = verdict.detail === '' ? '' : ` (${verdict.detail})`;
  logger[isExpected ? 'info' : 'warn'](`profile init required: ${verdict.reason}${detail}`);
  const profileInit = prepareDshProfile({
    spawnFn,
    command: resolver.nodeBin,
    args: [cliBinPath(dshRoot), ...profileInitArgs(profileName, 'web')],
    env: sidecarSpawnEnv(resolver.dshHome, config.pathPrefix),
    clock,
    logger,
    timeoutMs: timeouts.profileInitTimeoutMs,
    signal,
  });
  const result = await withTimeout(profileInit, timeouts.profileInitTimeoutMs, clock, 'profile init');
  signal.throwIfAborted();
  logger.info(`profile init: ${result}`);
  if (identity === null) return;
  const missing = missingDshProfileInitFiles(fs, directory);
  if (missing.length === 0) stampDshProfileEngineInit(fs, directory, identity);
  else
    logger.warn(
      `profile init reported ${result} but required files missing under ${directory}: ${missing.join(', ')}; ` +
        'engine stamp withheld',
    );
}

export function withTimeout<T>(work: Promise<T>, timeoutMs: number, clock: Clock, label: string): Promise<T> {
  const wrappedWork = work.catch((error: unknown) => {
    throw toError(error);
  });
  return withTimeLimit(
    wrappedWork,
    timeoutMs,
    () => new Error(`${label} timed out after ${timeoutMs}ms`),
    clock,
  );
}

function takeFaceSnapshots({ config, preExecuteGuard }: EngineProfileDeps): FaceSnapshot[] {
  const stateOf = (key: ToolFaceKey) => (key === 'preExecuteGuard' ? preExecuteGuard : config[key]);
  return TOOL_FACES.map((row) => {
    const face: ToolFace = row;
    const enabled = stateOf(face.documentReadingSibling ? 'documentReadingTools' : row.key)?.enabled === true;
    return { face, enabled, sourceDir: stateOf(row.key)?.sourceDir ?? null };
  });
}

function installOrRemoveLayer(
  deps: EngineProfileDeps,
  directory: string,
  { face, enabled, sourceDir }: FaceSnapshot,
): void {
  const { logger } = deps;
  const layer = { fs: fsForLayer(deps, face), profileDir: directory, logger };
  if (!enabled) {
    if (removeProfileLayer(face, layer) === 'removed')
      logger.info(`${face.label} profile layer removed (flag off)`);
  } else if (sourceDir) {
    logger.info(`${face.label} profile layer: ${ensureProfileLayer(face, { ...layer, sourceDir })}`);
  } else {
    const label = face.key === 'cloudTools' ? 'cloud tools' : face.label;
    const missingPart = face.key === 'preExecuteGuard' ? 'guard' : 'tool';
    logger.warn(`${label} enabled but source dir unresolved; ${missingPart} not registered`);
  }
}

function fsForLayer(deps: EngineProfileDeps, face: ToolFace): ProfileAssemblyFs {
  const fsByFace: Readonly<Record<string, ProfileAssemblyFs | undefined>> = {
    workspaceTools: deps.profileAssemblyFs,
    cloudTools: deps.profileAssemblyFs,
    preExecuteGuard: deps.preExecuteGuardAssemblyFs,
  };
  return fsByFace[face.key] ?? realProfileAssemblyFs;
}

const UNSAFE_TOOLS_ERROR =
  "persona preset layer skipped: sessions would keep the engine's own shell and file tools";

/**
 * Returns the patch rows that give sessions the product's persona and remove the engine's unsafe tools, such as its
 * shell. If the persona can't be replaced, the engine's own persona stays. If the tools can't be removed, this throws,
 * so that the engine doesn't start.
 */
function preparePersona(
  deps: EngineProfileDeps,
  dshRoot: string,
  engineVersion: string | null,
): { readonly firstRows: readonly string[]; readonly lastRows: readonly string[] } {
  const { config, logger } = deps;
  const fsToolsEnabled = config.fsTools?.enabled === true;
  if (dshEngineAtLeast02(engineVersion)) {
    return { firstRows: buildPresetPatchRows(deps, dshRoot, engineVersion, fsToolsEnabled), lastRows: [] };
  }
  const layer = {
    fs: deps.profileAssemblyFs ?? realProfileAssemblyFs,
    dshRoot,
    dshHome: config.resolver.dshHome,
    fsToolsEnabled,
    logger,
  };
  let outcome = ensurePersonaPresetLayer({ ...layer, personaText: DSH_PERSONA_PREFIX_TEXT });
  if (outcome === 'source-invalid') outcome = ensurePersonaPresetLayer({ ...layer, personaText: null });
  logger.info(`persona preset layer: ${outcome}`);
  if (outcome === 'source-invalid') throw new Error(UNSAFE_TOOLS_ERROR);
  return { firstRows: [], lastRows: personaPresetLayerReady(outcome) ? [agentPresetsDefaultPatchRow()] : [] };
}

/**
 * Returns the patch row that replaces the persona and removes unsafe tools in engines from version 0.2 on. Returns no
 * row if the engine has no standard preset.
 */
function buildPresetPatchRows(
  deps: EngineProfileDeps,
  dshRoot: string,
  engineVersion: string | null,
  fsToolsEnabled: boolean,
): readonly string[] {
  const { logger } = deps;
  const preset = readStandardPresetPatch(deps, dshRoot);
  const deriveRow = (personaText: string | null) =>
    preset === null ? null : deriveRc3PresetPersonaPatchRow(preset, personaText, { fsToolsEnabled });
  const personaRow = deriveRow(DSH_PERSONA_PREFIX_TEXT);
  if (personaRow === null)
    logger.warn(
      'rc3 preset persona row skipped (standard.patch.yml missing or persona anchor drifted); sessions run the ' +
        'upstream standard persona — explicit degradation, not a silent mismatch',
    );
  const outcome = personaRow === null ? 'rc3-preset-patch-row-missing-source' : 'rc3-preset-patch-row';
  logger.info(`persona preset layer: ${outcome} (engine=${engineVersion})`);
  const row = personaRow ?? deriveRow(null);
  if (row === null && preset !== null) throw new Error(UNSAFE_TOOLS_ERROR);
  return row === null ? [] : [row];
}

function readStandardPresetPatch({ fs, logger }: EngineProfileDeps, dshRoot: string): string | null {
  const presetFile = standardPresetPatchCandidates(dshRoot).find((file) => {
    try {
      return fs.existsSync(file);
    } catch {
      return false;
    }
  });
  if (presetFile === undefined) return null;
  try {
    return fs.readFileSync(presetFile);
  } catch (error) {
    logger.warn(`rc3 preset persona derive read failed: ${(error as Error).message.slice(0, 120)}`);
    throw new Error(UNSAFE_TOOLS_ERROR);
  }
}

export function systemPromptPersonaPatchRow(): string {
  return [
    '# The product persona leads the system prompt of every session.',
    '- id: system-prompt',
    '  config:',
    '    includeHarnessIdentity: false',
    '    includeRuntimeContext: false',
    `    personaPrefix: '${DSH_PERSONA_PREFIX_TEXT}'`,
  ].join('\n');
}
