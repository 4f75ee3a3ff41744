// Finds files that the agent has handed over but the user doesn't get, so that the end of the turn can name them. A
// file isn't missing if the user already has it, or if a tool has saved it in the workspace.
import path from 'node:path';
import { normalizeName } from '#shared/nameSpellings.ts';
import { errorText } from '../../../common/errorText.ts';
import { ARTIFACT_CANDIDATE_STATUSES } from '../../../localWorkspace/store/artifactLedger.ts';
import { withAndWithoutNumber } from '../../../localWorkspace/store/fileNames.ts';
import type { ArtifactLedger } from '../../artifactCommit/index.ts';
import type { RefusedDeliverables } from '../../eventProjection/subscriptionPipeline.ts';
import { sessionFolderOf } from '../../sidecarSandbox.ts';
import { type Bridge, turnsOf, workspaceOf } from '../bridge.ts';
import { loadArtifactServiceAndUser, sandboxRootOf } from './artifactService.ts';

const MAX_FOUND_FILES = 500;
/** Event numbers for files of sub-agents start here, so that they differ from the session's own event numbers. */
export const FIRST_SEQ_OF_SUB_AGENTS = 2 ** 47;

/**
 * Error codes of files that couldn't be read, were handed over twice, or were too many for one turn. The user may
 * already have such a file.
 */
const UNREAD_FILE_ERRORS: readonly (string | null)[] = ['VALIDATION_REJECTED', 'TURN_CANDIDATE_LIMIT'];

export interface HandedOverFiles extends RefusedDeliverables {
  readonly sessionId: string;
  /** The workspace in which the question was asked, or null if it is unknown. */
  readonly workspaceId: string | null;
}

/**
 * Adds a check that runs when the turn's end is shown and finds the files that the user doesn't get. `registration`
 * settles when the files are in the ledger.
 */
export function addMissingFilesCheck(
  bridge: Bridge,
  handedOver: HandedOverFiles,
  registration?: Promise<void>,
): void {
  const { sessionId, turnId, presentedEventSeq } = handedOver;
  const oldFileIndexes = new Set<number>();
  turnsOf(bridge, sessionId).missingFileChecks.addCheck(turnId, presentedEventSeq, async () => {
    await registration;
    return findMissing(bridge, handedOver, oldFileIndexes);
  });
}

/**
 * Calls `addMissingFilesCheck` for files that sub-agents handed over before a restart. The engine's records of the
 * session don't contain these files, but the ledger does.
 */
export async function addSubAgentFileChecks(bridge: Bridge, sessionId: string): Promise<void> {
  try {
    const serviceAndUser = await loadArtifactServiceAndUser(bridge);
    if (serviceAndUser === null) return;
    const { service, ownerScope } = serviceAndUser;
    const rows = service.ledger
      .listArtifactCandidateRecords({ ownerScope, sessionId, statuses: ARTIFACT_CANDIDATE_STATUSES })
      .filter((row) => row.presented_event_seq >= FIRST_SEQ_OF_SUB_AGENTS);
    const workspaceId = workspaceOf(bridge, sessionId, null);
    for (const [presentedEventSeq, eventRows] of Map.groupBy(rows, (row) => row.presented_event_seq)) {
      const files = eventRows.map(({ display_name }) => ({ path: display_name ?? '' }));
      addMissingFilesCheck(bridge, {
        sessionId,
        turnId: eventRows[0]!.turn_id,
        workspaceId,
        presentedEventSeq,
        files,
      });
    }
  } catch (error) {
    bridge.logger.warn(`artifact restore failed for sub-agents: ${errorText(error)}`);
  }
}

async function findMissing(
  bridge: Bridge,
  { workspaceId, files, ...event }: HandedOverFiles,
  /**
   * Indexes of files that had no new version in at least one check. If a new version exists now, it belongs to a later
   * answer.
   */
  oldFileIndexes: Set<number>,
): Promise<readonly string[]> {
  const serviceAndUser = await loadArtifactServiceAndUser(bridge);
  if (serviceAndUser === null) return [];
  const { service, ownerScope } = serviceAndUser;
  const { registry, ledger, context } = service;
  const { sessionId } = event;
  // This call marks files that have waited too long as expired.
  registry.listCandidates(ownerScope, sessionId);
  const rows = ledger.findArtifactCandidatesForEvent({ ownerScope, ...event });
  const folder = sessionFolderOf(sandboxRootOf(bridge), sessionId);
  const unsavedFiles = files
    .map((file, index) => ({ ...file, index, row: rows.find((row) => row.presented_file_index === index) }))
    .filter(({ row }) => !row || row.status === 'failed' || row.status === 'expired')
    .map(({ path: file, index, row }) => {
      const wasRead = row !== undefined && !UNREAD_FILE_ERRORS.includes(row.error_code);
      if (!wasRead && !registry.hasNewFileAt(folder, file)) oldFileIndexes.add(index);
      return { name: path.basename(file), row, isNew: !oldFileIndexes.has(index) };
    });
  if (unsavedFiles.length === 0) return [];

  const knownCandidates = ledger
    .listArtifactCandidateRecords({ ownerScope, sessionId, statuses: ['proposed', 'created', 'rejected'] })
    .map((row) => ({ ...row, comparableNames: comparableNamesOf(row.display_name ?? '') }));
  // Files that were saved or refused in other turns don't count: the user may have deleted them since, or asked for new
  // versions.
  const currentCandidates = knownCandidates.filter(
    ({ status, turn_id }) => status === 'proposed' || turn_id === event.turnId,
  );
  const scope = { ownerScope, workspaceId: workspaceId ?? context.activeWorkspaceId() ?? '' };
  const outputFiles = await findOutputFiles(
    ledger,
    scope,
    new Set(unsavedFiles.map(({ name }) => comparableNameOf(name))),
  );
  const availableNames = new Set(
    [...currentCandidates, ...outputFiles].flatMap(({ comparableNames }) => comparableNames),
  );
  const startedAt = turnsOf(bridge, sessionId).startTimes.get(event.turnId) ?? Number.POSITIVE_INFINITY;
  const toolFiles = outputFiles.filter(
    ({ id, updated_at }) =>
      Date.parse(updated_at) >= startedAt && !knownCandidates.some((row) => row.file_id === id),
  );
  const isAvailable = ({ name, isNew, row }: (typeof unsavedFiles)[number]) => {
    const comparableName = comparableNameOf(name);
    if (!isNew) return availableNames.has(comparableName);
    // Only a file that was handed over later can replace this one: an older file with the same name is a different
    // file. If the agent's file was invalid, a valid file that a tool has made counts too.
    const laterCandidates = knownCandidates.filter((other) => row && other.ledger_row_id > row.ledger_row_id);
    const otherFiles = row?.status === 'failed' ? [...laterCandidates, ...toolFiles] : laterCandidates;
    return otherFiles.some(({ comparableNames }) => comparableNames.includes(comparableName));
  };
  return unsavedFiles.filter((file) => !isAvailable(file)).map(({ name }) => name);
}

/** Finds files in the workspace that the agent or its tools have made and that have one of the wanted names. */
async function findOutputFiles(
  ledger: ArtifactLedger,
  scope: { readonly ownerScope: string; readonly workspaceId: string },
  wantedNames: ReadonlySet<string>,
) {
  const isWanted = ({ name }: { readonly name: string }) =>
    comparableNamesOf(name).some((comparableName) => wantedNames.has(comparableName));
  try {
    const found = await ledger.findFilesByName({
      ...scope,
      area: 'output_file',
      isWanted,
      limit: MAX_FOUND_FILES,
    });
    return found.map((file) => ({ ...file, comparableNames: comparableNamesOf(file.name) }));
  } catch {
    // The workspace no longer exists, or no workspace is open.
    return [];
  }
}

/**
 * Tools change the punctuation in file names: 身份（脱敏）.txt becomes 身份_脱敏.txt. So punctuation is ignored, except between
 * two digits: 证据1-1 isn't 证据11.
 */
const comparableNameOf = (name: string) =>
  normalizeName(name.replace(/\s+/g, '-'))
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/(?<!\p{N})-|-(?!\p{N})/gu, '');

/** A number may have been added because the name was taken: 函 (2).md also counts as 函.md. */
const comparableNamesOf = (fileName: string) => withAndWithoutNumber(fileName).map(comparableNameOf);
