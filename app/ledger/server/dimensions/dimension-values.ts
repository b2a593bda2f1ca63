// The values of tracking dimensions, up to three levels deep. Those of class and location stand for entries of the
// older lists, which change with them.

import { fieldsOf, hasLength, isEmptyField, sanitizeString } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate, refuseInUse } from '../../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import type { Dimension, DimensionValue } from '../../common/dimensions.ts';
import { isWithin, lockHierarchies } from '../hierarchy.ts';
import { invalidateReportCache } from '../journal/balances.ts';
import { findDimension, trackingListOf } from './dimensions.ts';
import { refuseForRestrictions } from './restriction-tags.ts';
import { createEntry, updateEntry } from './tracking-lists.ts';

/**
 * Levels count from 1, so a value, its child and its grandchild fit, and a fourth level is
 * refused.
 */
export const MAX_DIMENSION_HIERARCHY_DEPTH = 3;

const columns = 'id, name, parent_id, is_active, display_order, legacy_kind, legacy_id';

export async function readValues(client: Runner, companyId: number, dimensionId: number): Promise<DimensionValue[]> {
  // Called for its refusal alone: the query below filters by dimension and not by company, so this
  // check keeps one company from reading another's values.
  await findDimension(client, companyId, dimensionId);
  const { rows } = await client.query<DimensionValue>(
    `SELECT v.id, v.name, v.parent_id, v.is_active, v.display_order, v.legacy_kind, v.legacy_id, p.name AS parent_name
     FROM tracking_dimension_values v LEFT JOIN tracking_dimension_values p ON p.id = v.parent_id
     WHERE v.dimension_id = $1
     ORDER BY v.display_order, v.name`,
    [dimensionId],
  );
  return rows;
}

/**
 * Saves a value in one of two ways. In a dimension without an older list the row is inserted
 * directly. In class or location the entry is created in the list, and the value that belongs to
 * it is then looked up.
 */
export function createValue(companyId: number, dimensionId: number, body: unknown): Promise<DimensionValue> {
  const fields = fieldsOf(body);
  const name = readName(fields.name);
  return saveValue(companyId, dimensionId, async (client, dimension) => {
    const parent = await findParent(client, dimension, fields.parent_id);
    // A new value has nothing below it, so its height is 1.
    await refuseTooDeep(client, dimension, parent, 1);
    const list = trackingListOf(dimension);
    if (!list) {
      const { rows } = await client.query<{ id: number }>(
        `INSERT INTO tracking_dimension_values (company_id, dimension_id, name, parent_id)
         VALUES ($1, $2, $3, $4) RETURNING id`,
        [companyId, dimensionId, name, parent?.id ?? null],
      );
      return rows[0]!.id;
    }
    // The list knows its entries by their own ids, so the parent is passed as its legacy_id and
    // not as the id of the value.
    const entry = await createEntry(client, list, companyId, name, parent?.legacy_id ?? null);
    // Relies on the value row existing once createEntry is done. The kind is matched too, because
    // classes and locations share this table and a class and a location may have the same number.
    const { rows } = await client.query<{ id: number }>(
      'SELECT id FROM tracking_dimension_values WHERE legacy_id = $1 AND legacy_kind = $2',
      [entry.id, list.kind],
    );
    return rows[0]!.id;
  });
}

/** Changes the name, the parent and the active flag, each when the body carries it. */
export function updateValue(
  companyId: number,
  dimensionId: number,
  valueId: number,
  body: unknown,
): Promise<DimensionValue> {
  const fields = fieldsOf(body);
  // Null stands for a name that was not sent and leaves the old one in place. A name that was sent
  // but is blank is refused by readName.
  const name = 'name' in fields ? readName(fields.name) : null;
  const isActive = readSwitch(fields, 'is_active');
  return saveValue(companyId, dimensionId, async (client, dimension) => {
    const value = await findValue(client, dimensionId, valueId);
    // Tells an absent parent_id from an empty one. Both leave parent null below, but the first
    // keeps the value where it is and the second moves it to the top level.
    const moves = 'parent_id' in fields;
    const parent = moves ? await findParent(client, dimension, fields.parent_id) : null;
    if (parent) {
      // Without this check, a value moved below its own child would form a circle cut off from the
      // top level.
      if (await isWithin(client, 'tracking_dimension_values', parent.id, valueId))
        throw badRequest('A value cannot be placed under itself or under one of its own values.');
      // The whole subtree moves along, so its height counts and not just the value itself.
      await refuseTooDeep(client, dimension, parent, await subtreeHeight(client, valueId));
    }
    const list = trackingListOf(dimension);
    // For a value that stands for an entry, the change is made in the older list and not here.
    // saveValue reads the value afterwards, so the answer shows what came of it.
    if (list && value.legacy_id !== null) {
      await updateEntry(client, list, companyId, value.legacy_id, {
        name,
        isActive,
        parentId: moves ? (parent?.legacy_id ?? null) : undefined,
      });
    } else {
      // COALESCE keeps the old name and flag when null is passed. That would not do for the
      // parent, where null is a real target, so $4 says whether to move at all.
      await client.query(
        `UPDATE tracking_dimension_values
         SET name = COALESCE($2, name), is_active = COALESCE($3, is_active),
             parent_id = CASE WHEN $4 THEN $5::integer ELSE parent_id END
         WHERE id = $1`,
        [valueId, name, isActive, moves, parent?.id ?? null],
      );
    }
    return valueId;
  });
}

/** A class or location that journal lines still carry outlives its value. */
export async function deleteValue(companyId: number, dimensionId: number, valueId: number): Promise<void> {
  const inUse = 'Value is in use on transactions/invoices/bills/estimates. Deactivate it instead of deleting.';
  // The refusal wraps the whole transaction, so when the value itself cannot be deleted, the
  // deletion of its entry is undone as well.
  await refuseInUse(badRequest(inUse), () =>
    transaction(async (client) => {
      // The join brings along the dimension's key and built-in flag, which the restriction check
      // and trackingListOf need, and the WHERE clause ties the value to both dimension and
      // company.
      const { rows } = await client.query<DimensionValue & Dimension>(
        `SELECT v.legacy_id, d.is_built_in, d.dimension_key
         FROM tracking_dimension_values v JOIN tracking_dimensions d ON d.id = v.dimension_id
         WHERE v.id = $1 AND v.dimension_id = $2 AND v.company_id = $3`,
        [valueId, dimensionId, companyId],
      );
      if (!rows[0]) throw notFound('Value not found');
      refuseForRestrictions(rows[0], keptElsewhere);
      const list = trackingListOf(rows[0]);
      // The entry is deleted inside a savepoint because PostgreSQL refuses further statements in a
      // transaction after one has failed. Going back to the savepoint lets the value still be
      // deleted when the entry has to stay.
      const { legacy_id: entryId } = rows[0];
      // It goes before its value, since whoever saves a record locks them in this order too.
      if (list && entryId !== null)
        await client
          .savepoint(() => client.query(`DELETE FROM ${list.table} WHERE id = $1`, [entryId]))
          .catch(() => console.warn(`The ${list.kind} ${entryId} is still in use and stays.`));
      await client.query('DELETE FROM tracking_dimension_values WHERE id = $1', [valueId]);
    }),
  );
}

const keptElsewhere = 'Donor restrictions are created, changed and deleted under Donor-Restricted Funds.';

/** The level of a value under this parent: 1 without one. */
export async function dimensionValueDepth(
  client: Runner,
  dimensionId: number,
  parentId: number | null,
): Promise<number> {
  if (parentId === null) return 1;
  // Climbs from the parent to the top and counts the rows, the parent included. For a parent on
  // level 2 that gives 2 ancestors, so the new value is on level 3. UNION drops rows already
  // found, so the climb would end even in a circle.
  const { rows } = await client.query<{ ancestors: number }>(
    `WITH RECURSIVE ancestors AS (
       SELECT id, parent_id FROM tracking_dimension_values WHERE id = $1 AND dimension_id = $2
       UNION
       SELECT v.id, v.parent_id
       FROM tracking_dimension_values v JOIN ancestors a ON v.id = a.parent_id
       WHERE v.dimension_id = $2
     )
     SELECT count(*) AS ancestors FROM ancestors`,
    [parentId, dimensionId],
  );
  return 1 + rows[0]!.ancestors;
}

/**
 * The frame around createValue and updateValue. The callback does the writing and returns the id
 * of the value, which is then read again so that the caller gets the stored state.
 */
function saveValue(
  companyId: number,
  dimensionId: number,
  save: (client: Transaction, dimension: Dimension) => Promise<number>,
): Promise<DimensionValue> {
  return refuseDuplicate(new Refusal(409, 'This dimension already has a value with this name'), () =>
    transaction(async (client) => {
      // Locked before anything is read, so that the checks for depth and circles come after the
      // lock and in the same transaction as the write they permit.
      await lockHierarchies(client, companyId);
      await invalidateReportCache(companyId, client);
      const dimension = await findDimension(client, companyId, dimensionId);
      refuseForRestrictions(dimension, keptElsewhere);
      const valueId = await save(client, dimension);
      return findValue(client, dimensionId, valueId);
    }),
  );
}

/**
 * Filters by dimension only. The company is covered because saveValue has already found the
 * dimension within it.
 */
async function findValue(client: Runner, dimensionId: number, valueId: number): Promise<DimensionValue> {
  const { rows } = await client.query<DimensionValue>(
    `SELECT ${columns} FROM tracking_dimension_values WHERE id = $1 AND dimension_id = $2`,
    [valueId, dimensionId],
  );
  if (!rows[0]) throw notFound('Value not found');
  return rows[0];
}

async function findParent(client: Runner, dimension: Dimension, parentId: unknown): Promise<DimensionValue | null> {
  if (isEmptyField(parentId)) return null;
  // An id that cannot be read becomes NULL, which equals no row in SQL, so it meets the same
  // refusal as a value of another dimension.
  const { rows } = await client.query<DimensionValue>(
    `SELECT ${columns} FROM tracking_dimension_values WHERE id = $1 AND dimension_id = $2`,
    [readId(parentId), dimension.id],
  );
  if (!rows[0]) throw badRequest('The parent is not a value of this dimension.');
  return rows[0];
}

async function refuseTooDeep(
  client: Runner,
  dimension: Dimension,
  parent: DimensionValue | null,
  height: number,
): Promise<void> {
  // The level is where the value itself would stand, and height - 1 levels follow below it. A
  // subtree three levels high under a top-level parent starts on level 2 and ends on 2 + 3 - 1 =
  // 4, which is refused.
  const level = await dimensionValueDepth(client, dimension.id, parent?.id ?? null);
  if (level + height - 1 > MAX_DIMENSION_HIERARCHY_DEPTH)
    throw badRequest(`Values can be nested ${MAX_DIMENSION_HIERARCHY_DEPTH} levels deep at most.`);
}

/** How many levels the value and what lies below it take up. */
async function subtreeHeight(client: Runner, valueId: number): Promise<number> {
  // Counts the value itself as level 1, so one without children has height 1. The growing level
  // makes each row new, so a circle would not end by itself; the limit of 10 stops it and is still
  // far above the depth allowed.
  const { rows } = await client.query<{ height: number }>(
    `WITH RECURSIVE below AS (
       SELECT id, 1 AS level FROM tracking_dimension_values WHERE id = $1
       UNION ALL
       SELECT v.id, b.level + 1 FROM tracking_dimension_values v JOIN below b ON v.parent_id = b.id WHERE b.level < 10
     )
     SELECT max(level) AS height FROM below`,
    [valueId],
  );
  return rows[0]!.height;
}

function readName(value: unknown): string {
  // The length is checked on the sanitized text, so a name of blanks counts as empty. The check
  // also backs the cast to string below.
  const name = sanitizeString(value);
  if (!hasLength(name, 1, 255)) throw badRequest('A value needs a name of at most 255 characters.');
  return name as string;
}
