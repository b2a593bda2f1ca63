// The ledger of adopted budgets: what a government expects to take in, and what its body has allowed to be spent. It stands
// beside the journal, and adds up to the budget's amounts at any time.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, Question, Refusal } from '../../../frame/server/refusal.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import type { BudgetaryEntry } from '../../common/budgets/budgets.ts';
import { type BudgetRow, findOwnBudget, isPosted, missingBudget } from './budgets.ts';

interface Adoption {
  companyId: number;
  userId: number | null;
  budgetId: number;
}

/**
 * One account with the amount that still has to be written for it. The difference is a decimal in
 * text and may be negative.
 */
interface AdoptedAccount {
  account_id: number;
  account_type: string;
  /** What the lines say less what the ledger has. */
  difference: string;
}

/** What grows with debits is spent, assets that are bought included; everything else brings money in. */
const isSpent = ({ account_type }: AdoptedAccount) => isDebitIncreaseType(account_type);

export function postBudget(
  { companyId, userId, actor }: Author,
  id: number,
): Promise<{ estimated_revenues: number; appropriations: number }> {
  // Checks and entries share one transaction. A budget can be posted once, when approved; from
  // then on its ledger changes through amendLedger.
  return transaction(async (client) => {
    const budget = await holdRecord<BudgetRow>(client, 'budgets', companyId, id, undefined, missingBudget);
    if (budget.status !== 'approved') throw badRequest('Approve this budget before posting it.');
    if (await isPosted(client, id))
      throw new Refusal(409, 'This budget is posted already. Save other amounts to amend it.');
    // Nothing is in the ledger yet, so the differences are the full amounts of the lines. Accounts
    // whose lines add up to zero are left out, and a budget made up of such accounts counts as
    // empty.
    const accounts = await readDifferences(client, id);
    if (accounts.length === 0) throw badRequest('This budget has no amounts to post.');
    // The adoption is dated at the start of the budget, whatever day it is posted on.
    await write(client, { companyId, userId, budgetId: id }, 'adoption', budget.start_date, accounts);
    auditChange(
      client,
      companyId,
      actor,
      'budget',
      id,
      'post',
      `Budget "${budget.name}" posted to the budgetary ledger`,
    );
    // Adds in cents, so decimals don't drift. Sales of 900 and rent of 300 twice give 900 in
    // estimated revenues and 600 in appropriations.
    const sum = (isWanted: (account: AdoptedAccount) => boolean) =>
      centsToNumber(accounts.filter(isWanted).reduce((cents, account) => cents + toCents(account.difference)!, 0));
    return { estimated_revenues: sum((account) => !isSpent(account)), appropriations: sum(isSpent) };
  });
}

/** Called once new lines are stored. Asks first: what a body has adopted is changed by an amendment, which stays on record. */
export async function amendLedger(client: Runner, amendment: Adoption & { isAgreed: boolean }): Promise<void> {
  const { budgetId, isAgreed } = amendment;
  // The lines of a budget that isn't posted may change freely, without a question or an entry.
  if (!(await isPosted(client, budgetId))) return;
  // The new lines are read back from the table, so the client has to be the one that stored them.
  const accounts = await readDifferences(client, budgetId);
  // Differences are counted by account, not by month: moving 300 of rent from January to March
  // needs no amendment.
  if (accounts.length === 0) return;
  if (!isAgreed)
    throw new Question('This budget is posted. Saving other amounts writes the difference as an amendment.', {
      needs_amendment: true,
    });
  // Unlike the adoption, an amendment carries the day on which it is made.
  await write(client, amendment, 'amendment', todayLocal(), accounts);
}

export async function readBudgetaryJournal(companyId: number, budgetId: number): Promise<BudgetaryEntry[]> {
  // The query below filters by budget alone, so this check is what keeps the entries of another
  // company's budget from being read.
  await findOwnBudget(database, companyId, budgetId);
  const { rows } = await database.query<BudgetaryEntry>(
    `SELECT entry.*, creator.username AS created_by_username
     FROM budgetary_journal_entries entry LEFT JOIN users creator ON creator.id = entry.created_by
     WHERE budget_id = $1 ORDER BY entry_date, entry.id`,
    [budgetId],
  );
  return rows;
}

/**
 * Ledger amounts enter with a minus, so what remains is what the ledger lacks: lines of 550
 * against 600 posted give -50, and an account whose lines are gone gives its whole posted amount
 * as a negative. UNION ALL is needed because UNION would merge equal rows and lose amounts.
 */
async function readDifferences(client: Runner, budgetId: number): Promise<AdoptedAccount[]> {
  const { rows } = await client.query<AdoptedAccount>(
    `SELECT account_id, account_type, sum(amount) AS difference
     FROM (
       SELECT account_id, amount FROM budget_lines WHERE budget_id = $1
       UNION ALL SELECT account_id, -amount FROM budgetary_journal_entries WHERE budget_id = $1
     ) amounts JOIN accounts account ON account.id = account_id
     GROUP BY account_id, account_type HAVING sum(amount) <> 0 ORDER BY account_id`,
    [budgetId],
  );
  return rows;
}

/**
 * One entry for each account. Expected income debits Estimated Revenues against the fund balance;
 * permitted spending debits the fund balance against Appropriations. A reduction keeps these sides
 * and takes a negative amount, so the plain sum of an account's entries equals its budget lines
 * again.
 */
async function write(
  client: Runner,
  { companyId, userId, budgetId }: Adoption,
  kind: BudgetaryEntry['kind'],
  entryDate: string,
  accounts: readonly AdoptedAccount[],
): Promise<void> {
  const [balance, revenues, appropriations] = ['Budgetary Fund Balance', 'Estimated Revenues', 'Appropriations'];
  // The four arrays are unnested side by side, so they must have the same length and order. All of
  // them are mapped from the same accounts for that reason.
  await client.query(
    `INSERT INTO budgetary_journal_entries
       (company_id, budget_id, kind, entry_date, created_by, account_id, debit_account, credit_account, amount)
     SELECT $1, $2, $3, $4, $5, * FROM unnest($6::integer[], $7::text[], $8::text[], $9::numeric[])`,
    [
      ...[companyId, budgetId, kind, entryDate, userId],
      accounts.map((account) => account.account_id),
      accounts.map((account) => (isSpent(account) ? balance : revenues)),
      accounts.map((account) => (isSpent(account) ? appropriations : balance)),
      accounts.map(({ difference }) => centsToDecimal(toCents(difference)!)),
    ],
  );
}
