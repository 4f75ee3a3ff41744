// Stores the engine's sessions. Each session writes its events to a log file, which is read again after a restart.
// Followers of a session get each new event, and the model's answer piece by piece.
import { randomBytes } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

export interface DurableEvent {
  readonly type: string;
  readonly seq: number;
  readonly time: number;
  readonly data: Readonly<Record<string, unknown>>;
}

export type FollowItem =
  | { readonly type: 'event'; readonly event: DurableEvent }
  | { readonly type: 'assistant-stream'; readonly frame: unknown };

export interface Prompt {
  readonly requestId: string;
  readonly text: string;
}

export interface Session {
  readonly id: string;
  cwd: string;
  preset: string;
  /** The model that the host has chosen for this session. Null means the profile's default model. */
  model: { readonly provider: string; readonly model: string } | null;
  readonly events: DurableEvent[];
  readonly followers: Set<(item: FollowItem) => void>;
  readonly queue: Prompt[];
  readonly seenRequestIds: Set<string>;
  turnAbort: AbortController | null;
  /** What the model has sent so far in the current call. Null if no call is running. */
  liveStream: unknown[] | null;
  record(type: string, data: Readonly<Record<string, unknown>>): DurableEvent;
  sendFrame(frame: unknown): void;
}

export function createSessionStore(home: string) {
  const root = path.join(home, 'sessions');
  const sessions = new Map<string, Session>();

  /** The id is also the name of the session's folder, so it must not be a path. */
  const isBareName = (id: string) => path.basename(id) === id && !['', '.', '..'].includes(id);

  const logFileOf = (id: string) => {
    const monthFolder = existsSync(root)
      ? readdirSync(root).find((name) => existsSync(path.join(root, name, id)))
      : undefined;
    return path.join(root, monthFolder ?? new Date().toISOString().slice(0, 7), id, 'events.jsonl');
  };

  const loadSession = (id: string, cwd: string): Session => {
    if (!isBareName(id)) throw new Error('the session id is no bare name');
    const file = logFileOf(id);
    const append = (text: string) => {
      mkdirSync(path.dirname(file), { recursive: true });
      appendFileSync(file, text);
    };
    // Creates the log file at once. So the session still exists after a restart, even if it has no events yet.
    append('');
    const events = readLog(file);
    const session: Session = {
      id,
      cwd,
      preset: 'read-only',
      model: null,
      events,
      followers: new Set(),
      queue: [],
      seenRequestIds: new Set(
        events.filter(({ type }) => type === 'user/message').map(({ data }) => String(data.requestId)),
      ),
      turnAbort: null,
      liveStream: null,
      record(type, data) {
        const event = { type, seq: (events.at(-1)?.seq ?? -1) + 1, time: Date.now(), data };
        append(`${JSON.stringify(event)}\n`);
        events.push(event);
        for (const follower of session.followers) follower({ type: 'event', event });
        return event;
      },
      sendFrame(frame) {
        for (const follower of session.followers) follower({ type: 'assistant-stream', frame });
      },
    };
    // If the engine was killed during a turn, adds the end of the turn. Otherwise the turn would seem to be still
    // running.
    const lastBoundary = events.findLast(({ type }) => type === 'turn/start' || type === 'turn/end');
    if (lastBoundary?.type === 'turn/start')
      session.record('turn/end', { turn: lastBoundary.data.turn, reason: { kind: 'interrupted' } });
    return session;
  };

  return {
    /** Returns the session with this id. Creates the session if it doesn't exist. */
    openSession(id = `dshs_${randomBytes(16).toString('hex')}`, cwd = process.cwd()): Session {
      const session = sessions.get(id) ?? loadSession(id, cwd);
      session.cwd = cwd;
      sessions.set(id, session);
      return session;
    },
    find(id: string): Session | undefined {
      return (
        sessions.get(id) ?? (isBareName(id) && existsSync(logFileOf(id)) ? this.openSession(id) : undefined)
      );
    },
  };
}

function readLog(file: string): DurableEvent[] {
  const events: DurableEvent[] = [];
  for (const line of readFileSync(file, 'utf8').split('\n')) {
    try {
      events.push(JSON.parse(line));
    } catch {
      // The line is empty, or incomplete because the engine was killed while writing it.
    }
  }
  return events;
}
