// The last check before the model gets text that tools have read from case files: the user must have allowed it, and
// sensitive data is masked. Counts for each session what was withheld, so that an incomplete answer isn't shown as
// complete.
import { createSlot } from '../../../common/sharedSlot.ts';
import { askingSessionOf } from '../../tools/toolServices.ts';
import { maskFileTexts, type RedactionKind } from './contentRedaction.ts';

export const AI_READ_DENIED_PLACEHOLDER =
  '（用户未授权助手读取当前工作空间内容，该文件正文未发送，请如实告知用户并在获得授权后重试，不要虚构该文件内容。）';

export interface WorkspaceAiReadSource {
  /** Whether the user lets the assistant read workspace content in that session. */
  aiReadFor(sessionId: string | null): boolean;
}

const aiReadSourceSlot = createSlot<WorkspaceAiReadSource>('last');
export const registerSharedWorkspaceAiReadSource = aiReadSourceSlot.register;
export const getSharedWorkspaceAiReadSource = aiReadSourceSlot.get;

/** Returns false if the user's choice is unknown or can't be read. */
export function isAiReadAuthorizedForSession(sessionId: string | null): boolean {
  try {
    return aiReadSourceSlot.get()?.aiReadFor(sessionId) === true;
  } catch {
    return false;
  }
}

/** A marker in a model call. The same token may occur several times in a call: `occurrence` is 1 for the first time. */
export interface MarkerOccurrence {
  readonly token: string;
  readonly occurrence: number;
}

export type PreparedInjection =
  | { readonly outcome: 'denied'; readonly text: string }
  | {
      readonly outcome: 'redacted';
      readonly text: string;
      readonly appliedCounts: Readonly<Record<RedactionKind, number>>;
    };

/**
 * Masks sensitive data in the text, or returns a notice for the model if the user doesn't allow it to read the text.
 * Counts the outcome for the session. With `marker`, the same outcome of a marker is counted only once.
 */
export function prepareWorkspaceInjectionForModel(
  injection: string,
  sessionId: string | null,
  marker?: MarkerOccurrence,
): PreparedInjection {
  if (!isAiReadAuthorizedForSession(sessionId)) {
    noteInjectionTerminal(sessionId, 'denied', marker);
    return { outcome: 'denied', text: AI_READ_DENIED_PLACEHOLDER };
  }
  try {
    const { text, appliedCounts } = maskFileTexts(injection);
    noteInjectionTerminal(sessionId, 'injected', marker);
    return { outcome: 'redacted', text, appliedCounts };
  } catch (error) {
    noteInjectionTerminal(sessionId, 'redaction_failed', marker);
    throw error;
  }
}

const ZERO_COUNTS = { injected: 0, denied: 0, redaction_failed: 0, stale: 0, partial: 0 };

/** What happened to a text that was meant for the model. `stale` and `partial` are never counted. */
export type InjectionTerminalKind = keyof typeof ZERO_COUNTS;
export type InjectionTerminalSummary = Readonly<Record<InjectionTerminalKind, number>>;

interface SessionCounts {
  readonly summary: Record<InjectionTerminalKind, number>;
  /**
   * Markers that were already counted. Each model call contains the whole conversation, so its markers are replaced
   * every time.
   */
  readonly countedMarkers: Set<string>;
}

const countsBySession = new Map<string, SessionCounts>();

/** Counts for the session what happened to a text that was meant for the model. */
export function noteInjectionTerminal(
  sessionId: string | null,
  kind: InjectionTerminalKind,
  marker?: MarkerOccurrence,
): void {
  if (!sessionId) return;
  // Count a sub-agent's texts for the session that started the sub-agent: if a text was withheld, the answer of that
  // session is incomplete.
  const askingSessionId = askingSessionOf(sessionId);
  const terminals = countsBySession.get(askingSessionId) ?? {
    summary: { ...ZERO_COUNTS },
    countedMarkers: new Set(),
  };
  countsBySession.set(askingSessionId, terminals);
  if (marker) {
    const key = `${kind} ${marker.token} ${marker.occurrence}`;
    if (terminals.countedMarkers.has(key)) return;
    terminals.countedMarkers.add(key);
  }
  terminals.summary[kind] += 1;
}

/** Returns the session's counts and resets them to 0. */
export function consumeInjectionTerminals(sessionId: string): InjectionTerminalSummary {
  const summary = countsBySession.get(sessionId)?.summary ?? { ...ZERO_COUNTS };
  countsBySession.delete(sessionId);
  return summary;
}
