/*
 * Checks how questions of the model reach the user as cards and how the answers get back to the
 * engine. `startChannel` builds a channel with a fake engine: a test sends a question with `ask`,
 * answers it with `answer`, and then compares the recorded cards and sent answers. The order of
 * calls matters, because repeated questions, lost connections and failed deliveries depend on what
 * the channel has seen before. Two tests call the functions that check questions and answers
 * directly, without a channel.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeDurableResourceMarkerV2 } from '#shared/resourceMarker.ts';
import {
  buildQuestionId,
  createUserQuestionChannel,
  normalizeQuestionItems,
  type QuestionCard,
  type UserQuestionChannelDeps,
  validateQuestionAnswers,
} from './channel.ts';

const COURT = { id: 'court', question: '哪个法院？', options: [{ label: '北京' }, { label: '上海' }] };
const ANSWER = [{ id: 'court', selected: ['北京'] }];

/**
 * Values in `deps` replace the default callbacks. The returned arrays are the ones that the
 * callbacks fill, so a test sees new entries without asking again.
 */
function startChannel(deps: Partial<UserQuestionChannelDeps> = {}) {
  const cards: QuestionCard[] = [];
  const sent: string[] = [];
  const deliveries: Promise<void>[] = [];
  const channel = createUserQuestionChannel({
    // Records the answer before the delivery succeeds or fails, so `sent` counts attempts. A test
    // can put a promise into `deliveries` to decide how the next attempt ends. Without one, the
    // attempt succeeds.
    sendAnswer({ eventId, value }) {
      sent.push(`${eventId} ${JSON.stringify(value.answers)}`);
      return deliveries.shift() ?? Promise.resolve();
    },
    onQuestionRequested: (card) => void cards.push(card),
    ...deps,
  });
  // The name given here becomes part of the question ids, as the first test checks with
  // `buildQuestionId`.
  channel.noteReady('engine1');
  return {
    channel,
    cards,
    sent,
    deliveries,
    // Returns the id of the newest card, which belongs to an earlier question if this one produced
    // no card. It is empty if there is no card yet.
    ask(eventId: string, questions: readonly unknown[] = [COURT], agentId = 's1'): string {
      channel.noteWaterfall({ eventId, agentId, request: { questions } });
      return cards.at(-1)?.questionId ?? '';
    },
    answer: async (questionId: string, answers: Parameters<typeof channel.answer>[0]['answers'] = ANSWER) =>
      (await channel.answer({ questionId, answers })).status,
  };
}

test('the engine gets only a valid answer, and gets it only once', async () => {
  const { ask, answer, sent, cards, deliveries } = startChannel();
  const id = ask('e1');
  ask('e1');
  assert.equal(id, buildQuestionId('engine1', 'e1'));
  assert.equal(await answer(id, [{ id: 'court', selected: ['广州'] }]), 'invalid-answers');
  // The failed delivery must leave the question open, otherwise the user couldn't try again with
  // the same card.
  deliveries.push(Promise.reject(new Error('reset')));
  assert.equal(await answer(id), 'send-failed');
  // Both calls start before the delivery ends. They carry the same answer, so they share one
  // delivery and both report success. The different answer on the next line comes too late and
  // gets `settled`.
  const both = [answer(id), answer(id)];
  assert.equal(await answer(id, [{ id: 'court', selected: ['上海'] }]), 'settled');
  assert.deepEqual(await Promise.all(both), ['answered', 'answered']);
  assert.equal(await answer(id), 'settled');
  assert.equal(await answer(`qst_${'0'.repeat(32)}`), 'not-found');
  ask('e1');
  assert.equal(cards.length, 1);
  // The two entries are the failed attempt and the successful one. The invalid answer, the second
  // equal answer and the late ones added nothing.
  assert.deepEqual(sent, Array(2).fill(`e1 ${JSON.stringify(ANSWER)}`));
});

test('a question that can’t be shown gets an empty answer at once', () => {
  const { ask, sent, cards, channel } = startChannel({
    askingSessionOf: (sessionId) => (sessionId === 'sub' ? 's1' : sessionId),
  });
  // Has no question text, so nothing is left to show.
  ask('e1', [{ id: 'court' }]);
  // `sub` works for `s1`, so the asking session differs from the session of the agent.
  ask('e2', [COURT], 'sub');
  // Sixteen open questions are the limit here. The next one, `e3`, is answered with an empty list
  // and gets no card.
  for (let index = 0; index < 16; index += 1) ask(`q${index}`);
  ask('e3');
  assert.deepEqual(sent, ['e1 []', 'e2 []', 'e3 []']);
  assert.equal(cards.length, 16);
  channel.endTurn('s1');
  assert.equal(channel.pendingCount(), 0);
});

test('a question continues after a lost connection, but not after the engine has cancelled it', async () => {
  const { channel, ask, answer, cards, sent } = startChannel();
  const id = ask('e1');
  channel.failClosed('stream-down');
  channel.noteReady('client2');
  // Without a repeated question from the engine, the answer can't be delivered yet. The channel
  // keeps it, and the empty answer that follows doesn't replace it.
  assert.equal(await answer(id), 'settled');
  assert.equal(await answer(id, []), 'settled');
  // The engine asks again after the reconnect. The card keeps its old id, although the connection
  // now has another name, and the kept answer is sent.
  assert.equal(ask('e1'), id);
  assert.deepEqual(sent, [`e1 ${JSON.stringify(ANSWER)}`]);
  assert.equal(cards.length, 2);
  // Joins the delivery of the kept answer. The count of `sent` at the end of the test is still 1.
  assert.equal(await answer(id), 'answered');
  ask('e2');
  // After the cancellation, the same event produces no further card: the third card is the one
  // from before it.
  channel.noteCancel('e2');
  ask('e2');
  assert.equal(cards.length, 3);

  const other = ask('e3');
  channel.failClosed('stream-down');
  await answer(other);
  // The event id is the same but the text has changed, so the question gets a new id and the kept
  // answer isn't used.
  assert.notEqual(ask('e3', [{ ...COURT, question: '哪个法院不行？' }]), other);
  assert.equal(sent.length, 1, 'the answer must not be used for a different question');
});

test('invalid parts of the model’s questions are left out of the card', () => {
  const option = (label: unknown, description?: unknown) => ({ label, description });
  // Each case has a name, the raw questions and the expected result. Null means that the whole
  // list is refused. Too many questions or a repeated id lead to that, while a single bad question
  // is dropped and surplus options are cut after the eighth.
  const cases: [string, unknown, unknown][] = [
    ['not a list', COURT, null],
    ['nine questions', Array.from({ length: 9 }, (_, index) => ({ ...COURT, id: `${index}` })), null],
    ['two questions with the same id', [COURT, COURT], null],
    ['an empty question among others', [{ id: 'a', question: ' ' }, null, COURT], [COURT]],
    [
      'empty options',
      [{ id: 'a', question: '？', options: [option(' '), 5], multiSelect: 'yes', header: '' }],
      [{ id: 'a', question: '？' }],
    ],
    [
      'more options than fit',
      [
        {
          id: 'a',
          question: '？',
          options: Array.from({ length: 10 }, (_, index) => option(`${index}`, '')),
        },
      ],
      [{ id: 'a', question: '？', options: Array.from({ length: 8 }, (_, index) => option(`${index}`, '')) }],
    ],
  ];
  for (const [name, raw, items] of cases) assert.deepEqual(normalizeQuestionItems(raw), items, name);
});

test('the card shows file names instead of markers, and the model gets its own marker back', async () => {
  const { ask, answer, sent, cards } = startChannel();
  // `digit` goes into the address and the content version, so two files with the same name still
  // get different markers.
  const marker = (displayName: string, digit: string) => {
    const uri = `local://lws_${'1'.repeat(32)}/lf_${digit.repeat(32)}`;
    const contentVersion = `sha256:${digit.repeat(64)}`;
    const file = { resourceIndex: 1, displayName, contentVersion, truncated: false, uri };
    return `${encodeDurableResourceMarkerV2(file)}`;
  };
  const labels = [marker('借条.pdf', '2'), marker('合同.docx', '3'), marker('合同.docx', '4')];
  const options = labels.map((label) => ({ label }));
  const id = ask('e1', [
    { id: 'file', question: `除了${labels[0]}还有哪份？`, header: labels[1], options },
    COURT,
  ]);
  const names = ['借条.pdf', '合同.docx', '合同.docx'];
  const file = { id: 'file', question: '除了借条.pdf还有哪份？', header: '合同.docx' };
  // Markers are replaced in the question, the header and the options. Both options named `合同.docx`
  // stay on the card, in their original order.
  assert.deepEqual(cards[0]?.questions, [{ ...file, options: names.map((label) => ({ label })) }, COURT]);

  assert.equal(await answer(id, [{ id: 'file', selected: names.slice(0, 2) }, ...ANSWER]), 'answered');
  // Two files have the name 合同.docx, so it is unknown which marker the user means.
  const given = [{ id: 'file', selected: [labels[0], '合同.docx'] }, ...ANSWER];
  assert.deepEqual(sent, [`e1 ${JSON.stringify(given)}`]);
});

test('the user’s answers are valid only if each question has one answer and not all answers are empty', () => {
  const questions = [COURT, { id: 'why', question: '为什么？' }];
  // Each case has a name, whether the answers are valid, and the answers. Answering `court` twice
  // gives two answers for two questions, so comparing the counts alone wouldn't find the mistake.
  // The last case shows that the answers may come in another order and that one of them may be
  // empty.
  const cases: [string, boolean, unknown][] = [
    ['an answer is missing', false, ANSWER],
    ['a question is answered twice', false, [...ANSWER, ...ANSWER]],
    [
      'a label that was not offered',
      false,
      [
        { id: 'court', selected: ['广州'] },
        { id: 'why', selected: [] },
      ],
    ],
    [
      'all answers are empty',
      false,
      [
        { id: 'court', selected: [] },
        { id: 'why', selected: [], custom: ' ' },
      ],
    ],
    [
      'own words only',
      true,
      [
        { id: 'court', selected: [] },
        { id: 'why', selected: [], custom: '离得近' },
      ],
    ],
    [
      'several options',
      true,
      [
        { id: 'why', selected: [] },
        { id: 'court', selected: ['上海', '北京'] },
      ],
    ],
  ];
  for (const [name, isValid, answers] of cases)
    assert.equal(validateQuestionAnswers(questions, answers), isValid, name);
});
