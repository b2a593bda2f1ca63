import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { syncStripeInvoicePayments } from './pay-link-payments.ts';
import { switchOffPayLinks } from './pay-links.ts';

const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();

async function shop(customer: object = {}) {
  const books = await owner.createCompany();
  await addGateways(books);
  const mails = await catchMail(books);
  const asked = { customer_name: 'Harbour Hotel', email: 'office@hotel.example', ...customer };
  const customer_id = (await books.post('/api/customers', asked)).body.id as number;
  const bill = async (unit_price: number, fields: object = {}) => {
    const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ unit_price }], ...fields };
    return (await books.post('/api/invoices', invoice)).body.id as number;
  };
  /** E-mails the invoice and answers the link in it, as Stripe knows it. */
  const send = async (id: number) => {
    const sent = await books.post(`/api/invoices/${id}/email`);
    assert.equal(sent.status, 200, JSON.stringify(sent.body));
    // The newest mail is taken for the one just sent, so sends within a shop have to be awaited
    // one after another.
    const mail = mails.at(-1)!;
    const url = /https:\/\/pay\.example\/\d+/.exec(mail.part('text/plain').toString())?.[0];
    if (url) assert.match(mail.part('text/html').toString(), new RegExp(`<a href="${url}">`));
    // Without an address in the mail this finds nothing, so `undefined` means that the invoice was
    // sent but carried no link.
    return [...gateways.things.values()].find((thing) => url && thing.url === url);
  };
  return { books, bill, send };
}

test('an invoice is paid by the link in its e-mail, once, and a changed one gets another link', async () => {
  const { books, bill, send } = await shop();
  const invoice = await bill(100);
  const path = `/api/invoices/${invoice}`;
  assert.equal((await books.post(`${path}/check-payment`)).body.reason, 'No payment link created for this invoice');
  const first = (await send(invoice))!;
  assert.equal((await send(invoice))!.id, first.id);
  assert.deepEqual(first.payment_intent_data.metadata, { corvanta: '1' });
  assert.equal((await books.post(`${path}/check-payment`)).body.reason, 'No completed payment found');

  const { items } = (await books.get(path)).body;
  // The first link still asks for 100.00 while the invoice now owes 80, and this difference is
  // what `switchOffPayLinks` selects by.
  await books.put(path, { items: [{ ...items[0], unit_price: 80 }] });
  await switchOffPayLinks();
  assert.equal(first.active, 'false');
  const second = (await send(invoice))!;
  assert.notEqual(second.id, first.id);

  // A bank payment through the former link was clearing, and the present one is paid as well.
  gateways.pay(second.id);
  const clearing = gateways.pay(first.id, { payment_status: 'unpaid' });
  // Has to come before the sync: the invoice still owes 80 here, so the link is withheld because
  // of the payment found at it, not because nothing is open.
  assert.equal(await send(invoice), undefined, 'Nobody is asked again for money that is on its way');
  await syncStripeInvoicePayments();
  assert.equal((await books.get(path)).body.status, 'paid');
  clearing.payment_status = 'paid';
  const checked = (await books.post(`${path}/check-payment`)).body;
  // The 80 from the second link has settled the invoice, so none of the late 100 can be applied
  // and all of it counts as overpaid.
  assert.deepEqual(checked.payments, [{ payment_number: 'PMT-0002', applied: 0, overpaid: 100 }]);
  assert.equal(checked.message, 'Recorded 1 online payment for invoice INV-0001');
  await syncStripeInvoicePayments();
  assert.equal((await books.post(`${path}/check-payment`)).body.already_recorded, true);
  assert.equal(await send(invoice), undefined, 'Nothing is owed, so there is nothing to pay');
  const { 'Accounts Receivable': receivable, 'Undeposited Funds': funds } = await readBalances(books.companyId);
  // Receivable is 80 billed less 80 and 100 received, which is -100. The funds hold both payments,
  // 180, less the two fees.
  assert.deepEqual([receivable, funds], [-100, 180 - 3.2 - 2.62]);
});

test('the customer pays the fee where they agreed to, and it is no overpayment', async () => {
  const { books, bill, send } = await shop({
    default_pass_processing_fee: true,
    default_restrict_payment_methods: 'card_only',
  });
  const invoice = await bill(100);
  const link = (await send(invoice))!;
  assert.deepEqual(Object.values(link.payment_method_types), ['card']);
  gateways.pay(link.id);
  const { payments } = (await books.post(`/api/invoices/${invoice}/check-payment`)).body;
  assert.deepEqual([payments[0].applied, payments[0].overpaid], [100, 0]);
  // What arrived is 100 plus the surcharge less Stripe's fee. That is 99.91, so the surcharge fell
  // 0.09 short of the fee and only this remains as a cost.
  assert.deepEqual(await readBalances(books.companyId), {
    'Undeposited Funds': 99.91,
    'Merchant Fees': 0.09,
    'Sales Revenue': 100,
  });
});

test('a yen has no parts, and money for a deleted invoice stays with its customer', async () => {
  const { books, bill, send } = await shop();
  const link = (await send(await bill(5000, { currency: 'JPY', exchange_rate: 150 })))!;
  // Amounts are held in hundredths even for yen, so a missing conversion would ask for 500000.
  assert.equal(link.line_items[0].price_data.unit_amount, '5000');
  const invoice = await bill(40);
  const lost = (await send(invoice))!;
  gateways.pay(lost.id);
  // Deleted after the payment but before any sync, so the booking can't find the invoice and has
  // to rely on what the link's row kept. Syncing twice must still leave one payment.
  assert.equal((await books.delete(`/api/invoices/${invoice}`)).status, 200);
  await syncStripeInvoicePayments();
  await syncStripeInvoicePayments();
  const { rows } = await query(
    'SELECT payment_amount, unapplied_amount, memo FROM customer_payments WHERE company_id = $1',
    [books.companyId],
  );
  const memo = 'Paid online for invoice INV-0002, which was deleted';
  assert.deepEqual(rows, [{ payment_amount: '40.00', unapplied_amount: '40.00', memo }]);
});

test('without a place for its money a payment waits', async () => {
  const { books, bill, send } = await shop();
  const invoice = await bill(20);
  gateways.pay((await send(invoice))!.id);
  // Removed only after the customer has paid, so the money is already at Stripe when the booking
  // is refused.
  await query("DELETE FROM accounts WHERE company_id = $1 AND account_name = 'Undeposited Funds'", [books.companyId]);
  await expectRefusal(
    books.post(`/api/invoices/${invoice}/check-payment`),
    409,
    /^Paid in Stripe but not recorded: no deposit/,
  );
});
