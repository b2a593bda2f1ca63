// Making, changing and removing the funds of a government.

import type { CompanyDetails } from '../../../admin/common/company-details.ts';
import { archiveWithin, openCompany } from '../../../admin/server/companies.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { companiesOpenTo, isAdminOfCompany } from '../../../frame/server/access/guards.ts';
import { actorOf, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import type { Columns } from '../../../frame/server/rows.ts';
import { type ChartEntry, insertChart } from '../../../ledger/server/accounts/default-chart.ts';
import { GASB_ALL_FUND_TYPES, govFundTypeInfo } from '../../common/fund-types.ts';
import type { FundGroup, ListedFund } from '../../common/funds.ts';
import { fundChart } from '../charts.ts';
import { _getGovernmentGroupForCompany, _listFunds, _resolveGovernmentGroup, fundNotFound } from './fund-groups.ts';

/**
 * The id is that of the company behind the fund, since a fund is a row of companies. The other
 * fields borrow their types from ListedFund, so both views of a fund stay in step.
 */
export type StoredFund = Pick<
  ListedFund,
  'name' | 'fund_type' | 'accrual_basis' | 'measurable_available_window_days'
> & { id: number };

/**
 * Must name the same columns as StoredFund. The query result is merely declared to be of that
 * type, so the compiler would not notice a column missing here.
 */
const storedColumns = 'id, name, fund_type, accrual_basis, measurable_available_window_days';

/**
 * The match is exact, so another case or a missing value is refused. Returning the entry found in
 * the list turns the unknown value into a string without a cast.
 */
function readFundType(value: unknown): string {
  const type = GASB_ALL_FUND_TYPES.find((known) => known === value);
  if (!type) throw badRequest(`fund_type must be one of: ${GASB_ALL_FUND_TYPES.join(', ')}`);
  return type;
}

/**
 * Applied when a fund is created. Later changeFund takes a basis from the request and does not
 * derive it from the type.
 */
const basisOf = (fundType: string) =>
  govFundTypeInfo(fundType).category === 'governmental' ? 'modified_accrual' : 'accrual';

/** A company of the caller with the chart of its type, which takes over what the primary fund says of the government. */
export async function createFund(call: CompanyCall): Promise<StoredFund> {
  const fields = fieldsOf(call.body);
  const name = readText(fields.name);
  if (!name) throw badRequest('Fund name is required');
  if (name.length > 255) throw badRequest('Please enter a fund name of at most 255 characters');
  const fund_type = readFundType(fields.fund_type);
  const group = await _resolveGovernmentGroup(call);
  // companiesOpenTo gives back those of the asked companies that are open, so an empty list is a
  // no. Write access is asked for because the new fund copies the details of the primary one and
  // joins its group.
  if ((await companiesOpenTo(call, [group.parent_company_id], 'write')).length === 0)
    throw forbidden('The primary fund of this government is not open to you.');
  // Every statement inside runs on the client handed over here, so readStored at the end can see
  // the company that has just been opened.
  return saveOnce(call.companyId, call.body, async (client) => {
    const { rows } = await client.query<CompanyDetails>(
      `SELECT address, city, state, zip, country, phone, email, website, tax_id, industry, fiscal_year_end, base_currency
       FROM companies WHERE id = $1`,
      [group.parent_company_id],
    );
    // What follows the spread wins over what was copied. Name, type and basis therefore come from
    // this request, and the standard is fixed to gasb whatever the primary fund has.
    const details = { ...rows[0], name, reporting_standard: 'gasb', fund_type, accrual_basis: basisOf(fund_type) };
    const { id } = await openCompany(client, details, true, actorOf(call));
    // The membership needs the id that openCompany returns, so it comes second. removeFund deletes
    // this same row.
    await client.query('INSERT INTO consolidation_group_members (group_id, company_id) VALUES ($1, $2)', [
      group.id,
      id,
    ]);
    // Reading the row back also brings columns that were not set here, such as
    // measurable_available_window_days.
    return readStored(client, id);
  });
}

/**
 * Takes any runner, so it reads inside an open transaction and sees its changes. The row has to
 * exist: callers pass an id they have checked or just created.
 */
async function readStored(client: Runner, id: number): Promise<StoredFund> {
  const { rows } = await client.query<StoredFund>(`SELECT ${storedColumns} FROM companies WHERE id = $1`, [id]);
  return rows[0]!;
}

/** Whoever manages a company may change its record; putting it aside is up to its administrators. */
async function requireOwnFund(
  call: CompanyCall,
  id: number | null,
  purpose: 'change' | 'archive',
): Promise<{ id: number; group: FundGroup }> {
  // A null id makes group false without a query and ends in the same refusal as an unknown fund.
  const group = id !== null && (await _getGovernmentGroupForCompany(call.user.id, id));
  // A fund without a group for this user and one that is closed to the caller get the same answer,
  // so the refusal does not tell which it was.
  if (!group || (await companiesOpenTo(call, [id], 'read')).length === 0) throw fundNotFound();
  // The manager role is looked up just for a change, and not when the caller is an administrator
  // already.
  const isAllowed = (await isAdminOfCompany(call, id)) || (purpose === 'change' && (await isManager(call.user.id, id)));
  if (!isAllowed)
    throw forbidden(`Only ${purpose === 'change' ? 'managers and ' : ''}administrators of this fund can do this.`);
  return { id, group };
}

/**
 * The select list is empty, which PostgreSQL allows, because the number of rows is the whole
 * answer.
 */
async function isManager(userId: number, companyId: number): Promise<boolean> {
  const { rowCount } = await database.query(
    `SELECT FROM company_users member JOIN user_roles role ON role.id = role_id
     WHERE member.user_id = $1 AND member.company_id = $2 AND role_name = 'manager'`,
    [userId, companyId],
  );
  return rowCount > 0;
}

/** Waits for entries that are being posted to the fund, then counts them. */
async function countEntries(client: Transaction, id: number): Promise<number> {
  // The row lock lasts until the transaction ends, so the decision made on the count still holds
  // when the caller acts on it. Counting in a second statement matters: under PostgreSQL's default
  // isolation it sees what was committed during the wait.
  await client.query('SELECT FROM companies WHERE id = $1 FOR UPDATE', [id]);
  const { rows } = await client.query<{ count: number }>(
    'SELECT count(*) AS count FROM transactions WHERE company_id = $1',
    [id],
  );
  return rows[0]!.count;
}

const accrualBases = ['cash', 'accrual', 'modified_accrual'];
/**
 * Days, taken when the window sent is not a number.
 */
const usualWindow = 60;

/**
 * Fields that are empty in the request keep their stored value. The type, the chart and the other
 * columns change in one transaction, so a refusal halfway leaves the fund as it was.
 */
export async function changeFund(call: CompanyCall, fundId: number | null): Promise<StoredFund> {
  const { id } = await requireOwnFund(call, fundId, 'change');
  const { fund_type, accrual_basis, measurable_available_window_days: window, name } = fieldsOf(call.body);
  // Gathers what is to be written. Its keys are set by the code below and never taken from the
  // request, which is why they may be put into the text of the UPDATE.
  const columns: Columns = {};
  return transaction(async (client) => {
    if (!isEmptyField(fund_type)) {
      const type = readFundType(fund_type);
      // Has to run before the UPDATE, because it compares the new type with the stored one.
      await changeType(client, id, type);
      columns.fund_type = type;
    }
    if (!isEmptyField(accrual_basis)) {
      if (!accrualBases.includes(String(accrual_basis)))
        throw badRequest('accrual_basis must be cash, accrual, or modified_accrual');
      columns.accrual_basis = accrual_basis;
    }
    if (!isEmptyField(window)) {
      // Kept within 0 to 365: 400 becomes 365, -5 becomes 0, "30 days" is read as 30 and "abc"
      // gives 60.
      const days = Number.parseInt(String(window), 10);
      columns.measurable_available_window_days = Number.isNaN(days) ? usualWindow : Math.min(Math.max(days, 0), 365);
    }
    const written = readText(name);
    if (written && written.length > 255) throw badRequest('Please enter a fund name of at most 255 characters');
    if (written) columns.name = written;
    const names = Object.keys(columns);
    // $1 is the id, so the columns start at $2: with a type and a name the text is "fund_type =
    // $2, name = $3". Keys and values of one object come in the same order, which keeps them
    // paired. Without any column the row and its data_version stay untouched.
    if (names.length > 0)
      await client.query(
        `UPDATE companies SET ${names.map((column, index) => `${column} = $${index + 2}`).join(', ')},
           data_version = data_version + 1 WHERE id = $1`,
        [id, ...Object.values(columns)],
      );
    // Read after the UPDATE, so the audit line carries the new name.
    const fund = await readStored(client, id);
    auditChange(client, id, actorOf(call), 'company', id, 'update', `Fund ${fund.name} changed`);
    return fund;
  });
}

/** A fund that had no type gets its first one in spite of its entries; another type means other books. */
async function changeType(client: Transaction, id: number, type: string): Promise<void> {
  const { fund_type: stored } = await readStored(client, id);
  // Returning before the count lets a form send the unchanged type along with a new name, even
  // when the fund has entries.
  if (!stored || stored === type) return;
  const count = await countEntries(client, id);
  if (count > 0)
    throw badRequest(
      `Cannot change fund type — this fund has ${count} transaction(s). The fund type determines the chart of accounts and reporting treatment, so it locks once books exist.`,
    );
  const [former, next] = [fundChart(stored), fundChart(type)];
  // The arrays themselves are compared. Types for which fundChart gives the same array keep their
  // accounts as they are.
  if (former !== next) await replaceChart(client, id, former, next);
}

/** Accounts that the user has added, or that anything names already, stay. */
async function replaceChart(
  client: Transaction,
  companyId: number,
  former: readonly ChartEntry[],
  next: readonly ChartEntry[],
): Promise<void> {
  // Cleared first, as a company that still names an account could keep it from being deleted
  // below.
  await client.query('UPDATE companies SET default_income_account_id = NULL WHERE id = $1', [companyId]);
  const isOf = (chart: readonly ChartEntry[], name: string, type: string) =>
    chart.some((entry) => entry.name === name && entry.type === type);
  // Called twice: before the deletions to find candidates, and after them to see what stayed.
  const read = async () =>
    (
      await client.query<{ id: number; name: string; type: string; tag: string | null }>(
        `SELECT id, account_name AS name, account_type AS type, system_account_type AS tag FROM accounts
         WHERE company_id = $1`,
        [companyId],
      )
    ).rows;
  for (const { id, name, type } of await read()) {
    // Passes over accounts that are not of the former chart, and those that the next chart has
    // under the same name and type.
    if (!isOf(former, name, type) || isOf(next, name, type)) continue;
    // In PostgreSQL a failed statement spoils the whole transaction. The savepoint undoes just the
    // one DELETE, so the loop can go on.
    await client
      .savepoint(() => client.query('DELETE FROM accounts WHERE id = $1', [id]))
      .catch((error) => {
        // 23503 is the code for a foreign key violation: something refers to the account, so it
        // stays. Other errors end the change.
        if (error.code !== '23503') throw error;
      });
  }
  const kept = await read();
  // Looser than isOf: a kept "capital assets" of any type stands for "Capital Assets" and prevents
  // a second one. A shared tag counts too, but a missing tag is no match.
  const isThere = ({ name, systemAccountType: tag }: ChartEntry) =>
    kept.some((account) => account.name.toLowerCase() === name.toLowerCase() || (tag && account.tag === tag));
  await insertChart(
    client,
    companyId,
    next.filter((entry) => !isThere(entry)),
  );
}

/** Takes an unused fund out of its group and puts its company aside. */
export async function removeFund(
  call: CompanyCall,
  fundId: number | null,
): Promise<{ success: true; archived_company_id: number }> {
  const { id, group } = await requireOwnFund(call, fundId, 'archive');
  // Tested before the entries are counted, so the primary fund is refused even when it is unused.
  if (id === group.parent_company_id)
    throw badRequest('Cannot remove the primary fund. Delete the fund group instead.');
  return transaction(async (client) => {
    // Count, removal from the group and archiving share one transaction, so the lock taken here
    // covers all three.
    const count = await countEntries(client, id);
    if (count > 0)
      throw badRequest(
        `Cannot delete fund — it has ${count} transaction(s). Funds with history must be kept for the audit trail.`,
      );
    await client.query('DELETE FROM consolidation_group_members WHERE group_id = $1 AND company_id = $2', [
      group.id,
      id,
    ]);
    await archiveWithin(client, id, false, actorOf(call));
    return { success: true, archived_company_id: id };
  });
}

/**
 * Funds that are closed to the caller are left out without an error, and the others keep the order
 * of _listFunds.
 */
export async function listOwnFunds(call: CompanyCall): Promise<{ group: FundGroup; funds: ListedFund[] }> {
  const group = await _resolveGovernmentGroup(call, call.query.group_id);
  const funds = await _listFunds(group);
  const open = await companiesOpenTo(
    call,
    funds.map((fund) => fund.company_id),
    'read',
  );
  return { group, funds: funds.filter((fund) => open.some(({ id }) => id === fund.company_id)) };
}
