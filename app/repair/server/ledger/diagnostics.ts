// Lists of what looks wrong in the journal and in payments. They change nothing.
import { database } from '../../../frame/server/database.ts';
import type { JournalView } from '../../../ledger/server/journal/journal-view.ts';

/** The lines of the latest entries. */
export async function readLatestMemos(companyId: number, journal: JournalView): Promise<object[]> {
  const { rows } = await database.query(
    `SELECT entry.id, entry.description, line.id AS entry_id, line.memo, line.debit, line.credit, line.account_id
     FROM (SELECT id, description FROM ${journal.entries} entry WHERE company_id = $1 ORDER BY id DESC LIMIT 10) entry
     JOIN ${journal.lines} line ON line.transaction_id = entry.id
     ORDER BY entry.id DESC, line.id LIMIT 10`,
    [companyId],
  );
  return rows;
}

/** The table admits no such line by now. Books that came from elsewhere may have been filled past its rules. */
export async function findTwoSidedLines(companyId: number, journal: JournalView): Promise<object[]> {
  const { rows } = await database.query(
    `SELECT line.*, entry.description, account_name
     FROM ${journal.lines} line
     JOIN ${journal.entries} entry ON entry.id = line.transaction_id
     JOIN accounts account ON account.id = line.account_id
     WHERE line.company_id = $1 AND line.debit > 0 AND line.credit > 0
     ORDER BY entry.transaction_date DESC, line.id DESC`,
    [companyId],
  );
  return rows;
}

/** Entries that pay more than once: a payment of several bills does so rightly. */
export async function findSharedPaymentEntries(companyId: number): Promise<object[]> {
  const { rows } = await database.query(
    `SELECT transaction_id, transaction_date, description, count(*)::integer AS payment_count,
       array_agg(payment.id ORDER BY payment.id) AS payment_ids, array_agg(bill_id ORDER BY payment.id) AS bill_ids,
       array_agg(amount::text ORDER BY payment.id) AS amounts
     FROM bill_payments payment JOIN transactions entry ON entry.id = transaction_id
     WHERE payment.company_id = $1
     GROUP BY transaction_id, transaction_date, description HAVING count(*) > 1
     ORDER BY transaction_date DESC, transaction_id DESC`,
    [companyId],
  );
  return rows;
}

/** Pairs of payments of one bill with the same amount and day. */
export async function findRepeatedPayments(companyId: number): Promise<object[]> {
  const { rows } = await database.query(
    `SELECT first.id AS payment1_id, second.id AS payment2_id, first.bill_id, first.amount, first.payment_date, bill_number,
       vendor_name
     FROM bill_payments first
     JOIN bill_payments second ON second.bill_id = first.bill_id AND second.amount = first.amount
       AND second.payment_date = first.payment_date AND second.id > first.id
     JOIN bills bill ON bill.id = first.bill_id
     JOIN vendors ON vendors.id = bill.vendor_id
     WHERE first.company_id = $1
     ORDER BY first.payment_date DESC, first.id DESC, second.id`,
    [companyId],
  );
  return rows;
}
