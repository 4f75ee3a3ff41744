// The interface between the engine and its plug-in packages. The engine finds a package in
// `<profile>/node_modules/<package name>/`, reads `main` in its package.json and imports that file. The file is an ES
// module, and its default export is an `EnginePlugin`. A plug-in reads its settings from the engine's environment
// variables.

export interface EnginePlugin {
  readonly tools?: readonly EngineTool[];
  /**
   * The engine calls this before each tool call, also for its own tools. If the promise rejects, the tool call is
   * denied.
   */
  readonly beforeToolCall?: (call: PendingToolCall) => Promise<ToolCallVerdict>;
}

export interface EngineTool {
  /** The name under which the model calls the tool. */
  readonly name: string;
  /** Tells the model what the tool does and when to use it. */
  readonly description: string;
  readonly parameters: ArgumentSchema & { readonly type: 'object' };
  /**
   * Runs the tool with the arguments that the model has chosen, and returns the text of the result. If the promise
   * rejects, the call fails and the model gets the error's message.
   */
  readonly execute: (args: Readonly<Record<string, unknown>>, call: ToolCallContext) => Promise<string>;
}

export interface ToolCallContext {
  readonly sessionId: string;
  /** The engine's id of this call. The engine's events contain the same id. */
  readonly callId: string;
  /** Aborted when the turn is cancelled. The result isn't needed after that. */
  readonly signal: AbortSignal;
}

export interface PendingToolCall extends ToolCallContext {
  readonly toolName: string;
  /** Why the engine makes the call, if it gives a reason. */
  readonly reason?: string;
}

/**
 * What the engine should do with the tool call. "proceed": the engine's own rules decide, as if there were no plug-in.
 * "ask": the engine first asks the user for approval, whatever its own rules say. "deny": the call fails without
 * running, and the model gets the reason.
 */
export type ToolCallVerdict =
  | { readonly decision: 'proceed' }
  | { readonly decision: 'ask' }
  | { readonly decision: 'deny'; readonly reason: string };

/** The part of JSON Schema that tools can use to describe their arguments. */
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
  /** The schema for fields that `properties` doesn't list. */
  readonly additionalProperties?: ArgumentSchema;
}
