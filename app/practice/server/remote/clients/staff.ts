// People of a practice who work only in the books of its clients elsewhere, and there only in those assigned to them.

import { hashPassword } from '../../../../admin/server/passwords.ts';
import { createUser } from '../../../../admin/server/users.ts';
import { hasLength, textOrNull, validateEmail } from '../../../../frame/common/field-rules.ts';
import { isInstallationAdminRequest, isLocalPerson } from '../../../../frame/server/access/guards.ts';
import { endSessionsOfUser } from '../../../../frame/server/access/sessions.ts';
import { query, type Runner, transaction } from '../../../../frame/server/database.ts';
import { badRequest, forbidden, notFound, Refusal } from '../../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, readId } from '../../../../frame/server/routes.ts';

/**
 * No entry names an access of its own, and each handler goes through requirePracticeAdmin before
 * it reads or writes. A route added here has to do the same, for this table holds no such check.
 */
export const staffRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/accountant/client-staff',
    failure: 'Failed to list client staff',
    handle: async (call) => ({ success: true, staff: await listStaff(requirePracticeAdmin(call)) }),
  },
  {
    method: 'POST',
    path: '/api/accountant/client-staff',
    failure: 'Failed to create client staff member',
    handle: createMember,
  },
  {
    method: 'PUT',
    path: '/api/accountant/client-staff/:userId/assignments',
    failure: 'Failed to update assignments',
    handle: changeAssignments,
  },
  {
    method: 'DELETE',
    path: '/api/accountant/client-staff/:userId',
    failure: 'Failed to deactivate client staff member',
    handle: removeMember,
  },
];

/** Anybody may create a company, so whoever administers one has power over its own staff only. Answers the company. */
export function requirePracticeAdmin(call: CompanyCall): number {
  // An installation administrator passes whatever their role in the company is; anybody else must
  // be a local person and have the role 'admin' as well. The answer is the company that the
  // statements below filter by, so callers should take it from here rather than from the request's
  // body.
  if (isInstallationAdminRequest(call) || (isLocalPerson(call) && call.userRole === 'admin')) return call.companyId;
  throw forbidden('Only a practice administrator can manage client staff');
}

async function listStaff(companyId: number): Promise<unknown[]> {
  // A client whose connection has ended stays in the list with companyName null, sorted last, so
  // the page can still show that an assignment exists. json_agg over no rows gives null, which
  // COALESCE turns into an empty list. Deactivated members are listed too, with is_active false.
  const { rows } = await query(
    `SELECT id, username, email, is_active, all_client_access, created_at, COALESCE((
       SELECT json_agg(json_build_object('connectionId', connection.id, 'companyName',
                CASE WHEN connection.is_active THEN connection.company_name END)
                ORDER BY CASE WHEN connection.is_active THEN connection.company_name END NULLS LAST, connection.id)
       FROM accountant_client_assignments assignment
       JOIN accountant_connections connection ON connection.id = assignment.connection_id
       WHERE assignment.user_id = person.id
     ), '[]') AS assignments
     FROM users person WHERE client_only_staff AND NOT is_demo AND staff_of_company_id = $1 ORDER BY username`,
    [companyId],
  );
  return rows;
}

async function createMember(call: CompanyCall): Promise<object> {
  const companyId = requirePracticeAdmin(call);
  const { password, connectionIds } = call.body;
  const username = textOrNull(call.body.username);
  const email = textOrNull(call.body.email);
  if (!username || !email || typeof password !== 'string' || !password)
    throw badRequest('Username, email and password are required');
  if (!validateEmail(email)) throw badRequest('Please enter a valid email address');
  if (!hasLength(password, 8, 200)) throw badRequest('Password must be at least 8 characters');
  // Hashing is slow on purpose, so it is done before the transaction opens and holds no connection
  // meanwhile.
  const passwordHash = await hashPassword(password);
  const chosen = Array.isArray(connectionIds) ? connectionIds : [];
  const user = await transaction(async (client) => {
    // A Refusal is answered in the same words for name and email; other errors pass on unchanged.
    // Either way the transaction ends before anybody is marked or assigned.
    const created = await createUser(client, username, email, passwordHash).catch((error) => {
      if (!(error instanceof Refusal)) throw error;
      throw badRequest('A user with that username or email already exists');
    });
    // listStaff and holdMember find members by these two columns. Set in the transaction that
    // creates the user, they leave no moment in which the account exists as an ordinary one.
    await client.query('UPDATE users SET client_only_staff = true, staff_of_company_id = $2 WHERE id = $1', [
      created.id,
      companyId,
    ]);
    await assign(client, companyId, created.id, chosen, call.user.id);
    return created;
  });
  console.log(`✓ Client-only staff ${username} (${user.id}), clients: ${chosen.length}`);
  return { success: true, user, assigned: chosen.length };
}

/** Other ids than those of the practice's own active clients are left out. */
async function assign(
  client: Runner,
  companyId: number,
  userId: number,
  connectionIds: readonly unknown[],
  assignedBy: number,
): Promise<void> {
  // With [5, 5, 9], where 9 belongs to another company, one row is written, for 5: each connection
  // is tested once against the list, so a repeated id adds nothing. ON CONFLICT passes over
  // assignments that exist already.
  await client.query(
    `INSERT INTO accountant_client_assignments (user_id, connection_id, assigned_by)
     SELECT $1, id, $4 FROM accountant_connections
     WHERE id = ANY ($3::integer[]) AND own_company_id = $2 AND is_active ON CONFLICT DO NOTHING`,
    [userId, companyId, connectionIds.map(readId).filter((id) => id !== null), assignedBy],
  );
}

async function changeAssignments(call: CompanyCall): Promise<object> {
  const companyId = requirePracticeAdmin(call);
  const { allClientAccess, connectionIds } = call.body;
  await transaction(async (client) => {
    const userId = await holdMember(client, call, companyId);
    // The two settings are independent: whichever is missing or of another type stays as it was.
    if (typeof allClientAccess === 'boolean')
      await client.query('UPDATE users SET all_client_access = $2 WHERE id = $1', [userId, allClientAccess]);
    if (!Array.isArray(connectionIds)) return;
    // The list replaces the earlier one: from 3 and 4, sending [4, 7] leaves 4 and 7, and an empty
    // list clears all. An assignment to a client no longer active goes even if its id is sent,
    // since assign takes active ones only.
    await client.query('DELETE FROM accountant_client_assignments WHERE user_id = $1', [userId]);
    await assign(client, companyId, userId, connectionIds, call.user.id);
  });
  return { success: true };
}

async function removeMember(call: CompanyCall): Promise<object> {
  const companyId = requirePracticeAdmin(call);
  await transaction(async (client) => {
    const userId = await holdMember(client, call, companyId);
    // The row is kept and only switched off. holdMember doesn't look at is_active, so removing the
    // same member again succeeds and changes nothing further.
    await client.query('UPDATE users SET is_active = false, all_client_access = false WHERE id = $1', [userId]);
    await client.query('DELETE FROM accountant_client_assignments WHERE user_id = $1', [userId]);
    await endSessionsOfUser(client, userId);
  });
  return { success: true };
}

/**
 * Finds the member named in the path and locks the row until the transaction ends, so two changes
 * to one person run one after the other; outside a transaction the lock would be gone at once.
 * This lock still lets other transactions insert rows that refer to the user. Somebody else's
 * staff and ordinary users get the same answer as an unknown id.
 */
async function holdMember(client: Runner, call: CompanyCall, companyId: number): Promise<number> {
  const missing = 'Client staff member not found';
  const userId = pathId(call, missing, 'userId');
  const { rowCount } = await client.query(
    'SELECT FROM users WHERE id = $1 AND client_only_staff AND staff_of_company_id = $2 FOR NO KEY UPDATE',
    [userId, companyId],
  );
  if (rowCount === 0) throw notFound(missing);
  return userId;
}
