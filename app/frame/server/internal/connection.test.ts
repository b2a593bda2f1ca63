import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { closeDatabase, query } from '../database.ts';

await useTestDatabase();

test('a first address that accepts and never answers holds nobody up', async (t) => {
  let isSilent = false;
  const first = createServer((socket) => {
    socket.on('error', () => {});
    if (!isSilent) socket.destroy();
  });
  first.listen(0, '127.0.0.1');
  await once(first, 'listening');
  const { port } = first.address() as AddressInfo;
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

  isSilent = true;
  const asked = once(first, 'connection');
  t.mock.timers.setTime(Date.now() + 60_000);
  const { rows } = await query('SELECT 1 AS answer');
  assert.deepEqual(rows, [{ answer: 1 }]);
  const [socket] = await asked;
  socket.destroy();
  first.close();
});
