// Where the engine is, how it is launched and with which environment. The record is built once a run; only
// its tool faces change, when the account's tool configuration does.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { withoutTrailing } from '../../src/services/dsh/text.ts';
import { dshRuntimeExeFilename } from '../packagedResources.ts';
import type { ToolFaceKey } from './tools/toolFaces.ts';

export type Environment = Readonly<Record<string, string | undefined>>;

export interface ToolFaceState {
  enabled: boolean;
  /** Folder of the plug-in package that a start attempt installs while the face is on. */
  sourceDir: string | null;
}

export type ToolFaceStates = { [Key in Exclude<ToolFaceKey, 'preExecuteGuard'>]?: ToolFaceState };

export interface SidecarTimeouts {
  readonly profileInitTimeoutMs: number;
  readonly readinessTimeoutMs: number;
  readonly authTimeoutMs: number;
  readonly stopTimeoutMs: number;
}

export interface DshPathResolution {
  readonly dshRoot: string | null;
  readonly dshHome: string;
  readonly nodeBin: string;
}

export interface ModelGatewayRoute {
  /** Provider id in the engine's documents. */
  readonly routeId: string;
  /** Variable from which the engine reads its model credential. */
  readonly apiKeyEnv: string;
  readonly baseURL: string;
  /** The first one is the default model. */
  readonly modelAliases: readonly string[];
}

export interface RuntimeConfig extends ToolFaceStates {
  readonly profileName: string;
  readonly resolver: DshPathResolution;
  readonly timeouts: SidecarTimeouts;
  readonly cookieMaxAgeDays: number;
  readonly pathPrefix: string | null;
  readonly modelGatewayRoute: ModelGatewayRoute | null;
  /** Whether the engine keeps its own file tools. */
  fsTools?: { enabled: boolean };
}

export const DSH_PROFILE_NAME = 'hollarvine-desktop';
export const DEFAULT_MODEL_ALIAS = 'hollarvine-default';
export const TITLE_MODEL_ALIAS = 'hollarvine-title';
export const GATEWAY_ROUTE_ID = 'morvelin-gateway';
export const GATEWAY_TOKEN_ENV = 'MORVELIN_MODEL_GATEWAY_TOKEN';
export const GATEWAY_PROVIDER_API = 'openai-completions';

/** Workspace and cloud tools are on whatever the account's configuration says. */
export const WORKSPACE_TOOLS_ALWAYS_ENABLED = true;
export const CLOUD_TOOLS_ALWAYS_ENABLED = true;

/** The installed engine: its packaged manifest, its package and the entry script inside that package. */
export const DSH_RUNTIME_MANIFEST_NAME = 'morvelin-dsh-runtime';
const ENGINE_PACKAGE_NAME = 'dsh-engine';
const ENGINE_ENTRY_SCRIPT = path.join('lib', 'bin.js');

export const DEFAULT_SIDECAR_TIMEOUTS: SidecarTimeouts = Object.freeze({
  profileInitTimeoutMs: 60_000,
  readinessTimeoutMs: 30_000,
  authTimeoutMs: 10_000,
  stopTimeoutMs: 5_000,
});

const DEFAULT_TURN_HANG_MS = 180_000;
const DEFAULT_PRECHECK_MS = 60_000;

export function resolveDshTurnHangWatchdogMs(env: Environment = process.env): number {
  return wholeNumberSetting(env, 'MORVELIN_DSH_TURN_HANG_TIMEOUT_MS', DEFAULT_TURN_HANG_MS);
}

export function resolveDshStartupPrecheckTimeoutMs(env: Environment = process.env): number {
  return wholeNumberSetting(env, 'MORVELIN_DSH_PRECHECK_TIMEOUT_MS', DEFAULT_PRECHECK_MS);
}

/** The leading digits count; what follows them is ignored. */
function wholeNumberSetting(env: Environment, name: string, fallback: number): number {
  const value = Number.parseInt(settingOf(env, name), 10);
  return value >= 0 ? value : fallback;
}

function settingOf(env: Environment, name: string): string {
  return (env[name] ?? '').trim();
}

export function defaultModelGatewayRoute(baseUrl: string): ModelGatewayRoute {
  return {
    routeId: GATEWAY_ROUTE_ID,
    apiKeyEnv: GATEWAY_TOKEN_ENV,
    baseURL: `${baseUrl.replace(/\/$/, '')}/morvelin/api/models/gateway`,
    modelAliases: [DEFAULT_MODEL_ALIAS, TITLE_MODEL_ALIAS],
  };
}

export function gatewayRouteForLoopback(route: ModelGatewayRoute, loopbackBase: string): ModelGatewayRoute {
  return { ...route, baseURL: withoutTrailing(loopbackBase, '/') };
}

export interface PathResolverDeps {
  readonly env?: Environment;
  readonly resourcesPath?: string | null;
  readonly userDataDir?: string;
}

export function createDefaultPathResolver(deps: PathResolverDeps = {}): DshPathResolution {
  const { env = process.env, resourcesPath = null, userDataDir = '' } = deps;
  const dshRoot =
    settingOf(env, 'MORVELIN_DSH_ROOT') || (resourcesPath === null ? null : path.join(resourcesPath, 'dsh'));
  const defaultHome = userDataDir === '' ? '/tmp/morvelin-dsh-home' : path.join(userDataDir, 'dsh-home');
  return {
    dshRoot,
    dshHome: settingOf(env, 'MORVELIN_DSH_HOME') || defaultHome,
    nodeBin:
      settingOf(env, 'MORVELIN_DSH_NODE_BIN') ||
      (dshRoot === null ? null : dshRuntimeExePath(dshRoot)) ||
      'node',
  };
}

/** The engine's single-file program where it is packaged in that form. */
export function dshRuntimeExePath(
  dshRoot: string,
  platform: NodeJS.Platform = process.platform,
): string | null {
  const executable = path.join(dshRoot, dshRuntimeExeFilename(platform));
  return existsSync(executable) ? executable : null;
}

/** First argument of every engine process: its entry script, or "" for the single-file program. */
export function cliBinPath(dshRoot: string, platform: NodeJS.Platform = process.platform): string {
  if (dshRuntimeExePath(dshRoot, platform) !== null) return '';
  const [installedScript, sourceTreeScript] = engineEntryScripts(dshRoot);
  return existsSync(installedScript) ? installedScript : sourceTreeScript;
}

/** Where the entry script lies in an installed engine and in a source tree. */
export function engineEntryScripts(dshRoot: string): readonly [string, string] {
  return [
    path.join(dshRoot, 'node_modules', ENGINE_PACKAGE_NAME, ENGINE_ENTRY_SCRIPT),
    path.join(dshRoot, 'apps', 'cli', ENGINE_ENTRY_SCRIPT),
  ];
}

export function sidecarStartArgs(profileName: string): string[] {
  return ['--profile', profileName, '--no-open', '--port', '0'];
}

export function profileInitArgs(profileName: string, fromDefaultProfile: string): string[] {
  return ['--profile', profileName, '--from-default-profile', fromDefaultProfile, '--help'];
}

export function sidecarSpawnEnv(
  dshHome: string,
  pathPrefix: string | null,
  gatewayToken: string | null = null,
  extraEnv: Readonly<Record<string, string>> = {},
): Record<string, string> {
  const env: Record<string, string> = {};
  for (const [name, value] of Object.entries(process.env)) if (value !== undefined) env[name] = value;
  env.DSH_HOME = dshHome;
  env.DSH_AGENTS_HOME = path.join(dshHome, 'agents');
  if (pathPrefix) {
    // Windows spells it "Path"; a second spelling would leave it open which one the engine reads.
    const isPath = (name: string) => name.toUpperCase() === 'PATH';
    const pathName = 'PATH' in env ? 'PATH' : (Object.keys(env).find(isPath) ?? 'PATH');
    env[pathName] = pathPrefix + path.delimiter + (env[pathName] ?? '');
  }
  if (gatewayToken) env[GATEWAY_TOKEN_ENV] = gatewayToken;
  for (const [name, value] of Object.entries(extraEnv)) if (value !== '') env[name] = value;
  return env;
}

export function profileDir(dshHome: string, profileName: string): string {
  return path.join(dshHome, 'profiles', profileName);
}

export interface TextFileReader {
  existsSync(file: string): boolean;
  readFileSync(file: string): string;
}

export function readDshEngineVersion(fs: TextFileReader, dshRoot: string): string | null {
  const candidates: readonly (readonly [manifest: string, name: string | null])[] = [
    [path.join(dshRoot, 'package.json'), DSH_RUNTIME_MANIFEST_NAME],
    [path.join(dshRoot, 'apps', 'cli', 'package.json'), null],
    [path.join(dshRoot, 'node_modules', ENGINE_PACKAGE_NAME, 'package.json'), null],
  ];
  for (const [manifestPath, requiredName] of candidates) {
    const manifest = readPackageManifest(fs, manifestPath);
    if (requiredName !== null && manifest?.name !== requiredName) continue;
    if (typeof manifest?.version === 'string' && manifest.version !== '') return manifest.version;
  }
  return null;
}

/** The manifest as a record; null where it is missing, unreadable or no JSON object. */
export function readPackageManifest(
  fs: TextFileReader,
  manifestPath: string,
): Record<string, unknown> | null {
  try {
    const manifest: unknown = fs.existsSync(manifestPath) ? JSON.parse(fs.readFileSync(manifestPath)) : null;
    return typeof manifest === 'object' ? (manifest as Record<string, unknown> | null) : null;
  } catch {
    return null;
  }
}

export function dshEngineAtLeast02(engineVersion: string | null): boolean {
  const match = /^(\d+)\.(\d+)\./.exec(engineVersion ?? '');
  return match !== null && (Number(match[1]) > 0 || Number(match[2]) >= 2);
}
