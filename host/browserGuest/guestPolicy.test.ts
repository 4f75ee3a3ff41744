/*
 * Runs one table of addresses through both guest rules: where a guest's page may navigate, and
 * what its session may request. Each row also names the application's origin, because an address
 * can be open under one origin and closed under another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isAllowedGuestNavigation, shouldCancelSessionRequest } from './guestPolicy.ts';

test('a guest can open web sites, but not the application, and no address with a user name or password', () => {
  const installedOrigin = 'tqxapp://bundle';
  const developmentOrigin = 'http://localhost:5173';
  const cases: [url: string, origin: string | null, mayGoThere: boolean, mayRequest: boolean][] = [
    ['https://court.example/cases?q=1', installedOrigin, true, true],
    ['http://127.0.0.1:8080/', installedOrigin, true, true],
    ['http://localhost/', installedOrigin, false, false],
    ['https://127.0.0.1:443/', installedOrigin, false, false],
    ['http://bundle/', installedOrigin, false, false],
    ['tqxapp://bundle/index.html', installedOrigin, false, false],
    ['http://127.0.0.1:5173/', developmentOrigin, false, false],
    ['ws://[::1]:5173/', developmentOrigin, false, false],
    ['http://localhost/', developmentOrigin, true, true],
    ['http://localhost/', null, true, true],
    ['https://user@court.example/', installedOrigin, false, false],
    ['wss://:password@court.example/', installedOrigin, false, false],
    ['wss://court.example/live', installedOrigin, false, true],
    ['data:text/plain,1', installedOrigin, false, true],
    ['about:blank', installedOrigin, false, true],
    ['file:///etc/passwd', installedOrigin, false, false],
    ['//court.example', installedOrigin, false, false],
  ];
  for (const [url, origin, mayGoThere, mayRequest] of cases) {
    // The second rule returns true to refuse, so it is negated to match `mayRequest`.
    const answers = [isAllowedGuestNavigation(url, origin), !shouldCancelSessionRequest(url, origin)];
    assert.deepEqual(answers, [mayGoThere, mayRequest], `${url} from ${origin}`);
  }
});
