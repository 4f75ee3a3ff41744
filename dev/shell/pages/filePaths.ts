// Finds the paths of files that the user has selected or dropped. A script in the page expects a path immediately, but
// the browser doesn't reveal it to the page. So the script gets a placeholder, which is replaced with the path when it
// is sent to the host.
import type { CDPSession } from 'playwright-core';
import { replaceIn } from './packing.ts';

export function createFilePathResolver(cdp: CDPSession) {
  const pathsByPlaceholder = new Map<unknown, string>();
  let pathRequests: Promise<unknown> = Promise.resolve();

  async function fetchPath(placeholder: string): Promise<void> {
    const expression = `shellSide.files.get(${JSON.stringify(placeholder)})`;
    const { result } = await cdp.send('Runtime.evaluate', { expression });
    pathsByPlaceholder.set(
      placeholder,
      (await cdp.send('DOM.getFileInfo', { objectId: result.objectId! })).path,
    );
  }

  return {
    /** Asks the browser for the paths of the files. `insertPaths` waits until they are known. */
    requestPaths(placeholders: readonly string[]): void {
      pathRequests = Promise.allSettled([pathRequests, ...placeholders.map(fetchPath)]);
    },
    async insertPaths(args: unknown): Promise<unknown> {
      await pathRequests;
      return replaceIn(args, (member) => pathsByPlaceholder.get(member) ?? member);
    },
  };
}
