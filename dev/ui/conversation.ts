// One open conversation: questions go to the agent, and the events of its session come back as turns. The events name
// no question, so the page puts them together: a turn that starts answers the oldest question that waits.
import {
  createDshMessageProjection,
  type DshMessageProjection,
  type DshTurnView,
  DSH_RESTORED_TURN_ID_PREFIX as KEPT,
} from '../../src/services/dsh/messageProjection.ts';
import type { DshBridgeStreamEvent } from '../../src/services/dsh/protocol/bridgeTables.ts';
import { provideModelAccess } from './account.ts';
import type { CaseFile } from './caseFiles.ts';
import type { Conversations } from './conversations.ts';
import { askAgent, followSession } from './host.ts';

const FOLLOW_AGAIN_MS = 500;
/** The engine tells of a session's turns at once; what it doesn't know by then, it has lost. */
const TOLD_WITHIN_MS = 1000;

export type AttachedFile = Pick<CaseFile, 'id' | 'workspace_id' | 'name' | 'area' | 'content_hash'>;

/** A file that the host couldn't send, and why. */
interface DroppedFile {
  readonly displayName: string;
  readonly message: string;
}

interface Question {
  readonly text: string;
  readonly files: readonly AttachedFile[];
  turnId: string | null;
  /** For its turn to start. False, too, once the engine that had the question is gone. */
  isWaiting: boolean;
}

/** A question with the turn that answers it. */
export interface ShownTurn extends Readonly<Question> {
  readonly view: DshTurnView | null;
}

export class Conversation {
  #sessionId: string | null;
  readonly #kept: Conversations;
  readonly #onChange: () => void;
  readonly #onFailure: (error: unknown) => void;
  #questions: Question[] = [];
  /** Questions for an engine that is still starting, each with the way to take it back. */
  readonly #unsent = new Map<Question, () => void>();
  #projection: DshMessageProjection;
  #session: Promise<string> | null = null;
  #stopFollowing = () => {};
  #isClosed = false;

  /** A new conversation has no id until the first question. */
  constructor(
    id: string | null,
    kept: Conversations,
    { onChange, onFailure }: { onChange: () => void; onFailure: (error: unknown) => void },
  ) {
    this.#sessionId = id;
    this.#kept = kept;
    this.#onChange = onChange;
    this.#onFailure = onFailure;
    this.#projection = createDshMessageProjection({ sessionId: id ?? '' });
  }

  get id(): string | null {
    return this.#sessionId;
  }

  get isAnswering(): boolean {
    return this.#projection.streamingTurnId() !== null || this.#questions.some(({ isWaiting }) => isWaiting);
  }

  /** Shows what was kept, then follows the engine's own record. */
  async open(): Promise<void> {
    if (this.#sessionId === null) return;
    const turns = await this.#kept.readTurns(this.#sessionId);
    this.#questions = turns.map(({ view, ...question }) => ({
      ...question,
      isWaiting: !view || view.status === 'streaming',
    }));
    this.#startAfresh(turns);
    this.#onChange();
    const kept = [...this.#questions];
    await this.session();
    setTimeout(() => this.#giveUp(kept), TOLD_WITHIN_MS);
  }

  /** The engine's session, followed. It waits for an engine that is still starting. */
  session(): Promise<string> {
    this.#session ??= this.#follow().catch((error) => {
      this.#session = null;
      throw error;
    });
    return this.#session;
  }

  async ask(text: string, files: readonly AttachedFile[]): Promise<void> {
    const question: Question = { text, files, turnId: null, isWaiting: true };
    this.#questions.push(question);
    this.#onChange();
    try {
      const sessionId = await this.#readyFor(question);
      this.#keep();
      const prompt = { sessionId, text, resourceRefs: files.map(referenceTo) };
      const answer = await askAgent<{ droppedFiles: readonly DroppedFile[] } | null>('prompt', prompt);
      if (answer) this.#onFailure(new Error(wordsForDropped(answer.droppedFiles)));
    } catch (error) {
      // It may have reached the engine before it was taken back.
      if (question.turnId === null) this.#questions = this.#questions.filter((other) => other !== question);
      this.#keep();
      this.#onChange();
      throw error;
    }
    await this.#kept.note(this.#sessionId ?? '', text);
  }

  async stop(): Promise<void> {
    const turnId = this.#projection.streamingTurnId();
    const isOnlyHere = turnId === null && this.#unsent.size > 0;
    for (const takeBack of this.#unsent.values()) takeBack();
    if (isOnlyHere) return;
    if (turnId) this.#projection.noteCancelRequested(turnId);
    this.#onChange();
    await askAgent('cancel', { sessionId: this.#sessionId });
  }

  /** In the order in which they were asked. */
  turns(): ShownTurn[] {
    const views = new Map(this.#projection.views().map((view) => [view.turnId.replace(KEPT, ''), view]));
    const unanswered = new Set(this.#questions.filter(({ turnId }) => !views.has(turnId ?? '')));
    const shown: ShownTurn[] = [];
    for (const [turnId, view] of views) {
      const place = this.#questions.findIndex((question) => question.turnId === turnId);
      for (const earlier of this.#questions.slice(0, Math.max(place, 0)))
        if (unanswered.delete(earlier)) shown.push({ ...earlier, view: null });
      const question = this.#questions[place] ?? { text: '', files: [], isWaiting: false };
      shown.push({ ...question, turnId, view });
    }
    return [...shown, ...Array.from(unanswered, (question) => ({ ...question, view: null }))];
  }

  /** An answer that is being written goes on, and is there when the conversation is opened again. */
  close(): void {
    this.#isClosed = true;
    this.#stopFollowing();
  }

  /** Gives the session once it can take the question, unless the user takes that back before. */
  async #readyFor(question: Question): Promise<string> {
    const { promise: takenBack, reject } = Promise.withResolvers<never>();
    this.#unsent.set(question, () => reject(new Error('已取消发送')));
    try {
      return await Promise.race([takenBack, provideModelAccess().then(() => this.session())]);
    } finally {
      this.#unsent.delete(question);
    }
  }

  async #follow(): Promise<string> {
    const known = this.#sessionId ? { sessionId: this.#sessionId } : {};
    const { sessionId } = await askAgent<{ sessionId: string }>('createSession', known);
    this.#sessionId = sessionId;
    if (this.#isClosed) return sessionId;
    // Each subscription tells the session from its beginning.
    this.#startAfresh(this.turns());
    this.#stopFollowing = await followSession(sessionId, (event) => this.#take(event));
    if (this.#isClosed) this.#stopFollowing();
    return sessionId;
  }

  #startAfresh(turns: readonly ShownTurn[]): void {
    this.#projection = createDshMessageProjection({ sessionId: this.#sessionId ?? '' });
    for (const [index, { view, turnId }] of turns.entries())
      this.#projection.applyRestoredTerminal({ ...view, index, turnId: KEPT + turnId });
  }

  #take(event: DshBridgeStreamEvent): void {
    if (event.kind === 'events') {
      this.#projection.applyAll(event.events);
      for (const { type, turnId } of event.events) if (type === 'turn.started') this.#answer(String(turnId));
      if (event.events.some(({ type }) => /^turn\./.test(type))) this.#keep();
    } else this.#followAgain();
    this.#onChange();
  }

  #answer(turnId: string): void {
    const open = this.#questions.filter((question) => question.turnId === null);
    const question =
      this.#questions.find((known) => known.turnId === turnId) ??
      open.find(({ isWaiting }) => isWaiting) ??
      open[0];
    if (question) Object.assign(question, { turnId, isWaiting: false });
  }

  #giveUp(questions: readonly Question[]): void {
    for (const question of questions) question.isWaiting = false;
    this.#onChange();
  }

  /** The engine has gone, and with it what waited there. The host starts it again. */
  #followAgain(): void {
    this.#stopFollowing();
    this.#giveUp(this.#questions);
    this.#session = null;
    setTimeout(() => {
      if (!this.#isClosed) this.session().catch(this.#onFailure);
    }, FOLLOW_AGAIN_MS);
  }

  #keep(): void {
    if (!this.#sessionId) return;
    this.#kept.keepTurns(this.#sessionId, this.turns()).catch(this.#onFailure);
  }
}

function wordsForDropped(files: readonly DroppedFile[]): string {
  return `没有附上${files.map(({ displayName, message }) => `《${displayName}》：${message}`).join('；')}`;
}

/** The host refuses a file that has changed since it was attached. */
function referenceTo({ workspace_id, id, name, content_hash: version }: AttachedFile) {
  return {
    uri: `local://${workspace_id}/${id}`,
    kind: 'workspace-file',
    origin: 'local',
    displayName: name,
    version,
    permissions: ['read'],
  };
}
