/*
 * Checks how the engine's standard preset is turned into the product's own, first as text and then
 * as files. `personaPresetComposition` works on a plain list of entries and
 * `deriveRc3PresetPersonaPatchRow` on a patch that contains such a list; both return null when
 * they refuse the source. Most results are parsed as YAML again, so the tests depend on what the
 * engine would read and not on the layout. The tests of `ensurePersonaPresetLayer` share one
 * temporary folder and must run in the order in which they stand.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { after, test } from 'node:test';
import { parse } from 'yaml';
import { temporaryFolder } from '../../common/testFolder.ts';
import { realProfileAssemblyFs as fs } from '../engineProfile/profileLayer.ts';
import { createFsKilledAfter, isKilledDuring } from '../engineProfile/testKilledFs.ts';
import {
  deriveRc3PresetPersonaPatchRow,
  ensurePersonaPresetLayer,
  personaPresetComposition,
  shippedStandardPresetCandidates,
} from './index.ts';

interface Entry {
  readonly id: string;
  readonly config?: { readonly prefix: string };
}

/**
 * The characters are chosen to break careless code: `$&` inserts the match when it is used in a
 * replacement string, and double quotes and backslashes have a meaning in double-quoted YAML. A
 * single quote is missing because such a persona is refused.
 */
const PERSONA = '你是“云枢阁”的 "助手" $& \\。';

/**
 * Entries as in the engine's own file: with comments between them, blank lines inside, and an unsafe tool at the end.
 */
const ENTRIES = `\
- id: persona
  name: '@deepseek-ai/dsh-persona'
  config:
    prefix: You are a coding agent powered by the {{model}} model.
# about the suffix
    suffix: ''

# Shell
- id: tool-bash
  name: '@deepseek-ai/dsh-tool-bash'
  config:
    note: |
      one

      two
# about the limit
    limit: 3
- id: tool-ask-user
  name: '@deepseek-ai/dsh-tool-ask-user'
- id: tool-fs # files
  name: '@deepseek-ai/dsh-tool-fs'
- name: '@deepseek-ai/dsh-tool-pwsh'
  id: tool-pwsh
- id: model
  name: "@deepseek-ai/dsh-model"
- id: tool-schedule
  name: '@deepseek-ai/dsh-tool-schedule'

- id: present
  name: '@deepseek-ai/dsh-tool-present'
- id: 'tool-web'
  name: '@deepseek-ai/dsh-tool-web'

  config: {}
`;

/**
 * The lookahead needs a character on the line, so blank lines stay empty: with width 2, 'a\n\nb'
 * becomes '  a\n\n  b'.
 */
const indent = (text: string, width: number) => text.replace(/^(?=.)/gm, ' '.repeat(width));
/**
 * The same entries as they stand in a patch, ten spaces deep, so both functions can be held to the
 * same expected result.
 */
const PATCH = `\
# The standard preset
- insert:
    - id: standard
      config:
        entries:
${indent(ENTRIES, 10)}`;

test('the engine’s preset gets the product’s persona and loses the tools that aren’t safe', () => {
  for (const fsToolsEnabled of [false, true]) {
    // The switch for the file tools changes only whether `tool-fs` stays. `tool-ask-user` is kept
    // in spite of its id, and `present` in spite of its package name, which also contains
    // "dsh-tool-".
    const kept = ['persona', 'tool-ask-user', ...(fsToolsEnabled ? ['tool-fs'] : []), 'model', 'present'];

    const preset: Entry[] = parse(personaPresetComposition(ENTRIES, PERSONA, fsToolsEnabled) ?? '');
    assert.deepEqual(
      preset.map(({ id }) => id),
      kept,
    );
    // Comparing the parsed value proves that the persona was quoted correctly, whatever style the
    // text uses.
    assert.equal(preset[0].config?.prefix, PERSONA);

    // Here the result is a patch row that repeats the complete list of entries, and not a list of
    // entries itself.
    const row = deriveRc3PresetPersonaPatchRow(PATCH, PERSONA, { fsToolsEnabled });
    const restated: Entry[] = parse(row ?? '')[0].insert[0].config.entries;
    assert.deepEqual(
      restated.map(({ id }) => id),
      kept,
    );
    assert.equal(restated[0].config?.prefix, PERSONA);
  }
});

// The added text has a second `tool-fs` entry with a shell in its config, and a group with a
// subagent as its child. The expected text is the result without this addition, so both entries
// must vanish completely while the plain `tool-fs` entry of the engine stays.
test('the entry of the file tools is removed from the preset if another tool is hidden in it', () => {
  const withShell = `${ENTRIES}- id: tool-fs
  name: '@deepseek-ai/dsh-tool-fs'
  config:
    and: {name: '@deepseek-ai/dsh-tool-bash'}
- id: helpers
  children:
    - name: '@deepseek-ai/dsh-tool-subagent'
`;
  assert.equal(
    personaPresetComposition(withShell, PERSONA, true),
    personaPresetComposition(ENTRIES, PERSONA, true),
  );
});

test('unsafe tools are removed wherever they are, even if the persona is not replaced', () => {
  const bash = "name: '@deepseek-ai/dsh-tool-bash'";
  // The entry under test stands between two entries that must survive, so a cut that is too long
  // or too short shows up. The persona is not the known sentence, which is allowed here because
  // null asks for no replacement.
  const presetWith = (entry: string) =>
    `- id: persona\n  config:\n    prefix: You have changed.\n${entry}- id: present\n`;
  // Each pair holds an entry and what must be left of it. An empty list means that the whole entry
  // goes, as with a tool inside a `{...}` value. If the tool is an item of a nested block list,
  // only that item goes and the group stays, with `tools: []` if nothing else was in it. The last
  // pair names the tool only in comments, so nothing is removed.
  for (const [entry, remainingEntries] of [
    [`- id: shell\n  ${bash}\n`, []],
    [`-\n  "name": &shell\n    "@deepseek-ai/dsh-tool-bash"\n`, []],
    [`- {id: shell, ${bash}}\n`, []],
    [`- &shell\n  ${bash}\n  id: shell\n`, []],
    [`- {${bash}, config: {id: present}}\n`, []],
    ['- "id": tool-bash\n', []],
    [`- id: shell\n  name: # own\n    # own\n\n    '@deepseek-ai/dsh-tool-bash'\n`, []],
    ['- # own\n  id: &shell # own\n    tool-bash\n', []],
    [`- id: group\n  tools: {shell: {${bash}}}\n`, []],
    ['- id: group\n  tools: # own\n  - id: tool-bash\n  - id: tool-web\n', [{ id: 'group', tools: [] }]],
    [
      '- id: group\n  tools:\n    - id: model\n      config:\n    - id: tool-bash\n',
      [{ id: 'group', tools: [{ id: 'model', config: null }] }],
    ],
    [`- id: present\n  tools:\n    - ${bash}\n`, [{ id: 'present', tools: [] }]],
    [`- id: model\n  # ${bash}\n  # - id: tool-bash\n  limit: 3\n`, [{ id: 'model', limit: 3 }]],
  ] as const) {
    const expected = [
      { id: 'persona', config: { prefix: 'You have changed.' } },
      ...remainingEntries,
      { id: 'present' },
    ];
    // The entries stand in the same column as their key `entries`, which YAML allows for lists.
    // `PATCH` has them deeper, so both layouts are covered.
    const patch = `- insert:\n  - id: standard\n    entries:\n${indent(presetWith(entry), 4)}`;
    // On Windows, the lines of the engine's files may end with \r\n.
    for (const lineEnd of ['\n', '\r\n']) {
      // Both texts are built with \n and converted as a whole, so no line keeps the other ending.
      const [preset, shippedPatch] = [presetWith(entry), patch].map((text) => text.replaceAll('\n', lineEnd));
      assert.deepEqual(parse(personaPresetComposition(preset, null) ?? ''), expected, entry);
      const [row] = parse(deriveRc3PresetPersonaPatchRow(shippedPatch, null) ?? '');
      assert.deepEqual(row.insert[0].entries, expected, entry);
    }
  }
});

test('for engines before 0.2, every preset entry with a tool’s id is removed, however the YAML writes the id', () => {
  // The name `x` isn't the package of a tool, so the id alone must cause the removal. The
  // spellings put quotes, a comment or a line break around the key: the fourth one gives '- #
  // own\n  id: tool-x'.
  for (const id of [
    'id: tool-x',
    '"id": tool-x',
    'id: # own\n    tool-x',
    '# own\n  id: tool-x',
    '\n  id: tool-x',
  ])
    assert.equal(
      personaPresetComposition(`- id: present\n- ${id}\n  name: x\n`, null),
      personaPresetComposition('- id: present\n', null),
      id,
    );
});

test('a preset is refused if its tools are not in a list of entries', () => {
  // Without block entries, there is nothing that can be cut out line by line. The last two sources
  // hold the shell in a mapping next to the persona, and the third from the end only refers to
  // another file. Null is the right answer, because a returned preset could still contain the
  // tools.
  for (const source of [
    '',
    '[]',
    '[{id: persona}, {id: tool-bash}]',
    '- insert:\n    - id: standard\n      entriesFrom: tools.yml\n',
    "persona:\n  id: persona\nshell:\n  name: '@deepseek-ai/dsh-tool-bash'\n  with:\n    - id: present\n",
    "- insert:\n    - id: standard\n      persona: {id: persona}\n      shell: {name: '@deepseek-ai/dsh-tool-bash'}\n",
  ]) {
    assert.equal(personaPresetComposition(source, null), null);
    assert.equal(deriveRc3PresetPersonaPatchRow(source, null), null);
  }
});

test('the lines before the first entry stay unchanged', () => {
  // A document start, a directive and a wrapping key each have to stay directly before the first
  // entry. The line break in front of them in the check means that the result has a line of its
  // own above them.
  for (const start of ['--- # standard\n', '%YAML 1.2\n---\n', 'version: 2\nentries:\n']) {
    const preset = personaPresetComposition(start + ENTRIES, PERSONA) ?? '';
    assert.ok(preset.includes(`\n${start}- id: persona\n`), start);
    assert.doesNotMatch(preset, /tool-bash/);
  }
});

test('no preset is made if the persona cannot be replaced', () => {
  // The first three personas are refused for their own text: empty, with a single quote, or with a
  // line break. The other sources have no clear place for the persona: two persona entries,
  // another id, no `prefix`, or another package.
  const composed: readonly (readonly [source: string, persona: string])[] = [
    [ENTRIES, ''],
    [ENTRIES, "it's"],
    [ENTRIES, 'two\nlines'],
    [ENTRIES + ENTRIES, PERSONA],
    [ENTRIES.replace('id: persona', 'id: persona-x'), PERSONA],
    [ENTRIES.replace('prefix:', 'text:'), PERSONA],
    [ENTRIES.replace('dsh-persona', 'dsh-person'), PERSONA],
  ];
  for (const [source, persona] of composed) assert.equal(personaPresetComposition(source, persona), null);

  // The patch has its own conditions: it must insert the preset, do so exactly once, and contain
  // the known sentence in an entry with the id `persona`.
  const derived = [
    PATCH.replace('- insert:', '- replace:'),
    PATCH + PATCH,
    PATCH.replace('a coding agent', 'an agent'),
    PATCH.replace('id: persona', 'id: persona-x'),
  ];
  for (const source of derived) assert.equal(deriveRc3PresetPersonaPatchRow(source, PERSONA), null);
});

test("the engine's persona is replaced only if it is exactly the known sentence", () => {
  const known = 'powered by the {{model}} model.';
  // Puts text directly after the known sentence and returns the resulting prefix, or null if the
  // patch was refused.
  const prefixIn = (addedText: string, persona: string | null) => {
    const row = deriveRc3PresetPersonaPatchRow(PATCH.replace(known, `${known}${addedText}`), persona);
    return row === null ? null : parse(row)[0].insert[0].config.entries[0].config.prefix;
  };
  // All three continue the YAML value. The key `prefix` stands 14 spaces deep, so a line with 16
  // spaces still belongs to it, even after a blank line. The sentence is then no longer the known
  // one and is refused, while a null persona keeps the whole text.
  for (const more of [' Be brief.', '\n                Be brief.', ' \n\n                Be brief.']) {
    assert.equal(prefixIn(more, PERSONA), null, more);
    assert.match(prefixIn(more, null), /model\.\s+Be brief\.$/, more);
  }
  // Spaces and comments after a plain value aren't part of it, so the sentence is still the known
  // one.
  for (const nothing of [' ', ' # about it', '\n                # about it'])
    assert.equal(prefixIn(nothing, PERSONA), PERSONA, nothing);
});

/**
 * Used by all tests below. The first of them expects that no preset of the engine exists yet, so
 * no other test may write one before it.
 */
const folder = temporaryFolder({ after });
const deps = {
  fs,
  dshRoot: path.join(folder, 'engine'),
  dshHome: path.join(folder, 'home'),
  personaText: PERSONA,
};
/**
 * Takes the second candidate. The tests never create the first one, so the search has to go on
 * after a path that doesn't exist.
 */
const [, shippedFile] = shippedStandardPresetCandidates(deps.dshRoot);
const presetFile = (name: string) => path.join(deps.dshHome, '.agent-presets', 'hollarvine', name);

/**
 * Creates the folders each time, because some tests delete the engine's whole folder and a later
 * test writes the preset again.
 */
function writeShippedPreset(preset: string): void {
  mkdirSync(path.dirname(shippedFile), { recursive: true });
  writeFileSync(shippedFile, preset);
}

test("the preset is updated with the engine's preset, and kept if the engine's preset is missing or invalid", () => {
  assert.equal(ensurePersonaPresetLayer(deps), 'source-missing');
  writeShippedPreset('[]');
  assert.equal(ensurePersonaPresetLayer(deps), 'source-invalid');
  writeShippedPreset(ENTRIES);
  assert.equal(ensurePersonaPresetLayer(deps), 'installed');
  assert.equal(ensurePersonaPresetLayer(deps), 'up-to-date');
  // Damages the installed file while the engine's preset stays the same. The answer must be
  // "installed" and not "up-to-date", so the content of the file has to be part of the comparison.
  writeFileSync(presetFile('agent.cordis.yml'), '');
  assert.equal(ensurePersonaPresetLayer(deps), 'installed');
  // The switch alone makes the installed preset outdated, in both directions. The note in
  // preset.yml records that the file tools are included.
  assert.equal(ensurePersonaPresetLayer({ ...deps, fsToolsEnabled: true }), 'installed');
  assert.match(parse(readFileSync(presetFile('preset.yml'), 'utf8')).note, /fs_tools/);
  assert.equal(ensurePersonaPresetLayer(deps), 'installed');

  const generation = readFileSync(presetFile('agent.cordis.yml'), 'utf8');
  writeShippedPreset('[]');
  assert.equal(ensurePersonaPresetLayer(deps), 'kept-previous');
  rmSync(deps.dshRoot, { recursive: true });
  assert.equal(ensurePersonaPresetLayer(deps), 'kept-previous');
  assert.equal(readFileSync(presetFile('agent.cordis.yml'), 'utf8'), generation);
  // preset.yml is still there, but on its own it isn't a preset that could be kept.
  rmSync(presetFile('agent.cordis.yml'));
  assert.equal(ensurePersonaPresetLayer(deps), 'source-invalid', 'there is nothing to keep');
});

test('an old preset with file tools is not kept after the file tools are switched off', () => {
  writeShippedPreset(ENTRIES);
  ensurePersonaPresetLayer({ ...deps, fsToolsEnabled: true });
  writeShippedPreset('[]');
  assert.equal(ensurePersonaPresetLayer(deps), 'source-invalid');
  rmSync(deps.dshRoot, { recursive: true });
  assert.equal(ensurePersonaPresetLayer(deps), 'source-invalid');
  // The refusals above left the files in place. With the file tools switched on again, the same
  // old preset fits and is kept.
  assert.equal(ensurePersonaPresetLayer({ ...deps, fsToolsEnabled: true }), 'kept-previous');
});

test('if a kill interrupts the writing of a preset, the next start writes the whole preset again', () => {
  writeShippedPreset(ENTRIES);
  // Each round allows one more change before the kill, starting with none, so every point of
  // interruption is reached. The loop ends after the first run that gets through without being
  // killed.
  for (let changes = 0, killed = true; killed; changes += 1) {
    // Starts each round from a complete preset without file tools, so the interrupted run always
    // has the same changes to make.
    ensurePersonaPresetLayer(deps);
    killed = isKilledDuring(() =>
      ensurePersonaPresetLayer({ ...deps, fs: createFsKilledAfter(changes), fsToolsEnabled: true }),
    );
    // The normal start must recover from any mixture of old and new files. Both files are checked
    // afterwards, because one could be restored while the other still describes the file tools.
    ensurePersonaPresetLayer(deps);
    assert.equal(
      readFileSync(presetFile('agent.cordis.yml'), 'utf8'),
      personaPresetComposition(ENTRIES, PERSONA),
    );
    assert.doesNotMatch(readFileSync(presetFile('preset.yml'), 'utf8'), /note:/);
  }
});
