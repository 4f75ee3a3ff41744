// A part of a Word file, and where the pictures lie that stand in it: relationships lead to them.
import {
  xmlAttrValue,
  xmlElements,
} from '../../host/dsh/resourceContext/fileText/readerProcess/officeXml.ts';
import { resolvePartPath } from './archive.ts';

export interface Part {
  readonly xml: string;
  /** As they stand in the file. */
  readonly relationships: string;
  /** Undefined where the relationship is missing, or leads out of the file. */
  pathById(id: string | undefined): string | undefined;
}

/** `readText` gives an empty text for what there isn't. */
export async function readPart(path: string, readText: (path: string) => Promise<string>): Promise<Part> {
  const relationships = await readText(path.replace(/[^/]*$/, '_rels/$&.rels'));
  const tagsById = new Map(
    Array.from(xmlElements(relationships, 'Relationship'), ({ tag }) => [xmlAttrValue(tag, 'Id'), tag]),
  );
  return {
    xml: await readText(path),
    relationships,
    pathById(id) {
      const tag = tagsById.get(id) ?? '';
      const target = xmlAttrValue(tag, 'Target');
      const isOutside = xmlAttrValue(tag, 'TargetMode') === 'External';
      return target === undefined || isOutside ? undefined : resolvePartPath(target, path);
    },
  };
}
