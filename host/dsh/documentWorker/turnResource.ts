// Finds the files that are attached to a question by the names that the model uses: r1 is the first file.
import { extractDurableResourceMarkers } from '#shared/resourceMarker.ts';
import { parseWorkspaceFileRefUri, type WorkspaceFileRef } from '#shared/workspaceResourceRef.ts';
import { askingSessionOf } from '../tools/toolServices.ts';
import type { DocumentToolDeps } from './documentTool.ts';

export const TURN_RESOURCE_PATTERN = /^r[1-9]\d{0,3}$/;

/**
 * Returns the attached file with this number, such as r1, or null if there is none. A sub-agent can use the files of
 * the question on which it works.
 */
export function resolveTurnResource(
  contextStore: DocumentToolDeps['resourceContextStore'],
  sessionId: string,
  resourceId: string,
): WorkspaceFileRef | null {
  const marker = turnMarkers(contextStore, sessionId).find((marker) => marker.resourceId === resourceId);
  return parseWorkspaceFileRefUri(marker?.uri);
}

/** Returns the ids of all files that are attached to the session's question. */
export function attachedFileIdsOf(
  contextStore: DocumentToolDeps['resourceContextStore'],
  sessionId: string,
): string[] {
  return turnMarkers(contextStore, sessionId).flatMap(
    ({ uri }) => parseWorkspaceFileRefUri(uri)?.fileId ?? [],
  );
}

function turnMarkers(contextStore: DocumentToolDeps['resourceContextStore'], sessionId: string) {
  const context = contextStore?.findLatestBySession(askingSessionOf(sessionId));
  return extractDurableResourceMarkers((context?.markerLines ?? []).join('\n')).markers;
}
