/** Builds one key from several ids. JSON keeps the ids apart: simply joined, `ab` and `c` would equal `a` and `bc`. */
export function idKey(...ids: readonly string[]): string {
  return JSON.stringify(ids);
}
