// How long years of a busy company's history take on their way in and out again, and how others fare meanwhile.

import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { AutoMapper } from '../../app/imports/common/auto-mapping.ts';
import { journalExport, type OtherEntry } from '../testing/other-product.ts';
import { register } from '../testing/session.ts';
import { timesWhile } from './load.ts';
import { startProcess } from './processes.ts';
import { median, medianMs, report } from './report.ts';

/**
 * Another number of entries can be set for a run. The limits in seconds stay as they are, so they
 * fit only the usual number.
 */
const entryCount = Number(process.env.BENCH_ENTRIES ?? 50_000);

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const session = await register(addresses.url);
  const books = await session.createCompany();
  // The neighbour is another company on the same server. Its requests show what others notice
  // while the import is at work.
  const neighbour = await session.createCompany();
  const ask = () => neighbour.get('/api/accounts');
  // This is taken while nothing else runs, and has to be, because all later times of the neighbour
  // are divided by it.
  const usual = await medianMs(20, ask);
  const timed = async (what: string, seconds: number, work: () => Promise<{ status: number; body: any }>) => {
    const startedAt = performance.now();
    // The work is started but not awaited, so that the neighbour can ask during it. Its time is
    // taken the moment it ends, so a question still under way then does not lengthen it.
    const running = work().then((answer) => ({ answer, took: performance.now() - startedAt }));
    const others = await timesWhile(ask, running);
    const { answer, took } = await running;
    if (answer.status !== 200) throw new Error(`${what}: ${JSON.stringify(answer.body).slice(0, 500)}`);
    report({ what, value: took / 1000, unit: 's', atMost: seconds });
    // Short work leaves room for few questions, and a median of five or fewer would say little, so
    // nothing is reported then.
    if (others.length > 5)
      report({
        what: `  other requests meanwhile`,
        value: median(others) / usual,
        unit: 'times their usual time',
        atMost: 2,
      });
    // The body goes back to the caller, because later steps need the fileId or batchId in it.
    return answer.body;
  };

  const lists = makeLists();
  // The accounts and names go in first, since the transactions refer to them by name.
  await timed('1,300 names of customers and vendors', 2, () => books.post('/api/qb-import/execute-phase1', lists));
  const form = new FormData();
  form.set('file', new Blob([journalExport(makeHistory())]), 'history.csv');
  const what = `${entryCount.toLocaleString('en')} transactions`;
  // The preview takes the file and returns its fileId. The posting sends only that id, so it
  // cannot come first.
  const { fileId } = await timed(`Preview of ${what}`, 3, () => books.post('/api/qb-import/parse-transactions', form));
  const { batchId } = await timed(`Posting them`, 15, () => books.post('/api/qb-import/execute-phase3', { fileId }));
  // The posting has just added very many rows. Fresh statistics let the database plan the next
  // steps for the tables as they now are, and collecting them is not part of any measured time.
  await query('ANALYZE');
  await timed('Building their documents', 10, () => books.post('/api/qb-import/synthesize-bills-invoices', {}));
  // This has to be the last step on these books, because it removes what the others have built.
  await timed('Taking all of it back', 30, () => books.delete(`/api/qb-import-batches/${batchId}`));
  matchNames();
  await closeDatabase();
  await stop();
}

/**
 * This runs in the process of the benchmark itself, with neither server nor database, so it
 * measures the comparison alone.
 */
function matchNames(): void {
  // Both lists hold the same names but for their ending. Index 27 gives "BBB Trading 213813
  // Company" in one and "BBB Trading 213813 Co" in the other, so no pair is equal letter for
  // letter.
  const names = (suffix: string) =>
    Array.from({ length: 2000 }, (_, index) => ({
      id: index,
      customer_name: `${String.fromCharCode(65 + (index % 26)).repeat(3)} Trading ${index * 7919} ${suffix}`,
    }));
  const startedAt = performance.now();
  new AutoMapper().autoMap({ customers: names('Company') }, { customers: names('Co') });
  const value = (performance.now() - startedAt) / 1000;
  report({ what: '2,000 names compared with 2,000', value, unit: 's', atMost: 1 });
}

/**
 * The lines in makeHistory use these names as keys, so a name has to be changed in both places.
 */
const accounts = {
  Checking: 'Bank',
  'Accounts Receivable': 'Accounts Receivable',
  'Accounts Payable': 'Accounts Payable',
  'Sales Tax Payable': 'Other Current Liability',
  Sales: 'Income',
  'Discounts Given': 'Expense',
  'Discounts Taken': 'Other Income',
  Supplies: 'Expense',
  Freight: 'Expense',
};

/**
 * The numbers begin at 0, as they do in makeHistory: customers 0 to 999 and vendors 0 to 299. Each
 * name in the history is thus on these lists.
 */
function makeLists() {
  const names = (word: string, length: number) => Array.from({ length }, (_, index) => `${word} ${index}`);
  return {
    accounts: Object.entries(accounts).map(([account_name, account_type]) => ({ account_name, account_type })),
    customers: names('Customer', 1000).map((customer_name) => ({ customer_name })),
    vendors: names('Vendor', 300).map((vendor_name) => ({ vendor_name })),
  };
}

function makeHistory(): OtherEntry[] {
  // Eight entries in a row form a group with the same customer and vendor: three invoices, two
  // payments, a bill, its payment and a check.
  const kinds = ['Invoice', 'Payment', 'Invoice', 'Bill', 'Payment', 'Invoice', 'Bill Pmt -Check', 'Check'];
  return Array.from({ length: entryCount }, (_, index) => {
    const type = kinds[index % kinds.length]!;
    // The entries are spread evenly over 1,095 days from the start of 2022. Of 50,000, index
    // 25,000 is 547 days later, on 2023-07-02; Date.UTC carries the surplus days into later
    // months. Working in UTC keeps the time zone from moving a date.
    const date = new Date(Date.UTC(2022, 0, 1 + Math.floor((index * 1095) / entryCount))).toISOString().slice(0, 10);
    // The customer changes every eight entries and starts again after 1,000 groups: index 8,000
    // belongs to customer 0 once more, but to vendor 100.
    const customer = `Customer ${Math.floor(index / 8) % 1000}`;
    const vendor = `Vendor ${Math.floor(index / 8) % 300}`;
    // Debits are positive and credits negative, and the amounts of each kind add up to zero, as in
    // 108.25 - 100 - 8.25. New amounts have to keep to that, or the entries would not balance.
    const lines: Record<string, [string, Record<string, number>]> = {
      Invoice: [customer, { 'Accounts Receivable': 108.25, Sales: -100, 'Sales Tax Payable': -8.25 }],
      Payment: [customer, { Checking: 150, 'Accounts Receivable': -151, 'Discounts Given': 1 }],
      Bill: [vendor, { 'Accounts Payable': -80, Supplies: 50, Freight: 30 }],
      'Bill Pmt -Check': [vendor, { 'Accounts Payable': 70, Checking: -69, 'Discounts Taken': -1 }],
      Check: ['', { Checking: -30, Supplies: 20, Freight: 10 }],
    };
    const [name, amounts] = lines[type]!;
    return { type, date, num: String(10_000 + index), name, lines: amounts };
  });
}
