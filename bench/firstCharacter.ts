// Measures how much longer the page waits for the first character of an answer than a client that asks the engine
// directly. The host adds time when it handles the question, the model call and the stream.
import { randomUUID } from 'node:crypto';
import { openBridge } from '../dev/engine/testAgentBridge.ts';
import { engineHome, startEngine } from '../dev/engine/testEngine.ts';
import { measureFastestRounds, report } from './compare.ts';

const MAX_ADDED_MS = 30;
const QUESTION = '违约金过高怎么办？';

await using cleanups = new AsyncDisposableStack();
const cleanupRegistry = {
  after(clean: () => unknown): void {
    // The stack accepts no more callbacks once its cleanup has begun. So a late callback is called immediately.
    if (cleanups.disposed) clean();
    else
      cleanups.defer(async () => {
        await clean();
      });
  },
};

const host = await openBridge(cleanupRegistry);
await host.start();
const [timeWithHost, timeAlone] = await measureFastestRounds(
  await createMeasurementWithHost(),
  await createMeasurementWithoutHost(),
);
report(
  {
    work: 'what the host adds to the wait for the first character of an answer',
    reference: `the ${MAX_ADDED_MS} ms that it may add`,
    limit: 1,
  },
  timeWithHost - timeAlone,
  MAX_ADDED_MS,
);

/**
 * Returns a function that asks a question and waits for the whole answer. That function returns the milliseconds until
 * the first character.
 */
async function createMeasurementWithHost(): Promise<() => Promise<number>> {
  const { ask, subscribe, page, hasEndedTurns, turnEndsOf } = host;
  const sessionId = (await ask('dsh.createSession'))?.sessionId;
  await subscribe(sessionId);
  return async () => {
    const endedTurnCount = turnEndsOf().length;
    const shownEventCount = page.events().length;
    const start = performance.now();
    await ask('dsh.prompt', { sessionId, text: QUESTION });
    await page.until(() =>
      page
        .events()
        .slice(shownEventCount)
        .some(({ type }) => type.endsWith('.delta')),
    );
    const time = performance.now() - start;
    await page.until(hasEndedTurns(endedTurnCount + 1));
    return time;
  };
}

async function createMeasurementWithoutHost(): Promise<() => Promise<number>> {
  const { client, token } = await startEngine(
    cleanupRegistry,
    engineHome(cleanupRegistry, host.model.baseURL),
  );
  await client.exchangeToken(token);
  const { sessionId } = await client.sessionCreate({});
  let firstCharacter = Promise.withResolvers<number>();
  let turnEnd = Promise.withResolvers<void>();
  await client.followSession(sessionId, {
    onAssistantStream: () => firstCharacter.resolve(performance.now()),
    onEvent: ({ type }) => type === 'turn/end' && turnEnd.resolve(),
  });
  return async () => {
    firstCharacter = Promise.withResolvers();
    turnEnd = Promise.withResolvers();
    const start = performance.now();
    const content = [{ type: 'text', text: QUESTION }];
    await client.sessionPrompt({ requestId: randomUUID(), sessionId, mode: 'queue', content });
    const time = (await firstCharacter.promise) - start;
    await turnEnd.promise;
    return time;
  };
}
