// In whose name the books change where nobody of the company is at work: in jobs, and when customers pay by themselves.
import type { Author } from '../../frame/server/audit.ts';
import { database } from '../../frame/server/database.ts';

export async function authorOfCompany(companyId: number): Promise<Author> {
  const userId = await findCreator(companyId);
  return { companyId, userId, actor: { id: userId ?? 0, ip: '' } };
}

/** The log says that somebody outside did it, not the company's owner. `label` names them. */
export async function authorOutside(companyId: number, label: string, ip: string): Promise<Author> {
  return { companyId, userId: await findCreator(companyId), actor: { id: 0, ip, label } };
}

/** The company's owner, else its member with the most power. */
async function findCreator(companyId: number): Promise<number | null> {
  const { rows } = await database.query<{ id: number | null }>(
    `SELECT COALESCE(created_by, (
       SELECT user_id FROM company_users WHERE company_id = $1 ORDER BY role_id NULLS LAST, user_id LIMIT 1
     )) AS id FROM companies WHERE id = $1`,
    [companyId],
  );
  return rows[0]?.id ?? null;
}
