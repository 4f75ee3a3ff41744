// Types and helpers for the rows of the scripted model. Each row says how the model handles one kind of question.

export interface ToolCall {
  readonly name: string;
  readonly args: unknown;
}

export type ModelStep =
  { readonly thinking: string } | { readonly text: string } | { readonly call: ToolCall };

/** A question, with everything that the model needs to answer it. */
export interface Turn {
  /** The line of the question that says what the user wants. Other lines may contain facts or the texts of files. */
  readonly task: string;
  readonly question: string;
  /** What the user has asked in this conversation before, the newest first. */
  readonly earlierQuestions?: readonly string[];
  /** The attached files, or the files of the case that the question means. */
  readonly files: readonly NamedFile[];
  /** Texts that the model has written to files earlier in this conversation, in Markdown, the newest first. */
  readonly drafts?: readonly string[];
  /** The results of the tools that were called for this question, in the order of the calls. */
  readonly results: readonly ToolResult[];
}

export interface NamedFile {
  /** Identifies the file when a tool is called. */
  readonly id: string;
  readonly name: string;
  /** Says in which conversation the model has written the file. Missing for other files. */
  readonly origin?: string;
}

export interface ToolResult {
  readonly tool: string;
  readonly text: string;
}

/** Says how the scripted model handles one kind of question. */
export interface TaskRow {
  /**
   * A short name for the list of tasks that the model shows to the user. A question with just this text starts the
   * task.
   */
  readonly name?: string;
  /** The row handles questions whose `task` matches this. */
  readonly words: RegExp;
  /** The tool that the row uses. If the engine doesn't offer it, a row in `ROWS` is skipped. */
  readonly tool?: string;
  /** Returns the next tool calls, which run side by side. Can also return a text for the user. */
  next(turn: Turn): readonly ModelStep[];
  /**
   * Returns the answer in pieces, once `next` returns nothing. If this is missing, the model gives a general answer.
   */
  answer?(turn: Turn): readonly string[];
}

export const toolCallSteps = (name: string, args: object): readonly ModelStep[] => [{ call: { name, args } }];

/** Returns what the user has typed, without the texts that the page and the host add after it. */
export function ownWordsIn(question: string): string {
  const [ownWords] = question.split(
    /\n(?=【用户提供的文件资料开始】|\[morvelin-|附件名字里的编号|可以检索的知识库：)/,
    1,
  );
  return ownWords.trim();
}

/** Creates a row that calls a search tool once, with the user's request as the query. */
export function createSearchRow(tool: string, words: RegExp, name?: string): TaskRow {
  return {
    name,
    words,
    tool,
    next: ({ task, results }) =>
      results.length > 0 ? [] : toolCallSteps(tool, { query: task.slice(0, 100) }),
  };
}
