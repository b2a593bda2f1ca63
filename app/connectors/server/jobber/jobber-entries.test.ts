/*
 * Feeds literal Jobber records through the normalizers and then the entry builders, and compares
 * what comes out with figures worked out by hand. A table of cases covers invoices, payments and
 * refunds; payouts and the reading of raw fields have tests of their own. The cases share one
 * mapping of small account ids, so an expected result can be read as role and amount. Nothing here
 * is posted: the builders' return values are the whole subject.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BuildResult } from '../runtime/connector.ts';
import { buildInvoiceEntry, buildPaymentEntry, buildPayoutEntry, buildRefundEntry } from './jobber-entries.ts';
import {
  normalizeClient,
  normalizeInvoice,
  normalizePayment,
  normalizePayout,
  normalizeRefundRecord,
  settlesViaJobberPayments,
} from './jobber-records.ts';

/**
 * The ids differ from each other, so a line on the wrong account shows up. There is no discount
 * account by default; 6 is left free for the case that adds one.
 */
const mapping = {
  revenue_account_id: 1,
  ar_account_id: 2,
  deposit_account_id: 3,
  tax_liability_account_id: 4,
  tip_liability_account_id: 5,
  clearing_account_id: 7,
  fee_expense_account_id: 8,
};
const options = { base_currency: 'USD', answers: {} };

/** By account, in whole units; the reason of a refusal; or null where nothing is posted. */
function outcomeOf(built: BuildResult): Record<number, number> | string | null {
  if (!built.ok) return built.reason;
  // An invoice with tips also yields a second entry for the tips alone, which this leaves out of
  // the comparison.
  const [entry] = built.entries;
  if (!entry) return null;
  // Keyed by account, so two lines on the same account would show only the last one. Debits are
  // positive and credits negative.
  return Object.fromEntries(entry.lines.map(({ account_id, cents }) => [account_id, cents / 100]));
}

test('invoices, payments and refunds balance from what they name, or are refused', () => {
  const invoice = (amounts: object, chosen: object = mapping, invoiceStatus = 'PAID') =>
    buildInvoiceEntry(normalizeInvoice({ id: 'i', invoiceNumber: 7, invoiceStatus, amounts })!, { ...chosen });
  const payment = (fields: object, chosen: object = mapping) =>
    buildPaymentEntry(normalizePayment({ id: 'p', amount: 150, ...fields })!, { ...chosen });
  // Jobber's refunds arrive negative here, while the expected lines rely on the normalizer having
  // dropped the sign. This type name doesn't begin with JobberPayments, so the money leaves the
  // bank account, 3.
  const refund = (fields: object) =>
    buildRefundEntry(
      normalizeRefundRecord({ id: 'r', amount: -40, __typename: 'RefundPaymentRecord', ...fields })!,
      mapping,
    );
  const full = { subtotal: 100, taxAmount: 5, tipsTotal: 5, total: 110 };
  const discounted = { subtotal: 100, discountAmount: 10, total: 90 };
  const { clearing_account_id: _, ...withoutClearing } = mapping;
  // The builders run while this table is made, so one that throws ends the test before any case
  // name is reported.
  const cases: [string, BuildResult, ReturnType<typeof outcomeOf>][] = [
    ['an invoice', invoice(full), { 2: 110, 1: -100, 4: -5, 5: -5 }],
    ['a draft', invoice(full, mapping, 'DRAFT'), null],
    ['a discount without an account', invoice(discounted), { 2: 90, 1: -90 }],
    ['a discount with one', invoice(discounted, { ...mapping, discount_account_id: 6 }), { 2: 90, 1: -100, 6: 10 }],
    ['a subtotal after its discount', invoice({ ...discounted, subtotal: 90 }), { 2: 90, 1: -90 }],
    ['parts below the total', invoice({ subtotal: 100, total: 110 }), 'unreconciled_invoice'],
    ['tips without an account', invoice(full, { ...mapping, tip_liability_account_id: null }), 'mapping_incomplete'],
    ['a card payment', payment({ __typename: 'JobberPaymentsCreditCardPaymentRecord' }), { 7: 150, 2: -150 }],
    ['a card at the own terminal', payment({ __typename: 'CreditCardPaymentRecord' }), { 3: 150, 2: -150 }],
    ['a bank payment without its type', payment({ paymentType: 'ACH_BANK_PAYMENT' }), { 7: 150, 2: -150 }],
    ['a payment that says nothing', payment({}), 'payment_route_unknown'],
    ['no clearing account', payment({ paymentType: 'JOBBER_PAYMENTS' }, withoutClearing), 'mapping_incomplete'],
    ['a refund', refund({}), { 1: 40, 3: -40 }],
    ['a refund with its tip', refund({ tipAmount: -4 }), { 1: 36, 5: 4, 3: -40 }],
    ['a refund with a surcharge', refund({ surchargeAmount: 2 }), 'refund_with_surcharge'],
  ];
  for (const [name, built, expected] of cases) assert.deepEqual(outcomeOf(built), expected, name);
});

test('a payout counts once it is on its way, in cents of the own currency', () => {
  const payout = { id: 'o', identifier: 'PO-1', status: 'PAID', currency: 'usd', created: '2026-03-04T01:00:00Z' };
  // 9680 net and 320 in fees make up the 10,000 gross, all in cents. An override of one amount
  // breaks that sum.
  const build = (fields: object) =>
    buildPayoutEntry(
      normalizePayout({ ...payout, grossAmount: 10_000, feeAmount: 320, netAmount: 9680, ...fields })!,
      mapping,
      options,
    );
  const built = build({});
  assert.ok(built.ok);
  // Without an arrival date the day of creation is used, cut from the text as it was sent.
  assert.deepEqual([built.entries[0]!.date, built.entries[0]!.payout!.netCents], ['2026-03-04', 9680]);
  assert.deepEqual(outcomeOf(build({ status: 'PENDING' })), null);
  // 9600 + 320 is 9920, which is 80 cents short of the gross.
  assert.deepEqual(outcomeOf(build({ netAmount: 9600 })), 'unbalanced');
  const foreign = build({ currency: 'CAD' });
  assert.match(foreign.ok ? '' : foreign.message, /^Payout PO-1 is in CAD but this company's books are in USD\./);
});

test('records are read as Jobber writes them', () => {
  // The two fields contradict each other on purpose: the type name has to win over the payment
  // type.
  assert.equal(
    settlesViaJobberPayments({ __typename: 'AchBankPaymentPaymentRecord', paymentType: 'JOBBER_PAYMENTS' }),
    false,
  );
  const jobs = { nodes: [{ id: 'a' }, { id: 'b' }] };
  // In UTC this moment is already 6 March, so converting the time zone would move the invoice to
  // the wrong day.
  const invoice = normalizeInvoice({ id: 'i', issuedDate: '2026-03-05T23:30:00-05:00', jobs })!;
  assert.deepEqual([invoice.date, invoice.job_id, invoice.job_ids], ['2026-03-05', null, ['a', 'b']]);
  // Just one of the two parts names an invoice, so that invoice can stand for the payment, and its
  // client is found through it.
  const split = [
    { amount: 80, invoice: { id: 'i', client: { id: 'c' } } },
    { amount: 20, quote: { id: 'q' } },
  ];
  const payment = normalizePayment({ id: 'p', allocations: split })!;
  assert.deepEqual([payment.invoice_id, payment.client_id], ['i', 'c']);
  const emails = [{ address: 'a@x.example' }, { address: 'b@x.example' }];
  const client = normalizeClient({ id: 'c', firstName: '', lastName: '', email: 'a@x.example', emails })!;
  assert.deepEqual([client.name, client.emails], [null, ['a@x.example', 'b@x.example']]);
  for (const read of [normalizeInvoice, normalizePayment, normalizePayout, normalizeRefundRecord, normalizeClient])
    assert.equal(read(null), null);
});
