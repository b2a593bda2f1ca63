// What Square sends to the bank, with the sales, refunds and fees that it consists of.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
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
import { currencyOf, money } from './square-sales.ts';

/**
 * Amounts are in cents. The gross of the items less their fees must come to net, or
 * buildPayoutEntry refuses the payout.
 */
export interface SquarePayout {
  id: string;
  status: string;
  date: string | null;
  net: number;
  currency: string;
  items: PayoutItem[];
  /**
   * Payments and refunds this payout names, handed on by the payout handler in square.ts.
   */
  needs: NeededRecord[];
}

export function normalizePayout(payout: Fields): SquarePayout | null {
  const id = readText(payout.id);
  if (!id) return null;
  // An entry of type PAYOUT stands for the transfer, not for a part of it. If it were kept with
  // its amount, the items would no longer add up to net.
  const entries = listOf(payout.entries).filter(({ type }) => type !== 'PAYOUT');
  // The arrival date comes first, the creation date only stands in for it. The first ten
  // characters keep the day of a timestamp and leave a plain date as it is.
  return {
    id,
    status: String(payout.status ?? '').toUpperCase(),
    date: (readText(payout.arrival_date) ?? readText(payout.created_at))?.slice(0, 10) ?? null,
    net: money(payout.amount_money),
    currency: currencyOf(payout.amount_money),
    items: entries.map(readItem),
    needs: entries.flatMap(neededBy),
  };
}

/**
 * Sorts an entry into sale, refund or other, such that gross less fee gives the entry's net in
 * each case. The sum check in buildPayoutEntry rests on this.
 */
function readItem(entry: Fields): PayoutItem {
  const type = String(entry.type ?? '').toUpperCase();
  // The fee is not read but derived: a charge of 1000 gross and 971 net has a fee of 29. A refund
  // of -1000 gross and -1000 net has none.
  const [gross, net] = [money(entry.gross_amount_money), money(entry.net_amount_money)];
  const { payment_id, refund_id } = detailsOf(entry);
  const item = { names: payment_id ? [payment_id] : [], grossCents: gross, feeCents: gross - net };
  if (type === 'CHARGE') return { ...item, kind: 'sale', description: '' };
  if (type === 'REFUND') return { ...item, kind: 'refund', refundId: refund_id ?? undefined, description: '' };
  // Names are emptied because no sale is looked up for these. A fee entry with net -500 becomes
  // gross 0 and fee 500, and one that gives 500 back becomes fee -500, so gross less fee is still
  // the net. Types beginning with APP_FEE are kept out of that and go on as described items.
  const other = { ...item, names: [], kind: 'other' as const };
  // What Square keeps for itself, or gives back of that, is a cost.
  if (/FEE|FREE_PROCESSING/.test(type) && !type.startsWith('APP_FEE'))
    return { ...other, grossCents: 0, feeCents: -net, description: '' };
  // What came back from an earlier payout is on the clearing account again. All else has no sale here.
  return { ...other, description: type === 'RETURNED_PAYOUT' ? '' : type.toLowerCase().replaceAll('_', ' ') };
}

/** 'CHARGE' has its ids in `type_charge_details`, and so on. */
function detailsOf(entry: Fields): { payment_id: string | null; refund_id: string | null } {
  const details = fieldsOf(entry[`type_${String(entry.type ?? '').toLowerCase()}_details`]);
  return { payment_id: readText(details.payment_id), refund_id: readText(details.refund_id) };
}

/**
 * A refund is asked for directly. A charge takes two steps: its payment goes to the
 * paymentOfPayout handler in square.ts, which in turn asks for the order. That constant is
 * declared further down, which works because this runs only after the module has loaded.
 */
function neededBy(entry: Fields): NeededRecord[] {
  const { payment_id: payment, refund_id: refund } = detailsOf(entry);
  const type = String(entry.type ?? '').toUpperCase();
  if (type === 'CHARGE' && payment)
    return [{ external_type: 'payment', external_id: payment, payment, eventType: paymentOfPayout, id: payment }];
  if (type === 'REFUND' && refund)
    return [{ external_type: 'refund', external_id: refund, eventType: 'refund.updated', id: refund }];
  // Fees, adjustments and entries without an id need no other record.
  return [];
}

export function buildPayoutEntry(payout: SquarePayout, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const { id, status, net, items } = payout;
  // A payout that is merely sent posts nothing yet. A failed one passes the same checks as a paid
  // one and differs only in the last argument of payoutEntries.
  if (status !== 'PAID' && status !== 'FAILED') return nothingToPost;
  const name = `Square payout ${id}`;
  const foreign = foreignCurrency(name, payout.currency, options.base_currency);
  if (foreign) return foreign;
  // Must match to the cent: a charge of 1000 less 29 and a fee entry of 500 require a net of 471.
  if (sumOf<PayoutItem>(items, (item) => item.grossCents - item.feeCents) !== net)
    return refuseForNow('unbalanced', `The parts of ${name} do not add up to what was paid out.`);
  return {
    ok: true,
    entries: payoutEntries(
      { external_id: id, date: payout.date, reference: id, memo: name },
      {
        label: 'Square',
        bankAccountId: accountOf(mapping, 'deposit_account_id')!,
        clearingAccountId: accountOf(mapping, 'clearing_account_id')!,
        feeAccountId: accountOf(mapping, 'fee_expense_account_id')!,
        netCents: net,
        items,
      },
      status === 'FAILED',
    ),
  };
}

/** No event: payouts name payments, and these their orders. */
export const paymentOfPayout = 'payment of a payout';
