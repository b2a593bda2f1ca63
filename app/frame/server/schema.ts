// Brings the database up to the schema that the running code expects, at every start. Each area lists its tables as
// sections of idempotent statements; a second run changes nothing.
import { type Runner, withOwnConnection } from './database.ts';

export interface SchemaSection {
  name: string;
  /** Idempotent statements as one text, which PostgreSQL runs as a whole or not at all, or a step that runs them. */
  run: string | ((client: Runner) => Promise<void>);
}

/** Two servers that start on one database at once take turns: creating a table "if not exists" is no protection. */
const migrationLock = 7_301_001;

export async function runMigrations(sections: readonly SchemaSection[]): Promise<void> {
  await withOwnConnection(async (client) => {
    await client.query('SELECT pg_advisory_lock($1)', [migrationLock]);
    try {
      for (const section of sections) await runSection(client, section);
    } finally {
      await client.query('SELECT pg_advisory_unlock($1)', [migrationLock]);
    }
  });
}

async function runSection(client: Runner, { name, run }: SchemaSection): Promise<void> {
  try {
    if (typeof run === 'string') await client.query(run);
    else await run(client);
  } catch (error) {
    throw new Error(`The database could not be prepared (${name}): ${(error as Error).message}`, { cause: error });
  }
}
