// How fast the statements of a government with twenty funds are, which hold 1,000,000 journal lines between them.
import { closeDatabase } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { openTown } from '../testing/town.ts';
import { fillCompany } from './consolidation.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

const fundCount = 20;
/**
 * The types are given out in turn by the number of funds so far. The first added fund finds one
 * there and is an enterprise; the fourth finds four and is the first of special revenue.
 */
const types = ['special_revenue', 'enterprise', 'capital_projects', 'internal_service'];
const year = new Date().getFullYear() - 1;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { general, add } = await openTown(await register(addresses.url));
  const funds = [general];
  // The funds are added one after another, as the name and type of each depend on how many there
  // are already.
  while (funds.length < fundCount) funds.push(await add(`Fund ${funds.length}`, types[funds.length % types.length]!));
  // Each fund keeps its books as a company of its own, so each is filled separately before all are
  // settled together.
  for (const { books } of funds) await fillCompany(books.companyId);
  await settleBooks();
  const measure = async (what: string, path: string, atMost: number) => {
    // All the statements are asked for in the general fund's books, although they cover all the
    // funds. Any status but 200 throws, so that no error is timed as a statement.
    const value = await medianMs(9, async () => {
      const { status, body } = await general.books.get(`/api/reports/${path}`);
      if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    });
    report({ what: `${what} of ${fundCount} funds`, value, unit: 'ms', atMost });
  };
  // Statements of a position need one day, those of activities a period. Both end on the last day
  // of the past year.
  const [day, period] = [`as_of=${year}-12-31`, `date_from=${year}-01-01&date_to=${year}-12-31`];
  await measure('Balance sheet by fund', `balance-sheet-by-fund?${day}`, 350);
  await measure('Combined statement', `combined-statement-all-funds?${period}`, 200);
  await measure('Statement of net position', `statement-of-net-position?${day}`, 350);
  await measure('Statement of activities', `government-wide-activities?${period}`, 350);
  await measure('Reconciliation', `fund-balance-net-position-reconciliation?${day}`, 350);
  // The statements have been measured by now, so the orders made here cannot change what they had
  // to read.
  await measureEncumbering(general.books);
  await closeDatabase();
  await stop();
}

const lineCount = 50;

async function measureEncumbering(books: Awaited<ReturnType<typeof openTown>>['general']['books']): Promise<void> {
  const { body: vendor } = await books.post('/api/vendors', { vendor_name: 'Pumps Inc.' });
  // Each line comes to 3 × 7.50 = 22.50, and the 50 lines to 1,125 before tax.
  const items = Array.from({ length: lineCount }, (_, line) => ({
    description: `Part ${line}`,
    quantity: 3,
    unit_price: 7.5,
  }));
  // The id is taken from the answer itself or, where it has none, from a vendor within it.
  const order = { vendor_id: vendor.id ?? vendor.vendor.id, po_date: `${year}-12-01`, tax_rate: 7.25, items };
  const ids: number[] = [];
  // The orders are made beforehand, outside the measured time. Each run needs a fresh one, since
  // encumbering changes the order.
  for (let made = 0; made < 10; made += 1) ids.push((await books.post('/api/purchase-orders', order)).body.id);
  // The number of runs is worked out before the first order is taken from the list: 10 orders give
  // 9 runs, one fewer than there are orders.
  const value = await medianMs(ids.length - 1, async () => {
    const { status, body } = await books.post(`/api/purchase-orders/${ids.pop()}/encumber`, {});
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
  });
  report({ what: `Encumbering an order of ${lineCount} lines`, value, unit: 'ms', atMost: 60 });
}
