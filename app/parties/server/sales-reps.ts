// Sales reps: who sells for the company and may earn a commission, paid through the vendor that stands for the person.

import { type BodyColumns, readColumns, readText } from '../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../frame/common/field-rules.ts';
import type { Author } from '../../frame/server/audit.ts';
import { refuseDuplicate, refuseInUse } from '../../frame/server/conflicts.ts';
import { database, type Runner, type Transaction, transaction } from '../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../frame/server/refusal.ts';
import { saveOnce } from '../../frame/server/request-keys.ts';
import { decimalColumn, readId } from '../../frame/server/routes.ts';
import { type Columns, insertRow, updateRow } from '../../frame/server/rows.ts';
import { readSwitch } from '../../frame/server/switches.ts';
import { journalTransaction } from '../../ledger/server/journal/balances.ts';
import { vendorKind } from '../common/party-kinds.ts';
import type { AppliedPercent, SalesRep } from '../common/sales-rep.ts';
import { announceParty, findParty, type PartyRow } from './parties.ts';

/**
 * Stands for a breach of the unique pair of company and name, on creating as well as on renaming.
 */
const nameIsTaken = new Refusal(409, 'A sales rep with this name already exists');

export async function readSalesReps(client: Runner, companyId: number): Promise<SalesRep[]> {
  // The left join keeps reps without a vendor in the list; their two linked columns are null.
  const { rows } = await client.query<SalesRep>(
    `SELECT r.*, v.vendor_name AS linked_vendor_name, v.is_1099_eligible AS linked_vendor_is_1099
     FROM sales_reps r LEFT JOIN vendors v ON v.id = r.vendor_id
     WHERE r.company_id = $1
     ORDER BY r.name`,
    [companyId],
  );
  return rows;
}

export async function createSalesRep(companyId: number, body: unknown): Promise<SalesRep> {
  // The null name comes first and is overwritten by a sent one, so a body without a name is
  // refused by readRep instead of passing as "not sent".
  const columns = await readRep(companyId, { name: null, ...fieldsOf(body) });
  // No lookup goes before the insert. The table's unique constraint decides, so two requests at
  // once can't both get the same name.
  return refuseDuplicate(nameIsTaken, () =>
    saveOnce(companyId, body, (client) => insertRow<SalesRep>(client, 'sales_reps', companyId, columns)),
  );
}

/** Gives a rep's sales that aren't settled a new percent. */
type ApplyPercent = (client: Transaction, author: Author, repId: number, percent: string) => Promise<AppliedPercent>;

/**
 * One function for the whole process, undefined until followRepPercent is called; a later call
 * replaces it. Until then updateSalesRep saves the rep and leaves the bookings alone.
 */
let applyPercent: ApplyPercent | undefined;

/** For the area that keeps what reps have sold on commission, and its entries in the journal. */
export function followRepPercent(apply: ApplyPercent): void {
  applyPercent = apply;
}

/**
 * Changes what the body carries. With `apply_pct_to_unpaid_bookings`, the rep's bookings that aren't settled take the
 * new percent too; the answer then counts them.
 */
export async function updateSalesRep(
  author: Author,
  id: number,
  body: unknown,
): Promise<SalesRep & Partial<AppliedPercent>> {
  const { companyId } = author;
  const fields = fieldsOf(body);
  const columns = await readRep(companyId, fields);
  const isActive = readSwitch(fields, 'is_active');
  // Null means that there is no switch to apply, so the column is left out and the rep keeps its
  // state.
  if (isActive !== null) columns.is_active = isActive;
  return refuseDuplicate(nameIsTaken, () =>
    journalTransaction(async (client) => {
      // The rep is saved and the percent applied with the same client, so a failure in the second
      // undoes the first. `updated_at` is set even when the body carries no column.
      const rep = await updateRow<SalesRep>(client, 'sales_reps', companyId, id, {
        ...columns,
        updated_at: new Date(),
      });
      if (!rep) throw notFound('Sales rep not found');
      // A percent that wasn't sent and one that was cleared both end as null here.
      const percent = (columns.default_commission_percent ?? null) as string | null;
      // The flag has to be exactly true; text such as `true` doesn't count. Without a percent, or
      // with nobody to apply it, the answer is the plain rep with no count.
      if (fields.apply_pct_to_unpaid_bookings !== true || percent === null || !applyPercent) return rep;
      return { ...rep, ...(await applyPercent(client, author, id, percent)) };
    }),
  );
}

/** Makes a vendor of the rep, so that commissions appear on a vendor's history and on the 1099 report. */
export function createMatchingVendor(companyId: number, id: number): Promise<PartyRow> {
  const vendorExists = 'A vendor with this name already exists — link manually using the picker';
  return refuseDuplicate(new Refusal(409, vendorExists), () =>
    transaction(async (client) => {
      // The lock holds until the transaction ends. Without it, two calls at once could both find
      // the rep unlinked and go on to make a vendor. This kind of lock still lets other rows that
      // refer to the rep be inserted.
      const { rows } = await client.query<SalesRep>(
        'SELECT * FROM sales_reps WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
        [id, companyId],
      );
      const [rep] = rows;
      if (!rep) throw notFound('Sales rep not found');
      if (rep.vendor_id !== null) throw new Refusal(409, 'This rep is already linked to a vendor');
      // If the name is taken, the insert fails on the vendors' unique constraint, and the whole
      // transaction is undone with a 409.
      const vendor = await insertRow<PartyRow>(client, 'vendors', companyId, {
        vendor_name: rep.name,
        email: rep.email,
        phone: rep.phone,
        is_1099_eligible: true,
        vendor_1099_type: 'NEC',
      });
      // The id alone is enough here, since the row was found by company and locked above.
      await client.query('UPDATE sales_reps SET vendor_id = $2, updated_at = now() WHERE id = $1', [id, vendor.id]);
      // Waits for the commit, so that a vendor that is rolled back is never announced.
      client.afterCommit(() => announceParty(vendorKind, vendor, 'created'));
      return vendor;
    }),
  );
}

export async function deleteSalesRep(companyId: number, id: number): Promise<void> {
  const inUse = 'Sales rep is referenced by invoices or estimates. Deactivate instead of deleting.';
  // The database's foreign keys find the uses; no query looks for them first. A linked vendor
  // doesn't stand in the way, as that reference lies on the rep's own row.
  const { rowCount } = await refuseInUse(badRequest(inUse), () =>
    database.query('DELETE FROM sales_reps WHERE id = $1 AND company_id = $2', [id, companyId]),
  );
  // An unknown id and a rep of another company look the same to the caller.
  if (rowCount === 0) throw notFound('Sales rep not found');
}

/**
 * Body fields outside this list don't become columns through it; `vendor_id` and `is_active` are
 * read separately. Five digits with two decimals match the table's DECIMAL(5,2), whose largest
 * value is 999.99.
 */
const repColumns: BodyColumns = {
  name: [readText],
  initials: [readText],
  email: [readText],
  phone: [readText],
  rep_type: [readText],
  notes: [readText],
  default_commission_percent: [decimalColumn('default_commission_percent', { digits: 5, decimals: 2 })],
};

/** The columns for the fields that a request carries. */
async function readRep(companyId: number, fields: Record<string, unknown>): Promise<Columns> {
  const columns = readColumns(fields, repColumns);
  // Only null is refused. On an update, a name that wasn't sent is undefined and passes, so the
  // stored one stays.
  if (columns.name === null) throw badRequest('name is required');
  // Presence decides: a `vendor_id` sent as null or empty unlinks the vendor, and one that wasn't
  // sent leaves the link alone.
  if ('vendor_id' in fields) columns.vendor_id = await readVendor(companyId, fields.vendor_id);
  return columns;
}

async function readVendor(companyId: number, value: unknown): Promise<number | null> {
  if (isEmptyField(value)) return null;
  // A value that gives no id becomes 0, which no serial id has, so it ends like an unknown vendor.
  // The search is held to the company, so another company's vendor is refused too.
  return (await findParty(database, vendorKind, companyId, readId(value) ?? 0)).id;
}
