// Memberships: one gives one user one role in one company.

import { type Actor, auditChange } from '../../frame/server/audit.ts';
import { query, type Runner, type Transaction, transaction } from '../../frame/server/database.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import { hashPassword } from './passwords.ts';
import { refuseIfShared } from './shared-account.ts';
import { createUser, refuseClientOnlyStaff } from './users.ts';

/** With those who have no role: they work in all of the books. */
export async function listMembers(companyId: number): Promise<unknown[]> {
  const { rows } = await query(
    `SELECT u.id, u.username, u.email, u.created_at, u.last_login, u.is_active,
       m.user_id, m.added_at, m.added_by, COALESCE(m.cfo_center_access, false) AS cfo_center_access,
       r.id AS role_id, r.role_name, r.description AS role_description, adder.username AS added_by_username
     FROM company_users m
     JOIN users u ON u.id = m.user_id
     LEFT JOIN user_roles r ON r.id = m.role_id
     LEFT JOIN users adder ON adder.id = m.added_by
     WHERE m.company_id = $1
     ORDER BY m.added_at DESC, m.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * Whom somebody may find among the installation's users: people of the same companies, and whoever is named exactly.
 * Anybody can create a company, so administering one opens nobody's name or address.
 */
export interface Reach {
  /** Null reaches everybody. */
  companyIds: number[] | null;
  /** A username or e-mail address, in any letter case. */
  name: string;
}

/** The condition on `u`, whose first parameters are the reach's companies and its name. */
const isWithinReach = `($1::integer[] IS NULL OR lower($2) IN (lower(u.username), lower(u.email))
  OR EXISTS (SELECT FROM company_users shared WHERE shared.user_id = u.id AND shared.company_id = ANY($1)))`;

/** Active users who could be added, and how many more could be once they are activated again. */
export async function listAvailableUsers(
  companyId: number,
  { companyIds, name }: Reach,
): Promise<{ users: unknown[]; inactiveCount: number }> {
  const { rows } = await query<{ id: number; username: string; email: string; is_active: boolean }>(
    `SELECT id, username, email, is_active FROM users u
     WHERE ${isWithinReach}
       AND NOT EXISTS (SELECT 1 FROM company_users m WHERE m.user_id = u.id AND m.company_id = $3)
     ORDER BY username`,
    [companyIds, name, companyId],
  );
  const active = rows.filter((user) => user.is_active);
  return {
    users: active.map(({ id, username, email }) => ({ id, username, email })),
    inactiveCount: rows.length - active.length,
  };
}

export async function listRoles(): Promise<unknown[]> {
  const { rows } = await query('SELECT id, role_name, description FROM user_roles ORDER BY id');
  return rows;
}

/** Somebody out of reach is refused like a user who doesn't exist. */
export async function addExistingUser(
  companyId: number,
  userId: number,
  roleId: unknown,
  { companyIds, name }: Reach,
  actor: Actor,
): Promise<void> {
  await transaction(async (client) => {
    const { rows } = await client.query<{ username: string; is_active: boolean }>(
      `SELECT username, is_active FROM users u WHERE ${isWithinReach} AND id = $3`,
      [companyIds, name, userId],
    );
    const user = rows[0];
    if (!user) throw notFound('User not found');
    if (!user.is_active) throw badRequest('Cannot add inactive user to company');
    await addMember(client, companyId, { id: userId, username: user.username }, roleId, actor);
  });
}

/** Creates a user who belongs to the company. Somebody else knows the password, so it is changed at first sign-in. */
export async function inviteUser(
  companyId: number,
  user: { username: string; email: string; password: string },
  roleId: unknown,
  actor: Actor,
): Promise<void> {
  const passwordHash = await hashPassword(user.password);
  await transaction(async (client) => {
    const { id, username } = await createUser(client, user.username, user.email, passwordHash);
    await client.query('UPDATE users SET password_reset_required = true, invited_to_company_id = $2 WHERE id = $1', [
      id,
      companyId,
    ]);
    await addMember(client, companyId, { id, username }, roleId, actor);
  });
}

/** A user who is no member stays none. */
export async function changeRole(companyId: number, userId: number, roleId: unknown, actor: Actor): Promise<void> {
  await transaction(async (client) => {
    await refuseIfShared(client, userId);
    const role = await findRole(client, roleId);
    if (role.name !== 'admin') await requireOtherAdministrator(client, companyId, userId);
    const { rows } = await client.query<{ username: string }>(
      `UPDATE company_users m SET role_id = $3 FROM users u
       WHERE m.company_id = $1 AND m.user_id = $2 AND u.id = m.user_id RETURNING u.username`,
      [companyId, userId, role.id],
    );
    if (rows[0])
      auditChange(client, companyId, actor, 'user', userId, 'role_changed', `${rows[0].username} is now ${role.name}`);
  });
}

/** Whoever is the only administrator couldn't take the slip back: nobody in the company could give the role again. */
async function requireOtherAdministrator(client: Transaction, companyId: number, userId: number): Promise<void> {
  // Of two who step down at once, the second sees the first.
  await client.query('SELECT FROM companies WHERE id = $1 FOR NO KEY UPDATE', [companyId]);
  const { rows } = await client.query<{ user_id: number }>(
    `SELECT m.user_id FROM company_users m
     JOIN user_roles r ON r.id = m.role_id AND r.role_name = 'admin'
     JOIN users u ON u.id = m.user_id
     WHERE m.company_id = $1 AND (u.is_active OR u.id = $2)`,
    [companyId, userId],
  );
  if (rows.length === 1 && rows[0]!.user_id === userId)
    throw badRequest(
      'This is the only administrator of the company. Please make somebody else an administrator first.',
    );
}

export async function removeMember(companyId: number, userId: number, actor: Actor): Promise<void> {
  await transaction(async (client) => {
    await refuseIfShared(client, userId);
    await requireOtherAdministrator(client, companyId, userId);
    const { rowCount } = await client.query('DELETE FROM company_users WHERE company_id = $1 AND user_id = $2', [
      companyId,
      userId,
    ]);
    const { rows } = await client.query<{ username: string; belongs_elsewhere: boolean }>(
      `SELECT username, EXISTS (SELECT 1 FROM company_users WHERE user_id = u.id) AS belongs_elsewhere
       FROM users u WHERE id = $1`,
      [userId],
    );
    const user = rows[0];
    if (!user) throw notFound('User account not found.');
    if (rowCount === 0)
      throw notFound(user.belongs_elsewhere ? memberElsewhere : 'This user is not a member of this company.');
    auditChange(client, companyId, actor, 'user', userId, 'removed', `${user.username} removed from the company`);
  });
}

const memberElsewhere =
  'This user is not a member of the company you are currently viewing. They may belong to a different company — ' +
  'switch to that company to remove them.';

async function addMember(
  client: Transaction,
  companyId: number,
  user: { id: number; username: string },
  roleId: unknown,
  actor: Actor,
): Promise<void> {
  await refuseClientOnlyStaff(client, user.id);
  const role = await findRole(client, roleId);
  const { rowCount } = await client.query(
    `INSERT INTO company_users (company_id, user_id, role_id, added_by) VALUES ($1, $2, $3, $4)
     ON CONFLICT DO NOTHING`,
    [companyId, user.id, role.id, actor.id],
  );
  if (rowCount === 0) throw badRequest('User is already in this company');
  auditChange(
    client,
    companyId,
    actor,
    'user',
    user.id,
    'added',
    `${user.username} added to the company as ${role.name}`,
  );
}

/** A membership with an unknown role would count as an administrator's. */
async function findRole(client: Runner, roleId: unknown): Promise<{ id: number; name: string }> {
  const { rows } = await client.query<{ id: number; name: string }>(
    'SELECT id, role_name AS name FROM user_roles WHERE id = $1',
    [readId(roleId)],
  );
  if (!rows[0]) throw badRequest('This role does not exist');
  return rows[0];
}
