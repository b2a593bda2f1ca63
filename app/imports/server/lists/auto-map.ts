// Maps what the history has brought without a place of its own onto the records that the company has.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { AutoMapper, type MappingSummary } from '../../common/auto-mapping.ts';
import { sourceNameOf, suspenseTag } from '../finders/accounts.ts';

/**
 * For each kind, what needs a place and what could give it one. The keys are also the values that
 * a request may name as its `type`. Accounts are split by the suspense tag, so one in suspense is
 * not offered as a target for another. Customers and vendors start from the same names, as an
 * entry without an `entity_id` doesn't tell which of the two it means.
 */
const kinds = {
  accounts: {
    given: `SELECT account_name, account_number, account_type AS type FROM accounts
      WHERE company_id = $1 AND strpos(upper(account_name), '${suspenseTag}') > 0 ORDER BY id`,
    existing: `SELECT id, account_name, account_number, account_type FROM accounts
      WHERE company_id = $1 AND strpos(upper(account_name), '${suspenseTag}') = 0 AND is_active IS NOT FALSE ORDER BY id`,
  },
  customers: {
    given: `SELECT DISTINCT entity_name AS customer_name FROM transaction_entries
      WHERE company_id = $1 AND entity_id IS NULL AND entity_name <> '' ORDER BY 1`,
    existing: 'SELECT id, customer_name, email, phone FROM customers WHERE company_id = $1 AND is_active ORDER BY id',
  },
  vendors: {
    given: `SELECT DISTINCT entity_name AS vendor_name FROM transaction_entries
      WHERE company_id = $1 AND entity_id IS NULL AND entity_name <> '' ORDER BY 1`,
    existing: 'SELECT id, vendor_name, email, phone FROM vendors WHERE company_id = $1 AND is_active ORDER BY id',
  },
} as const;

/** For accounts these are the ones in suspense. */
export async function autoMap(companyId: number, body: unknown): Promise<{ success: true; summary: MappingSummary }> {
  const { type } = fieldsOf(body);
  // `Object.hasOwn` rather than `in`, which would also let inherited names such as "toString"
  // through.
  if (typeof type !== 'string' || !Object.hasOwn(kinds, type))
    throw badRequest(`type must be one of: ${Object.keys(kinds).join(', ')}`);
  const { given, existing } = kinds[type as keyof typeof kinds];
  const [{ rows }, known] = await Promise.all([
    database.query(given, [companyId]),
    database.query(existing, [companyId]),
  ]);
  // The tag is taken off, so that the name from the file is compared. Rows of customers and
  // vendors have no `account_name` and pass as they are.
  const records = rows.map((row) =>
    row.account_name ? { ...row, account_name: sourceNameOf(row.account_name) } : row,
  );
  // Both sides go in under the same key. Only the summary is answered; nothing is written here.
  const { summary } = new AutoMapper().autoMap({ [type]: records }, { [type]: known.rows });
  return { success: true, summary };
}
