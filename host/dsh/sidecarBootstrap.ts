// Creates and connects the parts of the agent's runtime: the user's session, his tool configuration, and the manager of
// the engine's process. The engine itself starts later, when there is a credential for the models.
import { spawn } from 'node:child_process';
import path from 'node:path';
import { withoutTrailing } from '#shared/simpleValues.ts';
import { type BackendOrigins, backendOrigins, getSyncApiBaseUrl } from '../common/backendOrigins.ts';
import { realClock } from '../common/clock.ts';
import { errorText } from '../common/errorText.ts';
import { makePrivateFolder } from '../common/privateFolder.ts';
import { trustSystemRoots } from '../common/trustedRoots.ts';
import {
  type PackagedResourcePaths,
  packagedPathPrefix,
  resolvePackagedResourcePaths,
} from '../packagedResources.ts';
import {
  type BoundedLogger,
  composeSinks,
  consoleSink,
  createBoundedLogger,
  type LogSink,
} from './boundedLog.ts';
import { createDeviceAgentBridge } from './deviceAgentBridge.ts';
import { realFs } from './engineProfile/engineFiles.ts';
import type { PreExecuteGuardState } from './engineProfile/engineProfile.ts';
import {
  createGatewayRedactor,
  defaultGatewayHttp,
  GATEWAY_BASE_URL_ENV,
  GatewayCredentialClient,
  GatewaySessionManager,
  normalizeGatewayBaseUrl,
} from './gatewaySession/index.ts';
import {
  createPcToolConfiguration,
  type DshPcEffectiveConfig,
  type PcToolConfiguration,
} from './pcEffectiveConfig.ts';
import { createRedactor } from './redaction.ts';
import {
  createDefaultPathResolver,
  DEFAULT_SIDECAR_TIMEOUTS,
  DSH_PROFILE_NAME,
  defaultModelGatewayRoute,
  type Environment,
  type RuntimeConfig,
  resolveDshStartupPrecheckTimeoutMs,
} from './runtimeConfig.ts';
import {
  createDeferredSidecarStartController,
  type DeferredSidecarStartController,
} from './sidecarBootstrap/deferredSidecarStart.ts';
import { runDshStartupPrecheck } from './sidecarBootstrap/startupPrecheck.ts';
import { createToolsRecheck } from './sidecarBootstrap/toolsRecheck.ts';
import { defaultSidecarWsFactory } from './sidecarClient/sidecarStreams.ts';
import { defaultSidecarHttp } from './sidecarClient.ts';
import { SidecarManager } from './sidecarManager.ts';
import type { EngineChild, SpawnFn } from './sidecarProcess.ts';
import { registerHostTempDir } from './sidecarSandbox.ts';
import { getSharedCloudAgentToolService } from './tools/toolServices.ts';

const DARWIN_PATH_PREFIX_DEFAULT = '/opt/homebrew/bin';

export interface RuntimeHostContext {
  /** A function, because the folder can still change after this object was created. */
  userDataDir(): string;
  tempDir(): string;
  /** Folder of the installed application's resources; null in a development run. */
  readonly resourcesPath: string | null;
  /** Folder of the host's own script files, two levels below the application's root. */
  readonly scriptDir: string;
  readonly env?: Environment;
  readonly platform?: NodeJS.Platform;
  readonly origins?: BackendOrigins;
}

export interface InitDshSidecarOptions {
  readonly extraLogSink?: LogSink;
  /**
   * The time at which the process started. The host logs this time, so that other times in the log can be compared with
   * it.
   */
  readonly timelineAnchorMs?: number;
}

/**
 * Returns functions for the agent's runtime. They create the engine's manager, the user's session and the tool
 * configuration only once, when these are first needed.
 */
export function createDshRuntimeHost(host: RuntimeHostContext) {
  const { env = process.env, platform = process.platform, origins = backendOrigins() } = host;
  const devAppRoot = path.resolve(host.scriptDir, '../..');
  const preExecuteGuard: PreExecuteGuardState = { enabled: false, sourceDir: null };
  let manager: SidecarManager | null = null;
  let gatewaySession: GatewaySessionManager | null = null;
  let deferredStart: DeferredSidecarStartController | null = null;
  let runtimeConfig: RuntimeConfig | null = null;
  let revocation: Promise<void> = Promise.resolve();
  let toolConfiguration: PcToolConfiguration | null = null;

  const readSetting = (name: string) => (env[name] ?? '').trim();
  const resolveGatewayBaseUrl = () =>
    normalizeGatewayBaseUrl(readSetting(GATEWAY_BASE_URL_ENV) || origins.web);
  const resolvePackagedPaths = (): PackagedResourcePaths =>
    resolvePackagedResourcePaths(host.resourcesPath, platform);
  const stateDir = () => path.join(host.userDataDir(), 'local-agent');

  const createDeviceBridge = (options: {
    readonly stateDir: string;
    readonly log?: (message: string) => void;
  }) => createDeviceAgentBridge({ ...options, baseUrl: getSyncApiBaseUrl(env, origins) });

  /** Call this only when the folder for the user's data is known. */
  const getToolConfiguration = () => {
    toolConfiguration ??= createPcToolConfiguration({
      filePath: path.join(host.userDataDir(), 'dsh-pc-effective-config.json'),
      voktToken: () => gatewaySession?.currentVoktTokenSnapshot() ?? null,
      baseUrl: resolveGatewayBaseUrl,
      runtimeConfig: () => runtimeConfig,
      preExecuteGuard,
      packagedPaths: resolvePackagedPaths,
      devAppRoot,
      env,
    });
    return toolConfiguration;
  };

  const toolsRecheck = createToolsRecheck({
    refresh: (logger) => getToolConfiguration().refresh(logger),
    enabledTools: () => getToolConfiguration().enabledTools(),
    restartWhenIdle: async (isStillWanted) => gatewaySession?.restartSidecarWhenIdle(isStillWanted),
    clock: realClock,
  });

  const buildRuntimeConfig = (): RuntimeConfig => {
    const paths = resolvePackagedPaths();
    runtimeConfig = {
      profileName: DSH_PROFILE_NAME,
      resolver: createDefaultPathResolver({
        env,
        resourcesPath: paths.resourcesPath,
        userDataDir: host.userDataDir(),
      }),
      timeouts: DEFAULT_SIDECAR_TIMEOUTS,
      cookieMaxAgeDays: 1,
      pathPrefix: resolvePathPrefix(paths, platform),
      modelGatewayRoute: defaultModelGatewayRoute(resolveGatewayBaseUrl()),
    };
    getToolConfiguration().loadCached();
    getToolConfiguration().applyToRuntimeConfig();
    return runtimeConfig;
  };

  const initDshGatewaySession = (): GatewaySessionManager => {
    if (gatewaySession) return gatewaySession;
    const redactor = createGatewayRedactor(createRedactor());
    const logger = createBoundedLogger({ sink: consoleSink, redact: (text) => redactor.redact(text) });
    const deviceBridge = createDeviceBridge({ stateDir: stateDir(), log: (message) => logger.info(message) });
    // `manager` and `deferredStart` are created later, so the functions below read these variables only when called.
    gatewaySession = new GatewaySessionManager({
      client: new GatewayCredentialClient({
        http: defaultGatewayHttp,
        baseUrl: resolveGatewayBaseUrl(),
        logger,
      }),
      clock: realClock,
      logger,
      redactor,
      deviceProvider: () => deviceBridge.getStableDeviceId(),
      reregisterDevice: (voktToken) => deviceBridge.reregisterDevice(voktToken),
      prepareRestart: async () => void (await toolsRecheck.refreshToolConfig(logger)),
      restartSidecar: async () => manager?.restart({ shouldKeepSandbox: true }),
      stopSidecar: async () => manager?.shutdown(),
      sidecarDeliveryProbe: () => manager?.gatewayDeliveryState() ?? null,
      deferredSidecarStart: () => deferredStart?.notifyCredentialAvailable() ?? false,
      deferredSidecarReset: () => deferredStart?.reset(),
      cancelActiveTurns: async () => manager?.cancelTrackedSessions(),
    });
    return gatewaySession;
  };

  const initDshSidecar = (options: InitDshSidecarOptions = {}): SidecarManager => {
    if (manager) return manager;
    registerHostTempDir(host.tempDir);
    if (resolveGatewayBaseUrl().startsWith('https:')) trustSystemRoots();
    const redactor = createRedactor();
    const logger = createBoundedLogger({
      sink: options.extraLogSink ? composeSinks([consoleSink, options.extraLogSink]) : consoleSink,
      redact: (text) => redactor.redact(text),
    });
    if (options.timelineAnchorMs !== undefined)
      logger.info(`startup timeline anchor: main-process-start=${options.timelineAnchorMs}`);
    const session = initDshGatewaySession();
    const config = buildRuntimeConfig();
    makeEngineHomePrivate(config.resolver.dshHome, logger);
    // The manager creates the guard's server only if the guard is enabled at this moment. Later, `applyToRuntimeConfig`
    // sets the value from the account's configuration.
    preExecuteGuard.enabled = true;
    const newManager = new SidecarManager({
      config,
      spawnFn: spawnEngine,
      clock: realClock,
      fs: realFs,
      http: defaultSidecarHttp,
      wsFactory: defaultSidecarWsFactory,
      logger,
      redactor,
      gatewayTokenProvider: () => session.currentCredentialToken(),
      gatewayModelAliasesProvider: () => session.currentModelAliases(),
      onGatewayCredentialRefused: (authorization) => session.handleCredentialRefused(authorization),
      onCookieRefused: () => session.handleSidecarRefusal(),
      preExecuteGuard,
    });
    manager = newManager;
    void newManager.endLeftoverEngine();
    getToolConfiguration().applyToRuntimeConfig();
    newManager.onStateChange((state) => {
      if (state === 'starting') toolsRecheck.handleEngineStart();
      if (state === 'ready') session.handleSidecarReady();
      if ((state === 'stopped' || state === 'crashed') && !session.isReissueRestartInProgress)
        revocation = session.revokeForSidecarStop();
    });
    deferredStart = createDeferredSidecarStartController({
      getManager: () => manager,
      logger,
      applyPcEffectiveConfigGate: async () =>
        (await toolsRecheck.refreshToolConfig(logger)) === 'applied-fresh',
    });
    session.notifyCredentialAvailable();
    void runDshStartupPrecheck({
      manager: newManager,
      session,
      baseUrl: resolveGatewayBaseUrl(),
      budgetMs: resolveDshStartupPrecheckTimeoutMs(env),
      log: (message) => logger.info(message),
      waitingForCredentialStart: deferredStart.isWaitingForCredentialStart,
    });
    return newManager;
  };

  return {
    initDshSidecar,
    initDshGatewaySession,
    getDshSidecarManager: (): SidecarManager | null => manager,
    getDshGatewaySession: (): GatewaySessionManager | null => gatewaySession,

    /** Stops the engine for good and revokes its credential. Never rejects. */
    async shutdownDshSidecar(timeoutMs?: number): Promise<void> {
      toolsRecheck.stop();
      gatewaySession?.dispose();
      await manager?.close(timeoutMs);
      await gatewaySession?.revokeForSidecarStop();
      // The revocation that began when the engine stopped must finish before the process ends.
      await revocation;
      // Wait until the cloud has answered the requests to start or cancel work, because the user pays for this work.
      // This comes last: if the user has just stopped an answer, its work may be cancelled only after the engine has
      // ended.
      await getSharedCloudAgentToolService()?.waitForCloudResponses();
    },

    /**
     * Kills the engine and deletes the files in its sandbox without waiting. Use this if the process ends as soon as
     * the function returns.
     */
    endDshSidecarAtOnce: (): void => manager?.closeAtOnce(),

    /**
     * Ends the agent's session when its user has signed out: revokes the credential, stops the engine and deletes the
     * files in its sandbox. If somebody has signed in, pass his token: his own session is then left alone.
     */
    async endDshSession(voktToken?: string): Promise<void> {
      if (voktToken === undefined) await gatewaySession?.revokeForLogout();
      else await gatewaySession?.endSessionOfOtherUser(voktToken);
    },

    createDeviceAgentBridge: createDeviceBridge,

    resolveGatewayBaseUrl,
    resolveDshBackendBaseUrl: resolveGatewayBaseUrl,
    resolveDatacenterBaseUrl: (): string =>
      withoutTrailing(readSetting('MORVELIN_PROXY_DATACENTER'), '/') || `${origins.web}/datacenter`,

    getDshPcEffectiveConfigSnapshot: (): DshPcEffectiveConfig | null => toolConfiguration?.snapshot() ?? null,
    /**
     * Stops using the previous user's tool configuration. If the new user's configuration is already in use, it stays.
     */
    invalidateDshPcEffectiveConfigForIdentityChange: (newUserId?: string): void =>
      getToolConfiguration().invalidateForIdentityChange(newUserId),
  };
}

/**
 * Lets only the current user open the folder, because the engine stores whole conversations in it. Errors are only
 * logged, so that the host starts anyway.
 */
function makeEngineHomePrivate(dshHome: string, logger: BoundedLogger): void {
  try {
    makePrivateFolder(dshHome);
  } catch (error) {
    logger.warn(`engine home stays open to other accounts: ${errorText(error)}`);
  }
}

/** Returns the folders to insert at the beginning of the engine's PATH, or null if there are none. */
function resolvePathPrefix(paths: PackagedResourcePaths, platform: NodeJS.Platform): string | null {
  const directories = packagedPathPrefix(paths);
  if (directories !== null) return directories.join(path.delimiter);
  return platform === 'darwin' ? DARWIN_PATH_PREFIX_DEFAULT : null;
}

const spawnEngine: SpawnFn = (command, args, options) =>
  spawn(command, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true }) as EngineChild;
