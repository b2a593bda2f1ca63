// Large books take half a minute to fill. That is done once, before all parts: each begins on a copy of that database, where
// one of these companies becomes its user's own, and the others are its neighbours.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { query } from '../../app/frame/server/database.ts';
import type { CompanySession, Session } from '../testing/session.ts';

type Fill<Books> = (companyId: number) => Promise<Books>;

/** By the names of the functions that filled them. */
type FilledCompanies = Record<string, { companyId: number; books: unknown }>;

function readFilled(): FilledCompanies {
  const record = process.env.FILLED_COMPANIES;
  return record && existsSync(record) ? JSON.parse(readFileSync(record, 'utf8')) : {};
}

export async function prepareCompany<Books>({ companyId }: CompanySession, fill: Fill<Books>): Promise<void> {
  const filled = { ...readFilled(), [fill.name]: { companyId, books: await fill(companyId) } };
  if (process.env.FILLED_COMPANIES) writeFileSync(process.env.FILLED_COMPANIES, JSON.stringify(filled));
}

/** A company of this user's with such books. Where none is prepared, it is filled now. */
export async function filledCompany<Books>(
  owner: Session,
  fill: Fill<Books>,
): Promise<{ company: CompanySession; books: Books }> {
  const empty = await owner.createCompany();
  const prepared = readFilled()[fill.name];
  const { rowCount } = await query(
    `UPDATE company_users SET company_id = $1 WHERE company_id = $2 AND user_id = $3
       AND EXISTS (SELECT FROM companies WHERE id = $1)`,
    [prepared?.companyId ?? 0, empty.companyId, owner.userId],
  );
  if (!prepared || rowCount === 0) return { company: empty, books: await fill(empty.companyId) };
  await query('UPDATE companies SET created_by = $1 WHERE id = $2', [owner.userId, prepared.companyId]);
  return { company: owner.inCompany(prepared.companyId), books: prepared.books as Books };
}
