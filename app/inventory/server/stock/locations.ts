// The places where a company keeps its goods. They are never removed, since movements name them: deleted ones are inactive.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type Columns, insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { InventoryLocation, ListedLocation } from '../../common/stock.ts';

/**
 * Built once and thrown wherever an id is unknown or belongs to another company, so the two cannot
 * be told apart.
 */
const locationIsMissing = notFound('Location not found');

/**
 * One location at most gets is_usual, the one to suggest. Active ones rank first, then the default
 * of the settings, then the one marked is_default, then the lowest id. If Attic is the default but
 * inactive and the settings name none, an active Shelf is the usual one. With no active location
 * the first row is inactive, and none is usual.
 */
export async function readLocations(client: Runner, companyId: number): Promise<ListedLocation[]> {
  const { rows } = await client.query<ListedLocation>(
    `SELECT location.*, is_active AND row_number() OVER (
       ORDER BY NOT is_active, settings.company_id IS NULL, NOT is_default, id
     ) = 1 AS is_usual
     FROM inventory_locations location LEFT JOIN inventory_settings settings ON settings.default_location_id = location.id
     WHERE location.company_id = $1
     ORDER BY is_default DESC, is_active DESC, location_name`,
    [companyId],
  );
  return rows;
}

export async function readLocation(client: Runner, companyId: number, id: number): Promise<InventoryLocation> {
  const { rows } = await client.query<InventoryLocation>(
    'SELECT * FROM inventory_locations WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw locationIsMissing;
  return rows[0];
}

export function createLocation(companyId: number, userId: number | null, body: unknown): Promise<InventoryLocation> {
  // The null stands before the body so that a name which is absent is still read and refused.
  // Without it a missing name would be passed over, as it is in an update.
  const columns = readColumns({ location_name: null, ...fieldsOf(body) }, locationColumns);
  return savingLocation(companyId, columns, (client) =>
    insertRow(client, 'inventory_locations', companyId, { ...columns, created_by: userId }),
  );
}

/** Fields that are absent or null keep what is stored; an empty text is taken. */
export async function updateLocation(
  companyId: number,
  userId: number | null,
  id: number,
  body: unknown,
): Promise<InventoryLocation> {
  const given = Object.entries(fieldsOf(body)).filter(([, value]) => value !== null);
  const columns = readColumns(Object.fromEntries(given), locationColumns);
  return savingLocation(companyId, columns, async (client) => {
    // Looked at before the change and in the same transaction, so the lock taken there lasts until
    // the location is inactive.
    if (columns.is_active === false) await refuseStocked(client, companyId, id, 'deactivate location');
    const changes = { ...columns, updated_at: new Date(), updated_by: userId };
    const location = await updateRow<InventoryLocation>(client, 'inventory_locations', companyId, id, changes);
    if (!location) throw locationIsMissing;
    return location;
  });
}

export async function deleteLocation(companyId: number, id: number): Promise<void> {
  await transaction(async (client) => {
    // Leaves is_default alone, so a deleted default stays marked and readLocations picks another
    // as the usual one.
    await refuseStocked(client, companyId, id, 'delete location');
    const changes = { is_active: false, updated_at: new Date() };
    if (!(await updateRow(client, 'inventory_locations', companyId, id, changes))) throw locationIsMissing;
  });
}

/** Waits for goods that are on their way there. */
async function refuseStocked(client: Transaction, companyId: number, id: number, what: string): Promise<void> {
  // The lock is a statement of its own ahead of the look at the stock. Under PostgreSQL's default
  // isolation the next query then sees what was committed while this one waited.
  await client.query('SELECT FROM inventory_locations WHERE id = $1 AND company_id = $2 FOR UPDATE', [id, companyId]);
  // Stock of zero or sold short does not hold a location back. One that is inactive already finds
  // no row here, so it can be deleted again without a refusal.
  const { rowCount: isStocked } = await client.query(
    `SELECT FROM inventory_stock stock JOIN inventory_locations location ON location.id = location_id AND is_active
     WHERE location_id = $1 AND stock.company_id = $2 AND quantity_on_hand > 0 LIMIT 1`,
    [id, companyId],
  );
  if (isStocked) throw badRequest(`Cannot ${what} with inventory on hand`);
}

/**
 * For is_default just true counts, and the text 'true' makes it false. An empty is_active means
 * active; beyond that, too, nothing but true does.
 */
const locationColumns: BodyColumns = {
  location_name: [readName],
  location_code: [readText],
  location_type: [readText],
  address_line1: [readText],
  address_line2: [readText],
  city: [readText],
  state: [readText],
  postal_code: [readText],
  country: [readText],
  phone: [readText],
  email: [readText],
  contact_person: [readText],
  notes: [readText],
  is_default: [(value) => value === true],
  is_active: [(value) => isEmptyField(value) || value === true],
};

function readName(value: unknown): string {
  const name = readText(value);
  // A name of blanks alone reads as null and ends here.
  if (name === null) throw badRequest('Location name is required');
  return name;
}

/** One location at most is the default one: a new default takes that from the other. */
async function savingLocation(
  companyId: number,
  columns: Columns,
  save: (client: Transaction) => Promise<InventoryLocation>,
): Promise<InventoryLocation> {
  try {
    // Awaited inside the try, since a promise returned as it is would fail outside the catch.
    return await transaction(async (client) => {
      if (columns.is_default) {
        // Two new defaults for one company take turns until commit. Without this both could clear
        // the old one and then both be marked.
        await client.query("SELECT pg_advisory_xact_lock(hashtext('default location'), $1)", [companyId]);
        // Has to come before the save, or it would clear the new default too. If the save fails,
        // the rollback gives the old one its mark back.
        await client.query('UPDATE inventory_locations SET is_default = false WHERE company_id = $1 AND is_default', [
          companyId,
        ]);
      }
      return save(client);
    });
  } catch (error) {
    // The database decides whether a name or code is taken, so two requests at the same moment
    // cannot both pass. Other errors, refusals among them, go on unchanged.
    const { constraint } = error as { constraint?: string };
    if (constraint === 'unique_location_code') throw badRequest('Location code already exists');
    if (constraint === 'unique_location_name') throw badRequest('Location name already exists');
    throw error;
  }
}
