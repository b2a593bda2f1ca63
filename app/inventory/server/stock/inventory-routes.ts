/*
 * Binds the HTTP paths of the inventory API to the functions that do the work. Each handler takes
 * the company from the call and passes it on, so an id from the path counts within that company
 * alone. Reads are handed the shared database as their runner, while writes get none: those for
 * locations and receipts open a transaction of their own. What a handler returns becomes the
 * answer, and refusals are thrown. The two settings routes check the user's role before anything
 * else.
 */
import { actorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { forbidden } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { updateTracking } from '../products/tracking.ts';
import {
  adjustInventory,
  changeAdjustment,
  deleteAdjustment,
  postAdjustment,
  readAdjustment,
  readAdjustments,
} from './adjustments.ts';
import { createLocation, deleteLocation, readLocation, readLocations, updateLocation } from './locations.ts';
import { deleteReceipt, readReceipt, readReceipts, receiveInventory } from './receipts.ts';
import { readSettings, saveSettings } from './settings.ts';
import { readMovementHistory, readStock } from './stock-lists.ts';

/**
 * These three fix the sentence for a bad id. A path such as /locations/x is refused with the same
 * 404 as a location that does not exist.
 */
const locationId = (call: CompanyCall) => pathId(call, 'Location not found');
const receiptId = (call: CompanyCall) => pathId(call, 'Receipt not found');
const adjustmentId = (call: CompanyCall) => pathId(call, 'Adjustment not found');

export const inventoryRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/inventory/locations',
    handle: ({ companyId }) => readLocations(database, companyId),
  },
  {
    method: 'GET',
    path: '/api/inventory/locations/:id',
    handle: (call) => readLocation(database, call.companyId, locationId(call)),
  },
  {
    method: 'POST',
    path: '/api/inventory/locations',
    // The record is awaited first, because created wraps the finished location and makes the
    // answer a 201.
    handle: async ({ companyId, localUserId, body }) => created(await createLocation(companyId, localUserId, body)),
  },
  {
    method: 'PUT',
    path: '/api/inventory/locations/:id',
    handle: (call) => updateLocation(call.companyId, call.localUserId, locationId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/inventory/locations/:id',
    // The row stays and turns inactive, so a later GET of the same id still finds it. The message
    // is reached once deleteLocation has not refused.
    handle: async (call) => {
      await deleteLocation(call.companyId, locationId(call));
      return { message: 'Location deleted successfully' };
    },
  },
  {
    method: 'GET',
    path: '/api/inventory/stock',
    // The shape of the answer follows the query: with page and limit it is an object of stock,
    // pagination and summary, without them a plain list.
    handle: ({ companyId, query }) => readStock(database, companyId, query),
  },
  {
    method: 'GET',
    path: '/api/inventory/movements',
    handle: ({ companyId, query }) => readMovementHistory(database, companyId, query),
  },
  {
    method: 'GET',
    path: '/api/inventory/settings',
    // Not an async function, so a refusal by requireManager is thrown at once, before there is a
    // promise.
    handle: (call) => {
      requireManager(call);
      return readSettings(database, call.companyId);
    },
  },
  {
    method: 'PUT',
    path: '/api/inventory/settings',
    handle: (call) => {
      requireManager(call);
      return saveSettings(call.companyId, call.body, actorOf(call));
    },
  },
  {
    method: 'PATCH',
    path: '/api/products/:id/inventory-tracking',
    handle: (call) => updateTracking(call.companyId, pathId(call, 'Product not found'), call.body, actorOf(call)),
  },
  {
    method: 'POST',
    path: '/api/inventory/receive',
    handle: (call) => receiveInventory(call.companyId, call.body, actorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/inventory/receipts',
    handle: ({ companyId }) => readReceipts(database, companyId),
  },
  {
    method: 'GET',
    path: '/api/inventory/receipts/:id',
    handle: (call) => readReceipt(database, call.companyId, receiptId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/inventory/receipts/:id',
    handle: async (call) => {
      // Taking goods out of the past can reopen fiscal years, and the caller is told which ones.
      const reopenedYears = await deleteReceipt(call.companyId, receiptId(call), actorOf(call));
      return { message: 'Receipt deleted successfully', reopenedYears };
    },
  },
  {
    method: 'GET',
    path: '/api/inventory/adjustments',
    handle: ({ companyId, query }) => readAdjustments(database, companyId, query),
  },
  {
    method: 'GET',
    path: '/api/inventory/adjustments/:id',
    handle: (call) => readAdjustment(database, call.companyId, adjustmentId(call)),
  },
  {
    method: 'POST',
    path: '/api/inventory/adjustments',
    handle: async (call) => {
      const adjustment = await adjustInventory(call.companyId, call.body, actorOf(call));
      // The id goes out twice, as id and as adjustmentId.
      return created({ ...adjustment, adjustmentId: adjustment.id });
    },
  },
  {
    method: 'PUT',
    path: '/api/inventory/adjustments/:id',
    handle: (call) => changeAdjustment(call.companyId, adjustmentId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/inventory/adjustments/:id/post',
    // Posting is a step apart from creating: a draft changes neither stock nor books until this
    // call.
    handle: async (call) => {
      const posted = await postAdjustment(call.companyId, adjustmentId(call), call.body, actorOf(call));
      return { message: 'Adjustment posted successfully', ...posted };
    },
  },
  {
    method: 'DELETE',
    path: '/api/inventory/adjustments/:id',
    handle: async (call) => {
      // Throws for a posted adjustment, so the message below is for drafts.
      await deleteAdjustment(call.companyId, adjustmentId(call));
      return { message: 'Adjustment deleted successfully' };
    },
  },
];

function requireManager({ userRole }: CompanyCall): void {
  if (userRole !== 'admin' && userRole !== 'manager')
    throw forbidden('Only admins and managers can access inventory settings');
}
