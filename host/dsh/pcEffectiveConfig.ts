// Enables the tools that the backend allows this account on this PC. The backend's answer is written to the runtime
// configuration, which the next start of the engine uses. The answer is also saved, in case a later request fails.
// Without any answer, only the workspace and cloud tools are enabled.
import { existsSync } from 'node:fs';
import { filledTextUpTo } from '#shared/recordShape.ts';
import { isRecord, withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendHttp, callBackend, readEnvelope, tokenHeader } from '../common/backendClient.ts';
import { resolveVoktTokenUserId } from '../common/backendToken.ts';
import { readJsonDocument, replaceFile } from '../common/smallDocument.ts';
import { type PackagedResourcePaths, resolveToolsSourceDir } from '../packagedResources.ts';
import type { BoundedLogger } from './boundedLog.ts';
import type { PreExecuteGuardState } from './engineProfile/engineProfile.ts';
import {
  CLOUD_TOOLS_ALWAYS_ENABLED,
  type Environment,
  type RuntimeConfig,
  type ToolFaceState,
  WORKSPACE_TOOLS_ALWAYS_ENABLED,
} from './runtimeConfig.ts';
import { TOOL_FACES, type ToolFace, type ToolSwitch } from './tools/toolFaces.ts';

export const PC_EFFECTIVE_CONFIG_PATH = '/morvelin/api/cloud-agent/effective-config';
export const PC_EFFECTIVE_CONFIG_FETCH_TIMEOUT_MS = 8_000;
/** The configurations of at most this many accounts are stored. */
export const DSH_PC_CONFIG_MAX_SHARDS = 8;
const isUserId = filledTextUpTo(256);

const REQUIRED_TOOL_KEYS = [
  'workspace',
  'cloud',
  'legal_retrieval',
  'kb_search',
  'web_search',
  'document',
  'pre_execute_guard',
] as const;

export type DshPcToolsConfig = { readonly [Key in (typeof REQUIRED_TOOL_KEYS)[number]]: boolean } & {
  readonly [other: string]: unknown;
  readonly fs_tools?: unknown;
  readonly spawn_agent?: unknown;
  readonly skill_load?: unknown;
};

export interface DshPcEffectiveConfig {
  readonly pc_enabled: boolean;
  readonly tools: DshPcToolsConfig;
}

export const DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED: DshPcToolsConfig = Object.freeze({
  workspace: true,
  cloud: true,
  legal_retrieval: false,
  kb_search: false,
  web_search: false,
  document: false,
  pre_execute_guard: false,
});

export function isDshPcToolsConfig(value: unknown): value is DshPcToolsConfig {
  return isRecord(value) && REQUIRED_TOOL_KEYS.every((key) => typeof value[key] === 'boolean');
}

export function isDshPcEffectiveConfig(value: unknown): value is DshPcEffectiveConfig {
  return isRecord(value) && typeof value.pc_enabled === 'boolean' && isDshPcToolsConfig(value.tools);
}

/** Returns null if the request fails or the answer is invalid. */
export async function fetchDshPcEffectiveConfig(request: {
  readonly baseUrl: string;
  readonly token: string;
  readonly http?: BackendHttp;
  readonly timeoutMs?: number;
}): Promise<DshPcEffectiveConfig | null> {
  const { baseUrl, token, http, timeoutMs = PC_EFFECTIVE_CONFIG_FETCH_TIMEOUT_MS } = request;
  if (token === '') return null;
  const reply = await callBackend({
    url: withoutTrailing(baseUrl, '/') + PC_EFFECTIVE_CONFIG_PATH,
    headers: { accept: 'application/json', ...tokenHeader.bearer(token) },
    timeoutMs,
    http,
  });
  return reply.status === 200 && reply.text !== null ? parseDshPcEffectiveConfigResponse(reply.text) : null;
}

export function parseDshPcEffectiveConfigResponse(text: string): DshPcEffectiveConfig | null {
  const { data } = readEnvelope(text);
  return isDshPcEffectiveConfig(data) ? data : null;
}

interface StoredAccountConfig extends DshPcEffectiveConfig {
  readonly user_id: string;
  readonly fetched_at?: number;
}

export interface DshPcConfigFileStore {
  read(userId: string): DshPcEffectiveConfig | null;
  write(userId: string, config: DshPcEffectiveConfig, fetchedAt: number): boolean;
}

/** Stores the last configuration of each account. If there are too many accounts, the oldest entry is removed. */
export function createDshPcConfigFileStore(filePath: string): DshPcConfigFileStore {
  const readEntries = (): StoredAccountConfig[] => {
    const document = readJsonDocument(filePath);
    const entries = isRecord(document) && Array.isArray(document.entries) ? document.entries : [];
    return entries.filter(
      (entry): entry is StoredAccountConfig =>
        isDshPcEffectiveConfig(entry) && isUserId((entry as StoredAccountConfig).user_id),
    );
  };
  return {
    read(userId) {
      const entry = readEntries().find(({ user_id }) => user_id === userId);
      return entry ? { pc_enabled: entry.pc_enabled, tools: entry.tools } : null;
    },
    write(userId, { pc_enabled, tools }, fetchedAt) {
      if (!isUserId(userId)) return false;
      const otherEntries = readEntries().filter(({ user_id }) => user_id !== userId);
      const entries = [...otherEntries, { user_id: userId, pc_enabled, tools, fetched_at: fetchedAt }];
      try {
        const document = { version: 2, entries: entries.slice(-DSH_PC_CONFIG_MAX_SHARDS) };
        replaceFile(filePath, `${JSON.stringify(document)}\n`);
        return true;
      } catch {
        return false;
      }
    },
  };
}

function isToolSwitchOn(tools: DshPcToolsConfig, toolSwitch: ToolSwitch): boolean {
  if (toolSwitch === 'workspace') return WORKSPACE_TOOLS_ALWAYS_ENABLED;
  if (toolSwitch === 'cloud') return CLOUD_TOOLS_ALWAYS_ENABLED;
  return tools[toolSwitch] === true;
}

/** Returns which tools are enabled, for a log line. */
export function projectDshToolEnabled(tools: DshPcToolsConfig) {
  return {
    workspace: isToolSwitchOn(tools, 'workspace'),
    cloud: isToolSwitchOn(tools, 'cloud'),
    legalRetrieval: tools.legal_retrieval,
    webSearch: tools.web_search,
    kbSearch: tools.kb_search,
    doc: tools.document,
    preExecuteGuard: tools.pre_execute_guard,
    fsTools: tools.fs_tools === true,
    spawnAgent: tools.spawn_agent === true,
  };
}

export interface PcToolConfigurationDeps {
  readonly filePath: string;
  /** The signed-in user's backend token at this moment. */
  voktToken(): string | null;
  baseUrl(): string;
  /** The configuration in which the tools are enabled. Null until the host has built it. */
  runtimeConfig(): RuntimeConfig | null;
  readonly preExecuteGuard: PreExecuteGuardState;
  packagedPaths(): PackagedResourcePaths;
  readonly devAppRoot: string;
  readonly env?: Environment;
  readonly http?: BackendHttp;
  readonly now?: () => number;
}

export type PcConfigRefreshOutcome = 'skipped' | 'applied-fallback' | 'applied-fresh';
export type PcToolConfiguration = ReturnType<typeof createPcToolConfiguration>;

export function createPcToolConfiguration(deps: PcToolConfigurationDeps) {
  const { env = process.env, now = Date.now, preExecuteGuard } = deps;
  const store = createDshPcConfigFileStore(deps.filePath);
  const reportedMissing = new Set<string>();
  let applied: { readonly userId: string; readonly config: DshPcEffectiveConfig } | null = null;

  const apply = (next: typeof applied) => {
    applied = next;
    applyToRuntimeConfig();
  };

  const currentTools = () => applied?.config.tools ?? DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED;

  const applyToRuntimeConfig = () => {
    const config = deps.runtimeConfig();
    if (config === null) return;
    const tools = currentTools();
    for (const row of TOOL_FACES) {
      const face: ToolFace = row;
      const enabled = isToolSwitchOn(tools, face.toolSwitch);
      const state: ToolFaceState = { enabled, sourceDir: enabled ? sourceDirOf(face) : null };
      if (row.key === 'preExecuteGuard') Object.assign(preExecuteGuard, state);
      else config[row.key] = state;
      reportMissingPackage(face, state);
    }
    config.fsTools = { enabled: tools.fs_tools === true };
  };

  const sourceDirOf = (face: ToolFace) =>
    resolveToolsSourceDir(face.directory, {
      envValue: face.sourceEnv && env[face.sourceEnv],
      paths: deps.packagedPaths(),
      devAppRoot: deps.devAppRoot,
    });

  /** Logs an error if the folder of an enabled tool package is missing, but only once for each package. */
  const reportMissingPackage = ({ auditName }: ToolFace, { sourceDir }: ToolFaceState) => {
    if (sourceDir === null || reportedMissing.has(auditName) || existsSync(sourceDir)) return;
    reportedMissing.add(auditName);
    console.error(
      `[dsh-tools][消费面缺失] 工具面 ${auditName} 已开启但资源目录不存在：${sourceDir}——安装包缺装或资源被破坏？` +
        '处置：核对打包步骤的工具包清单后重新构建或重新安装。',
    );
  };

  return {
    applyToRuntimeConfig,

    snapshot: (): DshPcEffectiveConfig | null => applied?.config ?? null,

    /**
     * Returns the names of the enabled tool packages as one string. If the string has changed since the engine started,
     * the engine needs a restart to get the right tools.
     */
    enabledTools(): string {
      const tools = currentTools();
      const faceKeys = TOOL_FACES.filter(({ toolSwitch }) => isToolSwitchOn(tools, toolSwitch)).map(
        ({ key }) => key,
      );
      return [...faceKeys, ...(tools.fs_tools === true ? ['fsTools'] : [])].join(' ');
    },

    /** Fetches and applies the current user's configuration. Ignores the answer if the user has changed meanwhile. */
    async refresh(logger: Pick<BoundedLogger, 'info' | 'warn'>): Promise<PcConfigRefreshOutcome> {
      const token = deps.voktToken();
      if (!token) return 'skipped';
      const userId = resolveVoktTokenUserId(token);
      if (userId === null) {
        apply(null);
        logger.warn(
          'pc effective config identity unresolvable; fail-closed tools applied (no shard read/write)',
        );
        return 'applied-fallback';
      }
      const fetchedConfig = await fetchDshPcEffectiveConfig({
        baseUrl: deps.baseUrl(),
        token,
        http: deps.http,
      });
      if (resolveVoktTokenUserId(deps.voktToken() ?? '') !== userId) return 'skipped';
      if (fetchedConfig === null) {
        const ownConfig = store.read(userId);
        apply(ownConfig && { userId, config: ownConfig });
        logger.warn(
          ownConfig
            ? 'pc effective config fetch failed; own account shard applied (per-account offline fallback)'
            : 'pc effective config fetch failed; fail-closed tools applied (no brick, no open)',
        );
        return 'applied-fallback';
      }
      apply({ userId, config: fetchedConfig });
      store.write(userId, fetchedConfig, now());
      const projection = JSON.stringify(projectDshToolEnabled(fetchedConfig.tools));
      logger.info(`pc effective config applied: pc_enabled=${fetchedConfig.pc_enabled} tools=${projection}`);
      return 'applied-fresh';
    },

    /** Applies the saved configuration of the signed-in user, if there is one. */
    loadCached(): void {
      const userId = resolveVoktTokenUserId(deps.voktToken() ?? '');
      const ownConfig = userId === null ? null : store.read(userId);
      if (userId !== null && ownConfig !== null) apply({ userId, config: ownConfig });
    },

    /** Resets the tools to the default, unless the applied configuration already belongs to the new user. */
    invalidateForIdentityChange(newUserId?: string): void {
      if (applied !== null && applied.userId === newUserId) return;
      apply(null);
    },
  };
}
