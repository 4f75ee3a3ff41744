// What a plug-in package gives the engine, and what the engine hands it.
//
// The engine finds a package in `<profile>/node_modules/<package name>/`, reads `main` in its package.json and
// imports that file: an ES module whose default export is an `EnginePlugin`. A plug-in takes its settings from
// the engine's environment.

export interface EnginePlugin {
  readonly tools?: readonly EngineTool[];
  /** Asked before each tool call of the engine, calls of its own tools included. A rejection denies the call. */
  readonly beforeToolCall?: (call: PendingToolCall) => Promise<ToolCallVerdict>;
}

export interface EngineTool {
  /** The name under which the model calls the tool. */
  readonly name: string;
  /** Tells the model what the tool does and when to use it. */
  readonly description: string;
  readonly parameters: ArgumentSchema & { readonly type: 'object' };
  /**
   * Runs one call with the arguments as the model gave them. The text that it resolves to is the tool's result.
   * A rejection makes the call a failed one, with the error's message as its result.
   */
  readonly execute: (args: Readonly<Record<string, unknown>>, call: ToolCallContext) => Promise<string>;
}

export interface ToolCallContext {
  readonly sessionId: string;
  /** The engine's id of this call, as its events name it; unique within the session. */
  readonly callId: string;
  /** Aborted when the turn is cancelled: nobody waits for the result any more. */
  readonly signal: AbortSignal;
}

export interface PendingToolCall extends ToolCallContext {
  readonly toolName: string;
  /** Why the engine makes the call, where it says so. */
  readonly reason?: string;
}

/**
 * "proceed": the engine's own rules decide, as they would without the plug-in. "ask": the engine first asks the
 * user for approval, whatever its own rules say. "deny": the call fails without running, with the reason as its
 * result.
 */
export type ToolCallVerdict =
  | { readonly decision: 'proceed' }
  | { readonly decision: 'ask' }
  | { readonly decision: 'deny'; readonly reason: string };

/** The part of JSON Schema in which tools describe their arguments. */
export interface ArgumentSchema {
  readonly type: 'string' | 'integer' | 'boolean' | 'array' | 'object';
  readonly description?: string;
  readonly enum?: readonly string[];
  readonly minimum?: number;
  readonly maximum?: number;
  readonly items?: ArgumentSchema;
  readonly maxItems?: number;
  readonly properties?: Readonly<Record<string, ArgumentSchema>>;
  readonly required?: readonly string[];
  /** Schema of the members that `properties` doesn't name. */
  readonly additionalProperties?: ArgumentSchema;
}
