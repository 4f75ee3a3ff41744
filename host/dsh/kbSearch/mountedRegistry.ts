// The knowledge bases that the user chose for a session. The agent may search these and no others.
import { MAX_MOUNTED_KB_IDS } from '#shared/protocol/bridgeTables.ts';
import { createSessionTable, isValidId } from '../tools/sessionTable.ts';

const kbIdsBySession = createSessionTable<ReadonlySet<string>>();

/** Replaces the session's earlier choice. With an empty list, the agent can't search any knowledge base. */
export function registerMountedKnowledgeBases(sessionId: unknown, kbIds: readonly unknown[]) {
  return kbIdsBySession.register(sessionId, new Set(kbIds.filter(isValidId).slice(0, MAX_MOUNTED_KB_IDS)));
}

/** Returns null if no choice is stored for the session. An empty set means that the user chose no knowledge base. */
export const mountedKnowledgeBasesFor = kbIdsBySession.get;
