// One open conversation: questions go to the agent, and the events of its session come back as turns. The events name
// no question, so the page puts them together: a turn that starts answers the oldest question that waits.

import { batch, signal } from '@preact/signals';
import {
  createDshMessageProjection,
  type DshMessageProjection,
  DSH_RESTORED_TURN_ID_PREFIX as KEPT,
} from '../../../src/services/dsh/messageProjection.ts';
import type { PromptRequest } from '../../../src/services/dsh/protocol/agentRequests.ts';
import type { DshBridgeStreamEvent } from '../../../src/services/dsh/protocol/bridgeTables.ts';
import { eventsOf, isTurnEnd } from '../../../src/services/dsh/protocol/eventFields.ts';
import { artifactKeyOf } from '../../../src/services/dsh/protocol/index.ts';
import type { ArtifactRefDto } from '../../../src/services/dsh/protocol/projectedEvents.ts';
import { provideModelAccess } from '../account/account.ts';
import { toldIn } from '../desk.ts';
import { wordsForUnsentFile } from '../failures.ts';
import type { WaitingFile } from '../files/agentFiles.ts';
import { ownVersions } from '../files/ownVersions.ts';
import { agentStatus, askAgent, followSession, isPromptOnWay } from '../host.ts';
import { notify, notifyFailure } from '../notices.ts';
import { occasions } from '../occasions.ts';
import { pause } from '../pause.ts';
import { isLeft } from '../workspace/workspaces.ts';
import { tellOfAnswer } from './answerNews.tsx';
import type { Conversations } from './conversations.ts';
import { draftOf, keepDrafts, unlist } from './draft.ts';
import { endingOf } from './ending.ts';
import { type Draft, standsIn } from './joinedDrafts.ts';
import { promptOf } from './prompt.ts';
import type { Question, ShownTurn, SubAgentSession } from './question.ts';
import { putTogether } from './shownTurns.ts';

const FOLLOW_AGAIN_MS = 500;
/** The engine tells of a session's turns at once; what it doesn't know by then, it has lost. */
const TOLD_WITHIN_MS = 1000;
/** Sources also come after their turn's end. */
const WORTH_KEEPING = /^(turn\.|citations\.)/;
/** Whoever signs out waits no longer for a host that is busy. */
const WITHDRAWN_WITHIN_MS = 3000;
export const NOT_SENT = '刚才切换了工作空间，问题没有发出。它留在原来工作空间的输入框里';
const CANCELLED = '已取消发送';

export class Conversation {
  readonly isAnswering = signal(false);
  /** In the cloud, for whatever turn. Whoever follows the session is told of them. */
  readonly tasksAtWork = signal<readonly string[]>([]);
  /** Those of the agent about which the user hasn't decided. */
  readonly waitingFiles = signal<readonly WaitingFile[]>([]);
  /** Those of its workspace, among which it is kept. */
  readonly conversations: Conversations;
  isDeleted = false;
  #isClosed = false;

  /** Settles once what was kept of it is there. Before that, nothing is kept anew, and no question is sent. */
  #keptRead: Promise<unknown> = Promise.resolve();
  /** Settles once it is known which of the kept questions wait at the engine: a lost one would get the next answer. */
  #keptSettled: Promise<unknown> = Promise.resolve();
  readonly #sessionId = signal<string | null>(null);
  #session: Promise<string> | null = null;
  /** How often the session's stream was lost. */
  #losses = 0;
  #stopFollowing = () => {};
  /** The newest answer when the page last had the engine started. */
  #engineStartedFor: string | undefined;
  #projection: DshMessageProjection;
  /** Turns whose end is known, and isn't news when the engine tells it again. */
  readonly #ended = new Set<unknown>();
  /** By turn, how an answer had failed that stood last when the stream was lost. */
  readonly #failures = new Map<unknown, string>();

  #questions: Question[] = [];
  /** Later ones, which the host doesn't have yet, each with the way to take it back. */
  readonly #unsent = new Map<Question, (reason: Error) => void>();
  /** Those on their way to the engine, which the host may be starting for them. */
  readonly #atHost = signal<readonly Question[]>([]);
  /** Since its first question was sent from here. */
  #isNewInList = false;
  /** The host takes one question of a conversation after the other, and refuses one that comes too soon. */
  #earlierSent: Promise<unknown> = Promise.resolve();

  /** Goes up with every change, and whoever has asked for the turns asks anew. */
  readonly #changes = signal(0);
  #shown: { changes: number; turns: readonly ShownTurn[] } = { changes: 0, turns: [] };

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
    const changes = this.#changes.value;
    if (this.#shown.changes !== changes) {
      const views = this.#projection.currentViews();
      const questions = [...this.#questions, ...this.#unsent.keys()];
      this.#shown = { changes, turns: putTogether(questions, views, this.#shown.turns) };
    }
    return this.#shown.turns;
  }

  /** The turn that is being answered, else the last one that was. */
  get newestTurnId(): string | undefined {
    return this.#projection.streamingTurnId() ?? this.turns.findLast(({ view }) => view)?.turnId ?? undefined;
  }

  /** For a new conversation: the session with which the files lie that were dropped into it before. */
  takeUp(sessionId: string): void {
    if (this.id === null && this.#session === null) this.#sessionId.value = sessionId;
  }

  /** Shows what was kept, then follows the engine's own record. */
  async open(): Promise<void> {
    if (this.id === null) return;
    const reading = this.#readKept(this.id);
    this.#keptRead = reading.catch(() => {});
    this.#keptSettled = this.#keptRead.then(() => this.#settleKept());
    await reading.then(() => this.session());
  }

  async #readKept(id: string): Promise<void> {
    const [kept, inBox] = await Promise.all([this.conversations.readTurns(id), draftOf(this)]);
    const turns = kept.filter((turn) => turn.turnId !== null || !standsIn(inBox, turn));
    this.#questions = turns.map(({ view, ...question }) => ({
      ...question,
      isWaiting: view ? view.status === 'streaming' : !question.isLost,
    }));
    for (const { view, turnId } of turns) if (view && view.status !== 'streaming') this.#ended.add(turnId);
    this.#startAfresh(turns);
    this.#show();
    // It may be changed in the box, and isn't found there any more.
    if (turns.length < kept.length) void this.#keep();
  }

  /** The engine's session, followed. It waits for an engine that is still starting. */
  session(): Promise<string> {
    this.#session ??= this.#keptRead
      .then(() => this.#follow())
      .catch((error) => {
        this.#session = null;
        throw error;
      });
    return this.#session;
  }

  async #follow(): Promise<string> {
    await this.#startLostEngine();
    const known = this.id ? { sessionId: this.id } : {};
    const { sessionId } = await askAgent('createSession', known);
    this.#sessionId.value = sessionId;
    if (this.#isClosed) return sessionId;
    // Each subscription tells the session from its beginning.
    this.#startAfresh(this.turns);
    // As one change: whoever hears of an answer's end may want the conversation followed a little longer.
    this.#stopFollowing = await followSession(sessionId, (event) => batch(() => this.#take(event)));
    if (this.#isClosed) this.#stopFollowing();
    return sessionId;
  }

  /**
   * The host does so by itself after the first loss only, and work in the cloud may still have something to tell. Once for
   * each answer: one may be what the engine fails on.
   */
  async #startLostEngine(): Promise<void> {
    const answer = this.newestTurnId;
    if (answer === this.#engineStartedFor || (await agentStatus()) !== 'crashed') return;
    this.#engineStartedFor = answer;
    await provideModelAccess();
  }

  #startAfresh(turns: readonly ShownTurn[]): void {
    this.tasksAtWork.value = [];
    const turnOfTask = (taskId: string) => this.turnOfTask(taskId);
    this.#projection = createDshMessageProjection({ sessionId: this.id ?? '', turnOfTask });
    for (const [index, { view, turnId }] of turns.entries())
      this.#projection.applyRestoredTerminal({ ...view, index, turnId: KEPT + turnId });
  }

  /** Where `mayAsk` fails, or the user takes the question back before, the host never hears of it. */
  async ask(asked: Draft, mayAsk?: Promise<unknown>): Promise<void> {
    const { text, files, choices, taskId, sentAs = crypto.randomUUID() } = asked;
    const question: Question = { text, files, choices, taskId, sentAs, turnId: null, isWaiting: true };
    // What is too long is refused at once.
    promptOf(question);
    const sent = this.#send(question, asked, mayAsk).catch(async (error) => {
      // It reached the engine all the same, and is answered here.
      if (question.turnId !== null) return;
      // One that the host never had was kept nowhere, and needn't wait for a slow disk.
      if (this.#questions.includes(question)) await this.#takeOut(question);
      else this.#show();
      throw error;
    });
    // The next one may list the conversation anew, and has to find it taken off then.
    this.#earlierSent = Promise.allSettled([this.#earlierSent, sent]);
    this.#show();
    await sent;
  }

  async #send(question: Question, asked: Draft, mayAsk?: Promise<unknown>): Promise<void> {
    const sessionId = await this.#readyFor(question, asked, mayAsk);
    const gone = (asked.goneFiles ?? []).map((name) => [name, '已不在原处'] as const);
    this.#notifyUnsent(gone);
    const session = this.#session;
    const prompt = { sessionId, ...promptOf(question) };
    const answer = await this.#handOver(question, prompt).finally(() => {
      this.#atHost.value = this.#atHost.value.filter((other) => other !== question);
    });
    // Either engine may have taken it, the one that has gone or the next.
    if (this.#session !== session)
      this.#keptSettled = Promise.all([this.#keptSettled, this.#settle([question])]);
    if (!answer) return;
    const unsent = answer.droppedFiles.map(
      ({ displayName, message }) => [displayName, wordsForUnsentFile(message)] as const,
    );
    this.#note(question, {
      unsentFiles: unsent.map(([name]) => name),
      unsentReasons: Object.fromEntries(unsent),
    });
    // There is room for one notice.
    this.#notifyUnsent([...gone, ...unsent]);
  }

  /** Gives the session once it can take the question. The user may take it back before. */
  async #readyFor(question: Question, asked: Draft, mayAsk?: Promise<unknown>): Promise<string> {
    const { promise: takenBack, reject } = Promise.withResolvers<never>();
    this.#unsent.set(question, reject);
    try {
      const sessionId = await Promise.race([takenBack, this.#prepare(question, asked, mayAsk)]);
      for (const earlier of this.#questions)
        if (earlier.turnId === null && !earlier.isWaiting) earlier.isLost = true;
      this.#questions.push(question);
      return sessionId;
    } finally {
      this.#unsent.delete(question);
    }
  }

  async #prepare(question: Question, asked: Draft, mayAsk?: Promise<unknown>): Promise<string> {
    const followed = provideModelAccess().then(() => this.session());
    // The earlier one may have left something to settle, too.
    const settled = this.#earlierSent.then(() => this.#keptSettled);
    const isHeard = occasions.questionAsked.tell(question);
    const [sessionId] = await Promise.all([followed, settled, mayAsk, isHeard]);
    // Since he asked, more files may have come, and he may have gone on writing in them.
    Object.assign(question, { files: await ownVersions(asked.files) });
    this.#show();
    return sessionId;
  }

  /**
   * In one go it leaves its box, is kept and listed here, and goes to the host: wherever the page is loaded anew, it stands in
   * one of the two places, and the host has it only where it stands here.
   */
  async #handOver(question: Question, prompt: PromptRequest) {
    // The host takes a question for the case that is open when it comes.
    if (isLeft(this.conversations.workspaceId)) throw new Error(NOT_SENT);
    // Its record would begin anew.
    if (this.isDeleted) throw new Error(CANCELLED);
    this.#atHost.value = [...this.#atHost.value, question];
    this.#isNewInList ||= !this.conversations.find(prompt.sessionId);
    // In this order: a host that ends between two of them leaves it in both places, and never in none.
    this.#keepNow().catch(notifyFailure);
    this.conversations.note(prompt.sessionId, question.text).catch(notifyFailure);
    void keepDrafts();
    this.conversations.sendKept();
    return askAgent('prompt', prompt);
  }

  /** From then on it is kept here, and the host sees to it, whatever becomes of the page. */
  isAtHost = ({ sentAs }: Draft): boolean => this.#atHost.value.some((other) => other.sentAs === sentAs);

  /** For one that comes back. Without others, the conversation leaves the list. */
  async #takeOut(question: Question): Promise<void> {
    this.#questions = this.#questions.filter((one) => one !== question);
    this.#show();
    const isEmpty = this.turns.length === this.#unsent.size;
    if (this.#isNewInList && isEmpty && !this.isDeleted) {
      this.#isNewInList = false;
      await unlist(this).catch(notifyFailure);
    } else await this.#keep();
  }

  #take(event: DshBridgeStreamEvent): void {
    occasions.agentNews.tell({ conversation: this, news: event }).catch(notifyFailure);
    if (event.kind !== 'events') {
      this.#keptSettled = this.#followAgain();
      return;
    }
    const { events } = event;
    this.#projection.applyAll(events);
    for (const { turnId } of eventsOf(events, 'turn.started')) this.#beginTurn(turnId);
    this.#changes.value += 1;
    // Before it counts as finished: whoever hears of it may want it to be followed a while longer.
    for (const event of events) if (isTurnEnd(event)) this.#tellEnd(event.turnId);
    this.#show();
    if (events.some(({ type }) => WORTH_KEEPING.test(type))) this.#keep();
  }

  /** Where no question waits, the turn is of one that was given up too soon. */
  #beginTurn(turnId: string): void {
    const open = this.#questions.filter((question) => question.turnId === null && !question.isLost);
    const question =
      this.#questions.find((known) => known.turnId === turnId) ??
      open.find(({ isWaiting }) => isWaiting) ??
      open[0];
    if (question?.turnId === null) tellOfAnswer(this, '助手开始回答');
    if (question) Object.assign(question, { turnId, isWaiting: false });
  }

  #tellEnd(turnId: unknown): void {
    const turn = this.#ended.has(turnId) ? undefined : this.turns.find((known) => known.turnId === turnId);
    this.#ended.add(turnId);
    if (!turn) return;
    const words = endingOf(turn) || '回答已写好';
    if (this.#failures.get(turnId) === words) return;
    tellOfAnswer(this, words);
    occasions.turnEnded.tell({ conversation: this, turn }).catch(notifyFailure);
  }

  async stop(): Promise<void> {
    const turnId = this.#projection.streamingTurnId();
    const isOnWay = this.#questions.some(({ isWaiting }) => isWaiting);
    const isOnlyHere = turnId === null && this.#unsent.size > 0 && !isOnWay;
    this.#takeBack();
    if (isOnlyHere) return;
    if (turnId) this.#projection.noteCancelRequested(turnId);
    const stopped = turnId ? this.#questionOf(turnId) : this.#questions.find(({ isWaiting }) => isWaiting);
    if (stopped) this.#note(stopped, { isStopped: true });
    if (this.id !== null) await askAgent('cancel', { sessionId: this.id });
  }

  /** For a workspace that is left: its questions can't be sent any more, and the user learns it at once. */
  takeBackUnsent(): void {
    this.#takeBack(NOT_SENT);
  }

  /**
   * For a user who signs out: what the engine doesn't have by then is in the question box again, and all else stays here. A
   * running answer isn't cancelled, because its work in the cloud would go with it.
   */
  async withdrawFromHost(): Promise<void> {
    this.#takeBack();
    const isStoppable = this.#atHost.value.length > 0 && this.#projection.streamingTurnId() === null;
    const stopped = this.id && isStoppable ? askAgent('cancel', { sessionId: this.id }) : null;
    const answered = Promise.allSettled([stopped, this.#earlierSent]);
    await Promise.race([answered, pause(WITHDRAWN_WITHIN_MS)]);
  }

  #takeBack(reason = CANCELLED): void {
    for (const takeBack of this.#unsent.values()) takeBack(new Error(reason));
  }

  /** Where the engine has gone, what waited there went with it. Where only the stream was lost, all of that goes on. */
  async #followAgain(): Promise<void> {
    this.#losses += 1;
    const losses = this.#losses;
    this.#stopFollowing();
    const sent = this.#questions.filter((question) => !this.#atHost.value.includes(question));
    this.#session = null;
    if ((await agentStatus()) === 'ready') this.#expectEnd();
    else this.#giveUp(sent);
    await pause(FOLLOW_AGAIN_MS);
    if (this.#isClosed) return;
    await this.session().catch(notifyFailure);
    await this.#giveUpOnceIdle(sent, losses);
  }

  /** The host may have called the running answer broken off. Then its real end is still to be told, which is another one. */
  #expectEnd(): void {
    const newest = this.turns.findLast(({ view }) => view);
    if (newest?.view?.status !== 'failed') return;
    this.#ended.delete(newest.turnId);
    this.#failures.set(newest.turnId, endingOf(newest));
  }

  async #settleKept(): Promise<void> {
    const waiting = this.#questions.filter(({ isWaiting }) => isWaiting);
    if (waiting.length > 0) await this.#settle(waiting);
  }

  async #settle(questions: readonly Question[]): Promise<void> {
    const losses = this.#losses;
    await provideModelAccess()
      .then(() => this.session())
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
    if (this.#losses !== losses) {
      await this.#keptSettled;
      return;
    }
    const isOnWay = this.id !== null && (await isPromptOnWay(this.id));
    const wasIdle = await this.#isIdleSoon();
    const isIdle = await this.#isIdleSoon();
    // Between two turns it is idle for a moment, too.
    if (wasIdle && isIdle && !isOnWay && this.#losses === losses) {
      this.#giveUp(questions);
      return;
    }
    const givenUp = this.#giveUpOnceIdle(questions, losses);
    if (isIdle) await givenUp;
  }

  async #isIdleSoon(): Promise<boolean> {
    await pause(TOLD_WITHIN_MS / 2);
    return this.#projection.streamingTurnId() === null;
  }

  #giveUp(questions: readonly Question[]): void {
    for (const question of questions) {
      const wasWaiting = question.isWaiting;
      question.isWaiting = false;
      if (wasWaiting) tellOfAnswer(this, endingOf({ ...question, view: null }));
    }
    this.#show();
  }

  /** The host tells of every file whenever the session is followed, and of no file's turn: the first time counts. */
  addFile(file: ArtifactRefDto, turnId?: string): void {
    const isKnown = this.#questions.some(({ agentFiles }) =>
      agentFiles?.some((other) => artifactKeyOf(other) === artifactKeyOf(file)),
    );
    const question = isKnown ? null : this.#questionOf(turnId);
    if (question) this.#note(question, { agentFiles: [...(question.agentFiles ?? []), file] });
  }

  /** Settles once that is kept. */
  removeFile(file: ArtifactRefDto): Promise<void> {
    for (const question of this.#questions)
      question.agentFiles = question.agentFiles?.filter(
        (other) => artifactKeyOf(other) !== artifactKeyOf(file),
      );
    this.#show();
    return this.#keep();
  }

  /** In which a task in the cloud was begun. */
  turnOfTask(taskId: string): string | undefined {
    return this.#questions.find(({ cloudTasks }) => cloudTasks?.includes(taskId))?.turnId ?? undefined;
  }

  /** The first time counts here, too. */
  addCloudTask(taskId: string, turnId?: string): void {
    const question = this.turnOfTask(taskId) === undefined ? this.#questionOf(turnId) : null;
    if (question) this.#note(question, { cloudTasks: [...(question.cloudTasks ?? []), taskId] });
  }

  isAtWorkFor = ({ cloudTasks }: Pick<Question, 'cloudTasks'>): boolean =>
    this.tasksAtWork.value.some((taskId) => cloudTasks?.includes(taskId));

  noteUndoneTask(taskId: string, words: string): void {
    const question = this.#questions.find(({ cloudTasks }) => cloudTasks?.includes(taskId));
    if (question) this.#note(question, { undoneTasks: { ...question.undoneTasks, [taskId]: words } });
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
    if (question) this.#note(question, { subAgents: [...(question.subAgents ?? []), ...added] });
  }

  #note(question: Question, news: Partial<Question>): void {
    Object.assign(question, news);
    this.#show();
    this.#keep();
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
  forget(): void {
    this.isDeleted = true;
    this.#takeBack();
    this.close();
  }

  #show(): void {
    this.#changes.value += 1;
    this.isAnswering.value =
      this.#projection.streamingTurnId() !== null ||
      this.#questions.some(({ isWaiting }) => isWaiting) ||
      this.#unsent.size > 0;
  }

  #keep(): Promise<void> {
    return this.#keptRead.then(() => this.#keepNow()).catch(notifyFailure);
  }

  /** Without the questions that weren't sent, which stand last: these are kept with the question box. */
  async #keepNow(): Promise<void> {
    const sent = this.turns.slice(0, this.turns.length - this.#unsent.size);
    if (this.id && !this.isDeleted) await this.conversations.keepTurns(this.id, sent);
  }

  #notifyUnsent(files: readonly (readonly [name: string, reason: string])[]): void {
    if (files.length === 0) return;
    const told = files.map(([name, reason]) => `《${name}》：${reason}`).join('；');
    const elsewhere = '刚才的问题有些文件没有附上，请回到那个工作空间查看';
    notify(toldIn(this.conversations.workspaceId, `没有附上${told}`, elsewhere));
  }
}
