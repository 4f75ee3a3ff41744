// Answers the page's requests to the encrypted cache of data from the cloud. These requests work even if the workspace
// store is missing.
import { toText } from '#shared/simpleValues.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { binaryBuffer } from '../store/inputChecks.ts';
import type { Channels } from './channel.ts';

/**
 * The cache is requested anew for each request, and before the owner, so an error about the cache
 * comes first. There is no fallback answer here: what these calls throw goes on to the caller.
 */
export function createResourceCacheChannels({
  requireOwnerScope,
  requireResourceCache,
}: LocalWorkspaceService) {
  // An empty string stays an empty string; only values of other types become undefined.
  const textOrUndefined = (value: unknown) => (typeof value === 'string' ? value : undefined);

  // Missing bytes are written as an empty entry, while a `ttlMs` of 0 is passed on as 0.
  return {
    'resourceCache.read': ({ key, ttlMs }) =>
      requireResourceCache().read({
        ownerScope: requireOwnerScope(),
        key: toText(key),
        ttlMs: typeof ttlMs === 'number' ? ttlMs : undefined,
      }),
    'resourceCache.write': ({ key, bytes, mime, version }) =>
      requireResourceCache().write({
        ownerScope: requireOwnerScope(),
        key: toText(key),
        bytes: binaryBuffer(bytes ?? new Uint8Array()),
        mime: textOrUndefined(mime),
        version: textOrUndefined(version),
      }),
    'resourceCache.invalidate': ({ key }) => {
      // The braces drop the result of `remove`, whereas removing by prefix returns its result.
      requireResourceCache().remove({ ownerScope: requireOwnerScope(), key: toText(key) });
    },
    'resourceCache.invalidatePrefix': ({ prefix }) =>
      requireResourceCache().removePrefix({ ownerScope: requireOwnerScope(), prefix: toText(prefix) }),
    'resourceCache.stats': () => requireResourceCache().stats({ ownerScope: requireOwnerScope() }),
  } satisfies Channels;
}
