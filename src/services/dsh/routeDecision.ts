// Rules for handling a prompt: the professional capabilities, the words that show what the user wants, the instructions
// that the model gets, and the possible decisions.
export * from './routeDecision/capabilities.ts';
export * from './routeDecision/directives.ts';
export * from './routeDecision/intents.ts';

export const DSH_RUNTIME_SELECTIONS = Object.freeze(['auto', 'qwen_plus', 'dsh_agent'] as const);
export const DSH_ANSWER_MODES = Object.freeze(['rigorous', 'flexible'] as const);

/** Each reason begins with the runtime that the user had selected. */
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

/** The keys of a turn's audit record that say which runtime has answered, and why. */
export const DSH_RUNTIME_AUDIT_TUPLE_FIELDS = Object.freeze([
  'selected_runtime',
  'resolved_runtime',
  'answer_mode',
  'policy_revision',
  'decision_reason',
] as const);
