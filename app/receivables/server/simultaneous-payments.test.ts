// Many people take, correct, credit and deposit the same customers' money at once. Whatever is refused, the books agree.
import assert from 'node:assert/strict';
import test from 'node:test';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { Refusal } from '../../frame/server/refusal.ts';
import { journalTransaction } from '../../ledger/server/journal/balances.ts';
import { recordGatewayInvoicePayment } from './payments/gateway-payments.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const clients = 10;
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 25;

/** The same mixture in every run. */
let seed = 20_260_305;
function below(limit: number): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % limit;
}
const oneOf = <T>(items: readonly T[]): T => items[below(items.length)]!;

const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
const account = (name: string) => accounts.find((each) => each.account_name === name)!.id;
const [bank, waiting] = [account('Business Checking'), account('Undeposited Funds')];

const idsOf = async (text: string): Promise<number[]> =>
  (await query<{ id: number }>(text, [books.companyId])).rows.map((row) => row.id);

async function somePart(customer: number) {
  const { rows } = await query<{ id: number; open: number }>(
    `SELECT id, (total_amount - amount_paid)::float AS open FROM invoices
     WHERE customer_id = $1 AND total_amount > amount_paid AND status <> 'draft' ORDER BY random() LIMIT $2`,
    [customer, 1 + below(3)],
  );
  return rows.map(({ id, open }) => ({ invoice_id: id, amount_applied: below(2) ? open : Math.min(open, 7.5) }));
}

const sumOf = (applications: { amount_applied: number }[]) =>
  Math.round(applications.reduce((sum, each) => sum + each.amount_applied, 0) * 100) / 100;

const date = '2026-03-10';

/** What people do; most of it about the same few records. */
const steps: ((customer: number) => Promise<{ status: number; body: any } | undefined>)[] = [
  (customer) =>
    books.post('/api/invoices', { customer_id: customer, invoice_date: date, items: [{ unit_price: 10 + below(90) }] }),
  async (customer) => {
    const applications = await somePart(customer);
    return books.post(`/api/customers/${customer}/payments`, {
      payment_date: date,
      payment_amount: sumOf(applications) + oneOf([0, 0, 5]),
      deposit_to_account_id: oneOf([bank, waiting]),
      applications,
    });
  },
  async (customer) => {
    const ids = await idsOf('SELECT id FROM customer_payments WHERE company_id = $1 ORDER BY id DESC LIMIT 8');
    const applications = await somePart(customer);
    return ids.length === 0 ? undefined : books.put(`/api/payments/${oneOf(ids)}`, { applications });
  },
  async () => {
    const ids = await idsOf('SELECT id FROM customer_payments WHERE company_id = $1 ORDER BY id DESC LIMIT 8');
    return ids.length === 0 ? undefined : books.delete(`/api/customer-payments/${oneOf(ids)}`);
  },
  async (customer) => {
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
    const payment_ids = (await books.get('/api/payments/undeposited')).body.slice(0, 4).map((each: any) => each.id);
    const deposit = { deposit_date: date, bank_account_id: bank, payment_ids };
    const ids = await idsOf('SELECT id FROM bank_deposits WHERE company_id = $1 ORDER BY id DESC LIMIT 4');
    const path = `/api/bank-deposits/${ids.length > 0 ? oneOf(ids) : 0}`;
    return oneOf([
      () => books.post('/api/bank-deposits', deposit),
      () => books.put(path, deposit),
      () => books.delete(path),
    ])();
  },
  async (customer) => {
    const [application] = await somePart(customer);
    if (application) await bookCharge(application.invoice_id);
    return undefined;
  },
];

const charges = new Set<string>();

/** Gateways report some charges twice. */
async function bookCharge(invoiceId: number): Promise<void> {
  const gatewayTransactionId = `pi_${below(40)}`;
  const request = {
    companyId: books.companyId,
    invoiceId,
    amount: 12,
    paymentDate: date,
    depositAccountId: oneOf([bank, waiting]),
    fee: 0.65,
    feeAccountId: null,
    gatewayProvider: 'stripe' as const,
    gatewayTransactionId,
    method: 'Credit Card',
    reference: null,
    memo: null,
    userId: null,
  };
  charges.add(gatewayTransactionId);
  await journalTransaction((client) => recordGatewayInvoicePayment(client, request)).catch((error) => {
    charges.delete(gatewayTransactionId);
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
      assert.ok(answer.status < 500, JSON.stringify(answer.body));
      outcomes.set(answer.status, (outcomes.get(answer.status) ?? 0) + 1);
    }
  };
  await Promise.all(Array.from({ length: clients }, work));
  assert.ok((outcomes.get(200) ?? 0) + (outcomes.get(201) ?? 0) > clients * 5, JSON.stringify([...outcomes]));
  await checkReceivables(books.companyId);
  const booked = await query('SELECT FROM customer_payments WHERE gateway_transaction_id IS NOT NULL');
  assert.equal(booked.rowCount, charges.size);
});
