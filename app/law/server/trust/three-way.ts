// The three-way reconciliation: what the bank says, less what is on its way there, is what the books say, and that is what all
// clients hold together. Each run is kept with its figures, and signed off once.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { ListedRun, ThreeWayPreview, ThreeWayRun } from '../../common/trust.ts';

/** What the account holds in the books at the end of the day. */
export async function trustBookBalanceAsOf(
  companyId: number,
  trustAccountId: number,
  asOfDate: string,
  client: Runner = database,
): Promise<number> {
  // Debits raise the balance, and the day itself is included. An account of another company makes
  // the inner SELECT null, which matches no line, so the answer is 0 rather than a refusal. Debits
  // of 500.00 and credits of 120.50 give 379.5.
  const { rows } = await client.query<{ balance: string }>(
    `SELECT COALESCE(sum(debit - credit), 0) AS balance FROM transaction_entries
     WHERE account_id = (SELECT id FROM accounts WHERE id = $1 AND company_id = $2) AND transaction_date <= $3`,
    [trustAccountId, companyId, asOfDate],
  );
  return centsToNumber(toCents(rows[0]!.balance)!);
}

/** What all clients hold in it. */
export async function trustSubledgerSumAsOf(
  companyId: number,
  trustAccountId: number,
  asOfDate: string,
  client: Runner = database,
): Promise<number> {
  // Voided entries are not filtered out, because the entries that took them back are in the sum
  // too and cancel them.
  const { rows } = await client.query<{ balance: string }>(
    `SELECT COALESCE(sum(signed_amount), 0) AS balance FROM trust_ledger_entries
     WHERE trust_account_id = (SELECT id FROM accounts WHERE id = $1 AND company_id = $2) AND entry_date <= $3`,
    [trustAccountId, companyId, asOfDate],
  );
  return centsToNumber(toCents(rows[0]!.balance)!);
}

/**
 * Shows the books beside the clients' balances and stores nothing. The total is added up from the
 * very clients it lists, so the list and the sum cannot differ.
 */
export async function previewThreeWay(
  companyId: number,
  { trust_account_id, as_of }: Record<string, string | undefined>,
): Promise<ThreeWayPreview> {
  const accountId = readId(trust_account_id);
  if (accountId === null) throw badRequest('trust_account_id is required');
  const day = readDay(as_of);
  // Clients whose balance is zero are left out, which does not change the sum. Negative balances
  // stay visible.
  const [book_balance, clients] = await Promise.all([
    trustBookBalanceAsOf(companyId, accountId, day),
    query<ThreeWayPreview['client_balances'][number]>(
      `SELECT customer_id, customer_name, balance::float8 AS balance
       FROM (
         SELECT customer_id, sum(signed_amount) AS balance FROM trust_ledger_entries
         WHERE trust_account_id = (SELECT id FROM accounts WHERE id = $1 AND company_id = $2) AND entry_date <= $3
         GROUP BY customer_id
       ) held JOIN customers customer ON customer.id = customer_id
       WHERE balance <> 0 ORDER BY customer_name, customer_id`,
      [accountId, companyId, day],
    ),
  ]);
  // Each balance is a float, so it is rounded to whole cents before adding: 0.1 and 0.2 become 10
  // + 20 = 30, where adding the floats would leave a tiny remainder.
  const subledgerCents = clients.rows.reduce((sum, { balance }) => sum + Math.round(balance * 100), 0);
  return { as_of: day, book_balance, subledger_sum: centsToNumber(subledgerCents), client_balances: clients.rows };
}

/**
 * An empty value means today. One that is filled in but unreadable is refused, so a typing error
 * is not silently taken for today.
 */
function readDay(value: unknown): string {
  const day = isEmptyField(value) ? todayLocal() : readDate(value);
  if (day === null) throw badRequest('The date must be a day such as 2027-03-31');
  return day;
}

/**
 * Works in the caller's transaction, so the account check, both sums and the stored run belong
 * together.
 */
export async function runThreeWay(
  client: Transaction,
  { companyId, userId, actor }: Author,
  body: unknown,
): Promise<ThreeWayRun> {
  const fields = fieldsOf(body);
  const accountId = await requireTrustAccount(client, companyId, fields.trust_account_id);
  const day = readDay(fields.rec_as_of_date);
  // Only null is refused, so a statement balance of 0 is accepted.
  const statement = readCents(fields.bank_statement_balance);
  if (statement === null) throw badRequest('Enter the bank statement balance');
  // The names must stay in the order of the variables on the left, as the cast would hide a swap.
  const [deposits, checks, others] = (['outstanding_deposits', 'outstanding_checks', 'other_adjustments'] as const).map(
    (name) => readFigure(fields, name),
  ) as [number, number, number];
  // Both sums are read through client, not the default connection, so they belong to the same
  // transaction as the row. They are turned back into cents so that the comparison below is exact.
  const books = toCents(await trustBookBalanceAsOf(companyId, accountId, day, client))!;
  const ledgers = toCents(await trustSubledgerSumAsOf(companyId, accountId, day, client))!;
  // Checks are entered as positive amounts, as they are subtracted here, while other adjustments
  // carry their own sign. A statement of 1000.00 with 200.00 of deposits and 150.00 of checks
  // under way makes 1050.00.
  const sides = [statement + deposits - checks + others, books, ledgers];
  // The widest gap between the three sides: 1050.00, 1050.00 and 1040.00 give 10.00. It is never
  // negative, and it is zero only when all three are equal.
  const variance = Math.max(...sides) - Math.min(...sides);
  // A run that is out of balance is stored like any other, with its variance and the explanation
  // given. The figures are copied into the row, so later postings do not change them.
  const run = await insertRow<ThreeWayRun>(client, 'trust_three_way_reconciliations', companyId, {
    trust_account_id: accountId,
    rec_as_of_date: day,
    bank_statement_balance: centsToDecimal(statement),
    outstanding_deposits: centsToDecimal(deposits),
    outstanding_checks: centsToDecimal(checks),
    other_adjustments: centsToDecimal(others),
    book_balance: centsToDecimal(books),
    subledger_sum: centsToDecimal(ledgers),
    variance: centsToDecimal(variance),
    is_balanced: variance === 0,
    variance_explanation: readText(fields.variance_explanation),
    reconciled_by: userId,
  });
  const result = variance === 0 ? 'balanced' : `out of balance by ${centsToDecimal(variance)}`;
  auditChange(
    client,
    companyId,
    actor,
    'trust_three_way_rec',
    run.id,
    'create',
    `Three-way rec as of ${day}: ${result}`,
  );
  return run;
}

/**
 * Unlike the statement balance, these figures may be left empty and then count as 0. Text that is
 * no amount is refused by its field name.
 */
function readFigure(fields: Record<string, unknown>, name: string): number {
  if (isEmptyField(fields[name])) return 0;
  const cents = readCents(fields[name]);
  if (cents === null) throw badRequest(`${name} must be an amount`);
  return cents;
}

/**
 * The lock lasts until the transaction ends. It lets ordinary updates of the account pass but
 * excludes the FOR UPDATE in holdBankAccount, so the account cannot be unflagged during a run. An
 * unreadable id is sent as null, matches nothing and gets the same refusal.
 */
async function requireTrustAccount(client: Transaction, companyId: number, value: unknown): Promise<number> {
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM accounts WHERE id = $1 AND company_id = $2 AND is_trust_account FOR KEY SHARE',
    [readId(value), companyId],
  );
  if (!rows[0]) throw badRequest('Not a trust account. Flag the bank account as a trust (IOLTA) account first.');
  return rows[0].id;
}

/**
 * Without an account the filter is null and runs of all accounts are listed. An unreadable id
 * becomes 0 and finds none, instead of widening the list to everything. The users are joined with
 * LEFT JOIN so that runs without a user stay in it.
 */
export async function listThreeWayRuns(companyId: number, accountId: string | undefined): Promise<ListedRun[]> {
  const { rows } = await query<ListedRun>(
    `SELECT run.*, account_name AS trust_account_name, author.username AS reconciled_by_name,
       signer.username AS signed_off_by_name
     FROM trust_three_way_reconciliations run
       JOIN accounts account ON account.id = trust_account_id
       LEFT JOIN users author ON author.id = reconciled_by
       LEFT JOIN users signer ON signer.id = signed_off_by
     WHERE run.company_id = $1 AND ($2::integer IS NULL OR trust_account_id = $2)
     ORDER BY rec_as_of_date DESC, run.id DESC LIMIT 100`,
    [companyId, accountId ? (readId(accountId) ?? 0) : null],
  );
  return rows;
}

/** Final. Remote accountants have no user here, so the moment tells whether a run is signed off. */
export async function signOffThreeWay(
  client: Transaction,
  { companyId, userId, actor }: Author,
  id: number,
  body: unknown,
): Promise<ThreeWayRun> {
  // The condition on signed_off_at is what makes this final: of two sign-offs at the same time,
  // only one finds the run still open, and its name and notes are not overwritten.
  const { rows } = await client.query<ThreeWayRun>(
    `UPDATE trust_three_way_reconciliations SET signed_off_by = $3, signed_off_at = now(), signoff_notes = $4
     WHERE id = $1 AND company_id = $2 AND signed_off_at IS NULL RETURNING *`,
    [id, companyId, userId, readText(fieldsOf(body).notes)],
  );
  // An unknown id, a run of another company and one already signed off all end here, with the same
  // answer.
  if (!rows[0]) throw notFound('Rec not found or already signed off');
  auditChange(client, companyId, actor, 'trust_three_way_rec', id, 'update', 'Three-way rec signed off');
  return rows[0];
}
