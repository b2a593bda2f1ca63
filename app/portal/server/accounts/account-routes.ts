/*
 * Gathers the account routes of the portal into one list, in three groups by who may call them:
 * people without a session, signed-in customers, and members of the company. An entry ties a
 * method and path to its handler and to the text that is answered when the handler fails. Handlers
 * imported from the neighbouring modules do the work; only the reading of the activity log is
 * written out here. The groups differ in what their handlers receive: a plain call, a call with
 * the signed-in customer, or one with the member's company.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { query } from '../../../frame/server/database.ts';
import { behind, behindOrMember, pathId, type Route } from '../../../frame/server/routes.ts';
import { pagesOf, readPage } from '../records/paging.ts';
import type { PortalCall } from './activity.ts';
import { listAccounts, revokeAccount } from './administration.ts';
import { register, registrationGuard, resetPassword, sendReset, verifyAddress } from './registration.ts';
import { authenticateCustomerPortal, signIn, signOut } from './sessions.ts';
import {
  changeAddress,
  changeNotifications,
  changePassword,
  changeProfile,
  deleteAccount,
  readNotifications,
  readProfile,
} from './settings.ts';

/**
 * Login, logout, reset and verification are marked public, as their callers may have no session.
 * Registration goes through registrationGuard instead: one path serves strangers and members
 * alike, and the handler tells them apart by the companyId of the call.
 */
const strangerRoutes: Route[] = [
  { method: 'POST', path: '/api/portal/login', access: 'public', failure: 'Login failed', handle: signIn },
  { method: 'POST', path: '/api/portal/logout', access: 'public', failure: 'Logout failed', handle: signOut },
  {
    method: 'POST',
    path: '/api/portal/forgot-password',
    access: 'public',
    failure: 'Request failed',
    handle: sendReset,
  },
  {
    method: 'POST',
    path: '/api/portal/reset-password',
    access: 'public',
    failure: 'Password reset failed',
    handle: resetPassword,
  },
  {
    method: 'GET',
    path: '/api/portal/verify-email/:token',
    access: 'public',
    failure: 'Email verification failed',
    handle: verifyAddress,
  },
  ...behindOrMember(registrationGuard, [
    { method: 'POST', path: '/api/portal/register', failure: 'Registration failed', handle: register },
  ]),
];

/**
 * The handlers run behind authenticateCustomerPortal and find the signed-in customer in their
 * call, so no path here carries a customer's id. readActivity can be named before its declaration
 * because functions are hoisted.
 */
const customerRoutes = behind(authenticateCustomerPortal, [
  {
    method: 'GET',
    path: '/api/portal/account/profile',
    failure: 'Failed to load profile',
    handle: readProfile,
  },
  {
    method: 'PATCH',
    path: '/api/portal/account/profile',
    failure: 'Failed to update profile',
    handle: changeProfile,
  },
  {
    method: 'POST',
    path: '/api/portal/account/change-email',
    failure: 'Failed to change email',
    handle: changeAddress,
  },
  {
    method: 'POST',
    path: '/api/portal/account/change-password',
    failure: 'Failed to change password',
    handle: changePassword,
  },
  {
    method: 'GET',
    path: '/api/portal/account/notifications',
    failure: 'Failed to load notification preferences',
    handle: readNotifications,
  },
  {
    method: 'PATCH',
    path: '/api/portal/account/notifications',
    failure: 'Failed to update preferences',
    handle: changeNotifications,
  },
  {
    method: 'GET',
    path: '/api/portal/account/activity',
    failure: 'Failed to load activity log',
    handle: readActivity,
  },
  { method: 'DELETE', path: '/api/portal/account', failure: 'Failed to delete account', handle: deleteAccount },
]);

/**
 * Counts the entries and fetches one page of them side by side. Sorting by id after created_at
 * gives entries of the same moment a fixed order; without it, one could show up on two pages and
 * another on none.
 */
async function readActivity({ customer: { customerId }, query: asked }: PortalCall) {
  const { page, limit, offset } = readPage(asked);
  const [{ rows: counted }, { rows: activity }] = await Promise.all([
    query<{ total: number }>('SELECT count(*)::integer AS total FROM customer_activity_log WHERE customer_id = $1', [
      customerId,
    ]),
    query(
      `SELECT id, action_type, action_description, ip_address, user_agent, created_at FROM customer_activity_log
       WHERE customer_id = $1 ORDER BY created_at DESC, id DESC LIMIT $2 OFFSET $3`,
      [customerId, limit, offset],
    ),
  ]);
  // A count without GROUP BY yields one row even for a customer with no entries, so the first row
  // exists and total is then 0.
  const { total } = counted[0]!;
  return { activity, pagination: { page, limit, total, totalPages: pagesOf(total, { page, limit, offset }) } };
}

/** For members of the company. */
const memberRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/portal/admin/accounts',
    failure: 'Failed to load portal users',
    handle: ({ companyId }) => listAccounts(companyId),
  },
  {
    method: 'DELETE',
    path: '/api/portal/admin/revoke/:customerId',
    failure: 'Failed to revoke portal access',
    // The path gives only the customer; the company comes from the author of the call, and
    // revokeAccount matches both.
    handle: async (call) => {
      await revokeAccount(authorOf(call), pathId(call, 'Customer not found', 'customerId'));
      return { success: true, message: 'Portal access revoked' };
    },
  },
];

export const accountRoutes: Route[] = [...strangerRoutes, ...customerRoutes, ...memberRoutes];
