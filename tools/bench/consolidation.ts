// How fast twenty companies with 1,000,000 journal lines between them are read as one.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

/**
 * Creates twenty companies under one owner, fills each with 25,000 entries of two lines and times
 * three reports that combine them. Creation comes first because the filling relies on a bank
 * account that a new company already has. The books are settled once, after the last company is
 * filled, and only then does the measuring begin. Each report goes out as a POST with the ids of
 * all companies.
 */
const companyCount = 20;
const entriesOfEach = 25_000;
const accountsOfEach = 100;
/**
 * Entries reach back 1,825 days, so the last full year holds about a fifth of them, some 5,000 in
 * each company.
 */
const year = new Date().getFullYear() - 1;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  const companyIds: number[] = [];
  for (let made = 0; made < companyCount; made += 1) companyIds.push((await owner.createCompany()).companyId);
  // One company at a time, each with its own two statements.
  for (const companyId of companyIds) await fillCompany(companyId);
  await settleBooks();
  const measure = async (what: string, path: string, body: object, atMost: number) => {
    const value = await medianMs(9, async () => {
      const { status, body: answer } = await owner.post(`/api/reports/consolidated/${path}`, { companyIds, ...body });
      // The status is checked within the timed run, so a failed report stops everything and leaves
      // no figure.
      if (status !== 200) throw new Error(`${status}: ${JSON.stringify(answer)}`);
    });
    report({ what: `${what} of ${companyCount} companies`, value, unit: 'ms', atMost });
  };
  const period = { startDate: `${year}-01-01`, endDate: `${year}-12-31` };
  await measure('Consolidated income statement', 'income-statement', period, 600);
  await measure('Consolidated balance sheet', 'balance-sheet', { asOfDate: period.endDate }, 1000);
  await measure('Combined trial balance', 'trial-balance', {}, 200);
  await closeDatabase();
  await stop();
}

/** Past the posting core. The companies have the same accounts, as those of one owner mostly do. */
export async function fillCompany(companyId: number): Promise<void> {
  // Every fourth account is income, which makes 25 of them beside 75 expenses.
  await query(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type)
     SELECT $1, 10000 + number, 'Account ' || number, CASE WHEN number % 4 = 0 THEN 'Income' ELSE 'Expense' END
     FROM generate_series(1, $2::integer) number`,
    [companyId, accountsOfEach],
  );
  // Each entry debits one of the new accounts and credits the company's first bank account with
  // the same amount, so the books balance. The entry's id picks the account: with 100 accounts,
  // entry 1234 takes place 35 (1 + 1234 % 100). Without a bank account the credit lines would have
  // no account at all.
  await query(
    `WITH account AS (
       SELECT array_agg(id) FILTER (WHERE account_name LIKE 'Account %') AS ids, min(id) FILTER (WHERE account_type = 'Bank') AS bank
       FROM accounts WHERE company_id = $1
     ), entry AS (
       INSERT INTO transactions (company_id, transaction_date, total_amount)
       SELECT $1, current_date - (number % 1825)::integer, 10 + number % 90 FROM generate_series(1, $2::integer) number
       RETURNING id, transaction_date, total_amount
     )
     INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
     SELECT $1, entry.id, transaction_date, line.account_id, line.debit, line.credit
     FROM entry, account, LATERAL (VALUES
       (ids[1 + entry.id % cardinality(ids)], total_amount, 0), (bank, 0, total_amount)
     ) line (account_id, debit, credit)`,
    [companyId, entriesOfEach],
  );
}
