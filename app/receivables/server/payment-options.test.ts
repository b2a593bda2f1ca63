/*
 * Checks, against a test server with a database, which payment options apply to an invoice and
 * what fee is calculated for it. Both tests share one company, which has no gateway until the
 * second test adds two.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { calculateProcessingFee, resolveInvoicePaymentOptions } from './payment-options.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();

test('an invoice decides how it is paid, and its customer what it leaves open', async () => {
  const { id } = (await books.post('/api/customers', { customer_name: 'Hotel' })).body;
  await query(
    `UPDATE customers SET default_restrict_payment_methods = 'card_only', default_pass_processing_fee = TRUE WHERE id = $1`,
    [id],
  );
  // False is a decision of the invoice and stands. A restriction in capitals or the text "true" is
  // no known value, so the customer decides. Without a customer, what is open stays null.
  const cases: [customer: number | null, restrict: unknown, passFee: unknown, expected: object][] = [
    [id, 'ach_only', false, { restrict: 'ach_only', passFee: false }],
    [id, 'ACH_ONLY', 'true', { restrict: 'card_only', passFee: true }],
    [null, 'all', null, { restrict: 'all', passFee: null }],
  ];
  for (const [customer, restrict, passFee, expected] of cases)
    assert.deepEqual(await resolveInvoicePaymentOptions(books.companyId, customer, restrict, passFee), expected);
  const stranger = await (await server.register()).createCompany();
  const nothing = { restrict: null, passFee: null };
  // The customer belongs to another company, so their defaults are not used.
  assert.deepEqual(await resolveInvoicePaymentOptions(stranger.companyId, id, null, null), nothing);
});

test('the fee follows the first active gateway, and the usual card rate where it says nothing', async () => {
  const fee = async (subtotal: number | string) => (await calculateProcessingFee(books.companyId, subtotal)).amount;
  // 2.9 percent of 100 plus 0.30 makes 3.20. An amount that is no number counts as zero and leaves
  // the flat part.
  assert.deepEqual([await fee(100), await fee(0), await fee('x')], [3.2, 0.3, 0.3]);
  await query(
    `INSERT INTO payment_gateway_settings (company_id, gateway_provider, is_active, default_fee_percentage, default_fee_flat)
     VALUES ($1, 'paypal', FALSE, 9, 9), ($1, 'stripe', TRUE, 3.5, NULL)`,
    [books.companyId],
  );
  // The inactive gateway is passed over although it was added first. 3.5 percent and the usual
  // 0.30 make 3.80, and the percentage of one cent rounds to nothing.
  assert.deepEqual([await fee(100), await fee('0.01')], [3.8, 0.3]);
});
