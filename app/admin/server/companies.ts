// Companies as tenants of the installation: each is one set of books with its own members.

import type { CompanyRow } from '../../frame/server/access/callers.ts';
import { type Actor, auditChange } from '../../frame/server/audit.ts';
import { query, type Runner, type Transaction, transaction } from '../../frame/server/database.ts';
import { notFound, Refusal } from '../../frame/server/refusal.ts';
import { keepRequestKey, type RequestKey, requestKeyLock } from '../../frame/server/request-keys.ts';
import { requireOwn } from '../../frame/server/rows.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import type { CompanyDetails } from '../common/company-details.ts';
import { refuseClientOnlyStaff } from './users.ts';

/** Whether the company wants the default accounts is its creator's choice. */
type BooksOpener = (client: Runner, companyId: number, withDefaultChart: boolean) => Promise<unknown>;

const bookOpeners = new Set<BooksOpener>();

/** Areas tell here what a company finds in its books at first. It is written in the transaction that creates the company. */
export function openBooksWith(open: BooksOpener): void {
  bookOpeners.add(open);
}

type SwitchListener = (client: Transaction, companyId: number) => Promise<void>;

const switchListeners = new Set<SwitchListener>();

/** Areas hear of companies that are archived or back, in the transaction: what outsiders reach in their name closes meanwhile. */
export function whenCompanySwitches(listener: SwitchListener): void {
  switchListeners.add(listener);
}

/** Creates the company and makes its creator an administrator of it. Without a year end, the year is the calendar's. */
export async function createCompany(
  client: Runner,
  name: string,
  createdBy: number,
  fiscalYearEnd?: string,
): Promise<CompanyRow> {
  await refuseClientOnlyStaff(client, createdBy);
  const { rows } = await client.query<CompanyRow>(
    'INSERT INTO companies (name, created_by, fiscal_year_end, is_demo) VALUES ($1, $2, $3, $4) RETURNING *',
    [name, createdBy, fiscalYearEnd ?? null, isDemoMode()],
  );
  const company = rows[0] as CompanyRow;
  await client.query(
    `INSERT INTO company_users (company_id, user_id, role_id, added_by)
     SELECT $1, $2, id, $2 FROM user_roles WHERE role_name = 'admin'`,
    [company.id, createdBy],
  );
  return company;
}

/** A repeated request gets the company that the first one has created. */
export async function createCompanyWithBooks(
  details: CompanyDetails & { name: string },
  withDefaultChart: boolean,
  actor: Actor,
  key: RequestKey | null = null,
): Promise<CompanyRow> {
  return transaction(async (client) => {
    const known = key && (await findCreated(client, actor.id, key));
    if (known) return known;
    const company = await openCompany(client, details, withDefaultChart, actor);
    if (key) await keepRequestKey(client, company.id, key, { id: company.id });
    return company;
  });
}

/** What a fund of a government is for decides its chart. */
type NewCompany = CompanyDetails & { name: string; fund_type?: string; accrual_basis?: string };

/** A company that can be worked in at once, with what areas put into new books. */
export async function openCompany(
  client: Transaction,
  details: NewCompany,
  withDefaultChart: boolean,
  actor: Actor,
): Promise<CompanyRow> {
  const { id } = await createCompany(client, details.name, actor.id);
  const company = await storeDetails(client, id, details);
  for (const open of bookOpeners) await open(client, id, withDefaultChart);
  auditChange(client, id, actor, 'company', id, 'create', `Company ${details.name} created`);
  return company;
}

/** Twins of one name would have people post into the wrong books. The key is kept with the company that it created. */
async function findCreated(client: Runner, userId: number, key: RequestKey): Promise<CompanyRow | undefined> {
  await client.query(`SELECT pg_advisory_xact_lock(${requestKeyLock('$1', '$2')})`, [userId, key.request_key]);
  const { rows } = await client.query<CompanyRow>(
    `SELECT c.* FROM companies c JOIN request_keys k ON k.company_id = c.id
     WHERE c.created_by = $1 AND k.request_key = $2 AND k.content_digest = $3`,
    [userId, key.request_key, key.content_digest],
  );
  return rows[0];
}

export async function updateCompany(companyId: number, details: CompanyDetails, actor: Actor): Promise<CompanyRow> {
  return transaction(async (client) => {
    const company = await storeDetails(client, companyId, details);
    auditSettings(client, companyId, actor, Object.keys(details));
    return company;
  });
}

/** Names what was changed of the company's record. */
export function auditSettings(client: Transaction, companyId: number, actor: Actor, changed: readonly string[]): void {
  const summary = `Company settings changed: ${changed.join(', ')}`;
  auditChange(client, companyId, actor, 'company', companyId, 'update', summary);
}

/** The caller's own companies, archived ones included, or everybody's. */
export async function listCompanies(ownIds: number[], everybodys: boolean): Promise<unknown[]> {
  const { rows } = await query(
    `SELECT id, name, created_at, is_active, id = ANY($1) AS is_member FROM companies
     WHERE $2 OR id = ANY($1) ORDER BY created_at DESC, id DESC`,
    [ownIds, everybodys],
  );
  return rows;
}

/** Refused while other members work in the company, unless their sessions are to be ended. */
export function archiveCompany(companyId: number, endSessions: boolean, actor: Actor): Promise<CompanyRow> {
  return transaction((client) => archiveWithin(client, companyId, endSessions, actor));
}

/** The same in the caller's transaction. */
export async function archiveWithin(
  client: Transaction,
  companyId: number,
  endSessions: boolean,
  actor: Actor,
): Promise<CompanyRow> {
  const company = await setActive(client, companyId, false);
  const { rows } = await client.query<{ session_id: number; username: string }>(
    `SELECT s.id AS session_id, u.username
       FROM active_sessions s
       JOIN users u ON u.id = s.user_id
       JOIN company_users m ON m.user_id = s.user_id AND m.company_id = s.company_id
       WHERE s.company_id = $1 AND s.user_id <> $2 AND s.is_active AND s.expires_at > now()
       ORDER BY u.username`,
    [companyId, actor.id],
  );
  if (rows.length > 0 && !endSessions) {
    throw new Refusal(409, `${rows.map((row) => row.username).join(', ')} may still be working in this company.`, {
      code: 'USERS_LOGGED_IN',
      loggedInUsers: rows.map(({ username }) => ({ username })),
    });
  }
  await client.query('UPDATE active_sessions SET is_active = false, expires_at = now() WHERE id = ANY($1)', [
    rows.map((row) => row.session_id),
  ]);
  auditChange(client, companyId, actor, 'company', companyId, 'archive', `Company ${company.name} archived`);
  return company;
}

export async function restoreCompany(companyId: number, actor: Actor): Promise<CompanyRow> {
  return transaction(async (client) => {
    const company = await setActive(client, companyId, true);
    auditChange(client, companyId, actor, 'company', companyId, 'unarchive', `Company ${company.name} reactivated`);
    return company;
  });
}

/** Removes the company and everything that belongs to it, for good. */
export async function deleteCompany(client: Runner, companyId: number): Promise<void> {
  await client.query('SET CONSTRAINTS ALL DEFERRED');
  const { rowCount } = await client.query('DELETE FROM companies WHERE id = $1', [companyId]);
  if (rowCount === 0) throw notFound('Company not found');
}

async function setActive(client: Transaction, companyId: number, isActive: boolean): Promise<CompanyRow> {
  const { rows } = await client.query<CompanyRow>('UPDATE companies SET is_active = $2 WHERE id = $1 RETURNING *', [
    companyId,
    isActive,
  ]);
  if (!rows[0]) throw notFound('Company not found');
  for (const listener of switchListeners) await listener(client, companyId);
  return rows[0];
}

/** Reports that were computed under the old settings are no longer shown: the data version moves on. */
async function storeDetails(client: Runner, companyId: number, details: CompanyDetails): Promise<CompanyRow> {
  await requireOwn(client, companyId, { accounts: [details.default_income_account_id] });
  // The names come from the list of editable fields, never from the request.
  const assignments = Object.keys(details).map((column, index) => `${column} = $${index + 2}`);
  const { rows } = await client.query<CompanyRow>(
    `UPDATE companies SET ${[...assignments, 'data_version = data_version + 1'].join(', ')} WHERE id = $1 RETURNING *`,
    [companyId, ...Object.values(details)],
  );
  if (!rows[0]) throw notFound('Company not found');
  return rows[0];
}
