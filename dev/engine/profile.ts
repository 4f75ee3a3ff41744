// Creates profiles and loads the engine's configuration: the profile with its patch and plug-ins, the preset with the
// tools of the sessions, and the settings with the model provider.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { parse } from 'yaml';
import type { EnginePlugin } from '../../dsh-tools/types.ts';
import {
  DSH_FS_TOOLS_PLUGIN_NAME,
  DSH_PERSONA_PLUGIN_NAME,
  ENGINE_AGENT_PRESETS_PACKAGE,
} from '../../host/dsh/engineProfile/enginePackages.ts';

const ROOT = import.meta.dirname;

/** Creates the profile's files. Returns false if the profile already exists. */
export function initialiseProfile(home: string, name: string): boolean {
  const directory = path.join(home, 'profiles', name);
  // The presence of `package.json` decides, so a second call changes nothing, not even a patch
  // that has been edited since.
  if (existsSync(path.join(directory, 'package.json'))) return false;
  mkdirSync(directory, { recursive: true });
  const manifest = { name: `profile-${name}`, private: true, type: 'module' };
  writeFileSync(path.join(directory, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`);
  writeFileSync(path.join(directory, 'cordis.patch.yml'), '[]\n');
  writeFileSync(path.join(directory, 'pnpm-workspace.yaml'), 'packages: []\n');
  return true;
}

interface ProfileEntry {
  readonly id: string;
  readonly name?: string;
  readonly config?: Readonly<Record<string, unknown>>;
}

type PatchRow = ProfileEntry & { readonly insert?: readonly ProfileEntry[] };

export interface ModelRoute {
  readonly url: string;
  readonly apiKey: string;
  readonly model: string;
}

export interface EngineProfile {
  readonly systemPrompt: string;
  readonly cookieMaxAgeDays: number;
  /** The package names of the engine's own plug-ins that the preset contains. */
  readonly nativePlugins: ReadonlySet<string>;
  readonly plugins: readonly EnginePlugin[];
  /** Returns the model that is configured for the role, or null if no model is configured. */
  modelRoute(role: 'agent-default-model' | 'session-title-llm'): ModelRoute | null;
  providerRoute(provider: string, model: string): ModelRoute | null;
}

export async function loadProfile(home: string, name: string): Promise<EngineProfile> {
  const directory = path.join(home, 'profiles', name);
  const rows = readYaml<readonly PatchRow[]>(path.join(directory, 'cordis.patch.yml')) ?? [];
  // The first row with the id wins. An id without a row gives an empty object, so that callers can
  // read a setting and fall back with `??`.
  const configOf = (id: string) => rows.find((row) => row.id === id)?.config ?? {};
  const inserted = rows.flatMap((row) => row.insert ?? []);
  const preset = presetEntries(home, inserted, configOf('agent-presets').default);
  const persona = preset.find((entry) => entry.name === DSH_PERSONA_PLUGIN_NAME)?.config?.prefix;
  const settings = readYaml<Record<string, Record<string, unknown>>>(path.join(home, 'settings.yaml')) ?? {};

  const providerRoute = (provider: string, model: string): ModelRoute | null => {
    const providers = settings['llm-pi-ai']?.providers as Record<string, Record<string, string>> | undefined;
    const entry = providers?.[provider];
    if (!entry?.baseURL) return null;
    return { url: `${entry.baseURL}/chat/completions`, apiKey: process.env[entry.apiKeyEnv] ?? '', model };
  };
  return {
    systemPrompt: [configOf('system-prompt').personaPrefix ?? '', persona ?? ''].filter(Boolean).join('\n'),
    cookieMaxAgeDays: Number(configOf('connection').cookieMaxAgeDays ?? 7),
    nativePlugins: new Set(preset.map((entry) => entry.name ?? '')),
    plugins: await loadPlugins(directory, inserted),
    providerRoute,
    modelRoute(role) {
      // The patch overrides the settings field by field. With provider `a` and model `m1` in the
      // settings and only model `m2` in the patch, the result is `a` and `m2`. If either is
      // missing, no model is configured.
      const { provider, model } = { ...settings[role], ...configOf(role) };
      return typeof provider === 'string' && typeof model === 'string'
        ? providerRoute(provider, model)
        : null;
    },
  };
}

/**
 * Returns the plug-ins of the preset that sessions use. A preset in the profile's patch comes first, then a preset in
 * the home folder, then the engine's standard preset.
 */
function presetEntries(
  home: string,
  inserted: readonly ProfileEntry[],
  presetId: unknown,
): readonly ProfileEntry[] {
  // A preset from the patch replaces the others even if it has no entries; the preset files aren't
  // read then.
  const hostPreset = inserted.find((entry) => entry.name === ENGINE_AGENT_PRESETS_PACKAGE);
  if (hostPreset) return (hostPreset.config?.entries ?? []) as readonly ProfileEntry[];
  // A preset id without a file in the home folder isn't an error; the standard preset takes its
  // place.
  const homePreset = path.join(home, '.agent-presets', String(presetId), 'agent.cordis.yml');
  const defaultPreset = path.join(ROOT, 'packages/preset/agent-presets/presets/standard/agent.cordis.yml');
  return readYaml<readonly ProfileEntry[]>(existsSync(homePreset) ? homePreset : defaultPreset) ?? [];
}

/**
 * Entries without a package in the profile's own `node_modules` are skipped. The rest load one
 * after another, so the list keeps the patch's order.
 */
async function loadPlugins(directory: string, inserted: readonly ProfileEntry[]): Promise<EnginePlugin[]> {
  const plugins: EnginePlugin[] = [];
  for (const { name } of inserted) {
    const packageDir = path.join(directory, 'node_modules', ...(name ?? '').split('/'));
    const manifest = path.join(packageDir, 'package.json');
    if (!name || !existsSync(manifest)) continue;
    const { main } = JSON.parse(readFileSync(manifest, 'utf8'));
    // `import` expects a URL here: in an absolute Windows path, the drive letter would be read as
    // the scheme of one.
    const loaded = await import(pathToFileURL(path.join(packageDir, main)).href);
    plugins.push(loaded.default);
  }
  return plugins;
}

/**
 * Returns null for a missing file and also for an empty one, so callers supply their default with
 * `??`.
 */
function readYaml<T>(file: string): T | null {
  if (!existsSync(file)) return null;
  // Values tagged `!!js` stay plain text; the expression in them isn't evaluated.
  const expressionTag = { tag: 'tag:yaml.org,2002:js', resolve: (source: string) => source };
  return parse(readFileSync(file, 'utf8'), { customTags: [expressionTag] });
}

export const hasFileTools = (profile: EngineProfile) => profile.nativePlugins.has(DSH_FS_TOOLS_PLUGIN_NAME);
