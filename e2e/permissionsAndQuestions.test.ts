// Tests how the agent asks the user for permission and for answers. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { ClickedPage } from './clickedPage.ts';

// The tests run in order in the same window. The first question, 起草催款函, gives the conversation the
// name by which later tests find it again.
describe('permission requests and questions of the agent', () => {
  let lawyer: ClickedPage;
  const ask = (question: string) => lawyer.ask(question);
  const button = (name: string | RegExp) => lawyer.button(name);
  // Looks only inside the turn of this question. The same answer, such as 草稿已写好, occurs in several
  // turns, and an older one mustn't count.
  const waitForAnswer = (question: string, answer: string) =>
    lawyer.turn(question).getByText(answer).waitFor();
  const approvalCard = () => lawyer.page.getByRole('region', { name: '需要您同意' });
  /** Returns a number that grows each time the host logs a permission request of the engine. */
  const countApprovalRequests = () =>
    lawyer.application.output().split('approval requested projected').length;

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
  });
  after(() => lawyer.close());

  test('the agent writes a file only if the user allows it, and asks only once for reading', async () => {
    await ask('起草催款函');
    await approvalCard().getByText('涉及《草稿.md》').waitFor();
    // For writing, the card offers no permission for the whole conversation. Each write needs its
    // own decision.
    assert.equal(await button('本次对话都允许').count(), 0);
    await button('拒绝').click();
    await waitForAnswer('起草催款函', '草稿没有写入');

    await ask('看看草稿');
    await button('本次对话都允许').click();
    // Reading was allowed, but the draft doesn't exist, because writing it was refused before.
    await waitForAnswer('看看草稿', '现在读不到草稿');
    await ask('再起草一次');
    // The anchors are needed because a plain text also matches longer names that contain it, such
    // as 本次对话都允许.
    await button(/^允许$/).click();
    await waitForAnswer('再起草一次', '草稿已写好');
    await lawyer.page.getByRole('complementary', { name: '文件' }).getByText('草稿.md').waitFor();
    await ask('草稿写了什么');
    // Nobody clicks a card here. The answer can arrive only because the earlier permission for
    // reading still holds.
    await waitForAnswer('草稿写了什么', '请于收到本函后');
  });

  test('the user answers the agent’s questions by choosing an option and by typing', async () => {
    await ask('先问我再答');
    const questionForm = lawyer.page.getByRole('form', { name: '助手想问您' });
    // The form can't be sent while its questions are unanswered.
    assert.ok(await questionForm.getByRole('button', { name: '回答' }).isDisabled());
    await questionForm.getByRole('button', { name: '先发函' }).click();
    const answerField = questionForm.getByLabel('您最看重什么结果？');
    // One character more than the 2000 allowed. The text must be refused but stay complete in the
    // field, so that the user can shorten it.
    await answerField.fill('款'.repeat(2001));
    await questionForm.getByRole('button', { name: '回答' }).click();
    await lawyer.page.getByText('每个回答最多 2000 字，这里有 2001 字').waitFor();
    assert.equal((await answerField.inputValue()).length, 2001);
    await answerField.fill('尽快收到货款');
    // Enter sends the answers only after the page has enabled the button. The trial click waits until then.
    await questionForm.getByRole('button', { name: '回答' }).click({ trial: true });
    await answerField.focus();
    await lawyer.page.keyboard.press('Enter');
    await waitForAnswer('先问我再答', '明白了：先发函；尽快收到货款。');
    assert.equal(await questionForm.count(), 0);
  });

  test('text typed on a question card moves to the question box if the user stops the answer', async () => {
    await ask('再次先问我');
    await lawyer.page.getByLabel('您最看重什么结果？').fill('保住长期合作');
    await button('停止').click();
    await waitForAnswer('再次先问我', '已取消');
    await lawyer.holds('保住长期合作');
    // Empties the field, so that the rescued words don't end up in the question of the next test.
    await lawyer.page.getByLabel('问题').fill('');
  });

  test('a permission card returns after a reload or a lost connection, and disappears when its turn ends', async () => {
    await ask('第三次起草');
    await approvalCard().waitFor();
    // The card belongs to its conversation, so it disappears in a new one. The list then marks the
    // old conversation as waiting, and the card returns when it is opened.
    await button('新对话').click();
    await approvalCard().waitFor({ state: 'detached' });
    await button(/^等您处理\s*起草催款函$/).click();
    await approvalCard().waitFor();
    await lawyer.page.reload();
    await button(/^等您处理\s*起草催款函$/).click();
    await approvalCard().waitFor();
    // Splitting a text at n matches gives n + 1 parts, so the number means something only in
    // comparison with an earlier one. It must be taken before the fault.
    const known = countApprovalRequests();
    await lawyer.engineFault('drop-streams');
    // After the connection is lost, the request has to be logged once more. Only then is the card
    // clicked, so the permission goes through the new connection.
    while (countApprovalRequests() === known) await pause(10);
    await button(/^允许$/).click();
    await waitForAnswer('第三次起草', '草稿已写好');

    await ask('第四次起草');
    await approvalCard().waitFor();
    await button('停止').click();
    await waitForAnswer('第四次起草', '已取消');
    assert.equal(await approvalCard().count(), 0);

    await ask('第五次起草');
    await approvalCard().waitFor();
    // Here the turn ends because the engine dies, not because the user stops it. The card must
    // disappear in this case too.
    await lawyer.engineFault('die');
    await approvalCard().waitFor({ state: 'detached' });
  });

  test('if the agent asks for permission in another case, a button opens that case', async () => {
    await ask('又一次起草');
    await approvalCard().waitFor();
    await lawyer.openFolder('李四案', { '借条.txt': '' });
    assert.equal(await approvalCard().count(), 0);
    const otherCaseButton = button('别的工作空间有事等您处理');
    const buttonBox = await otherCaseButton.boundingBox();
    const listBox = await lawyer.page.getByRole('navigation', { name: '对话列表' }).boundingBox();
    // y grows downwards, so a larger value means that the button is lower.
    assert.ok(
      buttonBox!.y > listBox!.y,
      'the button is below the list, so that the list doesn’t move under the mouse',
    );
    // The hint about the other case must not exist only in the memory of the page. After the
    // reload it has to appear again.
    await lawyer.page.reload();
    await otherCaseButton.click();
    await approvalCard().getByText('涉及《草稿.md》').waitFor();
    assert.equal(await otherCaseButton.count(), 0);
    // Answers the request, so that it isn't left waiting during the next test.
    await button('拒绝').click();
  });

  test('if the agent may change the workspace, it writes without asking', async () => {
    await lawyer.page.getByLabel('权限').selectOption('workspace-write');
    await ask('第六次起草');
    // The test clicks nothing between question and answer. If a card appeared, the wait would
    // fail.
    await waitForAnswer('第六次起草', '草稿已写好');
  });

  test('the agent’s permissions are the same after a reload', async () => {
    const { page } = lawyer;
    await page.getByLabel('权限').selectOption('workspace-write');
    await page.reload();
    // The field may be missing for a moment after the reload. The optional chaining then gives
    // undefined, and the wait continues.
    await page.waitForFunction('document.querySelector("[aria-label=权限]")?.value === "workspace-write"');
  });
});
