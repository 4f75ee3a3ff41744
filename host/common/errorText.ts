// Converts thrown values, which can be of any type, to texts or errors.

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Removes a file's path from an error message: cuts the message at the first quotation mark or slash. */
export const cutBeforePath = (error: string): string => (error.split(/['"/\\]/, 1)[0] ?? '').trim();

export function stackOrMessage(failure: unknown): string {
  return failure instanceof Error ? failure.stack || failure.message : String(failure);
}

export function toError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
