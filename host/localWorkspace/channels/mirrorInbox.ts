// Channels for the cloud conversations that this PC follows, and for their cached messages. They answer that nothing is
// available while a store is missing or nobody is signed in.
import type { PageRequest } from '../../../src/services/dsh/workspaceRequests.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { attempt, type Channels, createAsk, textFields, textList, trimmedText } from './channel.ts';

/** What a cloud conversation belongs to. */
const BINDING = ['dshcConversationId', 'serverWorkspaceId', 'localWorkspaceId'] as const;

export function createMirrorInboxChannels(service: LocalWorkspaceService) {
  const { inboxPuller: puller } = service.sync;
  const inbox = service.isStoreReady ? service.sync.inboxStore : null;
  const ask = createAsk(inbox, service.currentOwnerScope);

  function track(request: PageRequest<'mirrorInboxTrack'>): boolean {
    return ask((inbox, ownerScope) => {
      inbox.trackConversation({
        ownerScope,
        ...textFields(request, 'serverConversationId', ...BINDING),
        shared: request.shared !== false,
      });
      return true;
    }, false);
  }

  function untrackBatch(request: PageRequest<'mirrorInboxUntrackBatch'>): number {
    const serverConversationIds = textList(request.serverConversationIds);
    return ask(
      (inbox, ownerScope) =>
        inbox.untrackConversations({
          ownerScope,
          serverConversationIds,
          ...textFields(request, ...BINDING),
        }),
      0,
    );
  }

  return {
    mirrorInboxTrack: (request) => ({ accepted: attempt(() => track(request), false) }),
    mirrorInboxUntrack: (request) => ({
      accepted: ask(
        (inbox, ownerScope) =>
          inbox.untrackConversation({ ownerScope, ...textFields(request, 'serverConversationId') }),
        false,
      ),
    }),
    mirrorInboxUntrackBatch: (request) => ({ untracked: attempt(() => untrackBatch(request), 0) }),
    mirrorInboxPull(request) {
      const serverConversationId = trimmedText(request.serverConversationId);
      if (serverConversationId) puller?.wakeConversation(serverConversationId);
      else puller?.wake();
      return { accepted: puller !== null };
    },
    mirrorInboxEvents: (request) =>
      ask(
        (inbox, ownerScope) => ({
          available: true,
          events: inbox.listEvents({ ownerScope, ...textFields(request, 'serverConversationId') }),
        }),
        { available: false, events: [] },
      ),
    mirrorInboxClear: (request) =>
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
    mirrorInboxStatus: () =>
      inbox
        ? { available: true, ...(puller?.getStatus() ?? { state: 'stopped' }) }
        : { available: false, state: puller?.state ?? 'stopped' },
  } satisfies Channels;
}
