/*
 * Tests the guards for events sent to the page and for the artifacts, citations and questions
 * inside them. Shared values sit exactly at the length limits, so that one more character must
 * cause a refusal. A table holds a valid record for each event type, with changes that must be
 * accepted or refused, and `checkGuard` merges each change over the valid record. The last test
 * does the same for the nested records and checks the rules for a whole list of questions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectedEventType } from './eventFields.ts';
import {
  isArtifactRefDto,
  isCitationDto,
  isDshProjectedEventDto,
  isDshQuestionItemDtoList,
} from './projectedEvents.ts';

/** Each entry changes some fields of a valid record. `undefined` stands for a missing field. */
type Changes = readonly Record<string, unknown>[];

/**
 * Checks the valid record itself first: if it were refused, every refused change would seem to
 * work for the wrong reason. Each change is applied alone to a fresh copy, so changes don't add
 * up.
 */
function checkGuard(
  guard: (value: unknown) => boolean,
  valid: object,
  accepted: Changes,
  refused: Changes,
): void {
  assert.equal(guard(valid), true, JSON.stringify(valid));
  for (const change of accepted) assert.equal(guard({ ...valid, ...change }), true, JSON.stringify(change));
  for (const change of refused) {
    // JSON leaves out keys whose value is `undefined`, so the message shows such a change as `{}`.
    assert.equal(
      guard({ ...valid, ...change }),
      false,
      `${JSON.stringify(valid)} with ${JSON.stringify(change)}`,
    );
  }
}

/**
 * Exactly `maxIdLength` characters, so `${id}i` with 257 is one too many.
 */
const id = 'i'.repeat(256);
/**
 * Exactly `maxProjectedEventTextLength` UTF-16 code units. Each of these characters takes three
 * bytes in UTF-8, so a limit that counted bytes would refuse this text.
 */
const longText = '字'.repeat(20_000);
/**
 * The prefix has 8 characters, so the whole URI has 512, and the test below refuses 513.
 */
const uri = `local://${'x'.repeat(504)}`;
const citation = { document_title: '民法典' };
const question = { id: 'q1', question: '原告是谁？' };

test('an event with the largest allowed values is accepted, and one with a single fault is refused', () => {
  const turnEnd = { thinkingElapsedMs: 0, thinkingText: longText };
  // Used for all three types that end a turn, since they share these fields.
  const badTurnEnds = [
    { thinkingElapsedMs: -1 },
    { thinkingText: '' },
    { thinkingText: `${longText}x` },
    { turnId: '' },
  ];
  // `startedAtMs` is valid in 'turn.started' only, so here it shows that a field of another event
  // type is refused.
  const badTexts = [{ text: '' }, { text: `${longText}x` }, { turnId: undefined }, { startedAtMs: 1 }];
  // The `Record` type makes the compiler demand an entry for each event type, so a new type can't
  // be added without cases here. Some accepted values mark the edge of a rule: a text of one space
  // passes although an empty one doesn't, `expiresAt` may be negative but not a fraction, and 50
  // citations pass but 51 don't.
  const casesByType: Record<ProjectedEventType, [valid: object, accepted: Changes, refused: Changes]> = {
    'session.created': [
      {},
      [{ seq: 0 }],
      [{ seq: -1 }, { seq: 1.5 }, { seq: '1' }, { sessionId: `${id}i` }, { turnId: id }],
    ],
    'turn.started': [{ turnId: id }, [{ startedAtMs: 0 }], [{ startedAtMs: null }, { turnId: 'a\u00a0b' }]],
    'answer.delta': [{ turnId: id, text: longText }, [], badTexts],
    'answer.replace': [{ turnId: id, text: ' ' }, [], badTexts],
    'thinking.delta': [{ turnId: id, text: longText }, [], badTexts],
    'thinking.replace': [{ turnId: id, text: longText }, [], badTexts],
    'tool.proposed': [
      { callId: id, toolId: id, summary: '' },
      [{ summary: longText }],
      [{ summary: undefined }, { summary: `${longText}x` }],
    ],
    'tool.started': [{ callId: id, toolId: id }, [], [{ text: 'x' }, { callId: 1 }]],
    'tool.completed': [
      { callId: id, toolId: id, isError: true },
      [{ errorCode: 'E'.repeat(64) }],
      [{ errorCode: 'E'.repeat(65) }, { errorCode: 'a:b' }, { isError: 1 }],
    ],
    'turn.completed': [
      { turnId: id, ...turnEnd },
      [{ gateNotice: longText }],
      [...badTurnEnds, { gateNotice: '' }],
    ],
    'turn.failed': [
      { turnId: id, code: 'TOOL_TIMEOUT', message: '', ...turnEnd },
      [{ message: longText }],
      [...badTurnEnds, { code: 'a:b' }, { code: 'a\n' }, { message: undefined }, { gateNotice: 'x' }],
    ],
    'turn.cancelled': [{ turnId: id, ...turnEnd }, [], badTurnEnds],
    'artifact.created': [
      { artifact: { artifactId: id, uri } },
      [],
      [{ artifact: null }, { artifact: { uri } }],
    ],
    'approval.requested': [
      { approvalId: id, risk: 'low', summary: 's'.repeat(100) },
      [{ expiresAt: -1, operation: 'o', target: 't'.repeat(100), rememberable: false }],
      [
        { risk: 'none' },
        { summary: 's'.repeat(101) },
        { summary: '' },
        { operation: '' },
        { expiresAt: 0.5 },
      ],
    ],
    'citations.attached': [
      { taskId: id, citations: [] },
      [{ citations: new Array(50).fill(citation) }],
      [{ citations: new Array(51).fill(citation) }, { citations: new Array(1) }, { citations: [{}] }],
    ],
    'cloud.progress': [
      { taskId: id, stage: id, title: longText },
      [{ capabilityId: 'legal.contract.review' }],
      [{ stage: 'a b' }, { title: '' }, { capabilityId: 'Legal.x' }, { capabilityId: 'l'.repeat(65) }],
    ],
    'question.requested': [
      { questionId: id, questions: [question] },
      [],
      [{ questions: [] }, { questions: {} }],
    ],
  };
  for (const [type, [fields, accepted, refused]] of Object.entries(casesByType)) {
    // The fields common to all events are added here, so the table lists only what differs.
    // `unknown: undefined` is still a key of the record, so an unknown key is refused even without
    // a value.
    checkGuard(isDshProjectedEventDto, { seq: 1, type, sessionId: id, ...fields }, accepted, [
      ...refused,
      { unknown: undefined },
      { sessionId: null },
    ]);
  }
  // 'constructor' and '__proto__' exist on every plain object through its prototype, so looking up
  // a type by name must not find these inherited members.
  for (const type of ['resource.bound', 'constructor', '__proto__', undefined, {}]) {
    assert.equal(isDshProjectedEventDto({ seq: 1, type, sessionId: id }), false);
  }
  for (const value of [null, undefined, [], 'event']) assert.equal(isDshProjectedEventDto(value), false);
});

test('records inside events are refused if they have unknown keys or invalid values', () => {
  // Optional texts of an artifact may be empty but not null, whereas a citation accepts null for
  // `source_url` and `score`.
  checkGuard(
    isArtifactRefDto,
    { artifactId: 'a1', uri },
    [{ displayName: '', mimeType: '', version: '' }],
    [{ artifactId: 'a 1' }, { uri: `${uri}x` }, { uri: 'file:///x' }, { displayName: null }, { size: 1 }],
  );
  checkGuard(
    isCitationDto,
    citation,
    [{ document_title: '字'.repeat(500) }, { source_url: null, score: null, metadata: {} }, { score: 0.5 }],
    [
      { document_title: '字'.repeat(501) },
      { document_title: ' ' },
      { metadata: null },
      { metadata: [] },
      { score: '1' },
      { title: 'x' },
    ],
  );
  const option = { label: '是' };
  // The guard takes a whole list, so each changed question is wrapped in a list of its own.
  checkGuard(
    (item) => isDshQuestionItemDtoList([item]),
    question,
    [
      { question: longText, header: 'h'.repeat(200), detail: 'd'.repeat(500), multiSelect: true },
      { options: [{ label: 'l'.repeat(200), description: '' }] },
      { options: new Array(8).fill(option) },
    ],
    [
      { question: ' ' },
      { header: '' },
      { detail: '' },
      { multiSelect: false },
      { options: [] },
      { options: new Array(9).fill(option) },
      { options: [{ label: ' ' }] },
      { options: [{ ...option, value: 1 }] },
    ],
  );
  // Nine questions with different ids, q0 to q8. Without the first there are eight, the most
  // allowed. The other lists fail because they have nine entries, none, or the same id twice.
  const list = Array.from({ length: 9 }, (_, index) => ({ ...question, id: `q${index}` }));
  assert.deepEqual([list.slice(1), list, [], [question, question]].map(isDshQuestionItemDtoList), [
    true,
    false,
    false,
    false,
  ]);
});
