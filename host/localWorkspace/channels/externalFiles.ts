// Answers the page's requests about files outside the workspaces: showing HTML in the system's browser, and reading a
// file that the user picked or dropped. These requests work even if the workspace store is missing.
import { randomUUID } from 'node:crypto';
import { lstat, readdir, readFile, stat, unlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { cutText, cutUtf8, isBlank, textOrEmpty } from '#shared/simpleValues.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { storeError } from '../store/errors.ts';
import { extensionOf, mimeForExtension, SUPPORTED_EXTENSIONS } from '../store/fileKinds.ts';
import { type Channels, toTrimmedText } from './channel.ts';

const MAX_EXTERNAL_PREVIEW_BYTES = 100 * 1024 * 1024;
const PREVIEW_PREFIX = 'hollarvine-preview-';
const PREVIEW_PATTERN = /^hollarvine-preview-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}-.+\.html?$/i;
/**
 * At most this many bytes of the given name are used. A file name can have 255 bytes, and the prefix, the id and the
 * extension need up to 61 of them.
 */
const MAX_NAME_BYTES = 190;

export function createExternalFileChannels({ desktop, requireOwnerScope, tempDir }: LocalWorkspaceService) {
  return {
    async openHtmlExternally(request) {
      requireOwnerScope();
      const html = textOrEmpty(request.html);
      if (isBlank(html)) throw new Error('HTML_CONTENT_REQUIRED');
      if (html.length > MAX_EXTERNAL_PREVIEW_BYTES) throw storeError('FILE_TOO_LARGE');
      const name = `${PREVIEW_PREFIX}${randomUUID()}-${buildPreviewName(toTrimmedText(request.name))}`;
      const target = path.join(tempDir(), name);
      await writeFile(target, html, { flag: 'wx', mode: 0o600 });
      return desktop.openInSystem(target);
    },

    async readExternalFile(request) {
      requireOwnerScope();
      const givenPath = toTrimmedText(request.path);
      if (givenPath === '') throw new Error('FILE_PATH_REQUIRED');
      const target = path.resolve(givenPath);
      const extension = extensionOf(target);
      if (!SUPPORTED_EXTENSIONS.has(extension)) throw storeError('FORMAT_UNSUPPORTED');
      const status = await stat(target);
      if (!status.isFile()) throw storeError('FILE_NOT_FOUND');
      if (status.size > MAX_EXTERNAL_PREVIEW_BYTES) throw storeError('FILE_TOO_LARGE');
      const bytes = await readFile(target);
      return { bytes, mime_type: mimeForExtension(extension), size: bytes.length };
    },
  } satisfies Channels;
}

function buildPreviewName(givenName: string): string {
  const safeName = path.basename(givenName || 'preview.html').replace(/[^\p{L}\p{Nd}._-]+/gu, '_');
  const name = cutUtf8(cutText(safeName, 80), MAX_NAME_BYTES) || 'preview.html';
  return /\.html?$/i.test(name) ? name : `${name}.html`;
}

/** Removes the previews of earlier runs, because they contain the user's work. The browser has long loaded them. */
export async function removeEarlierPreviews(tempDir: string, startedAt: number): Promise<void> {
  const names = await readdir(tempDir).catch(() => []);
  for (const name of names.filter((name) => PREVIEW_PATTERN.test(name))) {
    const target = path.join(tempDir, name);
    try {
      const status = await lstat(target);
      if (status.isFile() && status.mtimeMs < startedAt) await unlink(target);
    } catch {}
  }
}
