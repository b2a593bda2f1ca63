// How fast reports appear in large books when nothing is kept, and how fast when it is.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { fillReportBooks } from './report-books.ts';

/**
 * Times the report API over HTTP, against a server in a process of its own and a company with
 * large books. Most reports are read after a change of the data version, so that they are computed
 * anew; the last one is read again and again without it. The period is the last full calendar
 * year, which the books cover entirely.
 */
const year = new Date().getFullYear() - 1;
const period = `dateFrom=${year}-01-01&dateTo=${year}-12-31`;
const day = `asOfDate=${year}-12-31`;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { company, books } = await filledCompany(await register(addresses.url), fillReportBooks);
  const { dimensionId, valueIds } = books;
  // The filter is JSON, whose quotes and braces have to be encoded to fit into a query string.
  const tagged = encodeURIComponent(JSON.stringify([{ dimension_id: dimensionId, value_id: valueIds[0] }]));
  // Throws on any other status, so that a quick error never counts as a quick report.
  const read = async (path: string) => {
    const { status, body } = await company.get(`/api/reports/${path}`);
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
  };
  // The version goes up before every read, the uncounted first one included. The time therefore
  // contains this small update.
  const measure = async (what: string, path: string, atMost: number) => {
    const timeMs = await medianMs(9, async () => {
      await query('UPDATE companies SET data_version = data_version + 1');
      await read(path);
    });
    report({ what, value: timeMs, unit: 'ms', atMost });
  };
  await measure('Income statement of a year', `income-statement?${period}`, 50);
  await measure('Balance sheet', `balance-sheet?${day}`, 250);
  await measure('Trial balance', `trial-balance?${day}`, 250);
  await measure('General ledger of a year, all accounts', `general-ledger?${period}`, 250);
  // As the page asks for it.
  await measure('Receivables aging', `ar-aging?${day}&packed=true`, 100);
  await measure('Income statement on the cash basis', `income-statement?${period}&accountingMethod=cash`, 500);
  await measure('Balance sheet on the cash basis', `balance-sheet?${day}&accountingMethod=cash`, 500);
  await measure(
    'Income statement of one dimension value',
    `income-statement?${period}&tracking_filters=${tagged}`,
    500,
  );
  await measure('Balance sheet of one dimension value', `balance-sheet?${day}&tracking_filters=${tagged}`, 500);
  // The uncounted first read of medianMs puts the report into the cache, and the 15 that count
  // find it there.
  const kept = await medianMs(15, () => read(`balance-sheet?${day}`));
  report({ what: 'Balance sheet from the cache', value: kept, unit: 'ms', atMost: 10 });
  await closeDatabase();
  await stop();
}
