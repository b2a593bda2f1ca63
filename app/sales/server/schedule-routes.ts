/*
 * Maps four requests on payment schedules to the functions that read, save and change them. Each
 * handler only unpacks the call: ids become numbers or null, the body goes on unchecked, and the
 * company comes from the call and not from the path.
 */
import { database } from '../../frame/server/database.ts';
import { type CompanyCall, type Route, readId } from '../../frame/server/routes.ts';
import { changeDraw, markDrawPaid, readOwnerType, readSchedule, saveSchedule } from './payment-schedule.ts';

/**
 * An unreadable id becomes 0, which no document has, since serial ids start at 1.
 */
const ownerId = (call: CompanyCall) => readId(call.params.entityId) ?? 0;

/**
 * A path ending in items/5 fits both patterns, with "items" as the entity type; the method tells
 * them apart, PATCH for a single draw, GET and POST for a whole schedule.
 */
export const scheduleRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/payment-schedule/:entityType/:entityId',
    failure: 'Failed to fetch payment schedule',
    handle: (call) => readSchedule(database, call.companyId, readOwnerType(call.params.entityType), ownerId(call)),
  },
  {
    method: 'POST',
    path: '/api/payment-schedule/:entityType/:entityId',
    failure: 'Failed to save payment schedule',
    // Without a body the items arrive as undefined, which saveSchedule has to deal with.
    handle: (call) =>
      saveSchedule(call.companyId, readOwnerType(call.params.entityType), ownerId(call), call.body?.items),
  },
  {
    method: 'PATCH',
    path: '/api/payment-schedule/items/:itemId',
    failure: 'Failed to update schedule item',
    // Unlike the owner's id, an unreadable item id is passed on as null.
    handle: (call) => changeDraw(call.companyId, readId(call.params.itemId), call.body),
  },
  {
    method: 'PATCH',
    path: '/api/payment-schedule/items/:itemId/mark-paid',
    failure: 'Failed to mark item as paid',
    handle: (call) => markDrawPaid(call.companyId, readId(call.params.itemId), call.body?.payment_id),
  },
];
