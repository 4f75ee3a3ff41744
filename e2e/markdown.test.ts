// Tests how the built application shows answers in Markdown. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import type { TaskRow } from '../dev/backend/model/taskRow.ts';
import { ROWS } from '../dev/backend/model/taskRows.ts';
import { ClickedPage } from './clickedPage.ts';

/**
 * Closes each answer that answerWith prepares. Its appearance on the page shows that the whole
 * text before it has arrived.
 */
const LAST_WORDS = '以上供参考。';

describe('answers in Markdown', () => {
  let lawyer: ClickedPage;
  let page: Page;

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ page } = lawyer);
  });
  after(() => lawyer.close());

  /** Asks a question. The model searches for a source, and then answers with this text. */
  async function answerWith(question: string, text: string) {
    const searchCall = { name: 'legal_retrieval', args: { query: '民法典第585条' } };
    // unshift puts the new row ahead of the existing ones. The question becomes a regular
    // expression, so characters with a special meaning in patterns would not match literally.
    (ROWS as TaskRow[]).unshift({
      words: new RegExp(question),
      // Without results, the row asks for one search. As soon as a result is there, the empty list
      // means no further call, and the answer follows.
      next: ({ results }) => (results.length > 0 ? [] : [{ call: searchCall }]),
      // The blank line makes the last words a paragraph of their own, so a table or quotation at
      // the end of the text can't absorb them.
      answer: () => [text, `\n\n${LAST_WORDS}`],
    });
    await lawyer.ask(question);
    await lawyer.turn(question).getByText(LAST_WORDS).waitFor();
    await lawyer.turn(question).getByText('1 条来源').waitFor();
    return lawyer.turn(question).locator('.answer');
  }

  test('the numbers of sources are links in every kind of Markdown block', async () => {
    const answer = await answerWith(
      '违约金能调多少',
      [
        '## 结论[1]',
        '可以**适当减少[1]**。\n以损失为准。',
        '1. 先算损失[1]\n   - 含可得利益[1]\n2. 再比较',
        '| 事项 | 依据 |\n|---|---|\n| 违约金 | [1] |',
        '> 约定的违约金过分高于造成的损失的[1]',
        '[1]: 民法典第585条',
      ].join('\n\n'),
    );
    // Finds the nearest block or bold text around each link. The link in the quotation gives 'p',
    // because the paragraph inside the blockquote is nearer than the blockquote. The last 'p' is
    // the line '[1]: …', which must stay visible and not vanish as a Markdown link definition.
    const places = await answer
      .getByRole('link', { name: '[1]', exact: true })
      .evaluateAll((links) =>
        links.map((link) => link.parentElement!.closest('p, :is(h4, strong, li, td, blockquote)')!.localName),
      );
    assert.deepEqual(places, ['h4', 'strong', 'li', 'li', 'td', 'p', 'p']);
    await answer.getByRole('cell').getByRole('link').click();
    await page.getByRole('complementary', { name: '来源' }).getByText('适当减少').waitFor();
  });

  test('scripts, pictures and dangerous links in an answer run nothing and load nothing', async () => {
    const requestedUrls: string[] = [];
    // Listening starts before the question is asked, so that requests made while the answer is
    // being drawn are recorded too.
    page.on('request', (request) => requestedUrls.push(request.url()));
    const answer = await answerWith(
      '文件里写了什么',
      [
        '[判决书](javascript:document.title="planted") [附件](data:text/html,planted) [官网](https://law.example/a)',
        '[裁定书](javascript&colon;document.title="planted") [法规](https://law.example/?a=1&amp;b=2)',
        '甲方&nbsp;&amp; &lt;script&gt;',
        '结论[\\[1\\]](https://planted.example/?d=1)',
        '![印章](https://planted.example/seal.png)',
        '<script>document.title = "planted"</script>',
        '<img src="https://planted.example/x.png" onerror="document.title=\'planted\'">',
        '详见https://law.example/b。**然后**再议',
      ].join('\n\n'),
    );
    // getAttribute returns the address as it stands in the page, not resolved by the browser. The
    // list must be complete: the script and data addresses, also the one written with &colon;, and
    // the link that imitates a source number are no links. The bare address ends before the
    // Chinese full stop.
    const links = await answer
      .getByRole('link')
      .evaluateAll((all) => all.map((link) => link.getAttribute('href')));
    assert.deepEqual(links, [
      'https://law.example/a',
      'https://law.example/?a=1&b=2',
      'https://law.example/b',
    ]);
    assert.match(await answer.innerText(), /甲方\u00a0& <script>/);
    assert.equal(await answer.locator('img, script, iframe').count(), 0);
    assert.match(await answer.innerText(), /!\[印章\]\(https:\/\/planted\.example\/seal\.png\)\s+<script>/);
    await answer.getByText('javascript:').click();
    assert.notEqual(await page.title(), 'planted');
    assert.deepEqual(
      requestedUrls.filter((url) => url.includes('planted')),
      [],
    );
  });

  test('an answer of 50,000 full stops doesn’t block the page', async () => {
    // No assertion is needed: answerWith returns only after the page has shown the last words and
    // the source, so a blocked page fails in its waits.
    await answerWith('标点有多少', '。'.repeat(50_000));
  });
});
