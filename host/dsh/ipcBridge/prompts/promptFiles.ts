// Reads a prompt's attached files from the local workspace, including the text of scanned pages.
import type { ResourceRef } from '#shared/protocol/index.ts';
import type { PromptFileResolution } from '../../resourceContext/attachedFiles.ts';
import { createPromptOcrContext } from '../../resourceContext/fileText/promptOcrContext.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
  type PromptOcrContext,
  type ResolveOptions,
  resolveWorkspaceResourceRefs,
} from '../../resourceContext/index.ts';
import type { Bridge } from '../bridge.ts';

export interface PromptFiles {
  resolve(
    refs: readonly ResourceRef[],
    options: Required<Pick<ResolveOptions, 'namesOnly' | 'isForCloud' | 'isStopped'>>,
  ): Promise<PromptFileResolution>;
}

export function createPromptFiles(bridge: Bridge): PromptFiles {
  return {
    async resolve(refs, options) {
      const adapter = await createDefaultWorkspaceResourceStoreAdapter();
      return resolveWorkspaceResourceRefs(refs, adapter, loadPromptOcrContext(bridge), options);
    },
  };
}

/** Returns what is needed to read scanned pages. The workspace tools use it too. */
export function loadPromptOcrContext(bridge: Bridge): PromptOcrContext {
  const { deps, logger, clock } = bridge;
  bridge.ocrContext ??= createPromptOcrContext({
    cacheFilePath: deps.getPdfOcrCacheFilePath?.() || null,
    cloud: deps.cloudAgentConfig && { ...deps.cloudAgentConfig, clock },
    readImage: (image) => bridge.documentWorker.readImageText(image),
    logger,
  });
  return bridge.ocrContext;
}
