// Leases: who lives in a flat, for how much, and which invoices ask for the rent.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { dayInMonth } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { amountColumn, readDay, readReference } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import type { BilledRent, Lease, ListedLease } from '../../common/properties.ts';
import { ensureReAccounts } from '../re-accounts.ts';
import { heldDepositsSql } from './held-deposits.ts';

export type LeaseRow = Omit<Lease, 'updated_at'> & { updated_at: Date };

/** What changes while somebody lives there. */
const terms: BodyColumns = {
  rent_amount: [amountColumn('The rent')],
  rent_due_day: [readDueDay],
  lease_end: [readDay],
  security_deposit_amount: [(value) => amountColumn('The security deposit')(value) ?? '0'],
  notes: [readText],
};

/**
 * Blank, zero or unreadable input falls back to the 1st, because Number gives 0 or NaN for it and
 * the 1 replaces both; -1, 2.5 and 32 are refused. A 31 is fine for short months too, since
 * billRent fits the day to the month it bills.
 */
function readDueDay(value: unknown): number {
  const day = Number(value) || 1;
  if (!(Number.isInteger(day) && day >= 1 && day <= 31)) throw badRequest('The rent is due on a day from 1 to 31');
  return day;
}

const incomplete = 'unit_id, tenant_customer_id, rent_amount, and lease_start are required';

/**
 * Reads and checks the body before it touches the database, then locks the unit, checks the tenant
 * and inserts. Unit, tenant and start day are read apart from the terms, as they are fixed once
 * the lease exists: changeLease reads its columns from terms alone.
 */
export async function createLease(client: Transaction, author: Author, body: unknown): Promise<LeaseRow> {
  const fields = fieldsOf(body);
  const { companyId, userId, actor } = author;
  const [unit_id, tenant_customer_id] = [readReference(fields.unit_id), readReference(fields.tenant_customer_id)];
  const [given, lease_start] = [readColumns(fields, terms), readDay(fields.lease_start)];
  // An absent rent is undefined and a blank one null, so both are folded into null for this test.
  // A rent of 0 is not caught here; billRent refuses to bill it.
  if (unit_id === null || tenant_customer_id === null || (given.rent_amount ?? null) === null || !lease_start)
    throw badRequest(incomplete);
  // The row count says enough, so no column is selected. The lock makes two new leases for one
  // unit wait for each other, and the company in the condition makes a foreign unit look like a
  // missing one.
  const { rowCount } = await client.query('SELECT FROM pm_units WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE', [
    unit_id,
    companyId,
  ]);
  if (rowCount === 0) throw notFound('Unit not found');
  await requireOwn(client, companyId, { customers: [tenant_customer_id] });
  // A second active lease on the unit breaks a uniqueness rule of the database, which becomes this
  // 422. Of two requests sent at once, one creates the lease and the other is refused.
  const lease = await refuseDuplicate(new Refusal(422, 'This unit already has an active lease. End it first.'), () =>
    insertRow<LeaseRow>(client, 'pm_leases', companyId, {
      ...given,
      ...{ unit_id, tenant_customer_id, lease_start, created_by: userId },
    }),
  );
  const summary = `Lease: unit #${unit_id}, rent $${lease.rent_amount}/mo`;
  auditChange(client, companyId, actor, 'pm_lease', lease.id, 'create', summary);
  return lease;
}

export async function changeLease(
  client: Transaction,
  { companyId, actor }: Author,
  id: number,
  body: unknown,
): Promise<LeaseRow> {
  const fields = fieldsOf(body);
  // Held before the body is judged, so an unknown lease is reported as such even if nothing was
  // sent to change, and the row stays locked until the update.
  await holdLease(client, companyId, id, fields.updated_at);
  const given = readColumns(fields, terms);
  if (Object.keys(given).length === 0) throw badRequest('No fields to update');
  // Undefined means the rent was not sent and stays as it is; null means it was sent blank, which
  // would leave the lease without a rent.
  if (given.rent_amount === null) throw badRequest('Enter the rent');
  const lease = (await updateRow<LeaseRow>(client, 'pm_leases', companyId, id, { ...given, updated_at: new Date() }))!;
  auditChange(client, companyId, actor, 'pm_lease', id, 'update', `Lease changed, rent $${lease.rent_amount}/mo`);
  return lease;
}

/**
 * Locks the lease until the transaction ends. changeLease passes on the updated_at it was sent;
 * billRent passes none, as it changes nothing in the lease itself.
 */
export const holdLease = (client: Transaction, companyId: number, id: number, updatedAt?: unknown): Promise<LeaseRow> =>
  holdRecord<LeaseRow>(client, 'pm_leases', companyId, id, updatedAt, 'Lease not found');

/**
 * Shows two sums side by side: deposit_held is what the tenant has in trust altogether,
 * lease_deposit the part that belongs to this lease. A tenant with 5000 of earnest money and two
 * deposits of 800 shows 6600 and 800 on both rows.
 */
export async function readRentRoll(companyId: number, includeEnded: string | undefined): Promise<ListedLease[]> {
  // The deposits are worked out over the company's leases before the status filter applies,
  // because the share of one lease depends on the tenant's others. Grouping by lease keeps the
  // join from doubling rows, and a lease with nothing held gets 0 and no account. The inner query
  // reuses $1, so the company must stay the first parameter.
  const { rows } = await query<ListedLease>(
    `SELECT lease.*, unit_label, property.name AS property_name, property_id, customer_name AS tenant_name,
       (SELECT COALESCE(sum(signed_amount), 0)::float8 FROM trust_ledger_entries WHERE customer_id = tenant_customer_id) AS deposit_held,
       COALESCE(lease_deposit, 0)::float8 AS lease_deposit, deposit_account_id
     FROM pm_leases lease JOIN pm_units unit ON unit.id = unit_id JOIN pm_properties property ON property.id = property_id
       JOIN customers tenant ON tenant.id = tenant_customer_id
       LEFT JOIN (
         SELECT lease_id, sum(held) AS lease_deposit, max(trust_account_id) AS deposit_account_id
         FROM (${heldDepositsSql('company_id = $1')}) deposit WHERE held > 0 GROUP BY lease_id
       ) deposit ON lease_id = lease.id
     WHERE lease.company_id = $1 AND ($2 OR status = 'active')
     ORDER BY property.name, unit_label, lease_start DESC`,
    [companyId, includeEnded === 'true'],
  );
  return rows;
}

export interface LetProperty {
  unit_label: string;
  name: string;
  /** As documents and entries are tagged with it. */
  tracking_assignments: { dimension_id: number; value_id: number }[];
}

/**
 * Finds the flat's label, its building's name and the tags for reports. The lease points to an
 * existing unit, so one row is expected.
 */
export async function readProperty(client: Transaction, lease: LeaseRow): Promise<LetProperty> {
  const { rows } = await client.query<{
    unit_label: string;
    name: string;
    dimension_id: number | null;
    value_id: number;
  }>(
    `SELECT unit_label, property.name, dimension_id, value.id AS value_id
     FROM pm_units unit JOIN pm_properties property ON property.id = property_id
       LEFT JOIN tracking_dimension_values value ON value.id = property_dimension_value_id
     WHERE unit.id = $1`,
    [lease.unit_id],
  );
  const { dimension_id, value_id, ...names } = rows[0]!;
  // A building without a dimension value comes out of the left join with nulls, and then gets no
  // tags rather than a tag of nulls.
  return { ...names, tracking_assignments: dimension_id === null ? [] : [{ dimension_id, value_id }] };
}

/** Drafts the invoice of a month. The lease is locked, so a second try finds the first one's invoice. */
export async function billRent(client: Transaction, author: Author, id: number, body: unknown): Promise<BilledRent> {
  const { companyId } = author;
  const { month } = fieldsOf(body);
  // The pattern wants two digits for the month: 2026-02 passes, 2026-2 and 2026-13 do not. What
  // passes can be put into a date as it is.
  if (isEmptyField(month) || !/^\d{4}-(0[1-9]|1[0-2])$/.test(String(month)))
    throw badRequest('Enter the month as YYYY-MM, such as 2027-02');
  const lease = await holdLease(client, companyId, id);
  if (toCents(lease.rent_amount) === 0) throw new Refusal(422, 'This lease has no rent to bill.');
  // The first day stands for the whole month, both as the invoice date and as the key under which
  // the month counts as billed.
  const firstDay = `${month}-01`;
  // The join counts a month as billed while its invoice exists, so deleting the draft lets the
  // month be billed again.
  const { rows } = await client.query<{ invoice_number: string }>(
    `SELECT invoice_number FROM pm_rent_invoices JOIN invoices ON invoices.id = invoice_id
     WHERE lease_id = $1 AND billed_month = $2`,
    [id, firstDay],
  );
  if (rows[0]) throw new Refusal(409, `Rent for ${month} is on invoice ${rows[0].invoice_number} already.`);
  const property = await readProperty(client, lease);
  const { rental_income } = await ensureReAccounts(client, companyId);
  const [year, number] = String(month).split('-').map(Number) as [number, number];
  // The due day is fitted to the month: for a lease due on the 31st, 2026-02 gives 2026-02-28. The
  // rent goes through cents, so the price is a clean decimal text.
  const invoice = await insertInvoice(
    client,
    author,
    {
      ...{ customer_id: lease.tenant_customer_id, status: 'draft', invoice_date: firstDay },
      due_date: dayInMonth(year, number, lease.rent_due_day),
      tracking_assignments: property.tracking_assignments,
      items: [
        {
          ...{ description: `Rent ${month} — ${property.name} ${property.unit_label}`, quantity: 1, tax_rate: 0 },
          ...{ unit_price: centsToDecimal(toCents(lease.rent_amount)!), account_id: rental_income },
        },
      ],
    },
    'program',
  );
  // Written in the same transaction as the invoice. Without this row the lookup above would find
  // nothing, and the month could be billed twice.
  await client.query(
    'INSERT INTO pm_rent_invoices (invoice_id, company_id, lease_id, billed_month) VALUES ($1, $2, $3, $4)',
    [invoice.id, companyId, id, firstDay],
  );
  return { id: invoice.id, invoice };
}
