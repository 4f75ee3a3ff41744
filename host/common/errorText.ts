// Anything can be thrown; these give it the shape that callers and log lines rely on.

/** The message of an error, or the text form of any other value. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export function toError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
