// Older payrolls credited what was withheld from employees to sales tax, so that too much of that seems to be owed. One new
// entry moves the amounts; the old ones stay as they were filed and reconciled. Each line is moved once.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { isSalesTaxPayableSql } from '../../../tax/server/tax-accounts.ts';
import type { MispostedLine, Misposting } from '../../common/payroll-reports.ts';
import { getPayableAccount } from '../runs/pay-accounts.ts';

/**
 * Only what surely is a withholding: a credit whose memo says so, in an entry of a payroll type, as imports bring them.
 * Real sales tax is never moved.
 */
export const PAYROLL_MISPOST_SQL = `
  SELECT line.id, entry.id AS transaction_id, entry.transaction_date, line.account_id, account.account_name, line.credit,
    line.memo, line.is_reconciled
  FROM transactions entry
    JOIN transaction_entries line ON line.transaction_id = entry.id
    JOIN accounts account ON account.id = line.account_id
  WHERE entry.company_id = $1 AND entry.is_voided IS NOT TRUE AND entry.owner_id IS NULL
    AND entry.transaction_type ~* '^(payroll|paycheck|pay check|liability (check|adjust))' AND line.credit > 0
    AND line.memo ~* 'withh|federal (income )?tax|state (income )?tax|social security|medicare|\\mfica\\M|\\mfit\\M|payroll tax'
    AND line.memo !~* 'sales'
    AND ${isSalesTaxPayableSql}
    AND NOT EXISTS (
      SELECT FROM payroll_tax_corrections correction JOIN transactions correcting ON correcting.id = correction.transaction_id
      WHERE correction.line_id = line.id AND correcting.is_voided IS NOT TRUE
    )
  ORDER BY entry.transaction_date, line.id`;

/**
 * Shows what `repairMisposting` would move, and changes nothing. Both use the same query and the
 * same search for a target, so the preview and the repair agree as long as nothing is posted in
 * between.
 */
export async function findMisposting(companyId: number): Promise<Misposting> {
  const [{ rows: entries }, lock, target] = await Promise.all([
    database.query<MispostedLine>(PAYROLL_MISPOST_SQL, [companyId]),
    database.query<{ lock_date: string | null }>('SELECT lock_date FROM companies WHERE id = $1', [companyId]),
    findTarget(database, companyId),
  ]);
  const cents = sumCredits(entries);
  // Counts lines, not transactions: a payroll with three withholdings credited to sales tax counts
  // as three.
  const count = countOf(entries.length, 'payroll entry');
  // With nothing found this is still a normal answer, with zeros and a message of its own, whereas
  // the repair refuses. `needs_target_account` tells that no fitting account exists yet and the
  // repair will turn to `getPayableAccount`.
  return {
    affected: entries.length,
    total_misposted: centsToNumber(cents),
    reconciled_count: entries.filter((line) => line.is_reconciled !== 0).length,
    lock_date: lock.rows[0]?.lock_date ?? null,
    entries,
    target_account: target,
    needs_target_account: target === null,
    message:
      entries.length === 0
        ? 'No misposted payroll withholding found.'
        : `${count} totalling $${centsToDecimal(cents)} credited employee tax withholding to a sales tax account.`,
    instructions:
      'POST to this endpoint to record a reclassifying journal entry. The original entries are left untouched.',
  };
}

export interface MispostingRepair {
  success: true;
  message: string;
  transaction_id: number;
  reopenedYears: ReopenedYear[];
}

/**
 * Runs in one transaction: take the lock, read the lines, post one entry, then note each line as
 * corrected. Entry and notes have to stand or fall together, since an entry without its notes
 * would let the same lines be moved again.
 */
export function repairMisposting({ companyId, userId, actor }: Author): Promise<MispostingRepair> {
  return journalTransaction(async (client) => {
    // Whoever comes second finds the lines corrected already.
    await client.query("SELECT pg_advisory_xact_lock(hashtext('payroll misposting'), $1)", [companyId]);
    // Read only after the lock is held. A list taken earlier could still contain lines that
    // another repair has just moved.
    const { rows: lines } = await client.query<MispostedLine>(PAYROLL_MISPOST_SQL, [companyId]);
    // Stops before an entry without amounts is posted. A second request that waited for the lock
    // usually ends here.
    if (lines.length === 0) throw badRequest('No misposted payroll withholding found.');
    // An account the company already has goes first. Only without one is the federal account of
    // `getPayableAccount` used, through the same client, so that it belongs to this transaction.
    const targetId =
      (await findTarget(client, companyId))?.id ?? (await getPayableAccount(client, companyId, 'federal'));
    const cents = sumCredits(lines);
    const memo = 'Payroll withholding moved out of sales tax';
    // One debit for each sales tax account and a single credit for the whole. Credits of 100 and
    // 62 on one account and 38 on another become debits of 162 and 38 against a credit of 200. It
    // is dated today, so the periods of the old payrolls keep their figures.
    const { id, reopenedYears } = await postEntry(client, {
      companyId,
      userId,
      header: { transaction_date: todayLocal(), transaction_type: 'General Journal', description: memo },
      lines: [
        ...[...Map.groupBy(lines, (line) => line.account_id)].map(([account_id, credited]) => ({
          account_id,
          debit: centsToDecimal(sumCredits(credited)),
          memo,
        })),
        { account_id: targetId, credit: centsToDecimal(cents), memo },
      ],
    });
    // These rows are what keeps the query from finding the lines again. If a correcting entry is
    // voided, its lines count as misposted once more while their rows remain; the conflict clause
    // then points each row at the new entry, where a plain insert would fail.
    await client.query(
      `INSERT INTO payroll_tax_corrections (line_id, company_id, transaction_id) SELECT line_id, $2, $3
       FROM unnest($1::integer[]) AS line_id
       ON CONFLICT (line_id) DO UPDATE SET transaction_id = excluded.transaction_id`,
      [lines.map((line) => line.id), companyId, id],
    );
    auditChange(client, companyId, actor, 'transaction', id, 'create', `${memo}: ${formatMoney(cents)}`);
    const message = `${formatMoney(cents)} of payroll withholding moved out of sales tax`;
    return { success: true, message, transaction_id: id, reopenedYears };
  });
}

/**
 * Adds in whole cents. It serves the total as well as each account's share, so the debits add up
 * to exactly the credit.
 */
function sumCredits(lines: readonly MispostedLine[]): number {
  return lines.reduce((sum, { credit }) => sum + toCents(credit)!, 0);
}

/**
 * Takes a runner, so that the preview can read through `database` and the repair within its own
 * transaction. Among several fitting accounts the lowest number wins, then the lowest id, which
 * makes both choose the same one. An account whose `is_active` is null counts as active.
 */
async function findTarget(runner: Runner, companyId: number): Promise<Misposting['target_account']> {
  const { rows } = await runner.query<NonNullable<Misposting['target_account']>>(
    `SELECT id, account_number, account_name FROM accounts
     WHERE company_id = $1 AND account_type IN ('Current Liability', 'Current Liabilities', 'Other Current Liability')
       AND lower(account_name) ~ 'payroll tax|payroll withhold' AND is_active IS NOT FALSE
     ORDER BY account_number, id LIMIT 1`,
    [companyId],
  );
  // Null tells the caller that there is no such account; it is not an error.
  return rows[0] ?? null;
}
