/*
 * Checks the navigation rule and the request rule side by side, with one table of addresses and
 * application origins. Both must give the expected answer for a row to pass.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isAllowedGuestNavigation, shouldCancelSessionRequest } from './policy.ts';

test('a guest reaches the web, but neither the application nor anything with credentials in its address', () => {
  const installed = 'tqxapp://bundle';
  const developing = 'http://localhost:5173';
  const cases: [url: string, origin: string | null, mayGoThere: boolean, mayRequest: boolean][] = [
    ['https://court.example/cases?q=1', installed, true, true],
    ['http://127.0.0.1:8080/', installed, true, true],
    ['http://localhost/', installed, false, false],
    ['https://127.0.0.1:443/', installed, false, false],
    ['http://bundle/', installed, false, false],
    ['tqxapp://bundle/index.html', installed, false, false],
    ['http://127.0.0.1:5173/', developing, false, false],
    ['ws://[::1]:5173/', developing, false, false],
    ['http://localhost/', developing, true, true],
    ['http://localhost/', null, true, true],
    ['https://user@court.example/', installed, false, false],
    ['wss://:password@court.example/', installed, false, false],
    ['wss://court.example/live', installed, false, true],
    ['data:text/plain,1', installed, false, true],
    ['about:blank', installed, false, true],
    ['file:///etc/passwd', installed, false, false],
    ['//court.example', installed, false, false],
  ];
  for (const [url, origin, mayGoThere, mayRequest] of cases) {
    const answers = [isAllowedGuestNavigation(url, origin), !shouldCancelSessionRequest(url, origin)];
    // Both answers are compared at once, so a failure shows which of the two rules is off.
    assert.deepEqual(answers, [mayGoThere, mayRequest], `${url} from ${origin}`);
  }
});
