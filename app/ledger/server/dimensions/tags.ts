// What a record is tagged with: its class, its location and the company's other dimensions. Forms send all of them in
// three fields, and whoever saves or reads a record does so in one call. Non-profits know one dimension by a field of its own.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { followRestriction, pairOfRestriction, restrictionKey } from './restriction-tags.ts';
import {
  buildFullAssignmentList,
  fetchTrackingAssignments,
  type StoredAssignment,
  syncTrackingAssignments,
  type TrackedEntity,
  validateRequiredDimensions,
} from './tracking-assignments.ts';

/** As forms fill their fields from them and journal entries take them in their header. */
export interface ClassAndLocation {
  class_id: number | null;
  location_id: number | null;
}

export interface Tags extends ClassAndLocation {
  /** The restriction under which donors gave the money. */
  donor_restriction_id: number | null;
  /** The values in all dimensions, these three among them. */
  tracking_assignments: StoredAssignment[];
}

/** What the program writes by itself may lack tags that are required, as no form is there to name them. */
export type WrittenBy = 'form' | 'program';

/**
 * Tags a record with what its form sent: `class_id`, `location_id` and `tracking_assignments`, or `donor_restriction_id`
 * in place of that pair. An edit keeps what a field that is absent would say, since its caller knows nothing of it; a new
 * record has no tags then, and is refused when one is required. Answers class and location for the header of the record's
 * journal entry.
 */
export async function saveTags(
  client: Runner,
  companyId: number,
  type: TrackedEntity,
  id: number,
  body: unknown,
  change: 'create' | 'edit',
  by: WrittenBy = 'form',
): Promise<ClassAndLocation> {
  const {
    class_id: givenClass,
    location_id: givenLocation,
    tracking_assignments: givenPairs,
    donor_restriction_id: givenRestriction,
  } = fieldsOf(body);
  const stored = change === 'create' ? untagged : await readTags(client, companyId, type, id);
  const classId = givenClass === undefined ? stored.class_id : readId(givenClass);
  const locationId = givenLocation === undefined ? stored.location_id : readId(givenLocation);
  await requireOwn(client, companyId, { classes: [classId], tracking_locations: [locationId] });
  let pairs: unknown = givenPairs ?? stored.tracking_assignments.filter(isCustom);
  if (givenRestriction !== undefined)
    pairs = await withRestriction(client, companyId, pairs, readReference(givenRestriction));
  const assignments = await buildFullAssignmentList(companyId, classId, locationId, pairs, client);
  const isAsked = by === 'form' && (change === 'create' || givenPairs !== undefined);
  if (isAsked) await validateRequiredDimensions(companyId, assignments, client);
  if (change === 'create' && assignments.length === 0) return { class_id: null, location_id: null };
  await syncTrackingAssignments(client, companyId, type, id, assignments);
  const { class_id, location_id, donor_restriction_id } = await readTags(client, companyId, type, id);
  const isPaid = change === 'edit' && (type === 'invoice' || type === 'bill');
  if (isPaid && donor_restriction_id !== stored.donor_restriction_id)
    await followRestriction(client, companyId, type, id);
  return { class_id, location_id };
}

export async function readTags(client: Runner, companyId: number, type: TrackedEntity, id: number): Promise<Tags> {
  const assignments = await fetchTrackingAssignments(type, id, client, companyId);
  const listed = (key: string) => assignments.find((each) => each.dimension_key === key)?.legacy_id ?? null;
  return {
    class_id: listed('class'),
    location_id: listed('location'),
    donor_restriction_id: listed(restrictionKey),
    tracking_assignments: assignments,
  };
}

async function withRestriction(client: Runner, companyId: number, pairs: unknown, id: number | null): Promise<unknown> {
  const pair = await pairOfRestriction(client, companyId, id);
  const others = (Array.isArray(pairs) ? pairs : []).filter((each) => each?.dimension_id !== pair?.dimension_id);
  return pair ? [...others, pair] : others;
}

const untagged: Tags = { class_id: null, location_id: null, donor_restriction_id: null, tracking_assignments: [] };

function isCustom({ dimension_key: key }: StoredAssignment): boolean {
  return key !== 'class' && key !== 'location';
}
