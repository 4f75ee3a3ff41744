// From which files a pleading is filled in. New ones may be another client's, for whom nothing of the draft may be used.
import { isDeepStrictEqual } from 'node:util';
import { isFilled, isRecord, textOrEmpty } from '../../../src/services/dsh/text.ts';

/** Files by their ids. */
export interface DraftMaterial {
  /** What the draft is filled in from. */
  readonly files: readonly string[];
  /** What was read since the draft was saved, a list for each time. */
  readonly readings: readonly (readonly string[])[];
  /** The last prompt whose attached files are accounted for. */
  readonly promptId: string;
}

export const NO_MATERIAL: DraftMaterial = { files: [], readings: [], promptId: '' };

export function readDraftMaterial(stored: unknown): DraftMaterial {
  if (!isRecord(stored)) return NO_MATERIAL;
  const listOf = (value: unknown) => (Array.isArray(value) ? value.filter(isFilled) : []);
  return {
    files: listOf(stored.files),
    readings: Array.isArray(stored.readings) ? stored.readings.map(listOf) : [],
    promptId: textOrEmpty(stored.promptId),
  };
}

/** The same object where nothing is new, as with the segments of one long file. */
export function withReading(
  material: DraftMaterial,
  fileIds: readonly string[],
  promptId = material.promptId,
): DraftMaterial {
  const { readings } = material;
  const isKnown = promptId === material.promptId && isDeepStrictEqual(readings.at(-1), fileIds);
  return isKnown ? material : { ...material, readings: [...readings, fileIds], promptId };
}

/** The model reads attached files with the prompt, and may not ask for the form again. */
export function withAttached(
  material: DraftMaterial,
  { promptId, fileIds }: { readonly promptId: string; readonly fileIds: readonly string[] },
): DraftMaterial {
  const isNews = fileIds.length > 0 && promptId !== material.promptId;
  return isNews ? withReading(material, fileIds, promptId) : material;
}

export const hasNewFile = ({ files, readings }: DraftMaterial): boolean =>
  readings.flat().some((fileId) => !files.includes(fileId));

/** Whether nothing that was read last has to do with the draft. */
export function isOfOtherFiles({ files, readings }: DraftMaterial): boolean {
  const last = readings.at(-1) ?? [];
  return last.length > 0 && !last.some((fileId) => files.includes(fileId));
}

/** For a save. Only what was read last is sure to be in it: with more, another client's file might pass for known. */
export function savedMaterial(
  { files, readings, promptId }: DraftMaterial,
  isAnother: boolean,
): DraftMaterial {
  const last = readings.at(-1) ?? [];
  const known = isAnother && last.length > 0 ? [] : files;
  return { files: [...new Set([...known, ...last])], readings: [], promptId };
}
