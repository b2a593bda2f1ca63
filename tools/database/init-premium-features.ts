// `npm run init-premium-features`: adds the tables of reports, consolidation and accountants to an older database.
import { readFileSync } from 'node:fs';
import { areas } from '../../app/areas.ts';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { useServerDatabase } from './server-database.ts';
import { writeSqlFile } from './sql-files.ts';

/**
 * Writes the schema of the areas named here into a SQL file, runs it on the server's database and
 * prints what belongs to it. The lists of tables and templates only feed that printout: they are
 * not read from the database, so they must be changed by hand along with the schemas.
 */
const added = ['reports', 'consolidation', 'practice'];
const tables = {
  consolidation_groups: 'Consolidated Reporting',
  consolidation_eliminations: 'Consolidated Reporting',
  memorized_reports: 'Custom Report Builder',
  adjusting_entry_templates: 'Accountant Tools',
  client_notes: 'Accountant Tools',
  client_documents: 'Accountant Tools',
  accountant_tasks: 'Accountant Tools',
};
const templates = [
  'Monthly Depreciation',
  'Prepaid Expense Amortization',
  'Accrued Revenue',
  'Accrued Expenses',
  'Bad Debt Expense',
];

const release = await useServerDatabase();
try {
  console.log('🚀 Initializing Premium Features Database Schema...\n');
  // Keeps the order of areas, not that of the names in added. A name that fits no area is passed
  // over without an error.
  const areasAdded = areas.filter((area) => added.includes(area.name));
  const schema = readFileSync(writeSqlFile('add-premium-features-schema.sql', areasAdded), 'utf8');
  console.log('📝 Executing schema creation script...');
  // Goes without parameters, since PostgreSQL accepts several statements in one request only then.
  await query(schema);
  console.log('\n✅ Premium features schema initialized successfully!\n\n📊 Created tables:');
  for (const [table, purpose] of Object.entries(tables)) console.log(`   - ${table} (${purpose})`);
  console.log('\n✨ System templates installed:');
  for (const template of templates) console.log(`   - ${template}`);
} catch (error) {
  console.error('❌ Error initializing premium features:', error);
  process.exitCode = 1;
}
await closeDatabase();
await release();
