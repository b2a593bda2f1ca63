// How large a company's books are and how long users wait for them. What is timed is what they open most, by the functions
// that answer them; nothing is written.
import { performance } from 'node:perf_hooks';
import { database, query } from '../../../frame/server/database.ts';
import { readChart } from '../../../ledger/server/accounts/chart.ts';
import { wholeJournal } from '../../../ledger/server/journal/journal-view.ts';
import { findEntries } from '../../../ledger/server/transactions/journal-search.ts';
import { readRegister } from '../../../ledger/server/transactions/register.ts';
import type { FileHealth, HealthLevel, HealthProbe, LightHealth } from '../../common/health.ts';

/** What lists show at once. */
const page = 100;
/**
 * Both limits are inclusive: 499 ms is green, 500 and 1,999 ms are yellow, 2,000 ms is red.
 */
const slowMs = 500;
const verySlowMs = 2_000;

export async function readCounts(companyId: number, companyIds: readonly number[]): Promise<LightHealth> {
  // Each subselect yields one value, so the statement returns exactly one row even for a company
  // without any data, with zeros in it. That is why the first row can be read below without a
  // check.
  const { rows } = await query<LightHealth['counts'] & { all_transactions: number }>(
    `SELECT (SELECT count(*)::integer FROM transactions WHERE company_id = $1) AS transactions,
       (SELECT count(*)::integer FROM transaction_entries WHERE company_id = $1) AS lines,
       (SELECT count(*)::integer FROM accounts WHERE company_id = $1) AS accounts,
       (SELECT count(*)::integer FROM invoices WHERE company_id = $1) AS invoices,
       (SELECT count(*)::integer FROM bills WHERE company_id = $1) AS bills,
       (SELECT count(*)::integer FROM transactions WHERE company_id = ANY($2)) AS all_transactions`,
    [companyId, companyIds],
  );
  // The total over all given companies is split off, so that the counts hold only what belongs to
  // the one company.
  const { all_transactions: transactions, ...counts } = rows[0]!;
  return { counts, totals: { transactions, companies: companyIds.length } };
}

export async function checkFileHealth(companyId: number, companyIds: readonly number[]): Promise<FileHealth> {
  const sizes = await readCounts(companyId, companyIds);
  const { rows } = await query<{ account_id: number }>(
    `SELECT account_id FROM transaction_entries WHERE company_id = $1
     GROUP BY account_id ORDER BY count(*) DESC, account_id LIMIT 1`,
    [companyId],
  );
  // Stays undefined while the company has no transaction lines; then the two register probes are
  // left out.
  const largest = rows[0]?.account_id;
  // Each await ends before the next probe starts, so the measured times don't overlap and slow
  // each other down.
  const probes = [
    await time('Chart of accounts with balances', () => readChart(database, companyId, false)),
    await time('List of transactions', () => findEntries(companyId, wholeJournal, {}, page, 0)),
  ];
  if (largest !== undefined)
    probes.push(
      await time('Largest register', () => readRegister(companyId, wholeJournal, largest, {}, page, 0)),
      await time('Search in the largest register', () =>
        readRegister(companyId, wholeJournal, largest, { search: 'payment' }, page, 0),
      ),
    );
  // There are at least two probes, so the maximum is always a real time.
  const slowest = Math.max(...probes.map((probe) => probe.ms));
  return { ...sizes, overall: levelOf(slowest), probes: probes.sort((a, b) => b.ms - a.ms) };
}

/**
 * If the work fails, the error passes through and no probe is made, so a failed read ends the
 * whole health check.
 */
async function time(name: string, work: () => Promise<unknown>): Promise<HealthProbe> {
  const start = performance.now();
  await work();
  // Rounding comes before the grading, so 499.6 ms counts as 500 and is yellow, in line with the
  // number shown.
  const ms = Math.round(performance.now() - start);
  return { name, ms, level: levelOf(ms) };
}

function levelOf(ms: number): HealthLevel {
  if (ms >= verySlowMs) return 'red';
  return ms >= slowMs ? 'yellow' : 'green';
}
