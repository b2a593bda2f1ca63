import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';

export interface JobCompany {
  id: number;
  name: string;
  country: string | null;
}

/** For jobs that write files: folder and paper follow from it. */
export async function readCompany(id: number): Promise<JobCompany> {
  const { rows } = await database.query<JobCompany>('SELECT id, name, country FROM companies WHERE id = $1', [id]);
  if (!rows[0]) throw notFound('Company not found');
  return rows[0];
}
