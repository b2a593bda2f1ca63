/*
 * Puts small TCP servers in front of the database to play an address that falls silent without any
 * error, and checks that statements get their answer over the other one. Timers are mocked, so a
 * timeout fires only when a test moves the time. The order matters: the second test relies on the
 * dual mode and the fallback address that the first one sets.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { closeDatabase, query, transaction } from '../database.ts';

await useTestDatabase();
/**
 * Kept before the tests overwrite them, as the way to the real database.
 */
const { DB_HOST, DB_PORT } = process.env;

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
    DB_HOST_FALLBACK: DB_HOST,
    DB_PORT_FALLBACK: DB_PORT,
    DB_HOST: '127.0.0.1',
    DB_PORT: String(port),
  });
  await closeDatabase();
  // Nobody gives up on an address while time stands still.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() });
  // The first address hangs up at once, so the pool settles on the fallback.
  await query('SELECT 1');

  isSilent = true;
  const asked = once(first, 'connection');
  // More than the 30 seconds between two checks, so the next statement also sets off a test of the
  // primary. That test hangs, and the statement must be answered regardless.
  t.mock.timers.setTime(Date.now() + 60_000);
  const { rows } = await query('SELECT 1 AS answer');
  assert.deepEqual(rows, [{ answer: 1 }]);
  const [socket] = await asked;
  socket.destroy();
  first.close();
});

test('an address that falls silent under running statements is left for the other one', async (t) => {
  let isSilent = false;
  let unanswered = 0;
  const passOn = (from: Socket, to: Socket) =>
    from
      .on('error', () => {})
      .on('data', (data) => {
        // Swallowed data leaves the connection open, so neither side learns of the silence.
        if (isSilent) unanswered += 1;
        else to.write(data);
      });
  const first = createServer((socket) => {
    const database = connect(Number(DB_PORT), DB_HOST);
    passOn(socket, database).on('close', () => database.destroy());
    passOn(database, socket);
  });
  first.listen(0, '127.0.0.1');
  await once(first, 'listening');
  await closeDatabase();
  process.env.DB_PORT = String((first.address() as AddressInfo).port);
  // One connection for each of the two that are about to wait.
  await Promise.all([query('SELECT 1'), query('SELECT 1')]);

  t.mock.timers.enable({ apis: ['setInterval', 'setTimeout'] });
  isSilent = true;
  // A single read is asked again at the other address, while a transaction fails with the lost
  // connection.
  const reading = query('SELECT 1 AS answer');
  const writing = assert.rejects(
    transaction(async () => {}),
    /^Error: Connection terminated/,
  );
  while (unanswered < 2) await nextTurn();
  // Whether anybody still answers there is asked for each of them.
  t.mock.timers.tick(5000);
  // Two swallowed statements and two swallowed connection tests make four. Only then are the
  // tests' own timeouts of 3 seconds running and can be made to fire.
  while (unanswered < 4) await nextTurn();
  t.mock.timers.tick(3000);
  assert.deepEqual((await reading).rows, [{ answer: 1 }]);
  await writing;
  first.close();
});
