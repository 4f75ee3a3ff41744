import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { createSubscriptionRegistry, type SubscriptionRegistryDeps } from './subscriptionRegistry.ts';

const RUNTIME_LOST_EVENT = {
  kind: 'stream-error',
  code: 'runtime-unavailable',
  message: 'sidecar runtime left ready state',
} as const;
const EMPTY_EVENT = { kind: 'events', events: [] } as const;

/** A registry with a log of all that it does to pages, streams and its owner. */
function createTestRegistry(deps: SubscriptionRegistryDeps = {}) {
  const log: string[] = [];
  let ids = 0;
  const registry = createSubscriptionRegistry({
    makeSubscriptionId: () => `s${++ids}`,
    onDispose: (id) => log.push(`disposed ${id}`),
    ...deps,
  });
  class Page extends EventEmitter {
    destroyed = false;
    broken = false;
    isDestroyed = () => this.destroyed;
    send(channel: string, { subscriptionId, event }: { subscriptionId: string; event: { kind: string } }) {
      if (this.broken) throw new Error('frame gone');
      log.push(`${channel} ${subscriptionId} ${event.kind}`);
    }
    get pageListenerCount() {
      return this.listenerCount('destroyed') + this.listenerCount('did-navigate');
    }
  }
  const subscribe = (target: Page) => {
    const { subscriptionId } = registry.create({ target, sessionId: 'dshs_1' });
    registry.attachHandle(subscriptionId, handle(subscriptionId));
    return subscriptionId;
  };
  // A closing stream reports its end at once, to which the owner answers with calls for the same id.
  const handle = (id: string) => ({
    close() {
      log.push(`closed ${id}`);
      registry.deliver(id, { kind: 'stream-end' });
      registry.dispose(id);
    },
  });
  return { registry, log, page: new Page(), otherPage: new Page(), subscribe, handle };
}

test('an ending sends its last word, closes the stream and tells the owner, once and in order', () => {
  const { registry, log, page, otherPage, subscribe } = createTestRegistry();
  const first = subscribe(page);
  subscribe(otherPage);
  registry.deliver(first, EMPTY_EVENT);
  registry.deliver('unknown', EMPTY_EVENT);
  assert.equal(registry.size, 2);
  registry.disposeAll(RUNTIME_LOST_EVENT);
  registry.dispose(first, RUNTIME_LOST_EVENT);
  registry.deliver(first, EMPTY_EVENT);
  assert.deepEqual(log, [
    'dsh-bridge:event s1 events',
    'dsh-bridge:event s1 stream-error',
    'closed s1',
    'disposed s1',
    'dsh-bridge:event s2 stream-error',
    'closed s2',
    'disposed s2',
  ]);
  assert.deepEqual(
    [registry.size, registry.has(first), page.pageListenerCount, otherPage.pageListenerCount],
    [0, false, 0, 0],
  );
});

test('a page that goes away or shows another document loses its subscriptions, and only its own', () => {
  for (const ending of ['destroyed', 'did-navigate']) {
    const { registry, log, page, otherPage, subscribe } = createTestRegistry();
    subscribe(page);
    subscribe(otherPage);
    subscribe(page);
    assert.equal(page.pageListenerCount, 2);
    page.emit('did-navigate-in-page');
    assert.equal(registry.size, 3);
    page.emit(ending);
    assert.deepEqual(log, ['closed s1', 'disposed s1', 'closed s3', 'disposed s3']);
    assert.deepEqual([registry.size, page.pageListenerCount, otherPage.pageListenerCount], [1, 0, 2]);
    subscribe(page);
    page.emit(ending);
    assert.equal(registry.size, 1);
  }
});

test('a page that cannot be reached is found out when something is sent', () => {
  const { registry, log, page, otherPage, subscribe } = createTestRegistry();
  const toDestroyed = subscribe(page);
  const alsoToDestroyed = subscribe(page);
  const toBroken = subscribe(otherPage);
  page.destroyed = true;
  otherPage.broken = true;
  registry.deliver(toDestroyed, EMPTY_EVENT);
  registry.dispose(alsoToDestroyed, RUNTIME_LOST_EVENT);
  registry.deliver(toBroken, EMPTY_EVENT);
  assert.deepEqual(
    log,
    ['s1', 's2', 's3'].flatMap((id) => [`closed ${id}`, `disposed ${id}`]),
  );
  assert.equal(registry.size, 0);
});

test('a stream that opens too late is closed, and no failure of others stops an ending', () => {
  const throwError = () => {
    throw new Error('no');
  };
  const { registry, log, page, handle } = createTestRegistry({ onDispose: throwError });
  const { subscriptionId } = registry.create({ target: page, sessionId: 'dshs_1' });
  registry.attachHandle(subscriptionId, { close: throwError });
  page.broken = true;
  registry.dispose(subscriptionId, RUNTIME_LOST_EVENT);
  assert.deepEqual([registry.size, page.pageListenerCount], [0, 0]);
  registry.attachHandle(subscriptionId, handle('late'));
  assert.deepEqual(log, ['closed late']);
});

test('an id that lives is drawn again, but not for ever', () => {
  let draws = 0;
  const drawFrom = (ids: string[]) => () => ids[draws++] ?? 'same';
  const lucky = createTestRegistry({ makeSubscriptionId: drawFrom(['same', 'same', 'same', 'new']) });
  lucky.subscribe(lucky.page);
  assert.equal(lucky.subscribe(lucky.page), 'new');
  assert.equal(draws, 4);
  assert.throws(() => lucky.subscribe(lucky.page), { message: 'subscription id collision' });
  assert.deepEqual([draws, lucky.registry.size], [13, 2]);

  const { registry, page } = createTestRegistry({ makeSubscriptionId: undefined });
  assert.match(registry.create({ target: page, sessionId: 'dshs_1' }).subscriptionId, /^[\w-]{22}$/);
});
