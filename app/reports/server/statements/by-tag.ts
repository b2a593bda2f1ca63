// Statements by class or by location: what each earned and holds, beside each other. What carries neither stands in a column
// of its own, so that the total is the statement's.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ComparedSection, Comparison } from '../../common/statements.ts';
import { cachedReport } from '../engine/report-cache.ts';
import {
  type ReportCall,
  type ReportScope,
  readPeriod,
  readReportCompany,
  readReportDate,
  readScope,
} from '../engine/report-scope.ts';
import { readBalanceSheets } from './balance-sheet.ts';
import { compareIncome, compareSheets } from './comparison.ts';
import { readIncomeStatements } from './income-statement.ts';

/**
 * `columns[i]` names the figure at index i in the `values` of a row or summary line and in a
 * section's `total`, so both must keep the same order and length.
 */
export interface StatementByTag extends Pick<Comparison, 'accountingMethod' | 'sections' | 'summary'> {
  /** The last two are "Not specified" and "Total". */
  columns: { id: number | null; label: string }[];
}

export interface IncomeByTag extends StatementByTag {
  dateFrom: string;
  dateTo: string;
}

export interface BalanceByTag extends StatementByTag {
  asOfDate: string;
}

/**
 * The query parameter that narrows a report to one tag. `statementByTag` sets it anew for each
 * column.
 */
const parameters = { class: 'classId', location: 'locationId' };
type Tag = keyof typeof parameters;

export const incomeByClassHandler = (call: ReportCall) => incomeByTag(call, 'class');
export const incomeByLocationHandler = (call: ReportCall) => incomeByTag(call, 'location');

async function incomeByTag(call: ReportCall, tag: Tag): Promise<IncomeByTag> {
  // Both dates are demanded, so `days` is a full span such as `2025-01-01_2025-12-31` and the key
  // further down is not null.
  if (!call.query.start_date || !call.query.end_date) throw badRequest('start_date and end_date are required');
  const period = readPeriod(call, ['start_date', 'end_date']);
  const { from, to } = period;
  const statement = await statementByTag(call, tag, {
    name: 'income',
    days: `${from}_${to}`,
    read: async (client, scopes) => {
      const statements = [];
      // One period is passed, so each scope adds one statement. The order of pushing becomes the
      // order of the columns.
      for (const scope of scopes) statements.push(...(await readIncomeStatements(client, scope, [period])));
      return compareIncome(statements);
    },
  });
  return { dateFrom: from, dateTo: to, ...statement };
}

/** Takes `asOfDate`. What entries take from one location and give to another stands in the equity of both. */
export async function balanceByLocationHandler(call: ReportCall): Promise<BalanceByTag> {
  const named = readReportDate(call, 'asOfDate');
  // Today fills in for a missing date, but `days` stays null, so that no key claims a day that
  // moves on.
  const asOfDate = named ?? todayLocal();
  const statement = await statementByTag(call, 'location', {
    name: 'balance',
    days: named,
    read: async (client, scopes, fiscalYearEnd) => {
      const sheets = [];
      for (const scope of scopes) sheets.push(...(await readBalanceSheets(client, scope, fiscalYearEnd, [asOfDate])));
      return compareSheets(sheets);
    },
  });
  return { asOfDate, ...statement };
}

type Compared = Pick<Comparison, 'sections' | 'summary'>;

interface Statement {
  name: 'income' | 'balance';
  /** Null when today stands in for them. */
  days: string | null;
  /** One column for each scope. */
  read(client: Runner, scopes: readonly ReportScope[], fiscalYearEnd: string | null): Promise<Compared>;
}

/**
 * Reads the same statement once for each tag in use and once for the call as it came, then derives
 * the column of what carries no tag by subtraction. `read` must return its columns in the order of
 * `scopes`.
 */
function statementByTag(call: ReportCall, tag: Tag, { name, days, read }: Statement): Promise<StatementByTag> {
  const { companyId, query } = call;
  return cachedReport(companyId, `${name}-by-${tag}`, async (client) => {
    const { basis, fiscalYearEnd } = await readReportCompany(client, companyId);
    const scope = readScope(call, basis);
    return {
      key: days && `tag2_${days}_${scope.key}`,
      compute: async () => {
        const used = await client.query<{ id: number; name: string }>(usedTagsSql[tag], [companyId]);
        const scopes = used.rows.map(({ id }) => {
          // A copy of the call with only the tag's parameter replaced, so the other filters and
          // the basis hold in each column as in the total.
          return readScope({ ...call, query: { ...query, [parameters[tag]]: String(id) } }, basis);
        });
        // The cast widens the type of `id`, since the two columns pushed next have null there.
        const columns = used.rows.map((each) => ({ id: each.id as number | null, label: each.name }));
        columns.push({ id: null, label: 'Not specified' }, { id: null, label: 'Total' });
        // The scope of the whole call goes last, because `addUnspecified` takes the last value for
        // the total.
        const compared = addUnspecified(await read(client, [...scopes, scope], fiscalYearEnd));
        return { accountingMethod: scope.basis, columns, ...compared };
      },
    };
  });
}

/**
 * A tag without a single entry gets no column. The order by name is that of the columns and,
 * through `scopes`, of the figures.
 */
const usedTagsSql = {
  class: `SELECT id, name FROM classes tag
    WHERE company_id = $1 AND EXISTS (SELECT FROM transaction_entries WHERE class_id = tag.id) ORDER BY name`,
  location: `SELECT id, name FROM tracking_locations tag
    WHERE company_id = $1 AND EXISTS (SELECT FROM transaction_entries WHERE location_id = tag.id) ORDER BY name`,
};

/** The rest of each total, before it. */
function addUnspecified({ sections, summary }: Compared): Compared {
  // Values of [70, 72] mean one tag with 70 and a total of 72: the rest is 72 - 70 = 2, and [70,
  // 2, 72] comes back. With no tag in use, [72] becomes [72, 72].
  const withRest = (values: readonly number[]) => {
    // Cents keep the subtraction exact. Reversing puts the total first, and it works on the array
    // that `map` made, so `values` stays as it was.
    const [total, ...named] = values.map((value) => toCents(value)!).reverse() as [number, ...number[]];
    const rest = named.reduce((left, cents) => left - cents, total);
    return [...values.slice(0, -1), centsToNumber(rest), centsToNumber(total)];
  };
  return {
    sections: sections.map((section): ComparedSection => {
      const rows = section.rows.map((row) => ({ ...row, values: withRest(row.values) }));
      return { ...section, rows, total: withRest(section.total) };
    }),
    summary: summary.map((line) => ({ ...line, values: withRest(line.values) })),
  };
}
