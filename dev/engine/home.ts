// An engine keeps its home to itself: no second one starts there while it runs, however it ends.
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import path from 'node:path';

/** False where another engine is at work. */
export async function occupyHome(home: string): Promise<boolean> {
  // Only a running process answers on its socket; the file may be left of one that was killed.
  const socket = path.join(home, 'engine.sock');
  const isTaken = await new Promise<boolean>((resolve) => {
    const other = connect(socket, () => {
      other.destroy();
      resolve(true);
    });
    other.on('error', () => resolve(false));
  });
  if (isTaken) return false;
  rmSync(socket, { force: true });
  // Without one where the system finds the path too long.
  createServer()
    .on('error', () => {})
    .listen(socket)
    .unref();
  return true;
}
