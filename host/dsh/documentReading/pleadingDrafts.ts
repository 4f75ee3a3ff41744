// What is filled in of a court's form so far: one file for each session and form, with a draft for each set of parties.
// It holds their data, so it goes with its conversation.
import { mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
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
  /** Those that have saved it since the conversation itself did. */
  readonly subAgents: readonly string[];
}

export interface ElementDrafts {
  /** The one that was saved last comes first. */
  readonly drafts: readonly ElementDraft[];
  /** Something was read since then, which may be about other parties. */
  readonly hasNews: boolean;
  /** How the last save said whose it is; empty where it didn't. Null while that is asked, and not answered yet. */
  readonly answer: string | null;
}

/** Nobody knows whose the next values are, nor whose document is meant. */
export const isOwnerUnclear = ({ hasNews, answer }: ElementDrafts): boolean => hasNews || answer === null;

/** An id that would lead out of the folder has no draft. */
const PATH_CHARACTERS = /[/\\\0]/;

export function createElementDrafts(getFolder: () => string) {
  /** Null where drafts can't be kept. */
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
    readElementDrafts(sessionId: string, templateId: string): ElementDrafts {
      const file = elementDraftPath(sessionId, templateId);
      return parseDrafts(file === null ? null : readJsonDocument(file));
    },
    writeElementDrafts(sessionId: string, templateId: string, drafts: ElementDrafts): boolean {
      const file = elementDraftPath(sessionId, templateId);
      return file !== null && writeDrafts(file, drafts);
    },
  };
}

/** On every form of the session, the next save has to say whose it is. False when that can't be kept. */
export function markNewsInDrafts(folder: string, sessionId: string): boolean {
  let areAllSaved = true;
  for (const file of draftFilesOf(folder, sessionId)) {
    const draftState = parseDrafts(readJsonDocument(file));
    const needsNoChange = draftState.hasNews || draftState.drafts.length === 0 || isTemporary(file);
    areAllSaved = (needsNoChange || writeDrafts(file, { ...draftState, hasNews: true })) && areAllSaved;
  }
  return areAllSaved;
}

/** For a conversation that is deleted for good. */
export function deleteElementDrafts(folder: string, sessionId: string): void {
  for (const file of draftFilesOf(folder, sessionId)) removeFile(file);
}

function draftFilesOf(folder: string, sessionId: string): string[] {
  const isOwn = (file: string) => {
    const stored = readJsonDocument(file);
    return isRecord(stored) && stored.sessionId === sessionId;
  };
  try {
    return readdirSync(folder)
      .filter((name) => name.startsWith(`${sessionId}-`))
      .map((name) => path.join(folder, name))
      .filter((file) => isTemporary(file) || isOwn(file));
  } catch {
    return [];
  }
}

/** Left of a write that a kill cut short. */
const isTemporary = (file: string) => file.endsWith('.tmp');

function writeDrafts(file: string, { drafts, ...state }: ElementDrafts): boolean {
  const [last, ...others] = drafts;
  try {
    replaceFile(file, JSON.stringify({ ...last, ...state, others }, null, 2));
    return true;
  } catch {
    return false;
  }
}

function parseDrafts(stored: unknown): ElementDrafts {
  if (!isRecord(stored)) return { drafts: [], hasNews: false, answer: '' };
  const { others, hasNews, answer, material } = stored;
  const drafts = [stored, ...(Array.isArray(others) ? others : [])].flatMap(
    (draft) => parseDraft(draft) ?? [],
  );
  // Older versions listed what was read since the last save.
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
  const values = Object.entries(draft.values).filter(([, value]) => isKnownValue(value));
  // Older versions kept a blank one for a form that was only looked at.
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

/** The model never sees the parties' numbers, and writes what stands in their place. */
const isKnownValue = (value: unknown): value is string => hasValue(value) && !hasPlaceholder(value);
