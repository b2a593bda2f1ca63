/*
 * Drives the repair and diagnostic routes over HTTP against one test server, with a new company
 * for each test. A test builds documents through the ordinary routes, changes their rows by direct
 * SQL, and then checks what a GET reports, what the POST answers and, for the repairs, what a
 * further call still finds. Where a repair should restore the books, the balances are read before
 * the damage and must come out equal at the end. The damage counter is shared by the whole run, so
 * the order of the tests decides which damage is followed by a recalculation.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { recalculateAllAccountBalances } from '../../../ledger/server/journal/balances.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * Gives a test its own company under the shared owner, so that invoice numbers start again at
 * INV-0001. The helpers close over that company's session and its one customer.
 */
async function openShop() {
  const books = await owner.createCompany();
  const save = async (path: string, body: object) => {
    const answer = await books.post(path, body);
    // A refused document fails the test here, with the server's answer as the message, instead of
    // turning up later as an undefined id.
    assert.ok(answer.status < 300, JSON.stringify(answer.body));
    return answer.body;
  };
  const customer_id = (await save('/api/customers', { customer_name: 'Harbour Hotel' })).id as number;
  const account = async (accountName: string, accountType: string) =>
    (await save('/api/accounts', { accountName, accountType })).id as number;
  // The extra fields are spread last and so win over the defaults: this is how a test gets an
  // invoice of another date or a draft.
  const invoice = async (items: object[], fields: object = {}): Promise<number> =>
    (await save('/api/invoices', { customer_id, invoice_date: '2026-03-05', items, ...fields })).id;
  const buyPaper = async (): Promise<number> => {
    const vendor_id = (await save('/api/vendors', { vendor_name: 'Northern Paper' })).id;
    const items = [{ unit_price: 40, account_id: await account('Supplies', 'Expense') }];
    return (await save('/api/bills', { vendor_id, bill_date: '2026-03-05', status: 'unpaid', items })).id;
  };
  return { books, save, account, invoice, buyPaper };
}

/** Does to the books what an import has done to them. Every other one has thought of the balances. */
async function damage(books: CompanySession, statement: string, ...values: unknown[]): Promise<void> {
  // A statement that matches no row would leave the books sound, and the test could pass without
  // having tried a repair.
  const { rowCount } = await query(statement, values);
  assert.ok(rowCount > 0, 'Nothing was damaged');
  damages += 1;
  // After an even count the account balances are recalculated on top of the damage; after an odd
  // one they stay as they were. The first test does six damages, so its last is followed by a
  // recalculation, while the seventh, in the second test, is not. A repair has to reach the right
  // balances from either state.
  if (damages % 2 === 0) await transaction((client) => recalculateAllAccountBalances(client, books.companyId));
}
/**
 * Lives at module level so that the alternation runs on from test to test. It may stand below the
 * function because damage is first called inside a test, when this line has already run.
 */
let damages = 0;

/**
 * Goes in brackets into larger statements, whose first parameter must therefore be the invoice id.
 */
const entryOf = 'SELECT transaction_id FROM invoices WHERE id = $1';

test('entries of invoices that an import left out of balance are mended, except where the lock date covers them', async () => {
  const { books, account, invoice } = await openShop();
  const deposits = await account('Customer Deposits', 'Other Current Liability');
  // The line of -30 on the liability account is booked as a debit of 30. Swapping the sides makes
  // it a credit of 30.00, which is the figure the report shows below.
  const used = [{ unit_price: 100 }, { unit_price: -30, account_id: deposits }];
  const [first, second] = [await invoice(used), await invoice(used)];
  // Dated on the lock date itself, which counts as covered.
  const locked = await invoice(used, { invoice_date: '2025-12-31' });
  // Two equal lines on one account, of which a single one gets turned. The repair has to pick that
  // one and leave its twin.
  const twice = await invoice([...used, { unit_price: -30, account_id: deposits }]);
  const discounted = await invoice([{ unit_price: 80 }], { discount_amount: 10, tax_rate: 5 });
  // The discount of 9 EUR at a rate of 0.9 is 9 / 0.9 = 10 in dollars, the amount the report must
  // name.
  const foreign = await invoice([{ unit_price: 90 }], { discount_amount: 9, currency: 'EUR', exchange_rate: 0.9 });
  const sound = await readBalances(books.companyId);

  // Both assignments read the row as it was before the update, so this is a true swap and needs no
  // temporary value.
  const turn = `UPDATE transaction_entries SET debit = credit, credit = debit WHERE transaction_id = (${entryOf}) AND account_id = $2`;
  for (const id of [first, second, locked]) await damage(books, turn, id, deposits);
  // The inner max(id) looks at the account's lines across all invoices. It hits a line of this
  // invoice because no later one uses the deposits account; an invoice added after it with such a
  // line would make the statement match nothing.
  await damage(
    books,
    `${turn} AND id = (SELECT max(id) FROM transaction_entries WHERE account_id = $2)`,
    twice,
    deposits,
  );
  const dropDiscount = `DELETE FROM transaction_entries WHERE transaction_id = (${entryOf}) AND memo = 'Invoice discount'`;
  for (const id of [discounted, foreign]) await damage(books, dropDiscount, id);
  // Set after the invoices exist and without damage(), since it changes no entry and must not
  // shift the count that decides on recalculation.
  await query("UPDATE companies SET lock_date = '2025-12-31' WHERE id = $1", [books.companyId]);

  const credits = '/api/repair/invoice-liability-entries';
  // The report includes the invoice under the lock date; leaving it alone is up to the POST.
  const found = (await books.get(credits)).body;
  assert.match(found.message, /^Found 4 invoice entries /);
  assert.deepEqual(
    found.entries.map((line: any) => [line.invoice_id, line.credit, line.account_name]),
    [first, second, locked, twice].map((id) => [id, '30.00', 'Customer Deposits']),
  );
  // Four lines found less one locked gives three fixed. The key for errors is absent from the
  // answer, not an empty list, when nothing failed.
  const turned = (await books.post(credits)).body;
  assert.deepEqual(
    [turned.message, turned.fixed, turned.locked_skipped, turned.errors],
    [
      'Repaired 3 of 4 invoice liability entries; 1 left alone because they are dated on or before the lock date',
      3,
      ['INV-0003'],
      undefined,
    ],
  );
  const discounts = '/api/repair/invoice-missing-discount-entries';
  const missing = (await books.get(discounts)).body;
  assert.deepEqual(
    missing.invoices.map((each: any) => [each.invoice_id, each.currency, each.missing_debit_usd]),
    [
      [discounted, 'USD', 10],
      [foreign, 'EUR', 10],
    ],
  );
  assert.equal(missing.total_to_repost, 20);
  assert.equal((await books.post(discounts)).body.fixed, 2);
  assert.deepEqual((await books.get(discounts)).body.invoices, []);

  // With the lock lifted the fourth line can be mended too. The call after that finds nothing,
  // which shows that a repaired line isn't turned back, and the balances can now equal those read
  // at the start.
  await query('UPDATE companies SET lock_date = NULL WHERE id = $1', [books.companyId]);
  assert.equal((await books.post(credits)).body.fixed, 1);
  assert.equal((await books.post(credits)).body.message, 'Repaired 0 of 0 invoice liability entries');
  assert.deepEqual(await readBalances(books.companyId), sound);
});

test('a line is left alone when another of its entry could be the wrong one', async () => {
  const { books, account, invoice } = await openShop();
  const deposits = await account('Customer Deposits', 'Other Current Liability');
  // The line of 30 is rightly a credit and the line of -30 rightly a debit. Once 'Used' is turned,
  // both are credits of 30 on the same account and nothing in the entry tells which is wrong, so
  // each is reported as an error and none is changed.
  const id = await invoice([
    { unit_price: 100 },
    { unit_price: 30, account_id: deposits, description: 'New' },
    { unit_price: -30, account_id: deposits, description: 'Used' },
  ]);
  const turn = `UPDATE transaction_entries SET debit = credit, credit = debit WHERE transaction_id = (${entryOf}) AND memo = 'Used'`;
  await damage(books, turn, id);
  const { fixed, errors } = (await books.post('/api/repair/invoice-liability-entries')).body;
  assert.deepEqual([fixed, errors.length, errors[0].invoice_number], [0, 2, 'INV-0001']);
});

test('documents that an import kept out of the books reach them, each once', async () => {
  const { books, invoice, buyPaper } = await openShop();
  const room = [{ unit_price: 100 }];
  // Awaited one after the other, so lost is INV-0001, the number expected in the report below.
  const [lost, renumbered, untied] = [await invoice(room), await invoice(room), await invoice(room)];
  await invoice(room, { status: 'draft' });
  const bill = await buyPaper();
  const sound = await readBalances(books.companyId);

  // Neither of these two invoices lacks an entry: one has a new number, the other lost its link
  // while the entry still names it as owner. Booking them again would count the sale twice, so the
  // report must leave them out, like the draft.
  await query("UPDATE invoices SET invoice_number = 'H-7' WHERE id = $1", [renumbered]);
  await query('UPDATE invoices SET transaction_id = NULL WHERE id = $1', [untied]);
  // A query with parameters takes a single statement, so the link is cleared in a WITH clause and
  // the entry is deleted in the same command. What remains is an invoice with status sent and no
  // entry at all.
  await damage(
    books,
    `WITH invoice AS (UPDATE invoices SET transaction_id = NULL WHERE id = $1 RETURNING id)
     DELETE FROM transactions USING invoice WHERE owner_type = 'invoice' AND owner_id = invoice.id`,
    lost,
  );
  // Here the transaction itself stays and just its lines go, which is why the bill is looked for
  // by an entry count of 0 and not by a missing link.
  await damage(
    books,
    'DELETE FROM transaction_entries WHERE transaction_id = (SELECT transaction_id FROM bills WHERE id = $1)',
    bill,
  );
  const unposted = '/api/repair/unposted-invoices';
  assert.deepEqual((await books.get(unposted)).body.invoices, [
    { invoice_number: 'INV-0001', total_amount: '100.00', status: 'sent' },
  ]);
  assert.equal(
    (await books.post(unposted)).body.message,
    'Booked 1 of 1 previously-unposted invoices to the general ledger',
  );
  const empty = '/api/repair/bills-missing-entries';
  const [listed] = (await books.get(empty)).body.bills;
  assert.deepEqual([listed.bill_id, listed.vendor_name, listed.entry_count], [bill, 'Northern Paper', 0]);
  assert.equal((await books.post(empty)).body.fixed, 1);
  assert.deepEqual([(await books.get(unposted)).body.count, (await books.get(empty)).body.bills], [0, []]);
  assert.deepEqual(await readBalances(books.companyId), sound);
});

test('what a customer has paid ahead lowers open invoices, and only those', async () => {
  const { books, account, invoice } = await openShop();
  const prepaid = await account('Prepaid Rent, Hotel', 'Other Current Liability');
  // The invoice comes to 900 + 2 × 200 = 1300. With the prepaid line turned it is 900 - 400 = 500,
  // a reduction of 800.
  const rent = [{ unit_price: 900 }, { unit_price: 200, quantity: 2, account_id: prepaid }];
  const open = await invoice(rent);
  // Turning this line would bring the total to 100 - 200 = -100, so the repair refuses it and
  // reports INV-0002. The report still counts its 400, hence 800 + 400 = 1200.
  await invoice([{ unit_price: 100 }, { unit_price: 200, account_id: prepaid }]);
  const paid = await invoice(rent);
  const bank = (await books.get('/api/accounts')).body.find(
    (each: any) => each.account_name === 'Business Checking',
  ).id;
  const payment = { payment_date: '2026-03-06', amount: 10, deposit_account_id: bank };
  // A payment of 10 on an invoice of 1300 is enough to keep it out of the report and the repair.
  assert.equal((await books.post(`/api/invoices/${paid}/payment`, payment)).status, 201);

  const path = '/api/repair/prepaid-rent-invoices';
  const { totalItems, totalInvoiceTotalReduction, items } = (await books.get(path)).body;
  assert.deepEqual([totalItems, totalInvoiceTotalReduction, items[0].total_adjustment], [2, 1200, '800.00']);
  assert.equal((await books.get(`${path}?accountId=${prepaid + 1}`)).body.totalItems, 0);
  assert.equal((await books.get(`${path}?accountId=rent`)).status, 400);
  const { fixed, errors, invoices } = (await books.post(path)).body;
  assert.deepEqual([fixed, errors.length, errors[0].invoice_number], [1, 1, 'INV-0002']);
  assert.deepEqual(invoices, [{ invoice_number: 'INV-0001', total_before: '1300.00', total_amount: '500.00' }]);
  assert.equal((await books.get(`/api/invoices/${open}`)).body.total_amount, '500.00');
  // A line that was turned is negative now and must not be turned again by a second run.
  assert.equal((await books.post(path)).body.fixed, 0);
  await readBalances(books.companyId);
});

test('goods that were sold without leaving the stock are relieved on the day of their sale', async () => {
  const { books, save, invoice } = await openShop();
  const product = async (name: string) => {
    const { id } = await save('/api/products', { name, unit_price: 10, cost: 4, track_inventory: true });
    return id as number;
  };
  const [chair, table] = [await product('Chair'), await product('Table')];
  const vendor_id = (await save('/api/vendors', { vendor_name: 'Joiner' })).id;
  // Bought at 3 although the product's own cost says 4, so the figures below show that the cost of
  // the purchase is used: 10 pieces for 30, less 2 for 6, leaves 8 for 24.
  await save('/api/bills', {
    ...{ vendor_id, bill_date: '2026-02-01', status: 'unpaid' },
    items: [{ product_id: chair, quantity: 10, unit_price: 3 }],
  });
  await invoice([{ product_id: chair, quantity: 2, unit_price: 10 }]);
  assert.deepEqual((await readStock(books.companyId)).Chair, [8, 24]);
  const lost = await invoice([{ product_id: chair, quantity: 3, unit_price: 10 }], { status: 'draft' });
  // Sold before the tables were counted for the first time.
  const old = await invoice([{ product_id: table, quantity: 1, unit_price: 10 }], { status: 'draft' });
  // Issuing the drafts by SQL goes past the code that would have moved the goods. The ids are
  // nested because the whole array is one parameter.
  await query("UPDATE invoices SET status = 'sent' WHERE id = ANY ($1)", [[lost, old]]);
  const locations = (await books.get('/api/inventory/locations')).body;
  const location_id = (locations.locations ?? locations)[0].id;
  // The first movement of the tables is a count dated after their sale on 2026-03-05. The sold
  // table was already gone when they were counted, so the repair must not take it off again.
  const count = await save('/api/inventory/adjustments', {
    ...{ location_id, adjustment_date: '2026-04-01' },
    items: [{ product_id: table, quantity_change: 5, unit_cost: 4 }],
  });
  await save(`/api/inventory/adjustments/${count.id ?? count.adjustment.id}/post`, {});

  const path = '/api/repair/missing-cogs';
  const preview = (await books.post(`${path}?preview=1`)).body;
  assert.deepEqual(
    [preview.preview, preview.message, preview.sales],
    [
      true,
      '1 sale(s) are missing their cost of goods. Run without preview to post them.',
      [{ type: 'invoice', number: 'INV-0002', date: '2026-03-05' }],
    ],
  );
  // Three chairs at 3 make 9.00, and the stock goes from 8 for 24 to 5 for 15. The entry carries
  // the day of the sale, not that of the repair.
  const repaired = (await books.post(path)).body;
  assert.equal(repaired.message, 'Repaired 1 sale(s); 9.00 of cost of goods posted.');
  assert.deepEqual((await readStock(books.companyId)).Chair, [5, 15]);
  const { rows } = await query(
    `SELECT transaction_date, total_amount FROM transactions
     WHERE owner_type = 'invoice' AND owner_id = $1 AND transaction_type = 'Cost of Goods Sold'`,
    [lost],
  );
  assert.deepEqual(rows, [{ transaction_date: '2026-03-05', total_amount: '9.00' }]);
  assert.equal((await books.post(path)).body.message, 'Nothing to repair.');
});

test('diagnostics list what looks wrong, of the own company alone', async () => {
  const { books, buyPaper } = await openShop();
  const bill = await buyPaper();
  // generate_series doubles the row: two payments alike in bill, amount and date, both pointing at
  // the bill's own entry. That one insert therefore feeds both lists of the diagnostic.
  const { rows } = await query<{ id: number }>(
    `INSERT INTO bill_payments (company_id, bill_id, amount, payment_date, transaction_id)
     SELECT company_id, id, 20, '2026-03-09', transaction_id FROM bills, generate_series(1, 2) WHERE id = $1 RETURNING id`,
    [bill],
  );
  const ids = rows.map((payment) => payment.id);
  const { transactions_with_multiple_payments: shared, ...rest } = (
    await books.get('/api/diagnostic/duplicate-bill-payments')
  ).body;
  assert.deepEqual([shared[0].payment_count, shared[0].payment_ids, shared[0].amounts], [2, ids, ['20.00', '20.00']]);
  assert.deepEqual([rest.multi_payment_count, rest.dupe_count], [1, 1]);
  const [pair] = rest.potential_duplicate_payments;
  assert.deepEqual([pair.payment1_id, pair.payment2_id, pair.vendor_name], [...ids, 'Northern Paper']);
  assert.deepEqual((await books.get('/api/diagnostic/corrupted-entries')).body, { corrupted_entries: [], count: 0 });
  const memos = await books.get(`/api/debug/transaction-memos/${books.companyId}`);
  assert.deepEqual(
    memos.body.map((line: any) => [line.debit, line.credit]),
    [
      ['0.00', '40.00'],
      ['40.00', '0.00'],
    ],
  );
  // Another user with a company of their own asks for the first company's id in the path and is
  // refused.
  const stranger = await (await server.register()).createCompany();
  assert.equal((await stranger.get(`/api/debug/transaction-memos/${books.companyId}`)).status, 403);
});
