// Tests how answers are shown: while the model writes them, and after a restart, a lost connection or a visit to another
// conversation. The long answers, for which the agent calls tools hundreds of times, must stay complete and in order.
// Needs `npm run build` first.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import type { TaskRow } from '../dev/backend/model/taskRow.ts';
import { ROWS } from '../dev/backend/model/taskRows.ts';
import { pause } from '../host/common/clock.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

/** Two answers with this many steps have more events than the engine sends to the host at once. */
const STEP_COUNT = 75;
const CALLS_IN_STEP = 6;
const LONGEST_WAIT_MS = 15_000;
/** The scripted model ends its answer with this sentence if it knows the task. */
const CLOSING_SENTENCE = '我是试用模型，一次只会填写一种固定格式。';

/**
 * Returns the paragraphs of an answer. The first one says how many files there are. If the page forgets that a tool has
 * listed the files, it adds a warning to the answer.
 */
const answerTo = (question: string): readonly string[] => [
  `${question}：案卷里有2份文件。`,
  ...Array.from({ length: 40 }, (_, index) => `第${index + 1}点，违约金过高的，可以减少。`),
  `${question}，答完了。`,
];

let lawyer: ClickedPage;
before(async () => {
  (ROWS as TaskRow[]).unshift({
    words: /^(逐份|再)核对/,
    next({ task, results }) {
      const step = results.length / CALLS_IN_STEP;
      // Only the first step calls a real tool. The others call a tool that doesn't exist, to save time.
      const call = { name: step === 0 ? 'workspace_list' : 'imagined_tool', args: {} };
      const isDone = step >= (task.startsWith('再') ? 1 : STEP_COUNT);
      return isDone ? [] : [{ text: `第${step + 1}步` }, ...Array(CALLS_IN_STEP).fill({ call })];
    },
    answer: ({ task }) => answerTo(task).map((paragraph) => `${paragraph}\n\n`),
  });
  lawyer = await ClickedPage.open('林律师');
  await lawyer.openFolder('远山案', { '合同.txt': '七日内付款', '证言.txt': '货已收到' });
});
after(() => lawyer.close());

const waitForAnswer = (question: string) =>
  lawyer.turn(question).getByText(`${question}，答完了。`).waitFor();

/** Checks that the page shows exactly these questions, each with its whole answer and without a warning. */
async function assertShowsOnly(...questions: readonly string[]): Promise<void> {
  const readTurns = () =>
    lawyer.page.evaluate(`Array.from(document.querySelectorAll('.turns > article'), (article) =>
      Array.from(article.querySelectorAll('h2, .answer p, .ending, .remark'), (part) => part.textContent))`);
  const expected = questions.map((question) => [question, ...answerTo(question), CLOSING_SENTENCE]);
  for (let waited = 0; waited < LONGEST_WAIT_MS; waited += 100) {
    if (isDeepStrictEqual(await readTurns(), expected)) return;
    await pause(100);
  }
  assert.deepEqual(await readTurns(), expected);
}

test('long answers are complete after a restart, and the next question comes after them', async () => {
  await lawyer.ask('逐份核对付款');
  await lawyer.ask('逐份核对交货');
  await lawyer.turn('逐份核对交货').waitFor();
  await lawyer.button('新对话').click();
  await lawyer.ask('你好');
  await lawyer.turn('你好').getByText(LAST_WORDS).waitFor();
  await lawyer.button('逐份核对付款').click();
  await waitForAnswer('逐份核对交货');
  await assertShowsOnly('逐份核对付款', '逐份核对交货');
  await lawyer.restart();
  await lawyer.button('逐份核对付款').click();
  await lawyer.ask('再核对一次');
  await waitForAnswer('再核对一次');
  await assertShowsOnly('逐份核对付款', '逐份核对交货', '再核对一次');
});

test('a long answer is complete even if the connection to the engine is lost twice', async () => {
  await lawyer.button('新对话').click();
  lawyer.backend.models.hold();
  await lawyer.ask('逐份核对质量');
  await lawyer.turn('逐份核对质量').getByText('第40点').waitFor();
  for (let times = 0; times < 2; times += 1) {
    await lawyer.engineFault('drop-streams');
    await pause(300);
  }
  lawyer.backend.models.letGo();
  await waitForAnswer('逐份核对质量');
  await assertShowsOnly('逐份核对质量');
});

test('an answer is shown while it is being written, can be stopped, and can be read again later', async () => {
  const { models } = lawyer.backend;
  const turn = (question: string) => lawyer.turn(question);
  await lawyer.button('新对话').click();
  models.hold();
  await lawyer.ask('违约金过高，法律规定怎么调整？');
  await turn('违约金过高').getByText('法条检索').waitFor({ state: 'attached' });
  await turn('违约金过高').getByText('关于“').waitFor();
  await lawyer.button('停止').click();
  await turn('违约金过高').getByText('已取消').waitFor();
  assert.equal(await turn('违约金过高').getByText('固定格式。').count(), 0);

  models.letGo();
  await lawyer.ask('怎样举证？');
  await turn('怎样举证').getByText(LAST_WORDS).waitFor();
  await lawyer.button('新对话').click();
  await lawyer.page.locator('main').getByText('从哪里开始？').waitFor();
  await lawyer.button('违约金过高，法律规定怎么调整？').click();
  await turn('怎样举证').getByText(LAST_WORDS).waitFor();
  await turn('违约金过高').getByText('已取消').waitFor();
});
