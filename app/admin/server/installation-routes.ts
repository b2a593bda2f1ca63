// The console of the installation's primary administrator. In the hosted demo every visitor sees it, with their own
// companies only.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { isInstallationAdminRequest, isLocalPerson, memberCompanyIds } from '../../frame/server/access/guards.ts';
import { actorOf } from '../../frame/server/audit.ts';
import { findCompany } from '../../frame/server/companies.ts';
import { badRequest, forbidden, notFound } from '../../frame/server/refusal.ts';
import { pathId, type Route, readId, type SignedInCall } from '../../frame/server/routes.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import {
  claimPrimaryAdmin,
  hasUsers,
  overviewOfCompanies,
  overviewOfUsers,
  transferPrimaryAdmin,
} from './installation.ts';
import { addExistingUser } from './members.ts';

export const installationRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/installation',
    access: 'public',
    // Public because it has to be answered before the first user exists and anybody can sign in.
    // It tells only whether there are users, not how many.
    handle: async () => ({ hasUsers: await hasUsers() }),
  },
  {
    method: 'GET',
    path: '/api/admin/users',
    access: 'signedIn',
    failure: 'Failed to fetch users',
    handle: async (call) => {
      // visibleCompanies is awaited first, so a caller without the right is refused before the
      // users are queried.
      const users = await overviewOfUsers(call.user.id, await visibleCompanies(call, 'users'));
      // The list includes inactive users but the total doesn't: of three users with one inactive,
      // three are listed and totalUsers is 2.
      return { users, totalUsers: users.filter((user) => user.is_active).length };
    },
  },
  {
    method: 'GET',
    path: '/api/admin/companies',
    access: 'signedIn',
    failure: 'Failed to fetch companies',
    handle: async (call) => {
      const companies = await overviewOfCompanies(await visibleCompanies(call, 'companies'));
      return { companies, totalCompanies: companies.filter((company) => company.is_active).length };
    },
  },
  {
    method: 'POST',
    path: '/api/admin/bootstrap-primary-admin',
    access: 'signedIn',
    failure: 'Failed to assign primary admin',
    handle: async (call) => {
      const { userId } = fieldsOf(call.body);
      if (!userId) throw badRequest('User ID is required');
      // The role can be claimed only for oneself, so the id in the body must be the caller's own.
      // A false result isn't refused here: claimPrimaryAdmin first answers whether somebody
      // already holds the role, and only then does false keep its update from matching a row,
      // which ends in a 403.
      const mayClaim = isLocalPerson(call) && !isDemoMode() && readId(userId) === call.user.id;
      const primaryAdmin = await claimPrimaryAdmin(call.user.id, mayClaim);
      return { success: true, message: 'Primary admin assigned successfully', primaryAdmin };
    },
  },
  {
    method: 'POST',
    path: '/api/admin/transfer-primary-admin',
    access: 'installationAdmin',
    failure: 'Failed to transfer primary admin',
    handle: async (call) => {
      const successorId = readId(fieldsOf(call.body).newPrimaryAdminId);
      if (successorId === null) throw badRequest('Please select a user');
      // The caller loses the role and the successor gains it in one transaction. Choosing oneself
      // or an inactive user is refused there with a 400.
      const newPrimaryAdmin = await transferPrimaryAdmin(call.user.id, successorId);
      console.log(`${call.user.username} handed the primary administrator role on to ${newPrimaryAdmin.username}`);
      return { success: true, message: 'Primary admin transferred successfully', newPrimaryAdmin };
    },
  },
  {
    method: 'POST',
    path: '/api/admin/users/:userId/assign-company',
    access: 'installationAdmin',
    failure: 'Failed to assign user',
    handle: async (call) => {
      const { companyId, roleId } = fieldsOf(call.body);
      if (!companyId || !roleId) throw badRequest('Company and role are required');
      // An unreadable id is looked up as 0. This relies on no company having that id, so that it
      // ends in the same 404 as an unknown one.
      const company = await findCompany(readId(companyId) ?? 0);
      if (!company) throw notFound('Company not found');
      const everybody = { companyIds: null, name: '' };
      await addExistingUser(company.id, pathId(call, 'User not found', 'userId'), roleId, everybody, actorOf(call));
      return { success: true, message: 'User assigned to company successfully' };
    },
  },
];

/** Null stands for all of them. */
async function visibleCompanies(call: SignedInCall, what: 'users' | 'companies'): Promise<number[] | null> {
  // The administrator is checked before the demo, so they see everything there too. A demo visitor
  // without companies gets an empty list, which is not null: the company overview is then empty,
  // and the user overview holds just the caller.
  if (isInstallationAdminRequest(call)) return null;
  if (isDemoMode()) return memberCompanyIds(call);
  throw forbidden(`Only the primary administrator of this installation can view all ${what}.`);
}
