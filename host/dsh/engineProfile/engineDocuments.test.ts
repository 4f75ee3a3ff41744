/*
 * Checks the YAML text that is made for the engine: the settings, into which the model route is
 * merged, and the profile patch, which is built from rows. All of it works on strings, so no file
 * is read or written. One route serves all tests, and `expectedProvider` and `defaultModel` are
 * what it must produce. Merges that should succeed go through `mergeSettings`; those that should
 * be refused call the merge function directly. Exact text is compared where the layout matters,
 * and parsed values elsewhere.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parse } from 'yaml';
import { defaultModelGatewayRoute, gatewayRouteForLoopback } from '../runtimeConfig.ts';
import { hasOtherBaseUrl, mergeDshSettingsDocument } from './engineSettingsDocument.ts';
import {
  agentDefaultModelPatchRow,
  cookiePatchContent,
  dshTrustedHostsExpr,
  profilePatchContentWithToolRows,
  sessionTitlePatchRow,
} from './profilePatchDocument.ts';

/**
 * The second address replaces the first one in the route. Its two closing slashes must be gone
 * from the `baseURL` expected below.
 */
const route = gatewayRouteForLoopback(
  defaultModelGatewayRoute('https://backend.example/'),
  'http://127.0.0.1:4100//',
);
/**
 * Compared as a whole, so a key left over from an older entry of this provider would fail the
 * tests.
 */
const expectedProvider = {
  apiKeyEnv: 'MORVELIN_MODEL_GATEWAY_TOKEN',
  api: 'openai-completions',
  baseURL: 'http://127.0.0.1:4100',
  models: [{ id: 'hollarvine-default' }, { id: 'hollarvine-title' }],
};
const defaultModel = { provider: 'morvelin-gateway', model: 'hollarvine-default' };

/** Adds the host's entries to the settings. Checks that doing this again changes nothing. */
function mergeSettings(document: string): string {
  // Any warning fails the test here, so a document that is merely left alone can't pass as merged.
  const { content, warning } = mergeDshSettingsDocument(document, route);
  assert.equal(warning, undefined);
  assert.equal(mergeDshSettingsDocument(content, route).changed, false);
  return content;
}

test('empty settings get the model provider and the default model', () => {
  // The comment lines, the quotes around the address and the blank line between the sections are
  // all part of the comparison.
  const expected = `# Managed by Hollarvine desktop: Morvelin Model Gateway route (S2-01B2-FIX2).
# The morvelin-gateway provider below is re-provisioned on each sidecar start;
# sibling providers and other sections in this document are preserved.
llm-pi-ai:
  providers:
    morvelin-gateway:
      apiKeyEnv: MORVELIN_MODEL_GATEWAY_TOKEN
      api: openai-completions
      baseURL: "http://127.0.0.1:4100"
      models:
        - id: hollarvine-default
        - id: hollarvine-title

agent-default-model:
  provider: morvelin-gateway
  model: hollarvine-default
`;
  assert.equal(mergeSettings(''), expected);
  // An empty map and a text of nothing but NUL characters count as empty settings. They are
  // replaced completely, without a warning.
  for (const empty of ['{}\n', '\0'.repeat(300)]) assert.equal(mergeSettings(empty), expected);
  // The user's section stays in front, and its three closing line breaks shrink to one blank line
  // before the added text.
  assert.equal(mergeSettings('ui:\n  theme: dark\n\n\n'), `ui:\n  theme: dark\n\n${expected}`);
});

test("the user's own settings stay unchanged, however they are indented", () => {
  // Parsing also guards against a section that is added twice, because `parse` throws on duplicate
  // keys.
  const providers = (document: string) => parse(mergeSettings(document))['llm-pi-ai'].providers;
  const otherProvider = { api: 'x', models: [{ id: 'm' }] };
  // The documents vary what a merge by lines could trip over: list items no deeper than their key,
  // wider steps with a key after the providers, Windows line breaks, and a quoted key. The last
  // one already has a gateway entry, whose old port and empty model list must be replaced.
  for (const document of [
    'llm-pi-ai:\n  providers:\n    other:\n      api: x\n      models:\n      - id: m\n    # closing\n\nui: 1\n',
    'llm-pi-ai:\n    providers:\n        other:\n          api: x\n          models: [{ id: m }]\n    retries: 2\n',
    'llm-pi-ai: # mine\r\n  providers:\r\n     other:\r\n        api: x\r\n        models: [{ id: m }]\r\n',
    '"llm-pi-ai":\n providers:\n  other: { api: x, models: [{ id: m }] }\n  morvelin-gateway:\n   baseURL: "http://127.0.0.1:1"\n   # old\n   models: []\n',
  ])
    assert.deepEqual(
      providers(document),
      { other: otherProvider, 'morvelin-gateway': expectedProvider },
      document,
    );
  // Without a `providers` key, one is added beside the existing setting, whose indentation of four
  // spaces it has to match.
  assert.deepEqual(providers('llm-pi-ai:\n    retries: 2\n'), { 'morvelin-gateway': expectedProvider });
  // In a block of literal text, `# me` is content and not a comment, so it must survive the merge.
  const documentWithNote =
    'llm-pi-ai:\n  providers:\n    other:\n      note: |\n        read\n        # me\nui: 1\n';
  assert.deepEqual(providers(documentWithNote).other, { note: 'read\n# me\n' });

  // The comment above `other` belongs to that entry. Replacing the gateway entry before it must
  // stop short of the comment and keep both in place.
  const rewritten = mergeSettings(
    'llm-pi-ai:\n  providers:\n    morvelin-gateway:\n      baseURL: old\n    # about the next\n    other:\n      api: x\n',
  );
  assert.match(rewritten, /title\n {4}# about the next\n {4}other:\n {6}api: x\n/);
});

test('the default model stays unchanged if the user has chosen another provider', () => {
  const mergeDefaultModel = (section: string) =>
    parse(mergeSettings(`agent-default-model:\n${section}`))['agent-default-model'];
  // A section with another provider isn't completed either: without a model, it stays without one.
  // Only a section that names the gateway gets the default model.
  assert.deepEqual(mergeDefaultModel('  provider: mine\n  model: m\n'), { provider: 'mine', model: 'm' });
  assert.deepEqual(mergeDefaultModel('  {provider: mine}\n'), { provider: 'mine' });
  assert.deepEqual(mergeDefaultModel('    provider: morvelin-gateway\n    model: old\n'), defaultModel);
  // The user's effort is kept along with its type: `"1"` must remain a string and not turn into
  // the number 1.
  for (const effort of ['high', '"1"', "'very high' # for contracts"])
    assert.deepEqual(mergeDefaultModel(`  provider: morvelin-gateway\n  reasoningEffort: ${effort}\n`), {
      ...defaultModel,
      reasoningEffort: parse(effort),
    });
  // A section in braces is no obstacle when it names another provider: it keeps its exact text,
  // and the merge gives no warning.
  assert.match(
    mergeSettings('agent-default-model: {provider: mine}\n'),
    /^agent-default-model: \{provider: mine\}\n/,
  );
});

test('settings that cannot be merged stay unchanged, and a warning says why', () => {
  // A key counts as block-form only if its entries stand on lines of their own, so braces on the
  // next line are refused too, even after a comment. The quoted `see: # 3` is a plain value,
  // although it contains a colon and a hash sign. In every case the text comes back exactly as it
  // was given.
  for (const [document, reason] of [
    ['ui:\n\ttheme: dark\n', 'settings document uses tab indentation'],
    ['llm-pi-ai: {}\n', 'settings key "llm-pi-ai" is not block-form'],
    ['llm-pi-ai: "see: # 3"\n', 'settings key "llm-pi-ai" is not block-form'],
    ['llm-pi-ai:\n  providers: {}\n', 'settings key "llm-pi-ai.providers" is not block-form'],
    ['llm-pi-ai:\n  {retries: 2}\n', 'settings key "llm-pi-ai" is not block-form'],
    [
      'llm-pi-ai:\n  providers: # mine\n    {other: {api: x}}\n',
      'settings key "llm-pi-ai.providers" is not block-form',
    ],
    ['llm-pi-ai:\n  providers:\n  - a\n', 'settings key "llm-pi-ai.providers" is not block-form'],
    [
      'llm-pi-ai:\n  providers:\n    morvelin-gateway: {}\n',
      'settings key "llm-pi-ai.providers.morvelin-gateway" is not block-form',
    ],
    ['{ui: {theme: dark}}\n', 'settings document is not a block map'],
    ['- a\n- b\n', 'settings document is not a block map'],
    ['just text\n', 'settings document is not a block map'],
  ])
    assert.deepEqual(
      mergeDshSettingsDocument(document, route),
      { content: document, changed: false, warning: `${reason}; merge skipped` },
      document,
    );
  // A tab inside a quoted value isn't indentation, so this document is merged.
  assert.equal(mergeDshSettingsDocument('a: "x\ty"\n', route).warning, undefined);
});

test("another base URL for the route is found even if the settings can't be merged", () => {
  // These documents use braces, which the merge refuses. `writeDshSettings` relies on this answer
  // to decide whether to throw after a refused merge. The same address as in the route, or none at
  // all, gives false.
  for (const [document, expected] of [
    ['llm-pi-ai: {providers: {morvelin-gateway: {baseURL: "http://127.0.0.1:1"}}}', true],
    ['llm-pi-ai: {providers: {"morvelin-gateway": {baseURL: http://127.0.0.1:4100}}}', false],
    ['llm-pi-ai: {}', false],
  ] as const)
    assert.equal(hasOtherBaseUrl(document, route), expected, document);
});

test('the profile patch is a YAML list with a row for each changed entry', () => {
  // The days are cut to a whole number and not rounded: 1.9 becomes 1, both in the heading and in
  // the value.
  assert.equal(
    cookiePatchContent(1.9),
    "# Hollarvine desktop sidecar overlay: 1-day browser session cookie (G0 ruling).\n# A patch replaces the targeted row's whole config, so trustedHosts is restated.\n" +
      '- id: connection\n  config:\n    trustedHosts: !!js ctx.webRuntime.trustedHosts\n    cookieMaxAgeDays: 1\n',
  );
  // The second route has a single alias, which must become the default model. The title row is
  // made from the full route and uses the title model.
  const rows = [sessionTitlePatchRow(route), agentDefaultModelPatchRow({ ...route, modelAliases: ['only'] })];
  // With this engine version the hosts are read from `ctx.webStartup`, whereas the patch above,
  // made without a version, reads them from `ctx.webRuntime`.
  const document = profilePatchContentWithToolRows(1, rows, dshTrustedHostsExpr('0.2.0-rc.3'));
  // `!!js` isn't a standard YAML tag. Without it, the expression is read as ordinary text and can
  // be compared.
  const parsed = parse(document.replace('!!js ', ''));
  // The connection row isn't among the rows passed in: the function puts it first itself.
  assert.deepEqual(
    parsed.map((row: { id: string }) => row.id),
    ['connection', 'session-title-llm', 'agent-default-model'],
  );
  assert.equal(parsed[0].config.trustedHosts, 'ctx.webStartup.trustedHosts');
  assert.equal(parsed[1].config.model, 'hollarvine-title');
  assert.deepEqual(parsed[2].config, { provider: 'morvelin-gateway', model: 'only' });
});
