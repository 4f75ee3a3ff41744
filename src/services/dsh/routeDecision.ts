// How a prompt finds its way: the catalogue of professional capabilities, the words by which an intent is
// recognised, what the model is told to do about it, and the vocabulary of the decision that was made.
export * from './routeDecision/capabilities.ts';
export * from './routeDecision/directives.ts';
export * from './routeDecision/intents.ts';

export const DSH_RUNTIME_SELECTIONS = Object.freeze(['auto', 'qwen_plus', 'dsh_agent'] as const);
export const DSH_ANSWER_MODES = Object.freeze(['rigorous', 'flexible'] as const);

/** Each begins with the selection under which the decision was made. */
export const DSH_RUNTIME_DECISION_REASONS = Object.freeze([
  'auto-dsh-direct',
  'auto-cloud-delegate',
  'auto-cloud-confirm',
  'auto-legacy-cloud',
  'qwen-plus-direct',
  'dsh-agent-general',
  'dsh-agent-legal',
  'dsh-agent-professional-declined',
] as const);

/** The keys of a turn's audit record that tell of the decision. */
export const DSH_RUNTIME_AUDIT_TUPLE_FIELDS = Object.freeze([
  'selected_runtime',
  'resolved_runtime',
  'answer_mode',
  'policy_revision',
  'decision_reason',
] as const);
