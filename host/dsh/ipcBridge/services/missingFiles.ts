// Which of the files that an answer has handed over nobody gets. The agent may also hand over once more what the user has
// already, or what a tool has put into the case: those aren't missing.
import path from 'node:path';
import { normalizeName } from '../../../../src/services/dsh/nameSpellings.ts';
import { errorText } from '../../../common/errorText.ts';
import { ARTIFACT_CANDIDATE_STATUSES } from '../../../localWorkspace/store/artifact-ledger.ts';
import { wantedNamesOf } from '../../../localWorkspace/store/file-names.ts';
import type { ArtifactLedger } from '../../artifactCommit/index.ts';
import type { RefusedDeliverables } from '../../eventProjection/subscriptionPipeline.ts';
import { sessionFolderOf } from '../../sidecarSandbox.ts';
import { type Bridge, turnsOf, workspaceOf } from '../bridge.ts';
import { loadForSignedInUser, sandboxRootOf } from './artifactService.ts';

const MAX_FOUND_FILES = 500;
/** Sub-agents' hand-overs get numbers from here on: every session counts its records from the beginning. */
export const FIRST_SEQ_OF_SUB_AGENTS = 2 ** 47;

/** The errors of candidates whose file was never read: the user may have it already. */
const UNREAD_FILE_ERRORS: readonly (string | null)[] = ['VALIDATION_REJECTED', 'TURN_CANDIDATE_LIMIT'];

export interface HandedOverFiles extends RefusedDeliverables {
  readonly sessionId: string;
  /** Where the question was asked; null where nobody knows. */
  readonly workspaceId: string | null;
}

/** Has the end of the turn name those that nobody gets. `registration` settles once the ledger has the files. */
export function trackHandedOverFiles(
  bridge: Bridge,
  handedOver: HandedOverFiles,
  registration?: Promise<void>,
): void {
  const { sessionId, turnId, presentedEventSeq } = handedOver;
  const oldFileIndexes = new Set<number>();
  turnsOf(bridge, sessionId).handedFiles.addCheck(turnId, presentedEventSeq, async () => {
    await registration;
    return findMissing(bridge, handedOver, oldFileIndexes);
  });
}

/** Sub-agents' hand-overs, which stand in no record of the session: those of an earlier run are known from the ledger. */
export async function trackFilesOfSubAgents(bridge: Bridge, sessionId: string): Promise<void> {
  try {
    const signedIn = await loadForSignedInUser(bridge);
    if (signedIn === null) return;
    const { service, ownerScope } = signedIn;
    const rows = service.ledger
      .listArtifactCandidateRecords({ ownerScope, sessionId, statuses: ARTIFACT_CANDIDATE_STATUSES })
      .filter((row) => row.presented_event_seq >= FIRST_SEQ_OF_SUB_AGENTS);
    const workspaceId = workspaceOf(bridge, sessionId, null);
    for (const [presentedEventSeq, eventRows] of Map.groupBy(rows, (row) => row.presented_event_seq)) {
      const files = eventRows.map(({ display_name }) => ({ path: display_name ?? '' }));
      trackHandedOverFiles(bridge, {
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
  /** Indexes of files that held nothing new at an earlier look: a newer version belongs to a later answer. */
  oldFileIndexes: Set<number>,
): Promise<readonly string[]> {
  const signedIn = await loadForSignedInUser(bridge);
  if (signedIn === null) return [];
  const { service, ownerScope } = signedIn;
  const { registry, ledger, context } = service;
  const { sessionId } = event;
  // Ends what can't be saved any more.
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
  // What an earlier turn has saved may have been deleted since, and asked for again, as what was refused there.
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
    // What was there before is another file. For a draft that was refused, a tool may have made the real one.
    const laterCandidates = knownCandidates.filter((other) => row && other.ledger_row_id > row.ledger_row_id);
    const otherFiles = row?.status === 'failed' ? [...laterCandidates, ...toolFiles] : laterCandidates;
    return otherFiles.some(({ comparableNames }) => comparableNames.includes(comparableName));
  };
  return unsavedFiles.filter((file) => !isAvailable(file)).map(({ name }) => name);
}

/** What the agent and its tools have made there, as far as its names are wanted. */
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
    // The case is gone.
    return [];
  }
}

/**
 * Tools leave out or replace the signs in a name: 身份_脱敏.txt for 身份（脱敏）.txt. A sign between two digits still counts:
 * 证据1-1 isn't 证据11.
 */
const comparableNameOf = (name: string) =>
  normalizeName(name.replace(/\s+/g, '-'))
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/(?<!\p{N})-|-(?!\p{N})/gu, '');

/** Where the wanted name was taken, a file has got a number. */
const comparableNamesOf = (fileName: string) => wantedNamesOf(fileName).map(comparableNameOf);
