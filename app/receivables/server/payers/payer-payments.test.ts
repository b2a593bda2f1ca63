/*
 * Runs payments by card and by PayPal order against a test server with a database and against
 * simulated gateways, and checks that money is taken once and counted once. Each test opens its
 * own shop with one invoice of 100 dollars, then sets how the gateways behave through
 * gateways.fate, gateways.cards or gateways.answerBank. The gateways are shared by the whole file,
 * so a test that changes fate sets it back before it goes on. Results are read from the payable
 * state, the books, the mails and the list of unbooked payments.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { settleOpenCharges } from '../gateways/open-charges.ts';
import { findPayLink } from '../gateways/pay-links.ts';
import { readPayableInvoice } from '../payments/applications.ts';
import { findPaypalGateway, orderFromPaypal, payByCard, payByPaypal, readPayableState } from './payer-payments.ts';

const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();

/**
 * Builds a company with gateways, a customer who has an e-mail address, and one open invoice. The
 * returned helpers are bound to that invoice, and fields can override what the invoice is made of.
 */
async function shop(fields: object = {}) {
  const books = await owner.createCompany();
  const { companyId } = books;
  await addGateways(books);
  const customer_id = (
    await books.post('/api/customers', { customer_name: 'Harbour Hotel', email: 'office@hotel.example' })
  ).body.id as number;
  const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ unit_price: 100 }], ...fields };
  const invoiceId = (await books.post('/api/invoices', invoice)).body.id as number;
  const payer = { companyId, invoiceId, label: 'Customer', ip: '192.0.2.7', memo: 'Paid online' };
  // The request key names the payment: the same key again means a repeated request, a new key
  // another payment. Dollars become cents here, so 40 is sent as 4000.
  const card = (requestKey: string, dollars: number, paymentMethodId = 'pm_good') =>
    payByCard(payer, { requestKey, cents: dollars * 100, paymentMethodId });
  // Reads the invoice anew for each order, so that an order is checked against what is owed at
  // that moment.
  const order = async (dollars: number) => {
    const gateway = (await findPaypalGateway(companyId))!;
    return (await orderFromPaypal(payer, gateway, await readPayableInvoice(companyId, invoiceId), dollars * 100)).id;
  };
  // Payments whose money was taken but which the books have not accepted yet.
  const listed = async () =>
    (await query('SELECT error FROM gateway_payments_unbooked WHERE company_id = $1', [companyId])).rows;
  return { books, invoiceId, payer, card, order, listed };
}

/**
 * Turns a rejection into a value, so that its status and flags can be examined. Both handlers
 * belong to one then, so the failure raised after an unexpected success is not caught here and
 * fails the test.
 */
const refusalOf = async (pay: Promise<unknown>): Promise<any> =>
  pay.then(
    () => assert.fail('It should be refused'),
    (error: unknown) => error,
  );

/**
 * Counts over all tests of this file, as the gateways are shared. A test therefore has to compare
 * with a count from before.
 */
const takenCards = () =>
  [...gateways.things.values()].filter(({ id, status }) => id.startsWith('pi_') && status === 'succeeded').length;

test('of several people who pay one invoice at once, as many are charged as it owes', async () => {
  const { books, invoiceId, payer, card, order } = await shop();
  const before = takenCards();
  gateways.fate = () => 'late';
  const orders = [await order(100), await order(100)];
  // Four attempts at 100 dollars each compete for the same 100: two cards under different keys and
  // two PayPal orders that exist already.
  const tries = [card('payer-one', 100), card('payer-two', 100), ...orders.map((id) => payByPaypal(payer, id))];
  const paid = (await Promise.allSettled(tries)).filter(({ status }) => status === 'fulfilled');
  gateways.fate = () => undefined;
  const captured = orders.filter((id) => gateways.things.get(id)!.purchase_units[0].payments).length;
  // One attempt succeeds, and the gateways took money once, by card or by PayPal. The second
  // number would show a charge whose payer was told that it failed.
  assert.deepEqual([paid.length, takenCards() - before + captured], [1, 1]);
  assert.deepEqual(await readPayableState(books.companyId, invoiceId), { balance_due: '0.00', payment_status: 'paid' });
});

test('the owner of a card confirms at their bank, unless somebody else pays meanwhile', async () => {
  const { books, card } = await shop();
  const mails = await catchMail(books);
  gateways.cards = { pm_asks: 'confirm', pm_bad: 'declined' };
  // Expects the refusal that asks for confirmation, and returns the secret with which the test
  // answers for the bank.
  const asked = async (pay: Promise<unknown>): Promise<string> => {
    const refusal = await refusalOf(pay);
    assert.equal(refusal.status, 402, refusal.message);
    return refusal.flags.client_secret;
  };
  const secret = await asked(card('half', 50, 'pm_asks'));
  assert.equal(await asked(card('half', 50, 'pm_asks')), secret, 'The same request asks the same again');
  gateways.answerBank(secret);
  const half = { balance_due: '50.00', payment_status: 'partial' };
  assert.deepEqual(await card('half', 50, 'pm_asks'), half);
  // Sending the paid request once more gives the same answer. A second charge would have brought
  // the balance from 50 to 0.
  assert.deepEqual(await card('half', 50, 'pm_asks'), half);

  // The payment does not wait for its receipt, so the test has to wait until the mail turns up.
  while (mails.length === 0) await setTimeout(5);
  assert.deepEqual(mails[0]!.to, ['office@hotel.example'], 'A receipt, once');

  // Whoever never confirms keeps nobody from paying, and is not charged afterwards.
  const left = await asked(card('left', 50, 'pm_asks'));
  await assert.rejects(card('other', 50, 'pm_bad'), { status: 400, flags: { declined: true } });
  // The key of the declined attempt can be used again with a good card, and the unconfirmed
  // payment does not reserve the remaining 50.
  assert.deepEqual(await card('other', 50), { balance_due: '0.00', payment_status: 'paid' });
  gateways.answerBank(left);
  // The bank has agreed by now, but nothing is owed any more, so the confirmed payment is refused
  // instead of charged.
  await assert.rejects(card('left', 50, 'pm_asks'), { status: 409, message: /^Nothing was charged: less is owed/ });
  while (mails.length < 2) await setTimeout(5);
  // One receipt for each half that was paid, and none for the refused attempt.
  assert.equal(mails.length, 2);
});

test('what was confirmed while somebody else wants to pay is found and booked first', async () => {
  const { books, card } = await shop();
  const refusal = await refusalOf(card('first', 100, 'pm_asks'));
  gateways.answerBank(refusal.flags.client_secret);
  await assert.rejects(card('second', 100), { status: 409, message: /less is owed now/ });
  // Only the first payment is in the books: 96.80 and the fee of 3.20 make up the 100 of the
  // invoice.
  assert.deepEqual(await readBalances(books.companyId), {
    'Undeposited Funds': 96.8,
    'Merchant Fees': 3.2,
    'Sales Revenue': 100,
  });
});

test('an order of PayPal whose answer got lost is no second payment, also of a part', async () => {
  const { books, invoiceId, payer, order } = await shop();
  const first = await order(40);
  // Both rounds look alike to the payer, but differ in what happened to the money. After "down"
  // the same order is offered again, as it is still unpaid. After "lost" the money had been taken,
  // so asking for a new order books it and is refused.
  for (const fate of ['down', 'lost'] as const) {
    gateways.fate = ({ path }) => (path.endsWith('/capture') ? fate : undefined);
    await assert.rejects(payByPaypal(payer, first), { status: 502, message: /Paying again is safe/ });
    gateways.fate = () => undefined;
    // The page was opened anew, and knows nothing of the first attempt.
    if (fate === 'down') assert.equal(await order(40), first);
    else await assert.rejects(order(40), { status: 409, message: /has taken the payment/ });
  }
  const half = { balance_due: '60.00', payment_status: 'partial' };
  assert.deepEqual(await readPayableState(books.companyId, invoiceId), half);
  assert.notEqual(await order(40), first, 'Whoever wants to pay more can');
});

test('a payer learns nothing of the books, and money that these refuse counts as paid', async () => {
  const { books, invoiceId, card, listed } = await shop();
  const accounts = "WHERE company_id = $1 AND account_name = 'Undeposited Funds'";
  // Without its active account the payment could not be booked. This has to come out before the
  // card is charged, and the payer gets a sentence that names no account.
  await query(`UPDATE accounts SET is_active = FALSE, system_account_type = NULL, account_name = 'Old' ${accounts}`, [
    books.companyId,
  ]);
  await assert.rejects(card('early', 40), { status: 409, message: /^Nothing was charged: the company cannot take/ });
  await query("UPDATE accounts SET is_active = TRUE, account_name = 'Undeposited Funds' WHERE account_name = 'Old'");

  // The invoice changes its currency between the charge and its booking.
  gateways.fate = ({ path }) => {
    // The change is started when the confirmation reaches the gateway, after the checks that
    // precede a charge, and nobody waits for it here.
    if (path.endsWith('/confirm')) void query("UPDATE invoices SET currency = 'EUR' WHERE id = $1", [invoiceId]);
    return 'late';
  };
  const state = { balance_due: '60.00', payment_status: 'partial' };
  assert.deepEqual(await card('refused', 40), state);
  gateways.fate = () => undefined;
  assert.equal((await listed()).length, 1);
  await query("UPDATE invoices SET currency = 'USD' WHERE id = $1", [invoiceId]);
  // The 40 that wait to be booked already count, so 60 is left and 70 is too much.
  await assert.rejects(card('more', 70), { status: 409 });
  assert.equal(
    (await books.post('/api/review-repair/apply', { category: 'portal_payment_unbooked', all: true })).status,
    200,
  );
  // Booking the listed payment empties the list and leaves the state as it was, so the 40 are not
  // counted twice.
  assert.deepEqual([await listed(), await readPayableState(books.companyId, invoiceId)], [[], state]);
});

test('money for an invoice that is deleted meanwhile stays with its customer', async () => {
  const { books, invoiceId, card } = await shop();
  gateways.fate = ({ path }) => (path.endsWith('/confirm') ? 'lost' : undefined);
  await assert.rejects(card('lost', 100), { status: 502, message: /Paying again is safe/ });
  gateways.fate = () => undefined;
  assert.equal((await books.delete(`/api/invoices/${invoiceId}`)).status, 200);
  // Makes the charge look five minutes old before the job for open charges is run by hand.
  await query("UPDATE gateway_charges SET created_at = created_at - interval '5 minutes'");
  await settleOpenCharges();
  const { rows } = await query('SELECT unapplied_amount, memo FROM customer_payments WHERE company_id = $1', [
    books.companyId,
  ]);
  // The charge outlives its invoice: the full 100 is booked as unapplied money of the customer,
  // and the memo tells why.
  assert.deepEqual(rows, [{ unapplied_amount: '100.00', memo: 'Paid online. The invoice was deleted meanwhile' }]);
});

test('nobody pays again what was paid through the link in the e-mail', async () => {
  const { books, invoiceId, card } = await shop();
  const url = (await findPayLink(books.companyId, invoiceId))!;
  const link = [...gateways.things.values()].find((thing) => thing.url === url)!;
  assert.equal((await card('early', 20)).balance_due, '80.00', 'The link is there, but nobody has used it');
  // A bank payment under way: the link was used, but the money has not arrived. This already has
  // to stop a second payment.
  const session = gateways.pay(link.id, { payment_status: 'unpaid' });
  session.payment_intent.status = 'processing';
  await assert.rejects(card('again', 80), { status: 409, message: /paid through the link/ });
  Object.assign(session, { payment_status: 'paid' }).payment_intent.status = 'succeeded';
  await assert.rejects(card('again', 80), { status: 409, message: /paid through the link/ });
  // The balance reaches zero although the test never calls the job that fetches link payments.
  assert.equal((await readPayableState(books.companyId, invoiceId)).balance_due, '0.00');
});
