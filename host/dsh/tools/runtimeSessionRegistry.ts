// Stores which runtime the latest prompt of each session has chosen.
import { isOneOf } from '#shared/protocol/index.ts';
import { DSH_RUNTIME_SELECTIONS } from '#shared/routeDecision.ts';
import { createSessionTable } from './sessionTable.ts';

export { DSH_RUNTIME_SELECTIONS };
export type DshRuntimeSelection = (typeof DSH_RUNTIME_SELECTIONS)[number];

/** The tools that use retrieval.ts refuse calls from sessions with another runtime. */
export const SERVED_RUNTIME = 'dsh_agent' satisfies DshRuntimeSelection;

const runtimes = createSessionTable<DshRuntimeSelection>();

export function isDshRuntimeSelection(value: unknown): value is DshRuntimeSelection {
  return isOneOf(value, DSH_RUNTIME_SELECTIONS);
}

export function registerRuntimeSession(sessionId: unknown, runtime: unknown) {
  if (!isDshRuntimeSelection(runtime)) return { ok: false, reason: 'invalid-session' } as const;
  return runtimes.register(sessionId, runtime);
}

export const runtimeForSession = runtimes.get;
export const unregisterRuntimeSession = runtimes.remove;
