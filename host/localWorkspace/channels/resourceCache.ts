// Channels for the encrypted cache of what the page has fetched from the cloud. They need no workspace store.
import { textForm } from '../../../src/services/dsh/text.ts';
import type { LocalWorkspaceService } from '../service/localWorkspaceService.ts';
import { binaryBuffer } from '../store/input.ts';
import type { Channels } from './channel.ts';

export function createResourceCacheChannels({
  requireOwnerScope,
  requireResourceCache,
}: LocalWorkspaceService): Channels {
  const textOrNothing = (value: unknown) => (typeof value === 'string' ? value : undefined);

  return {
    'resource-cache:read': ({ key, ttlMs }) =>
      requireResourceCache().read({
        ownerScope: requireOwnerScope(),
        key: textForm(key),
        ttlMs: typeof ttlMs === 'number' ? ttlMs : undefined,
      }),
    'resource-cache:write': ({ key, bytes, mime, version }) =>
      requireResourceCache().write({
        ownerScope: requireOwnerScope(),
        key: textForm(key),
        bytes: binaryBuffer(bytes ?? new Uint8Array()),
        mime: textOrNothing(mime),
        version: textOrNothing(version),
      }),
    'resource-cache:invalidate': ({ key }) =>
      requireResourceCache().remove({ ownerScope: requireOwnerScope(), key: textForm(key) }),
    'resource-cache:invalidate-prefix': ({ prefix }) =>
      requireResourceCache().removePrefix({ ownerScope: requireOwnerScope(), prefix: textForm(prefix) }),
    'resource-cache:stats': () => requireResourceCache().stats({ ownerScope: requireOwnerScope() }),
  };
}
