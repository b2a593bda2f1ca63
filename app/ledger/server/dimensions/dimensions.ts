// Tracking dimensions: by what a company tags its documents and journal entries. Class and location are built in;
// editions add theirs, and a company defines a few of its own.

import { fieldsOf, hasLength, sanitizeString } from '../../../frame/common/field-rules.ts';
import { refuseInUse } from '../../../frame/server/conflicts.ts';
import { type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import type { Dimension, TrackingSettings } from '../../common/dimensions.ts';
import { lockHierarchies } from '../hierarchy.ts';
import { refuseForRestrictions, restrictionKey } from './restriction-tags.ts';
import { type TrackingList, trackingLists } from './tracking-lists.ts';

/**
 * Counts enabled dimensions only, so a company can keep more than five as long as the others are
 * switched off.
 */
export const MAX_CUSTOM_DIMENSIONS_PER_COMPANY = 5;
/** Dimensions that connected services fill. They take none of the places for those that companies define themselves. */
export const connectorDimensionKeys = ['jobber_job'];
/**
 * Compared with the key made from a label, not with the label itself, so "Class" and "class!" are
 * both refused.
 */
export const RESERVED_DIMENSION_KEYS = [
  ...['class', 'location', 'supplier', 'property', restrictionKey],
  ...connectorDimensionKeys,
];

const columns = `id, dimension_key, label_singular, label_plural, is_built_in, is_enabled, is_required, display_order,
  created_at, updated_at`;

export async function readDimensions(client: Runner, companyId: number) {
  const { rows: dimensions } = await client.query<Dimension>(
    `SELECT ${columns} FROM tracking_dimensions WHERE company_id = $1 ORDER BY display_order, id`,
    [companyId],
  );
  // Must follow the same rule as the query in refuseAboveCap; otherwise at_cap would promise a
  // place that createDimension refuses, or the reverse.
  const enabled = dimensions.filter(
    ({ is_enabled, is_built_in, dimension_key: key }) =>
      is_enabled && !is_built_in && !connectorDimensionKeys.includes(key),
  ).length;
  return {
    dimensions,
    max_custom_dimensions: MAX_CUSTOM_DIMENSIONS_PER_COMPANY,
    custom_enabled_count: enabled,
    at_cap: enabled >= MAX_CUSTOM_DIMENSIONS_PER_COMPANY,
  };
}

/**
 * The company is part of the condition, so the id of another company's dimension is answered like
 * one that does not exist.
 */
export async function findDimension(client: Runner, companyId: number, id: number): Promise<Dimension> {
  const { rows } = await client.query<Dimension>(
    `SELECT ${columns} FROM tracking_dimensions WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Dimension not found');
  return rows[0];
}

/**
 * The label is checked before the database is touched. The cap and the key are checked after the
 * lock and on the same client as the insert, so they belong to one unit of work.
 */
export function createDimension(companyId: number, body: unknown): Promise<Dimension> {
  const fields = fieldsOf(body);
  const singular = readLabel(fields.label_singular);
  const create = async (client: Runner) => {
    await lockHierarchies(client, companyId);
    await refuseAboveCap(client, companyId);
    const key = await findFreeKey(client, companyId, singular);
    // The position comes from the insert itself: one above the company's highest, so 2 after 1,
    // and 0 when there is none yet, because max then gives NULL.
    const { rows } = await client.query<Dimension>(
      `INSERT INTO tracking_dimensions
         (company_id, dimension_key, label_singular, label_plural, is_required, display_order)
       SELECT $1, $2, $3, $4, $5, COALESCE(max(display_order) + 1, 0) FROM tracking_dimensions WHERE company_id = $1
       RETURNING ${columns}`,
      [companyId, key, singular, readPlural(fields.label_plural, singular), fields.is_required === true],
    );
    return rows[0]!;
  };
  return saveOnce(companyId, body, (client) => create(client));
}

/** Changes what the body carries. Switching class or location also switches the company's fields for them. */
export function updateDimension(companyId: number, id: number, body: unknown): Promise<Dimension> {
  const fields = fieldsOf(body);
  // A switch that the body does not carry is null, which COALESCE in the update turns into the
  // stored value.
  const isEnabled = readSwitch(fields, 'is_enabled');
  const isRequired = readSwitch(fields, 'is_required');
  return transaction(async (client) => {
    await lockHierarchies(client, companyId);
    const dimension = await findDimension(client, companyId, id);
    const isOwn = !dimension.is_built_in && !connectorDimensionKeys.includes(dimension.dimension_key);
    // The cap matters only on the way from off to on. Without the look at the old state, sending
    // is_enabled: true for a dimension that is already on would be refused in a company with five.
    if (isEnabled && !dimension.is_enabled && isOwn) await refuseAboveCap(client, companyId);
    if (isRequired) refuseForRestrictions(dimension, 'Most money is free of restrictions, so none can be required.');
    const singular = 'label_singular' in fields ? readLabel(fields.label_singular) : dimension.label_singular;
    // A plural that is not sent stays as it is even when the singular changes: renaming Project to
    // Job keeps Projects. A plural sent empty is built anew from the new singular.
    const plural = 'label_plural' in fields ? readPlural(fields.label_plural, singular) : dimension.label_plural;
    const { rows } = await client.query<Dimension>(
      `UPDATE tracking_dimensions
       SET label_singular = $3, label_plural = $4, is_enabled = COALESCE($5, is_enabled),
           is_required = COALESCE($6, is_required), updated_at = now()
       WHERE id = $1 AND company_id = $2
       RETURNING ${columns}`,
      [id, companyId, singular, plural, isEnabled, isRequired],
    );
    // The company row holds a second copy of this switch for class and location, so both change in
    // one transaction. The test is for null and not for truth, because switching off has to be
    // copied as well. The column name comes from the list's definition, not from the request.
    const list = trackingListOf(dimension);
    if (list && isEnabled !== null) {
      await client.query(`UPDATE companies SET ${list.companyFlag} = $2 WHERE id = $1`, [companyId, isEnabled]);
    }
    return rows[0]!;
  });
}

/** Deletes the dimension with its values, unless a record carries one of them. */
export async function deleteDimension(companyId: number, id: number): Promise<void> {
  const inUse =
    'Values of this dimension are in use on transactions/invoices/bills/estimates. Disable it instead of deleting.';
  await transaction(async (client) => {
    // Saves name the dimension before its value, so it is locked before its values go.
    await client.query('SELECT FROM tracking_dimensions WHERE id = $1 AND company_id = $2 FOR UPDATE', [id, companyId]);
    // The lock above locks nothing when the id is unknown or belongs to another company, so the
    // refusal comes from here.
    const dimension = await findDimension(client, companyId, id);
    if (dimension.is_built_in) throw badRequest('Built-in dimensions cannot be deleted. Disable instead.');
    // The values go first: deleting the dimension would take its assignments along.
    await refuseInUse(badRequest(inUse), () =>
      client.query('DELETE FROM tracking_dimension_values WHERE dimension_id = $1', [id]),
    );
    // Reached once no value is left, so no record can lose a tag through this statement.
    await client.query('DELETE FROM tracking_dimensions WHERE id = $1', [id]);
  });
}

export async function readTrackingSettings(client: Runner, companyId: number): Promise<TrackingSettings> {
  const { rows } = await client.query<TrackingSettings>(
    'SELECT track_classes, track_locations FROM companies WHERE id = $1',
    [companyId],
  );
  // An unknown company reads as one with both switched off, not as an error.
  return rows[0] ?? { track_classes: false, track_locations: false };
}

export function saveTrackingSettings(companyId: number, settings: TrackingSettings): Promise<TrackingSettings> {
  return transaction(async (client) => {
    // The reverse of the copy in updateDimension: here the settings are given and the dimensions
    // follow. The WHERE clause lets only two keys through, so ELSE in the CASE means location.
    await client.query(
      `UPDATE tracking_dimensions
       SET is_enabled = CASE dimension_key WHEN 'class' THEN $2::boolean ELSE $3 END, updated_at = now()
       WHERE company_id = $1 AND is_built_in AND dimension_key IN ('class', 'location')`,
      [companyId, settings.track_classes, settings.track_locations],
    );
    await client.query('UPDATE companies SET track_classes = $2, track_locations = $3 WHERE id = $1', [
      companyId,
      settings.track_classes,
      settings.track_locations,
    ]);
    return settings;
  });
}

/** The older list that a built-in dimension stands for. */
export function trackingListOf(dimension: Dimension): TrackingList | undefined {
  // The flag is checked along with the key, and a built-in dimension without an older list gives
  // undefined. Callers take that as the sign to write to the values directly.
  return dimension.is_built_in ? trackingLists.find((list) => list.kind === dimension.dimension_key) : undefined;
}

/** The label in lower case with underscores for everything that is neither letter nor digit. */
export function slugifyDimensionKey(label: string): string {
  // NFKD splits an accented letter into base letter and mark, and the mark must go before the
  // signs are replaced, or it would become an underscore. "Café & Bar" turns into "cafe & bar" and
  // then "cafe_bar", since a run of signs gives one underscore. Letters of other scripts stay, and
  // a label of signs alone ends up empty.
  return label
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '_')
    .replace(/^_|_$/g, '');
}

async function findFreeKey(client: Runner, companyId: number, label: string): Promise<string> {
  const base = slugifyDimensionKey(label);
  if (!base) throw badRequest('label_singular must contain at least one alphanumeric character');
  if (RESERVED_DIMENSION_KEYS.includes(base))
    throw badRequest(`'${base}' is a reserved dimension key — pick a different label`);
  const { rows } = await client.query<{ dimension_key: string }>(
    'SELECT dimension_key FROM tracking_dimensions WHERE company_id = $1',
    [companyId],
  );
  // Dimensions that are switched off are included, as they still hold their keys.
  const taken = new Set(rows.map((row) => row.dimension_key));
  // Tries the plain key first, then the suffixes _2 to _49, which makes 49 candidates before it
  // gives up.
  const candidates = [base, ...Array.from({ length: 48 }, (_, index) => `${base}_${index + 2}`)];
  const free = candidates.find((candidate) => !taken.has(candidate));
  if (!free) throw badRequest('Could not allocate a unique dimension_key');
  return free;
}

async function refuseAboveCap(client: Runner, companyId: number): Promise<void> {
  const { rows } = await client.query<{ enabled: number }>(
    `SELECT count(*) AS enabled FROM tracking_dimensions
     WHERE company_id = $1 AND is_enabled AND NOT is_built_in AND dimension_key <> ALL ($2)`,
    [companyId, connectorDimensionKeys],
  );
  // The count is taken before the new or re-enabled dimension is written, so five already enabled
  // means there is no room for another.
  if (rows[0]!.enabled >= MAX_CUSTOM_DIMENSIONS_PER_COMPANY)
    throw badRequest(
      `Cap reached: ${MAX_CUSTOM_DIMENSIONS_PER_COMPANY} enabled custom dimensions max. ` +
        'Disable one before adding another.',
    );
}

function readLabel(value: unknown): string {
  const label = sanitizeString(value);
  if (!hasLength(label, 1, 255)) throw badRequest('label_singular is required');
  return label as string;
}

function readPlural(value: unknown, singular: string): string {
  const plural = sanitizeString(value);
  // An absent, empty or non-text plural falls back to the singular with an s, as in Projects for
  // Project, and is not refused.
  return typeof plural === 'string' && plural !== '' ? plural : `${singular}s`;
}
