// Suppliers are values of a tracking dimension, so that reports of the books can be read by them too. Those that came over
// as classes are among them.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { decimalColumn, readId } from '../../../frame/server/routes.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import type { Supplier, SupplierRate } from '../../common/bookings.ts';

/** Asked for only by whoever works with suppliers: every form of the company has a field for each dimension. */
export async function ensureSupplierDimension(client: Runner, companyId: number): Promise<number> {
  // A function, because the same look-up runs again after the insert.
  const find = () =>
    client.query<{ id: number }>(
      `SELECT id FROM tracking_dimensions WHERE company_id = $1 AND dimension_key = 'supplier'`,
      [companyId],
    );
  // Once the dimension exists, a call costs one read and writes nothing.
  const stored = (await find()).rows[0];
  if (stored) return stored.id;
  // max() without GROUP BY gives one row even if the company has no dimension yet, so the insert
  // always has something to select: the order is then 0, and after a highest order of 4 it is 5.
  // If two calls arrive together, the conflict clause lets the later one insert nothing instead of
  // failing.
  await client.query(
    `INSERT INTO tracking_dimensions (company_id, dimension_key, label_singular, label_plural, is_built_in, display_order)
     SELECT $1, 'supplier', 'Supplier', 'Suppliers', TRUE, COALESCE(max(display_order) + 1, 0)
     FROM tracking_dimensions WHERE company_id = $1
     ON CONFLICT (company_id, dimension_key) DO NOTHING`,
    [companyId],
  );
  // Read again rather than taken from RETURNING, which yields no row when another call has
  // inserted the dimension first.
  return (await find()).rows[0]!.id;
}

/**
 * Creates the dimension where it is missing, so this reading can write. readSuppliers is the
 * variant without that effect.
 */
export async function listSuppliers(client: Runner, companyId: number): Promise<Supplier[]> {
  await ensureSupplierDimension(client, companyId);
  return readSuppliers(client, companyId);
}

export async function readSuppliers(client: Runner, companyId: number): Promise<Supplier[]> {
  // DISTINCT ON keeps the first row of each name, regardless of case, and the order decides which:
  // a supplier before a class, then the lowest id. With a class "Blue Cruises" of id 4 and a
  // supplier "blue cruises" of id 9, only 9 is listed, with its own rate. The unique key on the
  // rates keeps the join from doubling a row, and a supplier without a rate has null.
  const { rows } = await client.query<Supplier>(
    `SELECT DISTINCT ON (lower(name)) value.id AS supplier_value_id, name, default_commission_percent,
       dimension_key = 'class' AS is_class
     FROM tracking_dimension_values value
       JOIN tracking_dimensions dimension ON dimension.id = dimension_id
       LEFT JOIN supplier_commission_rates rate ON supplier_value_id = value.id AND rate.company_id = value.company_id
     WHERE value.company_id = $1 AND value.is_active AND dimension_key IN ('supplier', 'class')
     ORDER BY lower(name), dimension_key = 'supplier' DESC, value.id`,
    [companyId],
  );
  return rows;
}

/**
 * Tells the route whether a row was inserted; it is no part of the supplier itself.
 */
export interface AddedSupplier extends Supplier {
  isNew: boolean;
}

/** A name that is there already, in whatever letter case, is that supplier. */
export function addSupplier(companyId: number, body: unknown): Promise<AddedSupplier> {
  const name = readText(fieldsOf(body).name);
  if (name === null) throw badRequest('name is required');
  // Two requests can both find the name missing and go on to insert it. refuseDuplicate stands
  // around the whole transaction and is given the 409 for such a clash.
  return refuseDuplicate(new Refusal(409, 'A supplier with this name already exists'), () =>
    transaction(async (client) => {
      // Done in the same transaction, so a new dimension and its first supplier are stored
      // together or not at all.
      const dimensionId = await ensureSupplierDimension(client, companyId);
      // Only active values of the supplier dimension are searched. A class of the same name does
      // not count as known, so a supplier is added beside it, and readSuppliers then prefers that
      // one.
      const { rows: known } = await client.query<{ id: number }>(
        `SELECT id FROM tracking_dimension_values
         WHERE dimension_id = $1 AND is_active AND lower(name) = lower($2) ORDER BY id LIMIT 1`,
        [dimensionId, name],
      );
      if (known[0]) return { supplier_value_id: known[0].id, name, default_commission_percent: null, isNew: false };
      const { rows } = await client.query<{ id: number }>(
        'INSERT INTO tracking_dimension_values (company_id, dimension_id, name) VALUES ($1, $2, $3) RETURNING id',
        [companyId, dimensionId, name],
      );
      // Passed the same client, so that it runs within the transaction that adds the value. A name
      // already known changes nothing and returns before this.
      await invalidateReportCache(companyId, client);
      return { supplier_value_id: rows[0]!.id, name, default_commission_percent: null, isNew: true };
    }),
  );
}

export async function listRates(client: Runner, companyId: number): Promise<SupplierRate[]> {
  await ensureSupplierDimension(client, companyId);
  // There is no condition on is_active, so the rate of a supplier no longer in use stays in the
  // list and can still be deleted.
  const { rows } = await client.query<SupplierRate>(
    `SELECT rate.id, supplier_value_id, name AS supplier_name, default_commission_percent, notes, updated_at
     FROM supplier_commission_rates rate JOIN tracking_dimension_values value ON value.id = supplier_value_id
     WHERE rate.company_id = $1 ORDER BY lower(name), rate.id`,
    [companyId],
  );
  return rows;
}

/**
 * Five digits with two decimals match the DECIMAL(5,2) of the column, whose highest value is
 * 999.99.
 */
const readPercent = decimalColumn('default_commission_percent', { digits: 5, decimals: 2 });

/** What a supplier usually pays; a second rate replaces the first. */
export async function saveRate(companyId: number, body: unknown): Promise<SupplierRate> {
  const fields = fieldsOf(body);
  const supplierId = readId(fields.supplier_value_id);
  if (!fields.supplier_value_id) throw badRequest('supplier_value_id is required');
  const percent = readPercent(fields.default_commission_percent);
  // Number(null) is 0, so a null percent passes, and the column accepts it. There is no upper
  // limit of 100 here.
  if (Number(percent) < 0) throw badRequest('default_commission_percent must not be below 0');
  // The check of the supplier and the write share one transaction, since the lock taken by the
  // check lasts only until its end.
  return transaction(async (client) => {
    const dimensionId = await ensureSupplierDimension(client, companyId);
    // The dimension was looked up by company, so a value within it belongs to that company as
    // well. Classes are refused here, although requireSupplier accepts them for bookings. FOR KEY
    // SHARE keeps the supplier from being deleted before the rate is stored.
    const { rowCount } = await client.query(
      'SELECT FROM tracking_dimension_values WHERE id = $1 AND dimension_id = $2 FOR KEY SHARE',
      [supplierId, dimensionId],
    );
    if (rowCount === 0) throw badRequest('supplier_value_id is not a supplier of this company');
    // The unique key on company and supplier turns a second rate into an update. Percent and notes
    // are both replaced, not merged, so notes left out of the request are lost. updated_at is set
    // by hand because its default applies to inserts only.
    const { rows } = await client.query<SupplierRate>(
      `INSERT INTO supplier_commission_rates (company_id, supplier_value_id, default_commission_percent, notes)
       VALUES ($1, $2, $3, $4)
       ON CONFLICT (company_id, supplier_value_id) DO UPDATE SET
         default_commission_percent = excluded.default_commission_percent, notes = excluded.notes, updated_at = now()
       RETURNING *`,
      [companyId, supplierId, percent, readText(fields.notes)],
    );
    return rows[0]!;
  });
}

export async function deleteRate(client: Runner, companyId: number, id: number): Promise<void> {
  // The company stands in the condition, so an id of another company deletes nothing and ends in
  // the refusal below.
  const { rowCount } = await client.query('DELETE FROM supplier_commission_rates WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (rowCount === 0) throw notFound('Rate not found');
}

/** How much the travel screens have to show. */
export async function readBootstrap(client: Runner, companyId: number): Promise<Record<string, number>> {
  // Comes first because its id is both a parameter of the count and part of the answer.
  const supplier_dimension_id = await ensureSupplierDimension(client, companyId);
  // One statement gathers the four counts. Suppliers are counted in their own dimension only, so
  // classes that readSuppliers lists too are not included. count() yields a bigint, and the casts
  // bring it down to an integer.
  const { rows } = await client.query<Record<string, number>>(
    `SELECT (SELECT count(*) FROM tracking_dimension_values WHERE dimension_id = $2 AND is_active)::integer AS supplier_count,
       (SELECT count(*) FROM sales_reps WHERE company_id = $1 AND is_active)::integer AS rep_count,
       (SELECT count(*) FROM supplier_commission_rates WHERE company_id = $1)::integer AS rate_count,
       (SELECT count(*) FROM travel_bookings WHERE company_id = $1)::integer AS booking_count`,
    [companyId, supplier_dimension_id],
  );
  return { supplier_dimension_id, ...rows[0]! };
}

/** The supplier as bookings name it: a value of either dimension, or null. */
export async function requireSupplier(client: Transaction, companyId: number, id: number | null): Promise<void> {
  // A booking may have no supplier, so null passes without a query.
  if (id === null) return;
  // Needs a transaction, because the lock must hold until the booking that names the supplier is
  // stored. "OF value" confines it to the value and leaves the dimension row unlocked. is_active
  // is not asked for, so a booking can go on naming a supplier that is no longer offered.
  const { rowCount } = await client.query(
    `SELECT FROM tracking_dimension_values value JOIN tracking_dimensions dimension ON dimension.id = dimension_id
     WHERE value.id = $1 AND value.company_id = $2 AND dimension_key IN ('supplier', 'class') FOR KEY SHARE OF value`,
    [id, companyId],
  );
  if (rowCount === 0) throw notFound('Supplier not found');
}
