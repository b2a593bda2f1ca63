// How fast invoices are written and found in a company that has 200,000 of them.
import { closeDatabase } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { fillSales } from './sales-books.ts';

/**
 * The server runs in a process of its own, so the work of timing and filling isn't done in the
 * process that answers. The reads come before the batch, which adds 1,000 invoices to the books
 * they measure.
 */
export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { company, books } = await filledCompany(await register(addresses.url), fillSales);
  const { customerIds, largeCustomerId } = books;
  // Any status but 200 ends the run, so a quick refusal can't pass for a quick answer.
  const read = async (path: string) => {
    const { status, body } = await company.get(path);
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
  };
  const page = 'First page of 200,000 invoices with its summary';
  report({
    what: page,
    value: await medianMs(15, () => read('/api/invoices?page=1&limit=100')),
    unit: 'ms',
    atMost: 100,
  });
  const ofCustomer = `/api/invoices?page=1&limit=100&customer_id=${largeCustomerId}`;
  report({
    what: 'The same for one customer',
    value: await medianMs(15, () => read(ofCustomer)),
    unit: 'ms',
    atMost: 100,
  });
  // This one has no limit: its time is reported, not judged.
  const search = '/api/invoices?page=1&limit=100&search=INV-19999';
  report({ what: 'The same for a search', value: await medianMs(15, () => read(search)), unit: 'ms' });

  // The slice must yield 1,000 customers, one invoice for each, or the count checked below can't
  // be met.
  const batch = {
    customer_ids: customerIds.slice(0, 1000),
    invoice_date: new Date().toISOString().slice(0, 10),
    items: [{ description: 'Membership', unit_price: 25 }],
  };
  const startedAt = performance.now();
  const { body } = await company.post('/api/invoices/batch', batch);
  // The answer may describe many invoices, so the message keeps its first 500 characters.
  if (body.created?.length !== 1000) throw new Error(JSON.stringify(body).slice(0, 500));
  // Timed once, in seconds: 4,200 ms are reported as 4.2.
  report({ what: 'A batch of 1,000 invoices', value: (performance.now() - startedAt) / 1000, unit: 's', atMost: 10 });
  await closeDatabase();
  await stop();
}
