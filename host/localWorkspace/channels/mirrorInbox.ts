// Channels for the cloud conversations that this PC follows, and for their cached messages. They answer that nothing is
// available while a store is missing or nobody is signed in.
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import {
  attempt,
  type Channels,
  createAsk,
  type PageRequest,
  textFields,
  textList,
  trimmedText,
} from './channel.ts';

/** What a cloud conversation belongs to. */
const BINDING = ['dshcConversationId', 'serverWorkspaceId', 'localWorkspaceId'] as const;

export function createMirrorInboxChannels(service: LocalWorkspaceService): Channels {
  const { inboxPuller: puller } = service.sync;
  const inbox = service.isStoreReady ? service.sync.inboxStore : null;
  const ask = createAsk(inbox, service.currentOwnerScope);

  function track(request: PageRequest): boolean {
    return ask((inbox, ownerScope) => {
      inbox.trackConversation({
        ownerScope,
        ...textFields(request, 'serverConversationId', ...BINDING),
        shared: request.shared !== false,
      });
      return true;
    }, false);
  }

  return {
    'local-workspace:mirror-inbox-track': (request) => ({ accepted: attempt(() => track(request), false) }),
    'local-workspace:mirror-inbox-untrack': (request) => ({
      accepted: ask(
        (inbox, ownerScope) =>
          inbox.untrackConversation({ ownerScope, ...textFields(request, 'serverConversationId') }),
        false,
      ),
    }),
    'local-workspace:mirror-inbox-untrack-batch': (request) => ({
      untracked: attempt(
        () =>
          ask(
            (inbox, ownerScope) =>
              inbox.untrackConversations({
                ownerScope,
                serverConversationIds: textList(request.serverConversationIds),
                ...textFields(request, ...BINDING),
              }),
            0,
          ),
        0,
      ),
    }),
    'local-workspace:mirror-inbox-pull'(request) {
      const serverConversationId = trimmedText(request.serverConversationId);
      if (serverConversationId) puller?.wakeConversation(serverConversationId);
      else puller?.wake();
      return { accepted: puller !== null };
    },
    'local-workspace:mirror-inbox-events': (request) =>
      ask(
        (inbox, ownerScope) => ({
          available: true,
          events: inbox.listEvents({ ownerScope, ...textFields(request, 'serverConversationId') }),
        }),
        { available: false, events: [] },
      ),
    'local-workspace:mirror-inbox-clear': (request) =>
      ask(
        (inbox, ownerScope) => {
          const serverConversationId = trimmedText(request.serverConversationId);
          if (serverConversationId) {
            return { accepted: true, removed: inbox.resetConversation({ ownerScope, serverConversationId }) };
          }
          const removed = inbox.clearAllConversations({ ownerScope });
          puller?.wake();
          return { accepted: true, removed };
        },
        { accepted: false, removed: 0 },
      ),
    'local-workspace:mirror-inbox-status': () =>
      inbox
        ? { available: true, ...(puller?.getStatus() ?? { state: 'stopped' }) }
        : { available: false, state: puller?.state ?? 'stopped' },
  };
}
