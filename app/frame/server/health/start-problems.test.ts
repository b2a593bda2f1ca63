/*
 * Provokes real start failures by spoiling one setting at a time and checks the sentence that is
 * made of each error. Failures that are awkward to provoke are passed in as bare objects with a
 * code. The last test begins to wait while the database is down and must get through once it is
 * back. All of them share process.env and one pool, so they have to run one after another.
 */
import { equal, match, throws } from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { closeDatabase, query } from '../database.ts';
import { requireVersion, waitForDatabase } from '../internal/database-wait.ts';
import { describeStartProblem } from './start-problems.ts';

const postgres = await useOwnPostgres();

/** What is said to whoever starts the server with this setting. */
async function problemWith(name: string, value: string): Promise<string | null> {
  const before = process.env[name];
  process.env[name] = value;
  // Settings are read when a pool is made; one that is still open would go on with the former
  // value.
  await closeDatabase();
  try {
    await waitForDatabase(0);
    // Differs from null, which means an error without a sentence; neither matches an expected
    // pattern.
    return 'none';
  } catch (error) {
    return describeStartProblem(error, '3000');
  } finally {
    process.env[name] = before;
    await closeDatabase();
  }
}

test('each reason why the server can not start is one sentence', async () => {
  const sentences: [name: string, value: string, sentence: RegExp][] = [
    ['DB_NAME', 'former', /^PostgreSQL at 127.0.0.1:\d+ has no database "former"\.$/],
    ['DB_PASSWORD', 'wrong', /^PostgreSQL at .+ doesn't let the user "accounting" in: password authentication failed/],
    ['DB_PORT', '1', /^PostgreSQL at 127.0.0.1:1 doesn't answer\./],
    ['DB_PORT', '543a2', /^DB_PORT is "543a2"\. A port is a number/],
    ['DB_HOST', 'office.invalid', /^The database server "office.invalid" can't be found\.$/],
  ];
  for (const [name, value, sentence] of sentences) match((await problemWith(name, value)) ?? '', sentence);

  // The oldest version that is accepted must pass without an error; 14 is the first to fail.
  requireVersion(15);
  throws(
    () => requireVersion(14),
    (error) =>
      /^PostgreSQL at .+ is version 14\. The program needs version 15/.test(describeStartProblem(error, '3000')!),
  );

  // The advice to choose another port appears only under a known npm command, and names the port
  // after the taken one: 3000 gives 3001.
  process.env.npm_lifecycle_event = 'start';
  process.env.PORT = '70000';
  const others = {
    EADDRINUSE: 'Port 3000 is taken, perhaps by an earlier start. Choose another: PORT=3001 npm start',
    ERR_SOCKET_BAD_PORT: 'PORT is "70000". A port is a number from 1 to 65535.',
    ENOSPC: null,
  };
  for (const [code, sentence] of Object.entries(others)) equal(describeStartProblem({ code }, '3000'), sentence);
});

test('a database that is late is waited for', async () => {
  await postgres.crash();
  await closeDatabase();
  // Not awaited yet, so that the first attempts meet a database that is down.
  const waiting = waitForDatabase(30_000);
  await delay(500);
  await postgres.start();
  await waiting;
  equal((await query('SELECT 1 AS one')).rows[0].one, 1);
});
