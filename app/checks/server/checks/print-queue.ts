// The checks that wait to be printed. Whoever posts an entry with `print_later` has it here: checks, payments of bills,
// paychecks.
import { database } from '../../../frame/server/database.ts';
import { payrollOwner, seesPay } from '../../../ledger/common/pay-readers.ts';
import { lineNameSql, partyNameSql } from '../../../ledger/server/transactions/journal-read.ts';
import type { QueuedCheck } from '../../common/print-queue.ts';
import type { StubLine } from '../../common/printed-check.ts';

/** The address of a `party` as it stands on an envelope. */
const addressSql = `concat_ws(E'\\n', NULLIF(party.address, ''),
  NULLIF(concat_ws(' ', NULLIF(concat_ws(', ', NULLIF(party.city, ''), NULLIF(party.state, '')), ''), NULLIF(party.zip, '')), ''))`;

/** By the entry's id. */
type ReadPaystubs = (companyId: number, transactionIds: readonly number[]) => Promise<Map<number, StubLine[]>>;

/**
 * Shared by the whole module and undefined until a reader is registered. Until then paychecks show
 * their journal lines.
 */
let readPaystubs: ReadPaystubs | undefined;

/** The stubs of paychecks say something else than the journal's lines: the payroll names the reader of theirs. */
export function queuePaystubs(read: ReadPaystubs): void {
  // There is room for one reader: a later call replaces the earlier one.
  readPaystubs = read;
}

/** In the order in which they get their numbers. Paychecks are there for those who see pay. */
export async function readPrintQueue(
  companyId: number,
  role: string,
  bankAccountId: number | null,
): Promise<QueuedCheck[]> {
  // Used twice: the query leaves out payroll entries for roles that don't see pay, and the stubs
  // aren't read for them at all.
  const hasPaychecks = seesPay(role);
  const checks = await readWaiting(companyId, bankAccountId, hasPaychecks);
  if (!readPaystubs || !hasPaychecks || checks.length === 0) return checks;
  const ids = checks.map((check) => check.id);
  // One call for the whole queue instead of one for each check. It gets the ids of ordinary checks
  // too, since the rows don't tell which are paychecks; having an entry in the map does.
  const stubs = await readPaystubs(companyId, ids);
  return checks.map((check) => {
    const lines = stubs.get(check.id);
    // An empty list of stub lines still marks a paycheck and replaces the journal's lines. Only a
    // check without an entry in the map stays as it was.
    return lines ? { ...check, lines, is_paycheck: true } : check;
  });
}

/**
 * One query builds each check in steps that lean on each other: the account, the payee's name, the
 * address found by that name, then the lines. A credited bank account goes before a larger credit
 * elsewhere: with 800 from Checking and 900 withheld in one other account, the check is on
 * Checking for 800. Of equal names the vendor's address wins over the customer's, and lines about
 * bills win over the journal's.
 */
async function readWaiting(
  companyId: number,
  bankAccountId: number | null,
  hasPaychecks: boolean,
): Promise<QueuedCheck[]> {
  // An entry without a credit has no account here: it shows its own total and no journal lines,
  // and is listed only when no account is asked for. IS DISTINCT FROM keeps entries whose owner
  // type is null, which a plain <> would drop for roles that don't see pay.
  const { rows } = await database.query<QueuedCheck>(
    `SELECT entry.id, bank.account_id AS bank_account_id, bank.account_name AS bank_account_name, entry.transaction_date,
       payee.name AS payee_name, COALESCE(bank.amount, entry.total_amount)::text AS total_debit,
       COALESCE(NULLIF(entry.payee_address, ''), address.block) AS payee_address, entry.description AS memo,
       COALESCE(bill.lines, own.lines, '[]') AS lines
     FROM transactions entry
     -- The account that the check is drawn on. A paycheck also credits what was withheld.
     LEFT JOIN LATERAL (
       SELECT line.account_id, account.account_name, sum(line.credit) AS amount
       FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
       WHERE line.transaction_id = entry.id AND line.credit > 0
       GROUP BY line.account_id, account.account_name, account.account_type
       ORDER BY account.account_type = 'Bank' DESC, amount DESC LIMIT 1
     ) bank ON TRUE
     LEFT JOIN LATERAL (
       SELECT COALESCE(${partyNameSql}, (
         SELECT ${lineNameSql} FROM transaction_entries line WHERE line.transaction_id = entry.id
         ORDER BY ${lineNameSql} IS NULL, line.id LIMIT 1
       )) AS name
     ) payee ON TRUE
     LEFT JOIN LATERAL (
       SELECT ${addressSql} AS block FROM (
         SELECT 1 AS place, address, city, state, zip FROM vendors
         WHERE company_id = entry.company_id AND vendor_name = payee.name
         UNION ALL
         SELECT 2, address, city, state, zip FROM customers
         WHERE company_id = entry.company_id AND customer_name = payee.name
       ) party ORDER BY place LIMIT 1
     ) address ON TRUE
     LEFT JOIN LATERAL (
       SELECT json_agg(json_build_object('accountName', account.account_name, 'amount', (line.debit - line.credit)::text,
         'memo', line.memo) ORDER BY line.id) AS lines
       FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
       WHERE line.transaction_id = entry.id AND line.account_id <> bank.account_id
     ) own ON TRUE
     -- Vendors want to know which of their bills are paid.
     LEFT JOIN LATERAL (
       SELECT json_agg(json_build_object('accountName', 'Bill ' || bill.bill_number,
         'amount', COALESCE(payment.base_amount, payment.amount)::text) ORDER BY payment.id) AS lines
       FROM bill_payments payment JOIN bills bill ON bill.id = payment.bill_id
       WHERE payment.transaction_id = entry.id
     ) bill ON TRUE
     WHERE entry.company_id = $1 AND entry.print_later AND NOT entry.is_voided
       AND ($2::integer IS NULL OR bank.account_id = $2) AND ($3 OR owner_type IS DISTINCT FROM '${payrollOwner}')
     ORDER BY entry.transaction_date, entry.id`,
    [companyId, bankAccountId, hasPaychecks],
  );
  return rows;
}
