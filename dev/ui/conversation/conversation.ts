// One open conversation: questions go to the agent, and the events of its session come back as turns. The events name
// no question, so the page puts them together: a turn that starts answers the oldest question that waits.

import { batch, signal } from '@preact/signals';
import {
  createDshMessageProjection,
  type DshMessageProjection,
  DSH_RESTORED_TURN_ID_PREFIX as RESTORED_PREFIX,
} from '../../../src/services/dsh/messageProjection.ts';
import type { PromptRequest } from '../../../src/services/dsh/protocol/agentRequests.ts';
import type { DshBridgeStreamEvent } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { eventsOfType, isTurnEnd } from '../../../src/services/dsh/protocol/eventFields.ts';
import { artifactKeyOf } from '../../../src/services/dsh/protocol/index.ts';
import type { ArtifactRefDto } from '../../../src/services/dsh/protocol/projectedEvents.ts';
import { provideModelAccess } from '../account/account.ts';
import { textForWorkspace } from '../desk.ts';
import { wordsForUnsentFile } from '../failures.ts';
import type { WaitingFile } from '../files/agentFiles.ts';
import { withOwnVersions } from '../files/ownVersions.ts';
import { agentStatus, askAgent, followSession, isPromptOnWay } from '../host.ts';
import { notify, notifyFailure } from '../notices.ts';
import { pageEvents } from '../occasions.ts';
import { pause } from '../pause.ts';
import { hasLeftWorkspace } from '../workspace/workspaces.ts';
import { announce } from './answerNews.tsx';
import type { Conversations } from './conversations.ts';
import { draftOf, saveDrafts, unlistConversation } from './draft.ts';
import { endingOf } from './ending.ts';
import { type Draft, hasQuestion } from './joinedDrafts.ts';
import { promptOf } from './prompt.ts';
import type { Question, ShownTurn, SubAgentSession } from './question.ts';
import { buildShownTurns } from './shownTurns.ts';

const RECONNECT_DELAY_MS = 500;
/** The engine tells of a session's turns at once; what it doesn't know by then, it has lost. */
const REPLAY_LIMIT_MS = 1000;
/** Sources also come after their turn's end. */
const SAVED_EVENT_TYPES = /^(turn\.|citations\.)/;
/** Whoever signs out waits no longer for a host that is busy. */
const WITHDRAWAL_LIMIT_MS = 3000;
export const NOT_SENT = '刚才切换了工作空间，问题没有发出。它留在原来工作空间的输入框里';
const CANCELLED = '已取消发送';

export class Conversation {
  readonly isAnswering = signal(false);
  /** In the cloud, for whatever turn. Whoever follows the session is told of them. */
  readonly runningCloudTasks = signal<readonly string[]>([]);
  /** Those of the agent about which the user hasn't decided. */
  readonly waitingFiles = signal<readonly WaitingFile[]>([]);
  /** Those of its workspace, among which it is kept. */
  readonly conversations: Conversations;
  isDeleted = false;
  #isClosed = false;

  /** Settles once what was kept of it is there. Before that, nothing is kept anew, and no question is sent. */
  #keptTurnsRead: Promise<unknown> = Promise.resolve();
  /** Settles once it is known which of the kept questions wait at the engine: a lost one would get the next answer. */
  #questionsChecked: Promise<unknown> = Promise.resolve();
  readonly #sessionId = signal<string | null>(null);
  #session: Promise<string> | null = null;
  /** How often the session's stream was lost. */
  #streamLosses = 0;
  #stopFollowing = () => {};
  /** The newest answer when the page last had the engine started. */
  #engineStartedFor: string | undefined;
  #projection: DshMessageProjection;
  /** Turns whose end is known, and isn't news when the engine tells it again. */
  readonly #endedTurnIds = new Set<unknown>();
  /** By turn, how an answer had failed that stood last when the stream was lost. */
  readonly #failuresByTurn = new Map<unknown, string>();

  #questions: Question[] = [];
  /** Later ones, which the host doesn't have yet, each with the way to take it back. */
  readonly #unsentQuestions = new Map<Question, (reason: Error) => void>();
  /** Those on their way to the engine, which the host may be starting for them. */
  readonly #questionsAtHost = signal<readonly Question[]>([]);
  /** Since its first question was sent from here. */
  #isNewInList = false;
  /** The host takes one question of a conversation after the other, and refuses one that comes too soon. */
  #earlierQuestionsSent: Promise<unknown> = Promise.resolve();

  /** Goes up with every change, and whoever has asked for the turns asks anew. */
  readonly #changeCount = signal(0);
  #cachedTurns: { changeCount: number; turns: readonly ShownTurn[] } = { changeCount: 0, turns: [] };

  /** A new conversation has no id until the first question. */
  constructor(id: string | null, conversations: Conversations) {
    this.#sessionId.value = id;
    this.conversations = conversations;
    this.#projection = createDshMessageProjection({ sessionId: id ?? '' });
  }

  get id(): string | null {
    return this.#sessionId.value;
  }

  /** In the order in which they were asked. */
  get turns(): readonly ShownTurn[] {
    const changeCount = this.#changeCount.value;
    if (this.#cachedTurns.changeCount !== changeCount) {
      const views = this.#projection.currentViews();
      const questions = [...this.#questions, ...this.#unsentQuestions.keys()];
      this.#cachedTurns = { changeCount, turns: buildShownTurns(questions, views, this.#cachedTurns.turns) };
    }
    return this.#cachedTurns.turns;
  }

  /** The turn that is being answered, else the last one that was. */
  get newestTurnId(): string | undefined {
    return this.#projection.streamingTurnId() ?? this.turns.findLast(({ view }) => view)?.turnId ?? undefined;
  }

  /** For a new conversation: the session with which the files lie that were dropped into it before. */
  adoptSession(sessionId: string): void {
    if (this.id === null && this.#session === null) this.#sessionId.value = sessionId;
  }

  /** Shows what was kept, then follows the engine's own record. */
  async open(): Promise<void> {
    if (this.id === null) return;
    const reading = this.#readKeptTurns(this.id);
    this.#keptTurnsRead = reading.catch(() => {});
    this.#questionsChecked = this.#keptTurnsRead.then(() => this.#checkKeptQuestions());
    await reading.then(() => this.ensureSession());
  }

  async #readKeptTurns(id: string): Promise<void> {
    const [kept, inBox] = await Promise.all([this.conversations.readTurns(id), draftOf(this)]);
    const turns = kept.filter((turn) => turn.turnId !== null || !hasQuestion(inBox, turn));
    this.#questions = turns.map(({ view, ...question }) => ({
      ...question,
      isWaiting: view ? view.status === 'streaming' : !question.isLost,
    }));
    for (const { view, turnId } of turns)
      if (view && view.status !== 'streaming') this.#endedTurnIds.add(turnId);
    this.#resetProjection(turns);
    this.#markChanged();
    // It may be changed in the box, and isn't found there any more.
    if (turns.length < kept.length) void this.#save();
  }

  /** The engine's session, followed. It waits for an engine that is still starting. */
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
    const known = this.id ? { sessionId: this.id } : {};
    const { sessionId } = await askAgent('createSession', known);
    this.#sessionId.value = sessionId;
    if (this.#isClosed) return sessionId;
    // Each subscription tells the session from its beginning.
    this.#resetProjection(this.turns);
    // As one change: whoever hears of an answer's end may want the conversation followed a little longer.
    this.#stopFollowing = await followSession(sessionId, (event) =>
      batch(() => this.#handleStreamEvent(event)),
    );
    if (this.#isClosed) this.#stopFollowing();
    return sessionId;
  }

  /**
   * The host does so by itself after the first loss only, and work in the cloud may still have something to tell. Once for
   * each answer: one may be what the engine fails on.
   */
  async #restartCrashedEngine(): Promise<void> {
    const answer = this.newestTurnId;
    if (answer === this.#engineStartedFor || (await agentStatus()) !== 'crashed') return;
    this.#engineStartedFor = answer;
    await provideModelAccess();
  }

  #resetProjection(turns: readonly ShownTurn[]): void {
    this.runningCloudTasks.value = [];
    const turnOfTask = (taskId: string) => this.turnOfTask(taskId);
    this.#projection = createDshMessageProjection({ sessionId: this.id ?? '', turnOfTask });
    for (const [index, { view, turnId }] of turns.entries())
      this.#projection.applyRestoredTerminal({ ...view, index, turnId: RESTORED_PREFIX + turnId });
  }

  /** Where `mayAsk` fails, or the user takes the question back before, the host never hears of it. */
  async ask(draft: Draft, untilAllowed?: Promise<unknown>): Promise<void> {
    const { text, files, choices, taskId, sentAs = crypto.randomUUID() } = draft;
    const question: Question = { text, files, choices, taskId, sentAs, turnId: null, isWaiting: true };
    // What is too long is refused at once.
    promptOf(question);
    const sent = this.#send(question, draft, untilAllowed).catch(async (error) => {
      // It reached the engine all the same, and is answered here.
      if (question.turnId !== null) return;
      // One that the host never had was kept nowhere, and needn't wait for a slow disk.
      if (this.#questions.includes(question)) await this.#removeQuestion(question);
      else this.#markChanged();
      throw error;
    });
    // The next one may list the conversation anew, and has to find it taken off then.
    this.#earlierQuestionsSent = Promise.allSettled([this.#earlierQuestionsSent, sent]);
    this.#markChanged();
    await sent;
  }

  async #send(question: Question, draft: Draft, untilAllowed?: Promise<unknown>): Promise<void> {
    const sessionId = await this.#waitUntilReady(question, draft, untilAllowed);
    const gone = (draft.goneFiles ?? []).map((name) => [name, '已不在原处'] as const);
    this.#notifyUnsentFiles(gone);
    const session = this.#session;
    const prompt = { sessionId, ...promptOf(question) };
    const answer = await this.#sendPrompt(question, prompt).finally(() => {
      this.#questionsAtHost.value = this.#questionsAtHost.value.filter((other) => other !== question);
    });
    // Either engine may have taken it, the one that has gone or the next.
    if (this.#session !== session)
      this.#questionsChecked = Promise.all([this.#questionsChecked, this.#checkQuestions([question])]);
    if (!answer) return;
    const unsent = answer.droppedFiles.map(
      ({ displayName, message }) => [displayName, wordsForUnsentFile(message)] as const,
    );
    this.#updateQuestion(question, {
      unsentFiles: unsent.map(([name]) => name),
      unsentReasons: Object.fromEntries(unsent),
    });
    // There is room for one notice.
    this.#notifyUnsentFiles([...gone, ...unsent]);
  }

  /** Gives the session once it can take the question. The user may take it back before. */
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
    // The earlier one may have left something to settle, too.
    const earlierQuestionsChecked = this.#earlierQuestionsSent.then(() => this.#questionsChecked);
    const listenersDone = pageEvents.questionAsked.emit(question);
    const [sessionId] = await Promise.all([
      sessionReady,
      earlierQuestionsChecked,
      untilAllowed,
      listenersDone,
    ]);
    // Since he asked, more files may have come, and he may have gone on writing in them.
    Object.assign(question, { files: await withOwnVersions(draft.files) });
    this.#markChanged();
    return sessionId;
  }

  /**
   * In one go it leaves its box, is kept and listed here, and goes to the host: wherever the page is loaded anew, it stands in
   * one of the two places, and the host has it only where it stands here.
   */
  async #sendPrompt(question: Question, prompt: PromptRequest) {
    // The host takes a question for the case that is open when it comes.
    if (hasLeftWorkspace(this.conversations.workspaceId)) throw new Error(NOT_SENT);
    // Its record would begin anew.
    if (this.isDeleted) throw new Error(CANCELLED);
    this.#questionsAtHost.value = [...this.#questionsAtHost.value, question];
    this.#isNewInList ||= !this.conversations.find(prompt.sessionId);
    // In this order: a host that ends between two of them leaves it in both places, and never in none.
    this.#saveNow().catch(notifyFailure);
    this.conversations.addOrMoveToTop(prompt.sessionId, question.text).catch(notifyFailure);
    void saveDrafts();
    this.conversations.flushSaves();
    return askAgent('prompt', prompt);
  }

  /** From then on it is kept here, and the host sees to it, whatever becomes of the page. */
  isAtHost = ({ sentAs }: Draft): boolean =>
    this.#questionsAtHost.value.some((other) => other.sentAs === sentAs);

  /** For one that comes back. Without others, the conversation leaves the list. */
  async #removeQuestion(question: Question): Promise<void> {
    this.#questions = this.#questions.filter((one) => one !== question);
    this.#markChanged();
    const isEmpty = this.turns.length === this.#unsentQuestions.size;
    if (this.#isNewInList && isEmpty && !this.isDeleted) {
      this.#isNewInList = false;
      await unlistConversation(this).catch(notifyFailure);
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
    for (const { turnId } of eventsOfType(events, 'turn.started')) this.#beginTurn(turnId);
    this.#changeCount.value += 1;
    // Before it counts as finished: whoever hears of it may want it to be followed a while longer.
    for (const event of events) if (isTurnEnd(event)) this.#reportEnd(event.turnId);
    this.#markChanged();
    if (events.some(({ type }) => SAVED_EVENT_TYPES.test(type))) this.#save();
  }

  /** Where no question waits, the turn is of one that was given up too soon. */
  #beginTurn(turnId: string): void {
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

  #reportEnd(turnId: unknown): void {
    const turn = this.#endedTurnIds.has(turnId)
      ? undefined
      : this.turns.find((known) => known.turnId === turnId);
    this.#endedTurnIds.add(turnId);
    if (!turn) return;
    const words = endingOf(turn) || '回答已写好';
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
    const stopped = turnId ? this.#questionOf(turnId) : this.#questions.find(({ isWaiting }) => isWaiting);
    if (stopped) this.#updateQuestion(stopped, { isStopped: true });
    if (this.id !== null) await askAgent('cancel', { sessionId: this.id });
  }

  /** For a workspace that is left: its questions can't be sent any more, and the user learns it at once. */
  cancelUnsent(): void {
    this.#cancelSending(NOT_SENT);
  }

  /**
   * For a user who signs out: what the engine doesn't have by then is in the question box again, and all else stays here. A
   * running answer isn't cancelled, because its work in the cloud would go with it.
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

  /** Where the engine has gone, what waited there went with it. Where only the stream was lost, all of that goes on. */
  async #reconnect(): Promise<void> {
    this.#streamLosses += 1;
    const losses = this.#streamLosses;
    this.#stopFollowing();
    const sent = this.#questions.filter((question) => !this.#questionsAtHost.value.includes(question));
    this.#session = null;
    if ((await agentStatus()) === 'ready') this.#expectRealEnd();
    else this.#giveUp(sent);
    await pause(RECONNECT_DELAY_MS);
    if (this.#isClosed) return;
    await this.ensureSession().catch(notifyFailure);
    await this.#giveUpOnceIdle(sent, losses);
  }

  /** The host may have called the running answer broken off. Then its real end is still to be told, which is another one. */
  #expectRealEnd(): void {
    const newest = this.turns.findLast(({ view }) => view);
    if (newest?.view?.status !== 'failed') return;
    this.#endedTurnIds.delete(newest.turnId);
    this.#failuresByTurn.set(newest.turnId, endingOf(newest));
  }

  async #checkKeptQuestions(): Promise<void> {
    const waiting = this.#questions.filter(({ isWaiting }) => isWaiting);
    if (waiting.length > 0) await this.#checkQuestions(waiting);
  }

  async #checkQuestions(questions: readonly Question[]): Promise<void> {
    const losses = this.#streamLosses;
    await provideModelAccess()
      .then(() => this.ensureSession())
      .catch(() => {});
    await this.#giveUpOnceIdle(questions, losses);
  }

  /**
   * Settles once it is known whether the engine has them. While it answers, others may wait there for their turn. The host
   * may still be reading files for one that was sent before the page was loaded anew. Where the stream was lost since, they
   * are settled with all others.
   */
  async #giveUpOnceIdle(questions: readonly Question[], losses: number): Promise<void> {
    if (this.#isClosed || !questions.some(({ isWaiting }) => isWaiting)) return;
    if (this.#streamLosses !== losses) {
      await this.#questionsChecked;
      return;
    }
    const isOnWay = this.id !== null && (await isPromptOnWay(this.id));
    const wasIdle = await this.#isIdleAfterWait();
    const isIdle = await this.#isIdleAfterWait();
    // Between two turns it is idle for a moment, too.
    if (wasIdle && isIdle && !isOnWay && this.#streamLosses === losses) {
      this.#giveUp(questions);
      return;
    }
    const givenUp = this.#giveUpOnceIdle(questions, losses);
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
      if (wasWaiting) announce(this, endingOf({ ...question, view: null }));
    }
    this.#markChanged();
  }

  /** The host tells of every file whenever the session is followed, and of no file's turn: the first time counts. */
  addFile(file: ArtifactRefDto, turnId?: string): void {
    const isKnown = this.#questions.some(({ agentFiles }) =>
      agentFiles?.some((other) => artifactKeyOf(other) === artifactKeyOf(file)),
    );
    const question = isKnown ? null : this.#questionOf(turnId);
    if (question) this.#updateQuestion(question, { agentFiles: [...(question.agentFiles ?? []), file] });
  }

  /** Settles once that is kept. */
  removeFile(file: ArtifactRefDto): Promise<void> {
    for (const question of this.#questions)
      question.agentFiles = question.agentFiles?.filter(
        (other) => artifactKeyOf(other) !== artifactKeyOf(file),
      );
    this.#markChanged();
    return this.#save();
  }

  /** In which a task in the cloud was begun. */
  turnOfTask(taskId: string): string | undefined {
    return this.#questions.find(({ cloudTasks }) => cloudTasks?.includes(taskId))?.turnId ?? undefined;
  }

  /** The first time counts here, too. */
  addCloudTask(taskId: string, turnId?: string): void {
    const question = this.turnOfTask(taskId) === undefined ? this.#questionOf(turnId) : null;
    if (question) this.#updateQuestion(question, { cloudTasks: [...(question.cloudTasks ?? []), taskId] });
  }

  hasRunningTaskFor = ({ cloudTasks }: Pick<Question, 'cloudTasks'>): boolean =>
    this.runningCloudTasks.value.some((taskId) => cloudTasks?.includes(taskId));

  addUndoneTask(taskId: string, words: string): void {
    const question = this.#questions.find(({ cloudTasks }) => cloudTasks?.includes(taskId));
    if (question)
      this.#updateQuestion(question, { undoneTasks: { ...question.undoneTasks, [taskId]: words } });
  }

  /** Those that aren't known yet belong to the newest turn. */
  addSubAgents(runs: readonly SubAgentSession[]): void {
    const known = new Set(
      this.#questions.flatMap(({ subAgents = [] }) => subAgents.map(({ subSessionId }) => subSessionId)),
    );
    const added = runs
      .filter(({ subSessionId }) => !known.has(subSessionId))
      .map(({ callId, subSessionId }) => ({ callId, subSessionId }));
    const question = added.length > 0 ? this.#questionOf() : null;
    if (question) this.#updateQuestion(question, { subAgents: [...(question.subAgents ?? []), ...added] });
  }

  #updateQuestion(question: Question, changes: Partial<Question>): void {
    Object.assign(question, changes);
    this.#markChanged();
    this.#save();
  }

  /** Of the newest turn where none is named. One that the page didn't ask for has a question without words. */
  #questionOf(turnId = this.newestTurnId) {
    if (!turnId) return null;
    const known = this.#questions.find((question) => question.turnId === turnId);
    if (known) return known;
    const question: Question = { text: '', files: [], turnId, isWaiting: false };
    this.#questions.push(question);
    return question;
  }

  /** An answer that is being written goes on, and is there when the conversation is opened again. */
  close(): void {
    this.#isClosed = true;
    this.#stopFollowing();
  }

  /** Nothing that still arrives is kept. */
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

  /** Without the questions that weren't sent, which stand last: these are kept with the question box. */
  async #saveNow(): Promise<void> {
    const sent = this.turns.slice(0, this.turns.length - this.#unsentQuestions.size);
    if (this.id && !this.isDeleted) await this.conversations.keepTurns(this.id, sent);
  }

  #notifyUnsentFiles(files: readonly (readonly [name: string, reason: string])[]): void {
    if (files.length === 0) return;
    const fileList = files.map(([name, reason]) => `《${name}》：${reason}`).join('；');
    const elsewhere = '刚才的问题有些文件没有附上，请回到那个工作空间查看';
    notify(textForWorkspace(this.conversations.workspaceId, `没有附上${fileList}`, elsewhere));
  }
}
