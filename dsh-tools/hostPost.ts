// Sends a request from a plug-in to the host, without a timeout: the user may take half an hour to approve a tool call.
// Node's fetch would give up earlier.
import { request } from 'node:http';
import { type ToolFaceKey, toolFace } from '../host/dsh/tools/toolFaces.ts';

export interface HostAccess {
  readonly url: string;
  readonly token: string;
}

/** Returns the host's address and token for this package, or null if the host has set neither. */
export function readHostAccess(face: ToolFaceKey): HostAccess | null {
  const { urlEnv = '', tokenEnv = '' } = toolFace(face);
  const url = process.env[urlEnv];
  const token = process.env[tokenEnv];
  return url || token ? { url: url ?? '', token: token ?? '' } : null;
}

export function postToHost(
  { url, token }: HostAccess,
  path: string,
  body: object,
  signal: AbortSignal,
): Promise<{ status: number | undefined; text: string }> {
  return new Promise((resolve, reject) => {
    const outgoing = request(url + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      // Opens a new connection each time: the host might close an old connection just when the next request is sent.
      agent: false,
      signal,
    });
    outgoing.on('error', reject);
    outgoing.on('response', async (response) => {
      try {
        let text = '';
        response.setEncoding('utf8');
        for await (const piece of response) text += piece;
        resolve({ status: response.statusCode, text });
      } catch (error) {
        reject(error);
      }
    });
    outgoing.end(JSON.stringify(body));
  });
}
