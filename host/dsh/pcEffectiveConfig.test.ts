/*
 * Checks how the backend's tool switches are parsed, applied to the runtime configuration, saved
 * for each account and reset when the user changes. Four of the tests run against
 * `createConfiguration`, which replaces the backend with a function and returns the objects that
 * the code under test reads and changes. A test changes the token or the answer, calls `refresh`,
 * and then looks at its result and at `runtimeConfig`. The other two call the parser and the file
 * store directly.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryFolder } from '../common/testFolder.ts';
import { createTestToken } from '../common/testToken.ts';
import { resolvePackagedResourcePaths } from '../packagedResources.ts';
import {
  createDshPcConfigFileStore,
  createPcToolConfiguration,
  DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED,
  parseDshPcEffectiveConfigResponse,
} from './pcEffectiveConfig.ts';
import type { RuntimeConfig } from './runtimeConfig.ts';

const tokenOf = (userId: unknown) => createTestToken({ userId });
/**
 * `tools` is spread last, so it overrides the defaults: `configOf({ web_search: true })` differs
 * from them in that one switch.
 */
const configOf = (tools: Record<string, unknown> = {}) => ({
  pc_enabled: true,
  tools: { ...DEFAULT_DSH_PC_TOOLS_FAIL_CLOSED, ...tools },
});

function createConfiguration(t: TestContext, env: Record<string, string> = {}) {
  const folder = temporaryFolder(t);
  const user = { token: tokenOf('a') as string | null };
  // Tests replace `answer` after the setup. The fake request looks it up on each call, so the new
  // function takes effect at the next `refresh`.
  const backend = { answer: (): unknown => configOf() };
  const runtimeConfig = {} as RuntimeConfig;
  const preExecuteGuard = { enabled: false, sourceDir: null as string | null };
  const tools = createPcToolConfiguration({
    filePath: path.join(folder, 'config.json'),
    // The token is read through a function, so a test can sign in another user even while a
    // request is running.
    voktToken: () => user.token,
    baseUrl: () => 'http://backend/',
    runtimeConfig: () => runtimeConfig,
    preExecuteGuard,
    packagedPaths: () => resolvePackagedResourcePaths(null),
    devAppRoot: path.resolve(import.meta.dirname, '../..'),
    env,
    http: async (url, { headers }) => {
      // The base URL ends with a slash, and the path must follow it without a second one.
      assert.equal(url, 'http://backend/morvelin/api/cloud-agent/effective-config');
      assert.equal(headers['vokt-auth'], `bearer ${user.token}`);
      const data = await backend.answer();
      // An answer of `null` stands for a failed request and gives status 503.
      return { status: data === null ? 503 : 200, text: async () => JSON.stringify({ data }) };
    },
  });
  const logger = { info() {}, warn() {} };
  return { tools, user, backend, runtimeConfig, preExecuteGuard, refresh: () => tools.refresh(logger) };
}

test('a configuration is refused if a required switch is missing or not a boolean', () => {
  const parse = (data: unknown) => parseDshPcEffectiveConfigResponse(JSON.stringify({ data }));
  // An unknown switch is kept, even if its value isn't a boolean.
  assert.deepEqual(parse(configOf({ extra: 1 })), configOf({ extra: 1 }));
  assert.equal(parse(configOf({ document: 'true' })), null);
  assert.equal(parse({ tools: configOf().tools }), null);
  assert.equal(parseDshPcEffectiveConfigResponse('[]'), null);
});

test('the account’s configuration enables tools and sets the folders of their packages', async (t) => {
  const { backend, runtimeConfig, preExecuteGuard, refresh } = createConfiguration(t, {
    MORVELIN_DSH_DOC_READING_TOOLS_SOURCE: import.meta.dirname,
  });
  backend.answer = () =>
    configOf({
      workspace: false,
      document: true,
      skill_load: 'true',
      fs_tools: true,
      pre_execute_guard: true,
    });
  // The string in `skill_load` doesn't make the configuration invalid, whereas a string in
  // `document` does. That tool just stays off, as checked below.
  assert.equal(await refresh(), 'applied-fresh');
  // The workspace tools are on although `workspace` is false, because of other switches in this
  // answer.
  assert.equal(runtimeConfig.workspaceTools?.enabled, true);
  assert.equal(runtimeConfig.documentReadingTools?.sourceDir, import.meta.dirname);
  // No variable sets this folder, so the default is used. The dot in the pattern matches the path
  // separator of any platform.
  assert.match(runtimeConfig.contractReviewTools?.sourceDir ?? '', /dsh-tools.contract-review-tools$/);
  assert.deepEqual(runtimeConfig.skillTools, { enabled: false, sourceDir: null });
  assert.deepEqual(runtimeConfig.fsTools, { enabled: true });
  assert.equal(preExecuteGuard.enabled, true);
});

test('if the request fails, the last configuration of the same account is used', async (t) => {
  const { tools, user, backend, runtimeConfig, refresh } = createConfiguration(t);
  backend.answer = () => configOf({ web_search: true });
  await refresh();
  backend.answer = () => null;
  assert.equal(await refresh(), 'applied-fallback');
  assert.equal(runtimeConfig.webSearchTools?.enabled, true);
  // Nothing is saved for user b, so the fallback is the defaults. The switch that user a had must
  // not carry over.
  user.token = tokenOf('b');
  assert.equal(await refresh(), 'applied-fallback');
  assert.equal(runtimeConfig.webSearchTools?.enabled, false);
  assert.equal(tools.snapshot(), null);
  user.token = 'no.identity';
  assert.equal(await refresh(), 'applied-fallback');
  user.token = null;
  assert.equal(await refresh(), 'skipped');
});

test('a configuration is ignored if another user signs in before it arrives', async (t) => {
  const { tools, user, backend, refresh } = createConfiguration(t);
  backend.answer = () => {
    // The fake request has already checked the header, so the user changes between the request and
    // its answer.
    user.token = tokenOf('b');
    return configOf({ web_search: true });
  };
  assert.equal(await refresh(), 'skipped');
  assert.equal(tools.snapshot(), null);
});

test('when the user changes, the tools are reset unless their configuration is already the new user’s', async (t) => {
  const { tools, backend, runtimeConfig, refresh } = createConfiguration(t);
  const defaultTools = tools.enabledTools();
  backend.answer = () => configOf({ web_search: true });
  await refresh();
  assert.notEqual(tools.enabledTools(), defaultTools);
  tools.invalidateForIdentityChange('a');
  assert.equal(runtimeConfig.webSearchTools?.enabled, true);
  tools.invalidateForIdentityChange('b');
  assert.equal(runtimeConfig.webSearchTools?.enabled, false);
  // The strict comparison needs the same value as before the refresh. If it is an object, an equal
  // copy would fail.
  assert.equal(tools.enabledTools(), defaultTools);
});

test('the file contains only the eight accounts that were saved last', (t) => {
  const folder = temporaryFolder(t);
  const filePath = path.join(folder, 'config.json');
  // The file starts in version 1, with one complete entry and one without switches. The store must
  // still read the complete one.
  writeFileSync(
    filePath,
    JSON.stringify({ version: 1, entries: [{ user_id: 'old', ...configOf() }, { user_id: 'x' }] }),
  );
  const store = createDshPcConfigFileStore(filePath);
  assert.deepEqual(store.read('old'), configOf());
  // Writing `old` again moves it to the end. Then `8` is the ninth account, and `1` is dropped as
  // the oldest.
  for (const user of ['1', '2', '3', '4', '5', '6', '7', 'old', '8']) store.write(user, configOf(), 5);
  const document = JSON.parse(readFileSync(filePath, 'utf8'));
  assert.equal(document.version, 2);
  assert.deepEqual(
    document.entries.map((entry: { user_id: string }) => entry.user_id),
    ['2', '3', '4', '5', '6', '7', 'old', '8'],
  );
  // A user id of 257 characters is too long, and `write` reports this by returning false.
  assert.equal(store.write('x'.repeat(257), configOf(), 5), false);
});
