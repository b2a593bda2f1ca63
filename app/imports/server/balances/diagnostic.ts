// What support asks for when a balance sheet was imported and its accounts look wrong.
import { database } from '../../../frame/server/database.ts';

export async function diagnoseBalanceSheet(companyId: number) {
  // The queries don't need one another's results, so they run side by side; if one fails, the
  // whole diagnosis fails. The unique indexes describe the accounts table and are the same for
  // every company, while the other queries are bound to the one asked for.
  const [companies, constraints, importBatches, liabilitySamples] = await Promise.all([
    database.query('SELECT id, name FROM companies WHERE id = $1', [companyId]),
    database.query(
      `SELECT indexname AS index_name, indexdef AS definition FROM pg_indexes
       WHERE schemaname = 'public' AND tablename = 'accounts' AND indexdef LIKE 'CREATE UNIQUE%' ORDER BY indexname`,
    ),
    database.query(
      `SELECT id, company_id, batch_name, import_phase, status, records_imported, migration_date FROM qb_import_batches
       WHERE company_id = $1 AND import_phase = 2 ORDER BY id DESC LIMIT 10`,
      [companyId],
    ),
    database.query(
      `SELECT account.id, account_name, account_type, balance, total_debits, total_credits
       FROM accounts account CROSS JOIN LATERAL (
         SELECT COALESCE(sum(debit), 0) AS total_debits, COALESCE(sum(credit), 0) AS total_credits
         FROM transaction_entries WHERE account_id = account.id
       ) line
       WHERE company_id = $1
         AND account_type IN ('Long-Term Liability', 'Other Current Liability', 'Accounts Payable', 'Equity')
       ORDER BY account_type, account_name LIMIT 20`,
      [companyId],
    ),
  ]);
  // Each sample has the stored balance next to the debits and credits summed from its entry lines,
  // so that a difference shows. An account without lines has sums of 0 and is still listed.
  return {
    companies: companies.rows,
    constraints: constraints.rows,
    importBatches: importBatches.rows,
    liabilitySamples: liabilitySamples.rows,
  };
}
