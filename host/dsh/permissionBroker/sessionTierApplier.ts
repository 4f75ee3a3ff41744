// Applies the user's access tier to the engine's sessions. For each tier, the engine has a permission preset, which a
// command sets for one session. The commands of a session run one after the other. Each command uses the tier that is
// current when it starts, so the user's latest choice wins.
import { type DshAccessMode, NATIVE_PRESET_OF_TIER } from '#shared/accessMode.ts';
import { isOneOf } from '#shared/protocol/guards.ts';
import { isFilled } from '#shared/simpleValues.ts';
import { errorText } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import type { SidecarClient } from '../sidecarClient.ts';

export const NATIVE_TIER_APPLY_ENABLED = true;

/** The engine's own tools that change files. The preset limits which files they can change. */
export const DSH_FS_MUTATION_TOOL_IDS = Object.freeze(['write', 'edit'] as const);

export interface SessionTierApplierDeps {
  /** Sends commands to the running engine, and fails if there is none. */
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
  /** The preset that the engine has confirmed, or null. */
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

  /** Runs the steps of a session one after the other. Skips a step if the session has been forgotten meanwhile. */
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

    /**
     * Call this before sending a prompt. If the result isn't ok, don't send the prompt: the engine may have other
     * permissions than the user chose.
     */
    async ensureAppliedStrict(
      sessionId: string,
    ): Promise<{ readonly ok: true } | { readonly ok: false; readonly reason: string }> {
      if (!enabled) return { ok: true };
      if (!isFilled(sessionId)) return { ok: false, reason: 'invalid session id' };
      for (;;) {
        await apply(sessionId);
        const session = sessions.get(sessionId);
        // Other steps of this session may still be waiting, but they won't change a preset that is correct.
        if (isOnPreset(session, desiredPreset())) return { ok: true };
        // If the command succeeded but the tier has changed meanwhile, the loop sends another command.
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

    /** Applies a change of the tier that had to wait for the end of the turn. */
    async applyDeferred(sessionId: string): Promise<void> {
      if (enabled && sessions.has(sessionId))
        await runSerially(
          sessionId,
          (session) => session.status === 'pending' && applyOnce(sessionId, session),
        );
    },

    forgetSession: (sessionId: string): void => void sessions.delete(sessionId),
    /**
     * Call this when the engine has stopped. The next engine starts without presets, and late responses of the old
     * engine are ignored.
     */
    forgetAll: (): void => sessions.clear(),

    nativePresetActive,

    /** Whether the engine's sandbox limits the call already, so that the user needn't be asked. */
    nativeSandboxPassThrough: (sessionId: string, toolId: string): boolean =>
      isOneOf(toolId, DSH_FS_MUTATION_TOOL_IDS) &&
      fsToolsAssembled?.() !== false &&
      nativePresetActive(sessionId),
  };
}
