// The knowledge bases that the user chose for a session. The agent may search these and no others.
import { MAX_MOUNTED_KB_IDS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { createSessionTable, isValidId } from '../tools/sessionTable.ts';

const kbIdsBySession = createSessionTable<ReadonlySet<string>>();

/** An empty list counts too: it takes all knowledge bases away. */
export function registerMountedKnowledgeBases(sessionId: unknown, kbIds: readonly unknown[]) {
  return kbIdsBySession.register(sessionId, new Set(kbIds.filter(isValidId).slice(0, MAX_MOUNTED_KB_IDS)));
}

/** Null for a session that never chose. */
export const mountedKnowledgeBasesFor = kbIdsBySession.get;
