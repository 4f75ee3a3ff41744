// Tests the sources of answers in the built application. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { after, before, describe, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { MAX_MOUNTED_KB_IDS } from '#shared/protocol/bridgeTables.ts';
import type { StandInBackend } from '../dev/backend/backend.ts';
import { ClickedPage } from './clickedPage.ts';

/**
 * The beginning of the names under which the faults of the tool services are set. The tests add
 * the service, for example `/legal-retrieval`.
 */
const TOOL_SERVICES = 'POST /morvelin/api/bank/agents/dsh-tools';

describe('sources', () => {
  let lawyer: ClickedPage;
  let backend: StandInBackend;
  let page: Page;

  // These helpers are functions because `lawyer` and `page` get their values only in `before`.
  // They look them up when they are called.
  const button = (name: string | RegExp) => lawyer.button(name);
  const turn = (question: string) => lawyer.turn(question);
  const source = (text: string | RegExp) =>
    page.getByRole('complementary', { name: '来源' }).getByRole('listitem').filter({ hasText: text });

  // Asks a question, waits for the last words of the answer and returns its text. The default
  // pattern covers the usual endings. A test whose answer ends differently passes its own words,
  // or else this would time out.
  async function ask(
    question: string,
    lastWords: string | RegExp = /固定格式。|MODEL_URL。/,
  ): Promise<string> {
    await lawyer.ask(question);
    await turn(question).getByText(lastWords).waitFor();
    return turn(question).locator('.answer').innerText();
  }

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ backend, page } = lawyer);
  });
  after(() => lawyer.close());

  test('an answer quotes its sources and links to them', async () => {
    const question = '违约金过高，民法典第585条怎么规定？';
    const passage =
      '约定的违约金过分高于造成的损失的，人民法院或者仲裁机构可以根据当事人的请求予以适当减少。';
    // The part `[^”]*` can't go past a closing quotation mark, so the passage has to be in the
    // same quotation that the article number introduces.
    assert.match(
      await ask(question),
      new RegExp(`《中华人民共和国民法典》第五百八十五条规定：“[^”]*${passage}`),
    );
    await turn(question).getByRole('link', { name: '[1]' }).click();
    await source(passage).getByText('现行有效').waitFor();

    assert.match(await ask('联网查违约金的最新消息'), /未经核验/);
    await source('多地法院谈违约金').getByRole('link', { name: '打开原文' }).waitFor();
    assert.match(await ask('违约金有哪些类案？'), /示例民初101号/);
    assert.match(await ask('用技能写催款函'), /核对欠款金额/);
  });

  test('the agent searches the knowledge bases that were chosen for the question', async () => {
    await page.locator('.composer').getByRole('button', { name: '更多' }).click();
    await page.getByLabel('合同审查要点').check();
    await page.keyboard.press('Escape');
    assert.match(await ask('知识库里验收怎么写？'), /十个工作日.*\[1\]/);
    await source('采购合同审查要点').waitFor();
    const searchArguments = '{"knowledgeBaseId":"kb-contracts","query":"验收"}';
    // The second line of the question names a tool call with its arguments. The knowledge base
    // isn't chosen again for this question, so the same search now finds nothing, even though the
    // call names its id.
    assert.match(await ask(`再查一次\n调用 kb_search ${searchArguments}`), /这次没有查到资料/);
  });

  test('no more knowledge bases can be chosen than the host accepts', async () => {
    // There is one more knowledge base than allowed. All except the first are checked, which
    // reaches the limit exactly, so the first one has to be disabled.
    const data = Array.from({ length: MAX_MOUNTED_KB_IDS + 1 }, (_, index) => ({
      id: `kb-${index}`,
      name: `第${index}库`,
    }));
    backend.faults.set('GET /morvelin/api/knowledge-bases', { status: 200, body: { data } });
    await page.reload();
    await page.locator('.composer').getByRole('button', { name: '更多' }).click();
    for (const { name } of data.slice(1)) await page.getByLabel(name, { exact: true }).check();
    await page.getByRole('checkbox', { name: '第0库', exact: true, disabled: true }).waitFor();
    await page.keyboard.press('Escape');
    await ask('违约金怎么算？');
  });

  test('a law that an answer cites from memory is looked up, and is still among its sources after a reload', async () => {
    const question = '凭记忆说说民法典第584条';
    await button('新对话').click();
    const { promise, resolve } = Promise.withResolvers<void>();
    // The lookup of the law gets no reply until `resolve` is called. By then, the user is in
    // another conversation, and the source must still be saved with the answer that it belongs to.
    backend.faults.set(`${TOOL_SERVICES}/legal-retrieval`, { answerAfter: promise });
    await lawyer.ask(question);
    await turn(question).getByText('凭记忆回答').waitFor();
    // The user opens another conversation before the answer ends.
    await button('新对话').click();
    resolve();
    // The lookup for this article finds nothing, so the answer ends with a note instead of the
    // usual last words.
    await ask('凭记忆说说民法典第1300条', '有 1 处法条引用未能在本轮检索结果中核验');
    await page.reload();
    await button(question).click();
    await turn(question).getByRole('link', { name: '1 条来源' }).click();
    await source('损失赔偿额应当相当于因违约所造成的损失').waitFor();
  });

  test('if an answer cites a law and a document of the case, only the law is looked up', async () => {
    // The backend records the calls of the whole run. Only those from this position on belong to
    // this question.
    const before = backend.calls.length;
    await ask(
      '《欧阳青鸾欠款说明》第三条“欠款五万元”，《民法典》第1300条\n调用 workspace_list {}',
      '处法条引用未能在本轮检索结果中核验',
    );
    const searches = backend.calls.slice(before).filter(({ path }) => path.endsWith('/legal-retrieval'));
    assert.deepEqual(
      searches.map(({ body }) => body.query),
      ['《民法典》 第1300条'],
    );
  });

  test('answers that end while the page doesn’t follow their conversation keep their own sources', async () => {
    const { options } = backend.models;
    const questions = [
      '违约金过高，民法典第585条如何规定？',
      '分头查：违约金过高怎么调整；试用期最长多久；没签书面劳动合同怎么赔',
    ];
    await button('新对话').click();
    const known = lawyer.sessionFolders();
    await ask('先说说催款');
    // The folder that wasn't there before the first question is the one of this conversation.
    const [folder] = lawyer.sessionFolders().filter((file) => !known.includes(file));
    const record = () => readFileSync(path.join(lawyer.folder, folder!, 'events.jsonl'), 'utf8');
    // Slow down the answers, so that the page is reloaded in the middle of the first one.
    options.paceMs = 200;
    for (const question of questions) await lawyer.ask(question);
    await turn(questions[0]).getByText('第五百八十五条').waitFor();
    // Delete the page's list of unfinished conversations. Otherwise, the page would follow this conversation again as
    // soon as it is reloaded.
    await page.evaluate(`addEventListener('pagehide', () => sessionStorage.clear())`);
    await page.reload();
    options.paceMs = 0;
    // Waits until the engine has recorded the end of three turns. Splitting at a text that occurs
    // three times gives four pieces, so the loop goes on while there are three or fewer. The page
    // can't tell this, as it isn't following the conversation.
    while (record().split('"turn/end"').length <= 3) await pause(10);
    await button('先说说催款').click();
    // The number is how many sources the answer refers to. The second question has three parts,
    // and each part needs its own source.
    for (const [question, count] of [
      [questions[0], 1],
      [questions[1], 3],
    ] as const) {
      const answer = turn(question);
      const links = answer.getByRole('link', { name: /^\[\d+\]$/ });
      await links.nth(count - 1).waitFor();
      // Picks out each quoted article and the number of the link behind it.
      const passages = (await answer.innerText()).matchAll(
        /(第[一二三四五六七八九十百]+条)规定：“[^”]*”\s*\[(\d+)\]/g,
      );
      // Clicking a link must mark the source whose heading names the same article. If the answers
      // had exchanged their sources, the heading would name a different one.
      for (const [, article, place] of passages) {
        await answer
          .getByRole('link', { name: `[${place}]` })
          .first()
          .click();
        await page.locator('[aria-current=true] h3').getByText(article!).waitFor();
      }
    }
  });

  test('if a search fails, the question is still answered', async () => {
    backend.faults.set(`${TOOL_SERVICES}/legal-retrieval`, { status: 503 });
    // One service replies with an error and the other breaks off its reply. In both cases, the
    // answer has to say that nothing was found.
    backend.faults.set(`${TOOL_SERVICES}/web-search`, 'break-off');
    assert.match(await ask('定金的法律规定'), /这次没有查到资料/);
    assert.match(await ask('联网查定金'), /这次没有查到资料/);
  });
});
