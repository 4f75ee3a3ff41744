// The engine's sessions that were made through the client which the manager hands out: all of them work in the
// sandbox, and a controlled restart can stop what they do.
import { isFilled } from '../../../src/services/dsh/text.ts';
import { errorText } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { SessionCreateOptions, SidecarClient } from '../sidecarClient.ts';
import type { SidecarSandboxController } from '../sidecarSandbox.ts';

export type SessionCreatedHook = (sessionId: string) => void;

export function createTrackedSessions(
  sandbox: Pick<SidecarSandboxController, 'ensureRoot'>,
  logger: Pick<BoundedLogger, 'warn'>,
) {
  const sessionIds = new Set<string>();
  let onCreated: SessionCreatedHook | null = null;

  function note(sessionId: string): void {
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

    /** The client as it is, but every new session works in the sandbox and is remembered. */
    track(client: SidecarClient): SidecarClient {
      const sessionCreate = async (options?: SessionCreateOptions) => {
        const created = await client.sessionCreate({ ...options, cwd: sandbox.ensureRoot() });
        if (isFilled(created?.sessionId)) note(created.sessionId);
        return created;
      };
      return new Proxy(client, {
        get(target, member) {
          if (member === 'sessionCreate') return sessionCreate;
          const value = Reflect.get(target, member, target);
          return typeof value === 'function' ? value.bind(target) : value;
        },
      });
    },

    /** How many of them took the cancel. */
    async cancelAll(client: SidecarClient): Promise<number> {
      let accepted = 0;
      for (const sessionId of [...sessionIds]) {
        try {
          await client.sessionCancel(sessionId);
          accepted += 1;
        } catch (error) {
          logger.warn(`tracked session cancel failed during controlled restart: ${errorText(error)}`);
        }
      }
      return accepted;
    },

    forgetAll: () => sessionIds.clear(),
  };
}
