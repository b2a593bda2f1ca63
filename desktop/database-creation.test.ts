/*
 * Runs the creation of a database and its user, and the connection test, against a PostgreSQL
 * server started for the purpose. The first test is one sequence on one server: the role is
 * missing, gets created, proves its rights by creating a table, and then gets a second password
 * that the later checks use. The second test needs no server, since it is about one that does not
 * answer.
 */
import { deepEqual, equal, match } from 'node:assert/strict';
import { test } from 'node:test';
import pg from 'pg';
import { freePort } from '../tools/postgres.ts';
import type { DatabaseConfig, DualConnection, SingleConnection } from './bridge.ts';
import { createDatabaseAndUser, findExistingRole, testDatabaseConnection } from './shell/database-creation.ts';
import { Log } from './shell/log.ts';
import { startFreshPostgres } from './testing/fresh-postgres.ts';
import { makeReleasedFolder } from './testing/shell.ts';

const log = new Log(makeReleasedFolder());

test('names and passwords are created exactly as typed, and again with a new password', async () => {
  const postgresPassword = "super's secret";
  // Within an SQL string two apostrophes stand for one, so the password set here is the one in
  // postgresPassword.
  const port = await startFreshPostgres("super''s secret");
  // A double quote would end an SQL name and an apostrophe an SQL string, so these values fail
  // unless both are escaped.
  const request = { port, postgresPassword, database: 'My "Books"', user: 'Ann "A"', password: "it's; DROP" };
  const connection: DatabaseConfig = {
    connectionMode: 'single',
    host: 'localhost',
    port,
    database: request.database,
    user: request.user,
    password: request.password,
    setupType: 'local',
    installationType: 'new',
    databaseLocation: 'local',
  };

  deepEqual(await findExistingRole(request, log), { success: true, exists: false });
  deepEqual(await createDatabaseAndUser(request, log), { success: true });
  deepEqual(await testDatabaseConnection(connection, log), { success: true, message: 'Connection successful' });
  await createTable(connection);

  deepEqual(await findExistingRole(request, log), { success: true, exists: true });
  // An existing role and database are no error: the call succeeds again and sets the new password.
  deepEqual(await createDatabaseAndUser({ ...request, password: 'second' }, log), { success: true });
  equal((await testDatabaseConnection(connection, log)).success, false, 'the first password is gone');
  deepEqual(await testDatabaseConnection({ ...connection, password: 'second' }, log), {
    success: true,
    message: 'Connection successful',
  });

  // Whoever may connect, but not create tables, would never get the server to start.
  const restricted = { ...connection, database: 'postgres', password: 'second' };
  match(
    (await testDatabaseConnection(restricted, log)).error!,
    /^The user "Ann "A"" can connect, but not create tables/,
  );
  const impossible = { success: false, error: 'The port must be from 1 to 65535.' };
  // 70000 lies above the highest port, so the answer names the allowed range.
  deepEqual(await testDatabaseConnection({ ...connection, port: '70000' }, log), impossible);

  const wrong = await createDatabaseAndUser({ ...request, postgresPassword: 'guess', database: 'other' }, log);
  deepEqual(wrong, { success: false, error: 'Incorrect postgres password' });

  // The LAN side points to the running server and the remote side to a port without one, so the
  // error has to name the side that failed.
  const dual: DualConnection = {
    ...connection,
    connectionMode: 'both',
    password: 'second',
    lanHost: 'localhost',
    lanPort: port,
    remoteHost: 'localhost',
    remotePort: await freePort(),
  };
  match((await testDatabaseConnection(dual, log)).error!, /^Remote connection failed: .*ECONNREFUSED/);
  // With the same port on both sides, both attempts reach the running server.
  const { message } = await testDatabaseConnection({ ...dual, remotePort: port }, log);
  equal(message, 'Both LAN and Remote connections successful');
});

/** The server creates its tables as this role. */
async function createTable({ host, port, database, user, password }: SingleConnection): Promise<void> {
  const client = new pg.Client({ host, port: Number(port), database, user, password });
  await client.connect();
  await client.query('CREATE TABLE accounts (id int)');
  // PostgreSQL refuses this setting to ordinary roles, so the query passes only if the new role
  // was given the right to it. A refused query rejects and fails the test.
  await client.query('SET session_replication_role = replica');
  await client.end();
}

test('a stopped PostgreSQL is named as such', async () => {
  // Nothing listens on a free port, which looks the same as a stopped service.
  const request = { port: await freePort(), postgresPassword: 'x', password: 'y' };
  const stopped = { success: false, error: 'PostgreSQL service is not running' };
  deepEqual(await createDatabaseAndUser(request, log), stopped);
});
