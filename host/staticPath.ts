// Answers requests for the page's files. If there is no such file and the path has no extension, the path is a route of
// the page, and the response is the index page.
import { readFileSync, statSync } from 'node:fs';
import path from 'node:path';

export const RENDERER_MIME_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp4': 'video/mp4',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

const TEXT_MIME = /^(text\/|application\/javascript|application\/json|image\/svg\+xml)/;

/**
 * Returns the file path for a request's path, or null if the file would be outside the folder. Throws if the request's
 * path has an invalid escape such as `%E0`.
 */
export function safeStaticPath(staticDir: string, requestPath: string): string | null {
  const decoded = decodeURIComponent(withoutQuery(requestPath) || '/');
  const root = path.normalize(staticDir);
  const resolved = path.join(root, decoded.replace(/^\/+/, ''));
  return resolved === root || resolved.startsWith(root + path.sep) ? resolved : null;
}

export function resolveRendererFilePath(staticDir: string, requestPath: string): string | null {
  const resolved = safeStaticPath(staticDir, requestPath);
  if (resolved === null) return null;
  const requestedFile = entryTypeOf(resolved) === 'directory' ? path.join(resolved, 'index.html') : resolved;
  if (isFile(requestedFile)) return requestedFile;
  if (path.posix.extname(withoutQuery(requestPath)) !== '') return null;
  const indexPath = path.join(staticDir, 'index.html');
  return isFile(indexPath) ? indexPath : null;
}

export function serveRendererFile(filePath: string, method = 'GET'): Response {
  const extension = path.extname(filePath).toLowerCase();
  const contentType = RENDERER_MIME_TYPES[extension] ?? 'application/octet-stream';
  const headers = {
    'Content-Type': contentType,
    // Scripts and styles have a hash of their content in their names, so they can be cached for ever. HTML pages can't.
    'Cache-Control': extension === '.html' ? 'no-cache' : 'public, max-age=31536000, immutable',
  };
  if (method === 'HEAD') return new Response(null, { headers });
  const body = TEXT_MIME.test(contentType) ? readFileSync(filePath, 'utf8') : readFileSync(filePath);
  return new Response(body, { headers });
}

function withoutQuery(requestPath: string): string {
  return requestPath.split('?', 1)[0] as string;
}

export function isFile(filePath: string): boolean {
  return entryTypeOf(filePath) === 'file';
}

function entryTypeOf(filePath: string): 'file' | 'directory' | null {
  try {
    const entry = statSync(filePath);
    if (entry.isFile()) return 'file';
    return entry.isDirectory() ? 'directory' : null;
  } catch {
    return null;
  }
}
