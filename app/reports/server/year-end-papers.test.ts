// The papers of a year's end are made weeks later, when much of what was open has been paid and sold.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { readStatement, runReport } from '../../../tools/testing/reports.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { readStock } from '../../../tools/testing/stock.ts';

/**
 * Runs a server with one company that buys and sells mugs, and checks that the reports of a past
 * day agree with each other and stay as they were when later entries come in. The tests share
 * these books and build on one another: the first expects exact totals and so needs them empty,
 * the second measures from what it finds. They all go through `papers`, which compares agings,
 * stock and the board's PDF with the balance sheet of the same day.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Harbour Mugs');
const { companyId } = books;
const yearEnd = { asOfDate: '2025-12-31' };

/**
 * Puts the body of a refused request into the failure message, so that a broken setup step shows
 * its reason instead of failing later on a missing id.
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
const vendor_id = (await done(books.post('/api/vendors', { vendor_name: 'Kiln & Sons' }))).id;
const mug = await done(
  books.post('/api/products', {
    name: 'Mug',
    unit_price: 12,
    cost: 5,
    track_inventory: true,
    product_type: 'inventory',
  }),
);

const buy = async (bill_date: string, quantity: number, unit_price: number) =>
  (
    await done(
      books.post('/api/bills', { vendor_id, bill_date, items: [{ product_id: mug.id, quantity, unit_price }] }),
    )
  ).id as number;
const sell = async (invoice_date: string, quantity: number, more = {}) => {
  const items = [{ product_id: mug.id, quantity, unit_price: 12 }];
  return (await done(books.post('/api/invoices', { customer_id, invoice_date, items, ...more }))).id as number;
};
/**
 * An empty list of applications makes the payment an advance. `more` is spread last, so it can add
 * a currency or replace a field.
 */
const receive = (payment_date: string, payment_amount: number, applications: object[], more = {}) =>
  done(
    books.post(`/api/customers/${customer_id}/payments`, {
      payment_date,
      payment_amount,
      deposit_to_account_id: bank,
      applications,
      ...more,
    }),
  );
const pay = (payment_date: string, amount: number, allocations: object[]) => {
  const payment = { vendor_id, payment_date, payment_account_id: bank, amount, allocations };
  return done(books.post('/api/bill-payments/batch', payment));
};

test('agings, stock and the paper for directors agree with the balance sheet, whatever January brings', async () => {
  // 10 mugs at 5 make a bill of 50. The 20 paid in November leave 30 open at the year's end.
  const ofNovember = await buy('2025-11-10', 10, 5);
  await pay('2025-11-20', 20, [{ bill_id: ofNovember, amount: 20 }]);
  const paidInPart = await sell('2025-12-01', 5);
  await receive('2025-12-10', 15, [{ invoice_id: paidInPart, amount_applied: 15 }]);
  const abroad = await sell('2025-12-12', 2, { currency: 'EUR', exchange_rate: 0.87 });
  // Two of these are on the shelf only from January on, and cost more than was thought.
  await sell('2025-12-29', 5);
  const advance = await receive('2025-12-30', 30, []);
  const before = await papers();
  // Receivables are 45 left of the first invoice, 24 EUR / 0.87 = 27.59, and 60 for the last one,
  // less the advance of 30: 102.59. Of 10 mugs 12 were sold, which leaves -2 at the estimated cost
  // of 5, so -10.
  assert.deepEqual([before.receivables, before.payables, before.goods], [102.59, 30, [-2, -10]]);

  // From here on everything is dated in January but touches what was open in December: both bills
  // are paid in full, both older invoices are settled, and the missing mugs come in at 6.5 instead
  // of 5.
  const ofJanuary = await buy('2026-01-05', 20, 6.5);
  await pay('2026-01-07', 160, [
    { bill_id: ofNovember, amount: 30 },
    { bill_id: ofJanuary, amount: 130 },
  ]);
  const later = await sell('2026-01-08', 4);
  await receive('2026-01-09', 45, [{ invoice_id: paidInPart, amount_applied: 45 }]);
  await receive('2026-01-09', 24, [{ invoice_id: abroad, amount_applied: 24 }], { currency: 'EUR' });
  // The advance of December is sent back whole, with only its applications changed. It keeps its
  // own date, yet now pays an invoice that did not exist at the year's end.
  await done(
    books.put(`/api/payments/${advance.id}`, { ...advance, applications: [{ invoice_id: later, amount_applied: 30 }] }),
  );
  const credit = { credit_amount: 12, credit_date: '2026-01-12', reason: 'Broken' };
  await done(books.post(`/api/customers/${customer_id}/credits`, credit));
  // Compares the text of the PDF as well as the totals, so a changed line in the paper fails even
  // where the sums still agree.
  assert.deepEqual(await papers(), before);

  const now = await papers('2026-01-15');
  // The payment of 160 covers the 30 and the 130. Stock is -2 + 20 - 4 = 14 mugs, all at the new
  // cost of 6.5, which makes 91.
  assert.deepEqual([now.payables, now.goods], [0, [14, 91]]);
  await checkReceivables(companyId);
  assert.deepEqual(await readStock(companyId), { Mug: [14, 91] });
});

test('what people enter on receivables and payables without a document stands in the agings by party', async () => {
  // A positive `owed` raises what is open, a negative one lowers it. Receivables grow by a debit
  // and payables by a credit, so the sides swap when just one of the two conditions holds: 90 on
  // payables credits the owing account, -30 debits it. `more` names the party on the owing line
  // only, never on the bank's.
  const byHand = async (transaction_date: string, type: string, name: string, more: object, owed: number) => {
    const { id: owing } = accounts.find(({ account_type }) => account_type === type)!;
    const [debit, credit] = (type === 'Accounts Receivable') === owed > 0 ? [owing, bank] : [bank, owing];
    const amount = Math.abs(owed);
    const entries = [
      { account_id: debit, debit: amount, ...(debit === owing ? more : {}) },
      { account_id: credit, credit: amount, ...(credit === owing ? more : {}) },
    ];
    await done(books.post('/api/transactions', { transaction_date, description: name, entries }));
  };
  const { receivables, payables } = await papers();
  const hotel = { entity_type: 'customer', entity_id: customer_id };
  const kiln = { entity_type: 'vendor', entity_id: vendor_id };
  await byHand('2025-11-21', 'Accounts Receivable', 'Opening balance', hotel, 70);
  await byHand('2025-12-31', 'Accounts Receivable', 'Bad debts', {}, -9);
  await byHand('2025-11-21', 'Accounts Payable', 'Opening balance', kiln, 90);
  await byHand('2025-12-30', 'Accounts Payable', 'Advance', kiln, -30);
  await byHand('2025-12-30', 'Accounts Payable', 'Correction', {}, -4);
  const after = await papers();
  // Measured against the totals read before the entries, as the first test leaves amounts open.
  // Rounding removes the binary remainder of sums such as 102.59 + 70 - 9.
  assert.deepEqual(
    [after.receivables, after.payables],
    [receivables + 70 - 9, payables + 90 - 30 - 4].map((sum) => Number(sum.toFixed(2))),
  );
  const { agingBuckets } = await runReport(companyId, 'ar-aging', yearEnd);
  const plain = (bucket: string) =>
    agingBuckets[bucket]
      .filter((each: any) => each.invoiceNumber.startsWith('General Journal'))
      .map((each: any) => [each.customerName, each.daysOverdue, each.amountDue]);
  // From 21 November to 31 December are 40 days, hence the bucket of 31 to 60. The entry without a
  // party is listed too, with null for its name, and its minus sign is kept.
  assert.deepEqual([plain('days31_60'), plain('current')], [[['Harbour Hotel', 40, 70]], [[null, 0, -9]]]);
});

test('goods that were sold before they came in count with what their estimate was wrong by', async () => {
  const jug = { name: 'Jug', unit_price: 12, cost: 5, track_inventory: true, product_type: 'inventory' };
  const { id: product_id } = await done(books.post('/api/products', jug));
  const one = (unit_price: number) => ({ items: [{ product_id, quantity: 1, unit_price }] });
  await done(books.post('/api/invoices', { customer_id, invoice_date: '2025-12-01', ...one(12) }));
  await done(books.post('/api/bills', { vendor_id, bill_date: '2026-01-05', ...one(6.5) }));
  // Entered late: the jug that was sold is the one of January by now.
  await done(books.post('/api/bills', { vendor_id, bill_date: '2025-12-15', ...one(8) }));
  // Called for its own checks alone: the balance sheet must carry the same leftover value.
  await papers();
  const { locations } = await runReport(companyId, 'inventory-valuation', yearEnd);
  const [row] = locations[0].products.filter((each: { productName: string }) => each.productName === 'Jug');
  assert.deepEqual([row.quantity, row.unitCost, row.totalValue], [0, 0, 3]);
});

/** Fails unless they agree with the balance sheet of their day. */
async function papers(asOfDate = yearEnd.asOfDate) {
  const sheet = await readStatement(companyId, 'balance-sheet', { asOfDate });
  const { totals: receivables } = await runReport(companyId, 'ar-aging', { asOfDate });
  const { totals: payables } = await runReport(companyId, 'ap-aging', { asOfDate });
  const { totalValue } = await runReport(companyId, 'inventory-valuation', { asOfDate });
  const stock = (await done(books.get(`/api/inventory/stock?asOfDate=${asOfDate}`))) as any[];
  // An account that the sheet doesn't list counts as 0, so a report must then come to 0 as well.
  assert.deepEqual(
    [receivables.total, payables.total, totalValue],
    [sheet['Accounts Receivable'] ?? 0, sheet['Accounts Payable'] ?? 0, sheet.Inventory ?? 0],
  );
  const report_data = await runReport(companyId, 'balance-sheet', { asOfDate });
  const answer = await fetch(`${server.url}/api/reports/board-ready-pdf`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${books.token}`,
      'X-Company-ID': String(companyId),
      'Content-Type': 'application/json',
    },
    body: JSON.stringify({ report_type: 'balance-sheet', report_data }),
  });
  const board = (await readPdf(new Uint8Array(await answer.arrayBuffer()))).join('\n');
  assert.ok(board.includes(`Accounts Receivable $${receivables.total.toFixed(2)}`), board);
  // `goods` is the first row of the stock only. The "Generated by" text is cut up to the end of
  // its line, so that it can't make two otherwise equal papers differ.
  return {
    receivables: receivables.total,
    payables: payables.total,
    goods: stock.map((row) => [Number(row.quantity_on_hand), row.total_value])[0],
    board: board.replace(/Generated by.*/g, ''),
  };
}
