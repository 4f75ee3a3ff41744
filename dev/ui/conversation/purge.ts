// What goes of a deleted conversation besides the page's own records.
import { askAgent, askWorkspace } from '../host.ts';

/** Fails while anything of it is left with the agent; it can be deleted again then. */
export async function purgeSession(sessionId: string): Promise<void> {
  const { irreversible } = await askAgent('purgeSession', { sessionId });
  if (!irreversible) throw new Error('这次没有删干净，请稍后再删一次');
}

/**
 * Files that were dropped into it, turns that wait to be copied to the cloud, and what has come from there. The copy on
 * the web stays, but nothing more is sent to it.
 */
export async function purgeCopies({ id }: { readonly id: string }): Promise<void> {
  await askWorkspace('mirrorOutboxCancelPending', { dshcConversationId: id });
  const mark = { dshcConversationId: id, localDeletedAtMs: Date.now() };
  await askWorkspace('mirrorOutboxDeletionMarksWrite', { marks: [mark] });
  await askWorkspace('mirrorInboxUntrackBatch', { dshcConversationId: id });
  await askWorkspace('cleanupSessionAttachments', { sessionId: id });
}
