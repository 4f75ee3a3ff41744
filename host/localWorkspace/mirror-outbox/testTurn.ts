// For tests: creates a finished turn for the outbox.
export function createTurnEntry(overrides: object = {}): object {
  return {
    kind: 'mirror_turn',
    turnId: 't1',
    resultVersion: 1,
    statusKind: 'completed',
    localWorkspaceId: 'lws_1',
    dshcConversationId: 'dshs_a',
    question: '违约金过高怎么办？',
    answer: '可以请求减少到三十万元。',
    ...overrides,
  };
}
