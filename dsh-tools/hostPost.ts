// One request from a plug-in to the host that installed it. It waits as long as the host needs: an approval may
// stay open for half an hour, which the platform's fetch would not sit out.
import { request } from 'node:http';
import { type ToolFaceKey, toolFace } from '../host/dsh/tools/toolFaces.ts';

export interface HostAccess {
  readonly url: string;
  readonly token: string;
}

/** Where the host listens for the package's calls; null where it left the package without. */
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
      // A kept connection could be closed by the host just as the next call goes out on it.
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
