// A company's members and their roles. The primary administrator manages those of every company.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { validateUserRegistration } from '../../frame/common/registration.ts';
import { isInstallationAdminRequest, memberCompanyIds, requireLocalPerson } from '../../frame/server/access/guards.ts';
import { actorOf } from '../../frame/server/audit.ts';
import { badRequest, forbidden } from '../../frame/server/refusal.ts';
import { acceptedBody, type CompanyCall, pathId, type Route, readId } from '../../frame/server/routes.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { setCfoCenterAccess } from './cfo-access.ts';
import { requireManagingPerson, requireMemberRole, requireMembership, requirePowerOverRole } from './member-guards.ts';
import {
  addExistingUser,
  changeRole,
  inviteUser,
  listAvailableUsers,
  listMembers,
  listRoles,
  type Reach,
  removeMember,
} from './members.ts';

/**
 * Stands above the table because `roleChange` receives this list while the table is being built. A
 * membership without a role matches no entry.
 */
const managers = ['admin', 'manager'];

/**
 * A handler refuses by throwing, so its checks must come before the call that writes: the
 * functions in `members.ts` look at the member, the role and the reach, but not at the caller's
 * own role.
 */
export const memberRoutes: Route[] = [
  ...['/api/roles', '/api/user-roles'].map(
    (path): Route => ({
      method: 'GET',
      path,
      access: 'signedIn',
      failure: 'Failed to fetch roles',
      handle: listRoles,
    }),
  ),
  {
    method: 'GET',
    path: '/api/companies/:companyId/users',
    access: 'userAdmin',
    failure: 'Failed to fetch company users',
    handle: (call) => {
      requireMembership(call);
      return listMembers(call.companyId);
    },
  },
  {
    method: 'GET',
    path: '/api/companies/:companyId/available-users',
    access: 'userAdmin',
    failure: 'Failed to fetch available users',
    handle: async (call) => {
      requireMemberRole(call, managers, 'Only admins and managers can view available users');
      // The name comes from the query here and from the body when adding, because somebody found
      // only by their exact name must be named again to be added.
      return listAvailableUsers(call.companyId, await reachOf(call, call.query.name));
    },
  },
  {
    method: 'POST',
    path: '/api/companies/:companyId/users/invite',
    access: 'userAdmin',
    writes: 'ownRule',
    failure: 'Failed to invite user',
    handle: async (call) => {
      requireManagingPerson(call, managers, 'Only admins and managers can invite users');
      const roleId = requireRoleId(call);
      // With no user to look up, the membership half of the query matches nothing and only the
      // role itself counts: a manager who invites an administrator is refused, one who invites a
      // viewer isn't.
      await requirePowerOverRole(call, roleId, null);
      const user = acceptedBody(validateUserRegistration(call.body));
      await inviteUser(call.companyId, user, roleId, actorOf(call));
      return { success: true, message: 'User invited successfully' };
    },
  },
  {
    method: 'POST',
    path: '/api/companies/:companyId/users/:userId/add',
    access: 'userAdmin',
    writes: 'ownRule',
    failure: 'Failed to add user to company',
    handle: async (call) => {
      const roleId = requireRoleId(call);
      requireManagingPerson(call, managers, 'Only admins and managers can add users to company');
      // Null although the user exists, so only the role to be given is judged. Somebody who is
      // already a member keeps their role, since `addMember` refuses them instead of updating the
      // row.
      await requirePowerOverRole(call, roleId, null);
      const reach = await reachOf(call, fieldsOf(call.body).name);
      await addExistingUser(call.companyId, memberId(call), roleId, reach, actorOf(call));
      return { message: 'User added to company successfully' };
    },
  },
  // The settings of a company open this to managers, the console of the installation to administrators only.
  roleChange('PUT', managers, 'Only admins and managers can change user roles', 'Failed to update user role'),
  roleChange('PATCH', ['admin'], 'Only admins can change user roles', 'Failed to change user role'),
  {
    method: 'PUT',
    path: '/api/companies/:companyId/users/:userId/cfo-access',
    access: 'userAdmin',
    writes: 'ownRule',
    failure: 'Failed to update CFO Center access',
    handle: async (call) => {
      const { enabled } = fieldsOf(call.body);
      const userId = readId(call.params.userId);
      // A text such as "false" is truthy, so anything but a real boolean is refused rather than
      // converted.
      if (userId === null || typeof enabled !== 'boolean')
        throw badRequest('companyId, userId and enabled (true or false) are required');
      requireLocalPerson(call);
      // Whoever has no role works in all of the books like an administrator, and owners are known by having created them.
      if (call.userRole.toLowerCase() !== 'admin' && call.company.created_by !== call.user.id)
        throw forbidden('Only an admin can grant CFO Center access.');
      await setCfoCenterAccess(call.companyId, userId, enabled, actorOf(call));
      return { success: true, cfoCenterAccess: enabled };
    },
  },
  {
    method: 'DELETE',
    path: '/api/companies/:companyId/users/:userId',
    access: 'userAdmin',
    writes: 'ownRule',
    failure: 'Failed to remove user from company',
    handle: async (call) => {
      requireManagingPerson(call, ['admin'], 'Only admins can remove users from company');
      const userId = memberId(call);
      // Applies even when other administrators remain; `removeMember` itself only protects the
      // last one.
      if (userId === call.user.id) throw badRequest('Cannot remove yourself from the company');
      await removeMember(call.companyId, userId, actorOf(call));
      return { message: 'User removed from company successfully' };
    },
  },
];

/**
 * Both verbs share one path and one handler, and differ in who may call them and in their
 * sentences. The table above can call this because function declarations are hoisted.
 */
function roleChange(method: 'PUT' | 'PATCH', roles: string[], refusal: string, failure: string): Route {
  return {
    method,
    path: '/api/companies/:companyId/users/:userId/role',
    access: 'userAdmin',
    writes: 'ownRule',
    failure,
    handle: async (call) => {
      const roleId = requireRoleId(call);
      requireManagingPerson(call, roles, refusal);
      // The member's id goes along, so the role held now counts as much as the new one: a manager
      // who gives role 5 to an administrator is refused, although role 5 itself is free to give.
      // With PATCH only administrators get this far, and for them this returns at once.
      await requirePowerOverRole(call, roleId, memberId(call));
      await changeRole(call.companyId, memberId(call), roleId, actorOf(call));
      return { success: true, message: 'User role updated successfully' };
    },
  };
}

/** Visitors of the hosted demo share its companies, but are strangers to each other. */
async function reachOf(call: CompanyCall, name: unknown): Promise<Reach> {
  // An empty list of companies matches nobody, whereas null would reach everybody.
  if (isDemoMode()) return { companyIds: [], name: '' };
  // The caller's other companies count too, not just the one in the path, so an owner can staff a
  // second company with people of the first.
  const companyIds = isInstallationAdminRequest(call) ? null : await memberCompanyIds(call);
  return { companyIds, name: typeof name === 'string' ? name.trim() : '' };
}

/**
 * Tests only that an id is given: a missing one, null and 0 are refused here, while 77 passes and
 * is left to `findRole`, which refuses a role that doesn't exist.
 */
function requireRoleId(call: CompanyCall): unknown {
  const { roleId } = fieldsOf(call.body);
  if (!roleId) throw badRequest('Role ID is required');
  return roleId;
}

function memberId(call: CompanyCall): number {
  return pathId(call, 'User account not found.', 'userId');
}
