// How fast money comes in at a company with 20,000 customers and 200,000 invoices, of which nine in ten are paid.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { fillSales } from './sales-books.ts';

const day = new Date().toISOString().slice(0, 10);

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { company, books } = await filledCompany(await register(addresses.url), fillSales);
  const { largeCustomerId, customerIds } = books;
  // Works on the invoices that `fillSales` made, so it has to follow it.
  await fillPayments(company.companyId, largeCustomerId);
  // Throws on an error status and otherwise gives the body, so the same function serves for
  // measuring and for fetching data used further down.
  const send = async (method: 'get' | 'post', path: string, body?: object) => {
    const answer = method === 'get' ? await company.get(path) : await company.post(path, body ?? {});
    if (answer.status >= 400) throw new Error(`${path}: ${JSON.stringify(answer.body)}`);
    return answer.body;
  };
  const accounts = await send('get', '/api/accounts');
  // Looks the id up by name, as ids differ from company to company. A name that is not there
  // throws here, not later in a payment.
  const account = (name: string) => accounts.find((each: any) => each.account_name === name).id;

  const unpaid = `/api/customers/${largeCustomerId}/unpaid-invoices`;
  report({ what: '2,000 open invoices', value: await medianMs(9, () => send('get', unpaid)), unit: 'ms', atMost: 200 });
  const open: any[] = await send('get', unpaid);
  // Makes sure that the books are as the titles of the report say, before anything is paid.
  if (open.length !== openInvoices) throw new Error(`${open.length} invoices are open`);
  const payMany = () => {
    // `splice` takes the invoices out of the shared list, so no run pays one that an earlier run
    // has paid. Seven runs and a warm-up use 8 × 200 = 1,600 of the 2,000; many more runs would
    // find the list empty.
    const applications = open
      .splice(0, 200)
      .map(({ id, balance_due }) => ({ invoice_id: id, amount_applied: balance_due }));
    // An amount may arrive as text, and without `Number` the sum would join strings: 0 + '100.00'
    // gives '0100.00'.
    const payment_amount = applications.reduce((sum, each) => sum + Number(each.amount_applied), 0);
    const payment = {
      payment_date: day,
      payment_amount,
      deposit_to_account_id: account('Business Checking'),
      applications,
    };
    return send('post', `/api/customers/${largeCustomerId}/payments`, payment);
  };
  report({ what: 'A payment over 200 of them', value: await medianMs(7, payMany), unit: 'ms', atMost: 300 });
  const owing = '/api/customers/summary?page=1&limit=100';
  report({
    what: 'Customers with what they owe',
    value: await medianMs(9, () => send('get', owing)),
    unit: 'ms',
    atMost: 300,
  });
  const statements = '/api/customer-statements/batch';
  report({
    what: 'Everybody who owes',
    value: await medianMs(9, () => send('get', statements)),
    unit: 'ms',
    atMost: 300,
  });
  const statement = `/api/customers/${largeCustomerId}/statement`;
  report({
    what: 'The longest statement',
    value: await medianMs(9, () => send('get', statement)),
    unit: 'ms',
  });

  const drawer = account('Undeposited Funds');
  // Without `applications` the money is assigned to no invoice. It goes to the drawer, where the
  // deposits below find it.
  const receive = (customer: number) =>
    send('post', `/api/customers/${customer}/payments`, {
      payment_date: day,
      payment_amount: 20,
      deposit_to_account_id: drawer,
    });
  // Fifty rounds of fifty customers, each round waiting for the one before: 2,500 payments, from
  // index 1 to 2500. The deposits need 500 for each of three runs and the warm-up, 2,000 together.
  for (let start = 1; start <= 2500; start += 50) await Promise.all(customerIds.slice(start, start + 50).map(receive));
  // Read once after all payments are in; the deposits then share this list.
  const waiting: any[] = await send('get', '/api/payments/undeposited');
  const deposit = () => {
    // Taken out of the list, so that each payment goes into one deposit only.
    const payment_ids = waiting.splice(0, 500).map((payment) => payment.id);
    return send('post', '/api/bank-deposits', {
      deposit_date: day,
      bank_account_id: account('Business Checking'),
      payment_ids,
    });
  };
  report({ what: 'A deposit of 500 payments', value: await medianMs(3, deposit), unit: 'ms', atMost: 500 });
  const search = '/api/transactions?limit=50&search=Customer%201999';
  report({ what: 'Entries of customers by name', value: await medianMs(5, () => send('get', search)), unit: 'ms' });
  await closeDatabase();
  await stop();
}

/**
 * The filling and the check in `run` both use it, so they cannot drift apart. It may stand below
 * `run`, which is called only after the whole module has loaded.
 */
const openInvoices = 2000;

/** Leaves the large customer that many open invoices, and gives every paid one its payment. */
export async function fillPayments(companyId: number, largeCustomerId: number): Promise<void> {
  // Touches the large customer alone: the newest invoices by id stay as they are, the older ones
  // become paid in full. It comes first because the next statement makes payments for whatever has
  // the status 'paid'.
  await query(
    `UPDATE invoices SET amount_paid = total_amount, status = 'paid'
     WHERE customer_id = $1 AND id NOT IN (SELECT id FROM invoices WHERE customer_id = $1 ORDER BY id DESC LIMIT $2)`,
    [largeCustomerId, openInvoices],
  );
  // One statement writes three tables. For a paid invoice 7 over 100 it makes the entry 'PMT-7', a
  // payment of 100 that is fully deposited, and an application of 100 to invoice 7. RETURNING
  // gives back only columns of the inserted rows, so the invoice's id travels in `owner_id` and
  // comes out as `invoice_id`. The payment finds its entry again by `transaction_id`.
  await query(
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount, entity_type, entity_id, owner_type, owner_id)
       SELECT company_id, due_date, 'PMT-' || id, 'Customer Payment', total_amount, 'customer', customer_id, 'payment', id
       FROM invoices WHERE company_id = $1 AND status = 'paid'
       RETURNING id, transaction_date, reference_number, total_amount, entity_id, owner_id AS invoice_id
     ), payment AS (
       INSERT INTO customer_payments (
         company_id, customer_id, payment_number, payment_date, payment_amount, base_currency_amount, deposited_amount, status, transaction_id
       )
       SELECT $1, entity_id, reference_number, transaction_date, total_amount, total_amount, total_amount, 'applied', id FROM entry
       RETURNING id, transaction_id
     )
     INSERT INTO customer_payment_applications (company_id, payment_id, invoice_id, amount_applied, base_currency_amount)
     SELECT $1, payment.id, invoice_id, total_amount, total_amount
     FROM payment JOIN entry ON entry.id = payment.transaction_id`,
    [companyId],
  );
  // After so many new and changed rows, the planner needs fresh statistics, or the measurements
  // would show plans for other books.
  await query('VACUUM ANALYZE');
}
