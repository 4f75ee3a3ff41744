// The paths of files that the user has picked or dropped. A script asks for one and gets it at once, but the browser tells
// it only to somebody who holds the file. So the page gets a word for it, in whose place the shell puts the path.
import type { CDPSession } from 'playwright-core';
import { replaceIn } from './replacing.ts';

export function createFilePaths(cdp: CDPSession) {
  const paths = new Map<unknown, string>();
  let learnt: Promise<unknown> = Promise.resolve();

  async function learn(word: string): Promise<void> {
    const expression = `shellSide.files.get(${JSON.stringify(word)})`;
    const { result } = await cdp.send('Runtime.evaluate', { expression });
    paths.set(word, (await cdp.send('DOM.getFileInfo', { objectId: result.objectId! })).path);
  }

  return {
    /** What is asked of the host from then on waits for them. */
    learn(words: readonly string[]): void {
      learnt = Promise.allSettled([learnt, ...words.map(learn)]);
    },
    async putIn(args: unknown): Promise<unknown> {
      await learnt;
      return replaceIn(args, (member) => paths.get(member) ?? member);
    },
  };
}
