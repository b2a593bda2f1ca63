// Creates all tables in an empty database.
import { readFileSync } from 'node:fs';
import { areas } from '../../app/areas.ts';
import { withOperatorConnection } from './operator-connection.ts';
import { writeSqlFile } from './sql-files.ts';

/**
 * Connects as the operator, writes the schema of all areas into a SQL file, runs its text and
 * lists the tables that the database then has. The calling tool decides where the password comes
 * from, how the run is closed and how much of an error is shown. An error at any step, reading the
 * password included, ends in a message and exit code 1, not in a rejected promise.
 */
const line = '='.repeat(46);
const announce = (text: string) => console.log(`\n${line}\n${text}\n${line}\n`);

export interface BaseSchemaRun {
  readPassword(): Promise<string | undefined>;
  /** The last line, for the operator. */
  reminder: string;
  /** Whether an error is told with where it happened. */
  showsStack: boolean;
}

export async function createBaseSchema({ readPassword, reminder, showsStack }: BaseSchemaRun): Promise<void> {
  announce('Corvanta Pro - PostgreSQL Initialization');
  try {
    await withOperatorConnection(await readPassword(), async (client) => {
      console.log('[1/3] Testing database connection...');
      await client.query('SELECT now()');
      console.log('✓ Database connection successful!\n');
      console.log('[2/3] Reading schema file...');
      const schema = readFileSync(writeSqlFile('schema-postgresql.sql', areas), 'utf8');
      console.log('✓ Schema file loaded!\n');
      console.log('[3/3] Creating database tables...');
      // Without parameters one request may hold many statements. PostgreSQL treats them as one
      // transaction, unless the text has transaction commands of its own, so a failing statement
      // leaves no half-made schema.
      await client.query(schema);
      console.log('✓ Database schema created successfully!\n');
      console.log('Verifying tables...');
      // Reads the catalog, not the file, so tables that stood in the public schema before are
      // counted too.
      const { rows } = await client.query<{ table_name: string }>(
        "SELECT table_name FROM information_schema.tables WHERE table_schema = 'public' AND table_type = 'BASE TABLE' ORDER BY table_name",
      );
      console.log(`\n✓ Created ${rows.length} tables:`);
      for (const { table_name } of rows) console.log(`  - ${table_name}`);
    });
    announce('✓ PostgreSQL initialization complete!');
    console.log(reminder);
  } catch (error) {
    const { message, stack } = error as Error;
    console.error('\n✗ Error initializing database:', message);
    if (showsStack) console.error(stack);
    process.exitCode = 1;
  }
}
