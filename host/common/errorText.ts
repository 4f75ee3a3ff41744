// Anything can be thrown; these give it the shape that callers and log lines rely on.

/** The message of an error, or the text form of any other value. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** What is wrong, for those who mustn't learn what a file is called: an error says that first, and then with which file. */
export const removePath = (error: string): string => (error.split(/['"/\\]/, 1)[0] ?? '').trim();

/** The whole text of a failure: an error's stack where it has one, else its message. */
export function stackOrMessage(failure: unknown): string {
  return failure instanceof Error ? failure.stack || failure.message : String(failure);
}

export function toError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
