// Finds the parts of a Word file. They may have any name and lie in any folder; relationships lead from one to the next.
import {
  xmlAttrValue,
  xmlElements,
} from '../../host/dsh/resourceContext/fileText/readerProcess/officeXml.ts';
import { partPath } from './archive.ts';

export interface Part {
  readonly xml: string;
  /** As they stand in the file. */
  readonly relationships: string;
  /** Undefined where the relationship is missing, or leads out of the file. */
  pathById(id: string | undefined): string | undefined;
  /** The part of this kind, such as "styles". */
  pathByKind(kind: string): string | undefined;
}

/** What begins the ways to all others. */
export const PACKAGE = '/';

/** `readText` gives an empty text for what there isn't. */
export async function readPart(path: string, readText: (path: string) => Promise<string>): Promise<Part> {
  const relationships = await readText(path.replace(/[^/]*$/, '_rels/$&.rels'));
  const tags = Array.from(xmlElements(relationships, 'Relationship'), ({ tag }) => tag);
  const pathOf = (tag = '') => {
    const target = xmlAttrValue(tag, 'Target');
    const isOutside = xmlAttrValue(tag, 'TargetMode') === 'External';
    return target === undefined || isOutside ? undefined : partPath(target, path);
  };
  const tagsById = new Map(tags.map((tag) => [xmlAttrValue(tag, 'Id'), tag]));
  return {
    xml: path === PACKAGE ? '' : await readText(path),
    relationships,
    pathById: (id) => pathOf(tagsById.get(id)),
    pathByKind: (kind) => pathOf(tags.find((tag) => xmlAttrValue(tag, 'Type')?.endsWith(`/${kind}`))),
  };
}
