// Answers the page's requests about cloud conversations that this PC follows, and about their cached messages. Most
// answers are empty while the store is missing or nobody is signed in.
import type { PageRequest } from '#shared/workspaceRequests.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import {
  attempt,
  type Channels,
  createOwnerQuery,
  readTextFields,
  toTextList,
  toTrimmedText,
} from './channel.ts';

/** The ids of the local conversation and the workspaces to which a cloud conversation belongs. */
const BINDING_FIELDS = ['dshcConversationId', 'serverWorkspaceId', 'localWorkspaceId'] as const;

/**
 * Whether there is an inbox is decided once, when the channels are created. The puller is taken
 * even if the store isn't ready, so the pull and status requests can still use it.
 */
export function createMirrorInboxChannels(service: LocalWorkspaceService) {
  const { inboxPuller: puller } = service.sync;
  const inbox = service.isStoreReady ? service.sync.inboxStore : null;
  const queryInbox = createOwnerQuery(inbox, service.currentOwnerScope);

  // True means that the inbox took the call without an error, not that something changed. A
  // conversation counts as shared unless the page sends exactly `false`; a missing value means
  // shared.
  function trackConversation(request: PageRequest<'mirrorInboxTrack'>): boolean {
    return queryInbox((inbox, ownerScope) => {
      inbox.trackConversation({
        ownerScope,
        ...readTextFields(request, 'serverConversationId', ...BINDING_FIELDS),
        shared: request.shared !== false,
      });
      return true;
    }, false);
  }

  // The ids are read before `queryInbox` runs, so an error in them is handled only by the
  // `attempt` in the channel.
  function untrackBatch(request: PageRequest<'mirrorInboxUntrackBatch'>): number {
    const serverConversationIds = toTextList(request.serverConversationIds);
    return queryInbox(
      (inbox, ownerScope) =>
        inbox.untrackConversations({
          ownerScope,
          serverConversationIds,
          ...readTextFields(request, ...BINDING_FIELDS),
        }),
      0,
    );
  }

  return {
    mirrorInboxTrack: (request) => ({ accepted: attempt(() => trackConversation(request), false) }),
    mirrorInboxUntrack: (request) => ({
      accepted: queryInbox(
        (inbox, ownerScope) =>
          inbox.untrackConversation({ ownerScope, ...readTextFields(request, 'serverConversationId') }),
        false,
      ),
    }),
    mirrorInboxUntrackBatch: (request) => ({ untracked: attempt(() => untrackBatch(request), 0) }),
    // `accepted` says only that there is a puller to wake, not that anything was fetched. A blank
    // id wakes the puller as a whole instead of for one conversation.
    mirrorInboxPull(request) {
      const serverConversationId = toTrimmedText(request.serverConversationId);
      if (serverConversationId) puller?.wakeConversation(serverConversationId);
      else puller?.wake();
      return { accepted: puller !== null };
    },
    mirrorInboxEvents: (request) =>
      queryInbox(
        (inbox, ownerScope) => ({
          available: true,
          events: inbox.listEvents({ ownerScope, ...readTextFields(request, 'serverConversationId') }),
        }),
        { available: false, events: [] },
      ),
    // With an id, one conversation is reset and the puller isn't woken. Without one, all
    // conversations of this owner are cleared.
    mirrorInboxClear: (request) =>
      queryInbox(
        (inbox, ownerScope) => {
          const serverConversationId = toTrimmedText(request.serverConversationId);
          if (serverConversationId) {
            return { accepted: true, removed: inbox.resetConversation({ ownerScope, serverConversationId }) };
          }
          const removed = inbox.clearAllConversations({ ownerScope });
          // Comes after the clearing, so the puller isn't woken if that throws.
          puller?.wake();
          return { accepted: true, removed };
        },
        { accepted: false, removed: 0 },
      ),
    // Needs no signed-in user, because it asks the inbox variable directly and not `queryInbox`.
    // Even without an inbox, the state of an existing puller is reported.
    mirrorInboxStatus: () =>
      inbox
        ? { available: true, ...(puller?.getStatus() ?? { state: 'stopped' }) }
        : { available: false, state: puller?.state ?? 'stopped' },
  } satisfies Channels;
}
