// Buildings and their flats. Each building is a value of the dimension "Property", by which reports show what it brings.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import type { ListedProperty, ListedUnit, Property } from '../../common/properties.ts';

/**
 * Creates the dimension on first use and returns its id afterwards. An insert that does nothing on
 * conflict returns no row either, so the id is read by a second query, which finds the row whoever
 * inserted it.
 */
export async function ensurePropertyDimension(client: Transaction, companyId: number): Promise<number> {
  await client.query(
    `INSERT INTO tracking_dimensions (company_id, dimension_key, label_singular, label_plural, is_built_in, display_order)
     VALUES ($1, 'property', 'Property', 'Properties', TRUE, 3) ON CONFLICT (company_id, dimension_key) DO NOTHING`,
    [companyId],
  );
  const { rows } = await client.query<{ id: number }>(
    "SELECT id FROM tracking_dimensions WHERE company_id = $1 AND dimension_key = 'property'",
    [companyId],
  );
  return rows[0]!.id;
}

/**
 * Reuses a value of the same name whatever its case, so a building called "maple court" is
 * reported under an existing "Maple Court". If several match, the lowest id wins, which keeps the
 * choice stable.
 */
async function ensureValue(client: Transaction, companyId: number, name: string): Promise<number> {
  const dimensionId = await ensurePropertyDimension(client, companyId);
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM tracking_dimension_values WHERE dimension_id = $1 AND lower(name) = lower($2) ORDER BY id LIMIT 1',
    [dimensionId, name],
  );
  if (rows[0]) return rows[0].id;
  const value = { dimension_id: dimensionId, name };
  return (await insertRow<{ id: number }>(client, 'tracking_dimension_values', companyId, value)).id;
}

/**
 * Saves the building, its dimension value and its first units through one client, so they stand or
 * fall together in the caller's transaction. An owner is optional: without one, the ownership
 * check has nothing to object to.
 */
export async function createProperty(client: Transaction, author: Author, body: unknown): Promise<Property> {
  const fields = fieldsOf(body);
  const { companyId, actor } = author;
  const name = readText(fields.name);
  if (!name) throw badRequest('name is required');
  const owner_customer_id = readReference(fields.owner_customer_id);
  await requireOwn(client, companyId, { customers: [owner_customer_id] });
  // The dimension value is found or made before the building is inserted, because the building's
  // row carries its id. A name already taken by another building ends in the 409.
  const property = await refuseDuplicate(new Refusal(409, 'A property with that name already exists.'), async () =>
    insertRow<Property>(client, 'pm_properties', companyId, {
      ...{ name, address: readText(fields.address), owner_customer_id },
      property_dimension_value_id: await ensureValue(client, companyId, name),
    }),
  );
  const units = Array.isArray(fields.units) ? fields.units : [];
  // Labels are read and blanks dropped first, then DISTINCT removes repeats, which would otherwise
  // break the rule of one label per property: '1A', ' 1B', '1A' and '' become 1A and 1B. An empty
  // list inserts nothing. The casts are needed since parameters in a SELECT DISTINCT would be
  // taken for text.
  await client.query(
    `INSERT INTO pm_units (company_id, property_id, unit_label)
     SELECT DISTINCT $1::integer, $2::integer, label FROM unnest($3::text[]) label`,
    [companyId, property.id, units.map(readText).filter(Boolean)],
  );
  const summary = `Property: ${name}${units.length > 0 ? ` (${countOf(units.length, 'unit')})` : ''}`;
  auditChange(client, companyId, actor, 'pm_property', property.id, 'create', summary);
  return property;
}

/**
 * The inner query has no GROUP BY and so gives exactly one row per building, zeros included, which
 * keeps a building without units in the list. The lease status is tested in the join, not in
 * WHERE, so vacant units still count: two units with one let at 1000 give 2, 1 and 1000.
 */
export async function listProperties(companyId: number): Promise<ListedProperty[]> {
  const { rows } = await query<ListedProperty>(
    `SELECT property.*, unit_count, active_leases, monthly_rent
     FROM pm_properties property CROSS JOIN LATERAL (
       SELECT count(*)::integer AS unit_count, count(lease.id)::integer AS active_leases,
         COALESCE(sum(rent_amount), 0)::float8 AS monthly_rent
       FROM pm_units unit LEFT JOIN pm_leases lease ON unit_id = unit.id AND status = 'active'
       WHERE property_id = property.id
     ) let
     WHERE company_id = $1 AND is_active ORDER BY name`,
    [companyId],
  );
  return rows;
}

export async function createUnit(client: Transaction, companyId: number, body: unknown): Promise<{ id: number }> {
  const fields = fieldsOf(body);
  const [property_id, unit_label] = [readReference(fields.property_id), readText(fields.unit_label)];
  if (property_id === null || !unit_label) throw badRequest('property_id and unit_label are required');
  // Without this check a unit could be hung on a building of another company, as the id comes from
  // the body.
  await requireOwn(client, companyId, { pm_properties: [property_id] });
  return refuseDuplicate(new Refusal(409, 'That unit already exists on this property.'), () =>
    insertRow<{ id: number }>(client, 'pm_units', companyId, { property_id, unit_label }),
  );
}

/**
 * Without a property id the condition on $2 falls away and the company's units are all listed.
 * Vacant units stay in, with nulls for lease, tenant and rent, because the status is part of the
 * left join.
 */
export async function listUnits(companyId: number, propertyId: string | undefined): Promise<ListedUnit[]> {
  const { rows } = await query<ListedUnit>(
    `SELECT unit.*, property.name AS property_name, lease.id AS active_lease_id, tenant_customer_id,
       customer_name AS tenant_name, rent_amount
     FROM pm_units unit JOIN pm_properties property ON property.id = property_id
       LEFT JOIN pm_leases lease ON unit_id = unit.id AND status = 'active'
       LEFT JOIN customers tenant ON tenant.id = tenant_customer_id
     WHERE unit.company_id = $1 AND ($2::integer IS NULL OR property_id = $2) ORDER BY property.name, unit_label`,
    [companyId, readReference(propertyId)],
  );
  return rows;
}
