// The purposes that gifts to a church are given for. Each posts to one income account; gifts to a restricted fund carry the
// restriction until they are released.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, updateRow } from '../../../frame/server/rows.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import { incomeTypes } from '../../../ledger/common/account-types.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import type { Fund, ListedFund } from '../../common/church.ts';
import { insertRestriction } from '../restrictions/restrictions.ts';
import { daysOfYear } from '../years.ts';

/**
 * The account name and number matter only when no account id is given. Left out, they become the
 * fund's name with Contributions after it, and 4050.
 */
interface NewFund {
  name: string;
  description?: string | null;
  restricted?: boolean;
  /** An account of the company; without one, it is found or created by the name and number below. */
  income_account_id?: number | null;
  accountName?: string;
  number?: number;
}

/** With what every church has. */
export const CHURCH_DEFAULT_FUNDS: readonly NewFund[] = [
  {
    name: 'General Fund',
    description: 'Tithes and offerings for the life and work of the church',
    accountName: 'Tithes and Offerings',
    number: 4050,
  },
  {
    name: 'Missions',
    description: 'Missionaries and partners at home and abroad',
    restricted: true,
    number: 4060,
  },
  { name: 'Building Fund', description: 'Buildings and grounds', restricted: true, number: 4070 },
  { name: 'Benevolence', description: 'Help for people in need', restricted: true, number: 4080 },
];

/** Two who open a new church at once would each begin its funds. */
export async function ensureChurchFunds(companyId: number): Promise<void> {
  // Takes the client as a parameter because the same question is asked twice, once outside the
  // transaction and once under its lock.
  const hasFunds = async (client: Runner) =>
    (await client.query('SELECT FROM ch_funds WHERE company_id = $1 LIMIT 1', [companyId])).rowCount > 0;
  // Most calls end here, without opening a transaction or waiting for the lock.
  if (await hasFunds(database)) return;
  await transaction(async (client) => {
    await lockFunds(client, companyId);
    // Whoever waited for the lock must look again, since the first may have created the funds in
    // the meantime; without this the defaults would be inserted twice.
    if (await hasFunds(client)) return;
    // One after the other, because each fund takes the highest sort order plus one: in an empty
    // company the four get 1 to 4 in the order of the list.
    for (const fund of CHURCH_DEFAULT_FUNDS) await createChurchFund(client, companyId, fund);
  });
}

/**
 * The lock belongs to the transaction and is released when that ends, so it protects nothing if
 * called outside one. The company id is part of the key, so companies do not wait for each other.
 */
const lockFunds = (client: Runner, companyId: number) =>
  client.query("SELECT pg_advisory_xact_lock(hashtext('church funds'), $1)", [companyId]);

/**
 * Callers take the fund lock first, or two funds created at once could get the same sort order.
 * Account, restriction and fund are written with the same client, so a failure undoes them
 * together.
 */
export async function createChurchFund(client: Transaction, companyId: number, fund: NewFund): Promise<Fund> {
  const { name, description = null, restricted, accountName = `${name} Contributions`, number = 4050 } = fund;
  const accountId =
    fund.income_account_id ??
    (await findOrCreateAccount(client, companyId, { name: accountName, type: 'Income', number }));
  // A fund counts as restricted by having a restriction id; null is what marks it as unrestricted
  // later on.
  const restrictionId = restricted ? await restrictionFor(client, companyId, name, description) : null;
  // An aggregate without GROUP BY yields one row even when the company has no funds, so the insert
  // happens and the first fund gets sort order 1.
  const { rows } = await client.query<Fund>(
    `INSERT INTO ch_funds (company_id, name, description, income_account_id, donor_restriction_id, sort_order)
     SELECT $1, $2, $3, $4, $5, COALESCE(max(sort_order), 0) + 1 FROM ch_funds WHERE company_id = $1 RETURNING *`,
    [companyId, name, description, accountId, restrictionId],
  );
  return rows[0]!;
}

/**
 * Reuses a restriction of the same name, whatever its capitals, and the oldest id if there are
 * several. Its own description and condition then stay as they are. Otherwise a new one is made:
 * Missions gets the condition "Spent on missions purposes".
 */
async function restrictionFor(
  client: Transaction,
  companyId: number,
  name: string,
  description: string | null,
): Promise<number> {
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM donor_restrictions WHERE company_id = $1 AND lower(name) = lower($2) ORDER BY id LIMIT 1',
    [companyId, name],
  );
  if (rows[0]) return rows[0].id;
  const restriction = await insertRestriction(client, companyId, {
    name,
    description: description ?? `Donor-designated: ${name}`,
    restriction_type: 'purpose',
    released_when_condition: `Spent on ${name.toLowerCase()} purposes`,
  });
  return restriction.id;
}

/** Active and inactive ones, in their order. */
export async function loadChurchFunds(companyId: number, client: Runner = database): Promise<Fund[]> {
  // Left joins keep a fund in the list when it has no restriction.
  const { rows } = await client.query<Fund>(
    `SELECT fund.*, account_name AS income_account_name, restriction.name AS restriction_name
     FROM ch_funds fund
     LEFT JOIN accounts account ON account.id = income_account_id
     LEFT JOIN donor_restrictions restriction ON restriction.id = donor_restriction_id
     WHERE fund.company_id = $1 ORDER BY sort_order, fund.name`,
    [companyId],
  );
  return rows;
}

export async function listFunds(companyId: number, year: number): Promise<ListedFund[]> {
  // Listing is also what gives a new company its default funds, so this read may write.
  await ensureChurchFunds(companyId);
  // Sums only the gift details of the year that are not voided; loose cash of offerings is not
  // part of these totals.
  const { rows } = await database.query<{ church_fund_id: number; total: string; gifts: number }>(
    `SELECT church_fund_id, sum(amount) AS total, count(*) AS gifts FROM contribution_details
     WHERE church_fund_id IN (SELECT id FROM ch_funds WHERE company_id = $1)
       AND contribution_date BETWEEN $2 AND $3 AND NOT is_voided
     GROUP BY church_fund_id`,
    [companyId, ...daysOfYear(year)],
  );
  const given = new Map(rows.map((row) => [row.church_fund_id, row]));
  // Funds without gifts have no row in the map and show 0.00 and 0 rather than dropping out.
  return (await loadChurchFunds(companyId)).map((fund) => ({
    ...fund,
    restricted: fund.donor_restriction_id !== null,
    ytd_total: given.get(fund.id)?.total ?? '0.00',
    ytd_gifts: given.get(fund.id)?.gifts ?? 0,
  }));
}

const nameIsTaken = new Refusal(409, 'A fund with that name already exists');

export function addFund({ companyId, actor }: Author, body: unknown): Promise<Fund> {
  const fields = fieldsOf(body);
  const name = readText(fields.name);
  if (!name) throw badRequest('name is required');
  // Only a literal true restricts the fund; the text "true" or the number 1 does not.
  const restricted = fields.restricted === true;
  return refuseDuplicate(nameIsTaken, () =>
    saveOnce(companyId, body, async (client) => {
      // Taken before the fund is created, because its sort order is read from the funds that
      // exist.
      await lockFunds(client, companyId);
      // Null lets createChurchFund find or create an account by name: a fund called Youth would
      // get Youth Contributions.
      const income_account_id = isEmptyField(fields.income_account_id)
        ? null
        : await requireIncomeAccount(client, companyId, readId(fields.income_account_id));
      const description = readText(fields.description);
      const fund = await createChurchFund(client, companyId, { name, description, restricted, income_account_id });
      const summary = `Fund "${name}"${restricted ? ' (restricted)' : ''}`;
      auditChange(client, companyId, actor, 'church_fund', fund.id, 'create', summary);
      return fund;
    }),
  );
}

/**
 * An account of another company is reported as not found. A null id equals no row in SQL and is
 * refused the same way, which is why the id can be returned as a number at the end.
 */
async function requireIncomeAccount(client: Runner, companyId: number, id: number | null): Promise<number> {
  const { rows } = await client.query<{ account_type: string }>(
    'SELECT account_type FROM accounts WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw badRequest('Income account not found');
  if (!incomeTypes.includes(rows[0].account_type)) throw badRequest('A fund must post to an Income account');
  return id!;
}

/**
 * Changes only the fields that the body has. The income account and the restriction are not among
 * them, and a new name is not carried over to either.
 */
export async function changeFund(companyId: number, id: number, body: unknown): Promise<Fund> {
  const fields = fieldsOf(body);
  const columns: Columns = {};
  if ('name' in fields) {
    columns.name = readText(fields.name);
    if (!columns.name) throw badRequest('name is required');
  }
  if ('description' in fields) columns.description = readText(fields.description);
  // Null means that there is nothing to change, while false is a real value that makes the fund
  // inactive.
  const isActive = readSwitch(fields, 'is_active');
  if (isActive !== null) columns.is_active = isActive;
  if ('sort_order' in fields) columns.sort_order = readId(fields.sort_order) ?? 0;
  if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
  // The time is added after the check for an empty change; added earlier, it would make every
  // request look like an update.
  const changes = { ...columns, updated_at: new Date() };
  const fund = await refuseDuplicate(nameIsTaken, () => updateRow<Fund>(database, 'ch_funds', companyId, id, changes));
  if (!fund) throw notFound('Fund not found');
  return fund;
}
