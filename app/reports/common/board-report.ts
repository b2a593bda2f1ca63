// A statement with a few sentences about it, for directors and lenders.
import { centsToDecimal, formatMoney, toCents } from '../../frame/common/money.ts';

export type BoardReportType = 'income-statement' | 'balance-sheet' | 'cash-flow';

/** A report as its route answered it, with the fields that narrative and PDF read. */
export interface BoardReport extends Record<string, unknown> {
  totals: Record<string, unknown>;
}

/**
 * Anything that is not a list counts as an empty one, so a report lacking a group can still be
 * spread.
 */
const rowsOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** What a report says already stays as it is. */
export function normalizeReportDataForExport(reportType: string, data: unknown): BoardReport {
  // Report and totals are copied one level deep, so the fields added below do not show up in the
  // caller's data. Spreading null or undefined gives an empty object, so missing data does not
  // throw.
  const report = { ...(data as object) } as BoardReport;
  const totals = { ...(typeof report.totals === 'object' ? report.totals : null) } as Record<string, unknown>;
  // Fills a field that is null or undefined. A 0 or an empty list that the report brought along is
  // kept.
  const add = (target: Record<string, unknown>, name: string, value: unknown) => {
    target[name] ??= value;
  };
  if (reportType === 'income-statement') {
    add(report, 'revenue', [...rowsOf(report.income), ...rowsOf(report.otherIncome)]);
    // Adds in whole cents and divides once at the end: 0.10 and 0.20 become 10 + 20 = 30 and then
    // 0.3, where adding the fractions directly would give 0.30000000000000004.
    add(totals, 'totalRevenue', (centsOf(totals.totalIncome) + centsOf(totals.totalOtherIncome)) / 100);
    // A row that is null or has no readable periodActivity adds 0 instead of making the sum NaN.
    const costs = rowsOf(report.costOfGoodsSold).map((row) =>
      centsOf((row as Record<string, unknown>)?.periodActivity),
    );
    add(totals, 'totalCOGS', costs.reduce((sum, cents) => sum + cents, 0) / 100);
    // All that stands between revenue and profit.
    const spent = [totals.totalCOGS, totals.totalExpenses, totals.totalOtherExpenses].map(centsOf);
    // Needs totalCOGS, so it has to come after the step that fills it in; in the other order,
    // costs of goods sold could be missing from the sum.
    add(totals, 'totalSpent', spent.reduce((sum, cents) => sum + cents, 0) / 100);
  } else if (reportType === 'balance-sheet') {
    const { currentAssets, fixedAssets, otherAssets, currentLiabilities, longTermLiabilities } = report;
    add(report, 'assets', [...rowsOf(currentAssets), ...rowsOf(fixedAssets), ...rowsOf(otherAssets)]);
    add(report, 'liabilities', [...rowsOf(currentLiabilities), ...rowsOf(longTermLiabilities)]);
  }
  // The completed totals come last so that they replace the ones copied with the report.
  return { ...report, totals };
}

/** Cents of whatever stands there; 0 for anything that is no number. */
export const centsOf = (value: unknown): number =>
  typeof value === 'number' || typeof value === 'string' ? (toCents(value) ?? 0) : 0;

const money = (cents: number) => formatMoney(cents);

/**
 * Expects data that went through normalizeReportDataForExport: totalSpent, for one, is filled in
 * there, and a total that is absent is told as zero. The sentences are chosen by the signs and
 * sizes of the totals, in cents.
 */
export function generateRuleBasedNarrative(
  reportType: string,
  data: BoardReport,
  companyName: string,
  dateFrom: string,
  dateTo: string,
): string {
  const { totals } = data;
  if (reportType === 'income-statement') {
    const [revenue, expenses, net] = [totals.totalRevenue, totals.totalSpent, totals.netIncome].map(centsOf) as [
      number,
      number,
      number,
    ];
    const result = net > 0 ? 'a net profit' : net < 0 ? 'a net loss' : 'break-even results';
    // Rounds to a tenth of a percent. A net of 12345 cents on revenue of 100000 gives 123.45,
    // rounded to 123, times ten 1230, written '12.30' and cut to '12.3'. Without revenue above
    // zero there is nothing to divide by, and it stays '0.0'.
    const margin = revenue > 0 ? centsToDecimal(Math.round((net * 1000) / revenue) * 10).slice(0, -1) : '0.0';
    const advice =
      net < 0
        ? 'Management should review expense categories for potential cost reduction opportunities.'
        : 'The business is operating profitably for this period.';
    // The amount is shown without its sign because the words already say profit or loss; the
    // margin keeps its sign.
    return `For the period ${dateFrom} to ${dateTo}, ${companyName} reported total revenue of ${money(revenue)} and total expenses of ${money(expenses)}, resulting in ${result} of ${money(Math.abs(net))}. The net profit margin was ${margin}%. ${advice}`;
  }
  if (reportType === 'balance-sheet') {
    const [assets, liabilities, equity] = [totals.totalAssets, totals.totalLiabilities, totals.totalEquity].map(
      centsOf,
    ) as [number, number, number];
    const note =
      liabilities > assets
        ? 'Note: Total liabilities exceed total assets, which may indicate financial stress.'
        : 'The company maintains a positive equity position.';
    return `As of ${dateTo}, ${companyName} holds total assets of ${money(assets)} against total liabilities of ${money(liabilities)}, resulting in total equity of ${money(equity)}. ${note}`;
  }
  if (reportType === 'cash-flow') {
    // Normalizing leaves an empty totals object when the report had none, hence the check for
    // keys: then the figures are looked up on the report itself.
    const figures = Object.keys(totals).length > 0 ? totals : data;
    // Either name of the field is accepted, netCashChange first. A change of exactly zero, or none
    // at all, is worded as an increase.
    const change = centsOf(figures.netCashChange ?? figures.netChange);
    const ending = centsOf(figures.endingCash);
    return `For the period ${dateFrom} to ${dateTo}, ${companyName} experienced a net ${change >= 0 ? 'increase' : 'decrease'} in cash of ${money(Math.abs(change))}, ending the period with ${money(ending)} in cash and cash equivalents.`;
  }
  return 'Report narrative not available for this report type.';
}
