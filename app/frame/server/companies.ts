// Which companies a user may open, and who administers what.
import type { CompanyRow } from './access/callers.ts';
import { query } from './database.ts';

/** The active companies of the user's memberships by name, each with the role held there (null when it has none). */
export async function getCompaniesByUser(userId: number): Promise<CompanyRow[]> {
  const { rows } = await query<CompanyRow>(`${ownCompanies} ORDER BY c.name, c.id`, [userId]);
  return rows;
}

/** One of these companies. */
export async function findOwnCompany(userId: number, companyId: number | null): Promise<CompanyRow | null> {
  const { rows } = await query<CompanyRow>(`${ownCompanies} AND c.id = $2`, [userId, companyId]);
  return rows[0] ?? null;
}

const ownCompanies = `
  SELECT c.*, m.role_id, r.role_name
  FROM company_users m
  JOIN companies c ON c.id = m.company_id
  LEFT JOIN user_roles r ON r.id = m.role_id
  WHERE m.user_id = $1 AND c.is_active`;

/** The company, archived or not, without anybody's role in it. */
export async function findCompany(companyId: number): Promise<CompanyRow | null> {
  const { rows } = await query<CompanyRow>(
    'SELECT c.*, NULL::integer AS role_id, NULL::text AS role_name FROM companies c WHERE c.id = $1',
    [companyId],
  );
  return rows[0] ?? null;
}

export async function isPrimaryAdminUser(userId: number): Promise<boolean> {
  const { rows } = await query('SELECT 1 FROM users WHERE id = $1 AND is_primary_admin', [userId]);
  return rows.length > 0;
}
