// Creates the bridge and connects it with the rest of the host. The service for the agent's files is created later,
// when it is first needed.
import { DSH_BRIDGE_EVENT_CHANNEL } from '#shared/protocol/bridgeTables.ts';
import { realClock } from '../../common/clock.ts';
import { documentFiles } from '../../common/smallDocument.ts';
import { registerSharedTurnNews } from '../../common/turnNews.ts';
import { registerFileTextDeletion } from '../../localWorkspace/access.ts';
import { consoleSink, createBoundedLogger } from '../boundedLog.ts';
import { createCloudDelegateConversationRegistry } from '../cloudDelegateConversationRegistry.ts';
import { createAccessModeFileStore, createDshAccessModeAuthority } from '../permissionBroker/index.ts';
import { createRedactor } from '../redaction.ts';
import {
  getSharedDshResourceContextStore,
  registerSharedWorkspaceAiReadSource,
} from '../resourceContext/index.ts';
import { createSubscriptionRegistry } from '../subscriptionRegistry.ts';
import { loadAndPersistRefusedFiles } from '../tools/guardedFiles.ts';
import { createDshTurnContextRegistry } from '../turnContext/turnContext.ts';
import { createTurnSnapshots } from '../turnContext/turnSnapshots.ts';
import { aiReadOf, type Bridge, type ReplaceableParts } from './bridge.ts';
import type { DshIpcBridgeDeps } from './deps.ts';
import { handleSubscriptionEnd } from './following/subscriptions.ts';
import { waitUntilTurnsKnown } from './following/turnNews.ts';
import { createPromptFiles, deleteRecognizedTexts } from './prompts/promptFiles.ts';
import { createEngineWatch, ensureManagerWatcher } from './runtimeWatcher.ts';
import { createBridgeDocumentWorker } from './services/document.ts';
import { createUserDecisions } from './services/userDecisions.ts';
import { createCloudFileRegistry } from './turns/cloudFiles.ts';
import { createGateInputs } from './turns/gateInputs.ts';
import { createHangWatch } from './turns/hangWatchdog.ts';
import { createShownCitations } from './turns/shownCitations.ts';

/** The bridge doesn't get requests from the page until `connectToPage` is called. */
export function createBridge(deps: DshIpcBridgeDeps): Bridge {
  const { clock = realClock } = deps;
  // Has to exist before the state is built, because the access settings and the turn contexts get
  // this wrapped logger as well.
  const logger = createBridgeLogger(deps);
  const state: Omit<Bridge, keyof ReplaceableParts> = {
    deps,
    clock,
    env: deps.env ?? process.env,
    logger,
    registry: createSubscriptionRegistry({
      eventChannel: DSH_BRIDGE_EVENT_CHANNEL,
      // `bridge` is declared only after this object. The arrow function reads it when a
      // subscription ends, which is later. Passing `bridge` itself as a value here would throw a
      // ReferenceError.
      onDispose: (subscriptionId) => handleSubscriptionEnd(bridge, subscriptionId),
    }),
    subscriptions: new Map(),
    queueListeners: new Map(),
    turnsBySession: new Map(),
    pendingPrompts: new Set(),
    contextStore: deps.resourceContextStore ?? getSharedDshResourceContextStore(),
    accessMode: createAccessMode(deps, logger),
    turnContexts: deps.turnContextRegistry ?? createDshTurnContextRegistry({ logger }),
    promptWorkspaces: createTurnSnapshots(),
    artifacts: { service: null },
    purgedSessions: new Set(),
    delegatedConversations: createDelegatedConversationRegistry(deps),
    gateInputs: createGateInputs(clock.now),
    shownCitations: createShownCitations(clock.now),
    cloudFiles: createCloudFileRegistry(),
    engineWatch: createEngineWatch(),
    hangWatch: createHangWatch(deps, clock),
    ocrContext: null,
  };
  // The parts need the bridge itself, so they are added last.
  const bridge = state as Bridge;
  // While these three functions run, the bridge has none of the parts yet, and the cast above
  // hides this from the type checker. They may keep a reference to the bridge, but a part that
  // they read from it now would be undefined.
  const parts: ReplaceableParts = {
    promptFiles: createPromptFiles(bridge),
    decisions: createUserDecisions(bridge),
    documentWorker: createBridgeDocumentWorker(bridge),
  };
  // Writes into the same object that the parts and the callbacks already hold. A copy such as `{
  // ...bridge, ...parts }` would leave them with a bridge that has no parts.
  Object.assign(bridge, parts);
  // Without a session, only the user's present setting counts. With one, `aiReadOf` also checks
  // what applies to the running prompt.
  registerSharedWorkspaceAiReadSource({
    aiReadFor: (sessionId) => (sessionId === null ? bridge.accessMode.aiRead() : aiReadOf(bridge, sessionId)),
  });
  registerFileTextDeletion(() => deleteRecognizedTexts(bridge));
  const refusedFilesPath = getPathOrNull(deps.getRefusedFilesFilePath);
  if (refusedFilesPath) loadAndPersistRefusedFiles(refusedFilesPath);
  registerSharedTurnNews({ waitUntilArrived: (sessionIds) => waitUntilTurnsKnown(bridge, sessionIds) });
  // `requireClient` calls this again each time, so it must be able to run repeatedly for the same
  // bridge.
  ensureManagerWatcher(bridge);
  return bridge;
}

/**
 * Masks the text before it reaches the sink, also if the caller passes its own `logger`. Code that
 * logs through `deps.logger` directly would go round this.
 */
function createBridgeLogger({
  logger: sink,
  redactor = createRedactor(),
}: DshIpcBridgeDeps): Bridge['logger'] {
  const logger = sink ?? createBoundedLogger({ sink: consoleSink, tag: 'dsh-bridge' });
  return {
    info: (message) => logger.info(redactor.redact(message)),
    warn: (message) => logger.warn(redactor.redact(message)),
    error: (message) => logger.error(redactor.redact(message)),
  };
}

/** Stores the user's access settings. Without a file path, they are lost when the application quits. */
function createAccessMode(deps: DshIpcBridgeDeps, logger: Bridge['logger']) {
  const filePath = getPathOrNull(deps.getAccessModeFilePath);
  // Spreading null adds no property, so without a path the authority gets no `store` key at all.
  return createDshAccessModeAuthority({
    ...(filePath && { store: createAccessModeFileStore({ filePath, ...documentFiles }) }),
    scope: deps.getAccessModeScope,
    logger,
  });
}

/**
 * Unlike the access settings, this has no substitute in memory: without a path the result is null,
 * and users of `delegatedConversations` must check for that.
 */
function createDelegatedConversationRegistry({ getCloudDelegateConversationsFilePath }: DshIpcBridgeDeps) {
  const filePath = getPathOrNull(getCloudDelegateConversationsFilePath);
  return filePath ? createCloudDelegateConversationRegistry({ filePath, ...documentFiles }) : null;
}

function getPathOrNull(getPath: (() => string | null) | undefined): string | null {
  try {
    // A missing function, a null path and an empty path all give null. `??` in place of `||` would
    // let the empty path through to the file stores.
    return getPath?.() || null;
  } catch {
    // A path that can't be determined costs only the stored data. Without this, the error would
    // leave `createBridge` and there would be no bridge.
    return null;
  }
}
