// Removes unsafe entries from the engine's standard preset. Works on the lines of the YAML file, so that the order and
// the comments of the other entries stay.
import { indentOf, isBlank } from '#shared/simpleValues.ts';
import {
  DSH_BUILTIN_PRESET_PLUGIN_DENYLIST,
  DSH_BUILTIN_PRESET_TOOL_PLUGIN_ALLOWLIST,
  DSH_FS_TOOLS_PLUGIN_NAME,
  DSH_PERSONA_PLUGIN_NAME,
  ENGINE_TOOL_PLUGIN_PREFIX,
} from '../engineProfile/enginePackages.ts';

export const DSH_FS_TOOLS_PRESET_ENTRY_ID = 'tool-fs';

export const DSH_BUILTIN_PRESET_ENTRY_ALLOWLIST: readonly string[] = ['tool-ask-user', 'present'];

export const DSH_BUILTIN_PRESET_ENTRY_DENYLIST: readonly string[] = [
  'tool-bash',
  'tool-pwsh',
  DSH_FS_TOOLS_PRESET_ENTRY_ID,
  'tool-fs-search',
  'tool-jobs',
  'skill-filesystem',
  'tool-skill',
  'command-goal',
  'tool-goal',
  'delegation',
  'tool-todo',
  'tool-web',
  'tool-plugin-manager',
];
export const DSH_PRESET_ENTRY_RC3_DENYLIST_EXTRA = 'tool-schedule';

// These lists contain both the ids of entries and the names of their plug-ins.
const UNSAFE_TOOLS: readonly string[] = [
  ...DSH_BUILTIN_PRESET_ENTRY_DENYLIST,
  DSH_PRESET_ENTRY_RC3_DENYLIST_EXTRA,
  ...DSH_BUILTIN_PRESET_PLUGIN_DENYLIST,
];
const FS_TOOLS: readonly string[] = [DSH_FS_TOOLS_PRESET_ENTRY_ID, DSH_FS_TOOLS_PLUGIN_NAME];
/** Ids and plug-ins of safe entries. A preset that contains none of them doesn't have the expected form. */
const KNOWN_SAFE_ENTRIES: readonly string[] = [
  'persona',
  DSH_PERSONA_PLUGIN_NAME,
  ...DSH_BUILTIN_PRESET_ENTRY_ALLOWLIST,
  ...DSH_BUILTIN_PRESET_TOOL_PLUGIN_ALLOWLIST,
];

/**
 * Removes each entry for which `isDenied` returns true. Also checks the entries inside other entries. `isDenied` gets
 * the lines of the entry.
 */
export function pruneEntries(
  lines: readonly string[],
  isDenied: (block: readonly string[]) => boolean,
): string[] {
  const kept: string[] = [];
  for (let index = 0; index < lines.length; ) {
    const line = lines[index];
    const end = isEntryStart(line) ? entryEnd(lines, index) : index;
    if (end > index && isDenied(lines.slice(index, end))) {
      const nextLine = lines.find((other, at) => at >= end && isSignificant(other)) ?? '';
      if (!isEntryStart(nextLine) || indentOf(nextLine) !== indentOf(line))
        markListEmpty(kept, indentOf(line));
      index = end;
    } else {
      kept.push(line);
      index += 1;
    }
  }
  return kept;
}

/**
 * Writes `[]` after the key of a list if all entries of the list were removed. Without this, the engine would read null
 * instead of an empty list.
 */
function markListEmpty(kept: string[], indent: number): void {
  const lastIndex = kept.findLastIndex(isSignificant);
  const line = kept[lastIndex] ?? '';
  const isKey = indentOf(line) < indent || (indentOf(line) === indent && !isEntryStart(line));
  if (isKey) kept[lastIndex] = line.replace(/:(?=\s*(?:#.*)?$)/, ': []');
}

const isComment = (line: string) => line.trimStart().startsWith('#');
const isSignificant = (line: string) => !isBlank(line) && !isComment(line);
const isEntryStart = (line: string) => /^\s*-(?:\s|$)/.test(line);

/**
 * Returns the index of the first line after the entry. All following lines with a deeper indent belong to the entry,
 * including the blank lines and comments between them.
 */
export function entryEnd(lines: readonly string[], start: number): number {
  const indent = indentOf(lines[start]);
  let end = start + 1;
  for (let index = end; index < lines.length; index += 1) {
    const line = lines[index];
    if (isBlank(line)) continue;
    if (indentOf(line) > indent) end = index + 1;
    else if (!isComment(line)) break;
  }
  return end;
}

const ENTRY_ID = /^\s*["']?id["']?\s*:/;

/**
 * Returns the id of an entry, or null if it isn't found. The id may be on any line of the entry, but not in a nested
 * entry.
 */
function entryId(block: readonly string[]): string | null {
  const inBraces = /^\s*-\s+\{\s*(["']?id\b)?/.exec(block[0]);
  if (inBraces) return (inBraces[1] && idsWithin(block)[0]) || null;
  // With a space in place of the dash, all keys of the entry have the same indent.
  const lines = [block[0].replace('-', ' '), ...block.slice(1)];
  const indent = indentOf(lines.find(isSignificant) ?? '');
  const idLineIndex = lines.findIndex((line) => indentOf(line) === indent && ENTRY_ID.test(line));
  return idLineIndex === -1 ? null : (valuesOf(ENTRY_ID, lines.slice(idLineIndex))[0] ?? null);
}

/** Returns all ids in the lines, including those of nested entries. */
function idsWithin(lines: readonly string[]): string[] {
  return valuesOf(/\bid["']?\s*:/, lines);
}

/**
 * Returns the names of all plug-ins in the lines, including those of nested entries. Values with a YAML anchor (`&x`)
 * are included, because another entry may use them as its plug-in.
 */
export function pluginNames(lines: readonly string[]): string[] {
  return valuesOf(/(?:name["']?\s*:|&\S+\s)/, lines);
}

/**
 * Returns the values of all keys that match `key`. A value may be on a line after its key. Between them may be comments
 * and a YAML anchor or tag.
 */
function valuesOf(key: RegExp, lines: readonly string[]): string[] {
  const pattern = new RegExp(`${key.source}(?=\\s*(?:[&!>|]\\S*\\s+|#.*\\n\\s*)*["']?([\\w.@/-]+))`, 'g');
  const text = lines.filter((line) => !isComment(line)).join('\n');
  return [...text.matchAll(pattern)].map(([, value]) => value);
}

/** Returns the lines of an entry without its nested entries. */
function ownLines(block: readonly string[]): string[] {
  const own = [block[0]];
  for (let index = 1; index < block.length; ) {
    const end = isEntryStart(block[index]) ? entryEnd(block, index) : index;
    if (end === index) own.push(block[index]);
    index = Math.max(end, index + 1);
  }
  return own;
}

/** Returns true if the entry itself is an unsafe tool. Its nested entries don't matter. */
export function isUnsafeTool(block: readonly string[], fsToolsEnabled: boolean): boolean {
  const unsafeTools = fsToolsEnabled ? UNSAFE_TOOLS.filter((tool) => !FS_TOOLS.includes(tool)) : UNSAFE_TOOLS;
  return namesWithin(ownLines(block)).some((name) =>
    unsafeTools.some((tool) => name === tool || name.startsWith(`${tool}/`)),
  );
}

/**
 * Checks that the preset has its entries in a list, where `pruneEntries` can remove unsafe tools. Returns false if
 * known entries or unsafe tools are outside a list, or if no known entry is found.
 */
export function hasExpectedForm(lines: readonly string[]): boolean {
  const linesOutsideEntries = ownLines(['', ...lines]);
  const hasKnownEntry = (part: readonly string[]) =>
    namesWithin(part).some((name) => KNOWN_SAFE_ENTRIES.includes(name));
  return (
    hasKnownEntry(lines) &&
    !hasKnownEntry(linesOutsideEntries) &&
    !isDeniedPresetEntry(null, linesOutsideEntries, false)
  );
}

const namesWithin = (lines: readonly string[]) => [...idsWithin(lines), ...pluginNames(lines)];

export function topLevelEntryId(line: string): string | null {
  return /^- id:\s*([\w.-]+)\s*$/.exec(line)?.[1] ?? null;
}

export function pruneUnsafeBuiltInPresetEntries(lines: readonly string[], fsToolsEnabled: boolean): string[] {
  const topIndent = indentOf(lines.find(isEntryStart) ?? '');
  return pruneEntries(lines, (block) =>
    indentOf(block[0]) === topIndent
      ? isDeniedPresetEntry(entryId(block), block, fsToolsEnabled)
      : isUnsafeTool(block, fsToolsEnabled),
  );
}

export function isDeniedPresetEntry(
  id: string | null,
  block: readonly string[],
  fsToolsEnabled: boolean,
): boolean {
  if (id !== null) {
    if (DSH_BUILTIN_PRESET_ENTRY_ALLOWLIST.includes(id)) return false;
    if (fsToolsEnabled && isFsToolsPresetEntry(id, block)) return false;
    if (DSH_BUILTIN_PRESET_ENTRY_DENYLIST.includes(id) || id.startsWith('tool-')) return true;
  } else if (isUnsafeTool(block, fsToolsEnabled)) {
    // `entryId` returns null for some forms of an id, for example for `{name: x, id: tool-bash}`.
    return true;
  }
  return entryContainsDeniedPlugin(block);
}

/** Returns true if this is the entry of the engine's file tools and it contains no other tool. */
export function isFsToolsPresetEntry(id: string, block: readonly string[]): boolean {
  const plugins = pluginNames(block);
  return (
    id === DSH_FS_TOOLS_PRESET_ENTRY_ID &&
    plugins.includes(DSH_FS_TOOLS_PLUGIN_NAME) &&
    plugins.every((name) => name === DSH_FS_TOOLS_PLUGIN_NAME || !name.startsWith(ENGINE_TOOL_PLUGIN_PREFIX))
  );
}

export function entryContainsDeniedPlugin(block: readonly string[]): boolean {
  return pluginNames(block).some(
    (name) =>
      DSH_BUILTIN_PRESET_PLUGIN_DENYLIST.includes(name) ||
      (name.startsWith(ENGINE_TOOL_PLUGIN_PREFIX) &&
        !DSH_BUILTIN_PRESET_TOOL_PLUGIN_ALLOWLIST.includes(name)),
  );
}
