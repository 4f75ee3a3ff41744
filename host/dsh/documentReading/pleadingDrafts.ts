// What is filled in of a court's form so far: one file for each session and form. It holds the parties' data, so it goes
// with its conversation.
import { mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';
import { removeFile } from '../../common/removal.ts';
import { readJsonDocument, writeFileWhole } from '../../common/smallDocument.ts';
import { type ElementValues, hasValue } from '../elementIndictment/completion.ts';
import { holdsPlaceholder } from '../resourceContext/index.ts';
import { type DraftMaterial, readDraftMaterial } from './pleadingMaterial.ts';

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
  readonly material: DraftMaterial;
}

/** An id that would lead out of the folder has no draft. */
const LEADS_ELSEWHERE = /[/\\\0]/;

export function createElementDrafts(folderOf: () => string) {
  /** Null where drafts can't be kept. */
  function elementDraftPath(sessionId: string, templateId: string): string | null {
    const name = `${sessionId}-${templateId}.json`;
    if (LEADS_ELSEWHERE.test(name)) return null;
    try {
      const folder = folderOf();
      if (folder === '') return null;
      mkdirSync(folder, { recursive: true });
      return path.join(folder, name);
    } catch {
      return null;
    }
  }

  return {
    readElementDraft(sessionId: string, templateId: string): ElementDraft | null {
      const file = elementDraftPath(sessionId, templateId);
      return file === null ? null : readDraft(file);
    },
    writeElementDraft(draft: ElementDraft): boolean {
      const file = elementDraftPath(draft.sessionId, draft.templateId);
      return file !== null && writeDraft(file, draft);
    },
  };
}

/** What was read may be of another client's, on whichever form. False when that can't be kept. */
export function noteInDrafts(
  folder: string,
  sessionId: string,
  note: (material: DraftMaterial) => DraftMaterial,
): boolean {
  let isKept = true;
  for (const name of listNames(folder)) {
    if (!name.startsWith(`${sessionId}-`) || !name.endsWith('.json')) continue;
    const file = path.join(folder, name);
    const draft = readDraft(file);
    if (draft?.sessionId !== sessionId) continue;
    const material = note(draft.material);
    if (material !== draft.material) isKept = writeDraft(file, { ...draft, material }) && isKept;
  }
  return isKept;
}

/** For a conversation that is deleted for good. */
export function deleteElementDrafts(folder: string, sessionId: string): void {
  for (const name of listNames(folder)) {
    const file = path.join(folder, name);
    if (!name.startsWith(`${sessionId}-`)) continue;
    // A write that a kill cut short has left its temporary file.
    if (name.endsWith('.tmp') || readDraft(file)?.sessionId === sessionId) removeFile(file);
  }
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function writeDraft(file: string, draft: ElementDraft): boolean {
  try {
    writeFileWhole(file, JSON.stringify(draft, null, 2));
    return true;
  } catch {
    return false;
  }
}

function readDraft(file: string): ElementDraft | null {
  const draft = readJsonDocument(file);
  if (!isRecord(draft) || !isRecord(draft.values)) return null;
  const { repeatGroups, confirmed, missingCount, material } = draft;
  const values = Object.entries(draft.values).filter(([, value]) => isKnownValue(value));
  return {
    templateId: textOrEmpty(draft.templateId),
    sessionId: textOrEmpty(draft.sessionId),
    values: Object.fromEntries(values) as ElementValues,
    repeatGroups: Array.isArray(repeatGroups) ? repeatGroups : [],
    confirmed: Array.isArray(confirmed) ? confirmed.filter(isFilled) : [],
    ready: draft.ready === true,
    ...(typeof missingCount === 'number' && { missingCount }),
    updatedAt: textOrEmpty(draft.updatedAt),
    material: readDraftMaterial(material),
  };
}

/** The model never sees the parties' numbers, and writes what stands in their place. */
export const isKnownValue = (value: unknown): value is string => hasValue(value) && !holdsPlaceholder(value);
