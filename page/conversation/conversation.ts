// A conversation that the page follows. Sends questions to the agent, and builds turns from the events of its session.
// The events don't say which question they answer, so a new turn is assigned to the oldest waiting question.
import { batch, signal } from '@preact/signals';
import {
  createDshMessageProjection,
  type DshMessageProjection,
  DSH_RESTORED_TURN_ID_PREFIX as RESTORED_PREFIX,
} from '#shared/messageProjection.ts';
import type { PromptRequest } from '#shared/protocol/agentRequests.ts';
import type { DshBridgeStreamEvent } from '#shared/protocol/bridgeTables.ts';
import { eventsOfType, isTurnEnd } from '#shared/protocol/eventFields.ts';
import { artifactKeyOf } from '#shared/protocol/index.ts';
import type { ArtifactRefDto } from '#shared/protocol/projectedEvents.ts';
import { provideModelAccess } from '../account/account.ts';
import { textIfWorkspaceOpen } from '../activeWorkspace.ts';
import { wordsForUnsentFile } from '../common/errorTexts.ts';
import { notify, notifyFailure } from '../common/notices.ts';
import { pause } from '../common/pause.ts';
import type { WaitingFile } from '../files/agentFiles.ts';
import { pinUserVersions } from '../files/userVersions.ts';
import { agentStatus, askAgent, followSession, isPromptOnWay } from '../host.ts';
import { pageEvents } from '../pageEvents.ts';
import { hasLeftWorkspace } from '../workspace/workspaces.ts';
import { announce } from './announcements.tsx';
import type { Conversations } from './conversations.ts';
import { discardUnsentConversation, keptDraftOf, saveDrafts } from './draft.ts';
import { explainIncompleteAnswer } from './ending.ts';
import { type Draft, hasQuestion } from './joinedDrafts.ts';
import { promptOf } from './prompt.ts';
import type { Question, ShownTurn, SubAgentSession } from './question.ts';
import { buildShownTurns } from './shownTurns.ts';

const RECONNECT_DELAY_MS = 500;
/** How long the engine may take to send a session's turns. Questions that have no turn by then count as lost. */
const REPLAY_LIMIT_MS = 1000;
/** The conversation is saved after these events. Sources may arrive after the end of their turn. */
const SAVE_TRIGGERS = /^(turn\.|citations\.)/;
/** How long a sign-out waits for the host, at most. */
const WITHDRAWAL_LIMIT_MS = 3000;
export const NOT_SENT = '刚才切换了工作空间，问题没有发出。它留在原来工作空间的输入框里';
const CANCELLED = '已取消发送';

export class Conversation {
  readonly isAnswering = signal(false);
  /** The ids of the conversation's tasks that are running in the cloud. */
  readonly runningCloudTasks = signal<readonly string[]>([]);
  /** Files from the agent that the user has neither saved nor refused yet. */
  readonly waitingFiles = signal<readonly WaitingFile[]>([]);
  /** The conversations of the workspace. This object also stores the turns of each conversation. */
  readonly conversations: Conversations;
  isDeleted = false;
  #isClosed = false;

  /** Settles when the stored turns have been read. Until then, nothing is saved and no question is sent. */
  #keptTurnsRead: Promise<unknown> = Promise.resolve();
  /**
   * Settles when it is known which waiting questions the engine still has. Until then, a new turn could be assigned to
   * a question that the engine has lost.
   */
  #questionsChecked: Promise<unknown> = Promise.resolve();
  readonly #sessionId = signal<string | null>(null);
  #session: Promise<string> | null = null;
  #streamLossCount = 0;
  #stopFollowing = () => {};
  /** The id of the newest turn when this object last restarted a crashed engine. */
  #newestTurnAtRestart: string | undefined;
  #projection: DshMessageProjection;
  /** Turns whose end is already known. The engine may send the end again, but it is announced only once. */
  readonly #endedTurnIds = new Set<unknown>();
  /**
   * By turn, the failure that was announced when the event stream was lost. If the turn really ends with this failure,
   * that isn't announced again.
   */
  readonly #failuresByTurn = new Map<unknown, string>();

  #questions: Question[] = [];
  /** Questions that the host doesn't have yet, each with a function that cancels the sending. */
  readonly #unsentQuestions = new Map<Question, (reason: Error) => void>();
  /** Questions that the host is passing on to the engine, which may have to start first. */
  readonly #questionsAtHost = signal<readonly Question[]>([]);
  /** True if this object has listed the conversation. The conversation leaves the list if its only question returns. */
  #isNewInList = false;
  /** Settles when the earlier questions are sent. The host accepts only one question of a conversation at a time. */
  #earlierQuestionsSent: Promise<unknown> = Promise.resolve();

  /** Increases with each change of the turns. Components that show the turns are then drawn again. */
  readonly #changeCount = signal(0);
  #cachedTurns: { changeCount: number; turns: readonly ShownTurn[] } = { changeCount: 0, turns: [] };

  /** `id` is null for a new conversation. The engine assigns an id when the session is created. */
  constructor(id: string | null, conversations: Conversations) {
    this.#sessionId.value = id;
    this.conversations = conversations;
    this.#projection = createDshMessageProjection({ sessionId: id ?? '' });
  }

  get id(): string | null {
    return this.#sessionId.value;
  }

  /** All questions with their answers, the oldest first. */
  get turns(): readonly ShownTurn[] {
    const changeCount = this.#changeCount.value;
    if (this.#cachedTurns.changeCount !== changeCount) {
      const views = this.#projection.currentViews();
      const questions = [...this.#questions, ...this.#unsentQuestions.keys()];
      this.#cachedTurns = { changeCount, turns: buildShownTurns(questions, views, this.#cachedTurns.turns) };
    }
    return this.#cachedTurns.turns;
  }

  /** The id of the running turn or, if no turn is running, of the last one. */
  get newestTurnId(): string | undefined {
    return this.#projection.streamingTurnId() ?? this.turns.findLast(({ view }) => view)?.turnId ?? undefined;
  }

  /** Makes a new conversation use an existing session: the one to which its attached files belong. */
  adoptSession(sessionId: string): void {
    if (this.id === null && this.#session === null) this.#sessionId.value = sessionId;
  }

  /** Shows the stored turns, then connects to the engine, which sends its own record of them. */
  async open(): Promise<void> {
    if (this.id === null) return;
    const reading = this.#readKeptTurns(this.id);
    this.#keptTurnsRead = reading.catch(() => {});
    this.#questionsChecked = this.#keptTurnsRead.then(() => this.#checkKeptQuestions());
    await reading.then(() => this.ensureSession());
  }

  async #readKeptTurns(id: string): Promise<void> {
    const [kept, boxDraft] = await Promise.all([this.conversations.readTurns(id), keptDraftOf(this)]);
    const turns = kept.filter((turn) => turn.turnId !== null || !hasQuestion(boxDraft, turn));
    this.#questions = turns.map(({ view, ...question }) => ({
      ...question,
      isWaiting: view ? view.status === 'streaming' : !question.isLost,
    }));
    for (const { view, turnId } of turns)
      if (view && view.status !== 'streaming') this.#endedTurnIds.add(turnId);
    this.#resetProjection(turns);
    this.#markChanged();
    // Some of the stored questions are back in the question box. Delete them from the stored turns now: once the user
    // has edited them in the box, they can't be recognised any more.
    if (turns.length < kept.length) void this.#save();
  }

  /** Opens the engine's session, follows its events, and returns its id. Waits if the engine is still starting. */
  ensureSession(): Promise<string> {
    this.#session ??= this.#keptTurnsRead
      .then(() => this.#followSession())
      .catch((error) => {
        this.#session = null;
        throw error;
      });
    return this.#session;
  }

  async #followSession(): Promise<string> {
    await this.#restartCrashedEngine();
    const request = this.id ? { sessionId: this.id } : {};
    const { sessionId } = await askAgent('createSession', request);
    this.#sessionId.value = sessionId;
    if (this.#isClosed) return sessionId;
    // After each subscription, the session's earlier events arrive again, so start with a new projection.
    this.#resetProjection(this.turns);
    // `batch` delays all effects until the event has been handled. So at the end of an answer, a listener can ask for a
    // background conversation to be followed longer before it is closed.
    this.#stopFollowing = await followSession(sessionId, (event) =>
      batch(() => this.#handleStreamEvent(event)),
    );
    if (this.#isClosed) this.#stopFollowing();
    return sessionId;
  }

  /**
   * Restarts a crashed engine, because cloud work may still have results to report. The host doesn't restart the engine
   * by itself after every crash. Tries this only once for each turn, in case the turn causes the crash.
   */
  async #restartCrashedEngine(): Promise<void> {
    const turnId = this.newestTurnId;
    if (turnId === this.#newestTurnAtRestart || (await agentStatus()) !== 'crashed') return;
    this.#newestTurnAtRestart = turnId;
    await provideModelAccess();
  }

  #resetProjection(turns: readonly ShownTurn[]): void {
    this.runningCloudTasks.value = [];
    const turnOfTask = (taskId: string) => this.turnOfTask(taskId);
    this.#projection = createDshMessageProjection({ sessionId: this.id ?? '', turnOfTask });
    for (const [index, { view, turnId }] of turns.entries())
      this.#projection.applyRestoredTerminal({ ...view, index, turnId: RESTORED_PREFIX + turnId });
  }

  /** Sends a question. The host doesn't get it if `untilAllowed` rejects or if the user cancels in time. */
  async ask(draft: Draft, untilAllowed?: Promise<unknown>): Promise<void> {
    const { text, files, choices, taskId, sentAs = crypto.randomUUID() } = draft;
    const question: Question = { text, files, choices, taskId, sentAs, turnId: null, isWaiting: true };
    // `promptOf` throws if the question is too long. Check this before the question is shown.
    promptOf(question);
    const sent = this.#send(question, draft, untilAllowed).catch(async (error) => {
      // The engine has begun to answer in spite of the error, so the question was sent.
      if (question.turnId !== null) return;
      // A question in `#questions` may already be stored with the conversation, so remove it there, too.
      if (this.#questions.includes(question)) await this.#removeQuestion(question);
      else this.#markChanged();
      throw error;
    });
    // `sent` includes the error handling above, which may take the conversation off the list. The next question must
    // wait for that, because it may add the conversation again.
    this.#earlierQuestionsSent = Promise.allSettled([this.#earlierQuestionsSent, sent]);
    this.#markChanged();
    await sent;
  }

  async #send(question: Question, draft: Draft, untilAllowed?: Promise<unknown>): Promise<void> {
    const sessionId = await this.#waitUntilReady(question, draft, untilAllowed);
    const goneFiles = (draft.goneFiles ?? []).map((name) => [name, '已不在原处'] as const);
    this.#notifyUnsentFiles(goneFiles);
    const session = this.#session;
    const prompt = { sessionId, ...promptOf(question) };
    const response = await this.#sendPrompt(question, prompt).finally(() => {
      this.#questionsAtHost.value = this.#questionsAtHost.value.filter((other) => other !== question);
    });
    // If the connection was lost while the question was being sent, check whether the engine has the question.
    if (this.#session !== session)
      this.#questionsChecked = Promise.all([this.#questionsChecked, this.#giveUpLostQuestions([question])]);
    if (!response) return;
    const unsent = response.droppedFiles.map(
      ({ displayName, message }) => [displayName, wordsForUnsentFile(message)] as const,
    );
    this.#updateQuestion(question, {
      unsentFiles: unsent.map(([name]) => name),
      unsentReasons: Object.fromEntries(unsent),
    });
    // This notice replaces the one about missing files, so it names these files again.
    this.#notifyUnsentFiles([...goneFiles, ...unsent]);
  }

  /** Returns the session's id when the question can be sent. Rejects if the user cancels the question before that. */
  async #waitUntilReady(question: Question, draft: Draft, untilAllowed?: Promise<unknown>): Promise<string> {
    const { promise: cancelled, reject } = Promise.withResolvers<never>();
    this.#unsentQuestions.set(question, reject);
    try {
      const sessionId = await Promise.race([cancelled, this.#prepare(question, draft, untilAllowed)]);
      for (const earlier of this.#questions)
        if (earlier.turnId === null && !earlier.isWaiting) earlier.isLost = true;
      this.#questions.push(question);
      return sessionId;
    } finally {
      this.#unsentQuestions.delete(question);
    }
  }

  async #prepare(question: Question, draft: Draft, untilAllowed?: Promise<unknown>): Promise<string> {
    const sessionReady = provideModelAccess().then(() => this.ensureSession());
    // Read `#questionsChecked` only after the earlier questions are sent, because they may replace it.
    const earlierQuestionsChecked = this.#earlierQuestionsSent.then(() => this.#questionsChecked);
    const listenersDone = pageEvents.questionAsked.emit(question);
    const [sessionId] = await Promise.all([
      sessionReady,
      earlierQuestionsChecked,
      untilAllowed,
      listenersDone,
    ]);
    // Since the user sent the question, more files may have been attached, and he may have saved changes in them.
    Object.assign(question, { files: await pinUserVersions(draft.files) });
    this.#markChanged();
    return sessionId;
  }

  /**
   * Sends the question to the host, and stores it with the conversation instead of the question box. There is no
   * `await` in between, so a reload of the page can't lose the question or send it twice.
   */
  async #sendPrompt(question: Question, prompt: PromptRequest) {
    // The host assigns a question to the case that is open when the question arrives.
    if (hasLeftWorkspace(this.conversations.workspaceId)) throw new Error(NOT_SENT);
    // With a new question, the engine would create the deleted session again.
    if (this.isDeleted) throw new Error(CANCELLED);
    this.#questionsAtHost.value = [...this.#questionsAtHost.value, question];
    this.#isNewInList ||= !this.conversations.find(prompt.sessionId);
    // Save in this order. If the host ends in between, the question is stored in both places, but never lost.
    this.#saveNow().catch(notifyFailure);
    this.conversations.addOrMoveToTop(prompt.sessionId, question.text).catch(notifyFailure);
    void saveDrafts();
    this.conversations.flushSaves();
    return askAgent('prompt', prompt);
  }

  /**
   * True while the host passes the question on to the engine. Meanwhile, the question is stored with its conversation,
   * and is sent even if the page closes.
   */
  isAtHost = ({ sentAs }: Draft): boolean =>
    this.#questionsAtHost.value.some((other) => other.sentAs === sentAs);

  /**
   * Removes a question that returns to the question box. If it was the only question of a new conversation, the
   * conversation also leaves the list.
   */
  async #removeQuestion(question: Question): Promise<void> {
    this.#questions = this.#questions.filter((one) => one !== question);
    this.#markChanged();
    const isEmpty = this.turns.length === this.#unsentQuestions.size;
    if (this.#isNewInList && isEmpty && !this.isDeleted) {
      this.#isNewInList = false;
      await discardUnsentConversation(this).catch(notifyFailure);
    } else await this.#save();
  }

  #handleStreamEvent(event: DshBridgeStreamEvent): void {
    pageEvents.agentNews.emit({ conversation: this, news: event }).catch(notifyFailure);
    if (event.kind !== 'events') {
      this.#questionsChecked = this.#reconnect();
      return;
    }
    const { events } = event;
    this.#projection.applyAll(events);
    for (const { turnId } of eventsOfType(events, 'turn.started')) this.#assignTurn(turnId);
    this.#changeCount.value += 1;
    for (const event of events) if (isTurnEnd(event)) this.#handleTurnEnd(event.turnId);
    this.#markChanged();
    if (events.some(({ type }) => SAVE_TRIGGERS.test(type))) this.#save();
  }

  /**
   * Assigns a new turn to the oldest waiting question. If no question is waiting, the turn belongs to a question that
   * was given up too early.
   */
  #assignTurn(turnId: string): void {
    const unansweredQuestions = this.#questions.filter(
      (question) => question.turnId === null && !question.isLost,
    );
    const question =
      this.#questions.find((known) => known.turnId === turnId) ??
      unansweredQuestions.find(({ isWaiting }) => isWaiting) ??
      unansweredQuestions[0];
    if (question?.turnId === null) announce(this, '助手开始回答');
    if (question) Object.assign(question, { turnId, isWaiting: false });
  }

  #handleTurnEnd(turnId: unknown): void {
    const turn = this.#endedTurnIds.has(turnId)
      ? undefined
      : this.turns.find((known) => known.turnId === turnId);
    this.#endedTurnIds.add(turnId);
    if (!turn) return;
    const words = explainIncompleteAnswer(turn) || '回答已写好';
    if (this.#failuresByTurn.get(turnId) === words) return;
    announce(this, words);
    pageEvents.turnEnded.emit({ conversation: this, turn }).catch(notifyFailure);
  }

  async stop(): Promise<void> {
    const turnId = this.#projection.streamingTurnId();
    const isOnWay = this.#questions.some(({ isWaiting }) => isWaiting);
    const isOnlyHere = turnId === null && this.#unsentQuestions.size > 0 && !isOnWay;
    this.#cancelSending();
    if (isOnlyHere) return;
    if (turnId) this.#projection.noteCancelRequested(turnId);
    const stopped = turnId
      ? this.#findOrAddQuestion(turnId)
      : this.#questions.find(({ isWaiting }) => isWaiting);
    if (stopped) this.#updateQuestion(stopped, { isStopped: true });
    if (this.id !== null) await askAgent('cancel', { sessionId: this.id });
  }

  /** Cancels questions that aren't sent yet, because the user has switched to another workspace. */
  cancelUnsent(): void {
    this.#cancelSending(NOT_SENT);
  }

  /**
   * Called when the user signs out. Questions that the engine doesn't have yet return to the question box. A running
   * answer isn't cancelled, because that would also cancel its work in the cloud.
   */
  async withdrawFromHost(): Promise<void> {
    this.#cancelSending();
    const isStoppable = this.#questionsAtHost.value.length > 0 && this.#projection.streamingTurnId() === null;
    const stopped = this.id && isStoppable ? askAgent('cancel', { sessionId: this.id }) : null;
    const answered = Promise.allSettled([stopped, this.#earlierQuestionsSent]);
    await Promise.race([answered, pause(WITHDRAWAL_LIMIT_MS)]);
  }

  #cancelSending(reason = CANCELLED): void {
    for (const cancel of this.#unsentQuestions.values()) cancel(new Error(reason));
  }

  /**
   * Reconnects after the event stream was lost. If the engine has ended, its waiting questions are lost. If only the
   * stream was lost, the engine still has them.
   */
  async #reconnect(): Promise<void> {
    this.#streamLossCount += 1;
    const lossCount = this.#streamLossCount;
    this.#stopFollowing();
    const sentQuestions = this.#questions.filter(
      (question) => !this.#questionsAtHost.value.includes(question),
    );
    this.#session = null;
    if ((await agentStatus()) === 'ready') this.#expectRealEnd();
    else this.#giveUp(sentQuestions);
    await pause(RECONNECT_DELAY_MS);
    if (this.#isClosed) return;
    await this.ensureSession().catch(notifyFailure);
    await this.#giveUpOnceIdle(sentQuestions, lossCount);
  }

  /**
   * When the stream is lost, the host may report the running answer as failed although it goes on. In this case, the
   * real end of the answer is still expected.
   */
  #expectRealEnd(): void {
    const newestTurn = this.turns.findLast(({ view }) => view);
    if (newestTurn?.view?.status !== 'failed') return;
    this.#endedTurnIds.delete(newestTurn.turnId);
    this.#failuresByTurn.set(newestTurn.turnId, explainIncompleteAnswer(newestTurn));
  }

  async #checkKeptQuestions(): Promise<void> {
    const waitingQuestions = this.#questions.filter(({ isWaiting }) => isWaiting);
    if (waitingQuestions.length > 0) await this.#giveUpLostQuestions(waitingQuestions);
  }

  async #giveUpLostQuestions(questions: readonly Question[]): Promise<void> {
    const lossCount = this.#streamLossCount;
    await provideModelAccess()
      .then(() => this.ensureSession())
      .catch(() => {});
    await this.#giveUpOnceIdle(questions, lossCount);
  }

  /**
   * Gives up the questions if the engine is idle and the host isn't preparing a question: in this case, the engine
   * doesn't have them. Otherwise, checks again later. If the stream is lost meanwhile, `#reconnect` checks instead.
   */
  async #giveUpOnceIdle(questions: readonly Question[], lossCount: number): Promise<void> {
    if (this.#isClosed || !questions.some(({ isWaiting }) => isWaiting)) return;
    if (this.#streamLossCount !== lossCount) {
      await this.#questionsChecked;
      return;
    }
    const isOnWay = this.id !== null && (await isPromptOnWay(this.id));
    const wasIdle = await this.#isIdleAfterWait();
    const isIdle = await this.#isIdleAfterWait();
    // The engine is also idle for a moment between two turns, so check twice.
    if (wasIdle && isIdle && !isOnWay && this.#streamLossCount === lossCount) {
      this.#giveUp(questions);
      return;
    }
    const givenUp = this.#giveUpOnceIdle(questions, lossCount);
    if (isIdle) await givenUp;
  }

  async #isIdleAfterWait(): Promise<boolean> {
    await pause(REPLAY_LIMIT_MS / 2);
    return this.#projection.streamingTurnId() === null;
  }

  #giveUp(questions: readonly Question[]): void {
    for (const question of questions) {
      const wasWaiting = question.isWaiting;
      question.isWaiting = false;
      if (wasWaiting) announce(this, explainIncompleteAnswer({ ...question, view: null }));
    }
    this.#markChanged();
  }

  /**
   * Adds a file to the question of the turn. The host sends all files again whenever the page follows the session, so a
   * file that is already known stays where it is.
   */
  addAgentFile(file: ArtifactRefDto, turnId?: string): void {
    const isKnown = this.#questions.some(({ agentFiles }) =>
      agentFiles?.some((other) => artifactKeyOf(other) === artifactKeyOf(file)),
    );
    const question = isKnown ? null : this.#findOrAddQuestion(turnId);
    if (question) this.#updateQuestion(question, { agentFiles: [...(question.agentFiles ?? []), file] });
  }

  /** Removes a file from its question. Settles when this is saved. */
  removeAgentFile(file: ArtifactRefDto): Promise<void> {
    for (const question of this.#questions)
      question.agentFiles = question.agentFiles?.filter(
        (other) => artifactKeyOf(other) !== artifactKeyOf(file),
      );
    this.#markChanged();
    return this.#save();
  }

  turnOfTask(taskId: string): string | undefined {
    return this.#questions.find(({ cloudTasks }) => cloudTasks?.includes(taskId))?.turnId ?? undefined;
  }

  /** Assigns a cloud task to a turn. A task that already belongs to a turn stays there. */
  addCloudTask(taskId: string, turnId?: string): void {
    const question = this.turnOfTask(taskId) === undefined ? this.#findOrAddQuestion(turnId) : null;
    if (question) this.#updateQuestion(question, { cloudTasks: [...(question.cloudTasks ?? []), taskId] });
  }

  hasRunningTaskFor = ({ cloudTasks }: Pick<Question, 'cloudTasks'>): boolean =>
    this.runningCloudTasks.value.some((taskId) => cloudTasks?.includes(taskId));

  markTaskWithoutResult(taskId: string, words: string): void {
    const question = this.#questions.find(({ cloudTasks }) => cloudTasks?.includes(taskId));
    if (question)
      this.#updateQuestion(question, { undoneTasks: { ...question.undoneTasks, [taskId]: words } });
  }

  /** Removes the message of `markTaskWithoutResult`, because the result has arrived after all. */
  markTaskWithResult(taskId: string): void {
    const question = this.#questions.find(({ undoneTasks }) => undoneTasks?.[taskId] !== undefined);
    if (!question) return;
    const { [taskId]: _, ...undoneTasks } = question.undoneTasks ?? {};
    this.#updateQuestion(question, { undoneTasks });
  }

  /** Assigns new sub-agents to the newest turn. */
  addSubAgents(runs: readonly SubAgentSession[]): void {
    const knownSessionIds = new Set(
      this.#questions.flatMap(({ subAgents = [] }) => subAgents.map(({ subSessionId }) => subSessionId)),
    );
    const added = runs
      .filter(({ subSessionId }) => !knownSessionIds.has(subSessionId))
      .map(({ callId, subSessionId }) => ({ callId, subSessionId }));
    const question = added.length > 0 ? this.#findOrAddQuestion() : null;
    if (question) this.#updateQuestion(question, { subAgents: [...(question.subAgents ?? []), ...added] });
  }

  #updateQuestion(question: Question, changes: Partial<Question>): void {
    Object.assign(question, changes);
    this.#markChanged();
    this.#save();
  }

  /** Returns the question of a turn, by default of the newest. If the turn has no question, adds one without text. */
  #findOrAddQuestion(turnId = this.newestTurnId) {
    if (!turnId) return null;
    const knownQuestion = this.#questions.find((question) => question.turnId === turnId);
    if (knownQuestion) return knownQuestion;
    const question: Question = { text: '', files: [], turnId, isWaiting: false };
    this.#questions.push(question);
    return question;
  }

  /** Stops following the session. A running answer continues, and is shown when the conversation is opened again. */
  close(): void {
    this.#isClosed = true;
    this.#stopFollowing();
  }

  /** Called when the conversation is deleted. Nothing that still arrives is saved. */
  discard(): void {
    this.isDeleted = true;
    this.#cancelSending();
    this.close();
  }

  #markChanged(): void {
    this.#changeCount.value += 1;
    this.isAnswering.value =
      this.#projection.streamingTurnId() !== null ||
      this.#questions.some(({ isWaiting }) => isWaiting) ||
      this.#unsentQuestions.size > 0;
  }

  #save(): Promise<void> {
    return this.#keptTurnsRead.then(() => this.#saveNow()).catch(notifyFailure);
  }

  /** Saves the turns without the unsent questions at the end of the list. Those are stored with the question box. */
  async #saveNow(): Promise<void> {
    const sentTurns = this.turns.slice(0, this.turns.length - this.#unsentQuestions.size);
    if (this.id && !this.isDeleted) await this.conversations.keepTurns(this.id, sentTurns);
  }

  #notifyUnsentFiles(files: readonly (readonly [name: string, reason: string])[]): void {
    if (files.length === 0) return;
    const fileList = files.map(([name, reason]) => `《${name}》：${reason}`).join('；');
    const elsewhere = '刚才的问题有些文件没有附上，请回到那个工作空间查看';
    notify(textIfWorkspaceOpen(this.conversations.workspaceId, `没有附上${fileList}`, elsewhere));
  }
}
