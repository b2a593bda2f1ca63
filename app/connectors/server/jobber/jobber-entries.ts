// The entries of what a business bills in Jobber. Each balances from amounts that the record names; what doesn't add up is refused
// with a sentence, since a wrong entry would sit in the books unseen.
import { formatMoney } from '../../../frame/common/money.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import { mappingIncomplete } from '../mapping/mapping-store.ts';
import { readableIdSuffix } from '../records/provider-dimensions.ts';
import {
  type BuildOptions,
  type BuildResult,
  type ConnectorEntry,
  finish,
  nothingToPost,
  type PaidEntry,
  type Refused,
  refuse,
} from '../runtime/connector.ts';
import { accountOf, payoutEntries, sumOf, taxLines } from '../shops/sale-lines.ts';
import type { Allocation, JobberInvoice, JobberPayment, JobberPayout, JobberRefund } from './jobber-records.ts';

/**
 * The job travels beside the ledger lines, not in them. It is null for an invoice that spans
 * several jobs.
 */
export interface JobberEntry extends ConnectorEntry {
  job_external_id?: string | null;
}

/** A role that the entry needs and nobody has chosen an account for. */
function requireFields(mapping: AccountMapping, fields: readonly string[], label: string): Refused | null {
  // Names the first gap in the order of the list, so somebody with two accounts missing hears
  // about them one after the other.
  const missing = fields.find((field) => accountOf(mapping, field) === null);
  if (!missing) return null;
  return refuse(
    mappingIncomplete,
    `${label} cannot be recorded until the "${missing}" account is chosen in your Jobber settings.`,
  );
}

/**
 * Works in whole cents, so the sums can be compared exactly. A draft is passed over first, then
 * amounts that don't add up are refused, then missing accounts, so nobody is asked for an account
 * on behalf of an invoice that couldn't be posted anyway. An invoice with tips gives two entries,
 * others one.
 */
export function buildInvoiceEntry(invoice: JobberInvoice, mapping: AccountMapping): BuildResult {
  const { id, number, status, subtotal, tax, tip, total, discount } = invoice;
  if (status === null || status === 'draft') return nothingToPost;
  const label = `Invoice ${number ?? id}`;
  const discountAccount = accountOf(mapping, 'discount_account_id');
  // With subtotal 100, discount 10 and total 90 this holds, as 100 - 10 = 90. With a subtotal of
  // 90 it gives 80, and the check below accepts the invoice instead because 90 alone is the total.
  const isBeforeDiscount = subtotal - discount + tax + tip === total;
  // Some subtotals have the discount taken off already.
  if (!isBeforeDiscount && subtotal + tax + tip !== total)
    return refuse(
      'unreconciled_invoice',
      `${label} is over ${formatMoney(total)}, but its work, tax and tips do not add up to that. It has not been recorded.`,
    );
  // The discount account is optional. Without one, or where the subtotal is already reduced,
  // revenue is posted net and the discount gets no line.
  const showsDiscount = isBeforeDiscount && discount !== 0 && discountAccount !== null;
  // Worked back from the total, so the lines balance for both kinds of subtotal. A total of 90
  // with a discount of 10 gives revenue of 100 where the discount has its own line, and 90 where
  // it has none.
  const revenue = total - tax - tip + (showsDiscount ? discount : 0);
  // Tax and tip accounts are asked for only when the invoice has such an amount, so a business
  // without them can leave those roles empty.
  const needed = [
    ...['ar_account_id', 'revenue_account_id'],
    ...(tax === 0 ? [] : ['tax_liability_account_id']),
    ...(tip === 0 ? [] : ['tip_liability_account_id']),
  ];
  const missing = requireFields(mapping, needed, label);
  if (missing) return missing;
  // The assertion holds because the fields asked for below were checked above under the same
  // conditions. A new line for another role has to be added to the needed list as well.
  const account = (field: string) => accountOf(mapping, field)!;
  const entry: JobberEntry = {
    external_type: 'invoice',
    external_id: id,
    date: invoice.date,
    memo: `Jobber invoice ${number ?? id}`,
    reference: number ?? id,
    // Not the type of invoices written here: repairs would take it for an entry that one of these has lost.
    transaction_type: 'Jobber Invoice',
    customer_external_id: invoice.client_id,
    job_external_id: invoice.job_id,
    lines: [
      { account_id: account('ar_account_id'), cents: total },
      { account_id: account('revenue_account_id'), cents: -revenue },
      ...(showsDiscount ? [{ account_id: discountAccount, cents: discount, memo: 'Discount' }] : []),
      ...(tax === 0 ? [] : taxLines(account('tax_liability_account_id'), tax)),
      ...(tip === 0 ? [] : [{ account_id: account('tip_liability_account_id'), cents: -tip, memo: 'Tips' }]),
    ],
  };
  const built = finish({ ...entry, isInvoice: true });
  // The first entry already contains the tips. The second repeats them alone, for an invoice that
  // was recorded before they existed, and its isPartOf names the type that covers them. Posting
  // both in full would count the tips twice.
  if (!built.ok || tip === 0) return built;
  // They come with the payment, when most invoices are in the books already.
  const tips: JobberEntry = {
    ...entry,
    external_type: 'invoice_tips',
    isPartOf: entry.external_type,
    date: null,
    memo: `Tips on Jobber invoice ${number ?? id}`,
    lines: [
      { account_id: account('ar_account_id'), cents: tip },
      { account_id: account('tip_liability_account_id'), cents: -tip, memo: 'Tips' },
    ],
  };
  return { ok: true, entries: [...built.entries, tips] };
}

/** Money taken on a quote is owed to the client until the work is billed: there is no receivable that it could reduce. */
export function refuseQuoteAllocation(allocations: readonly Allocation[], label: string): Refused | null {
  // A single part for a quote holds back the whole payment, since posting only the invoice parts
  // would leave the entry short of the money received.
  const ofQuotes = allocations.filter((allocation) => allocation.kind === 'quote');
  if (ofQuotes.length === 0) return null;
  // The parts are summed in cents before dividing, so 2000 reads as 20.00.
  const deposit = (sumOf<Allocation>(ofQuotes, ({ amount }) => amount) / 100).toFixed(2);
  const isMixed = ofQuotes.length < allocations.length;
  return refuse(
    'quote_deposit',
    `${label} includes ${deposit} paid against a quote rather than an invoice. That is a deposit taken before the work was billed, so it is money you owe until you invoice it — not a payment against an invoice. Recording it as one would show a negative balance owing. ${
      isMixed ? 'The rest of this payment has been held with it so the two stay together.' : 'It has not been recorded.'
    }`,
  );
}

/** The account in which the money of a payment is until somebody sees it at the bank. */
function paymentRoute(isViaJobber: boolean | null, label: string): string | Refused {
  // False is an answer here and null is not: false leads to the bank account, while null ends in a
  // refusal.
  if (isViaJobber !== null) return isViaJobber ? 'clearing_account_id' : 'deposit_account_id';
  return refuse(
    'payment_route_unknown',
    `${label} does not say whether the money came through Jobber Payments or was collected another way (cash, cheque, e-transfer, your own card terminal). Those are recorded differently, and recording it the wrong way would either hide the money or count your deposit twice, so it has not been recorded.`,
  );
}

/**
 * ACH_BANK_PAYMENT becomes "ach bank payment" in memos. A missing method stays null, so that its
 * phrase can be dropped.
 */
const methodOf = (method: string | null) => method?.toLowerCase().replaceAll('_', ' ') ?? null;

/**
 * Moves the amount from receivables to the place where the money waits: the clearing account for
 * Jobber Payments, otherwise the bank. The quote check comes before the route, so a deposit on a
 * quote is explained as such even if its route is unknown too.
 */
export function buildPaymentEntry(payment: JobberPayment, mapping: AccountMapping): BuildResult {
  const { id, amount, method, invoice_id } = payment;
  const label = `Payment of ${formatMoney(amount)} on ${payment.date ?? 'an unknown day'}`;
  const ofQuote = refuseQuoteAllocation(payment.allocations, label);
  if (ofQuote) return ofQuote;
  const route = paymentRoute(payment.settles_via_jobber_payments, label);
  // The route is either the name of a mapping field or a refusal, and the type of the value tells
  // them apart.
  if (typeof route !== 'string') return route;
  const missing = requireFields(mapping, ['ar_account_id', route], label);
  if (missing) return missing;
  // Parts without a value come out as null or an empty string and are filtered from the memo,
  // which then reads just "Jobber payment".
  const told = [
    methodOf(method) && `by ${methodOf(method)}`,
    invoice_id && `for invoice ${payment.invoice_number ?? invoice_id}`,
  ];
  // The deposit is named only when the money goes straight to the bank. Card money reaches the
  // bank inside a payout, less its fees, so this amount wouldn't be found there by itself.
  return finish({
    external_type: 'payment',
    external_id: id,
    date: payment.date,
    memo: ['Jobber payment', ...told].filter(Boolean).join(' '),
    reference: payment.invoice_number ?? readableIdSuffix(id),
    transaction_type: 'Payment',
    customer_external_id: payment.client_id,
    pays: paidInvoices(payment),
    ...(route === 'deposit_account_id' && { deposit: { accountId: accountOf(mapping, route)!, cents: amount } }),
    lines: [
      { account_id: accountOf(mapping, route)!, cents: amount },
      { account_id: accountOf(mapping, 'ar_account_id')!, cents: -amount },
    ],
  });
}

/** Payments of a single invoice may name it without an allocation. */
function paidInvoices({ allocations, invoice_id, amount }: JobberPayment): PaidEntry[] {
  // Parts without an invoice id are left out, as there is no entry they could be said to pay.
  const paid = allocations.flatMap((each) =>
    each.invoice_external_id ? [{ external_id: each.invoice_external_id, cents: each.amount }] : [],
  );
  // Allocations win where they name invoices. Otherwise a payment of 150 that names one invoice is
  // taken to pay it in full, with 15000 cents.
  const named = paid.length === 0 && invoice_id ? [{ external_id: invoice_id, cents: amount }] : paid;
  return named.map((each) => ({ external_type: 'invoice', ...each }));
}

/**
 * A refund lowers revenue rather than raising the receivable again, so the invoice it belongs to
 * stays paid. Amount, tip and surcharge arrive without a sign from the normalizer, and the signs
 * of the lines are set here.
 */
export function buildRefundEntry(refund: JobberRefund, mapping: AccountMapping): BuildResult {
  const { id, amount, tip, surcharge } = refund;
  const label = `Refund of ${formatMoney(amount)} on ${refund.date ?? 'an unknown day'}`;
  // The normalizer has added the tax on the surcharge to it, so a surcharge tax alone is enough
  // for a refusal.
  if (surcharge !== 0)
    return refuse(
      'refund_with_surcharge',
      `${label} carries a surcharge, and Jobber does not say whether that is part of the refunded amount. It has not been recorded.`,
    );
  const route = paymentRoute(refund.settles_via_jobber_payments, label);
  if (typeof route !== 'string') return route;
  const missing = requireFields(mapping, ['revenue_account_id', route], label);
  if (missing) return missing;
  const tipAccount = accountOf(mapping, 'tip_liability_account_id');
  // A refund of 40 with a tip of 4 takes 36 from revenue and 4 from tips. Without a tip account
  // all 40 come from revenue. The cap keeps the revenue line from turning negative when the tip is
  // larger than the refund.
  const tipCents = tipAccount === null ? 0 : Math.min(tip, amount);
  return finish({
    external_type: 'refund',
    external_id: id,
    date: refund.date,
    memo: ['Jobber refund', methodOf(refund.method) && `by ${methodOf(refund.method)}`].filter(Boolean).join(' '),
    reference: refund.invoice_number ?? readableIdSuffix(id),
    transaction_type: 'Refund',
    customer_external_id: refund.client_id,
    lines: [
      { account_id: accountOf(mapping, 'revenue_account_id')!, cents: amount - tipCents },
      ...(tipCents === 0 ? [] : [{ account_id: tipAccount!, cents: tipCents, memo: 'Tips' }]),
      { account_id: accountOf(mapping, route)!, cents: -amount },
    ],
  });
}

/** Before the money is on its way there is nothing to record, and nothing for people to look at: its update comes. */
export function buildPayoutEntry(payout: JobberPayout, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const { id, number, gross, fees, net } = payout;
  // Checked before currency, accounts and sums, so that a payout still pending raises no complaint
  // about any of them. The normalizer has lowered the case of the status.
  if (!['paid', 'settled'].includes(payout.status)) return nothingToPost;
  const label = `Payout ${number ?? id}`;
  // A payout that names no currency is taken to be in the currency of the books. Upper case makes
  // "usd" and "USD" the same.
  const currency = payout.currency?.toUpperCase() ?? options.base_currency;
  if (currency !== options.base_currency)
    return refuse(
      'currency_mismatch',
      `${label} is in ${currency} but this company's books are in ${options.base_currency}. Multi-currency Jobber records are not supported yet.`,
    );
  const needed = ['deposit_account_id', 'clearing_account_id', ...(fees === 0 ? [] : ['fee_expense_account_id'])];
  const missing = requireFields(mapping, needed, label);
  if (missing) return missing;
  // Gross 10,000 with fees of 320 needs a net of exactly 9680. Any difference is refused, not
  // spread over the lines.
  if (net + fees !== gross)
    return refuse('unbalanced', `Refused to post: ${label} debits and credits did not balance.`);
  const clearingAccountId = accountOf(mapping, 'clearing_account_id')!;
  const named = { external_id: id, date: payout.date, reference: number ?? id, memo: `Jobber payout ${number ?? id}` };
  // The payout goes in as one item with the full gross and fees. The fee account falls back to
  // clearing only where fees are 0, because any other payout without a fee account was refused
  // above.
  const sent = {
    label: 'Jobber Payments',
    bankAccountId: accountOf(mapping, 'deposit_account_id')!,
    clearingAccountId,
    feeAccountId: accountOf(mapping, 'fee_expense_account_id') ?? clearingAccountId,
    netCents: net,
    items: [{ kind: 'other' as const, names: [], grossCents: gross, feeCents: fees, description: '' }],
  };
  return { ok: true, entries: payoutEntries(named, sent, false) };
}
