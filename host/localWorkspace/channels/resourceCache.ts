// Channels for the encrypted cache of what the page has fetched from the cloud. They need no workspace store.
import { textForm } from '../../../src/services/dsh/text.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { binaryBuffer } from '../store/input.ts';
import type { Channels } from './channel.ts';

export function createResourceCacheChannels({
  requireOwnerScope,
  requireResourceCache,
}: LocalWorkspaceService) {
  const textOrNothing = (value: unknown) => (typeof value === 'string' ? value : undefined);

  return {
    'resourceCache.read': ({ key, ttlMs }) =>
      requireResourceCache().read({
        ownerScope: requireOwnerScope(),
        key: textForm(key),
        ttlMs: typeof ttlMs === 'number' ? ttlMs : undefined,
      }),
    'resourceCache.write': ({ key, bytes, mime, version }) =>
      requireResourceCache().write({
        ownerScope: requireOwnerScope(),
        key: textForm(key),
        bytes: binaryBuffer(bytes ?? new Uint8Array()),
        mime: textOrNothing(mime),
        version: textOrNothing(version),
      }),
    'resourceCache.invalidate': ({ key }) => {
      requireResourceCache().remove({ ownerScope: requireOwnerScope(), key: textForm(key) });
    },
    'resourceCache.invalidatePrefix': ({ prefix }) =>
      requireResourceCache().removePrefix({ ownerScope: requireOwnerScope(), prefix: textForm(prefix) }),
    'resourceCache.stats': () => requireResourceCache().stats({ ownerScope: requireOwnerScope() }),
  } satisfies Channels;
}
