// The question whether one tool call may run, and its answer: the records that all who ask and all who decide
// share.

export interface ClientToolRequest {
  readonly requestId: string;
  /** The engine's session, or the empty text when the asker does not know it. */
  readonly sessionId: string;
  readonly turnId: string;
  readonly callId: string;
  /** Only "dsh_pc" is served. */
  readonly runtimeOwner: string;
  readonly toolId: string;
  readonly resourceRefs: readonly unknown[];
  readonly arguments: Readonly<Record<string, unknown>>;
  /** Names the asker's contract. */
  readonly capabilityVersion: string;
  readonly reason: string;
  /** Declared by tools that send workspace content to the model or the backend. */
  readonly dataEgress?: {
    readonly destination?: string;
    readonly contentClass: 'none' | 'metadata' | 'excerpt' | 'full-content';
  };
}

/** The grant or rule that allowed a call. */
export type AllowedVia =
  | 'session-grant'
  | 'workspace-grant'
  | 'read-only-workspace'
  | 'basic-capability'
  | 'mode-workspace-write'
  | 'mode-full-access'
  | 'main-owned-admission'
  | 'native-sandbox-mode';

export type BrokerDecision =
  | { readonly kind: 'allow'; readonly via: AllowedVia; readonly capabilityKey: string }
  | { readonly kind: 'ask'; readonly capabilityKey: string }
  | { readonly kind: 'deny'; readonly reason: 'runtime-owner-unsupported' | 'invalid-capability' };
