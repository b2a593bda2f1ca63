// Entries whose debits and credits differ. Nobody but a person can tell which line is wrong.
import { documentLabel, type FoundRow, type RepairKind, usd } from '../kind.ts';

/**
 * The two sums arrive as text and are only shown; the comparing and subtracting is done in SQL.
 * Type and reference may be null on entries that were never given one.
 */
interface UnbalancedEntry extends FoundRow {
  reference: string | null;
  type: string | null;
  debits: string;
  credits: string;
}

/**
 * This kind has no plan, it only lists. Voided entries, opening balances and entries linked to an
 * invoice are left out, as are entries this tool posted itself. An entry already repaired is
 * skipped only where the log says "adjusted": the original then stays unbalanced in its locked
 * period while the correction carries the opposite difference. IS DISTINCT FROM keeps entries
 * whose type or owner is null, which a plain <> would drop.
 */
export const unbalanced: RepairKind<UnbalancedEntry> = {
  key: 'unbalanced',
  title: 'Entries out of balance',
  what: 'Journal entries whose debits and credits differ.',
  why: 'Imports and earlier versions could save an entry without one of its lines.',
  prefix: 'tx',
  itemType: 'transaction',
  // Entries of invoices are compared with their invoice. A correction that completes a locked entry balances with that one.
  find: `
    WITH summed AS MATERIALIZED (
      SELECT transaction_id, sum(debit) AS debits, sum(credit) AS credits FROM transaction_entries
      WHERE company_id = $1 AND ($2::integer[] IS NULL OR transaction_id = ANY ($2))
      GROUP BY transaction_id HAVING sum(debit) <> sum(credit)
    )
    SELECT entry.id, transaction_date AS date, abs(debits - credits) AS amount, debits, credits,
      reference_number AS reference, transaction_type AS type, entry.id AS source_transaction_id,
      COALESCE(customer_name, vendor_name) AS party, public_amount IS NOT NULL AS is_pay
    FROM summed JOIN transactions entry ON entry.id = summed.transaction_id
    LEFT JOIN customers ON customers.id = entity_id AND entity_type = 'customer'
    LEFT JOIN vendors ON vendors.id = entity_id AND entity_type = 'vendor'
    WHERE NOT is_voided AND owner_type IS DISTINCT FROM 'voided transaction'
      AND transaction_type IS DISTINCT FROM 'Opening Balance'
      AND NOT EXISTS (SELECT FROM invoices WHERE invoices.transaction_id = entry.id)
      AND NOT EXISTS (SELECT FROM review_repair_log WHERE correcting_transaction_id = entry.id)
      AND NOT EXISTS (
        SELECT FROM review_repair_log log LEFT JOIN invoices ON invoices.id = item_id AND category = 'duplicate_invoice_journal'
        WHERE log.company_id = $1 AND adjusted AND (source_transaction_id = entry.id OR invoice_number = reference_number)
      )`,
  // The difference is absolute, so debits of 100 with credits of 90 read the same as the reverse:
  // they differ by 10. The two sums before it show which side is short.
  describe: ({ id, type, reference, debits, credits, amount }) => ({
    document: { type: 'transaction', id, label: documentLabel(type, reference) },
    problem: `Debits ${usd(debits)} and credits ${usd(credits)} differ by ${usd(amount)}.`,
  }),
};
