// Types for the question whether a tool call may run: the request and the decision.

export interface ClientToolRequest {
  readonly requestId: string;
  /** The id of the engine's session, or an empty string if it is unknown. */
  readonly sessionId: string;
  readonly turnId: string;
  readonly callId: string;
  /** Must be "dsh_pc": other requests are denied. */
  readonly runtimeOwner: string;
  readonly toolId: string;
  readonly resourceRefs: readonly unknown[];
  readonly arguments: Readonly<Record<string, unknown>>;
  /** Says where the request comes from, such as "morvelin-document-tools/v1". */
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
