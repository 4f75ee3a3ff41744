// Tests what happens to questions and answers if the engine, the connection to the engine, the model or the computer
// fails, and that no engine is left running. Needs `npm run build` first.
import assert from 'node:assert/strict';
import { after, afterEach, before, describe, test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import type { StandInBackend } from '../dev/backend/backend.ts';
import { LAUNCH_FAULTS_ENV } from '../dev/engine/faults.ts';
import { ClickedPage, LAST_WORDS } from './clickedPage.ts';

const INTERRUPTED = '本轮回答中断，可点击重新生成重试';

describe('failures of the engine', () => {
  let lawyer: ClickedPage;
  let backend: StandInBackend;
  let page: Page;

  const button = (name: string | RegExp) => lawyer.button(name);
  const turn = (question: string) => lawyer.turn(question);
  const ask = (question: string) => lawyer.ask(question);
  const waitForText = (place: Locator, text: string) => place.getByText(text).waitFor();
  /** Returns the latest announcements for screen readers. */
  const announcements = () => page.locator('.unseen[role=status] p').allInnerTexts();

  before(async () => {
    lawyer = await ClickedPage.open('林律师');
    ({ backend, page } = lawyer);
  });
  // If a test has failed, the model's answer may still be held back. The next tests need a model that answers.
  afterEach(() => backend.models.letGo());
  after(() => lawyer.close());

  test('if the engine dies in the middle of an answer, only this answer is lost', async () => {
    backend.models.hold();
    await ask('时效怎么算？');
    await waitForText(turn('时效怎么算'), '关于“');
    await lawyer.engineFault('die');
    await waitForText(turn('时效怎么算'), INTERRUPTED);

    backend.models.letGo();
    await ask('还能继续吗？');
    await waitForText(turn('还能继续吗'), LAST_WORDS);
    // By now, the new engine has sent its record of the conversation. The notice must still be on the page.
    await waitForText(turn('时效怎么算'), INTERRUPTED);
  });

  test('a question that was lost with the engine never gets the answer to a later one', async () => {
    backend.models.hold();
    await ask('先答这个');
    await waitForText(turn('先答这个'), '关于“');
    await lawyer.engineFault('die-with-queue');
    await ask('管辖在哪里？');
    await waitForText(turn('管辖在哪里'), INTERRUPTED);

    backend.models.letGo();
    await page.reload();
    await button('时效怎么算？').click();
    await turn('管辖在哪里').waitFor();
    await ask('证据够不够？');
    await waitForText(turn('证据够不够'), LAST_WORDS);
    await waitForText(turn('管辖在哪里'), INTERRUPTED);
  });

  test('answers continue if only the connection to the engine is lost', async () => {
    backend.models.hold();
    await ask('先说合同');
    await waitForText(turn('先说合同'), '关于“');
    await ask('再说担保');
    await turn('再说担保').waitFor();
    await lawyer.isHeard();
    const interruptionNotice = turn('先说合同').getByText(INTERRUPTED);
    while (!(await interruptionNotice.isVisible())) await lawyer.engineFault('drop-streams');
    await interruptionNotice.waitFor({ state: 'detached' });
    await ask('最后说利息');
    await turn('最后说利息').waitFor();
    backend.models.letGo();
    for (const question of ['先说合同', '再说担保', '最后说利息']) {
      await waitForText(turn(question), `关于“${question}`);
      await waitForText(turn(question), LAST_WORDS);
    }
    assert.deepEqual(await announcements(), ['回答已写好', '助手开始回答', '回答已写好']);
  });

  test('if the model fails, the user gets a message that he understands', async () => {
    backend.models.options.refusals.push(400);
    await ask('能否上诉？');
    const failure = '服务暂时不可用，请稍后重试';
    await waitForText(turn('能否上诉'), failure);
    // After a lost connection, the engine reports the old failure again. The page mustn't announce it a second time.
    await lawyer.engineFault('drop-streams');
    backend.models.hold();
    await ask('判决何时生效？');
    await waitForText(turn('判决何时生效'), '关于“');
    assert.deepEqual(await announcements(), ['助手开始回答', failure, '助手开始回答']);
    backend.models.letGo();
    await waitForText(turn('判决何时生效'), LAST_WORDS);
    backend.models.options.refusals.push('no-answer', 'no-answer', 'no-answer');
    await ask('上诉期多长？');
    await waitForText(turn('上诉期多长'), '网络异常，请检查网络后重试');
  });

  test('an answer that ended in a power cut is shown as interrupted', async () => {
    await button('新对话').click();
    backend.models.hold();
    await ask('合同有效吗？');
    await waitForText(turn('合同有效吗'), '关于“');
    // Pauses the host before the engine ends. So the host doesn't notice the engine's end, as in a power cut.
    const hostPid = await lawyer.application.run(() => process.pid);
    process.kill(hostPid, 'SIGSTOP');
    await lawyer.engineFault('die');
    process.kill(hostPid, 'SIGKILL');
    await lawyer.application[Symbol.asyncDispose]();
    backend.models.letGo();
    await lawyer.start();
    ({ page } = lawyer);
    await button('合同有效吗').click();
    await waitForText(turn('合同有效吗'), INTERRUPTED);
    await ask('还在吗？');
    await waitForText(turn('还在吗'), LAST_WORDS);
    await waitForText(turn('合同有效吗'), INTERRUPTED);
  });

  test('quitting leaves no engine behind', async () => {
    await ask('你好');
    await waitForText(turn('你好'), LAST_WORDS);
    const address = lawyer.engineAddress();
    assert.ok((await fetch(address)).status);
    await lawyer.application.run(({ app }) => app.quit());
    assert.equal(await lawyer.application.exited, 0);
    await assert.rejects(fetch(address));
  });
});

test('an engine that has survived a killed application is ended by the next start', async (t) => {
  process.env[LAUNCH_FAULTS_ENV] = 'outlive-host';
  const lawyer = await ClickedPage.open('林律师');
  t.after(async () => {
    delete process.env[LAUNCH_FAULTS_ENV];
    // This engine goes on if its host is killed. So the application must quit normally, which ends the engine.
    await lawyer.application.run(({ app }) => app.quit()).catch(() => {});
    await lawyer.application.exited;
    await lawyer.close();
  });
  await lawyer.ask('你好');
  await lawyer.turn('你好').getByText(LAST_WORDS).waitFor();
  const leftoverAddress = lawyer.engineAddress();
  process.kill(await lawyer.application.run(() => process.pid), 'SIGKILL');
  await lawyer.application[Symbol.asyncDispose]();
  assert.ok((await fetch(leftoverAddress)).status, 'the engine has survived the application');
  await lawyer.start();
  await lawyer.ask('还在吗？');
  await lawyer.turn('还在吗？').getByText(LAST_WORDS).waitFor();
  await assert.rejects(fetch(leftoverAddress));
});
