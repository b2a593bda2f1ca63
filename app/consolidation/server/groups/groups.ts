// Groups of companies. A group belongs to the user who made it; what it shows of a company needs their membership there,
// at each call anew.

import { readDate } from '../../../frame/common/body-columns.ts';
import { isEmptyField, textOrNull } from '../../../frame/common/field-rules.ts';
import { companiesOpenTo } from '../../../frame/server/access/guards.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import { decimalColumn, readId, type SignedInCall } from '../../../frame/server/routes.ts';
import type { Columns } from '../../../frame/server/rows.ts';
import type { ConsolidationGroup, GroupMember } from '../../common/groups.ts';

type GroupListener = (client: Transaction, group: NewGroup) => Promise<void>;

interface NewGroup {
  group_type: string;
  parent_company_id: number;
}

const groupListeners = new Set<GroupListener>();

/** Areas hear of new groups in the transaction that makes them: some kinds ask something of their parent. */
export function whenGroupBegins(listener: GroupListener): void {
  groupListeners.add(listener);
}

export async function tellOfGroup(client: Transaction, group: NewGroup): Promise<void> {
  for (const listener of groupListeners) await listener(client, group);
}

/** A group of somebody else is as good as none. */
export async function _getOwnedGroupOrFail(
  groupId: number,
  userId: number,
  client: Runner = database,
): Promise<ConsolidationGroup> {
  const { rows } = await client.query<ConsolidationGroup>(
    'SELECT * FROM consolidation_groups WHERE id = $1 AND owner_user_id = $2',
    [groupId, userId],
  );
  if (!rows[0]) throw notFound('Group not found');
  return rows[0];
}

/** The user's groups with their members, the newest first; with an id that one alone. */
export async function readGroups(userId: number, groupId: number | null = null): Promise<ConsolidationGroup[]> {
  const { rows: groups } = await database.query<ConsolidationGroup>(
    `SELECT own_group.*, ${knownName('parent_company_id')} AS parent_company_name
     FROM consolidation_groups own_group
     WHERE owner_user_id = $1 AND ($2::integer IS NULL OR id = $2) ORDER BY created_at DESC, id DESC`,
    [userId, groupId],
  );
  const { rows: members } = await database.query<GroupMember>(
    `SELECT member.*, ${knownName('member.company_id')} AS company_name
     FROM consolidation_group_members member WHERE group_id = ANY ($2) ORDER BY id`,
    [userId, groups.map((group) => group.id)],
  );
  const byGroup = Map.groupBy(members, (member) => member.group_id);
  return groups.map((group) => ({ ...group, members: byGroup.get(group.id) ?? [] }));
}

/** The name of a company for its members. The first parameter is who asks. */
const knownName = (column: string) => `(
  SELECT name FROM companies JOIN company_users mine ON mine.company_id = companies.id
  WHERE companies.id = ${column} AND mine.user_id = $1)`;

/** Refuses what the group would tell of companies that its owner has no part in any more. Answers the companies' ids. */
export async function requireGroupCompanies(call: SignedInCall, groupId: number): Promise<number[]> {
  const { rows } = await database.query<{ company_id: number }>(
    'SELECT company_id FROM consolidation_group_members WHERE group_id = $1 ORDER BY id',
    [groupId],
  );
  const companyIds = rows.map((member) => member.company_id);
  const open = await companiesOpenTo(call, companyIds, 'read');
  if (open.length === companyIds.length) return companyIds;
  throw forbidden('A company of this group is no longer open to you. Take it out of the group first.');
}

export async function requireOwnCompanies(call: SignedInCall, companyIds: readonly number[]): Promise<void> {
  const open = await companiesOpenTo(call, companyIds, 'read');
  if (open.length < new Set(companyIds).size) throw forbidden('You do not own that company');
}

/** The columns that a body says something of: fields that are absent or null stay as they are. */
export function readGroupColumns(fields: Record<string, unknown>): Columns {
  const columns: Columns = {};
  if (!isEmptyField(fields.name)) columns.name = readName(fields.name);
  if (!isEmptyField(fields.reporting_currency)) columns.reporting_currency = readCurrency(fields.reporting_currency);
  if (!isEmptyField(fields.match_amount_tolerance))
    columns.match_amount_tolerance = readTolerance(fields.match_amount_tolerance);
  if (!isEmptyField(fields.match_date_window_days))
    columns.match_date_window_days = readDays(fields.match_date_window_days);
  if (typeof fields.fund_accounting_enabled === 'boolean')
    columns.fund_accounting_enabled = fields.fund_accounting_enabled;
  return columns;
}

function readName(value: unknown): string {
  const name = textOrNull(value);
  if (!name || name.length > 200) throw badRequest('A group needs a name of at most 200 characters');
  return name;
}

function readCurrency(value: unknown): string {
  const currency = String(value).trim().toUpperCase();
  if (!/^[A-Z]{3}$/.test(currency)) throw badRequest('A currency has three letters, such as USD');
  return currency;
}

const toleranceColumn = decimalColumn('The match tolerance', { digits: 15, decimals: 2 });

function readTolerance(value: unknown): string {
  const tolerance = toleranceColumn(value)!;
  if (tolerance.startsWith('-')) throw badRequest('The match tolerance cannot be below zero');
  return tolerance;
}

function readDays(value: unknown): number {
  const days = /^\s*\d{1,3}\s*$/.test(String(value)) ? Number(value) : 366;
  if (days > 365) throw badRequest('The date window is a whole number of days, 365 at most');
  return days;
}

export interface MemberFields {
  company_id: number;
  ownership_pct: string | null;
  acquired_date: string | null;
}

const ownershipColumn = decimalColumn('The ownership', { digits: 5, decimals: 2 });

export function readMember(fields: Record<string, unknown>): MemberFields {
  const company_id = readId(fields.company_id);
  if (company_id === null) throw badRequest('company_id is required');
  return { company_id, ...readShare(fields) };
}

/** What a body says of the parent's part in a company; null where it says nothing. */
export function readShare(fields: Record<string, unknown>): Omit<MemberFields, 'company_id'> {
  const ownership_pct = ownershipColumn(fields.ownership_pct);
  if (ownership_pct !== null && !(Number(ownership_pct) >= 0 && Number(ownership_pct) <= 100))
    throw badRequest('The ownership is between 0 and 100 percent');
  const acquired_date = readDate(fields.acquired_date);
  if (acquired_date === null && !isEmptyField(fields.acquired_date)) throw badRequest('acquired_date is no valid date');
  return { ownership_pct, acquired_date };
}

/** Adds companies to the group. One that is in it already gets the new figures. */
export async function putMembers(
  client: Runner,
  groupId: number,
  members: readonly MemberFields[],
): Promise<GroupMember[]> {
  const { rows } = await client.query<GroupMember>(
    `INSERT INTO consolidation_group_members (group_id, company_id, ownership_pct, acquired_date)
     SELECT $1, company_id, COALESCE(ownership_pct, 100), acquired_date
     FROM json_to_recordset($2) AS given (company_id integer, ownership_pct numeric, acquired_date date)
     ON CONFLICT (group_id, company_id) DO UPDATE
     SET ownership_pct = excluded.ownership_pct, acquired_date = excluded.acquired_date
     RETURNING *`,
    [groupId, JSON.stringify(members)],
  );
  return rows;
}

/** Makes these the companies of the group, beside its parent. */
export async function replaceMembers(
  client: Transaction,
  call: SignedInCall,
  { id, parent_company_id }: Pick<ConsolidationGroup, 'id' | 'parent_company_id'>,
  given: unknown,
): Promise<void> {
  if (!Array.isArray(given)) throw badRequest('members must be a list');
  const members = given.map((member) => readMember(Object(member)));
  const companyIds = members.map((member) => member.company_id);
  if (new Set(companyIds).size < companyIds.length) throw badRequest('A company can be in the group only once');
  await requireOwnCompanies(call, companyIds);
  await client.query(
    'DELETE FROM consolidation_group_members WHERE group_id = $1 AND company_id <> ALL ($2) AND company_id <> $3',
    [id, companyIds, parent_company_id],
  );
  await putMembers(client, id, members);
}
