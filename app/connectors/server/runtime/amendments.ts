// An order that comes after its payment: the sale is in the books, but only the order knows its tax and shipping.
import type { OpenDay } from '../../../automation/server/due.ts';
import { shareCents, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { ConnectorEntry, ConnectorLine } from './connector.ts';
import { toJournal } from './journal-lines.ts';
import type { ListedPayment } from './payment-list.ts';

export interface Amendment {
  transactionId: number;
  /** Where the money of the sale lies: these lines stay. */
  accountId: number | null;
  /** What it was for stays on its account: the same service has told of both, and knows better than the order. */
  keepsAccount?: boolean;
  /** Without a memo the entry keeps its description. */
  entry: Pick<ConnectorEntry, 'lines'> & Partial<Pick<ConnectorEntry, 'memo' | 'reference'>>;
}

/** Refunds that were booked without a word of tax take it back in the share of the order that is known now. */
export function refundsOf(order: ConnectorEntry, payment: ListedPayment, connectionId: number): Amendment[] {
  const taxes = order.lines.filter((line) => line.memo?.startsWith('Sales tax - '));
  const goods = order.lines.find((line) => !line.isMoney)!;
  const paid = sumOf(order.lines.filter((line) => line.isMoney));
  if (paid <= 0) return [];
  return payment.refunds.flatMap(({ connection_id, is_itemized, transaction_id, cents }) => {
    if (is_itemized || transaction_id === null) return [];
    const shares = taxes.map((line) => ({ ...line, cents: shareCents(-line.cents, cents, paid) }));
    const lines = [{ ...goods, cents: cents - sumOf(shares) }, ...shares];
    const keepsAccount = connection_id === connectionId;
    return [{ transactionId: transaction_id, accountId: payment.account_id, keepsAccount, entry: { lines } }];
  });
}

interface StoredLine extends ConnectorLine {
  transaction_id: number;
  memo: string;
}

interface StoredEntry {
  id: number;
  transaction_date: string;
  description: string | null;
  reference_number: string | null;
  transaction_type: string;
}

/** Gives the entries the lines of their orders. What people have changed or voided since is left as they made it. */
export async function giveOrderLines(
  client: Transaction,
  author: Author,
  openDay: (date: string) => OpenDay,
  amendments: readonly Amendment[],
): Promise<void> {
  if (amendments.length === 0) return;
  const ids = amendments.map((amendment) => amendment.transactionId);
  const { rows: entries } = await client.query<StoredEntry>(
    `SELECT id, transaction_date, description, reference_number, transaction_type FROM transactions entry
     WHERE id = ANY ($1) AND NOT is_voided AND (updated_at IS NULL OR EXISTS (
       SELECT FROM integration_payment_refunds WHERE transaction_id = entry.id AND amended_at = entry.updated_at
     ))`,
    [ids],
  );
  const { rows } = await client.query<Omit<StoredLine, 'cents'> & { amount: string }>(
    `SELECT transaction_id, account_id, debit - credit AS amount, COALESCE(memo, '') AS memo
     FROM transaction_entries WHERE transaction_id = ANY ($1) ORDER BY id`,
    [ids],
  );
  const lines = rows.map(({ amount, ...line }): StoredLine => ({ ...line, cents: toCents(amount)! }));
  for (const { transactionId, accountId, keepsAccount, entry } of amendments) {
    const stored = entries.find(({ id }) => id === transactionId);
    if (!stored) continue;
    const ofEntry = lines.filter((line) => line.transaction_id === transactionId);
    const money = ofEntry.filter((line) => line.account_id === accountId);
    const given = entry.lines.filter((line) => !line.isMoney);
    const goods = ofEntry.find((line) => line.account_id !== accountId);
    const ordered = keepsAccount && goods ? [{ ...given[0]!, account_id: goods.account_id }, ...given.slice(1)] : given;
    // Paid in several ways, or only in part: then the order says nothing certain of this payment.
    if (sumOf(money) + sumOf(ordered) !== 0) continue;
    const day = openDay(stored.transaction_date);
    if (day.date === stored.transaction_date) {
      const { memo = stored.description, reference = stored.reference_number } = entry;
      const header = { transaction_date: day.date, description: memo, reference_number: reference };
      await editEntry(client, author.companyId, transactionId, header, [...money, ...ordered].map(toJournal));
      await client.query('UPDATE integration_payment_refunds SET amended_at = now() WHERE transaction_id = $1', [
        transactionId,
      ]);
    } else {
      const difference = differenceOf(
        ofEntry.filter((line) => line.account_id !== accountId),
        ordered,
      );
      await postDifference(
        client,
        author,
        { ...stored, description: entry.memo ?? stored.description },
        day,
        difference,
      );
    }
  }
}

const sumOf = (lines: readonly ConnectorLine[]) => lines.reduce((sum, line) => sum + line.cents, 0);

/** The day of the sale is closed: it is corrected on the first open one. */
async function postDifference(
  client: Transaction,
  { companyId, userId }: Author,
  entry: StoredEntry,
  { date, note }: OpenDay,
  lines: readonly ConnectorLine[],
): Promise<void> {
  if (lines.length === 0) return;
  const header = {
    transaction_date: date,
    description: `${entry.description}: tax and shipping. ${note}`,
    reference_number: entry.reference_number,
    transaction_type: entry.transaction_type,
  };
  await postEntry(client, { companyId, userId, header, lines: lines.map(toJournal) });
}

function differenceOf(before: readonly ConnectorLine[], after: readonly ConnectorLine[]): ConnectorLine[] {
  const sums = new Map<string, ConnectorLine>();
  const add = ({ account_id, cents, memo = '' }: ConnectorLine, sign: 1 | -1) => {
    const key = `${account_id} ${memo}`;
    sums.set(key, { account_id, memo, cents: (sums.get(key)?.cents ?? 0) + sign * cents });
  };
  for (const line of before) add(line, -1);
  for (const line of after) add(line, 1);
  return [...sums.values()].filter((line) => line.cents !== 0);
}
