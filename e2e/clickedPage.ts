// For tests that use the page as a lawyer does. Runs the built application with the stand-ins and new user data. A
// restart keeps the data.
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Locator, Page } from 'playwright-core';
import type { BackendOptions, StandInBackend } from '../dev/backend/backend.ts';
import { startStandIns } from '../dev/standIns.ts';
import { type Application, launchApplication } from './application.ts';

/** The scripted model ends its answers with this sentence, except answers to tasks that it knows. */
export const LAST_WORDS = '想得到真正的回答，请接入真正的模型：README 里写着怎样设置 MODEL_URL。';

export class ClickedPage {
  readonly folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'hollarvine-test-')));
  readonly backend: StandInBackend;
  application!: Application;
  readonly #settings: Record<string, string>;

  /** Starts the application and signs in as the user. */
  static async open(userName: string, backendOptions?: BackendOptions): Promise<ClickedPage> {
    const { backend, settings } = await startStandIns(backendOptions);
    const clickedPage = new ClickedPage(backend, settings);
    try {
      await clickedPage.start();
      await clickedPage.signIn(userName);
      return clickedPage;
    } catch (error) {
      // Ends the application, because the test process would otherwise wait for it forever.
      await clickedPage.close();
      throw error;
    }
  }

  private constructor(backend: StandInBackend, settings: Record<string, string>) {
    this.backend = backend;
    // The engine works in a subfolder of the temporary folder, and the host empties this subfolder. So each test needs
    // its own temporary folder.
    const temporaryFolder = path.join(this.folder, 'temporary');
    mkdirSync(temporaryFolder);
    this.#settings = { ...settings, TMPDIR: temporaryFolder };
  }

  get page(): Page {
    return this.application.page;
  }

  async start(): Promise<void> {
    const userDataDir = path.join(this.folder, 'user');
    this.application = await launchApplication({ userDataDir, env: this.#settings });
  }

  /**
   * Signs in on the start page. On a busy machine, the page may fail to reach the service. In this case, clicks the
   * button to reconnect.
   */
  async signIn(userName: string): Promise<void> {
    const questionBox = this.page.getByLabel('问题');
    const nextButton = this.button(new RegExp(`以${userName}登录|重新连接`));
    await nextButton.waitFor();
    while (!(await questionBox.isVisible())) {
      // The button disappears while the service answers. Wait for that: a second click would send a second request.
      const pressedButton = await nextButton.elementHandle();
      await pressedButton?.click();
      await pressedButton?.waitForElementState('hidden');
      await questionBox.or(nextButton).waitFor();
    }
  }

  /** Quits the application as a user does, and starts it again. */
  async restart(): Promise<void> {
    await this.isHeard();
    await this.application.run(({ app }) => app.quit());
    await this.application.exited;
    await this.start();
  }

  async close(): Promise<void> {
    await this.application?.[Symbol.asyncDispose]();
    await this.backend.close();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 });
  }

  button(name: string | RegExp): Locator {
    return this.page.getByRole('button', { name });
  }

  /** Returns the part of the page with this question and its answer. */
  turn(question: string): Locator {
    return this.page.getByRole('article').filter({ hasText: question });
  }

  async ask(question: string): Promise<void> {
    await this.page.getByLabel('问题').fill(question);
    await this.page.keyboard.press('Enter');
  }

  /** Waits until the question box contains exactly this text. */
  async holds(text: string): Promise<void> {
    await this.page.waitForFunction(
      `document.querySelector('[aria-label=问题]')?.value === ${JSON.stringify(text)}`,
    );
  }

  /**
   * Types letters like an input method for Chinese, which later replaces them with a word. Returns a function that
   * inserts the word.
   */
  async startComposition(letters: string): Promise<(word: string) => Promise<unknown>> {
    const cdpSession = await this.page.context().newCDPSession(this.page);
    const end = letters.length;
    await cdpSession.send('Input.imeSetComposition', {
      text: letters,
      selectionStart: end,
      selectionEnd: end,
    });
    return (word) => cdpSession.send('Input.insertText', { text: word });
  }

  /**
   * Allows what the open permission card asks for. Waits until the card has disappeared, so that the next call doesn't
   * click the same card.
   */
  async allow(): Promise<void> {
    const card = await this.button(/^允许$/).elementHandle();
    await card?.click();
    await card?.waitForElementState('hidden');
  }

  /** Chooses an item from the menu of a conversation. Returns the conversation's entry in the list. */
  async chooseFor(title: string, item: string): Promise<Locator> {
    const entry = this.page.locator('.entry').filter({ hasText: title });
    await entry.hover();
    await entry.getByRole('button', { name: '更多' }).click();
    await this.button(item).click();
    return entry;
  }

  /** Chooses an item from the menu of the open case. */
  async chooseForCase(item: string): Promise<void> {
    await this.page.locator('.row').getByRole('button', { name: '更多' }).click();
    await this.page.getByText(item, { exact: true }).click();
  }

  /** Deletes a conversation permanently, and confirms this when the page asks. */
  async deleteConversation(title: string): Promise<void> {
    const entry = await this.chooseFor(title, '永久删除');
    await this.page.getByRole('status').getByRole('button', { name: '永久删除' }).click();
    await entry.waitFor({ state: 'detached' });
  }

  /** Creates a folder with these files and opens it as the workspace. Returns its path. */
  async openFolder(name: string, files: Record<string, string | Uint8Array>): Promise<string> {
    const chosen = path.join(this.folder, name);
    mkdirSync(chosen);
    for (const [file, content] of Object.entries(files)) writeFileSync(path.join(chosen, file), content);
    await this.answerDialog({ canceled: false, filePaths: [chosen] });
    await this.button('选择另一个文件夹').click();
    for (const file of Object.keys(files)) await this.button(new RegExp(file)).waitFor();
    return chosen;
  }

  /** Attaches a file to the question: the first one whose name or text contains these words. */
  async attach(nameOrText: string): Promise<void> {
    await this.button(new RegExp(nameOrText)).first().click();
    await this.button('附到对话').click();
    await this.button('返回').click();
  }

  async drop(place: Locator, files: Record<string, string>): Promise<void> {
    const dataTransfer = await this.page.evaluateHandle(`((files) => {
      const transfer = new DataTransfer();
      for (const [name, text] of Object.entries(files)) transfer.items.add(new File([text], name));
      return transfer;
    })(${JSON.stringify(files)})`);
    await place.dispatchEvent('drop', { dataTransfer });
  }

  /**
   * Delays the host's responses to requests on these channels, in milliseconds. Replaces all earlier delays, but
   * responses that are already waiting stay delayed.
   */
  answerLate(delaysByChannel: Readonly<Record<string, number>> = {}): Promise<void> {
    return this.application.run(({ lateAnswers }, given) => {
      lateAnswers.clear();
      for (const [channel, ms] of Object.entries(given)) lateAnswers.set(channel, ms);
    }, delaysByChannel);
  }

  /** Waits until the host has received everything that the page has sent so far. */
  async isHeard(): Promise<void> {
    await this.page.evaluate('hollarvineDesktop.localWorkspace.isAvailable()');
  }

  /** Prepares the answer to the next dialog of the system. Call this before the dialog opens. */
  answerDialog(answer: object): Promise<void> {
    return this.application.run(({ desk }, given) => void desk.answers.push(given), answer);
  }

  /**
   * Returns the folders in which the engine saves its sessions, one for each session. The paths are relative to
   * `folder`.
   */
  sessionFolders(): string[] {
    const all = readdirSync(this.folder, { recursive: true, encoding: 'utf8' });
    return all.filter((file) => /dshs_[^/]+$/.test(file));
  }

  /** Returns the URL of the engine that was started last. */
  engineAddress(): string {
    const addresses = this.application.output().match(/(?<=dsh web: )http:\/\/127\.0\.0\.1:\d+/g);
    if (!addresses) throw new Error('No engine was started.');
    return addresses.at(-1)!;
  }

  /** Makes the engine fail in this way. For the possible faults, see dev/engine/faults.ts. */
  async engineFault(fault: string): Promise<void> {
    await fetch(`${this.engineAddress()}/faults`, { method: 'POST', body: fault }).catch(() => {});
  }
}
