// The statements, alone, compared, and by class and location.
import type { TrackingKind } from '../../../ledger/browser/dimensions/class-location-fields.ts';
import { cashFlowTable } from '../../common/cash-flow.ts';
import { describeDay, describePeriod, type ReportTable } from '../../common/report-table.ts';
import { balanceSheetTable, comparisonTable, incomeStatementTable } from '../../common/statement-tables.ts';
import type { Comparison } from '../../common/statements.ts';
import { readTrends, trendSetup } from '../trend-analysis.ts';
import {
  type FigureSpan,
  noPaper,
  type ReadReport,
  type ReportKind,
  type ReportWords,
  readReport,
} from './report-kind.ts';

const wordsOfTags: ReportWords = { refused: 'Failed to load report: ', noAnswer: 'Failed to load report' };

/**
 * The readers by class and location are made while this object is built, which relies on
 * incomeByTag being a hoisted function declaration.
 */
export const reports: Record<string, ReportKind> = {
  'income-statement': {
    dates: 'period',
    hasBasis: true,
    isCompared: true,
    isFiltered: true,
    async read(query) {
      // The mere presence of the parameter decides, whatever its value. It has to be asked before
      // reading, because a comparison has another endpoint and another shape of answer.
      if (query.has('compareMode')) return readComparison('income-statement', query);
      // The type of the answer is taken from the table function's first parameter, so a change
      // there is checked here too.
      const data = await readReport<Parameters<typeof incomeStatementTable>[0]>('income-statement', query);
      // The days come from the answer, so a figure opens the period that the server reported on,
      // even if the query said it differently.
      const spans = [{ from: data.dateFrom, to: data.dateTo }];
      return { data, spans, draw: (context) => incomeStatementTable(data, context) };
    },
  },
  'balance-sheet': {
    dates: 'day',
    hasBasis: true,
    isCompared: true,
    isFiltered: true,
    async read(query) {
      if (query.has('compareMode')) return readComparison('balance-sheet', query);
      const data = await readReport<Parameters<typeof balanceSheetTable>[0]>('balance-sheet', query);
      return {
        data,
        spans: [{ from: null, to: data.asOfDate }],
        draw: (context) => balanceSheetTable(data, context),
      };
    },
  },
  'cash-flow': {
    dates: 'period',
    words: { noPaper },
    isFiltered: true,
    async read(query) {
      const data = await readReport<Parameters<typeof cashFlowTable>[0]>('cash-flow', query);
      const spans = [{ from: data.dateFrom, to: data.dateTo }];
      // Names a sign, unlike the income statement: these figures don't count debits the way each
      // account's own balance does.
      return { data, spans, sign: 'credits', draw: (context) => cashFlowTable(data, context) };
    },
  },
  'income-by-class': {
    dates: 'period',
    words: wordsOfTags,
    hasBasis: true,
    read: incomeByTag('class'),
  },
  'income-by-location': {
    dates: 'period',
    words: wordsOfTags,
    hasBasis: true,
    read: incomeByTag('location'),
  },
  'balance-sheet-by-location': {
    dates: 'day',
    words: wordsOfTags,
    hasBasis: true,
    read: readBalanceByLocation,
  },
  'trend-analysis': {
    dates: 'none',
    setup: trendSetup,
    read: readTrends,
  },
};

async function readComparison(report: Comparison['report'], query: URLSearchParams): Promise<ReadReport> {
  // One endpoint compares both statements, and `report` tells it which. The filters and the
  // compare mode go along from the query.
  const data = await readReport<Comparison>('comparison', new URLSearchParams([...query, ['report', report]]));
  // Each period gives one span, in the order of the columns. For a balance sheet the period's
  // first day is dropped, as its figures are balances on the last day.
  const isSheet = report === 'balance-sheet';
  return {
    data,
    draw: (context) => comparisonTable(data, context),
    spans: data.periods.map(({ dateFrom, dateTo }) => ({ from: isSheet ? null : dateFrom, to: dateTo })),
  };
}

/**
 * A null id stands for what has no class or location and also for the total. Only the position
 * tells them apart, so the total has to come last.
 */
interface StatementByTag extends Pick<Comparison, 'accountingMethod' | 'sections' | 'summary'> {
  columns: { id: number | null; label: string }[];
}

type IncomeByTag = StatementByTag & Record<'dateFrom' | 'dateTo', string>;

function incomeByTag(tag: TrackingKind): ReportKind['read'] {
  return async (query) => {
    // The endpoint's own names for the dates. They are added to the query rather than replacing
    // dateFrom and dateTo, so both pairs are sent.
    const period = [
      ['start_date', query.get('dateFrom')!],
      ['end_date', query.get('dateTo')!],
    ];
    const data = await readReport<IncomeByTag>(`profit-loss-by-${tag}`, new URLSearchParams([...query, ...period]));
    const { dateFrom: from, dateTo: to } = data;
    const title = `Profit & Loss by ${tag === 'class' ? 'Class' : 'Location'}`;
    // The tag has chosen the path, as in profit-loss-by-class, and goes on to tagColumns, where it
    // names the parameter that narrows a figure.
    return tagColumns(data, tag, { from, to }, { report: 'income-statement', title, period: describePeriod(from, to) });
  };
}

/**
 * Needs no renaming of dates, unlike incomeByTag: the query goes to the server as it is.
 */
async function readBalanceByLocation(query: URLSearchParams): Promise<ReadReport> {
  const data = await readReport<StatementByTag & { asOfDate: string }>('balance-sheet-by-location', query);
  const { asOfDate: to } = data;
  const head = { title: 'Balance Sheet by Location', period: describeDay(to) };
  return tagColumns(data, 'location', { from: null, to }, { report: 'balance-sheet', ...head });
}

/** A column for each class or location, then what has none, and the total. */
function tagColumns(
  data: StatementByTag,
  tag: TrackingKind,
  span: FigureSpan,
  { report, ...head }: Pick<Comparison, 'report'> & Pick<ReportTable, 'title' | 'period'>,
): ReadReport {
  const { columns } = data;
  // comparisonTable draws one column for each period, so every class or location is passed as a
  // period with a label and empty dates. The spans below don't use these dates but the real ones
  // in `span`.
  const periods = columns.map(({ label }) => ({ label, dateFrom: '', dateTo: '' }));
  return {
    data,
    draw(context) {
      // Columns side by side are no earlier and later periods, so columns of change are switched
      // off whatever the reader has chosen for comparisons.
      const options = { ...context, showAmountChange: false, showPercentChange: false };
      // `head` is spread last, so its title and period win over those that comparisonTable makes
      // from the empty dates.
      return { ...comparisonTable({ ...data, report, periods }, options), ...head };
    },
    spans: columns.map(({ id }, index) => {
      // With tag 'class' and the ids 3, null, null, the first column opens with classId '3' added,
      // the second gets null and opens nothing, and the last, being the total, opens the whole
      // span.
      if (id !== null) return { ...span, only: { [`${tag}Id`]: String(id) } };
      return index === columns.length - 1 ? span : null;
    }),
  };
}
