// For tests: a prompt with one attached file, as the context store takes it.
import { type AttachedFile, buildResourceTurnContext } from '../attachedFiles.ts';
import type { ResourceContext } from '../contextStore.ts';

/** `digit`, of which ids and hash are made, tells one file from another. */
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
