// Which entries of the engine's standard preset a session of the workbench may keep. The engine's files are
// edited line by line, so that their order and comments stay.
import { indentOf, isBlank } from '../../../src/services/dsh/text.ts';
import {
  DSH_BUILTIN_PRESET_PLUGIN_DENYLIST,
  DSH_BUILTIN_PRESET_TOOL_PLUGIN_ALLOWLIST,
  DSH_FS_TOOLS_PLUGIN_NAME,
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

/** Drops each entry of the list that `isDenied` names, and keeps every other line as it is. */
export function pruneEntries(
  lines: readonly string[],
  indent: number,
  isDenied: (id: string | null, block: readonly string[]) => boolean,
): string[] {
  const kept: string[] = [];
  for (let index = 0; index < lines.length; ) {
    const line = lines[index];
    const isEntry = indentOf(line) === indent && line.startsWith('- ', indent);
    const end = isEntry ? entryEnd(lines, index) : index + 1;
    const block = lines.slice(index, end);
    if (!isEntry || !isDenied(entryId(block), block)) kept.push(...block);
    index = end;
  }
  return kept;
}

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
    else if (!line.trimStart().startsWith('#')) break;
  }
  return end;
}

/** The id stands first as a rule, but any of the entry's own lines may give it. */
function entryId(block: readonly string[]): string | null {
  const keysAt = /^ *- +/.exec(block[0])?.[0].length ?? 0;
  for (const [index, line] of block.entries()) {
    if (index > 0 && indentOf(line) !== keysAt) continue;
    const id = /^id:\s*(['"]?)([\w.-]+)\1(?:\s+#.*)?$/.exec(line.slice(keysAt).trim())?.[2];
    if (id !== undefined) return id;
  }
  return null;
}

/** Every id that the lines give, at any depth and in any form. */
export function idsWithin(lines: readonly string[]): string[] {
  return lines
    .filter((line) => !line.trimStart().startsWith('#'))
    .flatMap((line) => [...line.matchAll(/(?<![\w.-])id["']?\s*:\s*(['"]?)([\w.-]+)\1/g)])
    .map(([, , id]) => id);
}

export function topLevelEntryId(line: string): string | null {
  return line.startsWith('- ') ? entryId([line]) : null;
}

export function pruneUnsafeBuiltInPresetEntries(lines: readonly string[], fsToolsEnabled: boolean): string[] {
  return pruneEntries(lines, 0, (id, block) => isDeniedPresetEntry(id, block, fsToolsEnabled));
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

/** Whatever the entry names at any depth, in quotes or without. */
export function pluginNames(block: readonly string[]): string[] {
  return [...block.join('\n').matchAll(/name:\s*(['"]?)([^\s'"]+)\1/g)].map(([, , name]) => name);
}
