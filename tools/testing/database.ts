// A database for each test file, copied from a template that the first file of a run migrates.
import { before } from 'node:test';
import { areas } from '../../app/areas.ts';
import { closeDatabase } from '../../app/frame/server/database.ts';
import { registeredSchema, registerSchema, runMigrations } from '../../app/frame/server/schema.ts';
import { type PostgresServer, withMaintenanceClient } from '../postgres.ts';
import { releaseAfterTests } from './release.ts';

const templateLock = 1;

let prepared: Promise<void> | undefined;

/**
 * Gives this test file a fresh migrated database of its own, which the frame's `query` and `transaction` then reach.
 * Call it at the top of the file. Who needs the database outside of the tests awaits the answer.
 */
export function useTestDatabase(): Promise<void> {
  registerSchema(areas.flatMap((area) => area.schema ?? []));
  prepared ??= copyTemplate();
  before(() => prepared);
  return prepared;
}

async function copyTemplate(): Promise<void> {
  const server = serverOfThisRun();
  const name = `test_${process.pid}`;
  await withMaintenanceClient(server, async (client) => {
    await client.query('SELECT pg_advisory_lock($1)', [templateLock]);
    const template = await client.query('SELECT datistemplate FROM pg_database WHERE datname = $1', [server.DB_NAME]);
    if (!template.rows[0].datistemplate) {
      await migrate(server);
      await client.query(`ALTER DATABASE ${server.DB_NAME} IS_TEMPLATE true`);
    }
    await client.query('SELECT pg_advisory_unlock($1)', [templateLock]);
    await client.query(`CREATE DATABASE ${name} TEMPLATE ${server.DB_NAME} STRATEGY FILE_COPY`);
  });
  releaseAfterTests(async () => {
    await closeDatabase();
    await withMaintenanceClient(server, (client) => client.query(`DROP DATABASE ${name} WITH (FORCE)`));
  });
  Object.assign(process.env, server, { DB_NAME: name });
}

async function migrate(server: PostgresServer['environment']): Promise<void> {
  Object.assign(process.env, server);
  await runMigrations(registeredSchema());
  await closeDatabase();
}

/** `npm test` names its server in a variable of its own, so that no test reaches a database without asking for one. */
function serverOfThisRun(): PostgresServer['environment'] {
  const settings = process.env.TEST_POSTGRES;
  if (!settings) throw new Error('Tests with a database run through `npm test -- path`.');
  return JSON.parse(settings);
}
