// Reads a prompt's attached files from the local workspace, including the text of scanned pages.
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
  // The workspace tools use the same context to read scanned pages.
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
