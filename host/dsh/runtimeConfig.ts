// Settings for starting the engine: its files, arguments, environment variables and timeouts. The host builds the
// `RuntimeConfig` once. Later, only its tools are enabled or disabled, according to the account's configuration.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { withoutTrailing } from '#shared/simpleValues.ts';
import { dshRuntimeExeFilename } from '../packagedResources.ts';
import type { ToolFaceKey } from './tools/toolFaces.ts';

export type Environment = Readonly<Record<string, string | undefined>>;

export interface ToolFaceState {
  enabled: boolean;
  /**
   * The folder of the tool package. If the package is enabled, each start of the engine installs it from here, unless
   * the installed copy is up to date.
   */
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
  /** The id of the model provider in the engine's settings. */
  readonly routeId: string;
  /** The environment variable from which the engine reads its credential for the model. */
  readonly apiKeyEnv: string;
  readonly baseURL: string;
  /** The default model comes first. */
  readonly modelAliases: readonly string[];
}

export interface RuntimeConfig extends ToolFaceStates {
  readonly profileName: string;
  /** The engine's folders and the program that runs it. The paths are already resolved. */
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

/** The workspace and cloud tools are enabled even if the account's configuration disables them. */
export const WORKSPACE_TOOLS_ALWAYS_ENABLED = true;
export const CLOUD_TOOLS_ALWAYS_ENABLED = true;

/** The `name` in the package.json of a packaged engine. */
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
const DEFAULT_PRECHECK_TIMEOUT_MS = 60_000;

export function resolveDshTurnHangWatchdogMs(env: Environment = process.env): number {
  return wholeNumberSetting(env, 'MORVELIN_DSH_TURN_HANG_TIMEOUT_MS', DEFAULT_TURN_HANG_MS);
}

export function resolveDshStartupPrecheckTimeoutMs(env: Environment = process.env): number {
  return wholeNumberSetting(env, 'MORVELIN_DSH_PRECHECK_TIMEOUT_MS', DEFAULT_PRECHECK_TIMEOUT_MS);
}

/** Reads a whole number from an environment variable. Text after the digits is ignored: "5000ms" is read as 5000. */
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

/** Returns the path of the engine's program, or null if the engine isn't packaged as a single program. */
export function dshRuntimeExePath(
  dshRoot: string,
  platform: NodeJS.Platform = process.platform,
): string | null {
  const executable = path.join(dshRoot, dshRuntimeExeFilename(platform));
  return existsSync(executable) ? executable : null;
}

/** Returns the first argument for starting the engine: its entry script, or "" if the engine is a single program. */
export function cliBinPath(dshRoot: string, platform: NodeJS.Platform = process.platform): string {
  if (dshRuntimeExePath(dshRoot, platform) !== null) return '';
  const [installedScript, sourceTreeScript] = engineEntryScripts(dshRoot);
  return existsSync(installedScript) ? installedScript : sourceTreeScript;
}

/** Returns the path of the entry script in an installed engine, and its path in the engine's source tree. */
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
    // On Windows, the variable is usually called "Path". Don't add a second one called "PATH": the engine might read
    // the wrong one.
    const isPathVariable = (name: string) => name.toUpperCase() === 'PATH';
    const pathName = 'PATH' in env ? 'PATH' : (Object.keys(env).find(isPathVariable) ?? 'PATH');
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

/** Returns null if the manifest is missing or unusable. */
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
