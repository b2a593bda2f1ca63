// Bills among the kinds of documents: their columns, their statuses, what they post, and what payments keep from changing.
import type { DocumentKind, DocumentRow, WrittenDocument } from '../../../documents/server/document-kind.ts';
import { isImported } from '../../../documents/server/document-posting.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, type Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { reopenOrders } from '../orders/order-kind.ts';
import { listApplied, readApplied } from '../payments/paid-amounts.ts';
import { billGoodsLines, billJournalLines } from './bill-journal.ts';
import { takeBillNumber } from './bill-numbers.ts';
import { findExpenseAccounts, placeGoods } from './expense-accounts.ts';

/** Statuses of bills that are in nobody's books. They come from imports. */
const unissuedStatuses = ['draft', 'void', 'voided', 'cancelled'];

/** Holds for a row of `bills` that may still be paid. */
export const isPayableSql = (alias = 'bills'): string =>
  `lower(${alias}.status COLLATE "C") NOT IN ('paid', 'draft', 'void', 'voided', 'cancelled')`;

/** What a row `bill` has cost, in US dollars. Drafts and void bills have cost nothing. */
export const billCostSql = `CASE
  WHEN lower(bill.status COLLATE "C") IN ('draft', 'void', 'voided', 'cancelled') THEN 0
  ELSE COALESCE(bill.base_currency_total, bill.total_amount, 0) END`;

export const isPayable = (status: string): boolean => !unissuedStatuses.includes(status.toLowerCase());

export const billKind: DocumentKind = {
  type: 'bill',
  tagged: 'bill',
  table: 'bills',
  itemTable: 'bill_items',
  itemOwner: 'bill_id',
  number: { column: 'bill_number', prefix: 'BILL-' },
  dateColumn: 'bill_date',
  party: { column: 'vendor_id', table: 'vendors', type: 'vendor', mayBePartner: true },
  columns: {
    due_date: [readDate],
    payment_terms: [readText],
    reference_number: [readText],
    notes: [readText],
    tax_code_id: [readId],
    class_id: [readId],
    location_id: [readId],
  },
  itemColumns: {},
  references: { tax_code_id: 'tax_codes', class_id: 'classes', location_id: 'tracking_locations' },
  takeNumber: takeBillNumber,
  keepsAmounts: true,
  statusAfter: (asked, stored) => (stored && !(stored === 'draft' && asked === 'unpaid') ? stored : 'unpaid'),
  refuseChange: ({ status }) => {
    if (unissuedStatuses.includes(status) && status !== 'draft') throw badRequest(`A ${status} bill cannot be changed`);
  },
  settle: settleBill,
  // Money that was paid must not lose what it was paid for.
  release: async (client, _companyId, bill, author) => {
    if (Number(bill.amount_paid) !== 0 || (await listApplied(client, bill.id)).length > 0)
      throw await appliedRefusal(client, bill, 'cannot be deleted');
    await reopenOrders(client, author, bill.id);
  },
  posting: {
    entryType: 'Bill',
    goods: 'received',
    isIssued: isPayable,
    findAccounts: findExpenseAccounts,
    journalLines: billJournalLines,
    goodsLines: billGoodsLines,
  },
};

async function settleBill(
  client: Transaction,
  companyId: number,
  { row, lines }: WrittenDocument,
  stored: DocumentRow | null,
): Promise<void> {
  if (lines.length === 0) throw badRequest('Please add at least one line');
  if (Number(row.total_amount) < 0)
    throw badRequest('A bill cannot come to less than zero. Please enter it as a vendor credit.');
  if (stored && Number(stored.amount_paid) !== 0) await settlePaidBill(client, companyId, row, stored);
  if (!isImported(row)) await placeGoods(client, companyId, row.id, lines);
}

/** What was paid belongs to one vendor and is counted in one currency, and nobody pays more than the bill comes to. */
async function settlePaidBill(
  client: Transaction,
  companyId: number,
  row: DocumentRow,
  stored: DocumentRow,
): Promise<void> {
  const isSame = (column: string, usual: string | number) =>
    String(row[column] ?? usual) === String(stored[column] ?? usual);
  if (!isSame('vendor_id', 0) || !isSame('currency', 'USD') || Number(row.exchange_rate) !== rateOf(stored))
    throw await appliedRefusal(client, stored, 'keeps its vendor and its currency');
  const applied = (await readApplied(client, companyId, [row.id])).get(row.id) ?? { cents: 0, dollarCents: 0 };
  const totalCents = toCents(row.total_amount)!;
  if (totalCents < applied.cents && totalCents < toCents(stored.total_amount)!)
    throw await appliedRefusal(client, stored, `cannot come to less than ${formatMoney(applied.cents, '')}`);
  row.status = totalCents <= toCents(row.amount_paid)! ? 'paid' : 'partial';
  // What is paid whole owes no cent, however its payments were converted.
  if (totalCents === applied.cents) row.base_currency_total = centsToDecimal(applied.dollarCents);
  await client.query('UPDATE bills SET status = $2, base_currency_total = $3 WHERE id = $1', [
    row.id,
    row.status,
    row.base_currency_total,
  ]);
}

const rateOf = (row: DocumentRow) => Number(row.exchange_rate ?? 1);

/** Names what pays the bill; the page offers to leave it unapplied. */
export async function appliedRefusal(client: Runner, bill: DocumentRow, what: string): Promise<Refusal> {
  const applied = await listApplied(client, bill.id);
  const named = applied.slice(0, 3).map(({ type, amount, date }) => {
    const [year, month, day] = date.split('-');
    return `the ${type} of ${formatMoney(toCents(amount)!, '')} on ${month}/${day}/${year}`;
  });
  if (applied.length > named.length) named.push(`${applied.length - named.length} more`);
  const reason = named.length === 0 ? `${bill.amount_paid} was paid on it` : `it is paid by ${named.join(', ')}`;
  return badRequest(`Bill ${bill.bill_number} ${what}: ${reason}. Leave that unapplied first.`, { applied });
}
