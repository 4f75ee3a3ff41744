// Creates prompts with an attached file for tests.
import { type AttachedFile, buildResourceTurnContext } from '../attachedFiles.ts';
import type { ResourceContext } from '../contextStore.ts';

/** Use a different `digit` for each file: the file's IDs, hash, name and text are made from it. */
export function createTestFile(digit: number, changes: Partial<AttachedFile> = {}): AttachedFile {
  const id = String(digit).repeat(32);
  return {
    resourceIndex: 1,
    uri: `local://lws_${id}/lf_${id}`,
    displayName: `材料${digit}.txt`,
    mediaType: 'text/plain',
    contentVersion: `sha256:${id}${id}`,
    content: `正文${digit}`,
    truncated: false,
    byteLength: 7,
    ...changes,
  };
}

export function createTestPrompt(requestId: string, file: AttachedFile): ResourceContext {
  const { modelContext, auditMetadata, durableResourceRefs } = buildResourceTurnContext({ files: [file] });
  return { sessionId: 's1', requestId, markerLines: durableResourceRefs, modelContext, auditMetadata };
}
