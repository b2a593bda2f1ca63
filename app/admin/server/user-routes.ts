// The installation's users: who they are, what they are called, and whether they may sign in.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { validateUserIdentity } from '../../frame/common/registration.ts';
import {
  isInstallationAdminRequest,
  isLocalPerson,
  memberCompanyIds,
  requireLocalPerson,
} from '../../frame/server/access/guards.ts';
import { isPrimaryAdminUser } from '../../frame/server/companies.ts';
import { badRequest, forbidden, notFound } from '../../frame/server/refusal.ts';
import { acceptedBody, pathId, type Route, type SignedInCall } from '../../frame/server/routes.ts';
import { changeSettings, readSettings } from './user-settings.ts';
import {
  type ActivityChange,
  deleteUser,
  findUser,
  isAccountOfOwnCompanies,
  listUsers,
  mayNotActivate,
  renameUser,
  setUserActive,
} from './users.ts';

/**
 * An access of 'installationAdmin' leaves nothing about rights to the handler, while handlers
 * marked 'signedIn' narrow the caller further themselves. Deactivating has two addresses: the PUT
 * refuses an account that is already inactive, the PATCH accepts the repetition.
 */
export const userRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/users',
    access: 'signedIn',
    failure: 'Failed to fetch users',
    // Null lifts the company filter in listUsers. An empty list of companies does not: it still
    // yields the caller's own row.
    handle: async (call) => ({
      users: await listUsers(call.user.id, isInstallationAdminRequest(call) ? null : await memberCompanyIds(call)),
    }),
  },
  {
    method: 'PATCH',
    path: '/api/users/:id',
    access: 'installationAdmin',
    failure: 'Failed to update user',
    handle: async (call) => {
      const { username, email } = acceptedBody(validateUserIdentity(call.body));
      const user = await renameUser(pathId(call, 'User not found'), username, email);
      return { success: true, message: 'User updated successfully', user };
    },
  },
  {
    method: 'DELETE',
    path: '/api/users/:id',
    access: 'installationAdmin',
    failure: 'Failed to delete user',
    handle: async (call) => {
      const userId = pathId(call, 'User not found');
      // Must be refused here, because deleteUser is not told who is asking.
      if (userId === call.user.id) throw badRequest('You can not delete your own account');
      const { username } = await deleteUser(userId);
      console.log(`User ${username} (${userId}) deleted by user ${call.user.id}`);
      return { success: true, message: 'User deleted successfully' };
    },
  },
  {
    method: 'PUT',
    path: '/api/users/:id/deactivate',
    access: 'signedIn',
    failure: 'Failed to deactivate user',
    handle: async (call) => {
      const userId = pathId(call, 'User not found');
      // Rights come before the lookup, so a company's administrator who names an unknown id gets
      // the same 403 as for somebody else's account.
      await requireMayDeactivate(call, userId);
      const user = await findUser(userId);
      if (!user) throw notFound('User not found');
      // False stands for a missing account as well as an unchanged one; the lookup above has
      // singled out the missing one.
      if (!(await setUserActive(activityChange(call, userId, false)))) throw badRequest('User is already inactive');
      return { message: 'User deactivated successfully', userId, username: user.username };
    },
  },
  {
    method: 'PATCH',
    path: '/api/admin/users/:userId/deactivate',
    access: 'signedIn',
    failure: 'Failed to deactivate user',
    handle: async (call) => {
      const userId = pathId(call, 'User not found', 'userId');
      await requireMayDeactivate(call, userId);
      // The result is ignored on purpose of repetition: a second call still ends sessions, and one
      // by the primary administrator takes the decision away from the company.
      await setUserActive(activityChange(call, userId, false));
      return { success: true, message: 'User deactivated successfully' };
    },
  },
  {
    method: 'PATCH',
    path: '/api/admin/users/:userId/activate',
    access: 'signedIn',
    failure: 'Failed to activate user',
    handle: async (call) => {
      const userId = pathId(call, 'User not found', 'userId');
      // The same refusal that setUserActive throws for a reserved account, so both cases read
      // alike to the caller.
      if (!(await canAdministerUser(call, userId))) throw mayNotActivate;
      await setUserActive(activityChange(call, userId, true));
      return { success: true, message: 'User activated successfully' };
    },
  },
  {
    method: 'GET',
    path: '/api/user-app-settings',
    access: 'signedIn',
    failure: 'Failed to fetch settings',
    handle: (call) => {
      requireLocalPerson(call);
      return readSettings(call.user.id);
    },
  },
  {
    method: 'PATCH',
    path: '/api/user-app-settings',
    access: 'signedIn',
    failure: 'Failed to update settings',
    handle: async (call) => {
      requireLocalPerson(call);
      const fields = fieldsOf(call.body);
      // An absent field counts as null and passes, so the other settings can be changed without
      // naming a home screen.
      if (!isHomeScreen(fields.home_screen ?? null)) throw badRequest('Invalid home screen');
      const settings = await changeSettings(call.user.id, fields);
      // Unknown names are dropped in changeSettings; a body of nothing else, such as { user_id: 1
      // }, ends here.
      if (!settings) throw badRequest('No valid fields to update');
      return { success: true, settings };
    },
  },
];

/** The key of a view, which may name a part of it after a colon, or null for the usual one. */
function isHomeScreen(value: unknown): boolean {
  // 'reports:profit-loss' passes; 'Dashboard' fails on its capital and 'a:b:c' on its second
  // colon. The longest key has 40 + 1 + 22 = 63 characters.
  return value === null || (typeof value === 'string' && /^[a-z0-9-]{1,40}(:[a-z0-9-]{1,22})?$/.test(value));
}

/** The primary administrator, and for accounts that only their company has to do with, the company's administrators. */
async function canAdministerUser(call: SignedInCall, userId: number): Promise<boolean> {
  if (isInstallationAdminRequest(call)) return true;
  return isLocalPerson(call) && isAccountOfOwnCompanies(call.user.id, userId);
}

/**
 * byCompany describes the caller, not the account. On deactivation setUserActive stores it, and on
 * activation compares it with what was stored, to decide whether a company may undo the step.
 */
function activityChange(call: SignedInCall, userId: number, isActive: boolean): ActivityChange {
  return { userId, isActive, changedBy: call.user.id, byCompany: !isInstallationAdminRequest(call) };
}

async function requireMayDeactivate(call: SignedInCall, userId: number): Promise<void> {
  // Comes first so that it also binds the primary administrator, whom canAdministerUser would let
  // through.
  if (userId === call.user.id) {
    throw badRequest('Cannot deactivate your own account', {
      message: 'You cannot deactivate yourself. Please ask another user to deactivate your account.',
    });
  }
  if (!(await canAdministerUser(call, userId))) throw forbidden('Only an administrator can deactivate this user');
  // There is one primary administrator, so the caller is somebody else.
  if (await isPrimaryAdminUser(userId)) throw forbidden('The primary administrator cannot be deactivated');
}
