/*
 * Checks that queries still get through when the first of two database addresses refuses
 * connections, and later when it accepts them but stays silent. The mocked clock decides when time
 * passes.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { closeDatabase, query } from './database.ts';

await useTestDatabase();

test('a first address that accepts and never answers holds nobody up', async (t) => {
  const silent = createServer((socket) => socket.on('error', () => {}));
  silent.listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  // Closing frees the port but keeps its number, so the first address refuses until `listen` is
  // called again below.
  silent.close();
  await once(silent, 'close');
  // The literal is evaluated before anything is assigned, so the fallback gets the old host and
  // port.
  Object.assign(process.env, {
    DB_CONNECTION_MODE: 'dual',
    DB_HOST_FALLBACK: process.env.DB_HOST,
    DB_PORT_FALLBACK: process.env.DB_PORT,
    DB_HOST: '127.0.0.1',
    DB_PORT: String(port),
  });
  await closeDatabase();
  // Nobody gives up on an address while time stands still.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() });
  await query('SELECT 1');

  silent.listen(port, '127.0.0.1');
  const asked = once(silent, 'connection');
  t.mock.timers.setTime(Date.now() + 60_000);
  const { rows } = await query('SELECT 1 AS answer');
  assert.deepEqual(rows, [{ answer: 1 }]);
  const [socket] = await asked;
  socket.destroy();
  silent.close();
});
