/*
 * Sends lists through packing, JSON and unpacking and expects them back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { packRows, unpackRows } from './packed-rows.ts';

test('packed rows arrive as they were', () => {
  // In the single row nothing differs, so all of it is common; in the last list only id and parent
  // become columns.
  const lists = [
    [],
    [{ id: 1, name: 'Till', parent: null }],
    [
      { id: 1, name: 'Till', parent: null, active: true, since: undefined },
      { id: 2, name: 'Till', parent: 1, active: true, since: undefined },
    ],
  ];
  for (const rows of lists) {
    const sent = (value: unknown) => JSON.parse(JSON.stringify(value));
    assert.deepEqual(unpackRows(sent(packRows(rows))), sent(rows));
    assert.deepEqual(unpackRows(sent(rows)), sent(rows));
  }
  assert.equal(unpackRows({ error: 'none' }), undefined);
});
