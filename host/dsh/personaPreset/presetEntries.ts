// Which entries of the engine's standard preset a session of the workbench may keep. The engine's files are
// edited line by line, so that their order and comments stay.
import { indentOf, isBlank } from '../../../src/services/dsh/text.ts';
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

// These lists name entries by id and by plug-in.
const UNSAFE_TOOLS: readonly string[] = [
  ...DSH_BUILTIN_PRESET_ENTRY_DENYLIST,
  DSH_PRESET_ENTRY_RC3_DENYLIST_EXTRA,
  ...DSH_BUILTIN_PRESET_PLUGIN_DENYLIST,
];
const FS_TOOLS: readonly string[] = [DSH_FS_TOOLS_PRESET_ENTRY_ID, DSH_FS_TOOLS_PLUGIN_NAME];
/** What the workbench keeps of every standard preset. */
const KEPT_ENTRIES: readonly string[] = [
  'persona',
  DSH_PERSONA_PLUGIN_NAME,
  ...DSH_BUILTIN_PRESET_ENTRY_ALLOWLIST,
  ...DSH_BUILTIN_PRESET_TOOL_PLUGIN_ALLOWLIST,
];

/** Drops each entry that `isDenied` names, at any depth, and keeps every other line as it is. */
export function pruneEntries(
  lines: readonly string[],
  isDenied: (block: readonly string[]) => boolean,
): string[] {
  const kept: string[] = [];
  for (let index = 0; index < lines.length; ) {
    const line = lines[index];
    const end = isEntryStart(line) ? entryEnd(lines, index) : index;
    if (end > index && isDenied(lines.slice(index, end))) {
      const next = lines.find((other, at) => at >= end && isSignificant(other)) ?? '';
      if (!isEntryStart(next) || indentOf(next) !== indentOf(line)) markListEmpty(kept, indentOf(line));
      index = end;
    } else {
      kept.push(line);
      index += 1;
    }
  }
  return kept;
}

/** Where nothing of a list is left behind its key, the engine would find null instead. */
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
 * The line after the entry's last one. The entry goes on as long as lines are indented deeper; blank lines and
 * comments between those belong to it, whatever their indent.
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

/** The id stands first as a rule, but any of the entry's own lines may give it. */
function entryId(block: readonly string[]): string | null {
  const inBraces = /^\s*-\s+\{\s*(["']?id\b)?/.exec(block[0]);
  if (inBraces) return (inBraces[1] && idsWithin(block)[0]) || null;
  const keyColumn = /^ *- +/.exec(block[0])?.[0].length ?? 0;
  for (const [index, line] of block.entries()) {
    if (index > 0 && indentOf(line) !== keyColumn) continue;
    const id = /^id:\s*(['"]?)([\w.-]+)\1(?:\s+#.*)?$/.exec(line.slice(keyColumn).trim())?.[2];
    if (id !== undefined) return id;
  }
  return null;
}

/** Every id that the lines give, at any depth and in any form. */
function idsWithin(lines: readonly string[]): string[] {
  return valuesOf(/\bid["']?\s*:/, lines);
}

/** Every plug-in that they name, likewise; an anchored one may be meant elsewhere. */
export function pluginNames(lines: readonly string[]): string[] {
  return valuesOf(/(?:name["']?\s*:|&[\w-]+\s)/, lines);
}

/** Values may have an anchor or a tag, and stand on the next line. */
function valuesOf(key: RegExp, lines: readonly string[]): string[] {
  const pattern = new RegExp(`${key.source}\\s*(?:[&!>|][\\w!+-]*\\s+)*["']?([\\w.@/-]+)`, 'g');
  const text = lines.filter((line) => !isComment(line)).join('\n');
  return [...text.matchAll(pattern)].map(([, value]) => value);
}

/** The entry without those that are nested in it. */
function ownLines(block: readonly string[]): string[] {
  const own = [block[0]];
  for (let index = 1; index < block.length; ) {
    const end = isEntryStart(block[index]) ? entryEnd(block, index) : index;
    if (end === index) own.push(block[index]);
    index = Math.max(end, index + 1);
  }
  return own;
}

/** Whether the entry itself, and not one nested in it, is a tool that no session may have. */
export function isUnsafeTool(block: readonly string[], fsToolsEnabled: boolean): boolean {
  const unsafe = fsToolsEnabled ? UNSAFE_TOOLS.filter((tool) => !FS_TOOLS.includes(tool)) : UNSAFE_TOOLS;
  return namesWithin(ownLines(block)).some((name) =>
    unsafe.some((tool) => name === tool || name.startsWith(`${tool}/`)),
  );
}

/** False where the engine's tools, unsafe ones included, stand somewhere else than in the entries of a list. */
export function hasPresetEntries(lines: readonly string[]): boolean {
  const outside = ownLines(['', ...lines]);
  const hasKeptEntry = (part: readonly string[]) =>
    namesWithin(part).some((name) => KEPT_ENTRIES.includes(name));
  return hasKeptEntry(lines) && !hasKeptEntry(outside) && !isDeniedPresetEntry(null, outside, false);
}

const namesWithin = (lines: readonly string[]) => [...idsWithin(lines), ...pluginNames(lines)];

export function topLevelEntryId(line: string): string | null {
  return line.startsWith('- ') ? entryId([line]) : null;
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
    // Its id may be written in another form.
    return true;
  }
  return entryContainsDeniedPlugin(block);
}

/** The engine's file tools and no other tool under their entry's id. */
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
