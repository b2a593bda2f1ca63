// The funds of a government are companies, held together by a group that belongs to whoever made it. What it shows of a fund needs
// the caller's part in that company, at each call anew.
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { companiesOpenTo, isLocalPerson } from '../../../frame/server/access/guards.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { forbidden, notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, readId } from '../../../frame/server/routes.ts';
import type { FundGroup, ListedFund } from '../../common/funds.ts';

const governmentGroup = 'government_entity';

export interface Fund {
  id: number;
  name: string;
  fund_type: string | null;
}

/** The user's own group that holds the fund; of several the oldest. */
export async function _getGovernmentGroupForCompany(userId: number, companyId: number): Promise<FundGroup | null> {
  const { rows } = await database.query<FundGroup>(
    `SELECT id, name, parent_company_id, fund_accounting_enabled FROM consolidation_groups own_group
     WHERE owner_user_id = $1 AND group_type = '${governmentGroup}'
       AND EXISTS (SELECT FROM consolidation_group_members WHERE group_id = own_group.id AND company_id = $2)
     ORDER BY id LIMIT 1`,
    [userId, companyId],
  );
  return rows[0] ?? null;
}

/** The group that a call is about: the one that it names, else that of its company. */
export async function _resolveGovernmentGroup(call: CompanyCall, groupId?: unknown): Promise<FundGroup> {
  const group = isLocalPerson(call)
    ? isEmptyField(groupId)
      ? await _getGovernmentGroupForCompany(call.user.id, call.companyId)
      : await findGroup(call.user.id, readId(groupId))
    : null;
  if (group) return group;
  throw notFound('This company is not part of a government fund group. Create one under Company → Funds first.');
}

async function findGroup(userId: number, groupId: number | null): Promise<FundGroup | null> {
  const { rows } = await database.query<FundGroup>(
    `SELECT id, name, parent_company_id, fund_accounting_enabled FROM consolidation_groups
     WHERE id = $1 AND owner_user_id = $2 AND group_type = '${governmentGroup}'`,
    [groupId, userId],
  );
  return rows[0] ?? null;
}

/** Those that are in use: the primary fund, the general ones, then all others by name. */
export async function _listFunds(group: FundGroup): Promise<ListedFund[]> {
  const { rows } = await database.query<ListedFund>(
    `SELECT member.id AS member_id, company_id, company.name, fund_type, is_active, accrual_basis,
       measurable_available_window_days, company_id = $2 AS is_parent
     FROM consolidation_group_members member JOIN companies company ON company.id = company_id
     WHERE group_id = $1 AND is_active
     ORDER BY company_id = $2 DESC, fund_type IS NOT DISTINCT FROM 'general' DESC, company.name, company_id`,
    [group.id, group.parent_company_id],
  );
  return rows;
}

/** The group of a call with all its funds. A statement that lacks one of them would not add up, so it is refused. */
export async function openFundGroup(call: CompanyCall): Promise<{ group: FundGroup; funds: Fund[] }> {
  const group = await _resolveGovernmentGroup(call, call.query.group_id);
  const funds = await _listFunds(group);
  const ids = funds.map((fund) => fund.company_id);
  const open = new Set((await companiesOpenTo(call, ids, 'read')).map((company) => company.id));
  const closed = funds.find((fund) => !open.has(fund.company_id));
  if (closed)
    throw forbidden(`The fund "${closed.name}" is not open to you, and the statement would lack its figures.`);
  return { group, funds: funds.map(({ company_id: id, name, fund_type }) => ({ id, name, fund_type })) };
}

export const fundNotFound = () => notFound('Fund not found in any of your government fund groups');

/** The fund that a call names: its own company, or another one of the caller's groups that is open to them. */
export async function requireFund(call: CompanyCall, fundId: unknown): Promise<Fund> {
  const id = isEmptyField(fundId) ? call.companyId : readId(fundId);
  if (id === null || (id !== call.companyId && !(await isOwnFund(call, id)))) throw fundNotFound();
  const { rows } = await database.query<Fund>('SELECT id, name, fund_type FROM companies WHERE id = $1', [id]);
  return rows[0]!;
}

async function isOwnFund(call: CompanyCall, id: number): Promise<boolean> {
  if (!isLocalPerson(call) || !(await _getGovernmentGroupForCompany(call.user.id, id))) return false;
  return (await companiesOpenTo(call, [id], 'read')).length > 0;
}

/** The books that a government begins its funds with are those of its general fund. */
export async function nameGeneralFund(
  client: Transaction,
  { group_type, parent_company_id }: { group_type: string; parent_company_id: number },
): Promise<void> {
  if (group_type !== governmentGroup) return;
  await client.query("UPDATE companies SET fund_type = 'general' WHERE id = $1 AND COALESCE(fund_type, '') = ''", [
    parent_company_id,
  ]);
}
