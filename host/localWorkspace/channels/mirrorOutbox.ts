// Answers the page's requests about turns of local conversations that wait to be saved in the cloud. Most answers are
// empty while the store is missing or nobody is signed in.
import { isRecord, isWholeNumber, toText } from '#shared/simpleValues.ts';
import type { DeletionMarkInput, PageRequest, Unchecked } from '#shared/workspaceRequests.ts';
import { errorText } from '../../common/errorText.ts';
import type { MirrorOutboxStore } from '../mirror-outbox.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { attempt, type Channels, createOwnerQuery, readTextFields, toTrimmedText } from './channel.ts';

/**
 * Limits the rows that one status answer carries.
 */
const MAX_TERMINAL_ROWS = 50;

/**
 * Channels that go through `queryOutbox` fall back to an empty answer without an owner. Enqueuing
 * and writing deletion marks use `requireOwnerScope` instead, and so handle a missing outbox and
 * errors themselves.
 */
export function createMirrorOutboxChannels(service: LocalWorkspaceService) {
  const { currentOwnerScope, isStoreReady, requireOwnerScope } = service;
  const { outboxSender: sender } = service.sync;
  const outbox = isStoreReady ? service.sync.outboxStore : null;
  const queryOutbox = createOwnerQuery(outbox, currentOwnerScope);

  // Tells three cases apart for the page: `unavailable` without an outbox, `rejected` if something
  // threw, and otherwise the outcome from the store. `accepted` is true for whatever outcome the
  // store returns, even if it wrote nothing new. The kind is set after the spread, so the page
  // can't choose another one.
  function enqueueTurn(entry: PageRequest<'mirrorOutboxEnqueue'>) {
    if (!outbox) return { accepted: false, outcome: 'unavailable', id: null };
    try {
      const { outcome, id = null } = outbox.enqueueTurn({
        ownerScope: requireOwnerScope(),
        entry: { ...entry, kind: 'mirror_turn' },
      });
      // Other outcomes leave the sender alone, as no row was added or changed for it.
      if (outcome === 'inserted' || outcome === 'updated') sender?.nudge();
      return { accepted: true, outcome, id };
    } catch (error) {
      const turnId = toText(entry.turnId);
      console.warn(
        `[mirror-outbox] 入队被拒绝（${errorText(error)}） turn_id=${turnId}（ID 级留痕，正文不落日志）`,
      );
      return { accepted: false, outcome: 'rejected', id: null };
    }
  }

  // The ids are read outside `queryOutbox`, so the channel wraps the whole call in `attempt`.
  function watchConversation(request: PageRequest<'mirrorOutboxWatchConversation'>): boolean {
    const ids = readTextFields(
      request,
      'dshcConversationId',
      'serverConversationId',
      'serverWorkspaceId',
      'localWorkspaceId',
      'taskId',
    );
    return queryOutbox((outbox, ownerScope) => {
      outbox.watchConversation({ ownerScope, ...ids });
      return true;
    }, false);
  }

  // Only the narrowest id counts: turn first, then conversation, then workspace. With turn `t1`
  // and conversation `c1`, just `t1` is cancelled and the rest of `c1` keeps waiting. If all three
  // are blank, nothing is cancelled and the answer is 0; it never means "cancel everything".
  function cancelPending(request: PageRequest<'mirrorOutboxCancelPending'>): number {
    const dshcConversationId = toTrimmedText(request.dshcConversationId);
    const localWorkspaceId = toTrimmedText(request.localWorkspaceId);
    const turnId = toTrimmedText(request.turnId);
    return queryOutbox((outbox, ownerScope) => {
      if (turnId) return outbox.cancelPendingTurn({ ownerScope, turnId });
      if (dshcConversationId)
        return outbox.cancelPendingRowsByConversation({ ownerScope, dshcConversationId });
      return localWorkspaceId ? outbox.cancelPendingRowsByWorkspace({ ownerScope, localWorkspaceId }) : 0;
    }, 0);
  }

  // Counts the marks handed to the store. Entries that aren't records or have a blank conversation
  // id are skipped, so `[{ dshcConversationId: 'c1' }, { dshcConversationId: '' }, 3]` gives 1.
  // The first error ends the loop, and the channel then answers with `applied: 0`.
  function writeDeletionMarks(outbox: MirrorOutboxStore, marks: unknown): number {
    let appliedCount = 0;
    const givenMarks: readonly Unchecked<DeletionMarkInput>[] = Array.isArray(marks)
      ? marks.filter(isRecord)
      : [];
    for (const mark of givenMarks) {
      const dshcConversationId = toTrimmedText(mark.dshcConversationId);
      if (dshcConversationId === '') continue;
      outbox.upsertDeletionMark({
        ownerScope: requireOwnerScope(),
        dshcConversationId,
        cloudDeletedAtMs: numberOrNull(mark.cloudDeletedAtMs),
        cloudMirrorConversationId: toTrimmedText(mark.cloudMirrorConversationId),
        cloudDeletedThroughTurnSeq: isWholeNumber(mark.cloudDeletedThroughTurnSeq)
          ? mark.cloudDeletedThroughTurnSeq
          : null,
        localDeletedAtMs: numberOrNull(mark.localDeletedAtMs),
      });
      appliedCount += 1;
    }
    return appliedCount;
  }

  return {
    mirrorOutboxEnqueue: enqueueTurn,
    // `terminalRows` belongs to the signed-in owner, whereas the state is that of the one sender.
    // The fallback reports this state too, so the page sees it even without a user.
    mirrorOutboxStatus: () =>
      queryOutbox(
        (outbox, ownerScope) => ({
          available: true,
          ...(sender?.getStatus() ?? { state: 'stopped' }),
          terminalRows: outbox.listTerminalRowDigests({ ownerScope, limit: MAX_TERMINAL_ROWS }),
        }),
        { available: false, state: sender?.state ?? 'stopped' },
      ),
    mirrorOutboxWatchConversation: (request) => ({
      accepted: attempt(() => watchConversation(request), false),
    }),
    mirrorOutboxListWatchedConversations: () => ({
      conversations: queryOutbox((outbox, ownerScope) => outbox.listWatchedConversations({ ownerScope }), []),
    }),
    mirrorOutboxTurnDigests: (request) => ({
      turns: queryOutbox(
        (outbox, ownerScope) =>
          outbox.listTurnDigestsByConversation({
            ownerScope,
            ...readTextFields(request, 'dshcConversationId'),
          }),
        [],
      ),
    }),
    mirrorOutboxCancelPending: (request) => ({
      cancelled: attempt(() => cancelPending(request), 0),
    }),
    // The owner is requested for each usable mark, so a list without any is accepted with 0
    // applied and no owner is needed.
    mirrorOutboxDeletionMarksWrite: ({ marks }) => {
      const refused = { accepted: false, applied: 0 };
      if (!outbox) return refused;
      return attempt(() => ({ accepted: true, applied: writeDeletionMarks(outbox, marks) }), refused);
    },
    mirrorOutboxDeletionMarksRead: () =>
      queryOutbox(
        (outbox, ownerScope) => ({ available: true, marks: outbox.listDeletionMarks({ ownerScope }) }),
        {
          available: false,
          marks: [],
        },
      ),
  } satisfies Channels;
}

/**
 * Zero is kept as a real value. A number sent as text, such as `'5'`, becomes null and isn't
 * converted.
 */
function numberOrNull(value: unknown): number | null {
  return typeof value === 'number' ? value : null;
}
