// Prevents two engines from using the same home folder at the same time. An engine listens on a socket in the folder as
// long as it runs.
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import path from 'node:path';

/** Returns false if another engine is already using the folder. */
export async function occupyHome(home: string): Promise<boolean> {
  // A killed engine leaves the socket's file behind. But only a running engine answers on the socket.
  const socketPath = path.join(home, 'engine.sock');
  const isTaken = await new Promise<boolean>((resolve) => {
    const connection = connect(socketPath, () => {
      connection.destroy();
      resolve(true);
    });
    connection.on('error', () => resolve(false));
  });
  if (isTaken) return false;
  rmSync(socketPath, { force: true });
  // Ignores errors: if the path is too long for a socket, the folder isn't protected from a second engine.
  createServer()
    .on('error', () => {})
    .listen(socketPath)
    .unref();
  return true;
}
