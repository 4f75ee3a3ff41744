// Reads a prompt's attached files from the local workspace, including the text of scanned pages.
import type { ResourceRef } from '#shared/protocol/index.ts';
import type { PromptFileResolution } from '../../resourceContext/attachedFiles.ts';
import {
  createPromptOcrContext,
  type SavingOcrContext,
} from '../../resourceContext/fileText/promptOcrContext.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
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
export function loadPromptOcrContext(bridge: Bridge): SavingOcrContext {
  const { deps, logger, clock } = bridge;
  bridge.ocrContext ??= createPromptOcrContext({
    cacheFilePath: deps.getPdfOcrCacheFilePath?.() || null,
    cloud: deps.cloudAgentConfig && { ...deps.cloudAgentConfig, clock },
    readImage: (image) => bridge.documentWorker.readImageText(image),
    logger,
  });
  return bridge.ocrContext;
}

/**
 * Deletes the saved texts of all scans, because a deleted file or conversation may have one. Scans can be recognised
 * again. Throws if the texts can't be deleted.
 */
export function deleteRecognizedTexts(bridge: Bridge): void {
  loadPromptOcrContext(bridge).cache?.discard();
  bridge.ocrContext = null;
}
