// The engine's sessions that were made through the client which the manager hands out: each works in its own folder of
// the sandbox, a sub-agent in that of the session it works for, and a controlled restart can stop what they do.
import { randomBytes } from 'node:crypto';
import { isFilled } from '../../../src/services/dsh/text.ts';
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

  const ensureFolderOfOwner = (owner: string) => sandbox.ensureSessionFolder?.(owner) ?? sandbox.ensureRoot();

  function handleCreatedSession(sessionId: string): void {
    sessionIds.add(sessionId);
    try {
      onCreated?.(sessionId);
    } catch {
      // The session exists whatever the hook makes of it.
    }
  }

  return {
    setOnCreated(hook: SessionCreatedHook | null): void {
      onCreated = hook;
    },

    /** The client as it is, but every session works in its folder, and new ones are remembered. */
    wrapClient(client: SidecarClient): SidecarClient {
      /** Whose folder this engine was told for each session. */
      const ownerBySession = new Map<string, string>();

      async function sessionCreate(options: SessionCreateOptions = {}) {
        const sessionId = options.sessionId || `dshs_${randomBytes(16).toString('hex')}`;
        const owner = options.askingSessionId ?? askingSessionOf(sessionId);
        const created = await client.sessionCreate({ sessionId, cwd: ensureFolderOfOwner(owner) });
        if (isFilled(created?.sessionId)) {
          ownerBySession.set(created.sessionId, owner);
          handleCreatedSession(created.sessionId);
        }
        return created;
      }

      /** An engine that was started anew knows the session, but perhaps not its folder. */
      async function ensureFolderOfSession(sessionId: string): Promise<void> {
        const owner = ownerBySession.get(sessionId);
        if (owner === undefined) await sessionCreate({ sessionId });
        else ensureFolderOfOwner(owner);
      }

      const overrides: Readonly<Record<PropertyKey, unknown>> = {
        sessionCreate,
        async sessionPrompt(prompt: SessionPromptRequest) {
          await ensureFolderOfSession(prompt.sessionId);
          return client.sessionPrompt(prompt);
        },
        // Permissions and model are set before the prompt, and must not be lost to the session being made again.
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

    /** How many of them took the cancel. */
    async cancelAll(client: SidecarClient): Promise<number> {
      let acceptedCount = 0;
      for (const sessionId of [...sessionIds]) {
        try {
          await client.sessionCancel(sessionId);
          acceptedCount += 1;
        } catch (error) {
          logger.warn(`tracked session cancel failed during controlled restart: ${errorText(error)}`);
        }
      }
      return acceptedCount;
    },

    forgetAll: () => sessionIds.clear(),
  };
}
