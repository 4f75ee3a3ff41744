// Deletes what the host and the engine have stored for a deleted conversation.
import { askAgent, askWorkspace } from '../host.ts';

/** Deletes the agent's data for a session. Throws if some data couldn't be deleted. The user can then try again. */
export async function purgeSession(sessionId: string): Promise<void> {
  const { irreversible } = await askAgent('purgeSession', { sessionId });
  if (!irreversible) throw new Error('这次没有删干净，请稍后再删一次');
}

/**
 * Deletes the files that were dropped into the conversation, turns that wait to be copied to the cloud, and messages
 * from the web. The copy on the web stays, but nothing more is sent there.
 */
export async function purgeHostData({ id }: { readonly id: string }): Promise<void> {
  await askWorkspace('mirrorOutboxCancelPending', { dshcConversationId: id });
  const mark = { dshcConversationId: id, localDeletedAtMs: Date.now() };
  await askWorkspace('mirrorOutboxDeletionMarksWrite', { marks: [mark] });
  await askWorkspace('mirrorInboxUntrackBatch', { dshcConversationId: id });
  await askWorkspace('cleanupSessionAttachments', { sessionId: id });
}
