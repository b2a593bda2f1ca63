// What the deletion of an invoice means for the estimate that it billed. Draws and amounts are free by themselves then.
import type { Transaction } from '../../../frame/server/database.ts';

/** Called before the invoice is locked: whoever bills an estimate holds it first, too. */
export async function releaseEstimate(client: Transaction, companyId: number, invoiceId: number): Promise<void> {
  await client.query(
    `UPDATE estimates
     SET status = CASE WHEN link.status_before = 'sent' AND accepted_at IS NOT NULL THEN 'accepted' ELSE link.status_before END,
       updated_at = now()
     FROM estimate_invoices link
     WHERE link.invoice_id = $2 AND link.estimate_id = estimates.id AND estimates.company_id = $1
       AND estimates.status = 'converted'`,
    [companyId, invoiceId],
  );
}
