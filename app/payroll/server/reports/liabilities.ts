// What a payroll leaves owing to tax offices, insurers and employees, and how it is paid: by a plain entry that takes it off
// the accounts.
import { readAmount, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { PayFromAccount, PayrollLiabilities, PayrollLiability } from '../../common/payroll-reports.ts';

/** Other programs' charts write the types in ways of their own. */
const isLiabilitySql = `account_type IN ('Current Liability', 'Current Liabilities', 'Other Current Liability',
    'Long Term Liability', 'Long Term Liabilities', 'Long-Term Liability', 'Long-term Liabilities')
  AND lower(account_name) ~ 'payroll|wages payable|withhold|benefits payable|941|futa|suta|unemployment'`;

/**
 * Only reads, with both queries under way at once. The accounts to pay from are chosen by their
 * type alone, the liabilities by type and by words in their name.
 */
export async function readLiabilities(companyId: number): Promise<PayrollLiabilities> {
  const [{ rows: liabilities }, { rows: sources }] = await Promise.all([
    database.query<PayrollLiability>(
      `SELECT id, account_number, account_name, account_type, balance FROM accounts
       WHERE company_id = $1 AND ${isLiabilitySql} ORDER BY account_number, account_name, id`,
      [companyId],
    ),
    database.query<PayFromAccount>(
      `SELECT id, account_number, account_name, balance FROM accounts
       WHERE company_id = $1 AND account_type IN ('Current Assets', 'Current Asset', 'Other Current Asset', 'Bank')
       ORDER BY account_number, account_name, id`,
      [companyId],
    ),
  ]);
  // Added up in whole cents, since sums of decimal fractions drift: 0.1 + 0.2 is not exactly 0.3.
  // Without any liability account the sum is 0.
  const owed = liabilities.reduce((sum, { balance }) => sum + toCents(balance)!, 0);
  return { liabilities, total_owed: centsToNumber(owed), pay_from_accounts: sources };
}

/**
 * `id` and `transaction_id` carry the same number, that of the posted entry.
 */
export interface LiabilityPayment {
  success: true;
  id: number;
  transaction_id: number;
  total_paid: number;
  lines_paid: number;
  message: string;
  reopenedYears: ReopenedYear[];
}

/**
 * A line that could be read: the account and the amount in whole cents.
 */
interface PaidLine {
  accountId: number;
  cents: number;
}

/**
 * Checks the shape of the request first, then does everything that needs the database inside
 * `postOnce` with its one client. The entry debits each liability and credits the paying account
 * with the total.
 */
export function payLiabilities({ companyId, userId, actor }: Author, body: unknown): Promise<LiabilityPayment> {
  const fields = fieldsOf(body);
  const sourceId = readId(fields.pay_from_account_id);
  if (sourceId === null) throw badRequest('pay_from_account_id is required');
  if (!Array.isArray(fields.lines) || fields.lines.length === 0)
    throw badRequest('At least one liability line is required');
  // A line whose account or amount cannot be read is dropped without a word, and the rest are
  // still paid. Of three lines with one unreadable, two are posted and `lines_paid` is 2.
  const lines = fields.lines.map(fieldsOf).flatMap(({ account_id, amount }): PaidLine[] => {
    const [accountId, cents] = [readId(account_id), readAmount(amount)];
    return accountId === null || cents === null ? [] : [{ accountId, cents }];
  });
  return postOnce(companyId, body, async (client) => {
    // One query serves two purposes: the names go into the memos, and an id missing from the map
    // is an account this company does not have.
    const names = await readNames(client, companyId, [sourceId, ...lines.map((line) => line.accountId)]);
    const foreign = lines.find(({ accountId }) => !names.has(accountId));
    if (foreign) throw badRequest(`Account ${foreign.accountId} does not belong to this company`);
    // Differs from the check above: the request did hold lines, but none of them could be read.
    if (lines.length === 0) throw badRequest('No valid liability lines to pay');
    if (!names.has(sourceId)) throw badRequest('Pay-from account does not belong to this company');
    const [payee, memo] = [readText(fields.payee), readText(fields.memo)];
    const label = payee ? `Payroll liability payment - ${payee}` : 'Payroll liability payment';
    // The one credit is the sum of the very cents that are debited, so the entry balances. Lines
    // of 100.00 and 50.25 give a credit of 150.25.
    const cents = lines.reduce((sum, line) => sum + line.cents, 0);
    // The date is cut to its first ten characters, so "2026-04-03T09:00:00Z" is posted on
    // 2026-04-03; an empty one means today. A memo from the request goes on every line, otherwise
    // each debit names the account it pays.
    const { id, reopenedYears } = await postEntry(client, {
      companyId,
      userId,
      header: {
        transaction_date: isEmptyField(fields.payment_date) ? todayLocal() : String(fields.payment_date).slice(0, 10),
        description: label,
        transaction_type: 'Payroll',
        reference_number: readText(fields.reference_number),
      },
      lines: [
        ...lines.map((line) => ({
          account_id: line.accountId,
          debit: centsToDecimal(line.cents),
          memo: memo ?? `Paid ${names.get(line.accountId)}`,
        })),
        { account_id: sourceId, credit: centsToDecimal(cents), memo: memo ?? label },
      ],
    });
    // Uses the client of the posting and the id it returned, so it can only come after
    // `postEntry`.
    auditChange(client, companyId, actor, 'transaction', id, 'create', label);
    // Counts lines, so two lines for the same account are told as two accounts.
    const accounts = countOf(lines.length, 'account');
    return {
      success: true,
      id,
      transaction_id: id,
      total_paid: centsToNumber(cents),
      lines_paid: lines.length,
      message: `Recorded $${centsToDecimal(cents)} payroll liability payment across ${accounts}.`,
      reopenedYears,
    };
  });
}

/**
 * Limited to the company in the query itself: an id of another company is simply absent from the
 * map, as is one that does not exist. Ids given twice do no harm.
 */
async function readNames(runner: Runner, companyId: number, ids: readonly number[]): Promise<Map<number, string>> {
  const { rows } = await runner.query<{ id: number; account_name: string }>(
    'SELECT id, account_name FROM accounts WHERE company_id = $1 AND id = ANY ($2)',
    [companyId, ids],
  );
  return new Map(rows.map((row) => [row.id, row.account_name]));
}
