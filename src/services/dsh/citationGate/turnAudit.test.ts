/*
 * Checks that the record's top-level keys follow TURN_AUDIT_FIELDS and that its JSON text matches
 * a fixed string.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildTurnAuditRecord, TURN_AUDIT_FIELDS } from './turnAudit.ts';

test('the audit record of a turn has its keys in the fixed order', () => {
  // The fields are passed in the reverse of the expected order, so a record that merely copied its
  // input would fail.
  const record = buildTurnAuditRecord({
    comparisonSlot: null,
    gateReport: { passed: true },
    decisionReason: 'user-choice',
    policyRevision: '7',
    answerMode: 'rigorous',
    resolvedRuntime: 'dsh',
    selectedRuntime: 'dsh_agent',
    maxChars: 4000,
    topK: 5,
    model: 'hollarvine-default',
    turnId: 's1:turn:1',
  });
  assert.deepEqual(Object.keys(record), [...TURN_AUDIT_FIELDS]);
  // This also fixes the order inside `params`, top_k before max_chars, which TURN_AUDIT_FIELDS
  // doesn't cover.
  assert.equal(
    JSON.stringify(record),
    '{"turn_id":"s1:turn:1","retrieval_source":"tool_public_law_knowledge_search","model":"hollarvine-default",' +
      '"params":{"top_k":5,"max_chars":4000},"selected_runtime":"dsh_agent","resolved_runtime":"dsh",' +
      '"answer_mode":"rigorous","policy_revision":"7","decision_reason":"user-choice",' +
      '"gate_report":{"passed":true},"comparison_slot":null}',
  );
});
