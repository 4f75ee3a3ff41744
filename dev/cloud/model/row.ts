// What the scripted model's rows are written with.

export interface ToolCall {
  readonly name: string;
  readonly args: unknown;
}

export type ModelStep =
  { readonly thinking: string } | { readonly text: string } | { readonly call: ToolCall };

/** A question with what has happened since. */
export interface Turn {
  /** The line that says what is wanted; the whole question may have files and lists after it. */
  readonly task: string;
  readonly question: string;
  /** Names of the attached files. */
  readonly files: readonly string[];
  /** What the tools have answered so far, in order. */
  readonly results: readonly ToolResult[];
}

export interface ToolResult {
  readonly tool: string;
  readonly text: string;
}

/** One way to deal with a question. */
export interface Row {
  /** Looked for in the task. */
  readonly words: RegExp;
  /** Where the engine does not offer this tool, the row does not fit. */
  readonly tool?: string;
  /** What comes before the answer: calls, side by side where there are several, and words about them. */
  next(turn: Turn): readonly ModelStep[];
  /** Once `next` gives no call any more, in paragraphs; the general answer where this is left out. */
  answer?(turn: Turn): readonly string[];
}

/** A row that asks one tool, once, for what the task says. */
export function search(tool: string, words: RegExp): Row {
  return {
    words,
    tool,
    next: ({ task, results }) =>
      results.length > 0 ? [] : [{ call: { name: tool, args: { query: task.slice(0, 100) } } }],
  };
}
