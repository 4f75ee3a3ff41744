// Fills the bridge's place for reading the files that are attached to a prompt: from the local workspace, as far as its
// store is ready.
import {
  createDefaultWorkspaceResourceStoreAdapter,
  loadPromptOcrContext,
  resolveWorkspaceResourceRefs,
} from '../../resourceContext/index.ts';
import type { PromptFiles } from '../parts.ts';

export const promptFiles: PromptFiles = {
  async resolve(refs) {
    const adapter = await createDefaultWorkspaceResourceStoreAdapter();
    return resolveWorkspaceResourceRefs(refs, adapter, await loadPromptOcrContext());
  },
};
