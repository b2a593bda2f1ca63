// The six statements of a non-profit.
import { notePlace } from '../../../frame/browser/address.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { openAccountRegister } from '../../../ledger/browser/register/register.ts';
import { printReport } from '../../../reports/browser/report-files.ts';
import { reportTemplate } from '../../../reports/browser/report-rows.ts';
import type { ReportTable } from '../../../reports/common/report-table.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { renderFundsAvailable } from './funds-available.ts';
import { foldGrants, renderGrantBudgetVsActual } from './grant-report.ts';
import {
  activitiesTable,
  functionalTable,
  fundsTable,
  grantTable,
  positionTable,
  scheduleTable,
} from './statement-tables.ts';

/**
 * What sets one statement apart from the others; the running, drawing and printing below are
 * shared. `path` is the end of the request's address, and `dates` tells which date fields are on
 * view.
 */
interface Report {
  title: string;
  path: string;
  dates: 'period' | 'day';
  /** What of the line of dates the request carries. */
  query(): Record<string, string>;
  /**
   * Leaves out the company, basis and filters, which `rerunNonprofitReport` adds in the same way
   * for each statement.
   */
  table(answer: any): Omit<ReportTable, 'company' | 'basis' | 'filters'>;
  /** In place of the table, on screen. */
  render?(answer: any): Content;
}

const view = 'nonprofit-reports';
/**
 * A key of `reports`. It is kept while the module lives, so the view comes back with the statement
 * last chosen unless the address names another.
 */
let current = 'activities';
let includeClosed = false;
/**
 * Empty until the view is first shown. After that each run copies the date fields into it.
 */
let dates = { from: '', to: '', asOf: '' };
/**
 * The table of the last run that succeeded, for printing. It is null while a run is under way and
 * after one that failed, so no outdated figures get printed.
 */
let shown: ReportTable | null = null;

/**
 * Like `day`, reads `dates` when called and not when the list below is built, so a query carries
 * the dates of the current run.
 */
const period = () => ({ dateFrom: dates.from, dateTo: dates.to });
const day = () => ({ asOf: dates.asOf });

/**
 * The keys serve as the values of the select and as the `report` noted in the address, so renaming
 * one breaks places noted before.
 */
const reports: Readonly<Record<string, Report>> = {
  activities: {
    title: 'Statement of Activities',
    path: 'statement-of-activities',
    dates: 'period',
    query: period,
    table: activitiesTable,
  },
  'functional-expenses': {
    title: 'Statement of Functional Expenses',
    path: 'statement-of-functional-expenses',
    dates: 'period',
    query: period,
    table: functionalTable,
  },
  'financial-position': {
    title: 'Statement of Financial Position',
    path: 'statement-of-financial-position',
    dates: 'day',
    query: day,
    table: positionTable,
  },
  'schedule-net-assets': {
    title: 'Schedule of Net Assets by Restriction',
    path: 'schedule-of-net-assets-by-restriction',
    dates: 'day',
    query: day,
    table: scheduleTable,
  },
  'funds-available': {
    title: 'Funds Available for Release',
    path: 'funds-available-for-release',
    dates: 'day',
    query: day,
    table: fundsTable,
    render: renderFundsAvailable,
  },
  'grant-budget-actual': {
    title: 'Grant Budget vs. Actual',
    path: 'grant-budget-vs-actual',
    dates: 'period',
    // The tick is turned into the text true or false, since query parameters are strings.
    query: () => ({ ...period(), include_released: String(includeClosed) }),
    table: grantTable,
    render: renderGrantBudgetVsActual,
  },
};

// The kit adds its styles by itself only when its dialog is first made. This view uses its classes
// without any dialog, so it asks for them here.
vxUi.injectStyles();
mountView(view, {
  actions: html`<button type="button" class="btn" @click=${print}>${icon('print')}Print</button>`,
  body: html`<div id="nonprofitReportsContainer" class="stack"></div>`,
});
registerView(view, {
  onShow(_, place) {
    // A place that names no known statement is passed over, and the current one stays.
    if (place?.report && place.report in reports) current = place.report;
    const today = todayLocal();
    // On 17 May 2024 this gives a period from 2024-01-01 to 2024-05-17, and 2024-05-17 as the day.
    dates = { from: `${today.slice(0, 4)}-01-01`, to: today, asOf: today };
    foldGrants();
    // Must come before the switch, which looks up the select, the date fields and the output that
    // are drawn here.
    drawBar();
    return switchNonprofitReport(current);
  },
});

export const showNonprofitReportsView = (): Promise<void> => showContent(view);

/**
 * Draws the fields for both kinds of dates. `switchNonprofitReport` then hides those whose
 * `data-dates` doesn't fit the statement.
 */
function drawBar(): void {
  const dateField = (id: string, label: string, value: string, of: string) =>
    html`<label class="checkbox vx-line" data-dates=${of}><span>${label}</span><input class="form-input" type="date" id=${id} value=${value}></label>`;
  draw(
    document.getElementById('nonprofitReportsContainer')!,
    html`<div class="toolbar filters">
        <label class="checkbox"><span>Report:</span><select class="form-select" id="npReport"
          @change=${(event: Event) => switchNonprofitReport((event.target as HTMLSelectElement).value)}>${Object.entries(
            reports,
          ).map(
            ([key, { title }]) => html`<option value=${key} ?selected=${key === current}>${title}</option>`,
          )}</select></label>
        ${dateField('npFrom', 'From:', dates.from, 'period')}${dateField('npTo', 'To:', dates.to, 'period')}
        ${dateField('npAsOf', 'As of:', dates.asOf, 'day')}
        <label class="checkbox" id="npClosedBox"><input type="checkbox" ?checked=${includeClosed}
          @change=${(event: Event) => toggleIncludeClosedGrants((event.target as HTMLInputElement).checked)}> Include closed grants</label>
        <button type="button" class="btn btn-primary" @click=${rerunNonprofitReport}>Run Report</button>
</div>
      <article class="report vx-scrolls" id="nonprofitReportOutput"></article>`,
  );
}

export async function switchNonprofitReport(reportKey: string): Promise<void> {
  if (!(reportKey in reports)) return;
  current = reportKey;
  notePlace(view, { report: reportKey });
  const container = document.getElementById('nonprofitReportsContainer')!;
  // The call may come from `onShow` and not from the select, so the select is made to agree.
  field('npReport').value = reportKey;
  // For a statement of a single day, such as the financial position, this hides From and To and
  // leaves As of.
  for (const each of container.querySelectorAll<HTMLElement>('[data-dates]'))
    each.classList.toggle('hidden', each.dataset.dates !== reports[reportKey]!.dates);
  container.querySelector('#npClosedBox')!.classList.toggle('hidden', reportKey !== 'grant-budget-actual');
  await rerunNonprofitReport();
}

/**
 * Keeps the choice for later runs as well, then runs the current statement at once.
 */
export function toggleIncludeClosedGrants(isChecked: boolean): Promise<void> {
  includeClosed = isChecked;
  return rerunNonprofitReport();
}

export async function rerunNonprofitReport(): Promise<void> {
  const output = document.getElementById('nonprofitReportOutput');
  if (!output) return;
  // Has to precede `report.query()`, which takes its dates from here and not from the fields.
  dates = { from: field('npFrom').value, to: field('npTo').value, asOf: field('npAsOf').value };
  const report = reports[current]!;
  shown = null;
  draw(output, html`<p class="text-muted">Loading...</p>`);
  try {
    const answer = await latest(
      output,
      request('GET', `/api/reports/${report.path}?${new URLSearchParams(report.query())}`),
    );
    // Without an answer this run has been overtaken by a later one, which draws the output and
    // sets `shown` itself.
    if (!answer) return;
    // Built even for statements with a `render` of their own, because printing uses the table in
    // either case.
    shown = { company: state.company?.name ?? '', basis: null, filters: [], ...report.table(answer) };
    draw(output, report.render?.(answer) ?? tableTemplate(shown));
  } catch (error) {
    // A failed request is told in place of the report. Any other error is thrown on, so that a
    // mistake in the code doesn't pass for an answer of the server.
    if (!(error instanceof RequestError)) throw error;
    draw(output, vxUi.err(`Error: ${error.message}`));
  }
}

/**
 * Only rows with an `accountId` lead to a register; sections and totals made without one stay
 * plain.
 */
const tableTemplate = (
  table: ReportTable,
): Content => html`<header><h2>${table.title}</h2><p>${table.period}</p></header>
  ${reportTemplate(table, {
    openFigure: () => undefined,
    openRow: ({ accountId, label }) =>
      accountId === undefined ? undefined : () => openAccountRegister(accountId, label),
    isOpen: () => false,
    isUnfolded: () => undefined,
  })}`;

async function print(): Promise<void> {
  // Holds on to the table, so that a run started meanwhile, which sets `shown` to null, can't take
  // it from the callback.
  const table = shown;
  if (table) await printReport(() => table);
  else showNotice('Run the report first', 'error');
}
