// Income and expenses by class or by location, beside each other. What carries neither stands in a column of its own, so
// that the total is the income statement's.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ComparedSection, Comparison } from '../../common/statements.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, readPeriod, readReportCompany, readScope } from '../engine/report-scope.ts';
import { compareIncome } from './comparison.ts';
import { type Period, readIncomeStatements } from './income-statement.ts';

export interface IncomeByTag extends Pick<Comparison, 'accountingMethod' | 'sections' | 'summary'> {
  dateFrom: string;
  dateTo: string;
  /** The last two are "Not specified" and "Total". */
  columns: { id: number | null; label: string }[];
}

const tags = {
  class: { table: 'classes', column: 'class_id', parameter: 'classId' },
  location: { table: 'tracking_locations', column: 'location_id', parameter: 'locationId' },
} as const;

export const incomeByClassHandler = (call: ReportCall) => incomeByTag(call, 'class');
export const incomeByLocationHandler = (call: ReportCall) => incomeByTag(call, 'location');

function incomeByTag(call: ReportCall, kind: keyof typeof tags): Promise<IncomeByTag> {
  const { companyId, query } = call;
  if (!query.start_date || !query.end_date) throw badRequest('start_date and end_date are required');
  const period = readPeriod(call, ['start_date', 'end_date']);
  const { parameter } = tags[kind];
  return cachedReport(companyId, `income-by-${kind}`, async (client) => {
    const { basis } = await readReportCompany(client, companyId);
    const scope = readScope(call, basis);
    return {
      key: `tag1_${period.from}_${period.to}_${scope.key}`,
      compute: async () => {
        const used = await client.query<{ id: number; name: string }>(usedTagsSql[kind], [companyId]);
        const scopes = used.rows.map(({ id }) => {
          return readScope({ ...call, query: { ...query, [parameter]: String(id) } }, basis);
        });
        const statements = [];
        for (const each of [...scopes, scope]) statements.push(...(await readIncomeStatements(client, each, [period])));
        const columns = used.rows.map(({ id, name }) => ({ id: id as number | null, label: name }));
        columns.push({ id: null, label: 'Not specified' }, { id: null, label: 'Total' });
        return {
          ...datesOf(period),
          accountingMethod: scope.basis,
          columns,
          ...addUnspecified(compareIncome(statements)),
        };
      },
    };
  });
}

const datesOf = ({ from, to }: Period) => ({ dateFrom: from, dateTo: to });

const usedTagsSql = {
  class: `SELECT id, name FROM classes tag
    WHERE company_id = $1 AND EXISTS (SELECT FROM transaction_entries WHERE class_id = tag.id) ORDER BY name`,
  location: `SELECT id, name FROM tracking_locations tag
    WHERE company_id = $1 AND EXISTS (SELECT FROM transaction_entries WHERE location_id = tag.id) ORDER BY name`,
};

type Compared = Pick<Comparison, 'sections' | 'summary'>;

/** The rest of each total, before it. */
function addUnspecified({ sections, summary }: Compared): Compared {
  const withRest = (values: readonly number[]) => {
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
