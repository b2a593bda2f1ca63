// How fast the contractors of a large company and their 1099 totals appear.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { filledCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';

/**
 * Adds 5,000 contractors and 50,000 checks to a company with large books, then times three views
 * of their yearly totals. The contractors have to be inserted before the checks, which are dealt
 * out among the vendors found at that moment. One untimed summary proves that the data arrived and
 * supplies the contractor whose payments are read last.
 */
const vendorCount = 5000;
const paymentCount = 50_000;
const taxYear = new Date().getFullYear() - 1;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { company, books } = await filledCompany(await register(addresses.url), fillBooks);
  const { clearingAccountId } = books;
  // This account came with the company, not from fillBooks, so its id has to be looked up by name.
  // It pays the checks, and the clearing account takes the debits.
  const { rows } = await query<{ id: number }>(
    "SELECT id FROM accounts WHERE company_id = $1 AND account_name = 'Business Checking'",
    [company.companyId],
  );
  // Padding with ones gives each tax id nine digits: contractor 42 gets 111111142.
  await query(
    `INSERT INTO vendors (company_id, vendor_name, is_1099_eligible, tax_id)
     SELECT $1, 'Contractor ' || number, TRUE, lpad(number::text, 9, '1') FROM generate_series(1, $2::integer) number`,
    [company.companyId, vendorCount],
  );
  // With 5,000 vendors each gets ten checks: the vendor in place 43 takes numbers 42, 5042 and so
  // on up to 45042. Amounts lie between 10 and 909.
  await query(payStatement, [company.companyId, paymentCount, taxYear, rows[0]!.id, clearingAccountId]);
  await query('VACUUM ANALYZE');
  const { body } = await company.get(`/api/1099/summary?taxYear=${taxYear}`);
  if (body.vendors.length !== vendorCount) throw new Error(`${body.vendors.length} contractors are listed`);
  const [{ id, total_paid: most }] = body.vendors;
  // Written as a negation so that a missing total fails as well, not just zero.
  if (!(most > 0)) throw new Error('Nobody was paid');
  const measure = async (what: string, path: string, atMost: number) => {
    // The year is added with an ampersand, so every path passed in must already contain its
    // question mark, even when nothing follows it.
    const value = await medianMs(9, () => company.get(`/api/1099/${path}&taxYear=${taxYear}`));
    report({ what, value, unit: 'ms', atMost });
  };
  await measure('1099 list of 5,000 contractors', 'summary?', 300);
  await measure('First page of the 1099 setup', 'summary?all=true&page=1&limit=50', 300);
  await measure('Payments of one contractor', `payments?vendorId=${id}`, 30);
  await closeDatabase();
  await stop();
}

/** Checks to each vendor in turn, over the whole year. */
const payStatement = `
  WITH vendor AS (
    SELECT id, row_number() OVER (ORDER BY id) AS place, count(*) OVER () AS total FROM vendors WHERE company_id = $1
  ), entry AS (
    INSERT INTO transactions (company_id, transaction_date, transaction_type, total_amount, entity_type, entity_id)
    SELECT $1, make_date($3, 1, 1) + number % 365, 'Check', 10 + number % 900, 'vendor', vendor.id
    FROM generate_series(1, $2::integer) number JOIN vendor ON place = 1 + number % total
    RETURNING id, transaction_date, total_amount
  )
  INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
  SELECT $1, entry.id, entry.transaction_date, line.account_id, line.debit, line.credit
  FROM entry
  CROSS JOIN LATERAL (VALUES ($5::integer, total_amount, 0), ($4::integer, 0, total_amount)) line (account_id, debit, credit)`;
