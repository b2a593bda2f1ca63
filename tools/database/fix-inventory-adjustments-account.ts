// `npm run fix-inventory-adjustments-account`: while this account counted as income, goods that were received without a
// vendor left the balance sheet out of balance.
import { closeDatabase, query, type Transaction } from '../../app/frame/server/database.ts';
import { invalidateReportCache, journalTransaction } from '../../app/ledger/server/journal/balances.ts';
import { readIncome, reopenYears } from '../../app/ledger/server/year-end/closings.ts';
import { loadOperatorSettings } from './operator-connection.ts';
import { useServerDatabase } from './server-database.ts';

/**
 * Turns accounts named Inventory Adjustments of the type Other Income into equity accounts
 * numbered 3200. The main part looks for them in all companies and passes them one by one to
 * repair, each in a journalTransaction of its own. There the years that their entries touch are
 * reopened, the account is changed and its balance summed up anew, and the company's cached
 * reports are invalidated. An error stops the loop and sets exit code 1.
 */
interface Account {
  id: number;
  company_id: number;
  account_number: string | null;
  account_name: string;
  account_type: string;
}

const describe = ({ company_id, account_number, account_name }: Account) =>
  `   - Company ${company_id}: ${account_number} ${account_name}`;

/** Each company's books are repaired whole or stay as they are. */
async function repair(client: Transaction, account: Account): Promise<Account & { balance: string }> {
  // An entry may have several lines on this account, but its id is needed only once.
  const { rows: entries } = await client.query<{ transaction_id: number }>(
    'SELECT DISTINCT transaction_id FROM transaction_entries WHERE account_id = $1',
    [account.id],
  );
  const entryIds = entries.map((entry) => entry.transaction_id);
  // Their closings have carried the account as income, and can be made again.
  const years = await reopenYears(client, account.company_id, await readIncome(client, entryIds), entryIds);
  for (const { year } of years) console.log(`   ⚠ Company ${account.company_id}: close the year ${year} again`);
  // Equity grows on the credit side, hence credit minus debit: one credit of 120.50 gives 120.50.
  // An account without lines has a null sum, which COALESCE turns into 0.
  const { rows } = await client.query<Account & { balance: string }>(
    `UPDATE accounts SET account_type = 'Equity', account_number = '3200', balance = (
       SELECT COALESCE(sum(credit - debit), 0) FROM transaction_entries WHERE account_id = accounts.id
     ) WHERE id = $1 RETURNING *`,
    [account.id],
  );
  await invalidateReportCache(account.company_id, client);
  return rows[0]!;
}

let release: (() => Promise<void>) | undefined;
try {
  // Has to precede useServerDatabase, which goes by the DB_* variables when it chooses between a
  // named database and one that it starts.
  loadOperatorSettings();
  release = await useServerDatabase();
  console.log('🔄 Checking for Inventory Adjustments account...');
  // A repaired account is of the type Equity and no longer found, so the tool can be called again.
  const { rows: accounts } = await query<Account>(
    `SELECT * FROM accounts WHERE account_name = 'Inventory Adjustments' AND account_type = 'Other Income' ORDER BY id`,
  );
  if (accounts.length === 0)
    console.log('✅ No Inventory Adjustments accounts need fixing (or they are already Equity type)');
  else {
    console.log(`📝 Found ${accounts.length} account(s) to fix:`);
    for (const account of accounts) console.log(`${describe(account)} (${account.account_type})`);
    const repaired: (Account & { balance: string })[] = [];
    for (const account of accounts) repaired.push(await journalTransaction((client) => repair(client, account)));
    console.log('✅ Updated account(s):');
    for (const account of repaired) console.log(`${describe(account)} → ${account.account_type}`);
    console.log('🔄 Recalculating account balances...');
    // The driver answers decimals as text; the conversion is only for printing.
    for (const { account_number, balance } of repaired)
      console.log(`   ✅ Account ${account_number}: Balance = $${Number(balance).toFixed(2)}`);
    console.log('✅ Migration completed successfully!');
    console.log('\n✅ All done! Please refresh your Balance Sheet to see the corrected balances.');
  }
} catch (error) {
  console.error('❌ Error during migration:', (error as Error).message);
  console.error('\n❌ Migration failed:', error);
  process.exitCode = 1;
}
// Connections go first, because release stops a server that it started only when nobody uses it
// any more.
await closeDatabase();
await release?.();
