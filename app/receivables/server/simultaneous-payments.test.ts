// Many people take, correct, credit, refund and deposit the same customers' money at once, while the gateway answers late,
// twice or not at all. Whatever is refused, the books agree, and no charge is lost or booked twice.
import assert from 'node:assert/strict';
import test from 'node:test';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { Refusal } from '../../frame/server/refusal.ts';
import { journalTransaction } from '../../ledger/server/journal/balances.ts';
import { settleOpenCharges } from './gateways/open-charges.ts';
import { recordGatewayInvoicePayment } from './payments/gateway-payments.ts';
import { settleOpenRefunds } from './refunds/gateway-refunds.ts';

/**
 * Lets ten clients draw random steps on two customers of one company while the gateway misbehaves,
 * and then checks the books. All clients share the company, the random numbers and the test
 * gateway, whose list of things is the record that the books are compared with. After the crowd
 * stops, the gateway answers normally again, open charges and refunds are settled, and what is
 * still unbooked is applied, with checks after each stage.
 */
const gateways = await startGateways();
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const clients = 10;
/**
 * Without the variable each client takes 25 steps, 250 in all; a value of 4 makes it 100 each.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 25;

/**
 * The clients share this one generator, so who gets which number depends on how their steps
 * interleave, and the random order in somePart does not come from it.
 */
const below = randomNumbers(20_260_305);
/**
 * The list must not be empty, so callers look at the length first. Repeating an item makes it
 * likelier: of 0, 0 and 5, the 5 comes once in three draws.
 */
const oneOf = <T>(items: readonly T[]): T => items[below(items.length)]!;

const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
const account = (name: string) => accounts.find((each) => each.account_name === name)!.id;
const { stripe } = await addGateways(books);
const [bank, waiting] = [account('Business Checking'), account('Undeposited Funds')];

const idsOf = async (text: string): Promise<number[]> =>
  (await query<{ id: number }>(text, [books.companyId])).rows.map((row) => row.id);

/**
 * Picks up to three open invoices and pays each in full or by at most 7.5: an open 40 gives 40 or
 * 7.5, an open 5 gives 5 either way. Nothing is locked, so another client may pay the same invoice
 * before the request arrives. A customer without open invoices gives an empty list.
 */
async function somePart(customer: number) {
  const { rows } = await query<{ id: number; open: number }>(
    `SELECT id, (total_amount - amount_paid)::float AS open FROM invoices
     WHERE customer_id = $1 AND total_amount > amount_paid AND status <> 'draft' ORDER BY random() LIMIT $2`,
    [customer, 1 + below(3)],
  );
  return rows.map(({ id, open }) => ({ invoice_id: id, amount_applied: below(2) ? open : Math.min(open, 7.5) }));
}

/**
 * Rounds to cents, because adding fractions can leave a sum a hair beside the amount meant.
 */
const sumOf = (applications: { amount_applied: number }[]) =>
  Math.round(applications.reduce((sum, each) => sum + each.amount_applied, 0) * 100) / 100;

const date = '2026-03-10';

/** What people do; most of it about the same few records. */
const steps: ((customer: number) => Promise<{ status: number; body: any } | undefined>)[] = [
  (customer) =>
    books.post('/api/invoices', { customer_id: customer, invoice_date: date, items: [{ unit_price: 10 + below(90) }] }),
  async (customer) => {
    const applications = await somePart(customer);
    // The occasional extra 5 leaves money that belongs to no invoice yet.
    return books.post(`/api/customers/${customer}/payments`, {
      payment_date: date,
      payment_amount: sumOf(applications) + oneOf([0, 0, 5]),
      deposit_to_account_id: oneOf([bank, waiting]),
      applications,
    });
  },
  async (customer) => {
    // These are payments of the whole company, so the one drawn may belong to the other customer
    // than the invoices do.
    const ids = await idsOf('SELECT id FROM customer_payments WHERE company_id = $1 ORDER BY id DESC LIMIT 8');
    const applications = await somePart(customer);
    return ids.length === 0 ? undefined : books.put(`/api/payments/${oneOf(ids)}`, { applications });
  },
  async () => {
    const ids = await idsOf('SELECT id FROM customer_payments WHERE company_id = $1 ORDER BY id DESC LIMIT 8');
    return ids.length === 0 ? undefined : books.delete(`/api/customer-payments/${oneOf(ids)}`);
  },
  async (customer) => {
    // At least half of the credits name no invoice; the others name one that was open a moment
    // ago.
    const invoice_id = oneOf([null, (await somePart(customer))[0]?.invoice_id ?? null]);
    const memo = { credit_amount: 5 + below(30), credit_date: date, reason: 'Returned', invoice_id };
    return books.post(`/api/customers/${customer}/credits`, memo);
  },
  async (customer) => {
    const [application] = await somePart(customer);
    const credits = (await books.get(`/api/customers/${customer}/credits`)).body;
    if (credits.length === 0 || !application) return undefined;
    const path = `/api/customers/${customer}/credits/${oneOf<any>(credits).id}`;
    return below(3) === 0 ? books.post(`${path}/void`, {}) : books.post(`${path}/apply`, application);
  },
  async () => {
    // The list is read before the deposit is sent, so two clients can try to deposit the same
    // payments.
    const payment_ids = (await books.get('/api/payments/undeposited')).body.slice(0, 4).map((each: any) => each.id);
    const deposit = { deposit_date: date, bank_account_id: bank, payment_ids };
    const ids = await idsOf('SELECT id FROM bank_deposits WHERE company_id = $1 ORDER BY id DESC LIMIT 4');
    const path = `/api/bank-deposits/${ids.length > 0 ? oneOf(ids) : 0}`;
    // The choices are functions so that only the drawn request is sent; plain calls in the list
    // would send all three.
    return oneOf([
      () => books.post('/api/bank-deposits', deposit),
      () => books.put(path, deposit),
      () => books.delete(path),
    ])();
  },
  async (customer) => {
    const applications = await somePart(customer);
    return books.post(`/api/customers/${customer}/payments`, {
      payment_date: date,
      payment_amount: sumOf(applications),
      deposit_to_account_id: oneOf([bank, waiting]),
      applications,
      process_gateway: true,
      gateway_id: stripe,
      payment_method_id: 'pm_good',
    });
  },
  async () => {
    // Takes only payments charged through the card step; the ids that bookCharge makes up begin
    // differently.
    const { rows } = await query<{ invoice_id: number; gateway_payment_id: string }>(
      `SELECT invoice_id, gateway_payment_id FROM invoice_payment_rows
       WHERE company_id = $1 AND gateway_payment_id LIKE 'pi%' ORDER BY id DESC LIMIT 5`,
      [books.companyId],
    );
    if (rows.length === 0) return undefined;
    const { invoice_id, gateway_payment_id: gatewayPaymentId } = oneOf(rows);
    const refund = { amount: 1 + below(9), reason: 'other', gatewayPaymentId, gatewayProvider: 'stripe' };
    return books.post(`/api/invoices/${invoice_id}/refund`, refund);
  },
  (customer) =>
    books.post(`/api/customers/${customer}/refunds`, {
      refund_date: date,
      refund_amount: 1 + below(6),
      refund_from_account_id: bank,
    }),
  async (customer) => {
    const [application] = await somePart(customer);
    // This books directly and not over HTTP, so there is no status to count and the step returns
    // nothing.
    if (application) await bookCharge(application.invoice_id);
    return undefined;
  },
];

/** Charges that were made outside; gateways report some of them twice. */
async function bookCharge(invoiceId: number): Promise<void> {
  // With only 40 different transaction ids the same charge comes again, perhaps for another
  // invoice or account, and must not be booked twice.
  const request = {
    companyId: books.companyId,
    invoiceId,
    amount: 12,
    paymentDate: date,
    depositAccountId: oneOf([bank, waiting]),
    fee: 0.65,
    feeAccountId: null,
    gatewayProvider: 'stripe' as const,
    gatewayTransactionId: `cs_outside_${below(40)}`,
    method: 'Credit Card',
    reference: null,
    memo: null,
    userId: null,
  };
  // A refusal is a valid outcome here; any other error has to fail the test.
  await journalTransaction((client) => recordGatewayInvoicePayment(client, request)).catch((error) => {
    if (!(error instanceof Refusal)) throw error;
  });
}

test('invoices, customers, bank and undeposited money agree after many people worked at once', async () => {
  const customers: number[] = [];
  for (const customer_name of ['Hotel', 'Inn'])
    customers.push((await books.post('/api/customers', { customer_name })).body.id);
  const outcomes = new Map<number, number>();
  const work = async () => {
    for (let step = 0; step < stepsEach; step += 1) {
      const answer = await oneOf(steps)(oneOf(customers));
      if (!answer) continue;
      // Refusals in the 400s are fine when people collide, and 502 is allowed because the gateway
      // fails on purpose. Any other server error ends the test.
      assert.ok(answer.status < 500 || answer.status === 502, JSON.stringify(answer.body));
      outcomes.set(answer.status, (outcomes.get(answer.status) ?? 0) + 1);
    }
  };
  // Half of the draws leave the gateway alone; late, lost and down get a sixth each.
  gateways.fate = () => oneOf([undefined, undefined, undefined, 'late', 'lost', 'down']);
  await letCrowdWork(clients, work, () => (chargedCards().length > 5 ? [] : ['charge a card']));
  // If nearly everything were refused, the books would agree without proving much, so more than 50
  // requests must have succeeded.
  assert.ok((outcomes.get(200) ?? 0) + (outcomes.get(201) ?? 0) > clients * 5, JSON.stringify([...outcomes]));
  await checkReceivables(books.companyId);

  // Settling asks the gateway again, so its failures must end first.
  gateways.fate = () => undefined;
  // Moves the records back in time, so that settling meets charges and refunds that no longer look
  // just made.
  await query("UPDATE gateway_charges SET created_at = created_at - interval '5 minutes'");
  await query("UPDATE payment_refunds SET refunded_at = refunded_at - interval '5 minutes'");
  await settleOpenCharges();
  await settleOpenRefunds();
  await checkReceivables(books.companyId);
  await checkCharges();

  // What the books refused at that moment is recorded once people ask for it.
  const unbooked = await books.post('/api/review-repair/apply', { category: 'portal_payment_unbooked', all: true });
  assert.deepEqual(unbooked.body.skipped, []);
  assert.deepEqual(await idsOf('SELECT id FROM gateway_payments_unbooked WHERE company_id = $1'), []);
  await checkReceivables(books.companyId);
  // The list of unbooked charges is empty by now, so customer payments alone must match the
  // gateway.
  await checkCharges();
});

const chargedCards = () =>
  [...gateways.things.values()].filter((thing) => thing.id.startsWith('pi_') && thing.status === 'succeeded');

/** What the gateway took and gave back is what the books and the list of unbooked charges say. */
async function checkCharges(): Promise<void> {
  // UNION ALL keeps duplicates, so a charge that stands both in the payments and in the unbooked
  // list shows up twice and fails the comparison. The books hold dollars and the gateway cents:
  // 57.50 becomes 5750.
  const { rows: charges } = await query<{ id: string; cents: number }>(
    `SELECT gateway_transaction_id AS id, (base_currency_amount * 100)::integer AS cents FROM customer_payments
     WHERE gateway_transaction_id LIKE 'pi%'
     UNION ALL
     SELECT gateway_transaction_id, (amount * 100)::integer FROM gateway_payments_unbooked`,
  );
  assert.deepEqual(
    charges.map(({ id, cents }) => `${id} ${cents}`).toSorted(),
    chargedCards()
      .map(({ id, amount }) => `${id} ${amount}`)
      .toSorted(),
  );
  // Only refunds with a ledger transaction count, so one that the gateway made but the books did
  // not post is noticed.
  const { rows: refunds } = await query<{ id: string }>(
    'SELECT gateway_refund_id AS id FROM payment_refunds WHERE transaction_id IS NOT NULL',
  );
  assert.deepEqual(
    refunds.map(({ id }) => id).toSorted(),
    [...gateways.things.keys()].filter((id) => id.startsWith('re_')).toSorted(),
  );
}
