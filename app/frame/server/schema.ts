// Brings the database up to the schema that the running code expects, at every start. Each area lists its tables as
// sections of idempotent statements; a second run changes nothing.
import { createHash } from 'node:crypto';
import { type Runner, withOwnConnection } from './database.ts';
import type { TableNotes } from './tables.ts';

export interface SchemaSection {
  /** No other section has it. */
  name: string;
  /**
   * Idempotent statements as one text, which PostgreSQL runs as a whole or not at all, or a step that runs them. A text
   * is left out until it changes; steps run at every start.
   */
  run: string | ((client: Runner) => Promise<void>);
  /** What the database can't tell of the section's tables. */
  tables?: TableNotes;
}

let registered: readonly SchemaSection[] = [];

/** Called at the start with the sections of all areas, in the order in which they run. */
export function registerSchema(sections: readonly SchemaSection[]): void {
  registered = sections;
}

/** For whoever brings tables back that an older version has written: `runMigrations(registeredSchema())`. */
export function registeredSchema(): readonly SchemaSection[] {
  return registered;
}

/** Two servers that start on one database at once take turns: creating a table "if not exists" is no protection. */
const migrationLock = 7_301_001;

export async function runMigrations(sections: readonly SchemaSection[]): Promise<void> {
  await withOwnConnection(async (client) => {
    await client.query('SELECT pg_advisory_lock($1)', [migrationLock]);
    try {
      const digests = await readDigests(client);
      for (const section of sections) await runSection(client, section, digests);
      await makeForeignKeysDeferrable(client);
      await letPlansFollow(client);
    } finally {
      await client.query('SELECT pg_advisory_unlock($1)', [migrationLock]);
    }
  });
}

/**
 * The texts that this database has seen last, by section. Even statements that change nothing lock their tables: run at
 * each start of a further server, they would stop everybody for as long as the longest report or import takes.
 */
async function readDigests(client: Runner): Promise<Map<string, string>> {
  await client.query('CREATE TABLE IF NOT EXISTS schema_sections (name TEXT PRIMARY KEY, digest TEXT NOT NULL)');
  const { rows } = await client.query<{ name: string; digest: string }>('SELECT name, digest FROM schema_sections');
  return new Map(rows.map((row) => [row.name, row.digest]));
}

async function runSection(client: Runner, { name, run }: SchemaSection, digests: Map<string, string>): Promise<void> {
  try {
    if (typeof run !== 'string') return await run(client);
    const digest = createHash('sha256').update(run).digest('hex');
    if (digests.get(name) === digest) return;
    await client.query(run);
    await client.query(
      `INSERT INTO schema_sections (name, digest) VALUES ($1, $2)
       ON CONFLICT (name) DO UPDATE SET digest = excluded.digest`,
      [name, digest],
    );
  } catch (error) {
    throw new Error(`The database could not be prepared (${name}): ${(error as Error).message}`, { cause: error });
  }
}

/**
 * Rows of one company refer to each other in all directions. They can only go together when their references are checked
 * at the end of the transaction, which whoever deletes a company asks for. For everybody else nothing changes.
 */
async function makeForeignKeysDeferrable(client: Runner): Promise<void> {
  await runWritten(
    client,
    `SELECT format('ALTER TABLE %s ALTER CONSTRAINT %I DEFERRABLE', conrelid::regclass, conname) AS statement
     FROM pg_constraint
     WHERE contype = 'f' AND NOT condeferrable AND connamespace = current_schema()::regnamespace
     ORDER BY conrelid, conname`,
  );
}

/**
 * PostgreSQL usually counts a table anew when a tenth of it has changed. A company that moves in beside large ones would wait
 * for that for months, and all plans would take its books for empty. What an administrator has set stays.
 */
async function letPlansFollow(client: Runner): Promise<void> {
  await runWritten(
    client,
    `SELECT format('ALTER TABLE %s SET (autovacuum_analyze_scale_factor = 0.01)', attrelid::regclass) AS statement
     FROM pg_attribute JOIN pg_class ON pg_class.oid = attrelid
     WHERE attname = 'company_id' AND relkind = 'r' AND relnamespace = current_schema()::regnamespace
       AND COALESCE(reloptions::text, '') NOT LIKE '%autovacuum_analyze_scale_factor=%'
     ORDER BY attrelid`,
  );
}

/** Runs the statements that a query answers, if there are any: at most starts there are none. */
async function runWritten(client: Runner, query: string): Promise<void> {
  const { rows } = await client.query<{ statement: string }>(query);
  if (rows.length > 0) await client.query(rows.map((row) => row.statement).join(';\n'));
}
