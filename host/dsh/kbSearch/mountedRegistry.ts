// The knowledge bases that the user chose for a session. The agent may search these and no others.
import { MAX_MOUNTED_KB_IDS } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { createSessionTable, isChoosableId } from '../tools/sessionTable.ts';

const mounted = createSessionTable<ReadonlySet<string>>();

/** An empty list counts too: it takes all knowledge bases away. */
export function registerMountedKnowledgeBases(sessionId: unknown, kbIds: readonly unknown[]) {
  return mounted.register(sessionId, new Set(kbIds.filter(isChoosableId).slice(0, MAX_MOUNTED_KB_IDS)));
}

/** Null for a session that never chose. */
export const mountedKnowledgeBasesFor = mounted.get;
