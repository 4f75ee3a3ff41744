// Fills the bridge's place for reading the files that are attached to a prompt: from the local workspace, as far as its
// store is ready, with what reads scanned pages.
import { createPromptOcrContext } from '../../resourceContext/fileText/promptOcrContext.ts';
import {
  createDefaultWorkspaceResourceStoreAdapter,
  loadPromptOcrContext,
  type PromptOcrContext,
  registerPromptOcrContextLoader,
  resolveWorkspaceResourceRefs,
} from '../../resourceContext/index.ts';
import type { Bridge } from '../bridge.ts';
import type { PromptFiles } from '../parts.ts';

export function createPromptFiles({ deps, logger, clock }: Bridge): PromptFiles {
  const { getPdfOcrCacheFilePath, cloudAgentConfig } = deps;
  let ocrContext: PromptOcrContext | null = null;
  // The tools that read files share it.
  registerPromptOcrContextLoader(async () => {
    ocrContext ??= createPromptOcrContext({
      cacheFilePath: getPdfOcrCacheFilePath?.() || null,
      cloud: cloudAgentConfig && { ...cloudAgentConfig, clock },
      logger,
    });
    return ocrContext;
  });
  return {
    async resolve(refs, options) {
      const adapter = await createDefaultWorkspaceResourceStoreAdapter();
      const ocr = await loadPromptOcrContext();
      return resolveWorkspaceResourceRefs(refs, adapter, ocr, options);
    },
  };
}
