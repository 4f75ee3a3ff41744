// Conversations were once kept under the id of their workspace in the cloud. What is found there moves to their own place.
import { askCache } from '../host.ts';
import type { Workspace } from '../workspace/workspaces.ts';
import { keptKey, keptPlaceOf } from './keptPlace.ts';

/** The list itself comes last: as long as it isn't there, the move begins anew. */
export async function moveFormerList({ id, conversation_workspace_id }: Workspace): Promise<void> {
  if (!conversation_workspace_id) return;
  const former = { conversationWorkspaceId: conversation_workspace_id };
  const place = keptPlaceOf(id);
  const list = { ...place, cacheKey: keptKey('history', 'conversations') };
  if ((await askCache('read', list)) === null) {
    const move = async (cacheKind: 'messages' | 'files', cacheKey: string) => {
      const payload = await askCache('read', { ...former, cacheKind, cacheKey });
      if (payload !== null)
        await askCache('write', { ...place, cacheKey: keptKey(cacheKind, cacheKey), payload });
      return payload;
    };
    const listed = { ...former, cacheKind: 'history', cacheKey: 'conversations' } as const;
    const entries = (await askCache('read', listed)) as readonly { readonly id: string }[] | null;
    for (const { id: conversation } of entries ?? []) {
      await move('messages', conversation);
      await move('files', `draft:${conversation}`);
    }
    for (const key of ['draft:new', 'document']) await move('files', key);
    await askCache('write', { ...list, payload: entries ?? [] });
  }
  for (const cacheKind of ['messages', 'files', 'history'] as const)
    await askCache('delete', { ...former, cacheKind });
}
