// Names that were typed as payees and belong to nobody on file.
import { database } from '../../../frame/server/database.ts';
import type { OtherPayee } from '../../common/print-queue.ts';

/** The latest first. What was voided was paid to nobody. Lines that name a party by its id stay out, also when it has another name by now. */
export async function readOtherPayees(companyId: number): Promise<OtherPayee[]> {
  const { rows } = await database.query<OtherPayee>(
    `WITH payee AS (
       SELECT line.entity_name AS name, count(DISTINCT transaction_id)::integer AS transaction_count,
         sum(debit)::text AS total_amount, min(line.transaction_date) AS first_date, max(line.transaction_date) AS last_date
       FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id
       WHERE line.company_id = $1 AND trim(line.entity_name) <> '' AND line.entity_id IS NULL AND NOT is_voided
         AND NOT EXISTS (SELECT FROM transactions voided WHERE voided.void_transaction_id = entry.id)
       GROUP BY line.entity_name
     )
     SELECT * FROM payee WHERE lower(trim(name)) NOT IN (
       SELECT lower(trim(customer_name)) FROM customers WHERE company_id = $1
       UNION SELECT lower(trim(vendor_name)) FROM vendors WHERE company_id = $1
       UNION SELECT lower(trim(first_name || ' ' || last_name)) FROM employees WHERE company_id = $1
     )
     ORDER BY last_date DESC, name`,
    [companyId],
  );
  return rows;
}
