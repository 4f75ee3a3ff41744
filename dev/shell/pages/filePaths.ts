// The paths of files that the user has picked or dropped. A script asks for one and gets it at once, but the browser tells
// it only to somebody who holds the file. So the page gets a word for it, in whose place the shell puts the path.
import type { CDPSession } from 'playwright-core';
import { replaceIn } from './replacing.ts';

export function createFilePaths(cdp: CDPSession) {
  const pathsByPlaceholder = new Map<unknown, string>();
  let pathsKnown: Promise<unknown> = Promise.resolve();

  async function requestPath(placeholder: string): Promise<void> {
    const expression = `shellSide.files.get(${JSON.stringify(placeholder)})`;
    const { result } = await cdp.send('Runtime.evaluate', { expression });
    pathsByPlaceholder.set(
      placeholder,
      (await cdp.send('DOM.getFileInfo', { objectId: result.objectId! })).path,
    );
  }

  return {
    /** What is asked of the host from then on waits for them. */
    requestPaths(placeholders: readonly string[]): void {
      pathsKnown = Promise.allSettled([pathsKnown, ...placeholders.map(requestPath)]);
    },
    async insertPaths(args: unknown): Promise<unknown> {
      await pathsKnown;
      return replaceIn(args, (member) => pathsByPlaceholder.get(member) ?? member);
    },
  };
}
