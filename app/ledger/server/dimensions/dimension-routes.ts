/*
 * Maps the HTTP endpoints for tracking settings, dimensions, their values and the two older lists
 * onto the functions that do the work. Handlers take the company from the call, read ids from the
 * path and pass on the body or the fields read from it. The routes for classes and locations are
 * generated from trackingLists, so both share one implementation and differ by path, word and
 * kind. Creating or updating an entry opens its transaction here, while creating or changing a
 * dimension or a value leaves that to the function called.
 */
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import { createValue, deleteValue, readValues, updateValue } from './dimension-values.ts';
import {
  createDimension,
  deleteDimension,
  readDimensions,
  readTrackingSettings,
  saveTrackingSettings,
  updateDimension,
} from './dimensions.ts';
import {
  createEntry,
  deleteEntry,
  type EntryChanges,
  readEntries,
  type TrackingList,
  trackingLists,
  updateEntry,
} from './tracking-lists.ts';

/**
 * Both helpers give pathId the message for an id it cannot accept. The value's id has to name its
 * parameter, because those paths carry two ids.
 */
const dimensionId = (call: CompanyCall) => pathId(call, 'Dimension not found');
const valueId = (call: CompanyCall) => pathId(call, 'Value not found', 'valueId');

export const dimensionRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/tracking-settings',
    handle: (call) => readTrackingSettings(database, call.companyId),
  },
  {
    method: 'PUT',
    path: '/api/tracking-settings',
    // Both switches are written on each save, and whatever is not exactly true counts as off. A
    // body of { track_classes: true } therefore also switches locations off.
    handle: ({ companyId, body }) =>
      saveTrackingSettings(companyId, {
        track_classes: body.track_classes === true,
        track_locations: body.track_locations === true,
      }),
  },
  ...trackingLists.flatMap(entryRoutes),
  {
    method: 'GET',
    path: '/api/tracking-dimensions',
    handle: (call) => readDimensions(database, call.companyId),
  },
  {
    method: 'POST',
    path: '/api/tracking-dimensions',
    handle: async (call) => created(await createDimension(call.companyId, call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/tracking-dimensions/:id',
    handle: (call) => updateDimension(call.companyId, dimensionId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/tracking-dimensions/:id',
    handle: async (call) => {
      await deleteDimension(call.companyId, dimensionId(call));
      return { message: 'Dimension deleted' };
    },
  },
  {
    method: 'GET',
    path: '/api/tracking-dimensions/:id/values',
    handle: (call) => readValues(database, call.companyId, dimensionId(call)),
  },
  {
    method: 'POST',
    path: '/api/tracking-dimensions/:id/values',
    handle: async (call) => created(await createValue(call.companyId, dimensionId(call), call.body)),
  },
  {
    method: 'PATCH',
    path: '/api/tracking-dimensions/:id/values/:valueId',
    handle: (call) => updateValue(call.companyId, dimensionId(call), valueId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/tracking-dimensions/:id/values/:valueId',
    handle: async (call) => {
      await deleteValue(call.companyId, dimensionId(call), valueId(call));
      return { message: 'Value deleted' };
    },
  },
];

/** The four operations of classes, and the same of locations. */
function entryRoutes(list: TrackingList): Route[] {
  const path = list.kind === 'class' ? '/api/classes' : '/api/tracking-locations';
  const missing = `${list.word} not found`;
  return [
    { method: 'GET', path, handle: (call) => readEntries(database, list, call.companyId) },
    {
      method: 'POST',
      path,
      // A body without parent_id makes readParent return undefined, which becomes null here: a new
      // entry has no parent to keep, so it starts at the top level.
      handle: ({ companyId, body }) =>
        transaction((client) => createEntry(client, list, companyId, body.name, readParent(body, missing) ?? null)),
    },
    {
      method: 'PUT',
      path: `${path}/:id`,
      handle: async (call) => {
        // The undefined that readParent returns for an absent parent_id must stay undefined here,
        // since null would move the entry to the top level.
        const changes = { ...readChanges(call.body), parentId: readParent(call.body, missing) };
        const id = pathId(call, missing);
        const entry = await transaction((client) => updateEntry(client, list, call.companyId, id, changes));
        // A missing entry comes back from updateEntry as an empty result, not as an error, so the
        // 404 is raised here.
        if (!entry) throw notFound(missing);
        return entry;
      },
    },
    {
      method: 'DELETE',
      path: `${path}/:id`,
      // The result of the delete is returned under the list's kind, so the key is "class" for
      // classes.
      handle: async (call) => ({
        message: `${list.word} deleted`,
        [list.kind]: await deleteEntry(list, call.companyId, pathId(call, missing)),
      }),
    },
  ];
}

function readChanges(body: unknown): EntryChanges {
  const fields = fieldsOf(body);
  return { name: fields.name, isActive: readSwitch(fields, 'is_active') };
}

/** Absent: unchanged. Empty: the top level. */
function readParent(body: unknown, missing: string): number | null | undefined {
  const { parent_id: parentId } = fieldsOf(body);
  if (parentId === undefined) return undefined;
  if (isEmptyField(parentId)) return null;
  // An id that cannot be read gets the same 404 as a missing entry, so that it is not mistaken for
  // null and the entry moved to the top level.
  const id = readId(parentId);
  if (id === null) throw notFound(missing);
  return id;
}
