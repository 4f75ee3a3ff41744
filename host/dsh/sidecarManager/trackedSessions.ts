// Remembers the sessions that are created in the engine, and gives each its own folder in the sandbox. A sub-agent uses
// the folder of the session for which it works. The running turns of all sessions can be cancelled together.
import { randomBytes } from 'node:crypto';
import { isFilled } from '#shared/simpleValues.ts';
import { errorText } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { SessionCreateOptions, SessionPromptRequest, SidecarClient } from '../sidecarClient.ts';
import type { InjectedSandbox } from '../sidecarSandbox.ts';
import { askingSessionOf } from '../tools/toolServices.ts';

export type SessionCreatedHook = (sessionId: string) => void;

export function createTrackedSessions(
  sandbox: Pick<InjectedSandbox, 'ensureRoot' | 'ensureSessionFolder'>,
  logger: Pick<BoundedLogger, 'warn'>,
) {
  const sessionIds = new Set<string>();
  let onCreated: SessionCreatedHook | null = null;

  const ensureFolderOfAskingSession = (askingSession: string) =>
    sandbox.ensureSessionFolder?.(askingSession) ?? sandbox.ensureRoot();

  function handleCreatedSession(sessionId: string): void {
    sessionIds.add(sessionId);
    try {
      onCreated?.(sessionId);
    } catch {
      // Ignore errors of the hook: the session has been created.
    }
  }

  return {
    setOnCreated(hook: SessionCreatedHook | null): void {
      onCreated = hook;
    },

    /** Returns a client that works like the given one, but gives each session its folder and remembers new sessions. */
    wrapClient(client: SidecarClient): SidecarClient {
      /**
       * For each session in this engine, the session whose folder it uses. A sub-agent uses the folder of another
       * session.
       */
      const askingSessionBySession = new Map<string, string>();

      async function sessionCreate(options: SessionCreateOptions = {}) {
        const sessionId = options.sessionId || `dshs_${randomBytes(16).toString('hex')}`;
        const askingSession = options.askingSessionId ?? askingSessionOf(sessionId);
        const created = await client.sessionCreate({
          sessionId,
          cwd: ensureFolderOfAskingSession(askingSession),
        });
        if (isFilled(created?.sessionId)) {
          askingSessionBySession.set(created.sessionId, askingSession);
          handleCreatedSession(created.sessionId);
        }
        return created;
      }

      /**
       * Creates the session's folder if it is missing. An engine that has been restarted may not know the folder, so
       * the session is created again.
       */
      async function ensureFolderOfSession(sessionId: string): Promise<void> {
        const askingSession = askingSessionBySession.get(sessionId);
        if (askingSession === undefined) await sessionCreate({ sessionId });
        else ensureFolderOfAskingSession(askingSession);
      }

      const overrides: Readonly<Record<PropertyKey, unknown>> = {
        sessionCreate,
        async sessionPrompt(prompt: SessionPromptRequest) {
          await ensureFolderOfSession(prompt.sessionId);
          return client.sessionPrompt(prompt);
        },
        // In a restarted engine, the session must be created before these two commands. They set the permissions and
        // the model, and creating the session afterwards might undo this.
        async commandsExecute(sessionId: string, line: string) {
          await ensureFolderOfSession(sessionId);
          return client.commandsExecute(sessionId, line);
        },
        async sessionSelectModel(selection: Parameters<SidecarClient['sessionSelectModel']>[0]) {
          await ensureFolderOfSession(selection.sessionId);
          return client.sessionSelectModel(selection);
        },
      };
      return new Proxy(client, {
        get(target, member) {
          if (Object.hasOwn(overrides, member)) return overrides[member];
          const value = Reflect.get(target, member, target);
          return typeof value === 'function' ? value.bind(target) : value;
        },
      });
    },

    /** Cancels the running turns of all sessions. Returns how many of these requests succeeded. */
    async cancelAll(client: SidecarClient): Promise<number> {
      let succeededCount = 0;
      for (const sessionId of [...sessionIds]) {
        try {
          await client.sessionCancel(sessionId);
          succeededCount += 1;
        } catch (error) {
          logger.warn(`tracked session cancel failed during controlled restart: ${errorText(error)}`);
        }
      }
      return succeededCount;
    },

    forgetAll: () => sessionIds.clear(),
  };
}
