// What Stripe sends to the bank, with the charges, refunds and fees that it consists of.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { utcDateStr } from '../../../frame/common/local-dates.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import {
  type BuildOptions,
  type BuildResult,
  type Fields,
  type NeededRecord,
  nothingToPost,
  type PayoutItem,
  refuseForNow,
} from '../runtime/connector.ts';
import { accountOf, foreignCurrency, listOf, payoutEntries, sumOf } from './sale-lines.ts';
import { currencyOf, dateOf, idOf, money } from './stripe-charges.ts';

export interface StripePayout {
  id: string;
  status: string;
  currency: string;
  date: string | null;
  net: number;
  /** Stripe chose the day, and names what it consists of. */
  automatic: boolean;
  /**
   * False just while Stripe says that reconciliation is in progress. A payout without that status
   * counts as ready.
   */
  isReady: boolean;
  items: PayoutItem[];
  /**
   * Sum of the net amounts of the transactions, kept apart from net so that buildPayoutEntry can
   * compare the two.
   */
  net_of_items: number;
  needs: NeededRecord[];
}

/**
 * Null without an id. The transactions may come as a Stripe list object with its rows under data,
 * or as a bare array.
 */
export function normalizePayout(payout: Fields): StripePayout | null {
  const id = readText(payout.id);
  if (!id) return null;
  // Stripe lists the payout itself among its transactions, with the opposite sign. A charge of
  // 10000 with a fee of 320 nets 9680 and the payout's own row is -9680, so keeping that row would
  // make the sum 0 instead of 9680. Only the exact type "payout" is dropped: payout_failure and
  // payout_cancel are real parts and stay.
  const transactions = listOf(payout.balance_transactions?.data ?? payout.balance_transactions).filter(
    ({ type }) => String(type).toLowerCase() !== 'payout',
  );
  const currency = currencyOf(payout.currency);
  return {
    id,
    status: String(payout.status ?? '').toLowerCase(),
    currency,
    // Arrivals are days, written as their midnight in Greenwich.
    date: payout.arrival_date ? utcDateStr(new Date(payout.arrival_date * 1000)) : dateOf(payout.created),
    net: money(payout.amount, currency),
    automatic: payout.automatic !== false,
    isReady: payout.reconciliation_status !== 'in_progress',
    items: transactions.map(readItem),
    net_of_items: sumOf<Fields>(transactions, ({ net, currency }) => money(net, currency)),
    needs: transactions.flatMap(neededBy),
  };
}

const saleTypes = ['charge', 'payment'];
const refundTypes = ['refund', 'payment_refund'];
/** Money of an earlier payout that came back, or never left. */
const returnTypes = ['payout_failure', 'payout_cancel'];
const feeTypes = ['stripe_fee', 'application_fee', 'tax_fee', 'network_cost'];

/**
 * Turns one balance transaction into a payout item whose net is grossCents less feeCents. Sales
 * and refunds keep the ids by which their earlier entries can be found; the other kinds have no
 * names.
 */
function readItem(transaction: Fields): PayoutItem {
  const { currency } = transaction;
  const type = String(transaction.type ?? '').toLowerCase();
  const source = fieldsOf(transaction.source) as Fields;
  // A payment may be known by its charge or by its payment intent, so each id that is present is
  // kept. The nulls are filtered out below.
  const names = [idOf(transaction.source), idOf(source.charge), idOf(source.payment_intent)];
  const [gross, fee] = [money(transaction.amount, currency), money(transaction.fee ?? 0, currency)];
  const item = { names: names.filter((name) => name !== null), grossCents: gross, feeCents: fee };
  if (saleTypes.includes(type)) return { ...item, kind: 'sale', description: '' };
  // Read from the unfiltered list, so this is the id of the refund itself and not that of its
  // charge.
  if (refundTypes.includes(type)) return { ...item, kind: 'refund', refundId: names[0]!, description: '' };
  const other = { ...item, names: [], kind: 'other' as const };
  // Stripe takes its own fees as a negative amount. An amount of -500 with a fee of 0 becomes
  // gross 0 and fee 0 - (-500) = 500, which leaves the net at -500 but books it as a cost.
  if (feeTypes.includes(type)) return { ...other, grossCents: 0, feeCents: fee - gross, description: '' };
  // What came back from an earlier payout is on the clearing account again.
  if (returnTypes.includes(type)) return { ...other, description: '' };
  // Types that no list above names still count, or the items would no longer add up to the payout.
  // Without a description the type serves as one: "reserve_transaction" reads "reserve
  // transaction".
  return { ...other, description: readText(transaction.description) ?? type.replaceAll('_', ' ') };
}

/**
 * Names the record that a transaction rests on, with the event type and the object id that lead to
 * it. Fees and other types rest on none.
 */
function neededBy({ type: given, source: value }: Fields): NeededRecord[] {
  const type = String(given ?? '').toLowerCase();
  const [source, id] = [fieldsOf(value), idOf(value)];
  if (!id) return [];
  if (saleTypes.includes(type))
    return [{ external_type: 'charge', external_id: id, eventType: 'charge.succeeded', id }];
  // A refund is recorded under its own id, but its event is about the charge, so the two ids
  // differ here. Without a charge there is nothing to ask for, and the list stays empty.
  const charge = idOf(source.charge);
  if (refundTypes.includes(type) && charge)
    return [{ external_type: 'refund', external_id: id, eventType: 'charge.refunded', id: charge }];
  if (type === 'payout_failure')
    return [{ external_type: 'payout_failure', external_id: id, eventType: 'payout.failed', id }];
  if (type === 'payout_cancel') return [{ external_type: 'payout', external_id: id, eventType: 'payout.canceled', id }];
  return [];
}

/** One that was canceled has never left, and only its fees are booked with it. */
export function buildPayoutEntry(payout: StripePayout, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const { id, status, net, items, automatic } = payout;
  // Payouts that are pending or in transit post nothing yet, nor do those still being reconciled;
  // payout.reconciliation_completed brings the latter here again.
  if (!['paid', 'failed', 'canceled'].includes(status) || !payout.isReady) return nothingToPost;
  const name = `Payout ${id}`;
  const foreign = foreignCurrency(name, payout.currency, options.base_currency);
  if (foreign) return foreign;
  // Only automatic payouts have a list of parts that can be checked. For a manual one the items
  // are passed on as null below, so its amount is posted without a breakdown.
  if (automatic && payout.net_of_items !== net)
    return refuseForNow('unbalanced', `The parts of payout ${id} do not add up to what Stripe paid out.`);
  const clearingAccountId = accountOf(mapping, 'clearing_account_id')!;
  // With clearing on both sides, the net of a canceled payout leaves and enters the same account
  // and so cancels out, while the fees still reach their own account.
  const bankAccountId = status === 'canceled' ? clearingAccountId : accountOf(mapping, 'deposit_account_id')!;
  const feeAccountId = accountOf(mapping, 'fee_expense_account_id')!;
  const sent = {
    label: 'Stripe',
    bankAccountId,
    clearingAccountId,
    feeAccountId,
    netCents: net,
    items: automatic ? items : null,
  };
  const named = { external_id: id, date: payout.date, reference: id, memo: `Stripe payout ${id}` };
  return { ok: true, entries: payoutEntries(named, sent, status === 'failed') };
}
