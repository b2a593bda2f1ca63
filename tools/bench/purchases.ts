// How fast bills are found and paid in a company that has 200,000 of them.
import { closeDatabase } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { fillPurchases } from './purchase-books.ts';
import { medianMs, report } from './report.ts';

/**
 * Fills the database directly from this process, while the requests go to a server in another one;
 * that is why both a connection and a process are closed at the end. All reading is measured
 * before the payment, which changes the bills that the reading is about.
 */
export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const company = await (await register(addresses.url)).createCompany();
  const { largeVendorId, bankId } = await fillPurchases(company.companyId);
  // Throws on any status but 200, so a failed request can't enter a median.
  const read = async (path: string) => {
    const { status, body } = await company.get(path);
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    return body;
  };
  // A call without atMost reports its figure without a limit.
  const measure = async (what: string, path: string, atMost?: number) =>
    report({ what, value: await medianMs(15, () => read(path)), unit: 'ms', ...(atMost && { atMost }) });

  await measure('First page of 200,000 bills with its summary', '/api/bills?page=1&limit=100', 100);
  await measure('The same for one vendor', `/api/bills?page=1&limit=100&vendor_id=${largeVendorId}`, 100);
  await measure('The same for unpaid ones', '/api/bills?page=1&limit=100&status=unpaid', 100);
  // Eleven of the filled numbers begin with this text: V-19999 itself and V-199990 to V-199999.
  await measure('The same for a search', '/api/bills?page=1&limit=100&search=V-19999');
  await measure('The number that the next bill gets', '/api/bills/next-number');
  await measure('5,000 vendors with their balances', '/api/vendors', 200);
  await measure('A page of vendors with their balances', '/api/vendors?page=1&pageSize=100', 200);
  await measure('Unapplied payments of a vendor with 10,000 bills', `/api/vendors/${largeVendorId}/unapplied-payments`);
  await measure('That vendor: what is owed and due', `/api/vendors/${largeVendorId}/balance`, 200);
  await measure('The first page of what has changed it', `/api/vendors/${largeVendorId}/history`, 200);
  const openBills = `/api/bills?status=open&vendor_id=${largeVendorId}`;
  await measure('Open bills of that vendor, for the payment form', openBills, 100);

  // Read once more outside the timing, to build the payment from it. The filled open bills have
  // nothing paid on them, so each total is also the amount still due.
  const bills = await read(openBills);
  const payment = {
    vendor_id: largeVendorId,
    payment_date: new Date().toISOString().slice(0, 10),
    payment_account_id: bankId,
    allocations: bills.map((bill: any) => ({ bill_id: bill.id, amount: bill.total_amount })),
  };
  // Timed once and not as a median: the save pays these bills, so a second one would no longer
  // find them open.
  const startedAt = performance.now();
  const { body } = await company.post('/api/bill-payments/batch', payment);
  // Success is judged by the entry's id in the answer; the message is cut to 500 characters
  // because the answer may be long.
  if (!body.transaction_id) throw new Error(JSON.stringify(body).slice(0, 500));
  const what = `${bills.length} bills paid in one save`;
  report({ what, value: performance.now() - startedAt, unit: 'ms', atMost: 500 });
  await closeDatabase();
  await stop();
}
