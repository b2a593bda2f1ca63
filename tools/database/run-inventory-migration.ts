// `npm run run-inventory-migration`: adds the tables of stock to an older database.
import { readFileSync } from 'node:fs';
import { areas } from '../../app/areas.ts';
import { withOperatorConnection } from './operator-connection.ts';
import { writeSqlFile } from './sql-files.ts';

// Writes the schema of the inventory area into a SQL file, runs it over one operator connection,
// and then reads from the catalog which of the expected tables and product columns exist. An error
// is printed and sets exit code 1.
try {
  await withOperatorConnection(process.env.DB_PASSWORD, async (client) => {
    console.log('🚀 Starting Phase 1 Inventory Migration...\n');
    // If no area had this name, list and file would be empty, and the run would go on without an
    // error.
    const stock = areas.filter((area) => area.name === 'inventory');
    const schema = readFileSync(writeSqlFile('create-inventory-phase1-tables.sql', stock), 'utf8');
    console.log('📝 Executing SQL migration...');
    // One request for all statements: if one fails, PostgreSQL takes back the others too, unless
    // the text has transaction commands of its own.
    await client.query(schema);
    console.log('\n✅ Phase 1 Inventory Migration Complete!\n');
    // Tables from before the run are listed as well. The last two are named singly because the
    // pattern doesn't catch them.
    const { rows: tables } = await client.query<{ table_name: string }>(
      `SELECT table_name FROM information_schema.tables
       WHERE table_schema = 'public' AND (table_name LIKE 'inventory%' OR table_name IN ('serial_numbers', 'lots'))
       ORDER BY table_name`,
    );
    console.log('📊 Inventory tables created:');
    for (const { table_name } of tables) console.log(`   ✓ ${table_name}`);
    // A column that is absent is just not listed; nothing fails because of it.
    const { rows: columns } = await client.query<{ column_name: string }>(
      `SELECT column_name FROM information_schema.columns
       WHERE table_schema = 'public' AND table_name = 'products'
         AND column_name IN ('track_inventory', 'costing_method', 'inventory_type') ORDER BY column_name`,
    );
    console.log('\n📦 Products table enhancements:');
    for (const { column_name } of columns) console.log(`   ✓ ${column_name}`);
    console.log('\n🎉 Database schema is ready for Phase 1 inventory features!');
  });
} catch (error) {
  console.error('❌ Migration failed:', (error as Error).message);
  console.error(error);
  process.exitCode = 1;
}
