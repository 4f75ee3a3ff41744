/** One key for a map that is looked up by several ids. As JSON, because joined ids could read like others. */
export function idKey(...ids: readonly string[]): string {
  return JSON.stringify(ids);
}
