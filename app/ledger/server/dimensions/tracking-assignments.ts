// Which value of each tracking dimension a record carries. Entry forms send class and location in `class_id` and
// `location_id` and the other dimensions as pairs. A save builds the full list of both, checks it, and writes it in the
// record's own transaction.
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';

export type TrackedEntity = 'transaction' | 'invoice' | 'bill' | 'estimate';

/** A pair without a value means that the record has none in that dimension. */
export interface Assignment {
  dimension_id: number;
  value_id: number | null;
}

export interface StoredAssignment {
  dimension_id: number;
  value_id: number;
  dimension_key: string;
  label_singular: string;
  value_name: string;
  /** The class or location that the value stands for. */
  legacy_id: number | null;
}

/** Refuses the save when an enabled dimension that is required has no value in the list. */
export async function validateRequiredDimensions(
  companyId: number,
  assignments: readonly Assignment[] | null,
  client: Runner = database,
): Promise<void> {
  const { rows: required } = await client.query<{ id: number; label_singular: string }>(
    `SELECT id, label_singular FROM tracking_dimensions
     WHERE company_id = $1 AND is_required AND is_enabled
     ORDER BY display_order, id`,
    [companyId],
  );
  const provided = (assignments ?? []).filter((pair) => pair.value_id !== null).map((pair) => pair.dimension_id);
  const missing = required.filter((dimension) => !provided.includes(dimension.id));
  if (missing.length > 0)
    throw badRequest(`Required dimension(s) missing: ${missing.map((each) => each.label_singular).join(', ')}`);
}

/**
 * One pair for each dimension, from the pairs of a form and the record's class and location, which win over a pair of
 * theirs. Whatever doesn't belong to the company, or to each other, is left out.
 */
export async function buildFullAssignmentList(
  companyId: number,
  legacyClassId: unknown,
  legacyLocationId: unknown,
  customAssignments: unknown,
  client: Runner = database,
): Promise<Assignment[]> {
  const pairs = readPairs(customAssignments);
  const classId = readId(legacyClassId);
  const locationId = readId(legacyLocationId);
  if (pairs.length === 0 && classId === null && locationId === null) return [];

  const { rows: known } = await client.query<{ dimension_id: number; value_id: number; legacy_kind: string | null }>(
    `SELECT v.dimension_id, v.id AS value_id,
            CASE WHEN (v.legacy_kind, v.legacy_id) IN (('class', $3), ('location', $4)) AND d.dimension_key = v.legacy_kind
              THEN v.legacy_kind END AS legacy_kind
     FROM tracking_dimension_values v JOIN tracking_dimensions d ON d.id = v.dimension_id
     WHERE d.company_id = $1
       AND (v.id = ANY($2) OR v.legacy_kind = 'class' AND v.legacy_id = $3
            OR v.legacy_kind = 'location' AND v.legacy_id = $4)`,
    [companyId, pairs.map((pair) => pair.value_id), classId, locationId],
  );
  const full = new Map<number, number>();
  for (const { dimension_id, value_id } of pairs) {
    if (known.some((value) => value.value_id === value_id && value.dimension_id === dimension_id))
      full.set(dimension_id, value_id);
  }
  for (const kind of ['class', 'location']) {
    const value = known.find((each) => each.legacy_kind === kind);
    if (value) full.set(value.dimension_id, value.value_id);
  }
  return [...full].map(([dimension_id, value_id]) => ({ dimension_id, value_id }));
}

/**
 * Makes the list the record's whole state. Values of dimensions that are switched off stay: no form shows them, so
 * none can send them back.
 */
export async function syncTrackingAssignments(
  client: Runner,
  companyId: number,
  entityType: TrackedEntity,
  entityId: number,
  assignments: readonly Assignment[],
): Promise<void> {
  await client.query(
    `DELETE FROM tracking_assignments a USING tracking_dimensions d
     WHERE a.entity_type = $1 AND a.entity_id = $2 AND a.company_id = $3 AND d.id = a.dimension_id AND d.is_enabled`,
    [entityType, entityId, companyId],
  );
  const values = new Map(assignments.map((pair) => [pair.dimension_id, pair.value_id]));
  const given = [...values].filter(([, value]) => value !== null);
  if (given.length === 0) return;
  await client.query(
    `INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
     SELECT $1, dimension_id, value_id, $2, $3 FROM unnest($4::integer[], $5::integer[]) AS pair (dimension_id, value_id)
     ON CONFLICT (dimension_id, entity_type, entity_id) DO UPDATE SET value_id = excluded.value_id`,
    [companyId, entityType, entityId, given.map(([dimension]) => dimension), given.map(([, value]) => value)],
  );
}

export async function fetchTrackingAssignments(
  entityType: TrackedEntity,
  entityId: number,
  client: Runner = database,
  companyId: number | null = null,
): Promise<StoredAssignment[]> {
  const { rows } = await client.query<StoredAssignment>(
    `SELECT a.dimension_id, a.value_id, d.dimension_key, d.label_singular, v.name AS value_name, v.legacy_id
     FROM tracking_assignments a
     JOIN tracking_dimensions d ON d.id = a.dimension_id
     JOIN tracking_dimension_values v ON v.id = a.value_id
     WHERE a.entity_type = $1 AND a.entity_id = $2 AND a.company_id = COALESCE($3, a.company_id)
     ORDER BY d.display_order, d.id`,
    [entityType, entityId, companyId],
  );
  return rows;
}

/** Hands a record's values on to the one that follows from it, which keeps those it has. Answers how many it took. */
export async function copyTrackingAssignments(
  client: Runner,
  companyId: number,
  fromType: TrackedEntity,
  fromId: number,
  toType: TrackedEntity,
  toId: number,
): Promise<number> {
  const { rowCount } = await client.query(
    `INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
     SELECT company_id, dimension_id, value_id, $4, $5
     FROM tracking_assignments WHERE company_id = $1 AND entity_type = $2 AND entity_id = $3
     ON CONFLICT DO NOTHING`,
    [companyId, fromType, fromId, toType, toId],
  );
  return rowCount;
}

function readPairs(assignments: unknown): { dimension_id: number; value_id: number }[] {
  if (!Array.isArray(assignments)) return [];
  return assignments.flatMap((pair) => {
    const dimension_id = readId(pair?.dimension_id);
    const value_id = readId(pair?.value_id);
    return dimension_id === null || value_id === null ? [] : [{ dimension_id, value_id }];
  });
}
