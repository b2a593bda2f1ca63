// Entries of invoices that were deleted, so that their income still counts.
import { badRequest } from '../../../../frame/server/refusal.ts';
import { customerNameSql, type FoundRow, type RepairKind, usd } from '../kind.ts';
import { referencesTo, refuseCorrected, removalPlan } from '../plans.ts';

interface Orphan extends FoundRow {
  date: string;
  reference: string | null;
  /** The invoice that the entry belongs to, where it says so. */
  owner_id: number | null;
}

/**
 * The scan takes unvoided invoice journals that no invoice row points to, then splits them by
 * owner. One owned by an invoice counts when that invoice id is gone from the company. One without
 * an owner counts only if it came from no import batch, has a number that does not start with QB-,
 * and no invoice bears that number. Any other owner falls to ELSE FALSE. A null $2 scans the whole
 * company; a list of ids narrows the scan to those journals.
 */
export const orphans: RepairKind<Orphan> = {
  key: 'orphan_invoice_journal',
  title: 'Entries of deleted invoices',
  what: 'Invoice journals that stayed in the books after their invoice was deleted.',
  why: 'Earlier versions deleted the invoice without its journal entry.',
  prefix: 'tx',
  itemType: 'transaction',
  find: `
    WITH loose AS MATERIALIZED (
      SELECT entry.* FROM transactions entry
      WHERE company_id = $1 AND lower(transaction_type) = 'invoice' AND NOT is_voided
        AND ($2::integer[] IS NULL OR id = ANY ($2))
        AND NOT EXISTS (SELECT FROM invoices WHERE invoices.transaction_id = entry.id)
    )
    SELECT entry.id, transaction_date AS date, total_amount AS amount, reference_number AS reference, owner_id,
      ${customerNameSql} AS party, entry.id AS source_transaction_id
    FROM loose entry LEFT JOIN customers customer ON customer.id = entity_id AND entity_type = 'customer'
    WHERE CASE
      WHEN owner_type = 'invoice' THEN NOT EXISTS (SELECT FROM invoices WHERE id = owner_id AND company_id = $1)
      WHEN owner_type IS NULL THEN import_batch_id IS NULL AND reference_number <> '' AND reference_number NOT LIKE 'QB-%'
        AND NOT EXISTS (SELECT FROM invoices WHERE company_id = $1 AND invoice_number = reference_number)
      ELSE FALSE
    END`,
  // Without a reference the sentence would hold two spaces in a row, which the replace closes up.
  describe: ({ id, reference, amount }) => ({
    document: { type: 'transaction', id, label: `Journal #${id} (Invoice ${reference ?? 'without a number'})` },
    problem: `No invoice ${reference ?? ''} exists for this ${usd(amount)} invoice journal.`.replace('  ', ' '),
  }),
  async plan(client, scope, { id, date, reference, owner_id }) {
    // The log entry must begin with, say, "Invoice 1042 deleted", in any case of letters.
    // starts_with is used rather than LIKE, so a % or _ within a number stays an ordinary
    // character. A null reference makes the whole pattern null, which matches no row.
    const { rowCount: isProved } = await client.query(
      `SELECT FROM accounting_audit_log
       WHERE company_id = $1 AND entity_type = 'invoice' AND action = 'delete'
         AND starts_with(lower(changes ->> 'summary'), lower('Invoice ' || $2 || ' deleted')) LIMIT 1`,
      [scope.companyId, reference],
    );
    // An owner id is enough by itself, since the journal then names the invoice that is gone. Only
    // a journal without one needs the audit log to vouch for it.
    if (owner_id === null && !isProved)
      throw badRequest(
        'Nothing shows that an invoice with this number was deleted in this app, so this may be imported, seeded or opening history. Open it to decide whether it belongs in your books.',
      );
    await refuseCorrected(client, scope.companyId, id);
    // No invoice id is passed, so the deleted invoice that still stands as owner is not reported
    // as a reference.
    const references = await referencesTo(client, id);
    if (references.length > 0)
      throw badRequest(
        `Other records refer to this journal (${references.join(', ')}), so it is not removed automatically. Open it to review.`,
      );
    const label = `Invoice ${reference ?? `#${owner_id}`}`;
    // The owner goes along to the deletion of the journal; a journal that was matched by its
    // number alone has none to give.
    const owner = owner_id === null ? undefined : { type: 'invoice', id: owner_id };
    return removalPlan(client, scope, {
      journals: [{ id, date, owner }],
      label,
      memo: `Correction: orphan journal of deleted ${label}`,
      reference: `CORR-${reference ?? id}`,
    });
  },
};
