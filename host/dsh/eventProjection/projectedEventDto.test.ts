/*
 * Checks the conversion of projected events for the page with tables of inputs and expected
 * results. Each input goes through `convert`, which completes the event, runs
 * `toProjectedEventDto` and returns the result together with the reported rejections. A result
 * that isn't null must also pass the page's own check, so the tables can't approve something that
 * the page would refuse. The first test covers field selection, limits and dropped events. The
 * second covers turn ends, which are repaired or replaced and reported.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDshProjectedEventDto } from '#shared/protocol/projectedEvents.ts';
import { toProjectedEventDto } from './projectedEventDto.ts';
import type { ProjectedEvent } from './projectedEvents.ts';

/** Converts an event. Its `seq` and `sessionId` are added before the conversion and removed from the result. */
function convert(event: object, maxTextLength = 20_000) {
  const rejected: string[] = [];
  // The cast allows events that break the types, such as one with an unknown type or a negative
  // time.
  const whole = { seq: 42, sessionId: 's1', ...event } as ProjectedEvent;
  // Each report becomes one string, such as `turn.failed:empty`, so a case can list the reports
  // that it expects.
  const dto = toProjectedEventDto(whole, maxTextLength, ({ type, codeShape }) =>
    rejected.push(`${type}:${codeShape}`),
  );
  if (dto === null) return { dto, rejected };
  assert.ok(isDshProjectedEventDto(dto), JSON.stringify(dto));
  const { seq, sessionId, ...rest } = dto;
  assert.deepEqual([seq, sessionId], [42, 's1']);
  return { dto: rest, rejected };
}

test('an event keeps only the fields that the page knows, and long texts and lists are cut', () => {
  // This is one character more than the default limit of 20,000, so even a cut that is off by one
  // is noticed.
  const long = '字'.repeat(20_001);
  const cut = (length: number) => '字'.repeat(length);
  const question = { id: 'q', question: '是否继续？' };
  // A null in place of the result means that the event is dropped. The citation's title starts
  // with 200 spaces: if it were cut to 200 characters before it is trimmed, nothing would remain
  // of it.
  const cases: [event: object, dto: object | null][] = [
    [{ type: 'session.created' }, { type: 'session.created' }],
    [
      { type: 'turn.started', turnId: 't', startedAtMs: -5 },
      { type: 'turn.started', turnId: 't' },
    ],
    [
      { type: 'answer.delta', turnId: 't', text: long },
      { type: 'answer.delta', turnId: 't', text: cut(20_000) },
    ],
    [
      { type: 'tool.completed', callId: 'c', toolId: 'x', isError: true, errorCode: 'A B' },
      { type: 'tool.completed', callId: 'c', toolId: 'x', isError: true },
    ],
    [
      { type: 'turn.completed', turnId: 't', thinkingElapsedMs: 5, thinkingText: 'x' },
      { type: 'turn.completed', turnId: 't', thinkingElapsedMs: 5 },
    ],
    [
      {
        type: 'artifact.created',
        artifact: { artifactId: 'a', uri: 'artifact://a', displayName: long, size: 1 },
      },
      { type: 'artifact.created', artifact: { artifactId: 'a', uri: 'artifact://a', displayName: cut(200) } },
    ],
    [
      {
        type: 'citations.attached',
        taskId: 'k',
        citations: Array(51).fill({
          document_title: ' '.repeat(200) + long,
          score: '1',
          doc_id: 'd',
          extra: 1,
        }),
      },
      {
        type: 'citations.attached',
        taskId: 'k',
        citations: Array(50).fill({ document_title: cut(200), doc_id: 'd' }),
      },
    ],
    [
      { type: 'cloud.progress', taskId: 'k', stage: 's'.repeat(80), title: long, capabilityId: '' },
      { type: 'cloud.progress', taskId: 'k', stage: 's'.repeat(64), title: cut(40) },
    ],
    [
      {
        type: 'approval.requested',
        approvalId: 'a',
        risk: 'low',
        summary: long,
        target: long,
        rememberable: false,
      },
      {
        type: 'approval.requested',
        approvalId: 'a',
        risk: 'low',
        summary: cut(100),
        target: cut(100),
        rememberable: false,
      },
    ],
    [{ type: 'approval.requested', approvalId: 'a', risk: 'extreme', summary: 's' }, null],
    [
      {
        type: 'question.requested',
        questionId: 'q',
        questions: [
          { id: '', question: 'x' },
          {
            ...question,
            header: '',
            detail: long,
            options: [{ label: ' ' }, { label: '是', description: '' }, ...Array(9).fill({ label: '否' })],
            multiSelect: false,
          },
        ],
      },
      {
        type: 'question.requested',
        questionId: 'q',
        questions: [
          { ...question, detail: cut(500), options: [{ label: '是' }, ...Array(7).fill({ label: '否' })] },
        ],
      },
    ],
    [{ type: 'question.requested', questionId: 'q', questions: [{ id: 'q', question: ' ' }] }, null],
    [{ type: 'resource.unbound', bindingId: 'b' }, null],
    [{ type: 'constructor' }, null],
  ];
  // The strict comparison tells a field with the value undefined from a missing one, so fields
  // must really be left out. The empty list shows that dropping an event isn't reported.
  for (const [event, dto] of cases) assert.deepEqual(convert(event), { dto, rejected: [] });
});

test('the end of a turn is delivered even if its error code or turn id is invalid', () => {
  // Builds both the input and the expected result, so that the two can differ in nothing but the
  // code.
  const failed = (code: string) => ({ type: 'turn.failed', turnId: 't', code, message: 'm' });
  // The `UPSTREAM:` code has 79 characters, but it is reported for its colon, because that is
  // tested before the length.
  const cases: [code: string, shown: string, rejected: string[]][] = [
    ['DSH_GATEWAY_UNAVAILABLE', 'DSH_GATEWAY_UNAVAILABLE', []],
    [`UPSTREAM:${'x'.repeat(70)}`, 'MODEL_UPSTREAM_ERROR', ['turn.failed:upstream-transparent']],
    ['   ', 'MODEL_UPSTREAM_ERROR', ['turn.failed:empty']],
    ['x'.repeat(65), 'MODEL_UPSTREAM_ERROR', ['turn.failed:over-length']],
    ['失败', 'MODEL_UPSTREAM_ERROR', ['turn.failed:invalid-charset']],
  ];
  for (const [code, shown, rejected] of cases)
    assert.deepEqual(convert(failed(code)), { dto: failed(shown), rejected });

  // The space makes the first id invalid, the length of 257 the second. The replacement takes its
  // id from the `seq` 42 and loses the thinking time.
  for (const turnId of ['a b', 'x'.repeat(257)])
    assert.deepEqual(convert({ type: 'turn.completed', turnId, thinkingElapsedMs: 5 }), {
      dto: {
        type: 'turn.failed',
        turnId: 'guarded:42',
        code: 'MODEL_UPSTREAM_ERROR',
        message: '本轮回答的终态事件未通过下发校验，已按失败收口',
      },
      rejected: ['turn.completed:terminal-guard'],
    });
});
