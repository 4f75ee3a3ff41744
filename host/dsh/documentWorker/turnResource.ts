// The files that are attached to a prompt, as the model names them: r1 is the first.
import { extractDurableResourceMarkers } from '../../../src/services/dsh/resourceMarker.ts';
import {
  parseWorkspaceFileRefUri,
  type WorkspaceFileRef,
} from '../../../src/services/dsh/workspaceResourceRef.ts';
import { askingSessionOf } from '../tools/toolServices.ts';
import type { DocumentToolDeps } from './documentTool.ts';

export const TURN_RESOURCE_PATTERN = /^r[1-9]\d{0,3}$/;

/** Null unless the session's latest prompt with files has one of that number. A sub-agent has the files of its turn. */
export function resolveTurnResource(
  contextStore: DocumentToolDeps['resourceContextStore'],
  sessionId: string,
  resourceId: string,
): WorkspaceFileRef | null {
  const marker = turnMarkers(contextStore, sessionId).find((marker) => marker.resourceId === resourceId);
  return parseWorkspaceFileRefUri(marker?.uri);
}

/** The ids of all of them. */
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
