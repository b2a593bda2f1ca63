/*
 * Runs reports and exports against a test server with its own books and compares them with sums
 * worked out by hand. The set-up at the top makes one company, a bank account, a customer and a
 * vendor, which the earlier tests share. Those build on one another: the customer's balance and
 * the exported invoice come from the first test, so their order matters. Tests whose totals must
 * stand alone make a company of their own. Data comes in mainly through the API, and through SQL
 * for stock and loans.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { runReport } from '../../../../tools/testing/reports.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, query } from '../../../frame/server/database.ts';
import { salesTaxTable } from '../../common/activity-tables.ts';
import { type AgedInvoice, unpackAging } from '../../common/open-documents.ts';
import { tableToCsv } from '../../common/report-table.ts';
import { noteOutsideInvoices } from '../engine/outside-invoices.ts';
import { findReportHandler, runReportHandlerInternally } from '../engine/report-runner.ts';

/**
 * Awaited at the top level, so that the ids below exist before the first test starts.
 */
const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const { companyId } = books;
/**
 * Read once, so that all dates in the tests are counted from the same day.
 */
const today = todayLocal();

/**
 * Unwraps an answer that must succeed. On a failure the body becomes the message of the assertion,
 * which tells why the set-up was refused.
 */
async function done(answer: Promise<{ status: number; body: any }>): Promise<any> {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
}

const accounts = (await books.get('/api/accounts')).body as {
  id: number;
  account_name: string;
  account_type: string;
}[];
const bank = accounts.find((account) => account.account_name === 'Business Checking')!.id;
const customer_id = (await done(books.post('/api/customers', { customer_name: 'Harbour Hotel' }))).id;
const vendor_id = (await done(books.post('/api/vendors', { vendor_name: 'Casco Bay Power' }))).id;

/**
 * Due on the day it is dated, so `daysAgo` is also the number of days it is overdue. `more` is
 * spread last and may replace any field.
 */
const invoice = async (daysAgo: number, unit_price: number, more = {}) => {
  const invoice_date = addDays(today, -daysAgo);
  const body = { customer_id, invoice_date, due_date: invoice_date, items: [{ unit_price }], ...more };
  return (await done(books.post('/api/invoices', body))).id as number;
};

// By age: 10 of today is current, 200 from 45 days ago less the 50 paid leaves 150, and 8 EUR at
// 0.8 are 10 dollars past 90 days. The draft of 999 isn't owed, and the invoice over 0.01 is too
// small to count as open. That makes 170.
test('what is owed stands in its age, and agrees with the ledger', async () => {
  await invoice(0, 10);
  const old = await invoice(45, 200);
  await invoice(100, 8, { currency: 'EUR', exchange_rate: 0.8 });
  await invoice(5, 999, { status: 'draft' });
  await invoice(30, 0.01);
  await done(
    books.post(`/api/customers/${customer_id}/payments`, {
      payment_date: today,
      payment_amount: 50,
      payment_method: 'Check',
      deposit_to_account_id: bank,
      applications: [{ invoice_id: old, amount_applied: 50 }],
    }),
  );
  const aging = await runReport(companyId, 'ar-aging');
  assert.deepEqual(aging.totals, {
    current: 10,
    days1_30: 0,
    days31_60: 150,
    days61_90: 0,
    days90Plus: 10,
    total: 170,
  });
  const open = await runReport(companyId, 'open-invoices');
  // The amounts are the full ones, 10 + 200 + 10 = 220, with the 50 paid told apart.
  assert.deepEqual(open.totals, { totalAmount: 220, totalPaid: 50, totalDue: 170 });
  // Fifty days ago only the invoice from 100 days ago had been written; the one of 200 came five
  // days later.
  assert.equal((await runReport(companyId, 'open-invoices', { asOfDate: addDays(today, -50) })).invoices.length, 1);
  const sales = await runReport(companyId, 'sales-by-customer', { dateFrom: addDays(today, -200), dateTo: today });
  // Sales count the cent too, unlike the agings: four invoices come to 220.01, of which 170.01 is
  // unpaid. The draft is no sale.
  assert.deepEqual(sales.totals, { totalSales: 220.01, totalPaid: 50, totalOutstanding: 170.01, invoiceCount: 4 });
  const summary = await runReport(companyId, 'payment-summary', { date_from: today, date_to: today });
  assert.deepEqual(summary.byMethod, [{ method: 'Check', count: 1, total: 50 }]);
  // Without applications the 25 stay unused money of the customer, as does the credit of 5 below.
  await done(
    books.post(`/api/customers/${customer_id}/payments`, {
      payment_date: today,
      payment_amount: 25,
      deposit_to_account_id: bank,
    }),
  );
  const credit = { credit_amount: 5, credit_date: today, reason: 'Returned' };
  await done(books.post(`/api/customers/${customer_id}/credits`, credit));
  const { agingBuckets, totals } = await runReport(companyId, 'ar-aging');
  // Unused money has no invoice, and that is how its rows are told from the others.
  const unused = agingBuckets.current.filter((row: { invoiceId: number | null }) => row.invoiceId === null);
  // Both bear today's date, so their labels decide the order: "Unapplied credit" sorts before
  // "Unapplied payment".
  assert.deepEqual(
    unused.map((row: { amountDue: number }) => row.amountDue),
    [-5, -25],
  );
  const packed = unpackAging<AgedInvoice>(await runReport(companyId, 'ar-aging', { packed: 'true' }));
  // Rows of invoices are read without a `transactionId`. A missing one is made null on both sides,
  // so that the comparison is about values and not about absent keys.
  const whole = (rows: readonly AgedInvoice[]) =>
    rows.map((row) => ({ ...row, transactionId: row.transactionId ?? null }));
  assert.deepEqual(whole(packed.agingBuckets.current), whole(agingBuckets.current));
  // The aging now says 170 - 25 - 5 = 140, while receivables hold 140.01: the invoice over a cent
  // stays in the ledger.
  const { 'Accounts Receivable': inLedger } = await readBalances(companyId);
  // An invoice over a cent counts as paid.
  assert.equal(totals.total, inLedger! - 0.01);
  const [owing] = (await runReport(companyId, 'ar-aging-with-payments')).customers;
  // Three open invoices, of 10, 150 and 10, less the 30 that are unused. The last payment is the
  // one of 25, which paid no invoice.
  assert.deepEqual([owing.buckets.total, owing.invoiceCount, owing.lastPaymentAmount], [140, 3, 25]);
});

test('money that pays no bill yet lowers what is owed to vendors', async () => {
  const items = [{ unit_price: 90, account_id: accounts.find((account) => account.account_type === 'Expense')!.id }];
  await done(books.post('/api/bills', { vendor_id, bill_date: today, due_date: today, bill_number: 'A1', items }));
  // No allocations: the 30 reach the vendor without settling the bill.
  const payment = { vendor_id, payment_date: today, payment_account_id: bank, amount: 30, allocations: [] };
  await done(books.post('/api/bill-payments/batch', payment));
  const { agingBuckets, totals } = await runReport(companyId, 'ap-aging');
  // Bills come first and unapplied payments after them, below 0, so 90 - 30 = 60 is owed.
  assert.deepEqual(
    agingBuckets.current.map((row: { amountDue: number }) => row.amountDue),
    [90, -30],
  );
  assert.equal(totals.total, 60);
  const { bills, totals: open } = await runReport(companyId, 'open-bills');
  // Open bills list documents only; the bill stands there with its full 90, whatever the vendor
  // got besides.
  assert.deepEqual([bills.length, open.totalDue], [1, 90]);
  assert.equal((await runReport(companyId, 'expenses-by-vendor')).totals.totalExpenses, 90);
});

test('entries of a party are listed for its own company only', async () => {
  // The same owner has both companies, so the refusal below depends on the company asked for and
  // not on who asks.
  const other = await owner.createCompany();
  // An undefined id stays undefined instead of becoming the text "undefined", so the handler sees
  // it as missing.
  const run = (id: number | undefined, inCompany = companyId) =>
    runReportHandlerInternally(
      findReportHandler('/api/reports/customer-transactions'),
      { companyId: inCompany, query: {}, body: undefined },
      { customerId: id?.toString() },
    );
  const { customer, transactions, summary } = await run(customer_id);
  // 10 + 200 + 10 + 0.01 and the draft of 999 make 1219.01; less the 50 applied that is 1169.01.
  // The unused 25 and 5 don't lower this balance.
  assert.deepEqual(
    [customer.customer_name, customer.balance],
    ['Harbour Hotel', 1169.01],
    'Drafts count on the customer, here and on the own page',
  );
  assert.equal(summary.transactionCount, transactions.length);
  assert.match(transactions[0].accounts_involved, /Accounts Receivable/);
  await assert.rejects(run(undefined), { message: 'Customer ID is required', statusCode: 400 });
  await assert.rejects(run(customer_id, other.companyId), { message: 'Customer not found', statusCode: 404 });
  // Every object inherits "constructor", so a plain lookup by key would find something. The
  // function throws at once instead of returning a promise, hence `throws` and not `rejects`.
  assert.throws(() => findReportHandler('/api/reports/constructor'), /is not registered/);
});

test('stock is counted where it lies, and valued at cost', async () => {
  // Written straight into the tables to fix quantity and value: 4 of flour worth 9.50 at each of
  // the two locations, one of them closed. Salt gets no stock row at all.
  const { rows } = await query(
    `WITH place AS (
       INSERT INTO inventory_locations (company_id, location_name, is_active) VALUES ($1, 'Cellar', TRUE), ($1, 'Closed', FALSE)
       RETURNING id, location_name
     ), good AS (
       INSERT INTO products (company_id, name, unit_price, cost, track_inventory, reorder_point)
       VALUES ($1, 'Flour', 5, 2.5, TRUE, 10), ($1, 'Salt', 1, 1, TRUE, 0) RETURNING id, name
     )
     INSERT INTO inventory_stock (company_id, product_id, location_id, quantity_on_hand, value_on_hand)
     SELECT $1, good.id, place.id, 4, 9.5 FROM good, place WHERE name = 'Flour' RETURNING location_id`,
    [companyId],
  );
  assert.equal(rows.length, 2);
  const { locations, totalValue } = await runReport(companyId, 'inventory-valuation', { asOfDate: today });
  const cellar = locations.find((location: { locationName: string }) => location.locationName === 'Cellar');
  // Only the open location counts, so the total is 9.50 and not 19. The unit cost is 9.5 / 4 =
  // 2.375, although the product itself says 2.5.
  assert.deepEqual([locations.length, cellar.products[0].unitCost, cellar.subtotal, totalValue], [1, 2.375, 9.5, 9.5]);
  // Salt is listed with 0 although no stock row exists for it. Flour is low, 4 against a point of
  // 10; salt isn't, as its point is 0.
  const { products, summary } = await runReport(companyId, 'stock-status', { locationId: String(cellar.locationId) });
  assert.deepEqual(
    products.map((product: { productName: string; quantityOnHand: number }) => [
      product.productName,
      product.quantityOnHand,
    ]),
    [
      ['Flour', 4],
      ['Salt', 0],
    ],
  );
  assert.deepEqual(summary, { totalProducts: 2, productsNeedingReorder: 1 });
  // No location has this id, so there are no rows to take a name from.
  assert.equal((await runReport(companyId, 'stock-status', { locationId: '99999' })).locationName, 'Unknown');
  await assert.rejects(runReport(companyId, 'inventory-valuation'), /asOfDate/);
});

test('exports hold what the books do, and pay only for those who may see it', async () => {
  const { trialBalance } = await done(books.get(`/api/export/trial-balance?asOfDate=${today}`));
  // The export is added up in whole cents, so that both sides can be compared exactly.
  const sum = (side: 'debit' | 'credit') =>
    trialBalance.reduce((total: number, row: Record<string, string>) => total + Math.round(Number(row[side]) * 100), 0);
  // Without this, two empty sides would be equal and the next check would pass on nothing.
  assert.ok(sum('debit') > 0);
  assert.equal(sum('debit'), sum('credit'));
  const lines = await done(books.get(`/api/export/transactions?startDate=${today}&endDate=${today}`));
  assert.ok(lines.transactions.length > 0);
  // The period reaches back 200 days, far enough to include the invoice of 200 from 45 days ago,
  // which the second pattern looks for.
  for (const file of ['general-ledger', 'journal']) {
    const { status, body: csv } = await books.get(
      `/api/export/${file}?dateFrom=${addDays(today, -200)}&dateTo=${today}`,
    );
    assert.equal(status, 200);
    // A byte order mark may stand in front of the header.
    assert.match(csv, /^\uFEFF?"Date","Type","Number"/);
    assert.match(csv, /"INV-\d+".*200\.00/);
  }
  assert.equal((await books.get('/api/export/transactions')).body.message, 'Start and end dates required');
  const viewer = await books.addMember('viewer');
  // Each answer holds its rows under the name of its kind. A viewer may export all of these.
  for (const kind of ['accounts', 'customers', 'vendors', 'invoices', 'bills'])
    assert.ok((await done(viewer.get(`/api/export/${kind}`)))[kind].length > 0, kind);
  // The owner's export is empty but allowed, so the 403 comes from the role and not from the lack
  // of employees.
  assert.equal((await viewer.get('/api/export/employees')).status, 403);
  assert.deepEqual((await done(books.get('/api/export/employees'))).employees, []);
  // This report is asked for by POST but only reads, so a viewer may run it.
  assert.equal((await viewer.post('/api/reports/custom-report', { accountIds: [bank] })).status, 200);
});

test('loans and estimates are summed up', async () => {
  await query(
    `INSERT INTO loans (company_id, loan_name, original_amount, current_balance, annual_interest_rate, term_months, start_date,
       first_payment_date, status, monthly_payment)
     VALUES ($1, 'Oven', 1000, 400, 5, 12, now(), now(), 'active', 90), ($1, 'Van', 500, 20, 5, 12, now(), now(), 'paid_off', 50)`,
    [companyId],
  );
  const { summary } = await runReport(companyId, 'loan-summary');
  // The original amounts count both loans, 1000 + 500. What is outstanding and what is paid
  // monthly count the active one only, so the 20 left on the loan marked as paid off are ignored:
  // 1500 - 400 = 1100 is paid down.
  assert.deepEqual(
    [summary.total_original, summary.total_outstanding, summary.total_paid_down, summary.total_monthly_payments],
    [1500, 400, 1100, 90],
  );
  const estimate = { customer_id, estimate_date: today, items: [{ unit_price: 1000 }] };
  await done(books.post('/api/estimates', estimate));
  const progress = await runReport(companyId, 'progress-invoicing');
  // Nothing has been invoiced from the estimate, so all of it remains. The percentage is a text
  // with one decimal.
  assert.deepEqual([progress.estimates[0].remaining, progress.estimates[0].pct_invoiced], [1000, '0.0']);
});

test('the sales tax report says what was sold with tax and without', async () => {
  const shop = await owner.createCompany('Shop');
  const buyer = (await done(shop.post('/api/customers', { customer_name: 'Inn' }))).id;
  const sell = (fields: object) =>
    done(shop.post('/api/invoices', { customer_id: buyer, invoice_date: '2026-02-03', status: 'sent', ...fields }));
  // A taxed line, one freed by its own rate of 0, and a subtotal line that has no price.
  const items = [{ unit_price: 100 }, { unit_price: 40, tax_rate: 0 }, { line_type: 'subtotal', description: 'All' }];
  await sell({ tax_rate: 5, items });
  await sell({ tax_rate: 5, items: [{ unit_price: 8 }], currency: 'EUR', exchange_rate: 0.8 });
  // This draft and the invoice of April below would each add 100 to the taxable sales if they were
  // counted.
  await sell({ tax_rate: 5, items, status: 'draft' });
  await sell({ tax_rate: 5, items, invoice_date: '2026-04-01' });
  const percent = ['discount_percent', 'other_charge_percent'].map((line_type) => ({ line_type, unit_price: 10 }));
  await sell({ tax_rate: 5, items: [{ unit_price: 20 }, ...percent] });
  const credit = { credit_amount: 15, credit_date: '2026-03-31', reason: 'Returned' };
  await done(shop.post(`/api/customers/${buyer}/credits`, credit));
  const { body } = await shop.get('/api/reports/sales-tax?from_date=2026-01-01&to_date=2026-03-31');
  // The tax of 6.50 is 5 % of the 130 taxable. The 8 EUR go in as 8 / 0.8 = 10 dollars.
  assert.deepEqual([body.sales, body.total.collected], [{ taxable: 130, exempt: 27 }, 6.5]);
  assert.match(tableToCsv(salesTaxTable(body, { company: 'Shop' })), /\n"Taxable sales","\$130\.00"\n/);
});

test('sales of shops, which have no document, are told with their tax', async () => {
  const shop = await owner.createCompany('Web Shop');
  const named = Object.fromEntries(
    (await shop.get('/api/accounts')).body.map((account: any) => [account.account_name, account.id]),
  );
  /** Amounts are credits; the till has what is left. */
  const enter = async (transaction_type: string, income: number, tax: number, memo = 'Sales tax - State 8%') => {
    // The sign chooses the side, and 0 gives no line. A sale of 140 with 8 tax debits the bank
    // with 148; a refund of -50 with -4 turns all three lines round and credits it with 54.
    const side = (account_id: number, credit: number, more = {}) =>
      credit === 0 ? [] : [{ account_id, [credit > 0 ? 'credit' : 'debit']: Math.abs(credit), ...more }];
    const entries = [
      ...side(named['Business Checking'], -income - tax),
      ...side(named['Sales Revenue'], income),
      ...side(named['Sales Tax Payable'], tax, { memo }),
    ];
    const entry = { transaction_date: '2026-02-03', description: 'Order', transaction_type, entries };
    return (await done(shop.post('/api/transactions', entry))).id;
  };
  // The memo says 8 %, so a tax of 8 stands for 100 of sales, and the other 40 are exempt.
  await enter('Sale', 140, 8); // 40 of it are food
  // Here 8 / 0.08 is 100, more than was sold: the taxable part ends at the 99.97.
  await enter('Sale', 99.97, 8);
  await enter('Sale', 30, 0);
  await enter('Refund', -50, -4);
  // These two memos give no rate that can be read, so the whole income of 10 and 5 counts as
  // taxable.
  await enter('Deposit', 10, 1, 'Sales tax - manual rate');
  await enter('Deposit', 5, 1, 'Sales tax - typed ..%');
  await enter('Deposit', 7, 0); // may be interest
  const transactionId = await enter('Invoice', 25, 0);
  // Noted as an invoice from outside, the entry of 25 counts as a sale without tax.
  await noteOutsideInvoices(database, shop.companyId, [{ name: 'Jobs 1', transactionId }], []);
  // A voided sale must leave no trace in the sales, nor in the tax.
  await done(shop.post(`/api/transactions/${await enter('Sale', 500, 40)}/void`));
  const { body } = await shop.get('/api/reports/sales-tax?from_date=2026-01-01&to_date=2026-03-31');
  // Taxable: 100 + 99.97 - 50 + 10 + 5 = 164.97. Exempt: 40 + 30 + 25 = 95; the deposit of 7
  // without tax is in neither. Owed: 8 + 8 - 4 + 1 + 1 = 14.
  assert.deepEqual([body.sales, body.total.owed], [{ taxable: 164.97, exempt: 95 }, 14]);
});

test('agings, sales and expenses can be cut by class and location', async () => {
  const shop = await owner.createCompany('Two Shops');
  const tags = {
    class_id: (await done(shop.post('/api/classes', { name: 'Retail' }))).id,
    location_id: (await done(shop.post('/api/tracking-locations', { name: 'Harbour' }))).id,
  };
  const buyer = (await done(shop.post('/api/customers', { customer_name: 'Inn' }))).id;
  const seller = (await done(shop.post('/api/vendors', { vendor_name: 'Mill' }))).id;
  const rent = (await shop.get('/api/accounts')).body.find((each: any) => each.account_type === 'Expense').id;
  // One invoice with tags and one without, and a bill of a tenth for each, so that every mix of
  // them has a sum of its own.
  for (const [unit_price, more] of [
    [70, tags],
    [900, {}],
  ] as const) {
    await done(
      shop.post('/api/invoices', { customer_id: buyer, invoice_date: today, items: [{ unit_price }], ...more }),
    );
    const items = [{ unit_price: unit_price / 10, account_id: rent }];
    await done(shop.post('/api/bills', { vendor_id: seller, bill_date: today, items, ...more }));
  }
  // A filter that can't be read must find nothing: if it were dropped, the report would show the
  // whole company under the name of a class.
  const chosen: Record<string, string>[] = [
    { classId: `${tags.class_id}` },
    { locationId: `${tags.location_id}` },
    { classId: 'nonsense' },
    {},
  ];
  // The filters run side by side, the four reports of each one after the other. `Promise.all`
  // keeps the order of `chosen`.
  const totals = chosen.map(async (filter) => [
    (await runReport(shop.companyId, 'ar-aging', filter)).totals.total,
    (await runReport(shop.companyId, 'sales-by-customer', filter)).totals.totalSales,
    (await runReport(shop.companyId, 'ap-aging', filter)).totals.total,
    (await runReport(shop.companyId, 'expenses-by-vendor', filter)).totals.totalExpenses,
  ]);
  const ofTag = [70, 70, 7, 7];
  assert.deepEqual(await Promise.all(totals), [ofTag, ofTag, [0, 0, 0, 0], [970, 970, 97, 97]]);
});
