/*
 * Checks how page subscriptions begin and end, with fake pages and streams. The registry's
 * callback and the fakes write to one log, so comparing it checks the order of sending, closing
 * and disposal as well as their number. Listener counts and the registry's size then show whether
 * anything is left behind.
 */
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

/** Creates a registry, and logs the events that it sends, the streams that it closes and its calls of `onDispose`. */
function createTestRegistry(deps: SubscriptionRegistryDeps = {}) {
  const log: string[] = [];
  let ids = 0;
  // `deps` is spread last, so a test can replace a default here, and an explicit `undefined`
  // brings back the registry's own default.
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
    /**
     * The registry adds one listener per event and page, so this is 2 for a page with any number
     * of subscriptions and 0 for a page without.
     */
    get pageListenerCount() {
      return this.listenerCount('destroyed') + this.listenerCount('did-navigate');
    }
  }
  const subscribe = (target: Page) => {
    const { subscriptionId } = registry.create({ target, sessionId: 'dshs_1' });
    registry.attachHandle(subscriptionId, handle(subscriptionId));
    return subscriptionId;
  };
  // The stream reports its end while it is being closed, which leads to further calls for the same subscription.
  const handle = (id: string) => ({
    // The entry is still in the registry at this point, so only its `closed` flag stops these two
    // calls. Without it the log would show a `stream-end` event and a second `disposed` line.
    close() {
      log.push(`closed ${id}`);
      registry.deliver(id, { kind: 'stream-end' });
      registry.dispose(id);
    },
  });
  return { registry, log, page: new Page(), otherPage: new Page(), subscribe, handle };
}

test('ending a subscription sends the last event, closes the stream and calls onDispose, each once', () => {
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

test('when a page is destroyed or loads another document, its subscriptions end and those of other pages stay', () => {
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
    // Ending the last subscription removed the page's listeners, so a new one has to add them
    // again. Otherwise `s4` would survive the second event and the size would be 2.
    subscribe(page);
    page.emit(ending);
    assert.equal(registry.size, 1);
  }
});

test('a subscription ends if an event cannot be sent to its page', () => {
  const { registry, log, page, otherPage, subscribe } = createTestRegistry();
  const toDestroyed = subscribe(page);
  const alsoToDestroyed = subscribe(page);
  const toBroken = subscribe(otherPage);
  // No `destroyed` event is emitted, so the registry notices only when it tries to send.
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

test('a stream that opens after its subscription has ended is closed, and errors do not stop the cleanup', () => {
  const throwError = () => {
    throw new Error('no');
  };
  const { registry, log, page, handle } = createTestRegistry({ onDispose: throwError });
  const { subscriptionId } = registry.create({ target: page, sessionId: 'dshs_1' });
  registry.attachHandle(subscriptionId, { close: throwError });
  page.broken = true;
  // Sending the last event, closing the stream and `onDispose` all throw here. Each failure is
  // caught separately, so the entry and the page's listeners are still removed.
  registry.dispose(subscriptionId, RUNTIME_LOST_EVENT);
  assert.deepEqual([registry.size, page.pageListenerCount], [0, 0]);
  registry.attachHandle(subscriptionId, handle('late'));
  assert.deepEqual(log, ['closed late']);
});

test('a new subscription gets an unused id, or fails if too many ids in a row are in use', () => {
  let draws = 0;
  const drawFrom = (ids: string[]) => () => ids[draws++] ?? 'same';
  const lucky = createTestRegistry({ makeSubscriptionId: drawFrom(['same', 'same', 'same', 'new']) });
  lucky.subscribe(lucky.page);
  assert.equal(lucky.subscribe(lucky.page), 'new');
  // The first subscription takes draw 1. The second finds `same` in use on draws 2 and 3 and gets
  // `new` on draw 4.
  assert.equal(draws, 4);
  assert.throws(() => lucky.subscribe(lucky.page), { message: 'subscription id collision' });
  // The list is used up, so each further draw gives `same`: one first try and 8 redraws, 4 + 9 =
  // 13. The error comes before anything is stored, so the size stays 2.
  assert.deepEqual([draws, lucky.registry.size], [13, 2]);

  const { registry, page } = createTestRegistry({ makeSubscriptionId: undefined });
  // 16 random bytes are 128 bits, which base64url writes as 22 characters without padding.
  assert.match(registry.create({ target: page, sessionId: 'dshs_1' }).subscriptionId, /^[\w-]{22}$/);
});
