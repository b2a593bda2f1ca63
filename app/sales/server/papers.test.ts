/*
 * Runs invoices and estimates through a test server and compares what their PDF and their printed
 * page say. Both tests start from a fresh company and customer made by bakery, then look for the
 * same expected lines in the text of both papers, so a figure that only one of them shows or
 * rounds differently fails. The invoice PDF is made directly from the loaded record, while the
 * estimate PDF is downloaded over HTTP, which also covers its file name and who may fetch it. The
 * server and the registered owner are shared by both tests.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { generateInvoicePdfBuffer } from '../../documents/server/paper/document-pdf.ts';
import { query } from '../../frame/server/database.ts';
import { loadInvoiceForPdf } from './papers.ts';

const server = await startTestServer();
const owner = await server.register();

/** What a printed page says, with a blank between its pieces. */
const textOf = (page: string) =>
  page
    .replace(/<style>.*?<\/style>/s, '')
    .replace(/<[^>]+>/g, ' ')
    .replace(/&#39;/g, "'")
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/\s+/g, ' ');

/**
 * Each call creates a company of its own, so the numbering of one test doesn't depend on the
 * other: the estimate below can count on being EST-0001.
 */
async function bakery() {
  const books = await owner.createCompany();
  const details = {
    name: 'Lovelace Bakery',
    address: '12 Exchange Street',
    city: 'Portland',
    state: 'ME',
    zip: '04101',
  };
  await books.put(`/api/companies/${books.companyId}`, { ...details, phone: '+1 207 555 0123', tax_id: '12-345' });
  const place = { address: '18 Commercial Wharf', city: 'Portland', state: 'ME', zip: '04101' };
  // The angle brackets in the name show whether the papers print it as text or take it for markup.
  const customer = { customer_name: 'Harbour <Hotel>', email: 'annie@hotel.example', ...place };
  return { books, customerId: (await books.post('/api/customers', customer)).body.id as number };
}

test('invoice PDF and printed invoice show the same figures, taxes and payments, in the currency of the invoice', async () => {
  const { books, customerId } = await bakery();
  // The two rates add up to the 6.5 that the invoice sends as its tax_rate. Delivery sets its own
  // rate of 0, so only the 255.00 of the rolls is taxed.
  const components = [
    { name: 'State tax', rate: 5.5 },
    { name: 'Meals tax', rate: 1 },
  ];
  const code = (await books.post('/api/tax-codes', { code: 'ME', name: 'Maine', components })).body;
  const saved = await books.post('/api/invoices', {
    customer_id: customerId,
    invoice_date: '2027-06-14',
    due_date: '2027-07-04',
    payment_terms: 'Net 20',
    currency: 'EUR',
    exchange_rate: 0.9,
    tax_rate: 6.5,
    tax_code_id: code.id ?? (await books.get('/api/tax-codes')).body[0].id,
    discount_amount: 10,
    deposit_type: 'percent',
    deposit_value: 30,
    notes: 'Come <b>again</b>',
    items: [
      { line_type: 'group_header', description: 'Breakfast' },
      { description: 'Rolls', quantity: 1000, unit_price: 0.255 },
      { line_type: 'subtotal', description: 'Food' },
      { description: 'Delivery', quantity: '1.5', unit_price: 1200, tax_rate: 0 },
    ],
  });
  assert.equal(saved.status, 201, JSON.stringify(saved.body));
  // The papers list payments from the payment rows but reckon the deposit from amount_paid. This
  // insert goes past the server's own routes, so the test writes both, with the same 100.
  await query(
    "INSERT INTO invoice_payments (company_id, invoice_id, amount, payment_date) VALUES ($1, $2, 100, '2027-06-20')",
    [books.companyId, saved.body.id],
  );
  await query('UPDATE invoices SET amount_paid = 100 WHERE id = $1', [saved.body.id]);
  const block = { show_on_invoices: true, check_payable_to: 'Lovelace Bakery', ach_account_number_last4: '0012344821' };
  await books.put('/api/company/invoice-payment-block', block);

  // The total is 2055.00 + 16.58 − 10.00 = 2061.58. A deposit of 30 % is 618.47, and the 100.00
  // already paid leaves 518.47 of it due. The exchange rate of 0.9 changes none of these.
  const record = await loadInvoiceForPdf(books.companyId!, saved.body.id);
  const [page, ...others] = await readPdf(await generateInvoicePdfBuffer(record!));
  assert.equal(others.length, 0);
  // 1000 × 0.255 = 255.00; 6.5 % of it = 16.58, parted 14.03 and 2.55
  const lines = [
    'INVOICE Sent',
    'Due Date Jul 4, 2027',
    'Rolls 1000.00 €0.255 €255.00',
    'Food: €255.00',
    'Delivery 1.50 €1,200.00 €1,800.00',
    'Subtotal €2,055.00',
    'State tax 5.50% €14.03',
    'Meals tax 1.00% €2.55',
    'Discount –€10.00',
    'Total €2,061.58',
    'Paid Jun 20, 2027 –€100.00',
    'Deposit due now €518.47',
    'Balance Due €1,961.58',
    'Account #: ...4821',
  ];
  const printed = await books.get(`/api/invoices/${saved.body.id}/print`);
  const text = textOf(printed.body);
  for (const line of lines) {
    assert.ok(page!.includes(line), `The PDF lacks "${line}":\n${page}`);
    // The PDF writes a negative amount with an en dash, the page with a minus sign, so the
    // expected line is converted before it is looked up.
    assert.ok(text.includes(line.replace('–', '−')), `The page lacks "${line}": ${text}`);
  }
  assert.match(page!, /^Harbour <Hotel>$/m);
  // textOf strips tags before it turns entities back into characters. The brackets are therefore
  // found here only if the page had escaped them; real tags would be gone.
  assert.match(text, /Harbour <Hotel> .*Come <b>again<\/b>/);
});

test('an estimate downloads as PDF under its number, and prints with its schedule; nobody else can see it', async () => {
  const { books, customerId } = await bakery();
  // 20 × 12.50 = 250.00, less 10 % = 225.00, which the two draws of 100 and 125 cover exactly.
  const saved = await books.post('/api/estimates', {
    customer_id: customerId,
    estimate_date: '2027-05-03',
    items: [
      { description: 'Buffet', quantity: 20, unit_price: 12.5 },
      { line_type: 'discount_percent', description: 'Regular customer', unit_price: 10 },
    ],
    scheduleItems: [
      { label: 'Deposit', amount: 100, due_condition: 'On signing' },
      { label: 'Rest', amount: 125 },
    ],
  });
  const path = `/api/estimates/${saved.body.id}`;
  const answer = await fetch(`${server.url}${path}/pdf`, {
    headers: { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) },
  });
  assert.match(answer.headers.get('Content-Disposition')!, /^attachment; filename="Estimate-EST-0001.pdf"/);
  const [page] = await readPdf(await answer.bytes());
  const text = textOf((await books.get(`${path}/print`)).body);
  for (const line of [
    'Regular customer (10.00% off)',
    'Deposit $100.00 On signing Pending',
    'Rest $125.00 — Pending',
    'Total $225.00',
  ]) {
    assert.ok(page!.includes(line), `The PDF lacks "${line}":\n${page}`);
    assert.ok(text.includes(line), `The page lacks "${line}": ${text}`);
  }
  const stranger = await (await server.register()).createCompany();
  // For another company the estimate looks just like one that doesn't exist.
  assert.deepEqual((await stranger.get(`${path}/pdf`)).body, { error: 'Estimate not found' });
  assert.equal((await stranger.get(`${path}/print`)).status, 404);
});
