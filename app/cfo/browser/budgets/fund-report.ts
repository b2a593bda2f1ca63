// The budget of one fund of a government beside its actual results, for the screen with that government's reports.
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import type { BudgetVariance, VarianceRow } from '../../common/budgets/budgets.ts';
import { fileWords, saveCsv } from '../csv-file.ts';

/**
 * The server's answer, which carries the fund and the dates of its own period. The CSV takes its
 * file name from these, so it matches the figures even after another period was picked.
 */
interface FundReport extends BudgetVariance {
  fund: { name?: string } | null;
  dateFrom: string;
  dateTo: string;
}

/**
 * Each part may be missing, and a missing one is left out of the query.
 */
interface FundPeriod {
  fundId?: number | string;
  dateFrom?: string;
  dateTo?: string;
}

/**
 * Set by the last report that arrived and read by the CSV export, which asks the server for
 * nothing.
 */
let lastReport: FundReport | null = null;

export async function renderBudgetVsActualReport(out: HTMLElement, period: FundPeriod): Promise<void> {
  const { fundId, dateFrom, dateTo } = period;
  draw(out, html`<p class="text-muted" role="status">Loading...</p>`);
  const chosen = { fund_id: fundId && String(fundId), date_from: dateFrom, date_to: dateTo };
  // Without the filter a missing date would be sent as the text "undefined". Fund 7 from
  // 2027-01-01 without an end gives `fund_id=7&date_from=2027-01-01`.
  const query = new URLSearchParams(Object.entries(chosen).filter((entry): entry is [string, string] => !!entry[1]));
  try {
    const report = await latest(out, request<FundReport>('GET', `/api/reports/budget-vs-actual?${query}`));
    // An empty result leaves both the screen and the kept report as they are.
    if (!report) return;
    lastReport = report;
    draw(out, tableTemplate(report.variance));
  } catch (error) {
    // Only failed requests are put into words here. Other errors, such as one thrown while
    // drawing, go on to the caller.
    if (!(error instanceof RequestError)) throw error;
    // The status alone is not enough: the text of the message decides too, so rewording it on the
    // server turns the friendly hint into a plain error.
    const hasNoBudget = error.status === 404 && /no budget found/i.test(error.message);
    draw(
      out,
      hasNoBudget
        ? html`<div class="empty-state">${icon('calendar', 'icon-large')}<strong>No budget for this fund yet</strong>
            <p>Budget vs Actual compares what your governing board adopted against what actually happened. Open this fund, go to <strong>Budgets</strong> in the sidebar, create a budget for the fiscal year, then run this report.</p></div>`
        : html`<p class="message message-error">${error.message || 'Failed to load report'}</p>`,
    );
  }
}

/**
 * A percentage of null leaves its cell empty, while 0 is written as 0.0%.
 */
function tableTemplate(rows: readonly VarianceRow[]) {
  return html`<table class="report-table">
    <thead><tr><th>Account</th><th class="roomy">Type</th><th class="amount">Budgeted</th><th class="amount">Actual</th>
      <th class="amount">Variance</th><th class="amount roomy">%</th><th class="roomy">Status</th></tr></thead>
    <tbody>${rows.map(
      (
        row,
      ) => html`<tr><td>${[row.account_number, row.account_name].filter(Boolean).join(' ')}</td><td class="roomy">${row.account_type}</td>
        ${amountCell(row.budgeted)}${amountCell(row.actual)}${amountCell(row.variance)}
        <td class="amount roomy">${row.variance_pct === null ? '' : `${row.variance_pct.toFixed(1)}%`}</td><td class="roomy">${row.status}</td></tr>`,
    )}</tbody></table>`;
}

/**
 * Does nothing until a report has arrived.
 */
export function exportBvaCsv(): void {
  if (!lastReport) return;
  const { fund, dateFrom, dateTo, variance } = lastReport;
  const head = ['Account Number', 'Account Name', 'Type', 'Budgeted', 'Actual', 'Variance', 'Variance %', 'Status'];
  // The order has to follow `head`. Null numbers and percentages become empty cells, and
  // percentages are not rounded as they are on the screen.
  const rows = variance.map((row) => [
    ...[row.account_number ?? '', row.account_name, row.account_type, row.budgeted, row.actual, row.variance],
    ...[row.variance_pct ?? '', row.status],
  ]);
  saveCsv(`budget-vs-actual-${fileWords(fund?.name ?? 'fund')}-${dateFrom}-to-${dateTo}`, [head, ...rows]);
}
