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
  /** What the user has asked in this conversation before, the newest first. */
  readonly earlierQuestions?: readonly string[];
  /** The attached files, or those of the case that the question means. */
  readonly files: readonly NamedFile[];
  /** What the model has written in this conversation before, in Markdown, the newest first. */
  readonly drafts?: readonly string[];
  /** What the tools have answered so far, in order. */
  readonly results: readonly ToolResult[];
}

export interface NamedFile {
  /** By which tools know it. */
  readonly id: string;
  readonly name: string;
}

export interface ToolResult {
  readonly tool: string;
  readonly text: string;
}

/** One way to deal with a question. */
export interface Row {
  /** By which the model tells that it can do this. Who writes just these words gets it done. */
  readonly name?: string;
  /** Looked for in the task. */
  readonly words: RegExp;
  /** Where the engine does not offer this tool, the row does not fit. */
  readonly tool?: string;
  /** What comes before the answer: calls, side by side where there are several, and words about them. */
  next(turn: Turn): readonly ModelStep[];
  /** Once `next` gives no call any more, in paragraphs; the general answer where this is left out. */
  answer?(turn: Turn): readonly string[];
}

export const toolCallSteps = (name: string, args: object): readonly ModelStep[] => [{ call: { name, args } }];

/** The user's own words: what page and host add for the model comes after them. */
export function ownWordsIn(question: string): string {
  const [said] = question.split(
    /\n(?=【用户提供的文件资料开始】|\[morvelin-|附件名字里的编号|可以检索的知识库：)/,
    1,
  );
  return said.trim();
}

/** A row that asks one tool, once, for what the task says. */
export function createSearchRow(tool: string, words: RegExp, name?: string): Row {
  return {
    name,
    words,
    tool,
    next: ({ task, results }) =>
      results.length > 0 ? [] : toolCallSteps(tool, { query: task.slice(0, 100) }),
  };
}
