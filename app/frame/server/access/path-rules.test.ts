/*
 * Holds the reading of request targets to a table of examples, where each target stands beside its
 * reduced path or null. A list of similar paths then checks that a prefix ends where a segment
 * does. Nothing here needs a server.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { comparablePath, isPathWithin } from './path-rules.ts';

test('a request target is reduced to the path that the router will run', () => {
  // Decoding happens once: '%252e%252e' becomes '%2e%2e', which is refused because a second
  // decoding would make it '..'. The dots in '?range=1..2' go with the query before steps upwards
  // are looked for.
  const readings: Array<[unknown, string | null]> = [
    ['/api/accounts?limit=5', '/api/accounts'],
    ['/api/x#a?b', '/api/x'],
    ['/api/invoices/?range=1..2', '/api/invoices'],
    ['/api/customers/M%C3%BCller%20%26%20Co', '/api/customers/Müller & Co'],
    ['/api/reports/2026.pdf', '/api/reports/2026.pdf'],
    ['/api/accounts//?limit=5', '/api/accounts'],
    ['/', '/'],
    ['', null],
    [undefined, null],
    [7, null],
    ['api/accounts', null],
    ['http://elsewhere/api/accounts', null],
    ['//elsewhere/api/accounts', null],
    ['/api//accounts', null],
    ['/api/accounts/../users', null],
    ['/api/accounts/..', null],
    ['/api/accounts/%2e%2e/users', null],
    ['/api/accounts/.%2E/users', null],
    ['/api/accounts%2Fusers', null],
    ['/api/accounts/%252e%252e/users', null],
    ['/api/accounts\\..\\users', null],
    ['/api/accounts/.\t./users', null],
    ['/api/accounts/.\n.\r/users', null],
    ['/api/accounts/%5C..', null],
    ['/api/%E0%A4%A', null],
  ];
  // Comparing the lists as wholes shows each wrong reading in one failure.
  assert.deepEqual(
    readings.map(([target]) => comparablePath(target)),
    readings.map(([, path]) => path),
  );
});

test('a prefix admits whole segments only', () => {
  const paths = ['/api/accounts', '/api/accounts/7/ledger', '/api/accounts-export', '/api/account'];
  assert.deepEqual(
    paths.filter((path) => isPathWithin(path, '/api/accounts')),
    ['/api/accounts', '/api/accounts/7/ledger'],
  );
});
