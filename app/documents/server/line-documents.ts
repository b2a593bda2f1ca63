// Documents that stand for one line of somebody else's entry, such as what a customer owed when the company moved in. They
// post nothing. Amount, day and party are those of the line; all else changes as usual.
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import type { Runner, Transaction } from '../../frame/server/database.ts';
import { badRequest, type Refusal } from '../../frame/server/refusal.ts';
import { type Columns, updateRow } from '../../frame/server/rows.ts';
import { documentTotals } from '../common/totals.ts';
import { type DocumentKind, type DocumentRow, titleOf } from './document-kind.ts';
import { readLines } from './document-lines.ts';

export async function changeLineDocument(
  client: Transaction,
  kind: DocumentKind,
  stored: DocumentRow,
  { discount_amount: _discount, tax_rate: _rate, currency: _currency, exchange_rate: _exchange, ...header }: Columns,
  items: unknown,
): Promise<DocumentRow> {
  // Forms send an empty line where there is none.
  const { totalCents } = documentTotals(items === undefined ? [] : readLines(items, kind));
  const isMoved = [kind.dateColumn, kind.party.column].some(
    (column) => header[column] !== undefined && header[column] !== stored[column],
  );
  if (isMoved || (totalCents !== 0 && centsToDecimal(totalCents) !== centsToDecimal(toCents(stored.total_amount)!)))
    throw await lineRefusal(client, kind, stored);
  const columns = { ...header, status: stored.status, updated_at: new Date() };
  return (await updateRow<DocumentRow>(client, kind.table, stored.company_id, stored.id, columns))!;
}

/** Names the entry, where it can be changed. */
export async function lineRefusal(client: Runner, kind: DocumentKind, stored: DocumentRow): Promise<Refusal> {
  const { rows } = await client.query<{ transaction_id: number }>(
    'SELECT transaction_id FROM transaction_entries WHERE id = $1',
    [stored.journal_line_id],
  );
  const name = `${titleOf(kind)} ${stored[kind.number.column]}`;
  return badRequest(
    `${name} stands for a line of transaction #${rows[0]?.transaction_id}. Its amount, its day and whose it is change there, and it goes with it.`,
  );
}
