// The amounts of a budget. They are replaced as a whole, so that what is stored is always what one person has sent.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { holdRecord, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { amendLedger } from './budgetary-ledger.ts';
import { type BudgetRow, missingBudget } from './budgets.ts';

/**
 * Replaces all amounts of one budget in a single piece of work. The budget is held first, then the
 * sent lines are read and checked, and only then are the old ones deleted and the new ones
 * inserted. After that the ledger is amended, the budget gets a new time of change, and cached
 * reports are dropped. Everything goes through the client that `saveOnce` hands in. A sent line
 * has its amount in cents and becomes a decimal only on its way into the table.
 */
interface SentLine {
  accountId: number;
  from: string;
  to: string;
  cents: number;
  notes: string | null;
}

interface SavedLines {
  id: number;
  success: true;
  count: number;
  updated_at: Date;
}

/** Amounts of 0 are no lines. Of a posted budget, `amend` agrees to writing the difference as an amendment. */
export function saveBudgetLines({ companyId, userId, actor }: Author, id: number, body: unknown): Promise<SavedLines> {
  const { lines, amend, updated_at } = fieldsOf(body);
  if (!Array.isArray(lines)) throw badRequest('Lines array required');
  // The id comes from the path and not from the body, so it is added here. Otherwise the same
  // lines sent for two budgets would look like one request.
  return saveOnce(companyId, { ...fieldsOf(body), id }, async (client) => {
    // This ties the id to the company. The deletion below goes by the budget's id alone and relies
    // on it.
    const { name } = await holdRecord<BudgetRow>(client, 'budgets', companyId, id, updated_at, missingBudget);
    // An unreadable line throws here, before any stored line is touched.
    const sent = await readLines(client, companyId, lines);
    await client.query('DELETE FROM budget_lines WHERE budget_id = $1', [id]);
    // Each array is one column, and equal positions form one row. All come from the same list, so
    // they have the same length. One statement serves however many lines there are.
    await client.query(
      `INSERT INTO budget_lines (budget_id, account_id, period_start, period_end, amount, notes)
       SELECT $1, * FROM unnest($2::integer[], $3::date[], $4::date[], $5::numeric[], $6::text[])`,
      [
        id,
        sent.map(({ accountId }) => accountId),
        sent.map(({ from }) => from),
        sent.map(({ to }) => to),
        sent.map(({ cents }) => centsToDecimal(cents)),
        sent.map(({ notes }) => notes),
      ],
    );
    // Comes after the insert, so that the new amounts are already in place. Only a literal `true`
    // counts as agreement, not some other truthy value.
    await amendLedger(client, { companyId, userId, budgetId: id, isAgreed: amend === true });
    // The new time is also returned, so that the sender can pass it along with the next save.
    const budget = await updateRow<BudgetRow>(client, 'budgets', companyId, id, { updated_at: new Date() });
    await invalidateReportCache(companyId, client);
    auditChange(client, companyId, actor, 'budget', id, 'update', `Amounts of budget "${name}" saved`);
    return { id, success: true, count: sent.length, updated_at: budget!.updated_at };
  });
}

async function readLines(client: Runner, companyId: number, lines: readonly unknown[]): Promise<SentLine[]> {
  // A blank amount becomes 0 and an unreadable one null. The two must stay apart, because the
  // first is dropped quietly and the second stops the whole save.
  const sent = lines.map((line) => {
    const { account_id, period_start, period_end, amount, notes } = fieldsOf(line);
    return {
      accountId: readReference(account_id) ?? 0,
      from: readDate(period_start),
      to: readDate(period_end),
      cents: isEmptyField(amount) ? 0 : readCents(amount),
      notes: readText(notes),
    };
  });
  // Must come before the query below, which finds the name of an account by its id alone.
  await requireOwn(client, companyId, { accounts: sent.map(({ accountId }) => accountId) });
  const unreadable = sent.find(({ cents }) => cents === null);
  if (unreadable) {
    const { rows } = await client.query<{ account_name: string }>('SELECT account_name FROM accounts WHERE id = $1', [
      unreadable.accountId,
    ]);
    throw badRequest(`An amount for ${rows[0]!.account_name} is no number. Nothing was saved.`);
  }
  // Dropped before the days are checked, so an empty cell needs no period.
  const filled = sent.filter(({ cents }) => cents !== 0);
  // A period of one day is allowed, as both ends may be equal.
  if (!filled.every(({ from, to }) => from && to && from <= to))
    throw badRequest('Each amount needs the first and the last day of its period');
  // The type still allows null for days and cents, but the checks above have ruled it out.
  return filled as SentLine[];
}
