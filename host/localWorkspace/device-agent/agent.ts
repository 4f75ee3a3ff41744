// Registers this PC as a device in the user's cloud account, tells the cloud which workspaces are shared, and runs the
// tasks that the user sends from the web.
import { hostname as systemHostname } from 'node:os';
import { cutText, isRecord, textOrEmpty, toText } from '#shared/simpleValues.ts';
import type { ClaimedTask, DeviceStatus } from '#shared/workspaceCopies.ts';
import type { PublicWorkspace } from '#shared/workspaceRecords.ts';
import type { WorkspaceAnswer, WorkspaceInput, WorkspacePushPayload } from '#shared/workspaceRequests.ts';
import { createAwakeClock } from '../../common/awakeClock.ts';
import type { BackendHttp } from '../../common/backendClient.ts';
import { DEFAULT_BASE_URL } from '../../common/backendOrigins.ts';
import { type Clock, realClock, type TimerHandle } from '../../common/clock.ts';
import { errorText } from '../../common/errorText.ts';
import { readPositiveSetting } from '../cloudSync/cloudCall.ts';
import type { SyncIdentity } from '../cloudSync/syncLoop.ts';
import { type CloudAccess, createCloudAccessFactory, DeviceRequestError } from './cloudAccess.ts';
import { createDeviceId, readDeviceId, writeDeviceId } from './deviceId.ts';
import {
  type FileRelease,
  isRootAvailable,
  listSharedWorkspaces,
  readTasks,
  type WorkspaceStore,
} from './task.ts';
import { executeTask, type TaskExecutionContext } from './taskExecution.ts';
import { createReceiptWaiter } from './taskReceipts.ts';
import { createTaskReports, type ReportHooks } from './taskReports.ts';

const HEARTBEAT_INTERVAL_MS = 30_000;
const TASK_POLL_INTERVAL_MS = 4_000;
const REQUEST_TIMEOUT_MS = 60_000;
const TASK_EXECUTE_RESULT_TIMEOUT_MS = 300_000;
const TASK_EXECUTE_FAILURE_CORRECTION_WINDOW_MS = 30_000;
const MAX_DEVICE_NAME_LENGTH = 100;
const NO_RELEASE: FileRelease = { isReadable: () => false, mask: (text) => text };
/** If a start takes longer than this many heartbeat intervals, the agent may start again. */
const START_TIMEOUT_HEARTBEATS = 3;

export interface LocalDeviceAgentOptions extends ReportHooks {
  /** Without a store, the agent doesn't start. */
  readonly store?: WorkspaceStore;
  /** Says whether the agent may send the text of files to the cloud. Without this option, it may not. */
  readonly fileRelease?: FileRelease;
  /**
   * Checks whether a folder exists. Unlike the store's own check, this function doesn't block the host while a file
   * server is down.
   */
  readonly isFolderThere?: (folder: string) => Promise<boolean>;
  /** The folder where the device's id is saved. Without this option, the id is lost when the application ends. */
  readonly stateDir?: string;
  readonly log?: (message: string) => void;
  readonly fetchImpl?: BackendHttp;
  readonly baseUrl?: string;
  readonly hostname?: string;
  readonly heartbeatIntervalMs?: number;
  readonly taskPollIntervalMs?: number;
  readonly requestTimeoutMs?: number;
  readonly taskExecuteResultTimeoutMs?: number;
  readonly taskExecuteFailureCorrectionWindowMs?: number;
  readonly clock?: Clock;
  /** Called when the cloud has answered a request. Not called for downloads, or if the status is 401. */
  readonly onCloudAnswer?: () => void;
  readonly onArtifactsWritten?: (notice: WorkspacePushPayload<'onArtifactsWritten'>) => unknown;
  /** Asks the page to run the task. If this function throws, the agent runs the task without the page. */
  readonly onTaskClaimedExecute?: (task: ClaimedTask) => unknown;
}

interface DeviceSession {
  readonly id: string;
  /** The ids of the workspaces that were last registered in the cloud, joined to one string. */
  workspaceSignature: string;
}

export class LocalDeviceAgent {
  /**
   * The last request to end this PC's device session in the cloud. When the application quits, it waits for this
   * request.
   */
  pendingRevoke: Promise<unknown> | null = null;
  identity: SyncIdentity | null = null;
  identityNumber = 0;
  readonly #options: LocalDeviceAgentOptions;
  readonly #clock: Clock;
  readonly #log: (message: string) => void;
  readonly #cloudAccessFor: (ownerScope: string) => CloudAccess;
  readonly #heartbeatMs: number;
  readonly #timers = new Set<{ handle: TimerHandle }>();
  readonly #receipts;
  readonly #reports;
  #deviceId: string | null = null;
  #session: DeviceSession | null = null;
  #lastError: string | null = null;
  #startingSince: number | null = null;
  #isRegisteringOnDemand = false;

  constructor(options: LocalDeviceAgentOptions) {
    this.#options = options;
    this.#clock = options.clock ?? realClock;
    this.#log = options.log ?? (() => {});
    this.#heartbeatMs = readPositiveSetting(options.heartbeatIntervalMs, HEARTBEAT_INTERVAL_MS);
    // The page can't work while the computer sleeps, so a sleep doesn't count towards the timeouts.
    this.#receipts = createReceiptWaiter(createAwakeClock(this.#clock));
    this.#reports = createTaskReports(options, this.#log);
    this.#cloudAccessFor = createCloudAccessFactory(this, {
      baseUrl: options.baseUrl || DEFAULT_BASE_URL,
      timeoutMs: readPositiveSetting(options.requestTimeoutMs, REQUEST_TIMEOUT_MS),
      clock: this.#clock,
      http: options.fetchImpl,
      onAnswer: options.onCloudAnswer,
    });
  }

  getStatus(): DeviceStatus {
    return {
      enabled: this.identity !== null && this.#options.store !== undefined,
      device_id: this.#deviceId,
      session_id: this.#session?.id ?? null,
      registered: this.#session !== null,
      last_error: this.#lastError,
      pending_reports: this.#reports.pendingCount(),
    };
  }

  ensureDeviceId(): string {
    if (this.#deviceId !== null) return this.#deviceId;
    const { stateDir } = this.#options;
    const deviceId = (stateDir && readDeviceId(stateDir)) || createDeviceId();
    this.#saveDeviceId(deviceId);
    return deviceId;
  }

  setIdentity({ token, ownerScope }: SyncIdentity): void {
    if (!token || !ownerScope) {
      this.clearIdentity();
      return;
    }
    const previousIdentity = this.identity;
    this.identity = { token, ownerScope };
    if (previousIdentity?.token !== token) {
      this.identityNumber += 1;
      this.#session = null;
    }
    if (previousIdentity?.ownerScope !== ownerScope) {
      // Running tasks and a running start belong to the previous user. The new user doesn't wait for them.
      this.#receipts.releaseAll();
      this.#startingSince = null;
    }
    this.#restartLoops();
  }

  clearIdentity(): void {
    if (this.identity && this.#session && this.#deviceId) {
      const deviceId = this.#deviceId;
      const sessionIds = { device_id: deviceId, session_id: this.#session.id };
      this.pendingRevoke = this.#cloudAccessFor(this.identity.ownerScope)
        .post('/devices/revoke', sessionIds)
        .then(() => this.#log(`device session revoked on identity clear: ${deviceId}`))
        .catch(() => {});
    }
    this.identity = null;
    this.identityNumber += 1;
    this.#session = null;
    this.#receipts.releaseAll();
    this.#stopTimers();
  }

  stop(): void {
    this.clearIdentity();
    this.#startingSince = null;
  }

  /** Handles the page's report on how a task ended. Returns false if no task waits for this report. */
  resolveTaskExecuteResult(receipt: unknown): boolean {
    return this.#receipts.resolve(receipt);
  }

  /** Registers the shared workspaces in the cloud now, without waiting for the next heartbeat. */
  triggerWorkspaceRegistration(): void {
    if (this.#isRegisteringOnDemand || !this.identity) return;
    this.#isRegisteringOnDemand = true;
    this.#registerWorkspaces(this.#cloudAccessFor(this.identity.ownerScope))
      .catch((error) => this.#log(`workspace registration trigger failed: ${errorText(error)}`))
      .finally(() => {
        this.#isRegisteringOnDemand = false;
      });
  }

  /** Ends the connection between this PC and a workspace in the cloud. The workspace itself remains in the cloud. */
  async unlinkCloudWorkspace(
    request: WorkspaceInput<'unlinkWorkspaceDevice'>,
  ): Promise<WorkspaceAnswer<'unlinkWorkspaceDevice'>> {
    if (!this.identity) throw new DeviceRequestError('device identity missing', 401);
    const deviceId = this.ensureDeviceId();
    const id = textOrEmpty(request.conversationWorkspaceId).trim();
    if (id === '') throw new Error('conversation workspace id required');
    const path = `/bank/agents/conversation-workspaces/${encodeURIComponent(id)}/unlink-device`;
    try {
      const cloudAccess = this.#cloudAccessFor(this.identity.ownerScope);
      await cloudAccess.post(path, { device_id: deviceId }, { headers: { 'User-Type': 'pc' } });
      return { ok: true };
    } catch (error) {
      const status = error instanceof DeviceRequestError ? error.statusCode : 0;
      if (status === 404) return { ok: true, alreadyGone: true };
      if (status === 409) return { ok: false, reason: 'conflict' };
      throw error;
    }
  }

  #restartLoops(): void {
    if (!this.identity || !this.#options.store) return;
    const now = this.#clock.now();
    const since = this.#startingSince;
    if (since !== null && now - since <= START_TIMEOUT_HEARTBEATS * this.#heartbeatMs) return;
    this.#startingSince = now;
    this.#startLoops()
      .catch((error) => {
        this.#lastError = 'DEVICE_AGENT_START_FAILED';
        this.#log(`device agent start failed: ${errorText(error)}`);
      })
      .finally(() => {
        if (this.#startingSince === now) this.#startingSince = null;
      });
  }

  async #startLoops(): Promise<void> {
    this.#stopTimers();
    const taskPollMs = readPositiveSetting(this.#options.taskPollIntervalMs, TASK_POLL_INTERVAL_MS);
    this.#scheduleRepeatedly(this.#heartbeatMs, (cloudAccess) => this.#registerAndHeartbeat(cloudAccess));
    this.#scheduleRepeatedly(taskPollMs, (cloudAccess) => this.#claimAndExecute(cloudAccess));
    await this.#runCycle((cloudAccess) => this.#registerAndHeartbeat(cloudAccess));
    await this.#runCycle((cloudAccess) => this.#claimAndExecute(cloudAccess));
  }

  /** Runs the operation at every interval, even if the last run hasn't ended: a task may take minutes. */
  #scheduleRepeatedly(intervalMs: number, operation: (cloudAccess: CloudAccess) => Promise<void>): void {
    const timer = { handle: undefined as TimerHandle };
    const scheduleNext = () => {
      timer.handle = this.#clock.setTimeout(() => {
        scheduleNext();
        void this.#runCycle(operation);
      }, intervalMs);
    };
    scheduleNext();
    this.#timers.add(timer);
  }

  #stopTimers(): void {
    for (const { handle } of this.#timers) this.#clock.clearTimeout(handle);
    this.#timers.clear();
  }

  async #runCycle(operation: (cloudAccess: CloudAccess) => Promise<void>): Promise<void> {
    if (!this.identity || !this.#options.store) return;
    const cloudAccess = this.#cloudAccessFor(this.identity.ownerScope);
    try {
      await operation(cloudAccess);
    } catch (error) {
      // Ignore errors of a user who is no longer signed in.
      if (!cloudAccess.isCurrent()) return;
      if (!(error instanceof DeviceRequestError && [401, 403].includes(error.statusCode))) {
        this.#lastError = 'DEVICE_AGENT_CYCLE_FAILED';
        this.#log(`device agent cycle failed: ${errorText(error)}`);
      } else if (error.identityNumber === this.identityNumber) {
        this.#session = null;
        this.#lastError = 'DEVICE_SESSION_EXPIRED';
        this.#log('device session expired, will re-register');
      }
    }
  }

  async #registerAndHeartbeat(cloudAccess: CloudAccess): Promise<void> {
    if (!this.#session) {
      await this.#registerDevice(cloudAccess);
      await this.#registerWorkspaces(cloudAccess);
    }
    await this.#heartbeat(cloudAccess);
  }

  async #registerDevice(cloudAccess: CloudAccess): Promise<void> {
    const { identityNumber } = this;
    const name = this.#options.hostname || systemHostname() || 'PC';
    const data = await cloudAccess.post('/devices/register', {
      client_type: 'desktop',
      device_id: this.ensureDeviceId(),
      device_name: cutText(name, MAX_DEVICE_NAME_LENGTH),
    });
    if (!isRecord(data)) throw new Error('device registration without data');
    // If the user's token has changed during the request, this session is useless: it belongs to the old token.
    if (this.identityNumber !== identityNumber) return;
    this.#saveDeviceId(toText(data.device_id) || this.ensureDeviceId());
    this.#session = { id: toText(data.session_id), workspaceSignature: '' };
    this.#lastError = null;
    this.#log(`device registered: ${this.#deviceId}`);
  }

  #saveDeviceId(deviceId: string): void {
    this.#deviceId = deviceId;
    if (this.#options.stateDir) writeDeviceId(this.#options.stateDir, deviceId);
  }

  async #heartbeat(cloudAccess: CloudAccess): Promise<void> {
    const session = this.#session;
    if (!session) return;
    const workspaces = listSharedWorkspaces(this.#store, cloudAccess.ownerScope);
    if (signatureOf(workspaces) !== session.workspaceSignature) await this.#registerWorkspaces(cloudAccess);
    await cloudAccess.post('/devices/heartbeat', {
      device_id: this.ensureDeviceId(),
      session_id: session.id,
      local_workspace_ids: workspaces.map(({ id }) => id),
    });
  }

  async #registerWorkspaces(cloudAccess: CloudAccess): Promise<void> {
    if (!this.#session) return;
    const workspaces = listSharedWorkspaces(this.#store, cloudAccess.ownerScope);
    this.#session.workspaceSignature = signatureOf(workspaces);
    for (const { id } of workspaces) {
      const isThere = await this.#isFolderThere(cloudAccess, id).catch(() => false);
      // While the previous workspace was being registered, the user may have ended the sharing of this one.
      const workspace = listSharedWorkspaces(this.#store, cloudAccess.ownerScope).find(
        (shared) => shared.id === id,
      );
      if (workspace) await this.#registerWorkspace(cloudAccess, workspace, isThere);
    }
  }

  async #isFolderThere({ ownerScope }: CloudAccess, workspaceId: string): Promise<boolean> {
    const { isFolderThere } = this.#options;
    if (!isFolderThere) return true;
    return isFolderThere(this.#store.resolveWorkspaceRecordedRoot({ ownerScope, workspaceId }));
  }

  async #registerWorkspace(
    cloudAccess: CloudAccess,
    workspace: PublicWorkspace,
    isThere: boolean,
  ): Promise<void> {
    const { ownerScope } = cloudAccess;
    const scope = { ownerScope, workspaceId: workspace.id };
    const isAvailable = isThere && isRootAvailable(this.#store, ownerScope, workspace.id);
    let data: unknown;
    try {
      data = await cloudAccess.post('/bank/agents/conversation-workspaces/local/register', {
        device_id: this.ensureDeviceId(),
        local_workspace_id: workspace.id,
        display_name: workspace.name,
        status: isAvailable ? 'available' : 'missing_root',
      });
    } catch (error) {
      if (!(error instanceof DeviceRequestError && error.statusCode === 410)) throw error;
      this.#tryWorkspaceChange('server-deleted workspace unlink failed', () => {
        this.#store.unlinkWorkspaceCloudBinding(scope);
        this.#log(`unlinked server-deleted workspace (row kept): ${workspace.id}`);
      });
      return;
    }
    const conversationWorkspaceId = isRecord(data) ? toText(data.conversation_workspace_id) : '';
    if (conversationWorkspaceId === '' || conversationWorkspaceId === workspace.conversation_workspace_id)
      return;
    this.#tryWorkspaceChange('workspace binding sync failed', () =>
      this.#store.setConversationWorkspaceId({ ...scope, conversationWorkspaceId }),
    );
  }

  #tryWorkspaceChange(failureMessage: string, change: () => unknown): void {
    try {
      change();
    } catch (error) {
      this.#log(`${failureMessage}: ${errorText(error)}`);
    }
  }

  async #claimAndExecute(cloudAccess: CloudAccess): Promise<void> {
    if (!this.#session) return;
    await this.#reports.flush(cloudAccess);
    // The session may have ended while the reports were being sent.
    const session = this.#session as DeviceSession | null;
    if (!session) return;
    const data = await cloudAccess.post('/local-workspace-tasks/claim', {
      device_id: this.ensureDeviceId(),
      session_id: session.id,
      limit: 1,
    });
    for (const task of readTasks(data)) await executeTask(this.#createExecutionContext(), cloudAccess, task);
  }

  #createExecutionContext(): TaskExecutionContext {
    const { taskExecuteResultTimeoutMs, taskExecuteFailureCorrectionWindowMs } = this.#options;
    return {
      store: this.#store,
      fileRelease: this.#options.fileRelease ?? NO_RELEASE,
      clock: this.#clock,
      log: this.#log,
      deviceId: () => this.ensureDeviceId(),
      reports: this.#reports,
      receipts: this.#receipts,
      hooks: this.#options,
      receiptTimeoutMs: positiveOr(taskExecuteResultTimeoutMs, TASK_EXECUTE_RESULT_TIMEOUT_MS),
      correctionWindowMs: positiveOr(
        taskExecuteFailureCorrectionWindowMs,
        TASK_EXECUTE_FAILURE_CORRECTION_WINDOW_MS,
      ),
    };
  }

  get #store(): WorkspaceStore {
    return this.#options.store as WorkspaceStore;
  }
}

function positiveOr(value: number | undefined, defaultValue: number): number {
  return value !== undefined && value > 0 ? value : defaultValue;
}

/** Returns the workspaces' ids as one string. The order of the workspaces doesn't change the string. */
function signatureOf(workspaces: readonly PublicWorkspace[]): string {
  return workspaces
    .map(({ id }) => id)
    .sort()
    .join(',');
}
