/*
 * Connects the addresses for staged items with the functions in `staged.ts`, which do the work. An
 * item is staged, listed or counted, and then leaves the pending ones by one of three actions.
 * Decline and resolve both go through `resolveItem` and differ only in the status they set;
 * approve goes through `approveItem` and answers with a transaction.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { approveItem, countPending, listItems, resolveItem, stageItem } from './staged.ts';

const path = '/api/staged-transactions';
const itemId = (call: CompanyCall) => pathId(call, 'Staged item not found or already resolved');

export const stagedRoutes: Route[] = [
  {
    method: 'POST',
    path,
    failure: 'Failed to stage item',
    handle: async ({ companyId, localUserId, body }) => ({
      success: true,
      item: await stageItem(companyId, localUserId, body),
    }),
  },
  {
    method: 'GET',
    path,
    failure: 'Failed to list staged items',
    handle: async ({ companyId, query }) => {
      // An empty status counts as pending, like a missing one.
      const status = query.status || 'pending';
      const items = await listItems(companyId, status);
      // The count is the length of this list, so it is given only when the list is that of the
      // pending items.
      return { items, ...(status === 'pending' && { pending_count: items.length }) };
    },
  },
  {
    method: 'GET',
    path: `${path}/count`,
    handle: async ({ companyId }) => ({ pending_count: await countPending(companyId) }),
  },
  {
    method: 'POST',
    path: `${path}/:id/decline`,
    failure: 'Failed to decline staged item',
    handle: async (call) => {
      await resolveItem(authorOf(call), itemId(call), 'declined');
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: `${path}/:id/resolve`,
    failure: 'Failed to resolve staged item',
    handle: async (call) => {
      await resolveItem(authorOf(call), itemId(call), 'approved');
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: `${path}/:id/approve`,
    failure: 'Failed to approve the staged item',
    handle: async (call) => {
      // The role goes along because approving books something, which a viewer may not do.
      const { id, reopenedYears } = await approveItem(authorOf(call), call.userRole, itemId(call));
      return { success: true, transaction_id: id, reopenedYears };
    },
  },
];
