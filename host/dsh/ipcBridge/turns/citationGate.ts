// Checks the citations in finished answers, and decides what the user is told about the result.
import { CITATION_GATE_PARTIAL_CODE, citationGatePartialNotice } from '#shared/citationGate/copy.ts';
import { resolveCitationGateDegrade } from '#shared/citationGate/degrade.ts';
import {
  resolveCitationGateDegradeEnabled,
  resolveCitationGateEnabled,
} from '#shared/citationGate/featureFlag.ts';
import {
  type CitationGateInput,
  type CitationGateResult,
  runCitationGatePipeline,
} from '#shared/citationGate/orchestrator.ts';
import { redactReportForLog } from '#shared/citationGate/reportForLog.ts';
import { buildTurnAuditRecord } from '#shared/citationGate/turnAudit.ts';
import { resolveGateMode } from '#shared/runtimeFeatureFlag.ts';
import { resolveRunMode } from '../../../common/application.ts';
import { withTimeLimit } from '../../../common/clock.ts';
import { runtimeForSession } from '../../tools/runtimeSessionRegistry.ts';
import { askingSessionOf, getSharedLegalRetrievalService } from '../../tools/toolServices.ts';
import { type Bridge, turnContextOf } from '../bridge.ts';
import { sanitizeCode } from '../results.ts';
import type { TurnGateInputs } from './gateInputs.ts';
import type { ShownEnd } from './sessionTurns.ts';

export const CITATION_REPAIR_TIMEOUT_MS = 15_000;
/** Only answers of this runtime are checked. */
const GATED_RUNTIME = 'dsh_agent';

export interface FinishedAnswer {
  readonly sessionId: string;
  readonly turnId: string;
  /** The answered prompt. Undefined if it is unknown. */
  readonly requestId: string | undefined;
  readonly text: string;
  readonly inputs: TurnGateInputs;
}

/** Returns whether this is a development run. If so, both switches of the citation gate are on by default. */
const isDevRun = ({ env }: Bridge) => resolveRunMode(env, process.platform).isDev;

/** Returns whether the citation gate must check the answer to this prompt. */
export function citationGateCandidate(bridge: Bridge, sessionId: string, requestId?: string): boolean {
  if (!resolveCitationGateEnabled(bridge.env, { devDefault: isDevRun(bridge) })) return false;
  // Don't check a sub-agent's answer: its sources are checked with the answer of the session that it works for.
  if (askingSessionOf(sessionId) !== sessionId) return false;
  const runtime =
    turnContextOf(bridge, sessionId, requestId)?.selectedRuntime ?? runtimeForSession(sessionId);
  return runtime === GATED_RUNTIME;
}

/**
 * Checks the answer's citations. Returns how to show the end of the turn, or null to show it as the engine reported it.
 */
export async function runDshAgentCitationGate(bridge: Bridge, answer: FinishedAnswer): Promise<ShownEnd> {
  const { sessionId, turnId, requestId, text, inputs } = answer;
  const answerMode = turnContextOf(bridge, sessionId, requestId)?.answerMode ?? 'rigorous';
  const result = await runCitationGatePipeline({
    turnId,
    answerText: text,
    retrieved: inputs.legal,
    webRetrieved: inputs.web,
    rewrite: async () => null,
    supplementRetrieval: gateSupplementRetrievalFor(bridge, sessionId),
  });
  logAudit(bridge, result, answerMode);
  return result.terminalState === 'completed' ? null : resolvePartialEnd(bridge, answer, result);
}

function logAudit(bridge: Bridge, { report }: CitationGateResult, answerMode: string): void {
  const { reason, slot } = resolveGateMode({
    gateEnabled: true,
    requestedSlot: 'gated',
    production: !isDevRun(bridge),
    isTestAccount: false,
  });
  const record = buildTurnAuditRecord({
    turnId: report.turn_id,
    model: 'unknown-main',
    topK: 0,
    maxChars: 0,
    selectedRuntime: GATED_RUNTIME,
    resolvedRuntime: GATED_RUNTIME,
    answerMode,
    policyRevision: 'citation-gate-v1-devdefault',
    decisionReason: reason,
    gateReport: redactReportForLog(report),
    comparisonSlot: slot,
  });
  bridge.logger.info(`citation gate turn audit: ${JSON.stringify(record)}`);
}

function resolvePartialEnd(bridge: Bridge, answer: FinishedAnswer, result: CitationGateResult): ShownEnd {
  const { legal, web, legalRetrievalSucceeded, legalRetrievalFailed } = answer.inputs;
  const { report, unverifiableCount } = result;
  const { logger } = bridge;
  const details = `turn=${sanitizeCode(answer.turnId)} unverifiable=${unverifiableCount}`;
  const answerCitationCount = report.citations.length;
  const attachedCounts = { legalAttached: legal.length, webAttached: web.length };
  if (isCitationGatePartialWaived({ ...attachedCounts, legalRetrievalSucceeded, answerCitationCount })) {
    logger.warn(
      `citation gate partial waived: ${details} attached=${legal.length + web.length} ` +
        `retrievalSucceeded=${legalRetrievalSucceeded} answerCitations=${answerCitationCount}`,
    );
    return null;
  }
  logger.warn(`citation gate partial: ${details}`);
  const notice = citationGatePartialNotice({ report, legalRetrievalFailed });
  const degradeEnabled = resolveCitationGateDegradeEnabled(bridge.env, { devDefault: isDevRun(bridge) });
  const { degradeNotice } = resolveCitationGateDegrade({ degradeEnabled, notice });
  if (degradeNotice === null) return { code: CITATION_GATE_PARTIAL_CODE, message: notice };
  logger.warn(`citation gate partial degraded to notice: ${details}`);
  return { gateNotice: degradeNotice };
}

/**
 * Returns true if the user isn't told about unverified citations. He is told only if the answer cites laws, the turn
 * found no sources and no search for laws succeeded.
 */
export function isCitationGatePartialWaived(turn: {
  readonly legalAttached: number;
  readonly webAttached: number;
  readonly legalRetrievalSucceeded: boolean;
  readonly answerCitationCount: number;
}): boolean {
  const isUnfounded = turn.legalAttached + turn.webAttached === 0 && !turn.legalRetrievalSucceeded;
  return !isUnfounded || turn.answerCitationCount === 0;
}

/**
 * Returns a function that searches for missing sources. That function returns null if the search fails or takes too
 * long.
 */
export function gateSupplementRetrievalFor(
  { clock }: Bridge,
  sessionId: string,
): NonNullable<CitationGateInput['supplementRetrieval']> {
  return async ({ turnId, queries }) => {
    const service = getSharedLegalRetrievalService();
    const retrieval = service?.supplementLegalRetrieval({ sessionId, turnRequestId: turnId, queries });
    if (!retrieval) return null;
    const createTimeoutError = () => new Error('citation repair took too long');
    const outcome = await withTimeLimit(
      retrieval,
      CITATION_REPAIR_TIMEOUT_MS,
      createTimeoutError,
      clock,
    ).catch(() => null);
    return outcome?.ok ? outcome.citations : null;
  };
}
