// Tests each plug-in package in the way the engine uses it: built, installed, imported, and called. The requests go to
// the host's real servers.
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { createBoundedLogger } from '../host/dsh/boundedLog.ts';
import { ensureProfileLayer, realProfileAssemblyFs as fs } from '../host/dsh/engineProfile/profileLayer.ts';
import { createPreExecuteDecisionEndpoint } from '../host/dsh/permissionBroker/preExecuteDecisionEndpoint.ts';
import type { BrokerDecision, ClientToolRequest } from '../host/dsh/permissionBroker/toolDecision.ts';
import { createDshLoopbackProxy } from '../host/dsh/resourceContext/modelCalls/loopbackProxy.ts';
import { TOOL_FACES, type ToolFaceKey, toolFace } from '../host/dsh/tools/toolFaces.ts';
import * as toolServices from '../host/dsh/tools/toolServices.ts';
import { buildPlugIns } from '../scripts/build.ts';
import type { EnginePlugin, EngineTool } from './types.ts';

/**
 * Builds the plug-in packages once in a temporary folder, installs and imports them, and keeps the
 * imported plug-ins in `plugins`. Tool calls then travel over HTTP through the loopback proxy to
 * one fake service, which saves the request in `received` and replies with `answer`. The tests
 * share these variables and the environment, so they must not run at the same time. The guard
 * takes another path: the last test gives it its own decision endpoint.
 */
const OPERATION_BY_FACE: Readonly<Partial<Record<ToolFaceKey, string>>> = {
  workspaceTools: 'handleWorkspaceRead',
  cloudTools: 'handleCloudDelegate',
  docTools: 'handleDocumentTool',
  caseSearchTools: 'handleCaseSearch',
  legalRetrievalTools: 'handleLegalRetrieval',
  webSearchTools: 'handleWebSearch',
  kbSearchTools: 'handleKbSearch',
  skillTools: 'handleSkillLoad',
  spawnAgentTools: 'handleSpawnAgent',
};

const folder = mkdtempSync(path.join(tmpdir(), 'plug-ins-'));
const logger = createBoundedLogger();
/**
 * The proxy, the decision endpoint and the plug-ins' token variables all get this value, so both
 * ends of a request agree on it.
 */
const secret = 'secret-of-this-run';
const proxy = createDshLoopbackProxy({
  targetBaseUrl: 'http://127.0.0.1:9',
  workspaceToolSecret: secret,
  logger,
});
const plugins = new Map<ToolFaceKey, EnginePlugin>();
const call = { sessionId: 'dshs_1', callId: 'call_1', signal: new AbortController().signal };

/** The last request that the fake service has received, and its response to the next request. */
let received: Record<string, unknown> = {};
let answer = { status: 200, body: '' };

// The order matters: a package must be built before it can be installed, and the proxy's address
// is known only after it has started.
before(async () => {
  await buildPlugIns(folder);
  for (const { key } of TOOL_FACES) plugins.set(key, await installAndImport(key));
  publishServices();
  const url = await proxy.start();
  // The guard gets no address yet, because the last test first checks what it decides without one.
  for (const { key } of TOOL_FACES) if (key !== 'preExecuteGuard') setAccess(key, url, secret);
});
after(async () => {
  toolServices.resetSharedToolServices();
  await proxy.stop();
  rmSync(folder, { recursive: true });
});
// Tests replace `answer`, so each one starts again with a successful response whose marker the
// tools return as `[marker]`.
beforeEach(() => {
  answer = { status: 200, body: '{"status":"ok","marker":"[marker]"}' };
});

/**
 * Installs with the host's own function, then imports the file that `main` in the installed
 * package.json names, so a wrong entry in the package also fails here. The path becomes a file URL
 * because `import()` doesn't accept a Windows path with a drive letter.
 */
async function installAndImport(key: ToolFaceKey): Promise<EnginePlugin> {
  const face = toolFace(key);
  const sourceDir = path.join(folder, face.directory);
  const profileDir = path.join(folder, 'profile');
  assert.equal(ensureProfileLayer(face, { fs, profileDir, sourceDir }), 'installed', key);
  const installedDir = path.join(profileDir, 'node_modules', face.packageName);
  const { main } = JSON.parse(readFileSync(path.join(installedDir, 'package.json'), 'utf8'));
  return (await import(pathToFileURL(path.join(installedDir, main)).href)).default;
}

/** Registers one fake service for all tools. It saves the request in `received` and returns `answer`. */
function publishServices(): void {
  // Reads `answer` only when a request arrives, so a test can set it just before its call.
  const handler = (operation: string) => async (request: { body: string }) => {
    received = { operation, ...JSON.parse(request.body) };
    return answer;
  };
  // Returns a handler for whatever method the host looks up. The fake thus needs no list of
  // methods, and `received.operation` shows which one the host chose.
  const service = new Proxy({}, { get: (_, operation) => handler(String(operation)) });
  for (const [name, register] of Object.entries(toolServices)) {
    if (name.startsWith('register')) (register as (service: object) => void)(service);
  }
}

/**
 * Changes the environment of this process, which `readHostAccess` reads at each call. Plug-ins
 * that are already imported therefore see the new values.
 */
function setAccess(key: ToolFaceKey, url: string, token: string): void {
  const { urlEnv, tokenEnv } = toolFace(key);
  if (urlEnv && tokenEnv) Object.assign(process.env, { [urlEnv]: url, [tokenEnv]: token });
}

const toolsOf = (key: ToolFaceKey): readonly EngineTool[] => plugins.get(key)?.tools ?? [];

test('every tool sends its service the arguments that it declares, and no others', async () => {
  for (const { key, tools } of TOOL_FACES) {
    assert.deepEqual(
      toolsOf(key).map(({ name }) => name),
      tools,
    );
    for (const tool of toolsOf(key)) {
      const declared = Object.keys(tool.parameters.properties ?? {});
      // Gives even numbers and enums a string, such as 'value of page' for `page`, because the
      // plug-in forwards arguments without checking their types.
      const args = Object.fromEntries(declared.map((name) => [name, `value of ${name}`]));
      // These fields are not declared, so the tool must drop them. The four ids would be
      // overwritten by the tool's own values anyway; `autoFallback` has no such second barrier and
      // shows that the filter works.
      const forged = {
        toolId: 'other',
        sessionId: 'dshs_2',
        requestId: 'old',
        callId: 'old',
        autoFallback: true,
      };
      assert.equal(await tool.execute({ ...args, ...forged }, call), '[marker]');
      // The id is usually random, so it is taken out before the exact comparison and only checked
      // not to be the forged one.
      const { requestId, ...rest } = received;
      // Faces that are missing from the table are expected to reach the document reading service.
      const operation = OPERATION_BY_FACE[key] ?? 'handleDocumentReading';
      assert.deepEqual(rest, {
        ...args,
        operation,
        toolId: tool.name,
        sessionId: 'dshs_1',
        callId: 'call_1',
      });
      assert.notEqual(requestId, 'old');
    }
  }
});

// Both calls use the same `call` object, so a difference between the ids can't come from the call
// id.
test('each tool call gets a new request id, but for a sub-agent this is the id of the call that started it', async () => {
  const requestIds = async (key: ToolFaceKey) => {
    const ids = [];
    for (let count = 0; count < 2; count += 1) {
      await toolsOf(key)[0].execute({}, call);
      ids.push(received['requestId']);
    }
    return ids;
  };
  assert.equal(new Set(await requestIds('webSearchTools')).size, 2);
  assert.deepEqual(await requestIds('spawnAgentTools'), ['call_1', 'call_1']);
});

test('a tool returns only the marker or conclusion if the response has one, and throws if the call fails', async () => {
  const [tool] = toolsOf('skillTools');
  // The last three bodies come back unchanged: the first is an object with neither marker nor
  // conclusion, `[1]` is JSON but not an object, and `<html>` is not JSON.
  const results: readonly (readonly [body: string, result: string])[] = [
    ['{"status":"ok","marker":"[marker]","hint":"改用云端"}', '[marker]\n改用云端'],
    ['{"taskId":"1","status":"completed","conclusion":"一\\n二"}', '一\n二'],
    ['{"files":[],"truncated":false}', '{"files":[],"truncated":false}'],
    ['[1]', '[1]'],
    ['<html>', '<html>'],
  ];
  for (const [body, result] of results) {
    answer = { status: 200, body };
    assert.equal(await tool.execute({}, call), result);
  }
  answer = { status: 429, body: '{"error":{"code":"SKILL_LOAD_TURN_LIMIT","extensionGranted":true}}' };
  // With any status but 200, the whole body becomes the error message, so the error code in it is
  // kept.
  await assert.rejects(tool.execute({}, call), { message: answer.body });
  // An aborted signal makes the request fail before there is a response, and the tool replaces
  // that error with its fixed message.
  await assert.rejects(tool.execute({}, { ...call, signal: AbortSignal.abort() }), {
    message: '本机工具服务没有响应',
  });
});

test('the guard obeys the host, and denies a tool call if the host doesn’t answer', async () => {
  let decidedRequest: ClientToolRequest | null = null;
  let decision: BrokerDecision | null = null;
  const endpoint = createPreExecuteDecisionEndpoint({
    secret,
    logger,
    source: {
      decide(request) {
        decidedRequest = request;
        // Stands for a host that fails while deciding. The guard must turn this into a denial.
        if (decision === null) throw new Error('undecided');
        return decision;
      },
    },
  });
  const guard = plugins.get('preExecuteGuard');
  const askGuard = async (toolName: string) => {
    // Cleared before each question, so null afterwards means that the host was not asked.
    decidedRequest = null;
    // This makes 6000 characters, or 18,000 bytes in UTF-8, so the verdicts below must also hold
    // for a very long reason.
    const reason = '因为'.repeat(3000);
    return (await guard?.beforeToolCall?.({ ...call, toolName, reason }))?.decision;
  };
  assert.equal(
    await askGuard('bash'),
    'proceed',
    'all calls may run if the guard has no address of the host',
  );

  setAccess('preExecuteGuard', await endpoint.start(), secret);
  const decisions: readonly (readonly [BrokerDecision | null, verdict: string])[] = [
    [{ kind: 'allow', via: 'session-grant', capabilityKey: 'tool:bash' }, 'proceed'],
    [{ kind: 'ask', capabilityKey: 'tool:bash' }, 'ask'],
    [{ kind: 'deny', reason: 'invalid-capability' }, 'deny'],
    [null, 'deny'],
  ];
  for (const [nextDecision, verdict] of decisions) {
    decision = nextDecision;
    assert.equal(await askGuard('bash'), verdict);
    assert.partialDeepStrictEqual(decidedRequest, { toolId: 'bash', sessionId: 'dshs_1', callId: 'call_1' });
  }
  // `decision` is still null from the last row above, so asking the host would end in 'deny'.
  // These two tools must proceed without a question.
  for (const toolName of ['ask_user_question', 'present']) {
    assert.equal(await askGuard(toolName), 'proceed');
    assert.equal(decidedRequest, null);
  }
  await endpoint.stop();
  // The address is still set but nobody answers there. Unlike a missing address, which lets calls
  // proceed, this must deny.
  assert.equal(await askGuard('bash'), 'deny');
});
