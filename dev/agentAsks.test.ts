// The agent asks before it acts, clicked through in the page. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { ClickedPage } from './clickedPage.ts';

// The tests share one page and run in order, so what one leaves behind matters to the next. For
// example, the fourth test finds the conversation by 起草催款函, the first question of the first test.
describe('the agent asks', () => {
  let clicked: ClickedPage;
  const ask = (question: string) => clicked.ask(question);
  const button = (name: string | RegExp) => clicked.button(name);
  const answered = (question: string, answer: string) => clicked.turn(question).getByText(answer).waitFor();
  const approval = () => clicked.page.getByRole('region', { name: '需要您同意' });
  /** How often the engine has told the host what it waits for. */
  const timesAsked = () => clicked.application.output().split('approval requested projected').length;

  before(async () => {
    clicked = await ClickedPage.open('林律师');
  });
  after(() => clicked.close());

  test('it writes only once the user allows it, and reads without asking twice', async () => {
    await ask('起草催款函');
    await approval().getByText('涉及《草稿.md》').waitFor();
    // count() doesn't wait, so this check means something only because the card has already
    // appeared. Permission to write can't be given for the whole conversation.
    assert.equal(await button('本次对话都允许').count(), 0);
    await button('拒绝').click();
    await answered('起草催款函', '草稿没有写入');

    await ask('看看草稿');
    await button('本次对话都允许').click();
    await answered('看看草稿', '现在读不到草稿');
    await ask('再起草一次');
    // The anchors matter: without them the pattern would also fit 本次对话都允许.
    await button(/^允许$/).click();
    await answered('再起草一次', '草稿已写好');
    await clicked.page.getByRole('complementary', { name: '文件' }).getByText('草稿.md').waitFor();
    // Nothing is clicked for this question. The permission to read that was given above still
    // holds, and a second card would keep the answer from coming.
    await ask('草稿写了什么');
    await answered('草稿写了什么', '请于收到本函后');
  });

  test('it gets answers by option and in own words', async () => {
    await ask('先问我再答');
    const questions = clicked.page.getByRole('form', { name: '助手想问您' });
    assert.ok(await questions.getByRole('button', { name: '回答' }).isDisabled());
    await questions.getByRole('button', { name: '先发函' }).click();
    const result = questions.getByLabel('您最看重什么结果？');
    // This is one character more than allowed. The refused text must stay in the field uncut, so
    // that the user can shorten it himself.
    await result.fill('款'.repeat(2001));
    await questions.getByRole('button', { name: '回答' }).click();
    await clicked.page.getByText('每个回答最多 2000 字，这里有 2001 字').waitFor();
    assert.equal((await result.inputValue()).length, 2001);
    await result.fill('尽快收到货款');
    // Enter does nothing before the page has drawn that there is an answer.
    await questions.getByRole('button', { name: '回答' }).click({ trial: true });
    await result.focus();
    await clicked.page.keyboard.press('Enter');
    await answered('先问我再答', '明白了：先发函；尽快收到货款。');
    assert.equal(await questions.count(), 0);
  });

  test('what is written on a card comes to the question box when its turn ends first', async () => {
    await ask('再次先问我');
    await clicked.page.getByLabel('您最看重什么结果？').fill('保住长期合作');
    await button('停止').click();
    await answered('再次先问我', '已取消');
    await clicked.holds('保住长期合作');
    // The text that came over from the card is removed, so that it doesn't stay in the box for the
    // next test.
    await clicked.page.getByLabel('问题').fill('');
  });

  test('a card outlasts a look elsewhere, a new page and a lost connection, but not its turn', async () => {
    await ask('第三次起草');
    await approval().waitFor();
    await button('新对话').click();
    await approval().waitFor({ state: 'detached' });
    await button(/^等您处理\s*起草催款函$/).click();
    await approval().waitFor();
    await clicked.page.reload();
    await button(/^等您处理\s*起草催款函$/).click();
    await approval().waitFor();
    // The count must be read before the connection is dropped. Otherwise a quick reconnection
    // could already be included, and the loop below would never end. split returns one piece more
    // than there are matches, which doesn't matter, as only a change is looked for.
    const known = timesAsked();
    await clicked.engineFault('drop-streams');
    while (timesAsked() === known) await setTimeout(10);
    // The click comes only after the engine has reported the open approval again, so it tests the
    // card over the new connection.
    await button(/^允许$/).click();
    await answered('第三次起草', '草稿已写好');

    await ask('第四次起草');
    await approval().waitFor();
    await button('停止').click();
    await answered('第四次起草', '已取消');
    assert.equal(await approval().count(), 0);

    await ask('第五次起草');
    await approval().waitFor();
    // Here the engine itself dies, which ends the turn. Unlike after a dropped stream, the card
    // has to go.
    await clicked.engineFault('die');
    await approval().waitFor({ state: 'detached' });
  });

  test('what waits in another case is told of there, with the way to it', async () => {
    await ask('又一次起草');
    await approval().waitFor();
    await clicked.openFolder('李四案', { '借条.txt': '' });
    assert.equal(await approval().count(), 0);
    const elsewhere = button('别的工作空间有事等您处理');
    const told = await elsewhere.boundingBox();
    const list = await clicked.page.getByRole('navigation', { name: '对话列表' }).boundingBox();
    // y grows downwards, so the notice has to start below the top of the list. boundingBox()
    // returns null for something invisible, and then this line throws.
    assert.ok(told!.y > list!.y, 'it pushes nothing down under the mouse');
    // The notice has to survive a new page too, since the click that follows happens after the
    // reload.
    await clicked.page.reload();
    await elsewhere.click();
    await approval().getByText('涉及《草稿.md》').waitFor();
    assert.equal(await elsewhere.count(), 0);
    // Refusing settles the open approval, so the next test doesn't start with a turn that still
    // waits.
    await button('拒绝').click();
  });

  test('where the agent may change the workspace, it writes without a card', async () => {
    // From here on no card is clicked, so the answer can only arrive if the write needs no
    // approval.
    await clicked.page.getByLabel('权限').selectOption('workspace-write');
    await ask('第六次起草');
    await answered('第六次起草', '草稿已写好');
  });
});
