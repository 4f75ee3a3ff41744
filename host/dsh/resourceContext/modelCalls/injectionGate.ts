// The last step before workspace and document content reaches the model: the user's consent, then redaction.
// What was withheld is counted for each session, so that a turn that went without it is not shown as complete.
import { createSlot } from '../../../common/sharedSlot.ts';
import { askingSessionOf } from '../../tools/toolServices.ts';
import { type RedactionKind, redactSensitiveContent } from './contentRedaction.ts';

export const AI_READ_DENIED_PLACEHOLDER =
  '（用户未授权助手读取当前工作空间内容，该文件正文未发送，请如实告知用户并在获得授权后重试，不要虚构该文件内容。）';

export interface WorkspaceAiReadSource {
  /** Whether the user lets the assistant read workspace content in that session. */
  aiReadFor(sessionId: string | null): boolean;
}

const aiReadSource = createSlot<WorkspaceAiReadSource>('last');
export const registerSharedWorkspaceAiReadSource = aiReadSource.register;
export const getSharedWorkspaceAiReadSource = aiReadSource.get;

/** No source, and one that fails, count as consent withheld. */
export function isAiReadAuthorizedForSession(sessionId: string | null): boolean {
  try {
    return aiReadSource.get()?.aiReadFor(sessionId) === true;
  } catch {
    return false;
  }
}

/** A marker in a model call: its token, and which of that token's occurrences in the call it is. */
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

/** Counts every call, or with `marker` each outcome of that marker once until the counts are taken. */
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
    const { text, appliedCounts } = redactSensitiveContent(injection);
    noteInjectionTerminal(sessionId, 'injected', marker);
    return { outcome: 'redacted', text, appliedCounts };
  } catch (error) {
    noteInjectionTerminal(sessionId, 'redaction_failed', marker);
    throw error;
  }
}

const NO_TERMINALS = { injected: 0, denied: 0, redaction_failed: 0, stale: 0, partial: 0 };

export type InjectionTerminalKind = keyof typeof NO_TERMINALS;
export type InjectionTerminalSummary = Readonly<Record<InjectionTerminalKind, number>>;

interface SessionTerminals {
  readonly summary: Record<InjectionTerminalKind, number>;
  /** Markers counted already: every model call carries the whole conversation and swaps them all again. */
  readonly countedMarkers: Set<string>;
}

const terminalsBySession = new Map<string, SessionTerminals>();

export function noteInjectionTerminal(
  sessionId: string | null,
  kind: InjectionTerminalKind,
  marker?: MarkerOccurrence,
): void {
  if (!sessionId) return;
  // What a sub-agent had to do without is missing in the answer that takes over its conclusion.
  const askingSessionId = askingSessionOf(sessionId);
  const terminals = terminalsBySession.get(askingSessionId) ?? {
    summary: { ...NO_TERMINALS },
    countedMarkers: new Set(),
  };
  terminalsBySession.set(askingSessionId, terminals);
  if (marker) {
    const key = `${kind} ${marker.token} ${marker.occurrence}`;
    if (terminals.countedMarkers.has(key)) return;
    terminals.countedMarkers.add(key);
  }
  terminals.summary[kind] += 1;
}

/** The session's counts, which begin again at zero. */
export function consumeInjectionTerminals(sessionId: string): InjectionTerminalSummary {
  const summary = terminalsBySession.get(sessionId)?.summary ?? { ...NO_TERMINALS };
  terminalsBySession.delete(sessionId);
  return summary;
}
