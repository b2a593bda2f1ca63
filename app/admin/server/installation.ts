// The installation's one primary administrator, and what they see of all users and companies.
import { query, transaction } from '../../frame/server/database.ts';
import { badRequest, forbidden } from '../../frame/server/refusal.ts';

export interface PrimaryAdministrator {
  id: number;
  username: string;
  email: string;
}

/** False until the first user has registered, when nobody can sign in yet. */
export async function hasUsers(): Promise<boolean> {
  const { rowCount } = await query('SELECT FROM users LIMIT 1');
  return rowCount > 0;
}

/** The condition on the user `u` who may take the role where nobody has it. */
export const isFirstUser =
  'u.id = (SELECT id FROM users WHERE is_active AND NOT is_demo ORDER BY created_at, id LIMIT 1)';

/** For installations without one: their first real user, and nobody else, may take the role. */
export async function claimPrimaryAdmin(callerId: number, mayClaim: boolean): Promise<PrimaryAdministrator> {
  const { rows: holders } = await query<{ username: string }>('SELECT username FROM users WHERE is_primary_admin');
  if (holders[0]) throw badRequest('Primary admin already exists', { currentPrimaryAdmin: holders[0].username });
  const { rows } = await query<PrimaryAdministrator>(
    `UPDATE users u SET is_primary_admin = true WHERE $2 AND u.id = $1 AND ${isFirstUser}
     RETURNING id, username, email`,
    [callerId, mayClaim],
  );
  if (!rows[0]) {
    throw forbidden('Only the first user registered on this installation can claim the primary administrator role.');
  }
  console.log(`${rows[0].username} (user ${rows[0].id}) claimed the primary administrator role`);
  return rows[0];
}

export async function transferPrimaryAdmin(holderId: number, successorId: number): Promise<PrimaryAdministrator> {
  return transaction(async (client) => {
    const { rowCount } = await client.query(
      'UPDATE users SET is_primary_admin = false WHERE id = $1 AND is_primary_admin',
      [holderId],
    );
    if (rowCount === 0) throw forbidden('Only the primary administrator can hand this role on.');
    const { rows } = await client.query<PrimaryAdministrator>(
      `UPDATE users SET is_primary_admin = true WHERE id = $1 AND id <> $2 AND is_active
       RETURNING id, username, email`,
      [successorId, holderId],
    );
    if (!rows[0]) throw badRequest('Please choose another active user.');
    return rows[0];
  });
}

/** All users, or those of the given companies and the caller, each with the number of those companies. */
export async function overviewOfUsers(
  callerId: number,
  companyIds: number[] | null,
): Promise<{ is_active: boolean }[]> {
  const { rows } = await query(
    `SELECT u.id, u.username, u.email, u.is_active, u.is_primary_admin, u.created_at, u.last_login,
       count(m.company_id) AS company_count
     FROM users u
     LEFT JOIN company_users m ON m.user_id = u.id AND ($2::integer[] IS NULL OR m.company_id = ANY($2))
     GROUP BY u.id
     HAVING $2::integer[] IS NULL OR u.id = $1 OR count(m.company_id) > 0
     ORDER BY u.created_at DESC, u.id DESC`,
    [callerId, companyIds],
  );
  return rows;
}

/** All companies or the given ones, archived ones included, each with its creator and the number of active members. */
export async function overviewOfCompanies(companyIds: number[] | null): Promise<{ is_active: boolean }[]> {
  const { rows } = await query(
    `SELECT c.id, c.name, c.is_active, c.fiscal_year_end, c.created_at, c.created_by,
       creator.username AS created_by_username,
       (SELECT count(*) FROM company_users m JOIN users u ON u.id = m.user_id AND u.is_active
        WHERE m.company_id = c.id) AS user_count
     FROM companies c
     LEFT JOIN users creator ON creator.id = c.created_by
     WHERE $1::integer[] IS NULL OR c.id = ANY($1)
     ORDER BY c.created_at DESC, c.id DESC`,
    [companyIds],
  );
  return rows;
}
