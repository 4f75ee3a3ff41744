// Stores the values of unfinished court forms: one file for each session and form, with a draft for each set of
// parties. The files contain personal data, so they are deleted with the conversation.
import { mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { isFilled, isRecord, textOrEmpty } from '#shared/simpleValues.ts';
import { removeFile } from '../../common/removal.ts';
import { readJsonDocument, replaceFile } from '../../common/smallDocument.ts';
import { type ElementValues, hasValue } from '../elementIndictment/completion.ts';
import { hasPlaceholder } from '../resourceContext/index.ts';

export interface ElementDraft {
  readonly templateId: string;
  readonly sessionId: string;
  readonly values: ElementValues;
  readonly repeatGroups: readonly unknown[];
  /** Fields whose value the user has confirmed. */
  readonly confirmed: readonly string[];
  readonly ready: boolean;
  readonly missingCount?: number;
  readonly updatedAt: string;
  /** Session ids of the sub-agents that have saved this draft. Emptied when the conversation itself saves the draft. */
  readonly subAgents: readonly string[];
}

export interface DraftState {
  /** The latest saved draft comes first. */
  readonly drafts: readonly ElementDraft[];
  /** True if files were read or attached since the last save. They may be about other parties. */
  readonly hasNews: boolean;
  /**
   * How the last successful save named its draft: with the parties' names, or with 另起 for a new case. Empty if the save
   * named no draft. Null if a later save was refused and may have been for another draft.
   */
  readonly answer: string | null;
}

/** True if the next values or the next document may be for other parties than the latest draft. */
export const arePartiesUnclear = ({ hasNews, answer }: DraftState): boolean => hasNews || answer === null;

/** Ids with these characters could lead to a file outside the folder, so no draft is saved for them. */
const PATH_CHARACTERS = /[/\\\0]/;

export function createElementDrafts(getFolder: () => string) {
  /** Returns null if there is no folder for drafts, or if an id can't be part of a file name. */
  function elementDraftPath(sessionId: string, templateId: string): string | null {
    const name = `${sessionId}-${templateId}.json`;
    if (PATH_CHARACTERS.test(name)) return null;
    try {
      const folder = getFolder();
      if (folder === '') return null;
      mkdirSync(folder, { recursive: true });
      return path.join(folder, name);
    } catch {
      return null;
    }
  }

  return {
    readElementDrafts(sessionId: string, templateId: string): DraftState {
      const file = elementDraftPath(sessionId, templateId);
      return parseDrafts(file === null ? null : readJsonDocument(file));
    },
    writeElementDrafts(sessionId: string, templateId: string, drafts: DraftState): boolean {
      const file = elementDraftPath(sessionId, templateId);
      return file !== null && writeDrafts(file, drafts);
    },
  };
}

/**
 * Records in the session's drafts that files were read, so that the next save must name its parties. Returns false if a
 * draft can't be saved.
 */
export function markNewFilesInDrafts(folder: string, sessionId: string): boolean {
  let areAllSaved = true;
  for (const file of draftFilesOf(folder, sessionId)) {
    const draftState = parseDrafts(readJsonDocument(file));
    const needsNoChange = draftState.hasNews || draftState.drafts.length === 0 || isTemporary(file);
    areAllSaved = (needsNoChange || writeDrafts(file, { ...draftState, hasNews: true })) && areAllSaved;
  }
  return areAllSaved;
}

export function deleteElementDrafts(folder: string, sessionId: string): void {
  for (const file of draftFilesOf(folder, sessionId)) removeFile(file);
}

function draftFilesOf(folder: string, sessionId: string): string[] {
  const isOfSession = (file: string) => {
    const stored = readJsonDocument(file);
    return isRecord(stored) && stored.sessionId === sessionId;
  };
  try {
    return readdirSync(folder)
      .filter((name) => name.startsWith(`${sessionId}-`))
      .map((name) => path.join(folder, name))
      .filter((file) => isTemporary(file) || isOfSession(file));
  } catch {
    return [];
  }
}

/** True for a file that was left behind when the application was killed while saving. */
const isTemporary = (file: string) => file.endsWith('.tmp');

function writeDrafts(file: string, { drafts, ...state }: DraftState): boolean {
  const [last, ...others] = drafts;
  try {
    replaceFile(file, JSON.stringify({ ...last, ...state, others }, null, 2));
    return true;
  } catch {
    return false;
  }
}

function parseDrafts(stored: unknown): DraftState {
  if (!isRecord(stored)) return { drafts: [], hasNews: false, answer: '' };
  const { others, hasNews, answer, material } = stored;
  const drafts = [stored, ...(Array.isArray(others) ? others : [])].flatMap(
    (draft) => parseDraft(draft) ?? [],
  );
  // Instead of `hasNews`, older versions saved a list of what was read since the last save.
  const readings = isRecord(material) ? material.readings : null;
  return {
    drafts,
    hasNews: hasNews === true || (Array.isArray(readings) && readings.length > 0),
    answer: answer === null ? null : textOrEmpty(answer),
  };
}

function parseDraft(draft: unknown): ElementDraft | null {
  if (!isRecord(draft) || !isRecord(draft.values)) return null;
  const { repeatGroups, confirmed, missingCount, updatedAt, subAgents } = draft;
  const values = Object.entries(draft.values).filter(([, value]) => isRealValue(value));
  // Older versions also saved an empty draft for a form that the model had only read.
  if (values.length === 0 && updatedAt === '') return null;
  return {
    templateId: textOrEmpty(draft.templateId),
    sessionId: textOrEmpty(draft.sessionId),
    values: Object.fromEntries(values) as ElementValues,
    repeatGroups: Array.isArray(repeatGroups) ? repeatGroups : [],
    confirmed: Array.isArray(confirmed) ? confirmed.filter(isFilled) : [],
    ready: draft.ready === true,
    ...(typeof missingCount === 'number' && { missingCount }),
    updatedAt: textOrEmpty(updatedAt),
    subAgents: Array.isArray(subAgents) ? subAgents.filter(isFilled) : [],
  };
}

/**
 * False if the value is empty or contains a placeholder such as [已脱敏:身份证]. The model writes placeholders because it
 * can't see the real numbers.
 */
const isRealValue = (value: unknown): value is string => hasValue(value) && !hasPlaceholder(value);
