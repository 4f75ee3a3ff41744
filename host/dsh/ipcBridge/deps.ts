// What the agent bridge gets from outside. The application passes `ShellBridgeDeps`. The other options have defaults
// that tests can replace.
import type { DshBridgeChannel, DshBridgeResult } from '#shared/protocol/bridgeTables.ts';
import type { Caller, PageLike } from '../../common/callerCheck.ts';
import type { Clock, TimerHandle } from '../../common/clock.ts';
import type { ApprovalGrantStore, ApprovalWorkspaceContext } from '../../localWorkspace/access.ts';
import type {
  ArtifactCandidateRegistry,
  ArtifactLedger,
  downloadCloudArtifactToSandbox,
} from '../artifactCommit/index.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { DocumentWorkerLaunch } from '../documentWorker/launch.ts';
import type { GatewaySessionManager } from '../gatewaySession/index.ts';
import type { DeskClock } from '../permissionBroker/decisionDesk.ts';
import type { AccessModeScope } from '../permissionBroker/index.ts';
import type { Redactor } from '../redaction.ts';
import type { ResourceContextStore } from '../resourceContext/index.ts';
import type { SidecarClient } from '../sidecarClient.ts';
import type { SidecarManager } from '../sidecarManager.ts';
import type { DshTurnContextRegistry } from '../turnContext/turnContext.ts';

/** What the agent needs from the user: permission for a tool call, or an answer to a question. */
export type PendingUserActionKind = 'approval' | 'question';

/**
 * The calls that the bridge can make to the running engine. `sessionSelectModel` is missing if the engine can't switch
 * models.
 */
export type EngineClient = Pick<
  SidecarClient,
  | 'sessionCreate'
  | 'sessionCancel'
  | 'sessionPrompt'
  | 'followSession'
  | 'openEventsStream'
  | 'commandsExecute'
  | 'postEventResult'
  | 'postUserQuestionAnswer'
> &
  Partial<Pick<SidecarClient, 'sessionSelectModel'>>;

export interface EngineManager
  extends Pick<
    SidecarManager,
    | 'health'
    | 'retry'
    | 'onStateChange'
    | 'setOnSessionCreatedHook'
    | 'currentStartSequence'
    | 'dshHome'
    | 'isShutDown'
  > {
  /** Returns null unless the engine is ready. */
  getClient(): EngineClient | null;
}

export type BridgeGatewaySession = Pick<GatewaySessionManager, 'canStartNewTurn' | 'bootstrap'> &
  Partial<Pick<GatewaySessionManager, 'health' | 'trackInFlight' | 'noteObservedActiveTurns'>>;

/** The main window's page. */
export interface BridgePage extends PageLike {
  send(channel: string, payload: unknown): void;
}

export interface ShellBridgeDeps {
  /** Registers the function that answers the page's requests on a channel. */
  handle(
    channel: DshBridgeChannel,
    listener: (caller: Caller, input: unknown) => Promise<DshBridgeResult>,
  ): void;
  getMainWindowWebContents(): BridgePage | null;
  /** Returns an empty string until the main window is created. */
  getTrustedRendererOrigin(): string;
  getManager(): EngineManager | null;
  getGatewaySession(): BridgeGatewaySession | null;
  /**
   * Returns a number that changes with each sign-in, or null after a sign-out. The first sign-in after the
   * application's start doesn't change the number, so that requests sent before it go on.
   */
  currentSignIn(): number | null;
  /** How long a request waits for the engine to be ready, and how often it checks this. */
  readonly promptReadinessWaitMs: number;
  readonly promptReadinessPollMs: number;
  readonly createSessionReadinessWaitMs: number;
  readonly createSessionReadinessPollMs: number;
  onPendingUserAction(kind: PendingUserActionKind): void;
  readonly cloudAgentConfig: {
    readonly baseUrl: string;
    readonly datacenterBaseUrl: string;
    voktTokenProvider(): string | null;
  };
  legalRetrievalToolFaceEnabled(): boolean;
  dshFsToolsAssembled(): boolean;
  documentWorkerRootDir(): string;
  /** The folder with the source code, where a development run finds the document worker. */
  readonly checkoutRoot: string;
  /** Returns null if the application doesn't contain its own worker, as in a development run. */
  documentWorkerLaunch(): DocumentWorkerLaunch | null;
  getPdfOcrCacheFilePath(): string | null;
  getAccessModeFilePath(): string | null;
  getCloudDelegateConversationsFilePath(): string | null;
  getOpenCloudTasksFilePath(): string | null;
  getRefusedFilesFilePath(): string | null;
  getAccessModeScope(): AccessModeScope;
}

export interface DurableLogFs {
  existsSync(file: string): boolean;
  readdirSync(
    folder: string,
    options: { readonly withFileTypes: true },
  ): readonly { readonly name: string; isDirectory(): boolean }[];
  rmSync(file: string, options: { readonly recursive: true; readonly force: true }): void;
}

type RequiredShellDep = 'handle' | 'getMainWindowWebContents' | 'getTrustedRendererOrigin' | 'getManager';

export interface DshIpcBridgeDeps
  extends Pick<ShellBridgeDeps, RequiredShellDep>,
    Partial<Omit<ShellBridgeDeps, RequiredShellDep>> {
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn' | 'error'>;
  readonly redactor?: Redactor;
  readonly clock?: Clock;
  /** Measures how long an approval has been waiting. The default is `clock`. */
  readonly approvalClock?: DeskClock;
  readonly env?: NodeJS.ProcessEnv;
  readonly measureBytes?: (text: string) => number;
  readonly resourceContextStore?: ResourceContextStore;
  readonly turnContextRegistry?: DshTurnContextRegistry;
  readonly getApprovalGrantStore?: () => Promise<ApprovalGrantStore | null>;
  readonly getApprovalWorkspaceContext?: () => Promise<ApprovalWorkspaceContext | null>;
  readonly getSandboxRoot?: () => string;
  readonly getArtifactLedger?: () => Promise<ArtifactLedger | null>;
  readonly getArtifactContext?: () => Promise<ApprovalWorkspaceContext | null>;
  readonly artifactRegistry?: ArtifactCandidateRegistry;
  /** Returns false if the file can't be written. */
  readonly writeSandboxFile?: (sandboxRoot: string, relativePath: string, bytes: Uint8Array) => boolean;
  /** How long a request for a cloud task's file waits if the task is still running. */
  readonly cloudArtifactActiveFactWaitMs?: number;
  readonly cloudArtifactBinaryDownload?: typeof downloadCloudArtifactToSandbox;
  readonly purgeDurableLogFs?: DurableLogFs;
  /** How long a running turn may go on without any event before it fails. 0 means no limit. */
  readonly turnHangWatchdogMs?: number;
  readonly hangWatchdogSetTimer?: (delayMs: number, handler: () => void) => TimerHandle;
  readonly hangWatchdogClearTimer?: (handle: TimerHandle) => void;
}
