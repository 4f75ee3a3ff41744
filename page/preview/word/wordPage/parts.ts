// Reads a part of a Word file, such as the main document or the footnotes, with its relationships. These say where the
// pictures of the part are stored.
import {
  xmlAttrValue,
  xmlElements,
} from '../../../../host/dsh/resourceContext/fileText/readerProcess/officeXml.ts';
import { resolvePartPath } from './archive.ts';

export interface Part {
  readonly xml: string;
  /** The XML of the part's relationships, or an empty string. */
  readonly relationships: string;
  /**
   * Returns the path of the part to which a relationship points, or undefined if the relationship is missing or points
   * outside the file.
   */
  pathById(id: string | undefined): string | undefined;
}

/** Reads a part and its relationships. `readText` must return an empty string if a part is missing. */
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
