// How fast an accountant sees 200 clients at once, with 1,000,000 journal lines between them.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

const clientCount = 200;
/**
 * Each entry gets two lines, hence 1,000,000 lines; spread evenly, that is 2,500 entries for each
 * client.
 */
const entryCount = 500_000;

/**
 * Measures the three screens twice: first on books that are mostly reconciled, then on the same
 * books made to look freshly imported. The order can't be turned round, because the updates in
 * between overwrite the dates and marks that the first round depends on.
 */
export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const accountant = await register(addresses.url);
  const books = await accountant.createCompany('Client 0');
  await fillClients(books.companyId);
  // Asks through the session of the first client. Without atMost the figure is reported with no
  // limit, since spreading undefined adds no property.
  const measure = async (what: string, path: string, atMost?: number) => {
    const value = await medianMs(15, async () => {
      const { status, body } = await books.get(`/api/accountant/${path}`);
      if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    });
    report({ what: `${what} of ${clientCount} clients`, value, unit: 'ms', ...(atMost && { atMost }) });
  };
  await measure('Dashboard', 'dashboard', 250);
  await measure('Review of reconciliations', 'bank-rec-review', 300);
  await measure('Review queue', 'je-review-queue', 200);
  // A firm that has just come from another program: everything is new, and nothing is reconciled.
  await query(`UPDATE transactions SET created_at = now() WHERE company_id IN (${ownClients})`, [books.companyId]);
  // Takes back the mark 2 that fillClients put on the older bank lines, so that afterwards no line
  // of these clients has it.
  await query(
    `UPDATE transaction_entries SET is_reconciled = 0 WHERE is_reconciled = 2 AND company_id IN (${ownClients})`,
    [books.companyId],
  );
  // The two updates left an old version of each changed row behind. FULL rewrites the tables
  // without them and ANALYZE renews the planner's statistics, so the second round measures the new
  // state of the books and not the leftovers. It is a query of its own because VACUUM can't run
  // inside a transaction block.
  await query('VACUUM (FULL, ANALYZE) transactions, transaction_entries');
  await measure('After an import, the dashboard', 'dashboard');
  await measure('After an import, the review of reconciliations', 'bank-rec-review');
  await measure('After an import, the review queue', 'je-review-queue');
  await closeDatabase();
  await stop();
}

/** Those of whoever created the first one: other parts may have left companies in the database. */
const ownClients = 'SELECT id FROM companies WHERE created_by = (SELECT created_by FROM companies WHERE id = $1)';

/** Past the posting core. Entries were written on their days, one client after the other, and all but the latest are reconciled. */
async function fillClients(modelId: number): Promise<void> {
  // Adds 199 companies to the one that exists, which makes 200. They take over its created_by, and
  // by that ownClients finds them in the statements below.
  await query(
    `WITH company AS (
       INSERT INTO companies (name, created_by, is_active)
       SELECT 'Client ' || number, created_by, TRUE FROM companies, generate_series(1, $2::integer - 1) number WHERE id = $1
       RETURNING id, created_by
     )
     INSERT INTO company_users (company_id, user_id, role_id) SELECT id, created_by, 1 FROM company`,
    [modelId, clientCount],
  );
  // Gives each new company a copy of the first one's accounts; the first is left out, or it would
  // have them twice. This must precede the entries, which look up 'Business Checking' and the
  // income and expense accounts of each company.
  await query(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type, is_bank_account)
     SELECT company.id, account_number, account_name, account_type, is_bank_account
     FROM accounts CROSS JOIN companies company
     WHERE company_id = $1 AND company.id <> $1 AND company.id IN (${ownClients})`,
    [modelId],
  );
  // Entry 1 falls 1,824 days back and entry 500,000 on today, about 274 a day, and successive
  // entries go to successive clients. The product is cast to bigint because it would overflow an
  // integer from about 1.18 million entries on. Each entry debits an income or expense account and
  // credits the bank with the same amount. Bank lines more than 40 days old get the mark 2, so
  // some 11,000 stay open, about 56 for each client.
  await query(
    `WITH client AS (
       SELECT array_agg(id ORDER BY id) AS ids, min(created_by) AS user_id FROM companies WHERE id IN (${ownClients})
     ), entry AS (
       INSERT INTO transactions (company_id, transaction_date, created_at, created_by, total_amount, description)
       SELECT ids[1 + number % cardinality(ids)], day, day, user_id, 10 + number % 90, 'Delivery ' || number
       FROM client, generate_series(1, $2::integer) number, LATERAL (
         SELECT current_date - ((($2 - number)::bigint * 1825) / $2)::integer AS day
       ) written
       ORDER BY number
       RETURNING id, company_id, transaction_date, total_amount
     ), account AS (
       SELECT company_id, min(id) FILTER (WHERE account_name = 'Business Checking') AS bank,
         array_agg(id) FILTER (WHERE account_type IN ('Income', 'Expense')) AS ids
       FROM accounts GROUP BY company_id
     )
     INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit, is_reconciled)
     SELECT company_id, entry.id, transaction_date, line.account_id, line.debit, line.credit,
       CASE WHEN transaction_date < current_date - 40 THEN line.mark ELSE 0 END
     FROM entry JOIN account USING (company_id), LATERAL (VALUES
       (ids[1 + entry.id % cardinality(ids)], total_amount, 0, 0), (bank, 0, total_amount, 2)
     ) line (account_id, debit, credit, mark)`,
    [modelId, entryCount],
  );
  await settleBooks();
}
