// A day of a shop, with every way in which it gets its money.
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { catchMail } from '../../../tools/testing/mail.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addMonths } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { syncStripeInvoicePayments } from './gateways/pay-link-payments.ts';
import { processSubscriptionBilling } from './subscriptions/billing.ts';

/**
 * Plays one shop's day against a running server and a newly registered company, then compares the
 * books with sums worked out by hand. Money comes in by check, card, payment link and cash, part
 * of it goes back, and a billing run invoices ten subscribers. The steps build on each other: the
 * deposit needs the check's id, the refund needs the id that the card charge left behind, and the
 * last checks count everything done before.
 */
const gateways = await startGateways();
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const today = todayLocal();

/**
 * Stops the test at the first refused step and shows the server's answer, instead of letting it
 * surface later as a wrong balance.
 */
async function done(answer: Promise<{ status: number; body: any }>): Promise<any> {
  const { status, body } = await answer;
  assert.ok(status < 300, JSON.stringify(body));
  return body;
}

test('bank, receivables and the statements of ten subscribers are right after a busy day', async () => {
  await addGateways(books);
  const mails = await catchMail(books);
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  const account = (name: string) => accounts.find((each) => each.account_name === name)!.id;
  const [bank, waiting] = [account('Business Checking'), account('Undeposited Funds')];
  const meet = async (customer_name: string) =>
    (await done(books.post('/api/customers', { customer_name, email: 'guest@example.org' }))).id as number;
  const hotel = await meet('Harbour Hotel');
  const bill = async (unit_price: number) =>
    (await done(books.post('/api/invoices', { customer_id: hotel, invoice_date: today, items: [{ unit_price }] }))).id;

  // A check for two invoices, a card at the counter, a payment by link, and a cash sale.
  const [first, second, byCard, online] = [await bill(100), await bill(50), await bill(80), await bill(60)];
  // The parts use up the whole 150, so no unapplied money is left to disturb the hotel's balance.
  const check = await done(
    books.post(`/api/customers/${hotel}/payments`, {
      payment_date: today,
      payment_amount: 150,
      payment_method: 'Check',
      deposit_to_account_id: waiting,
      applications: [
        { invoice_id: first, amount_applied: 100 },
        { invoice_id: second, amount_applied: 50 },
      ],
    }),
  );
  const card = {
    customer_id: hotel,
    invoice_id: byCard,
    amount: 80,
    deposit_account_id: bank,
    payment_method_id: 'pm_1',
  };
  await done(books.post('/api/virtual-terminal/charge', card));
  await done(books.post(`/api/invoices/${online}/email`));
  // The link is taken from the mail as a guest would find it, which needs this to be the first
  // mail caught.
  const url = /https:\/\/pay\.example\/\d+/.exec(mails[0]!.part('text/plain').toString())![0];
  gateways.pay([...gateways.things.values()].find((thing) => thing.url === url)!.id);
  // Paying happens only at the gateway; this run brings the payment into the books, so it has to
  // follow.
  await syncStripeInvoicePayments();
  await done(
    books.post('/api/sales-receipts', { receipt_date: today, deposit_account_id: bank, items: [{ unit_price: 12 }] }),
  );

  // The check goes to the bank, half of the card goes back, and a return is credited.
  await done(books.post('/api/bank-deposits', { deposit_date: today, bank_account_id: bank, payment_ids: [check.id] }));
  const [paid] = (await books.get(`/api/invoices/${byCard}/payments`)).body;
  const { gateway_payment_id: gatewayPaymentId, gateway_provider: gatewayProvider } = paid;
  // Giving back 40 of 80 opens the invoice again by 40, while revenue and the fee of 2.62 stay as
  // they were.
  await done(books.post(`/api/invoices/${byCard}/refund`, { amount: 40, gatewayPaymentId, gatewayProvider }));
  await done(
    books.post(`/api/customers/${hotel}/credits`, { credit_amount: 15, credit_date: today, reason: 'Returned' }),
  );

  const plan = { plan_name: 'Newspaper', amount: 30, billing_interval: 'monthly' };
  const { id: plan_id } = (await done(books.post('/api/subscription-plans', plan))).plan;
  const subscribers: number[] = [];
  for (let number = 1; number <= 10; number += 1) subscribers.push(await meet(`Reader ${number}`));
  // With a start one month back, the single billing run below must give each reader exactly one
  // invoice of 30.
  for (const customer_id of subscribers)
    await done(books.post('/api/subscriptions', { customer_id, plan_id, start_date: addMonths(today, -1) }));
  await processSubscriptionBilling();

  const [cardFee, linkFee] = [2.62, 2.04];
  // Both sides meet at 587: bank 199.38, undeposited 57.96, receivable 325 and fees 4.66 against
  // sales of 602 less 15 for returns.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 150 + 80 - cardFee + 12 - 40,
    'Undeposited Funds': 60 - linkFee,
    'Accounts Receivable': 40 - 15 + 300,
    'Merchant Fees': cardFee + linkFee,
    'Sales Returns & Allowances': -15,
    'Sales Revenue': 290 + 12 + 300,
  });
  for (const customer of subscribers) {
    const statement = (await books.get(`/api/customers/${customer}/statement`)).body;
    assert.deepEqual([statement.entries.length, statement.balance], [1, 30]);
  }
  // Ledger lines and open items are added up in different ways, yet both must reach the reopened
  // 40 less the credit of 15.
  for (const type of ['activity', 'open'])
    assert.equal((await books.get(`/api/customers/${hotel}/statement?statement_type=${type}`)).body.balance, 25);
  // One mail for the invoice sent by hand, and ten more, as many as there are subscribers.
  assert.equal(mails.length, 11);
});
