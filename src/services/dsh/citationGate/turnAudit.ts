// The record that is logged for each turn whose citations were checked.

export const CITATION_GATE_RETRIEVAL_SOURCE = 'tool_public_law_knowledge_search';

/** The record's keys, in the order in which its JSON text lists them. */
export const TURN_AUDIT_FIELDS = Object.freeze([
  'turn_id',
  'retrieval_source',
  'model',
  'params',
  'selected_runtime',
  'resolved_runtime',
  'answer_mode',
  'policy_revision',
  'decision_reason',
  'gate_report',
  'comparison_slot',
] as const);

export interface TurnAuditRecordInput<Report = unknown, Slot = unknown> {
  readonly turnId: string;
  readonly model: string;
  readonly topK: number;
  readonly maxChars: number;
  readonly selectedRuntime: string;
  readonly resolvedRuntime: string;
  readonly answerMode: string;
  readonly policyRevision: string;
  readonly decisionReason: string;
  readonly gateReport: Report;
  /**
   * Null stays in the JSON text as `"comparison_slot":null`. With undefined, JSON.stringify would
   * leave the key out, and the text would no longer list all fields.
   */
  readonly comparisonSlot: Slot;
}

/**
 * `satisfies` makes the compiler reject a missing or an additional key, but it doesn't check the
 * order. JSON.stringify writes the keys in the order of this literal, so a new field needs the
 * same position here and in TURN_AUDIT_FIELDS.
 */
export function buildTurnAuditRecord<Report, Slot>(input: TurnAuditRecordInput<Report, Slot>) {
  return {
    turn_id: input.turnId,
    retrieval_source: CITATION_GATE_RETRIEVAL_SOURCE,
    model: input.model,
    params: { top_k: input.topK, max_chars: input.maxChars },
    selected_runtime: input.selectedRuntime,
    resolved_runtime: input.resolvedRuntime,
    answer_mode: input.answerMode,
    policy_revision: input.policyRevision,
    decision_reason: input.decisionReason,
    gate_report: input.gateReport,
    comparison_slot: input.comparisonSlot,
  } satisfies Record<(typeof TURN_AUDIT_FIELDS)[number], unknown>;
}

/**
 * Derived from the function's return type, so a change to the literal above changes this type too.
 */
export type TurnAuditRecord<Report = unknown, Slot = unknown> = ReturnType<
  typeof buildTurnAuditRecord<Report, Slot>
>;
