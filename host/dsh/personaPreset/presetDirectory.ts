// Creates the product's preset for engines before version 0.2, as a folder in the engine's home folder. The preset is a
// copy of the engine's standard preset with the product's persona and without unsafe tools. It is updated whenever the
// engine starts.
import { createHash } from 'node:crypto';
import path from 'node:path';
import { errorText } from '../../common/errorText.ts';
import type { BoundedLogger } from '../boundedLog.ts';
import {
  DSH_FS_TOOLS_PLUGIN_NAME,
  DSH_PERSONA_PLUGIN_NAME,
  ENGINE_AGENT_PRESETS_PACKAGE,
} from '../engineProfile/enginePackages.ts';
import {
  hasSameFiles,
  PROFILE_FINGERPRINT_FILE,
  type ProfileAssemblyFs,
  type ProfilePatchRow,
  readFingerprintFile,
  readText,
} from '../engineProfile/profileLayer.ts';
import { entryEnd, hasExpectedForm, pluginNames, pruneUnsafeBuiltInPresetEntries } from './presetEntries.ts';

export const DSH_USER_PRESET_DIR = '.agent-presets';
export const HOLLARVINE_PRESET_ID = 'hollarvine';
const PRESET_FILE = 'agent.cordis.yml';
/**
 * This has to stay the name that the profile layer uses, because `readFingerprintFile` is given
 * only the folder and not the name of the file.
 */
export const PERSONA_PRESET_FINGERPRINT_FILE = PROFILE_FINGERPRINT_FILE;
/** Raise this number to have existing presets written again even if their text hasn't changed. */
export const PERSONA_PRESET_ASSEMBLY_VERSION = 4;

/**
 * `kept-previous` means that no new preset could be made, but the one from an earlier start is
 * still usable. `source-invalid` covers two cases: the standard preset can't be transformed, or it
 * is missing while a fingerprint is stored whose preset can't be used.
 */
export type PersonaPresetOutcome =
  'installed' | 'up-to-date' | 'kept-previous' | 'source-missing' | 'source-invalid';

export interface PersonaPresetDeps {
  readonly fs: ProfileAssemblyFs;
  readonly dshRoot: string;
  readonly dshHome: string;
  /** Null leaves the engine's own persona in place. */
  readonly personaText: string | null;
  /**
   * Only `true` switches the file tools on. If this is absent, they are off.
   */
  readonly fsToolsEnabled?: boolean;
  readonly logger?: BoundedLogger;
}

/** True if the outcome means that sessions can use the product's preset. */
export function personaPresetLayerReady(outcome: PersonaPresetOutcome): boolean {
  return outcome === 'installed' || outcome === 'up-to-date' || outcome === 'kept-previous';
}

/**
 * Returns the possible paths of the engine's standard preset: in the engine's source code and in an installed engine.
 */
export function shippedStandardPresetCandidates(dshRoot: string): readonly string[] {
  // The order matters: `ensurePersonaPresetLayer` takes the first path that exists, so the source
  // tree wins over an installed package.
  const file = path.join('presets', 'standard', PRESET_FILE);
  return [
    path.join(dshRoot, 'packages', 'preset', 'agent-presets', file),
    path.join(dshRoot, 'node_modules', ENGINE_AGENT_PRESETS_PACKAGE, file),
  ];
}

/**
 * Derives the preset in memory first and touches the folder only if the result differs from what
 * is installed. If the derivation fails, nothing is written or deleted, and the outcome depends on
 * whether the installed preset can still be used.
 */
export function ensurePersonaPresetLayer(deps: PersonaPresetDeps): PersonaPresetOutcome {
  const { fs, logger } = deps;
  const fsToolsEnabled = deps.fsToolsEnabled === true;
  const directory = path.join(deps.dshHome, DSH_USER_PRESET_DIR, HOLLARVINE_PRESET_ID);
  const candidates = shippedStandardPresetCandidates(deps.dshRoot);
  const sourceFile = candidates.find((file) => fs.exists(file));
  const storedFingerprint = readFingerprintFile(fs, directory);
  // The fingerprint is written after all other files, so its presence shows that an earlier
  // installation was completed. While the file tools are off, an older preset that still has them
  // must not be kept, because sessions would get these tools back. Its text is therefore searched,
  // but only in that case.
  const isInstalledPresetUsable = () =>
    storedFingerprint !== null &&
    fs.exists(path.join(directory, PRESET_FILE)) &&
    (fsToolsEnabled || !hasFileTools(fs, directory));

  if (sourceFile === undefined) {
    const reason = `shipped standard preset not found at any candidate path: ${candidates.join(' ; ')}`;
    if (isInstalledPresetUsable()) {
      logger?.warn(`persona preset source missing; keeping previous generation (${reason})`);
      return 'kept-previous';
    }
    logger?.warn(`persona preset layer skipped: ${reason}; sessions keep the standard preset`);
    // A stored fingerprint means that a preset was installed before but can't be used now, for
    // example because it has the file tools and they are now off. That is reported differently
    // from a preset that was never installed.
    return storedFingerprint === null ? 'source-missing' : 'source-invalid';
  }

  // Null stands for an unreadable source as well as for a source or persona text that
  // `personaPresetComposition` rejects.
  const preset = composePreset(sourceFile, deps, fsToolsEnabled);
  if (preset === null) {
    const reason = `cannot derive the persona row from ${sourceFile} (persona row missing or drifted)`;
    if (isInstalledPresetUsable()) {
      logger?.warn(`persona preset derivation failed; keeping previous generation (${reason})`);
      return 'kept-previous';
    }
    logger?.error(`persona preset layer skipped: ${reason}; sessions keep the standard preset`);
    return 'source-invalid';
  }

  // The metadata has an additional line when the file tools are on. The fingerprint includes it,
  // so switching the tools on or off leads to a new installation even if the preset itself came
  // out the same.
  const metadata = personaPresetMetadata(fsToolsEnabled);
  const fingerprint = computePersonaPresetFingerprint(preset, metadata);
  const files = new Map([
    [PRESET_FILE, Buffer.from(preset)],
    ['preset.yml', Buffer.from(metadata)],
  ]);
  // The fingerprint alone would miss a file that was changed or deleted after the installation, so
  // the files on disk are compared too.
  if (fingerprint === storedFingerprint && hasSameFiles(fs, directory, files)) {
    logger?.info('persona preset layer already up to date');
    return 'up-to-date';
  }
  const fingerprintFile = path.join(directory, PERSONA_PRESET_FINGERPRINT_FILE);
  fs.makeDirectory(directory);
  // The old fingerprint goes first and the new one is written last. If the writing stops halfway,
  // the next start finds no fingerprint and writes everything again, instead of taking a mixture
  // of old and new files for a complete preset.
  fs.remove(fingerprintFile);
  for (const [name, content] of files) fs.write(path.join(directory, name), content);
  fs.write(fingerprintFile, fingerprint);
  logger?.info(`persona preset layer installed: ${directory}`);
  return 'installed';
}

/** Whether the preset of an earlier start gives sessions the engine's file tools. */
function hasFileTools(fs: ProfileAssemblyFs, directory: string): boolean {
  // Looks for the name of the plug-in and not for the id of the entry, so the tools are also found
  // in a nested entry or under another id.
  const preset = readText(fs, path.join(directory, PRESET_FILE));
  return pluginNames(preset.split('\n')).includes(DSH_FS_TOOLS_PLUGIN_NAME);
}

function composePreset(sourceFile: string, deps: PersonaPresetDeps, fsToolsEnabled: boolean): string | null {
  try {
    return personaPresetComposition(readText(deps.fs, sourceFile), deps.personaText, fsToolsEnabled);
  } catch (error) {
    deps.logger?.warn(`persona preset source unreadable: ${errorText(error)}`);
    return null;
  }
}

/**
 * These lines are part of the text that the fingerprint covers. A change to them is enough to have
 * existing presets written again, without a new assembly version.
 */
const GENERATED_HEADER = [
  '# Generated by the Hollarvine desktop host.',
  '# A locked-down copy of the standard preset that the engine ships: the persona row, where it has the expected',
  "# form, is replaced by the product's persona, and the unsafe built-in tools are removed.",
  '# With the fs tools switched on, the row of the file tools (read, read_image, write and edit within the',
  "# session's sandbox) survives in addition.",
  '# The file is generated anew on every start of the engine.',
  '# Not to be edited by hand.',
];

/**
 * Returns the product's preset, made from the engine's preset in `source`. Returns null if `source` doesn't have the
 * expected form, or if `personaText` is empty or has an apostrophe or a line break. If `personaText` is null, the
 * engine's own persona stays.
 */
export function personaPresetComposition(
  source: string,
  personaText: string | null,
  fsToolsEnabled = false,
): string | null {
  // Windows line ends are dropped here, and the result is joined with `\n`. The fingerprint thus
  // doesn't depend on the line ends of the source.
  const shipped = source.split(/\r?\n/);
  const lines = personaText === null ? shipped : replacePersona(shipped, personaText);
  if (lines === null) return null;
  // The form is checked after the removal, because the check must apply to the lines that are
  // really written. It also fails if no known entry is left.
  const kept = pruneUnsafeBuiltInPresetEntries(lines, fsToolsEnabled);
  return hasExpectedForm(kept) ? [...GENERATED_HEADER, '', ...kept].join('\n') : null;
}

function replacePersona(lines: readonly string[], personaText: string): string[] | null {
  // The text is put between single quotes in the YAML without escaping. An apostrophe would end
  // the string early, and a line break would not be kept as it is.
  if (personaText === '' || /['\r\n]/.test(personaText)) return null;
  const isPersona = (line: string) => /^- id: persona\s*$/.test(line);
  const start = lines.findIndex(isPersona);
  // Exactly one unindented persona row is accepted. With none or several, it would be unclear
  // which one to replace.
  if (start === -1 || lines.findLastIndex(isPersona) !== start) return null;
  const endOfEntry = entryEnd(lines, start);
  // `entryEnd` stops after the last indented line, so the blank lines that follow are added here.
  // For example, if the row starts at index 4, its last key is at 8 and the next entry at 10,
  // `endOfEntry` is 9 and `end` is 10. An unindented comment directly above the next entry stays
  // with that entry.
  const nextStart = lines.findIndex((line, index) => index >= endOfEntry && /^\S/.test(line));
  const end = nextStart === -1 ? lines.length : nextStart;
  const persona = lines.slice(start, end);
  // A row that has the right id but another plug-in or no prefix is not overwritten, because the
  // new row might then not fit the engine.
  const isExpected = pluginNames(persona).includes(DSH_PERSONA_PLUGIN_NAME);
  if (!isExpected || !persona.some((line) => line.includes('prefix:'))) return null;
  return lines.toSpliced(start, end - start, ...personaEntry(personaText));
}

function personaEntry(personaText: string): string[] {
  // The empty last line replaces the blank lines that `replacePersona` cuts off together with the
  // old row.
  return [
    '- id: persona',
    "  # The product's persona, at the scope of the preset: for every session on it, this overrides the persona",
    '  # prefix of the deployment.',
    `  name: '${DSH_PERSONA_PLUGIN_NAME}'`,
    '  config:',
    `    prefix: '${personaText}'`,
    "    suffix: ''",
    '    # The section on the runtime would tell sessions of the product about the engine: the path of its',
    '    # checkout and its local web address.',
    "    # The engine's default is true, so it is switched off explicitly.",
    '    includeRuntimeContext: false',
    '',
  ];
}

export function personaPresetMetadata(fsToolsEnabled: boolean): string {
  const lines = [
    'name: Hollarvine 助手（产品人设）',
    'description: 由 Hollarvine 桌面端从 standard 预设派生（persona 行替换为云枢阁产品人设）；随 sidecar 启动自动再生成。',
  ];
  if (fsToolsEnabled)
    lines.push(
      'note: 本代装配含 fs 草稿层工具（tool-fs，读写限于会话沙箱草稿目录；开关=dsh_pc.tools 第 9 位 fs_tools）。',
    );
  return lines.map((line) => `${line}\n`).join('');
}

export function computePersonaPresetFingerprint(generated: string, metadata: string): string {
  return createHash('sha256')
    .update(`v${PERSONA_PRESET_ASSEMBLY_VERSION}\n${generated}\n---\n${metadata}`)
    .digest('hex');
}

/** Returns the patch row that makes the product's preset the default for sessions. */
export function agentPresetsDefaultPatchRow(presetId = HOLLARVINE_PRESET_ID): ProfilePatchRow {
  // The id is inserted without quotes, so it must be a plain YAML word.
  return [
    "# The default preset is the one that the desktop host writes below the preset folder of the engine's home.",
    '# It is derived from the standard preset that the engine ships,',
    '# with the persona row replaced,',
    "# and carries the product's persona at the scope of the preset.",
    '- id: agent-presets',
    '  config:',
    `    default: ${presetId}`,
  ].join('\n');
}
