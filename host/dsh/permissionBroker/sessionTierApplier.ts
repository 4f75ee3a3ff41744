// Keeps the engine's own permissions in line with the user's access tier: each of its sessions is on one of its
// presets, and is told by a command to change it. The commands of a session follow one another, and each asks for the
// tier when its time has come, so that the last word is the user's.
import { type DshAccessMode, NATIVE_PRESET_OF_TIER } from '../../../src/services/dsh/accessMode.ts';
import { isOneOf } from '../../../src/services/dsh/protocol/guards.ts';
import { isFilled } from '../../../src/services/dsh/text.ts';
import { errorText } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { SidecarClient } from '../sidecarClient.ts';

export const NATIVE_TIER_APPLY_ENABLED = true;

/** The engine's own tools whose reach its preset limits. */
export const DSH_FS_MUTATION_TOOL_IDS = Object.freeze(['write', 'edit'] as const);

export interface SessionTierApplierDeps {
  /** Reaches the engine that is current at each call, and fails without one. */
  readonly client: Pick<SidecarClient, 'commandsExecute'>;
  readonly tierSource: {
    currentTier(): DshAccessMode;
    hasActiveTurn?(sessionId: string): boolean;
  };
  readonly fsToolsAssembled?: () => boolean;
  readonly enabled?: boolean;
  readonly logger?: Pick<BoundedLogger, 'info' | 'warn'>;
}

interface SessionTierState {
  /** What the engine confirmed last. */
  preset: string | null;
  /** `pending`: a change of the tier waits for the end of the running turn. */
  status: 'none' | 'applied' | 'failed' | 'pending';
  lastStep: Promise<void>;
}

export type SessionTierApplier = ReturnType<typeof createSessionTierApplier>;

export function createSessionTierApplier(deps: SessionTierApplierDeps) {
  const { client, tierSource, fsToolsAssembled, enabled = NATIVE_TIER_APPLY_ENABLED, logger } = deps;
  const sessions = new Map<string, SessionTierState>();

  const desiredPreset = () => NATIVE_PRESET_OF_TIER[tierSource.currentTier()];

  const isOnPreset = (session: SessionTierState | undefined, preset: string): boolean =>
    session?.status === 'applied' && session.preset === preset;

  /** A session that was forgotten meanwhile takes no more steps: its engine is gone. */
  async function runSerially(sessionId: string, step: (session: SessionTierState) => unknown): Promise<void> {
    const session: SessionTierState = sessions.get(sessionId) ?? {
      preset: null,
      status: 'none',
      lastStep: Promise.resolve(),
    };
    sessions.set(sessionId, session);
    const thisStep = session.lastStep.then(() =>
      sessions.get(sessionId) === session ? step(session) : undefined,
    );
    session.lastStep = thisStep.then(
      () => {},
      () => {},
    );
    await thisStep;
  }

  async function applyOnce(sessionId: string, session: SessionTierState): Promise<void> {
    const preset = desiredPreset();
    if (isOnPreset(session, preset)) return;
    const shortId = `session=${sessionId.slice(0, 8)}…`;
    let warning: string;
    try {
      const { result } = await client.commandsExecute(sessionId, `/permission ${preset}`);
      if (result.kind === 'success') {
        Object.assign(session, { preset, status: 'applied' });
        logger?.info(`session tier applied: ${shortId} preset=${preset}`);
        return;
      }
      warning = `session tier apply rejected: ${shortId} text=${result.text ?? ''}`;
    } catch (error) {
      warning = `session tier apply failed: ${shortId} ${errorText(error)}`;
    }
    Object.assign(session, { preset: null, status: 'failed' });
    logger?.warn(warning);
  }

  const apply = (sessionId: string) => runSerially(sessionId, (session) => applyOnce(sessionId, session));

  function nativePresetActive(sessionId: string): boolean {
    return enabled && sessions.get(sessionId)?.status === 'applied';
  }

  return {
    async ensureApplied(sessionId: string): Promise<void> {
      if (enabled && isFilled(sessionId)) await apply(sessionId);
    },

    /** For a prompt, which must not run under other permissions than the user chose. */
    async ensureAppliedStrict(
      sessionId: string,
    ): Promise<{ readonly ok: true } | { readonly ok: false; readonly reason: string }> {
      if (!enabled) return { ok: true };
      if (!isFilled(sessionId)) return { ok: false, reason: 'invalid session id' };
      for (;;) {
        await apply(sessionId);
        const session = sessions.get(sessionId);
        // Others may have asked for the same meanwhile: their steps change nothing, so nobody waits for them.
        if (isOnPreset(session, desiredPreset())) return { ok: true };
        // A tier that was changed while the command was on its way asks for another one.
        const { status = 'none' } = session ?? {};
        if (status === 'failed' || status === 'none')
          return {
            ok: false,
            reason: `native preset apply not confirmed (desired=${desiredPreset()}, status=${status})`,
          };
      }
    },

    async onTierChanged(): Promise<void> {
      if (!enabled) return;
      for (const sessionId of [...sessions.keys()])
        await runSerially(sessionId, (session) => {
          if (!tierSource.hasActiveTurn?.(sessionId)) return applyOnce(sessionId, session);
          session.status = 'pending';
          logger?.info(`session tier change deferred (in-flight turn): session=${sessionId.slice(0, 8)}…`);
        });
    },

    /** For the end of a turn. */
    async applyDeferred(sessionId: string): Promise<void> {
      if (enabled && sessions.has(sessionId))
        await runSerially(
          sessionId,
          (session) => session.status === 'pending' && applyOnce(sessionId, session),
        );
    },

    forgetSession: (sessionId: string): void => void sessions.delete(sessionId),
    /** For an engine that is gone: the next one knows nothing of presets, and what this one still answers is void. */
    forgetAll: (): void => sessions.clear(),

    nativePresetActive,

    /** Whether the engine's sandbox limits the call already, so that the user needn't be asked. */
    nativeSandboxPassThrough: (sessionId: string, toolId: string): boolean =>
      isOneOf(toolId, DSH_FS_MUTATION_TOOL_IDS) &&
      fsToolsAssembled?.() !== false &&
      nativePresetActive(sessionId),
  };
}
