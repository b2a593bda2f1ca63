// Twenty people pay the same five invoices through several links, by card and PayPal, in parts and whole. Cards are declined,
// confirmed late or never, answers get lost, and requests end halfway as if the server had been killed. Whatever happens, no
// invoice takes more than it owed, and each charge is one payment in the books or one line of the list.
import assert from 'node:assert/strict';
import test from 'node:test';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { callerWith } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';
import { settleOpenCharges } from '../../../receivables/server/gateways/open-charges.ts';

// Set before gateways and server start, so that whatever reads it from then on finds two seconds.
// The crowd loses answers on purpose and would otherwise wait for them.
process.env.GATEWAY_TIMEOUT_MS = '2000';
const gateways = await startGateways();
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const visitor = callerWith(server.url);
const below = randomNumbers(20_270_102);
/**
 * Relies on `below(n)` giving a whole number from 0 to n - 1. An entry listed several times is
 * drawn more often, which is how the lists below set their odds.
 */
const oneOf = <T>(items: readonly T[]): T => items[below(items.length)]!;
/**
 * Six steps for each visitor by default; SURVIVAL_ROUNDS=10 makes it 60.
 */
const stepsEach = Number(process.env.SURVIVAL_ROUNDS ?? 1) * 6;

const customers = ['Anna', 'Boris', 'Chiara', 'Dimitri', 'Elena'];
const links: { customer: string; number: string; path: string }[] = [];
await addGateways(books);
for (const customer of customers) {
  const customer_id = (await books.post('/api/customers', { customer_name: customer })).body.id;
  const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ unit_price: 200 }] };
  const { id, invoice_number: number } = (await books.post('/api/invoices', invoice)).body;
  // Three links for each of the five invoices, 15 in all, so that visitors meet on one invoice
  // through different tokens.
  for (let count = 0; count < 3; count += 1) {
    const { token } = (await books.post(`/api/invoices/${id}/generate-payment-link`)).body;
    links.push({ customer, number, path: `/api/public/payment-portal/${token}` });
  }
}

const outcomes = new Map<string, number>();
const note = (outcome: string) => void outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);

async function payByCard(path: string, amount: number): Promise<void> {
  // One key for the whole call, including the retries with another card. If an earlier attempt did
  // go through and just its answer was lost, the key ties the retry to it.
  const request_key = `key-${below(1_000_000_000)}`;
  const pay = (stripePaymentMethodId: string) =>
    visitor.post(`${path}/pay`, { amount, stripePaymentMethodId, request_key });
  // Three of five draws need a confirmation, the path with the most places to stop halfway.
  const card = oneOf(['pm_good', 'pm_bad', 'pm_asks', 'pm_asks', 'pm_asks']);
  let answer = await pay(card);
  if (answer.status === 402) {
    note('asked to confirm');
    // One in three walks away at this point and leaves an open charge behind, which
    // `settleOpenCharges` has to deal with later.
    if (below(3) === 0) return;
    // The bank agrees in three of four cases. The second request with the same card and key then
    // learns how it went.
    gateways.answerBank(answer.body.client_secret, below(4) > 0);
    answer = await pay(card);
  }
  // Who got no answer, or a refusal, tries again with another card.
  for (let retry = 0; retry < 2 && answer.status !== 200; retry += 1) answer = await pay('pm_good');
  note(
    answer.status === 200 ? 'paid by card' : answer.body.declined ? 'declined' : `card refused with ${answer.status}`,
  );
  // Refusals are fine in this crowd, but a status outside the list, such as 500, means that the
  // server did not expect the situation.
  assert.ok([200, 400, 402, 409, 429, 502].includes(answer.status), JSON.stringify(answer.body));
}

async function payByPaypal(path: string, amount: number): Promise<void> {
  const order = await visitor.post(`${path}/paypal-order`, { amount });
  if (order.status !== 200) return note('order refused');
  const capture = () => visitor.post(`${path}/paypal-capture`, { order_id: order.body.order_id });
  // `below(3)` is 0 once in three times, and then two captures of the same order race each other.
  const [answer] = await Promise.all(below(3) ? [capture()] : [capture(), capture()]);
  note(answer.status === 200 ? 'paid by PayPal' : 'PayPal refused');
  assert.ok([200, 400, 409, 429, 502].includes(answer.status), JSON.stringify(answer.body));
}

async function work(): Promise<void> {
  for (let step = 0; step < stepsEach; step += 1) {
    const { customer, number, path } = oneOf(links);
    const page = await visitor.get(path);
    const others = customers.filter((name) => name !== customer);
    // The page must show the invoice of its own link and no other customer's name, even while all
    // the others are being served.
    assert.ok(
      page.body.invoice.invoice_number === number && !others.some((name) => JSON.stringify(page.body).includes(name)),
    );
    const owed = Number(page.body.invoice.balance_due);
    // A visitor who meets a paid invoice stops altogether, whatever steps are left.
    if (owed === 0) return;
    // With 200 owed this draws 200, 35 or 12.50, the last twice as often; with 10 owed it is 10 in
    // each case. Others may pay in the meantime, so the amount can be too high on arrival.
    const amount = oneOf([owed, Math.min(owed, 35), Math.min(owed, 12.5), Math.min(owed, 12.5)]);
    await oneOf([payByCard, payByCard, payByPaypal])(path, amount);
    // Whoever waits for minutes here would be a test that does.
    await query('DELETE FROM attempt_counters');
  }
}

/** What the gateways have taken, by the number of the invoice, and under which ids. */
function readTaken(): { sums: Map<string, number>; ids: string[] } {
  // Goes by what the gateways hold, not by the answers of the server, since an answer may have
  // been lost after the money was taken.
  const taken = [...gateways.things.values()].flatMap((thing) => {
    if (thing.id.startsWith('pi_') && thing.status === 'succeeded')
      return [{ id: thing.id, number: thing.description.replace('Invoice ', ''), cents: thing.amount }];
    // Only PayPal orders have purchase units. An unfinished Stripe payment comes here as well,
    // finds none and is left out, as is an order without a capture.
    const unit = thing.purchase_units?.[0];
    const capture = unit?.payments?.captures[0];
    if (!capture) return [];
    const number = unit.description.replace('Invoice ', '');
    // Stripe's amounts are in cents already, PayPal's are decimal text. Rounding is needed because
    // 1.15 * 100 gives 114.99999999999999.
    return [{ id: capture.id, number, cents: Math.round(Number(unit.amount.value) * 100) }];
  });
  const sums = new Map<string, number>();
  for (const { number, cents } of taken) sums.set(number, (sums.get(number) ?? 0) + cents);
  return { sums, ids: taken.map(({ id }) => id).toSorted() };
}

test('no invoice takes more than it owed, and no charge is lost or booked twice', async () => {
  gateways.cards = { pm_bad: 'declined', pm_asks: 'confirm' };
  // Requests for a PayPal access token always work. Of the others four in seven do; the rest are
  // answered late, lost or refused, one in seven each.
  gateways.fate = ({ path }) =>
    path.includes('oauth2') ? undefined : oneOf([undefined, undefined, undefined, undefined, 'late', 'lost', 'down']);
  const wanted = ['paid by card', 'paid by PayPal', 'asked to confirm'];
  // The function names the outcomes still missing, so a run in which nobody paid by card, say,
  // does not pass for a full one.
  await letCrowdWork(20, work, () => wanted.filter((outcome) => !outcomes.has(outcome)));
  // No more than 20,000 cents, the 200 of an invoice. The outcomes are printed on failure, to show
  // what the crowd had done.
  const check = () => {
    const { sums } = readTaken();
    for (const [number, cents] of sums)
      assert.ok(cents <= 20_000, `${number} has taken ${cents}: ${JSON.stringify([...outcomes])}`);
  };
  check();

  gateways.fate = () => undefined;
  // Makes the open charges look five minutes old, so that they count as left behind without the
  // test having to wait.
  await query("UPDATE gateway_charges SET created_at = created_at - interval '5 minutes' WHERE settled_at IS NULL");
  await settleOpenCharges();
  // Whoever comes now finds what others have left behind, and pays the rest.
  for (const { path } of links) {
    // The balance is read anew for each link. Once the first of an invoice's three links has paid
    // the rest, the other two find 0 and send nothing.
    const owed = Number((await visitor.get(path)).body.invoice.balance_due);
    if (owed > 0) await visitor.post(`${path}/pay`, { amount: owed, stripePaymentMethodId: 'pm_good' });
  }
  check();
  const { sums, ids } = readTaken();
  // Exactly 200 for each invoice, neither more nor less. An invoice without any payment would make
  // the list shorter and fail, too.
  assert.deepEqual(
    [...sums.values()],
    customers.map(() => 20_000),
    JSON.stringify([...outcomes]),
  );
  // UNION ALL keeps duplicates. A charge that is both booked and listed, or booked twice, thus
  // gives one id too many, which a plain UNION would hide.
  const { rows } = await query<{ id: string }>(
    `SELECT gateway_transaction_id AS id FROM customer_payments WHERE company_id = $1
     UNION ALL
     SELECT gateway_transaction_id FROM gateway_payments_unbooked WHERE company_id = $1`,
    [books.companyId],
  );
  // Both lists are sorted, so they match only if each charge at the gateways has one row here and
  // each row has its charge.
  assert.deepEqual(rows.map(({ id }) => id).toSorted(), ids);
  await checkReceivables(books.companyId);
});
