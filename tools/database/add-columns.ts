// Adds columns and indexes that older databases lack.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { useServerDatabase } from './server-database.ts';

interface Addition {
  table: string;
  /** What the tool says at first, in the end, and before an error. */
  begin: string;
  done: string;
  failure: string;
  columns: Readonly<Record<string, string>>;
  /** By the column that the line names: the index and what follows its name. */
  indexes: Readonly<Record<string, string>>;
}

/** What is there already stays as it is. */
export async function addColumns({ table, begin, done, failure, columns, indexes }: Addition): Promise<void> {
  const release = await useServerDatabase();
  try {
    console.log(`${begin}\n`);
    for (const [column, type] of Object.entries(columns)) {
      await query(`ALTER TABLE ${table} ADD COLUMN IF NOT EXISTS ${column} ${type}`);
      console.log(`✓ Added ${column} column`);
    }
    for (const [column, index] of Object.entries(indexes)) {
      await query(`CREATE INDEX IF NOT EXISTS ${index}`);
      console.log(`✓ Created index on ${column}`);
    }
    console.log(`\n✅ ${done}\n`);
  } catch (error) {
    console.error(`❌ ${failure}:`, error);
    process.exitCode = 1;
  }
  await closeDatabase();
  await release();
}
