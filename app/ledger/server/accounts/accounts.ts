// The chart of accounts: creating, changing and deleting single accounts. Their balances move with postings alone.

import { fieldsOf, isEmptyField, textOrNull } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate, refuseInUse } from '../../../frame/server/conflicts.ts';
import { type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { acceptedBody, readId, readReference } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import { validateAccountData } from '../../common/account-payload.ts';
import { isDebitIncreaseType, isIncomeStatementType } from '../../common/account-types.ts';
import { isWithin, lockHierarchies } from '../hierarchy.ts';
import { invalidateReportCache } from '../journal/balances.ts';
import { coversDaySql } from '../year-end/closings.ts';

/**
 * The index signature lets further columns through untyped, such as `is_trust_account`, which
 * `updateAccount` reads.
 */
export interface AccountRow extends AccountFields {
  id: number;
  company_id: number;
  /**
   * Text, so it has to go through `Number` before it is compared, as in `refuseDeactivation`.
   */
  balance: string;
  display_order: number;
  /**
   * Null counts as active: the code tests against `false` and not for truth.
   */
  is_active: boolean | null;
  system_account_type: string | null;
  [column: string]: unknown;
}

/** What the forms for new and existing accounts write. */
export interface AccountFields {
  account_number: string | null;
  account_name: string;
  account_type: string;
  parent_account_id: number | null;
  description: string | null;
  is_bank_account: boolean;
  /**
   * "none" stands for no classification; `readAccountFields` never yields null or an empty text
   * here.
   */
  functional_classification: string;
  account_subtype: string | null;
  detail_type: string | null;
  program_id: number | null;
}

/** A balance of a cent at most counts as none when an account is put aside. */
export const SETTLED_BALANCE = 0.01;

/**
 * The refusal in `readAccountFields` spells these out by hand, so a new one has to be added in
 * both places.
 */
const classifications = ['program', 'management_general', 'fundraising', 'none'];

/**
 * Fields are checked before any database work starts, so a malformed body costs no lock.
 * `saveOnce` then supplies the client on which the place check, the insert and the clearing of
 * cached reports run together.
 */
export async function createAccount(companyId: number, body: unknown, actor: Actor): Promise<{ id: number }> {
  const fields = readAccountFields(body);
  return saveOnce(companyId, body, async (client) => {
    // Comes before `checkPlace`, so that another change taking the same lock cannot move or retype
    // the parent between the check and the insert.
    await lockHierarchies(client, companyId);
    await checkPlace(client, companyId, fields);
    const id = await insertAccount(client, companyId, fields);
    await invalidateReportCache(companyId, client);
    auditChange(client, companyId, actor, 'account', id, 'create', creationSummary(fields));
    return { id };
  });
}

/**
 * Leaves the parent unchecked: callers that set one have to run `checkPlace` first, as
 * `createAccount` does. Whether the name is free is decided by the database on insert, not by a
 * query beforehand, which two requests could both pass.
 */
export async function insertAccount(client: Runner, companyId: number, fields: AccountFields): Promise<number> {
  await requireProgram(client, companyId, fields);
  const { rows } = await refuseDuplicate(nameIsTaken(fields.account_name), () =>
    client.query<{ id: number }>(
      `INSERT INTO accounts
         (company_id, account_number, account_name, account_type, parent_account_id, description, is_bank_account,
          functional_classification, account_subtype, detail_type, program_id)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11) RETURNING id`,
      [companyId, ...storedValues(fields)],
    ),
  );
  return rows[0]!.id;
}

/** Creates accounts at the top of the chart. A name that is there by now is left out of the answer. */
export async function insertAccounts(
  client: Runner,
  companyId: number,
  accounts: readonly AccountFields[],
): Promise<{ id: number; account_name: string; account_type: string }[]> {
  // All accounts travel as one JSON parameter and are unpacked in the database. Parent, subtype,
  // detail type and program are not carried over. As conflicting rows are skipped, the answer may
  // be shorter than the input, so match it by name and not by position.
  const { rows } = await client.query<{ id: number; account_name: string; account_type: string }>(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type, description, is_bank_account,
       functional_classification)
     SELECT $1, account_number, account_name, account_type, description, is_bank_account, functional_classification
     FROM json_to_recordset($2) AS account (account_number text, account_name text, account_type text, description text,
       is_bank_account boolean, functional_classification text)
     ON CONFLICT DO NOTHING
     RETURNING id, account_name, account_type`,
    [companyId, JSON.stringify(accounts)],
  );
  return rows;
}

type NameAndType = Pick<AccountFields, 'account_name' | 'account_type'>;

/**
 * Gives, for example, "Account created: Till (Bank)".
 */
export function creationSummary({ account_name: name, account_type: type }: NameAndType): string {
  return `Account created: ${name} (${type})`;
}

/** Changes what the body carries, under the names that creation takes, and `isActive`. */
export async function updateAccount(companyId: number, id: number, body: unknown, actor: Actor): Promise<AccountRow> {
  const changes = fieldsOf(body);
  return transaction(async (client) => {
    await lockHierarchies(client, companyId);
    // The row stays locked until the transaction ends, so the type, balance and state tested below
    // are still those that the UPDATE changes.
    const account = await holdAccount(client, companyId, id);
    // Stored values and changes are merged and read like a new account, so the rules of creation
    // hold for the combined result and not just for the fields sent.
    const fields = readAccountFields(changedPayload(account, changes));
    await checkPlace(client, companyId, fields, id);
    await requireProgram(client, companyId, fields);
    // Also stops a change of type: leaving "Bank" clears the bank mark in `changedPayload`, which
    // ends up here.
    if (account.is_trust_account && !fields.is_bank_account)
      throw badRequest("This account holds clients' money and stays a bank account.");
    if (fields.account_type !== account.account_type) await refuseTypeChange(client, account, fields.account_type);
    // A body without `isActive` keeps the stored state, null included.
    const isActive = readSwitch(changes, 'isActive') ?? account.is_active;
    // Checked on the step from active to inactive alone, so an account already put aside can still
    // be renamed.
    if (isActive === false && account.is_active !== false) refuseDeactivation(account);
    // Accounts of some types grow with debits, the others with credits.
    const growsAsBefore = isDebitIncreaseType(fields.account_type) === isDebitIncreaseType(account.account_type);
    // The balance is kept in the direction in which the type grows. When that direction turns, the
    // sign turns with it: a Fixed Asset at 40 that becomes a Loan ends at -40, without a single
    // line being touched.
    const { rows } = await refuseDuplicate(nameIsTaken(fields.account_name), () =>
      client.query<AccountRow>(
        `UPDATE accounts
         SET account_number = $3, account_name = $4, account_type = $5, parent_account_id = $6, description = $7,
             is_bank_account = $8, functional_classification = $9, account_subtype = $10, detail_type = $11,
             program_id = $12, is_active = $13, balance = balance * $14, updated_at = now()
         WHERE id = $1 AND company_id = $2
         RETURNING *`,
        [id, companyId, ...storedValues(fields), isActive, growsAsBefore ? 1 : -1],
      ),
    );
    await invalidateReportCache(companyId, client);
    const summary = `Account updated: ${fields.account_name} (${fields.account_type})`;
    auditChange(client, companyId, actor, 'account', id, 'update', summary);
    return rows[0]!;
  });
}

/** Deletes an account that nothing was ever posted to. */
export async function deleteAccount(companyId: number, id: number, actor: Actor): Promise<void> {
  // Covers references that `refuseDeletion` does not look for and that the database itself reports
  // when the row is deleted.
  const stillNamed = 'This account is still used by other records. Mark it as inactive instead.';
  // Wraps the transaction from outside, so the work is already rolled back when the error is
  // turned into the refusal.
  await refuseInUse(badRequest(stillNamed), () =>
    transaction(async (client) => {
      // Waits for postings that are under way, which hold their accounts, before it looks for lines.
      const account = await holdAccount(client, companyId, id, 'UPDATE');
      await refuseDeletion(client, account);
      await client.query('DELETE FROM accounts WHERE id = $1', [id]);
      // Clears the company's default if it names this account and leaves any other default alone.
      await client.query(
        'UPDATE companies SET default_income_account_id = NULL WHERE id = $1 AND default_income_account_id = $2',
        [companyId, id],
      );
      await invalidateReportCache(companyId, client);
      // The name comes from the row read at the start, as the table no longer has it.
      auditChange(client, companyId, actor, 'account', id, 'delete', `Account deleted: ${account.account_name}`);
    }),
  );
}

/** The body of a create or update request as the columns take it. */
export function readAccountFields(body: unknown): AccountFields {
  const payload = acceptedBody(validateAccountData(body));
  const { accountType, functional_classification: classification } = payload;
  // Stricter than dropping the mark: a body that claims it for another type is refused, so the
  // caller learns of the contradiction.
  if (payload.isBankAccount === true && accountType !== 'Bank')
    throw badRequest('Only Bank type accounts can be marked as bank accounts.');
  if (!isEmptyField(classification) && !classifications.includes(classification as string))
    throw badRequest('Invalid functional_classification. Must be: program, management_general, fundraising, or none.');
  // Spreading into characters before the cut keeps those made of two code units whole, such as
  // emoji. 150 letters become 100; trimming follows because the cut may fall right after a space.
  const detailType = textOrNull(payload.detailType);
  return {
    account_number: payload.accountNumber,
    account_name: payload.accountName,
    account_type: accountType,
    parent_account_id: readId(payload.parentAccountId),
    description: textOrNull(payload.description),
    is_bank_account: payload.isBankAccount === true,
    functional_classification: (classification as string) || 'none',
    account_subtype: textOrNull(payload.account_subtype),
    detail_type: detailType && [...detailType].slice(0, 100).join('').trimEnd(),
    program_id: readReference(payload.program_id),
  };
}

/** The whole payload that creation would take for the account as it is to become. */
function changedPayload(account: AccountRow, changes: Record<string, unknown>): Record<string, unknown> {
  // Without this, changing a bank account's type alone would carry the old bank mark along and be
  // refused by `readAccountFields`. A body that sends `isBankAccount: true` with another type
  // still is, since the changes are spread last.
  const staysBank = (changes.accountType ?? account.account_type) === 'Bank';
  // Translates columns back into the names of the request. A field sent as null overrides the
  // stored value, which is how a parent or description is removed; a field not sent keeps it.
  return {
    accountNumber: account.account_number,
    accountName: account.account_name,
    accountType: account.account_type,
    parentAccountId: account.parent_account_id,
    description: account.description,
    isBankAccount: account.is_bank_account && staysBank,
    functional_classification: account.functional_classification,
    account_subtype: account.account_subtype,
    detailType: account.detail_type,
    program_id: account.program_id,
    ...changes,
  };
}

/**
 * The order is bound to the placeholders of two statements: $2 to $11 in the INSERT and $3 to $12
 * in the UPDATE. A new field shifts the numbers after it there, including those of `is_active` and
 * the balance factor.
 */
function storedValues(fields: AccountFields): unknown[] {
  return [
    fields.account_number,
    fields.account_name,
    fields.account_type,
    fields.parent_account_id,
    fields.description,
    fields.is_bank_account,
    fields.functional_classification,
    fields.account_subtype,
    fields.detail_type,
    fields.program_id,
  ];
}

/**
 * Keeps an account from pointing to a program of another company.
 */
async function requireProgram(client: Runner, companyId: number, { program_id }: AccountFields): Promise<void> {
  await requireOwn(client, companyId, { nonprofit_programs: [program_id] });
}

/**
 * The weaker lock is enough for changes and lets other transactions go on inserting rows that
 * refer to the account. Deletion asks for "UPDATE", which shuts these out as well.
 */
async function holdAccount(
  client: Runner,
  companyId: number,
  id: number,
  lock: 'UPDATE' | 'NO KEY UPDATE' = 'NO KEY UPDATE',
): Promise<AccountRow> {
  const { rows } = await client.query<AccountRow>(
    `SELECT * FROM accounts WHERE id = $1 AND company_id = $2 FOR ${lock}`,
    [id, companyId],
  );
  // An id of another company ends here too, so the answer does not reveal that it exists.
  if (!rows[0]) throw notFound('Account not found');
  return rows[0];
}

/** A parent is an account of the company, of the same type, and not below the account itself. */
async function checkPlace(client: Runner, companyId: number, fields: AccountFields, id?: number): Promise<void> {
  const { parent_account_id: parentId, account_type: type } = fields;
  // Accounts at the top of the chart have no parent to compare with.
  if (parentId === null) return;
  const { rows } = await client.query<{ account_type: string }>(
    'SELECT account_type FROM accounts WHERE id = $1 AND company_id = $2',
    [parentId, companyId],
  );
  if (!rows[0]) throw badRequest('Parent account not found or does not belong to this company.');
  if (rows[0].account_type !== type)
    throw badRequest(
      `Parent account must have the same account type. Parent is "${rows[0].account_type}" but child is "${type}".`,
    );
  // A new account has no id yet and nothing below it, so the test for loops applies to updates.
  // Cars above Fuel above Diesel: moving Cars under Diesel is refused, as Diesel lies within Cars.
  if (id !== undefined && (await isWithin(client, 'accounts', parentId, id)))
    throw badRequest('An account cannot be placed under itself or under one of its own sub-accounts.');
}

async function refuseTypeChange(client: Runner, account: AccountRow, type: string): Promise<void> {
  if (account.system_account_type)
    throw badRequest('The type of a system account cannot be changed: invoices or bills post to it.');
  // Sub-accounts share the type of their parent, so changing the parent alone would break that.
  // The account's own parent was already compared with the new type in `checkPlace`.
  const children = await client.query('SELECT 1 FROM accounts WHERE parent_account_id = $1 LIMIT 1', [account.id]);
  if (children.rowCount > 0)
    throw badRequest('The type cannot be changed while the account has sub-accounts. Move them first.');
  // Fixed Asset to Other Asset stays on the balance sheet and ends here; Fixed Asset to Expense
  // goes on to the closed years.
  if (isIncomeStatementType(type) === isIncomeStatementType(account.account_type)) return;
  // Its closings would carry too much or too little into retained earnings.
  const closedLines = await client.query(
    `SELECT FROM fiscal_year_closings closing JOIN transaction_entries line ON ${coversDaySql('line.transaction_date')}
     WHERE closing.company_id = $1 AND line.account_id = $2 LIMIT 1`,
    [account.company_id, account.id],
  );
  if (closedLines.rowCount > 0)
    throw badRequest(
      'Closed fiscal years hold entries of this account. Reopen them before it moves between balance sheet and income statement.',
    );
}

function refuseDeactivation(account: AccountRow): void {
  if (account.system_account_type)
    throw badRequest('A system account cannot be made inactive: invoices or bills post to it.');
  // The sign doesn't matter, and the limit itself passes: 0.01 and -0.01 are settled, 0.02 is not.
  if (Math.abs(Number(account.balance)) > SETTLED_BALANCE)
    throw badRequest(
      'This account still has a balance and cannot be made inactive. Zero it out or move the entries first, then try again.',
    );
}

async function refuseDeletion(client: Runner, account: AccountRow): Promise<void> {
  if (account.system_account_type)
    throw badRequest('A system account cannot be deleted: invoices or bills post to it.');
  // Looks for lines and not at the balance, since an account at zero may still hold entries that
  // cancel out. Both answers come from one query, and lines are reported first when both apply.
  const { rows } = await client.query<{ has_lines: boolean; has_children: boolean }>(
    `SELECT EXISTS (SELECT FROM transaction_entries WHERE account_id = $1) AS has_lines,
            EXISTS (SELECT FROM accounts WHERE parent_account_id = $1) AS has_children`,
    [account.id],
  );
  if (rows[0]!.has_lines)
    throw badRequest('Cannot delete an account that has transactions. Mark it as inactive instead.');
  if (rows[0]!.has_children)
    throw badRequest('Cannot delete an account that has sub-accounts. Move or delete them first.');
}

/**
 * Returns the refusal instead of throwing it, so that `refuseDuplicate` can hold it ready for the
 * case of a clash.
 */
function nameIsTaken(name: string) {
  return badRequest(`An account named "${name}" already exists at this level of the chart.`);
}
