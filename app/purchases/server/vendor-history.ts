// What one vendor is owed, and every entry that has changed it.

import { todayLocal } from '../../frame/common/local-dates.ts';
import { type Runner, readSnapshot } from '../../frame/server/database.ts';
import { readPaging } from '../../frame/server/paging.ts';
import { type CompanyCall, pathId, type Route } from '../../frame/server/routes.ts';
import type { DueBill, VendorBalance } from '../../parties/common/party-account.ts';
import { vendorKind } from '../../parties/common/party-kinds.ts';
import { isLineOfNoDocumentSql } from '../../parties/server/line-documents.ts';
import { findParty } from '../../parties/server/parties.ts';
import { type HistorySources, readPartyHistory } from '../../parties/server/party-history.ts';
import { billBalanceSql, isOwedBillSql } from '../../parties/server/vendors.ts';

const vendorId = (call: CompanyCall) => pathId(call, 'Vendor not found');

export const vendorHistoryRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/vendors/:id/history',
    failure: 'Failed to load the history',
    // Hands over only the sources defined below. Their SQL expects the company as $1 and the
    // vendor as $2.
    handle: (call) =>
      readPartyHistory(vendorHistory, call.companyId, vendorId(call), call.query, readPaging(call.query, 100)),
  },
  {
    method: 'GET',
    path: '/api/vendors/:id/balance',
    failure: 'Failed to load what the vendor is owed',
    handle: (call) => readVendorBalance(call.companyId, vendorId(call)),
  },
];

/**
 * Comes first in the UNION and so names the columns for all four sources. The others must give the
 * same eleven values in the same order. A bill counts in the company's currency where such a total
 * is stored, else with its plain total.
 */
const billEntries = `
  SELECT 'bill' AS type, id AS record_id, bill_date AS date, created_at, COALESCE(bill_number, 'Bill #' || id) AS reference,
    notes AS memo, status, NULL AS transaction_type, COALESCE(base_currency_total, total_amount) AS amount,
    ${billBalanceSql} AS balance, true AS affects_balance
  FROM bills WHERE company_id = $1 AND vendor_id = $2 AND ${isOwedBillSql}`;

/** A credit lowers what is owed when it is used. */
const creditEntries = `
  SELECT 'vendor credit', id, credit_date, created_at, COALESCE(credit_number, 'Credit'), reason, status, NULL,
    -amount, -remaining_amount, false
  FROM vendor_credits WHERE company_id = $1 AND vendor_id = $2`;

/**
 * Payments without a transaction have no journal entry to be found by, so they are read from their
 * own rows. The test for a null transaction keeps posted payments out, which would otherwise count
 * twice. The record id is that of the bill, and nothing is ever left over from such a payment.
 */
const unpostedPayments = `
  SELECT 'unposted payment', bill_id, payment_date, payment_date::timestamptz, COALESCE(payment.reference_number, 'Payment'),
    COALESCE(payment.notes, 'Payment of ' || bill_number), 'completed', NULL, -COALESCE(base_amount, amount), 0, true
  FROM bill_payments payment JOIN bills bill ON bill.id = bill_id
  WHERE bill.company_id = $1 AND vendor_id = $2 AND payment.transaction_id IS NULL`;

/** Journal entries that name the vendor, but for those of bills. In the order of their ids, they are read together. */
const journalEntries = `
  SELECT entry.* FROM (
    SELECT transaction_id AS id FROM transaction_entries WHERE entity_id = $2 AND entity_type = 'vendor'
    UNION
    SELECT id FROM transactions WHERE entity_id = $2 AND entity_type = 'vendor'
    EXCEPT
    SELECT transaction_id FROM bills WHERE vendor_id = $2
    ORDER BY id
  ) named CROSS JOIN LATERAL (
    SELECT
      CASE owner_type
        WHEN 'vendor credit' THEN CASE transaction_type WHEN 'Vendor Refund' THEN 'vendor refund' ELSE 'credit use' END
        WHEN 'bill payment' THEN owner_type
        ELSE 'other'
      END,
      CASE owner_type WHEN 'vendor credit' THEN owner_id ELSE id END, transaction_date, created_at,
      COALESCE(NULLIF(reference_number, ''), NULLIF(description, ''), 'Transaction #' || id), description,
      'completed', transaction_type, COALESCE(payable.amount, total_amount),
      CASE owner_type WHEN 'vendor credit' THEN 0 ELSE COALESCE(payable.amount, 0) END,
      payable.amount IS NOT NULL
    FROM transactions
      CROSS JOIN LATERAL (
        SELECT sum(credit - debit) AS amount
        FROM transaction_entries line
        WHERE transaction_id = transactions.id AND account_id = ANY (ARRAY(
            SELECT id FROM accounts WHERE company_id = $1 AND system_account_type = 'accounts_payable'))
          AND ((line.entity_id = $2 AND line.entity_type = 'vendor')
            OR (line.entity_id IS NULL AND transactions.entity_id = $2 AND transactions.entity_type = 'vendor'))
          AND ${isLineOfNoDocumentSql()}
      ) payable
    WHERE id = named.id AND company_id = $1 AND NOT is_voided AND owner_type IS DISTINCT FROM 'bill'
    LIMIT 1 -- looks these few up, instead of reading all entries of the company
  ) entry`;

/** What a payment has left over, when its bills have got their parts. */
const balance = `(balance + CASE WHEN type IN ('bill payment', 'other') AND affects_balance THEN (
    SELECT COALESCE(sum(COALESCE(base_amount, payment.amount)), 0)
    FROM bill_payments payment JOIN bills ON bills.id = bill_id
    WHERE payment.transaction_id = record_id AND vendor_id = $2
  ) ELSE 0 END)`;

/**
 * Each source must leave out what another one delivers, because the amounts marked as affecting
 * the balance are summed. A credit of 30 with 20 used counts only through its use, as -20. A
 * journal entry without a payable line for the vendor has a null sum there: it shows its total but
 * does not count. For a payment of 75 with 60 assigned, the balance is -75 + 60 = -15. The types
 * under the tabs must be spelled as in the SQL, and readVendorBalance sums the same entries.
 */
const vendorHistory: HistorySources = {
  kind: vendorKind,
  entries: `${billEntries} UNION ALL ${creditEntries} UNION ALL ${unpostedPayments} UNION ALL ${journalEntries}`,
  balance,
  typesByTab: {
    bills: ['bill'],
    payments: ['bill payment', 'unposted payment'],
    credits: ['vendor credit', 'credit use', 'vendor refund'],
    transactions: ['other'],
  },
  owedOnly: 'payables_only',
};

/**
 * Shortens only the list of due bills; open_bills and overdue still cover every open bill.
 */
const dueAtMost = 5;

/**
 * Looks the vendor up first, because the sums below would give plain zeros for an id that does not
 * exist. The figures and the due bills are read through the client of one snapshot, so that they
 * fit each other.
 */
export function readVendorBalance(companyId: number, vendorId: number): Promise<VendorBalance> {
  return readSnapshot(async (client) => {
    await findParty(client, vendorKind, companyId, vendorId);
    // Each of the three parts is an aggregate without GROUP BY and gives exactly one row, so
    // joining them without a condition gives one row too. Outstanding comes from the history's
    // entries and thus includes payments not yet assigned, while overdue comes from the bills
    // alone. A bill due today is not overdue yet, as its date must lie before $3.
    const { rows } = await client.query<Omit<VendorBalance, 'due'>>(
      `SELECT outstanding::float8, overdue::float8, credits::float8, open_bills
       FROM (
         SELECT COALESCE(sum(amount) FILTER (WHERE affects_balance), 0) AS outstanding
         FROM (${vendorHistory.entries}) entry
       ) entries, (
         SELECT COALESCE(sum(balance) FILTER (WHERE due_date < $3), 0) AS overdue, count(*)::integer AS open_bills
         FROM (SELECT due_date, ${billBalanceSql} AS balance FROM bills
           WHERE company_id = $1 AND vendor_id = $2 AND status <> 'paid' AND ${isOwedBillSql}) bill
         WHERE balance > 0
       ) bills, (
         SELECT COALESCE(sum(remaining_amount), 0) AS credits FROM vendor_credits WHERE company_id = $1 AND vendor_id = $2
       ) credits`,
      [companyId, vendorId, todayLocal()],
    );
    return { ...rows[0]!, due: await readDueBills(client, companyId, vendorId) };
  });
}

/**
 * The earliest due dates come first, and the id settles equal dates, so the cut after the limit
 * falls in the same place each time. Whether a bill is still open is judged by its own total and
 * payments; the balance shown comes from the shared expression that the overdue sum uses as well.
 */
async function readDueBills(client: Runner, companyId: number, vendorId: number): Promise<DueBill[]> {
  const { rows } = await client.query<DueBill>(
    `SELECT id, bill_number, due_date, ${billBalanceSql}::float8 AS balance
     FROM bills
     WHERE company_id = $1 AND vendor_id = $2 AND total_amount > amount_paid AND status <> 'paid' AND ${isOwedBillSql}
     ORDER BY due_date, id LIMIT $3`,
    [companyId, vendorId, dueAtMost],
  );
  return rows;
}
