// The accounts that the program posts to by itself. Invoices post to one receivable account and bills to one payable
// account, which are known by their tag; discounts, sales tax and fees go to accounts that are found by name, or created
// when they are first needed.
import type { AccountType } from '../../../frame/common/account-types.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { invalidateReportCache, reactivateAccount } from '../journal/balances.ts';

export interface NeededAccount {
  /** An account of this name serves in any letter case. So does one of another type, since names are taken once. */
  name: string;
  type: AccountType;
  subtype?: string;
  detailType?: string;
  /** A new account takes this number, or the first free one of the 59 after it. */
  number?: number;
  /** The number is known so well that a new account has it even where another one has it too. */
  keepsNumber?: boolean;
  /** What else may serve: a condition on the row `account`. Constant SQL, never a value from outside. */
  servesToo?: string;
  /** Which of several comes first, when it isn't the active one with the lowest number: constant SQL for ORDER BY. */
  preference?: string;
}

/**
 * Answers the company's account for this purpose. It is created in the caller's transaction when there is none, and one
 * that was put aside becomes active again. Ask for it before you lock stock rows: whoever creates an account keeps others
 * who need a new one waiting until the transaction ends.
 */
export function findOrCreateAccount(client: Transaction, companyId: number, needed: NeededAccount): Promise<number> {
  return provideAccount(
    client,
    companyId,
    () => findNeeded(client, companyId, needed),
    () => createNeeded(client, companyId, needed),
  );
}

/** The same for the editions of trades, which know their accounts by the names and numbers that are usual there. */
export function ensureVerticalAccount(
  client: Transaction,
  companyId: number,
  name: string,
  type: AccountType,
  preferredNumber: number | string,
): Promise<number> {
  return findOrCreateAccount(client, companyId, { name, type, number: Number(preferredNumber) });
}

/** The account that invoices debit, whatever it is called and numbered. */
export function receivableAccount(client: Transaction, companyId: number): Promise<number> {
  return provideSystemAccount(client, companyId, receivable);
}

/** The account that bills credit, whatever it is called and numbered. */
export function payableAccount(client: Transaction, companyId: number): Promise<number> {
  return provideSystemAccount(client, companyId, payable);
}

/** The receivable account for whoever only reads, or null when the company has none. */
export async function getSystemArAccountId(companyId: number, runner: Runner = database): Promise<number | null> {
  return (await findSystemAccount(runner, companyId, receivable))?.id ?? null;
}

/** Holds for allowances for doubtful accounts, which many charts type as receivables: a condition on a row of `accounts`. */
export const contraReceivableSql = (): string =>
  `(concat_ws(' ', account_name, account_subtype, detail_type) ~* '\\m(allowance|doubtful|bad debts?|uncollectible)')`;

interface SystemAccount {
  tag: string;
  number: string;
  name: string;
  type: AccountType;
}

const receivable: SystemAccount = {
  tag: 'accounts_receivable',
  number: '1200',
  name: 'Accounts Receivable',
  type: 'Accounts Receivable',
};
const payable: SystemAccount = {
  tag: 'accounts_payable',
  number: '2000',
  name: 'Accounts Payable',
  type: 'Accounts Payable',
};

/**
 * Sees to it that the company has both: an account of that name or type is tagged, preferring the name; otherwise
 * one is created. Answers how many were tagged or created.
 */
export async function createMandatorySystemAccounts(client: Runner, companyId: number): Promise<number> {
  let changed = 0;
  for (const account of [receivable, payable]) if (await createSystemAccount(client, companyId, account)) changed += 1;
  return changed;
}

async function createSystemAccount(client: Runner, companyId: number, account: SystemAccount): Promise<boolean> {
  const found = await findSystemAccount(client, companyId, account);
  if (found?.is_tagged) return false;
  if (found)
    await client.query('UPDATE accounts SET system_account_type = $2, updated_at = now() WHERE id = $1', [
      found.id,
      account.tag,
    ]);
  else
    await client.query(
      `INSERT INTO accounts (company_id, account_number, account_name, account_type, system_account_type)
       VALUES ($1, $2, $3, $4, $5)`,
      [companyId, account.number, account.name, account.type, account.tag],
    );
  return true;
}

interface FoundAccount {
  id: number;
  is_active: boolean | null;
}

async function findSystemAccount(
  runner: Runner,
  companyId: number,
  { tag, name, type }: SystemAccount,
): Promise<(FoundAccount & { is_tagged: boolean }) | null> {
  const { rows } = await runner.query<FoundAccount & { is_tagged: boolean }>(
    `SELECT id, is_active, system_account_type IS NOT DISTINCT FROM $2 AS is_tagged FROM accounts
     WHERE company_id = $1 AND (system_account_type = $2 OR account_type = $4 OR lower(btrim(account_name)) = lower($3))
       AND NOT ${contraReceivableSql()}
     ORDER BY system_account_type IS NOT DISTINCT FROM $2 DESC, is_active IS FALSE,
       lower(btrim(account_name)) = lower($3) DESC, account_type = $4 DESC, id
     LIMIT 1`,
    [companyId, tag, name, type],
  );
  return rows[0] ?? null;
}

function provideSystemAccount(client: Transaction, companyId: number, account: SystemAccount): Promise<number> {
  return provideAccount(
    client,
    companyId,
    () => findSystemAccount(client, companyId, account),
    () => createSystemAccount(client, companyId, account),
  );
}

/**
 * Waits until nobody else creates posting accounts, and keeps others from it. It is one lock for all of them: two documents
 * that each need two could wait for each other's. Who locks accounts before knowing whether a new one is needed takes it first.
 */
export async function holdNewAccounts(client: Transaction, companyId: number): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtext('posting accounts'), $1)", [companyId]);
}

async function provideAccount(
  client: Transaction,
  companyId: number,
  find: () => Promise<FoundAccount | null>,
  create: () => Promise<unknown>,
): Promise<number> {
  let account = await find();
  if (!account) {
    await holdNewAccounts(client, companyId);
    account = await find();
    if (!account) await create();
    account ??= (await find())!;
  }
  if (account.is_active === false) reactivateAccount(client, companyId, account.id);
  return account.id;
}

async function findNeeded(
  client: Runner,
  companyId: number,
  { name, type, servesToo = 'false', preference }: NeededAccount,
): Promise<FoundAccount | null> {
  const { rows } = await client.query<FoundAccount>(
    `SELECT id, is_active FROM accounts account
     WHERE company_id = $1 AND (lower(btrim(account_name)) = lower($2) OR (${servesToo}))
     ORDER BY ${preference ? `${preference},` : ''}
       account_type = $3 DESC, is_active IS FALSE, lower(btrim(account_name)) = lower($2) DESC, account_number, id
     LIMIT 1`,
    [companyId, name, type],
  );
  return rows[0] ?? null;
}

async function createNeeded(client: Transaction, companyId: number, needed: NeededAccount): Promise<void> {
  const { name, type, subtype, detailType, number, keepsNumber = false } = needed;
  // Somebody may be creating an account of this name by hand: then that one serves.
  const { rowCount } = await client.query(
    `INSERT INTO accounts (company_id, account_name, account_type, account_subtype, detail_type, is_bank_account, account_number)
     VALUES ($1, $2, $3, $4, $5, $3 = 'Bank', (
       SELECT min(free) FROM generate_series($6::integer, $6::integer + 59) AS free
       WHERE $7 OR NOT EXISTS (SELECT FROM accounts WHERE company_id = $1 AND account_number = free::text)
     ))
     ON CONFLICT DO NOTHING`,
    [companyId, name, type, subtype ?? null, detailType ?? null, number ?? null, keepsNumber],
  );
  if (rowCount === 0) return;
  await invalidateReportCache(companyId, client);
  client.afterCommit(() => console.log(`Account "${name}" (${type}) created for company ${companyId}`));
}
