/*
 * Checks that a card payment taken on an invoice is neither booked twice nor left hanging when
 * Stripe's payout arrives. One server, one relay and one owner serve the file, while a new company
 * for each case keeps the balances apart. A case pays the invoice through the gateway, repeats
 * that payment as a charge at the relay, and then alternates refunds, payouts and syncs. The
 * expected balances are the same wherever the payment lay before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { connectShop } from '../../../../tools/testing/shop-records.ts';

await startGateways();
const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

/** Where the payment lies when Stripe pays it out. */
const ways = [
  { name: 'waits in Undeposited Funds', to: 'Undeposited Funds' },
  { name: 'was taken to the bank by hand', to: 'Undeposited Funds', isDeposited: true },
  { name: 'was booked straight to the bank', to: 'Business Checking' },
];

for (const { name, to, isDeposited } of ways)
  test(`a payout brings an invoice's payment that ${name}, less what was paid back before and after`, async () => {
    const books = await owner.createCompany();
    const { stripe } = await addGateways(books);
    const { shop, bankId } = await connectShop(books, relay);
    const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
    const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id;
    const invoice = { customer_id: customer, invoice_date: '2026-12-20', items: [{ unit_price: 100 }] };
    const { id: invoice_id } = (await books.post('/api/invoices', invoice)).body;
    const paid = await books.post(`/api/customers/${customer}/payments`, {
      payment_date: '2026-12-21',
      payment_amount: 100,
      deposit_to_account_id: accounts.find((account) => account.account_name === to)!.id,
      applications: [{ invoice_id, amount_applied: 100 }],
      process_gateway: true,
      gateway_id: stripe,
      payment_method_id: 'pm_good',
    });
    const payment_intent = paid.body.gateway_transaction_id;
    // The payment's own gateway id goes on the charge, which ties the money at Stripe to the
    // payment already in the books.
    const charge = shop.charge('2026-12-21', 10_000, { payment_intent, metadata: { corvanta: '1' } });
    const refund = async (day: string, amount: number) => {
      const asked = { amount, gatewayPaymentId: payment_intent, gatewayProvider: 'stripe' };
      assert.equal((await books.post(`/api/invoices/${invoice_id}/refund`, asked)).status, 200);
      const refunds = (await books.get(`/api/invoices/${invoice_id}/refunds`)).body as any[];
      // The route doesn't promise an order, and the second call finds two refunds, so the highest
      // id picks the one just made.
      const { gateway_refund_id } = refunds.toSorted((a, b) => b.id - a.id)[0];
      // The books take dollars and the relay takes cents: 40 becomes 4000.
      shop.refundCharge(day, charge, amount * 100, gateway_refund_id);
    };
    const sync = async () => {
      const { body } = await books.post('/api/integrations/connections/refresh');
      assert.deepEqual([body.sync.skipped, body.sync.failed], [0, 0]);
    };

    await refund('2026-12-22', 40);
    if (isDeposited) {
      const deposit = { deposit_date: '2026-12-22', bank_account_id: bankId, payment_ids: [paid.body.id] };
      assert.equal((await books.post('/api/bank-deposits', deposit)).status, 201);
    }
    // 100.00 less the fee of 3.20 and the 40.00 paid back before the payout.
    assert.equal(shop.payOutStripe('2026-12-23'), 5680);
    await sync();
    await refund('2026-12-24', 10);
    shop.charge('2026-12-24', 5000);
    // The new charge brings 50.00 less 1.75, and the later refund takes 10.00 of it: 38.25.
    assert.equal(shop.payOutStripe('2026-12-26'), 3825);
    await sync();
    // The bank holds 56.80 + 38.25. Both refunds reopen 50.00 of the invoice, whose revenue stays
    // at 100.00. Services is the charge without an invoice. Undeposited Funds must be gone from
    // the list.
    assert.deepEqual(await readBalances(books.companyId), {
      'Business Checking': 95.05,
      'Accounts Receivable': 50,
      'Sales Revenue': 100,
      Services: 50,
      'Bank Charges': 1.75,
      'Merchant Fees': 3.2,
    });
    await checkReceivables(books.companyId);

    // Nobody here hears of what is paid back at Stripe's own page.
    shop.refundCharge('2026-12-27', charge, 500, 're_elsewhere');
    // Repeated passes must still leave a single issue.
    for (let pass = 0; pass < 3; pass += 1) await books.post('/api/integrations/connections/refresh');
    const { issues } = (await books.get('/api/integrations/stripe/issues')).body;
    assert.deepEqual(
      issues.map((issue: any) => issue.error_message.slice(0, 57)),
      ['Somebody has paid $5.00 back at Stripe (re_elsewhere), of'],
    );
  });
