// Which of the files that an answer has handed over nobody gets. The agent may also hand over once more what the user has
// already, or what a tool has put into the case: those aren't missing.
import path from 'node:path';
import { comparingForm } from '../../../../src/services/dsh/nameSpellings.ts';
import { errorText } from '../../../common/errorText.ts';
import { ARTIFACT_CANDIDATE_STATUSES } from '../../../localWorkspace/store/artifact-ledger.ts';
import { wantedNamesOf } from '../../../localWorkspace/store/file-names.ts';
import type { ArtifactLedger } from '../../artifactCommit/index.ts';
import type { RefusedDeliverables } from '../../eventProjection/subscriptionPipeline.ts';
import { sessionFolderOf } from '../../sidecarSandbox.ts';
import { type Bridge, turnsOf, workspaceOf } from '../bridge.ts';
import { sandboxRootOf, signedInArtifacts } from './artifactService.ts';

const MAX_FOUND = 500;
/** Sub-agents' hand-overs get numbers from here on: every session counts its records from the beginning. */
export const FIRST_SEQ_OF_SUB_AGENTS = 2 ** 47;

/** The errors of candidates whose file was never read: the user may have it already. */
const UNREAD_FILE_ERRORS: readonly (string | null)[] = ['VALIDATION_REJECTED', 'TURN_CANDIDATE_LIMIT'];

export interface HandOver extends RefusedDeliverables {
  readonly sessionId: string;
  /** Where the question was asked; null where nobody knows. */
  readonly workspaceId: string | null;
}

/** Has the end of the turn name those that nobody gets. `registration` settles once the ledger has the files. */
export function noteHandOver(bridge: Bridge, handOver: HandOver, registration?: Promise<void>): void {
  const { sessionId, turnId, presentedEventSeq } = handOver;
  const oldFiles = new Set<number>();
  turnsOf(bridge, sessionId).files.note(turnId, presentedEventSeq, async () => {
    await registration;
    return findMissing(bridge, handOver, oldFiles);
  });
}

/** Sub-agents' hand-overs, which stand in no record of the session: those of an earlier run are known from the ledger. */
export async function noteFilesOfSubAgents(bridge: Bridge, sessionId: string): Promise<void> {
  try {
    const signedIn = await signedInArtifacts(bridge);
    if (signedIn === null) return;
    const { service, ownerScope } = signedIn;
    const rows = service.ledger
      .listArtifactCandidateRecords({ ownerScope, sessionId, statuses: ARTIFACT_CANDIDATE_STATUSES })
      .filter((row) => row.presented_event_seq >= FIRST_SEQ_OF_SUB_AGENTS);
    const workspaceId = workspaceOf(bridge, sessionId, null);
    for (const [presentedEventSeq, handed] of Map.groupBy(rows, (row) => row.presented_event_seq)) {
      const files = handed.map(({ display_name }) => ({ path: display_name ?? '' }));
      noteHandOver(bridge, { sessionId, turnId: handed[0]!.turn_id, workspaceId, presentedEventSeq, files });
    }
  } catch (error) {
    bridge.logger.warn(`artifact restore failed for sub-agents: ${errorText(error)}`);
  }
}

async function findMissing(
  bridge: Bridge,
  { workspaceId, files, ...event }: HandOver,
  /** Indexes of files that held nothing new at an earlier look: a newer version belongs to a later answer. */
  oldFiles: Set<number>,
): Promise<readonly string[]> {
  const signedIn = await signedInArtifacts(bridge);
  if (signedIn === null) return [];
  const { service, ownerScope } = signedIn;
  const { registry, ledger, context } = service;
  const { sessionId } = event;
  // Ends what can't be saved any more.
  registry.listCandidates(ownerScope, sessionId);
  const rows = ledger.findArtifactCandidatesForEvent({ ownerScope, ...event });
  const folder = sessionFolderOf(sandboxRootOf(bridge), sessionId);
  const lost = files
    .map((file, index) => ({ ...file, index, row: rows.find((row) => row.presented_file_index === index) }))
    .filter(({ row }) => !row || row.status === 'failed' || row.status === 'expired')
    .map(({ path: file, index, row }) => {
      const wasRead = row !== undefined && !UNREAD_FILE_ERRORS.includes(row.error_code);
      if (!wasRead && !registry.hasNewFileAt(folder, file)) oldFiles.add(index);
      return { name: path.basename(file), row, isNew: !oldFiles.has(index) };
    });
  if (lost.length === 0) return [];

  const taken = ledger
    .listArtifactCandidateRecords({ ownerScope, sessionId, statuses: ['proposed', 'created', 'rejected'] })
    .map((row) => ({ ...row, forms: formsOf(row.display_name ?? '') }));
  // What an earlier turn has saved may have been deleted since, and asked for again, as what was refused there.
  const offered = taken.filter(({ status, turn_id }) => status === 'proposed' || turn_id === event.turnId);
  const place = { ownerScope, workspaceId: workspaceId ?? context.activeWorkspaceId() ?? '' };
  const made = await findMade(ledger, place, new Set(lost.map(({ name }) => formOf(name))));
  const there = new Set([...offered, ...made].flatMap(({ forms }) => forms));
  const startedAt = turnsOf(bridge, sessionId).startTimes.get(event.turnId) ?? Number.POSITIVE_INFINITY;
  const madeByTools = made.filter(
    ({ id, updated_at }) => Date.parse(updated_at) >= startedAt && !taken.some((row) => row.file_id === id),
  );
  const isThere = ({ name, isNew, row }: (typeof lost)[number]) => {
    const form = formOf(name);
    if (!isNew) return there.has(form);
    // What was there before is another file. For a draft that was refused, a tool may have made the real one.
    const later = taken.filter((other) => row && other.ledger_row_id > row.ledger_row_id);
    const others = row?.status === 'failed' ? [...later, ...madeByTools] : later;
    return others.some(({ forms }) => forms.includes(form));
  };
  return lost.filter((file) => !isThere(file)).map(({ name }) => name);
}

/** What the agent and its tools have made there, as far as its names are wanted. */
async function findMade(
  ledger: ArtifactLedger,
  place: { readonly ownerScope: string; readonly workspaceId: string },
  wanted: ReadonlySet<string>,
) {
  const isWanted = ({ name }: { readonly name: string }) => formsOf(name).some((form) => wanted.has(form));
  try {
    const found = await ledger.findFilesByName({ ...place, area: 'output_file', isWanted, limit: MAX_FOUND });
    return found.map((file) => ({ ...file, forms: formsOf(file.name) }));
  } catch {
    // The case is gone.
    return [];
  }
}

/**
 * Tools leave out or replace the signs in a name: 身份_脱敏.txt for 身份（脱敏）.txt. A sign between two digits still counts:
 * 证据1-1 isn't 证据11.
 */
const formOf = (name: string) =>
  comparingForm(name.replace(/\s+/g, '-'))
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/(?<!\p{N})-|-(?!\p{N})/gu, '');

/** Where the wanted name was taken, a file has got a number. */
const formsOf = (found: string) => wantedNamesOf(found).map(formOf);
