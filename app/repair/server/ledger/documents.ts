// Invoices and bills that an import left outside of the books, or with a sign turned. They are mended through their own
// writer, so that stock, entry and document agree afterwards.
import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { readStoredLines } from '../../../documents/server/document-lines.ts';
import { changeDocument, repostDocument } from '../../../documents/server/document-writer.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { billKind, isPayable } from '../../../purchases/server/bills/bill-kind.ts';
import { invoiceKind, isOwedSql, unissuedStatuses } from '../../../sales/server/invoices/invoice-kind.ts';
import { finalizeInvoice } from '../../../sales/server/invoices/invoices.ts';
import { type RepairAnswer, repairEach } from './repair-run.ts';

export interface EmptyBill {
  bill_id: number;
  bill_number: string | null;
  bill_date: string;
  total_amount: string;
  transaction_id: number;
  vendor_name: string | null;
  entry_count: number;
}

/** Bills whose journal entry has no lines. */
export async function findEmptyBills(companyId: number): Promise<EmptyBill[]> {
  const { rows } = await database.query<EmptyBill>(
    `SELECT bill.id AS bill_id, bill_number, total_amount, transaction_id, vendor_name, bill_date, 0 AS entry_count
     FROM bills bill LEFT JOIN vendors ON vendors.id = vendor_id
     WHERE bill.company_id = $1 AND transaction_id IS NOT NULL
       AND NOT EXISTS (SELECT FROM transaction_entries line WHERE line.transaction_id = bill.transaction_id)
     ORDER BY bill_date DESC, bill.id DESC`,
    [companyId],
  );
  return rows;
}

export async function postEmptyBills(author: Author): Promise<RepairAnswer> {
  const found = await findEmptyBills(author.companyId);
  const repairs = found.map(({ bill_id, bill_number, bill_date }) => ({
    day: bill_date,
    number: bill_number ?? `#${bill_id}`,
    names: { bill_id, bill_number },
    run: () =>
      journalTransaction(async (client) => {
        const bill = await holdRecord<DocumentRow>(client, 'bills', author.companyId, bill_id);
        if (!isPayable(bill.status)) throw badRequest(`A bill with the status "${bill.status}" posts nothing`);
        return (await repostDocument(client, billKind, author, bill)).reopenedYears;
      }),
  }));
  return repairEach(author.companyId, repairs, (counts) => `Repaired ${counts} bills with missing journal entries`);
}

export interface UnpostedInvoice {
  id: number;
  invoice_number: string;
  invoice_date: string;
  total_amount: string;
  status: string;
}

/**
 * Issued invoices that never reached the journal. One without an entry of its own counts as posted when the journal has
 * an invoice of its number that belongs to no other: imports bring the two without tying them together. Some stand for a
 * line of an entry that isn't theirs.
 */
export async function findUnpostedInvoices(companyId: number): Promise<UnpostedInvoice[]> {
  const { rows } = await database.query<UnpostedInvoice>(
    `SELECT id, invoice_number, invoice_date, total_amount, status FROM invoices invoice
     WHERE company_id = $1 AND transaction_id IS NULL AND journal_line_id IS NULL AND lower(status) <> ALL ($2) AND NOT EXISTS (
       SELECT FROM transactions entry
       WHERE entry.company_id = $1 AND reference_number = invoice_number AND lower(transaction_type) = 'invoice'
         AND NOT EXISTS (SELECT FROM invoices other WHERE other.transaction_id = entry.id)
     )
     ORDER BY id`,
    [companyId, unissuedStatuses],
  );
  return rows;
}

export async function postUnpostedInvoices(author: Author): Promise<RepairAnswer> {
  const found = await findUnpostedInvoices(author.companyId);
  const repairs = found.map(({ id, invoice_number, invoice_date }) => ({
    day: invoice_date,
    number: invoice_number,
    names: { invoice_number },
    run: async () => (await finalizeInvoice(author, id)).reopenedYears,
  }));
  const sentence = (counts: string) => `Booked ${counts} previously-unposted invoices to the general ledger`;
  return repairEach(author.companyId, repairs, sentence);
}

export interface PrepaidLine {
  item_id: number;
  invoice_id: number;
  invoice_number: string;
  invoice_date: string;
  description: string | null;
  quantity: string;
  unit_price: string;
  amount: string;
  account_id: number;
  account_name: string;
  account_type: string;
  current_total: string;
  transaction_id: number | null;
  /** By how much the invoice comes down when the line is turned. */
  total_adjustment: string;
}

/**
 * Lines that use up what a customer has paid ahead, but add to the invoice. Turning them changes what the customer owes,
 * so only invoices that are open and wholly unpaid are listed. Without an account, those named after prepaid rent count.
 */
export async function findPrepaidLines(companyId: number, accountId: number | null): Promise<PrepaidLine[]> {
  const { rows } = await database.query<PrepaidLine>(
    `SELECT item.id AS item_id, invoice_id, item.description, quantity, unit_price, amount, account_id, account_name,
       account_type, invoice_number, invoice_date, total_amount AS current_total, transaction_id,
       2 * amount AS total_adjustment
     FROM invoice_items item
     JOIN invoices invoice ON invoice.id = invoice_id
     JOIN accounts account ON account.id = account_id
     WHERE item.company_id = $1 AND unit_price > 0 AND account_type ILIKE '%liabilit%'
       AND CASE WHEN $2::integer IS NULL THEN account_name ILIKE '%prepaid rent%' ELSE account_id = $2 END
       AND amount_paid = 0 AND ${isOwedSql('invoice')}
     ORDER BY invoice_number, item.id`,
    [companyId, accountId],
  );
  return rows;
}

export async function turnPrepaidLines(
  author: Author,
  accountId: number | null,
): Promise<RepairAnswer & { invoices: object[] }> {
  const found = Map.groupBy(await findPrepaidLines(author.companyId, accountId), (line) => line.invoice_id);
  const invoices: object[] = [];
  const repairs = [...found].map(([id, lines]) => ({
    day: lines[0]!.invoice_date,
    number: lines[0]!.invoice_number,
    names: { invoice_number: lines[0]!.invoice_number },
    run: async () => {
      const turned = new Set(lines.map((line) => line.item_id));
      const saved = await journalTransaction(async (client) => {
        const invoice = await holdRecord<DocumentRow>(client, 'invoices', author.companyId, id);
        if (Number(invoice.amount_paid) !== 0) throw badRequest('This invoice was paid meanwhile');
        const stored = await readStoredLines(client, invoiceKind, id);
        const items = stored.map((line) =>
          turned.has(line.id!) ? { ...line, unit_price: -Math.abs(Number(line.unit_price)) } : line,
        );
        return changeDocument(client, invoiceKind, author, id, { items });
      });
      const { invoice_number, total_amount } = saved.row;
      invoices.push({ invoice_number, total_before: lines[0]!.current_total, total_amount });
      return saved.reopenedYears;
    },
  }));
  const sentence = (counts: string) => `Lowered ${counts} invoices by what was paid ahead`;
  return { ...(await repairEach(author.companyId, repairs, sentence)), invoices };
}
