// Sessions with their durable events: one log file each, read again after a restart, and the followers that
// hear of every event and live frame.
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
  /** Chosen by the host for this session; null means the profile's default. */
  model: { readonly provider: string; readonly model: string } | null;
  readonly events: DurableEvent[];
  readonly followers: Set<(item: FollowItem) => void>;
  readonly queue: Prompt[];
  readonly seenRequestIds: Set<string>;
  turnAbort: AbortController | null;
  /** What the attempt that runs now has streamed so far. */
  liveStream: unknown[] | null;
  record(type: string, data: Readonly<Record<string, unknown>>): DurableEvent;
  sendFrame(frame: unknown): void;
}

export function createSessionStore(home: string) {
  const root = path.join(home, 'sessions');
  const sessions = new Map<string, Session>();

  /** The session's folder has its id as its name. */
  const isBareName = (id: string) => path.basename(id) === id && !['', '.', '..'].includes(id);

  const logFileOf = (id: string) => {
    const bucket = existsSync(root)
      ? readdirSync(root).find((name) => existsSync(path.join(root, name, id)))
      : undefined;
    return path.join(root, bucket ?? new Date().toISOString().slice(0, 7), id, 'events.jsonl');
  };

  const loadSession = (id: string, cwd: string): Session => {
    if (!isBareName(id)) throw new Error('the session id is no bare name');
    const file = logFileOf(id);
    const append = (text: string) => {
      mkdirSync(path.dirname(file), { recursive: true });
      appendFileSync(file, text);
    };
    // The next engine knows a session that was only created, too.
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
    // A turn that a kill cut short would otherwise look as if it still ran.
    const lastBoundary = events.findLast(({ type }) => type === 'turn/start' || type === 'turn/end');
    if (lastBoundary?.type === 'turn/start')
      session.record('turn/end', { turn: lastBoundary.data.turn, reason: { kind: 'interrupted' } });
    return session;
  };

  return {
    /** The session of that id, taken up again from its log or begun anew. */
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

/** A line that a kill cut short is left out. */
function readLog(file: string): DurableEvent[] {
  const events: DurableEvent[] = [];
  for (const line of readFileSync(file, 'utf8').split('\n')) {
    try {
      events.push(JSON.parse(line));
    } catch {
      // The last line of a killed engine, or the empty end.
    }
  }
  return events;
}
