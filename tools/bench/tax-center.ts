// How fast the tax center answers in large books, and how long a package with a long ledger takes.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { packageReports } from '../../app/tax-center/common/package/package-reports.ts';
import { register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { fillReportBooks } from './report-books.ts';

/**
 * Last year, so that the whole tax year lies in the past.
 */
const year = new Date().getFullYear() - 1;
const packageLines = 50_000;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  const { company } = await filledCompany(owner, fillReportBooks);
  // The year is appended as it stands, so each path must end where a parameter may follow:
  // "return-worksheet?" becomes "/api/tax/return-worksheet?taxYear=" and the year.
  const read = async (path: string) => {
    const { status, body } = await company.get(`/api/tax/${path}taxYear=${year}`);
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
  };
  // Asks for all the paths at once, so with several of them the slowest decides. The update of the
  // version runs within the timed work and before the requests; without it, later rounds could be
  // answered from figures of the first.
  const measure = async (what: string, atMost: number, ...paths: string[]) => {
    const value = await medianMs(9, async () => {
      // Kept figures hold for one state of the books.
      await query('UPDATE companies SET data_version = data_version + 1');
      await Promise.all(paths.map(read));
    });
    report({ what, value, unit: 'ms', atMost });
  };
  await measure(
    'Tax categories, all three lists',
    400,
    'income-categories?',
    'expense-categories?',
    'balance-sheet-categories?',
  );
  await measure('Return worksheet', 400, 'return-worksheet?');
  await measure('Tax trial balance', 400, 'trial-balance-export?');
  // This stays switched for the rest of the run, so whatever is to be measured on the accrual
  // basis has to come before it.
  await query("UPDATE companies SET accounting_method = 'cash' WHERE id = $1", [company.companyId]);
  // What is unpaid takes as long as in the income statement.
  await measure('Return worksheet on the cash basis', 600, 'return-worksheet?');
  // A new company, so that the package isn't made longer by the books filled above.
  await measurePackage(await owner.createCompany());
  await closeDatabase();
  await stop();
}

/**
 * Writes 25,000 entries of two lines, 50,000 in all: 12.50 debited to Rent and 12.50 credited to
 * Business Checking, so each entry balances. Both accounts must exist in the new company, as the
 * join leaves out the line of a missing one. Adding number % 365 days to January 1 keeps every
 * date within the tax year.
 */
async function measurePackage(company: Awaited<ReturnType<Awaited<ReturnType<typeof register>>['createCompany']>>) {
  // Each entry has a line of the bank and one of an expense.
  await query(
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date, transaction_type, description)
       SELECT $1, make_date($2, 1, 1) + number % 365, 'Expense', 'Delivery ' || number || ' of flour and butter'
       FROM generate_series(1, $3 / 2) number
       RETURNING id, transaction_date
     )
     INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit, memo)
     SELECT $1, entry.id, transaction_date, account.id, CASE WHEN account_name = 'Rent' THEN 12.5 ELSE 0 END,
       CASE WHEN account_name = 'Rent' THEN 0 ELSE 12.5 END, 'Week ' || entry.id % 52
     FROM entry JOIN accounts account ON account.company_id = $1 AND account_name IN ('Rent', 'Business Checking')`,
    [company.companyId, year, packageLines],
  );
  await query('VACUUM ANALYZE transaction_entries');
  const startedAt = performance.now();
  // The longest wait and not the median, because a single long pause of the server would vanish
  // among many quick answers.
  let slowestMs = 0;
  let isDone = false;
  // Starts asking before the package is requested and sends each request when the last is
  // answered.
  const watch = (async () => {
    while (!isDone) {
      const askedAt = performance.now();
      await company.get('/api/tax/form');
      slowestMs = Math.max(slowestMs, performance.now() - askedAt);
    }
  })();
  const body = { taxYear: year, reports: packageReports, packageFormat: 'pdf' };
  const { status, body: answer } = await company.post('/api/tax/package/build', body);
  if (status !== 200) throw new Error(`${status}: ${JSON.stringify(answer)}`);
  // Taken before the loop is awaited, so its last request doesn't count as time of the package.
  const elapsedMs = performance.now() - startedAt;
  isDone = true;
  // The last request may be the slowest, so the maximum is complete only after this.
  await watch;
  report({ what: `Tax package with ${packageLines} ledger lines`, value: elapsedMs, unit: 'ms', atMost: 15_000 });
  report({ what: 'Longest wait of others meanwhile', value: slowestMs, unit: 'ms', atMost: 500 });
}
