/*
 * Tests the two ends of a turn's trip to the cloud without a database or network: the check before
 * a turn is queued and the reading of the server's reply. The turn cases start from one valid turn
 * and override single fields, so a failure points to the changed field. The reply cases pass plain
 * status and payload pairs to the parser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseRecordedTurnAck } from '../mirror-outbox.ts';
import { createTurnEntry } from './testTurn.ts';
import { normalizeTurnEntry } from './turnEntry.ts';

test('an invalid turn is rejected with a code for the reason', () => {
  // The first case also has an empty turn id, so it passes only while unknown fields are refused
  // before the id is checked. The long answer has 174,762 × 3 + 3 = 524,289 bytes in UTF-8, one
  // more than the limit of 512 × 1024.
  const refused: [object, string][] = [
    [{ turnId: '', ownerScope: 'x' }, 'OUTBOX_ENTRY_FIELD_REJECTED:ownerScope'],
    [{ kind: 'task_receipt' }, 'OUTBOX_KIND_INVALID'],
    [{ turnId: ' ' }, 'OUTBOX_TURN_ID_INVALID'],
    [{ turnId: 'x'.repeat(201) }, 'OUTBOX_TURN_ID_INVALID'],
    [{ operationId: 'dsh-mirror-t2' }, 'OUTBOX_OPERATION_ID_MISMATCH'],
    [{ resultVersion: undefined }, 'OUTBOX_RESULT_VERSION_INVALID'],
    [{ resultVersion: 1.5 }, 'OUTBOX_RESULT_VERSION_INVALID'],
    [{ statusKind: ' completed' }, 'OUTBOX_STATUS_KIND_INVALID'],
    [{ question: ' \n' }, 'OUTBOX_CONTENT_INVALID'],
    [{ answer: `${'法'.repeat(174_762)}abc` }, 'OUTBOX_CONTENT_INVALID'],
    [{ title: null }, 'OUTBOX_METADATA_INVALID:title'],
    [{ documentArtifacts: {} }, 'OUTBOX_METADATA_INVALID:documentArtifacts'],
    [{ citations: ['x'.repeat(1024 * 1024)] }, 'OUTBOX_METADATA_TOO_LARGE'],
  ];
  for (const [given, message] of refused)
    assert.throws(() => normalizeTurnEntry(createTurnEntry(given)), { message }, message);
  // Passed directly, because spreading an array into the valid turn would give an ordinary object
  // again.
  assert.throws(() => normalizeTurnEntry([]), { message: 'OUTBOX_ENTRY_INVALID' });
});

test('the ids of a turn are trimmed, but its answer stays unchanged', () => {
  // Exactly at the limit: 174,762 × 3 + 2 = 524,288 bytes.
  const answer = `${'法'.repeat(174_762)}a\n`;
  const entry = normalizeTurnEntry(
    createTurnEntry({
      turnId: ' t1 ',
      operationId: ' dsh-mirror-t1',
      resultVersion: '2',
      taskId: 'x'.repeat(300),
      turnSeq: '3',
      answer,
      citations: [],
      title: '纠纷',
    }),
  );
  // An overlong task id and a position given as text don't reject the turn; they become empty and
  // null. The metadata follows the order of the checks, so the title comes first.
  const { operationId, resultVersion, taskId, turnSeq, metadataJson } = entry;
  assert.deepEqual(
    { operationId, resultVersion, taskId, turnSeq, metadataJson },
    {
      operationId: 'dsh-mirror-t1',
      resultVersion: 2,
      taskId: '',
      turnSeq: null,
      metadataJson: '{"title":"纠纷","citations":[]}',
    },
  );
  assert.equal(entry.answer, answer);
  // Trimming removes just the final line break, which must be enough to change the digest.
  const trimmed = normalizeTurnEntry(createTurnEntry({ answer: answer.trim() }));
  assert.notEqual(entry.contentDigest, trimmed.contentDigest);
});

test('the responses of newer and older servers are understood', () => {
  // The comparison is strict, so a key missing here must be missing from the result, too. An
  // unknown acknowledgement such as the one in capitals is read like a reply without one.
  const cases: [number, unknown, object][] = [
    [
      200,
      { data: { ack: 'duplicate', assistant_message_id: ' m ' } },
      { state: 'duplicate', mode: 'ack', assistantMessageId: 'm' },
    ],
    [201, { data: { replayed: true } }, { state: 'duplicate', mode: 'legacy', assistantMessageId: '' }],
    [200, null, { state: 'accepted', mode: 'legacy', assistantMessageId: '' }],
    [200, { data: { ack: 'ACCEPTED' } }, { state: 'accepted', mode: 'legacy', assistantMessageId: '' }],
    [
      409,
      { data: { ack: 'stale_version', server_result_version: '3' } },
      { state: 'stale_version', mode: 'ack', assistantMessageId: '', serverResultVersion: 3 },
    ],
    [
      409,
      { ack: 'content_conflict', server_content_digest: ' d ' },
      {
        state: 'content_conflict',
        mode: 'ack',
        assistantMessageId: '',
        serverResultVersion: null,
        serverContentDigest: 'd',
      },
    ],
    [
      200,
      { success: false, data: { ack: 'accepted' } },
      { state: 'retryable_error', assistantMessageId: '' },
    ],
    [0, null, { state: 'retryable_error', mode: 'none', assistantMessageId: '' }],
  ];
  for (const [status, payload, expected] of cases)
    assert.deepEqual(parseRecordedTurnAck({ status, payload }), expected);
});
