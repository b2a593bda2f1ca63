/*
 * Follows Stripe payouts and late shop orders from the relay into the books, and checks what is
 * left in the bank, in clearing and in fees. Each test opens its own company with connected shops,
 * makes sales and payouts at the relay, runs the passes, and compares balances or issues. Sales
 * enter clearing at their full amount, and the fees leave it with the payout. The server and the
 * relay are shared by the tests, so a test that makes the relay fail for one shop also has to
 * bring it back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { connectShop } from '../../../../tools/testing/shop-records.ts';
import { stageBankLines } from '../../../banking/server/staging/stage-lines.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { connectors } from '../connectors.ts';
import { runSyncPass } from '../runtime/passes.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

/**
 * Passes run one after another, so that each connector sees what those before it have booked.
 */
const syncAll = async () => {
  for (const connector of connectors) await runSyncPass(connector, 'auto');
};

async function openShop() {
  const books = await owner.createCompany();
  const connected = await connectShop(books, relay);
  // Both helpers ask again at every call, so a test can compare the state before and after a step.
  // An account without a balance comes out as undefined, not 0.
  const skipped = async () =>
    (await books.get('/api/integrations/stripe/issues')).body.issues.map((item: any) => item.error_message);
  const balances = async () => {
    const all = await readBalances(books.companyId);
    return { bank: all['Business Checking'], clearing: all['Stripe Clearing'], fees: all['Bank Charges'] };
  };
  return { books, ...connected, skipped, balances };
}

test('a payout that came back is in the bank twice, and the next one brings its money', async () => {
  const { shop, balances } = await openShop();
  shop.charge('2026-12-20', 10_000);
  const sent = shop.payOutStripe('2026-12-22', { status: 'failed' });
  await syncAll();
  // The payout of 96.80 went to the bank and came back, so the bank is even and clearing holds the
  // money again. The fee of 3.20 stays booked.
  assert.deepEqual(await balances(), { bank: undefined, clearing: 96.8, fees: 3.2 });
  // The relay serves the whole file, and this is the first test to pay out, so the first payout
  // found is its own.
  const [payout] = [...relay.records.values()].filter((record) => record.object === 'payout');
  // Puts the returned money back into the Stripe balance. Without it the next payout would have
  // nothing to bring.
  shop.moveStripeBalance('payout_failure', sent, { source: payout });
  shop.payOutStripe('2026-12-24');
  await syncAll();
  assert.deepEqual(await balances(), { bank: 96.8, clearing: undefined, fees: 3.2 });
});

test('what has no sale stays in clearing, and the entry names it', async () => {
  const { books, shop, balances } = await openShop();
  shop.charge('2026-12-20', 10_000);
  // The 50.00 have no sale to be set against, but the 15.00 on top are a plain fee. The payout is
  // 96.80 − 65.00 − 2.00 = 29.80.
  shop.moveStripeBalance('adjustment', -5000, { fee: 1500, net: -6500, description: 'Chargeback withdrawal' });
  shop.moveStripeBalance('stripe_fee', -200, { description: 'Radar' });
  shop.payOutStripe('2026-12-22');
  await syncAll();
  // Fees of the charge, of the dispute and of Stripe itself.
  assert.deepEqual(await balances(), { bank: 29.8, clearing: 50, fees: 20.2 });
  const { rows } = await query(
    "SELECT description FROM transactions WHERE company_id = $1 AND description LIKE '%payout%'",
    [books.companyId],
  );
  // The amount is written with a true minus sign, not a hyphen.
  assert.match(rows[0].description, /still on the clearing account: Chargeback withdrawal −\$50\.00/);
});

test('a payout that names nothing books the fees of what was waiting', async () => {
  const { shop, balances } = await openShop();
  shop.sellOnline('2026-12-20', 10_000, 0);
  shop.charge('2026-12-20', 5000);
  // Without its list of balance transactions the payout can't say which payments it covers.
  shop.payOutStripe('2026-12-22', { automatic: false, balance_transactions: undefined });
  await syncAll();
  // Waiting were 108.00, tax included, and 50.00, with fees of 3.43 and 1.75. Together they
  // explain the payout of 152.82 to the cent, so clearing ends empty.
  assert.deepEqual(await balances(), { bank: 152.82, clearing: undefined, fees: 5.18 });
});

test('a payout that the bank feed has brought already is recorded when somebody says so', async () => {
  const { books, bankId, shop, skipped, balances } = await openShop();
  shop.charge('2026-12-20', 10_000);
  const cents = shop.payOutStripe('2026-12-22');
  const source = { type: 'csv' as const, ledgerAccountId: bankId };
  const line = { date: '2026-12-24', cents, description: 'STRIPE TRANSFER' };
  // The bank's line is two days later than the payout and has the same amount.
  const { stagedIds } = await transaction((client) => stageBankLines(client, books.companyId, source, [line]));
  const [account] = (await books.get('/api/accounts')).body.filter((each: any) => each.account_name === 'Services');
  // Accepting the line under Services books the deposit as income, with no link to the payout.
  await books.patch(`/api/transaction-matching/pending/${stagedIds[0]}`, { assigned_account_id: account.id });
  const accepted = { action: 'accept', pending_transaction_ids: stagedIds };
  assert.equal((await books.post('/api/transaction-matching/confirm', accepted)).status, 200);
  await syncAll();
  assert.deepEqual(await skipped(), [
    'The bank feed has brought a deposit of $96.80 already, accepted as "STRIPE TRANSFER" on 2026-12-24. If that is this payout, undo it there first. Retry records the payout all the same.',
  ]);
  // The bank's 96.80 come from the feed alone. The sale still waits in clearing at its full
  // 100.00, and its fee isn't booked until the payout is.
  assert.deepEqual(await balances(), { bank: 96.8, clearing: 100, fees: undefined });
  const [{ id }] = (await books.get('/api/integrations/stripe/issues')).body.issues;
  // The undo has to come before the retry, which records the payout regardless: otherwise the bank
  // would show the 96.80 twice.
  await books.post(`/api/transaction-matching/undo/${stagedIds[0]}`);
  await books.post(`/api/integrations/issues/${id}/retry`);
  await syncAll();
  assert.deepEqual(await balances(), { bank: 96.8, clearing: undefined, fees: 3.2 });
});

test('an order that comes after its payment, in a closed month, corrects it on the first open day', async () => {
  const { books, shop } = await openShop();
  const { companyId } = books;
  // The shop is slower than the payment service.
  relay.fate = (_, { connection_refs }) =>
    connection_refs?.includes(shop.references.woocommerce) ? 'down' : undefined;
  // Goods of 100.00 and shipping of 10.00 with 8% tax on both make 118.80.
  const order = shop.sellOnline('2026-12-20', 10_000, 1000);
  shop.refundCharge(
    '2026-12-21',
    [...relay.records.values()].find((each) => each.payment_intent === order.transaction_id)!,
    2700,
  );
  await syncAll();
  // With no order to divide it, the payment is booked whole as Services: 118.80 less the 27.00
  // paid back.
  assert.deepEqual((await readBalances(companyId)).Services, 91.8);
  // Closes the books through the day of the sale before its order comes in.
  await query("UPDATE companies SET lock_date = '2026-12-20' WHERE id = $1", [companyId]);
  relay.fate = () => undefined;
  await syncAll();
  const { 'Sales Revenue': sales, Services: services, 'Sales Tax Payable': tax } = await readBalances(companyId);
  // The order splits 118.80 into 110.00 and 8.80 of tax. The refund of 27.00 takes back 25.00 and
  // 2.00 of them.
  assert.deepEqual({ sales, services, tax }, { sales: 85, services: undefined, tax: 6.8 });
  // Its refund of the day after takes its share of the tax back.
  const { rows } = await query(
    "SELECT transaction_date, description FROM transactions WHERE company_id = $1 AND description LIKE '%tax and shipping%'",
    [companyId],
  );
  assert.deepEqual(rows, [
    {
      transaction_date: '2026-12-21',
      description:
        'WooCommerce order #1001: tax and shipping. Originally dated 2026-12-20; posted 2026-12-21, the first open day after it',
    },
  ]);
});

test('an order over another amount than its payment is left to people, who are told of it', async () => {
  const { books, shop, balances } = await openShop();
  relay.fate = (_, { connection_refs }) =>
    connection_refs?.includes(shop.references.woocommerce) ? 'down' : undefined;
  const order = shop.sellOnline('2026-12-20', 10_000, 0);
  await syncAll();
  relay.fate = () => undefined;
  // Notices of an order that is not paid yet come along, and once more later. They must not hide what became of the paid one.
  Object.assign(order, { total: '98.00', line_items: [{ total: '90.00' }] });
  // The changed order now says 98.00, while the payment was booked at 108.00 in the first pass.
  await syncAll();
  relay.report(shop.references.woocommerce, 'order.created', { order: { ...order, status: 'pending' } });
  await syncAll();
  const { issues } = (await books.get('/api/integrations/woocommerce/issues')).body;
  assert.deepEqual(
    issues.map((issue: any) => issue.error_message),
    [
      "WooCommerce order #1001 is over $98.00, but its payment is in your books with $108.00. Divide that entry yourself: its tax and shipping can't be told from this order.",
    ],
  );
  // Nothing was corrected by itself: the payment is still in clearing as it was booked.
  assert.equal((await balances()).clearing, 108);
});
