// What accounts held on many days and did in many periods, from one reading of the books: key figures, budgets and covenants
// all ask here, so that they agree with each other and with the reports.
import { addDays, addMonths } from '../../frame/common/dates.ts';
import type { Runner } from '../../frame/server/database.ts';
import { journalWithoutPay } from '../../ledger/server/journal/journal-view.ts';
import {
  type AccountSums,
  type SummedSpan,
  type SumRequest,
  sumAccounts,
} from '../../reports/server/engine/account-sums.ts';
import { type ReportAccount, readReportAccounts } from '../../reports/server/engine/report-accounts.ts';
import type { ReportScope } from '../../reports/server/engine/report-scope.ts';

/** Both days belong to it. */
export interface Period {
  from: string;
  to: string;
}

export interface WantedFigures {
  /** Days at whose end balances are asked for. */
  balances?: readonly string[];
  flows?: readonly Period[];
  /** Balances are those of the balance sheet's accounts, flows those of income and expenses: the others take as long to sum. */
  byStatement?: true;
}

/** Amounts are debits less credits in cents. Only what was asked for is there; anything else is the caller's mistake. */
export interface AccountFigures {
  accounts: readonly ReportAccount[];
  idsOfTypes(types: readonly string[]): readonly number[];
  balance(accountIds: readonly number[], day: string): number;
  /** Closings, which only carry a year's result into equity, are left out of income and expenses. */
  flow(accountIds: readonly number[], period: Period): number;
}

/** All lines of the company. Where it matters what is owed, they count on the accrual basis, however the company reports. */
export function wholeScope(companyId: number, basis: ReportScope['basis'] = 'accrual'): ReportScope {
  return {
    companyId,
    basis,
    journal: journalWithoutPay,
    others: null,
    filterFrom: () => ({ sql: '', params: [] }),
    key: basis,
  };
}

export async function readAccountFigures(
  client: Runner,
  scope: ReportScope,
  { balances = [], flows = [], byStatement }: WantedFigures,
): Promise<AccountFigures> {
  const columns = new Map<string, { sums: AccountSums; column: number }>();
  const read = async (spans: ReadonlyMap<string, SummedSpan>, accounts: SumRequest['accounts']) => {
    const sums = await sumAccounts(client, scope, { spans: [...spans.values()], accounts });
    for (const [column, key] of [...spans.keys()].entries()) columns.set(key, { sums, column });
  };
  const held = balances.map((to) => [to, { from: null, to }] as const);
  const moved = flows
    .filter(({ from, to }) => from <= to)
    .map(({ from, to }) => [`${from}_${to}`, { from, to, without: ['Year-End Close'] as const }] as const);
  if (byStatement) {
    await read(new Map(held), 'balance');
    await read(new Map(moved), 'income');
  } else await read(new Map<string, SummedSpan>([...held, ...moved]), 'all');
  const accounts = await readReportAccounts(client, scope.companyId);
  const byType = Map.groupBy(accounts, ({ accountType }) => accountType);
  const sum = (ids: readonly number[], key: string) => {
    const asked = columns.get(key);
    if (!asked) throw new RangeError(`No figures were asked for ${key}`);
    return ids.reduce((cents, id) => cents + (asked.sums.get(id)?.[asked.column] ?? 0), 0);
  };
  return {
    accounts,
    idsOfTypes: (types) => types.flatMap((type) => (byType.get(type) ?? []).map(({ id }) => id)),
    balance: sum,
    flow: (ids, { from, to }) => (from > to ? 0 : sum(ids, `${from}_${to}`)),
  };
}

/** The same day that many months earlier; a day that the month doesn't have becomes its last one. */
export const monthsBack = (date: string, months: number): string => addMonths(date, -months);

/** The last day of the month that lies that many months before the date's own. */
export function endOfMonthsBack(date: string, months: number): string {
  return addDays(addMonths(`${date.slice(0, 8)}01`, 1 - months), -1);
}
