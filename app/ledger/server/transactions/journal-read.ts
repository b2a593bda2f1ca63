// Reading journal entries: one of them whole for its form, or the simple shapes that other operations work with.
import { database, type Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../common/account-types.ts';
import { fetchTrackingAssignments, type StoredAssignment } from '../dimensions/tracking-assignments.ts';
import { type JournalView, journalWithoutPay } from '../journal/journal-view.ts';
import { ownerRefusal } from '../journal/stored-entries.ts';
import { hiddenPaySentence } from './hidden-pay.ts';

/**
 * The name of the party of `entry`: the customer or vendor whose document its payment settles, else its own. SQL for
 * statements that read `transactions entry`.
 */
export const partyNameSql = `COALESCE(
  (SELECT customer.customer_name FROM invoice_payment_rows payment
   JOIN invoices invoice ON invoice.id = payment.invoice_id JOIN customers customer ON customer.id = invoice.customer_id
   WHERE payment.transaction_id = entry.id LIMIT 1),
  (SELECT vendor.vendor_name FROM bill_payments payment
   JOIN bills bill ON bill.id = payment.bill_id JOIN vendors vendor ON vendor.id = bill.vendor_id
   WHERE payment.transaction_id = entry.id LIMIT 1),
  (SELECT customer_name FROM customers WHERE entry.entity_type = 'customer' AND id = entry.entity_id),
  (SELECT vendor_name FROM vendors WHERE entry.entity_type = 'vendor' AND id = entry.entity_id))`;

/** Whom a `line` of the journal names. Documents name a customer or vendor by id alone. */
export const lineNameSql = `COALESCE(
  NULLIF(line.entity_name, ''),
  (SELECT customer_name FROM customers WHERE line.entity_type = 'customer' AND id = line.entity_id),
  (SELECT vendor_name FROM vendors WHERE line.entity_type = 'vendor' AND id = line.entity_id))`;

export interface EntryDetails {
  id: number;
  entity_name: string | null;
  /** What the general forms say instead of opening an entry that a document owns. */
  owner_refusal: string | null;
  entries: Record<string, unknown>[];
  tracking_assignments: StoredAssignment[];
  [column: string]: unknown;
}

/** One entry with everything that its form shows; debit lines come first, the largest at the top. */
export async function readEntry(companyId: number, journal: JournalView, transactionId: number): Promise<EntryDetails> {
  const { rows } = await database.query(
    `SELECT entry.*, ${partyNameSql} AS entity_name FROM ${journal.entries} entry WHERE id = $1 AND company_id = $2`,
    [transactionId, companyId],
  );
  if (!rows[0]) throw notFound('Transaction not found');
  const lines = await database.query(
    `SELECT line.*, ${lineNameSql} AS party_name, account.account_name, account.account_number, account.account_type
     FROM ${journal.lines} line JOIN accounts account ON account.id = line.account_id
     WHERE line.transaction_id = $1
     ORDER BY line.debit DESC, line.credit DESC, line.id`,
    [transactionId],
  );
  const tracking = await fetchTrackingAssignments('transaction', transactionId);
  const isHidden = journal === journalWithoutPay && rows[0].public_amount !== null;
  const owner_refusal = ownerRefusal(rows[0]) ?? (isHidden ? hiddenPaySentence : null);
  return { ...rows[0], owner_refusal, entries: lines.rows, tracking_assignments: tracking };
}

/** The account on the other side of a register's line, or "Multiple" when there is not exactly one line there. */
export async function readOffsetAccount(
  companyId: number,
  journal: JournalView,
  transactionId: number,
  accountId: number,
): Promise<string> {
  const { rows } = await database.query<{ account_name: string }>(
    `SELECT account.account_name FROM ${journal.lines} line JOIN accounts account ON account.id = line.account_id
     WHERE line.transaction_id = $1 AND line.company_id = $2 AND line.account_id <> $3 LIMIT 2`,
    [transactionId, companyId, accountId],
  );
  return rows.length === 1 ? rows[0]!.account_name : 'Multiple';
}

export interface EntryWithLines {
  id: number;
  entries: {
    id: number;
    account_id: number;
    account_name: string;
    debit: number;
    credit: number;
    memo: string | null;
  }[];
  [column: string]: unknown;
}

// What follows shows nobody's pay, unless the caller passes the journal of a reader who may know.
const linesSql = (journal: JournalView) => `(
  SELECT json_agg(json_build_object('id', line.id, 'account_id', line.account_id, 'account_name', account.account_name,
    'debit', line.debit, 'credit', line.credit, 'memo', line.memo) ORDER BY line.id)
  FROM ${journal.lines} line JOIN accounts account ON account.id = line.account_id
  WHERE line.transaction_id = entry.id)`;

/** A page of the company's entries, newest first. */
export async function getTransactionsByCompany(
  companyId: number,
  limit = 100,
  offset = 0,
  client: Runner = database,
  journal = journalWithoutPay,
): Promise<EntryWithLines[]> {
  const { rows } = await client.query<EntryWithLines>(
    `SELECT entry.*, ${linesSql(journal)} AS entries FROM ${journal.entries} entry
     WHERE company_id = $1 ORDER BY transaction_date DESC, id DESC LIMIT $2 OFFSET $3`,
    [companyId, limit, offset],
  );
  return rows;
}

export async function getTransactionById(
  transactionId: number,
  companyId: number,
  client: Runner = database,
  journal = journalWithoutPay,
): Promise<EntryWithLines | null> {
  const { rows } = await client.query<EntryWithLines>(
    `SELECT entry.*, ${linesSql(journal)} AS entries FROM ${journal.entries} entry WHERE id = $1 AND company_id = $2`,
    [transactionId, companyId],
  );
  return rows[0] ?? null;
}

export interface AccountLine {
  /** The entry's id. */
  id: number;
  transaction_date: string;
  description: string | null;
  reference_number: string | null;
  debit: string;
  credit: string;
  memo: string | null;
  running_balance: string;
}

/** All lines of an account, oldest first, with its balance after each of them. */
export async function getTransactionsByAccount(
  accountId: number,
  companyId: number,
  client: Runner = database,
  journal = journalWithoutPay,
): Promise<AccountLine[]> {
  const { rows } = await client.query<AccountLine>(
    `SELECT entry.id, entry.transaction_date, entry.description, entry.reference_number, line.debit, line.credit, line.memo,
       line.running_balance
     FROM (
       SELECT line.*,
         sum(CASE WHEN account.account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN debit - credit ELSE credit - debit END)
           OVER (ORDER BY line.transaction_date, line.transaction_id, line.id) AS running_balance
       FROM ${journal.countedLines} line JOIN accounts account ON account.id = line.account_id
       WHERE line.account_id = $1 AND account.company_id = $2
     ) line
     JOIN ${journal.entries} entry ON entry.id = line.transaction_id
     WHERE NOT line.is_hidden
     ORDER BY line.transaction_date, entry.id, line.id`,
    [accountId, companyId],
  );
  return rows;
}
