// The statements of a government: of its funds, of all of them together, and what its budget still allows.
import { exportBvaCsv, renderBudgetVsActualReport } from '../../../cfo/browser/budgets/fund-report.ts';
import { notePlace } from '../../../frame/browser/address.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { openRowMenu } from '../../../frame/browser/records/row-menu.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import { printReport, saveReportCsv, saveReportPdf } from '../../../reports/browser/report-files.ts';
import type { ReportTable } from '../../../reports/common/report-table.ts';
import type { FundList } from '../../common/funds.ts';
import { vxUi } from '../kit/vx-ui.ts';
import {
  appropriationsTable,
  balanceByFundTable,
  budgetTable,
  encumbrancesTable,
  type FundTable,
  renderCombinedStatement,
  renderFundBalanceByClassification,
  renderGovWideActivities,
  renderReconciliationSchedule,
  renderStatementOfNetPosition,
  renderStatementRevExp,
} from './fund-tables.ts';
import { tableTemplate } from './report-article.ts';

/**
 * How one statement is asked for, which fields above it apply, and how the answer becomes a table.
 */
interface Report {
  title: string;
  /**
   * The last part of the address under /api/reports/. It may differ from the key of the report, as
   * it does for "reconciliation".
   */
  path: string;
  /** On screen, in place of the table. */
  isOfBudget?: true;
  /**
   * Decides both which date fields are visible and what is sent: as_of for a day, date_from and
   * date_to for a period, nothing for none.
   */
  dates: 'day' | 'period' | 'none';
  /**
   * Shows the choice of a fund and sends the chosen one. Without it the request names no fund.
   */
  isOfFund?: true;
  /**
   * The second argument is the company open in the app, not the fund chosen above the report. The
   * answer is untyped because each path returns another shape, so the compiler does not notice a
   * path paired with the wrong function.
   */
  table(answer: any, openFund: number | null): FundTable;
  tip?: string;
  note?: string;
}

/**
 * The keys are also the values of the report choice and of "report" in the address, so renaming
 * one breaks addresses that were kept. Their order is the order of the choice.
 */
const reports: Readonly<Record<string, Report>> = {
  'balance-sheet-by-fund': {
    ...{ title: 'Balance Sheet by Fund', path: 'balance-sheet-by-fund', dates: 'day', table: balanceByFundTable },
    note: 'Every fund keeps its books in full, so capital assets and long-term liabilities stand here too. The reconciliation to the net position takes them out of the fund balances.',
  },
  'statement-revenues-expenditures': {
    title: 'Revenues, Expenditures and Changes in Fund Balance',
    path: 'statement-revenues-expenditures-changes-fund-balance',
    ...{ dates: 'period', isOfFund: true, table: renderStatementRevExp },
  },
  'combined-statement': {
    title: 'Combined Statement of All Funds',
    path: 'combined-statement-all-funds',
    ...{ dates: 'period', table: renderCombinedStatement, tip: 'combined-statement' },
  },
  'fund-balance-by-classification': {
    title: 'Fund Balance by Classification',
    path: 'fund-balance-by-classification',
    ...{ dates: 'day', table: renderFundBalanceByClassification, tip: 'fund-balance-classification' },
  },
  'budget-vs-actual': {
    ...{ title: 'Budget vs Actual', path: 'budget-vs-actual', dates: 'period', isOfFund: true, isOfBudget: true },
    table: budgetTable,
  },
  'appropriations-ledger': {
    ...{ title: 'Appropriations Ledger', path: 'appropriations-ledger', dates: 'none', isOfFund: true },
    table: appropriationsTable,
  },
  'open-encumbrances': {
    ...{ title: 'Open Encumbrances', path: 'open-encumbrances', dates: 'none', isOfFund: true },
    table: encumbrancesTable,
  },
  'statement-of-net-position': {
    title: 'Government-wide: Net Position',
    path: 'statement-of-net-position',
    ...{ dates: 'day', table: renderStatementOfNetPosition, tip: 'government-wide-statements' },
  },
  'statement-of-activities-gov': {
    title: 'Government-wide: Activities',
    path: 'government-wide-activities',
    ...{ dates: 'period', table: renderGovWideActivities, tip: 'government-wide-statements' },
  },
  reconciliation: {
    title: 'Fund Balances to Net Position',
    path: 'fund-balance-net-position-reconciliation',
    ...{ dates: 'day', table: renderReconciliationSchedule },
    note: 'The first line leaves out capital assets and long-term liabilities, as this schedule asks for. The balance sheet of each fund shows them, since every fund keeps its books in full.',
  },
};

const view = 'government-reports';
/**
 * Outlives the view, so coming back shows the report that was chosen last unless the address names
 * another.
 */
let currentGovReport = 'balance-sheet-by-fund';
/**
 * The table now on screen, for printing and saving. Null while a report loads, after it failed,
 * and for as long as the budget report is shown, which is drawn elsewhere.
 */
let shown: ReportTable | null = null;

vxUi.injectStyles();
mountView(view, {
  actions: html`<button type="button" class="btn btn-quiet" aria-haspopup="menu" @click=${openDownloads}>${icon('download')}Download</button>
    <button type="button" class="btn" @click=${() => printReport(shownTable)}>${icon('print')}Print</button>`,
  filters: html`<select class="form-select" id="govReportSelect" aria-label="Report"
      @change=${(event: Event) => switchGovernmentReport((event.target as HTMLSelectElement).value)}>${Object.entries(
        reports,
      ).map(([key, { title }]) => html`<option value=${key}>${title}</option>`)}</select>
    <span id="govFundSelectorField"><select class="form-select" id="govReportFundSelect" aria-label="Fund" @change=${rerunGovernmentReport}></select></span>
    <span class="date-range" id="govDateRangeFields"><input class="form-input" type="date" id="govDateFrom" aria-label="From" @change=${rerunGovernmentReport}>
      <span>to</span><input class="form-input" type="date" id="govDateTo" aria-label="To" @change=${rerunGovernmentReport}></span>
    <span id="govAsOfField"><input class="form-input" type="date" id="govAsOf" aria-label="As of" @change=${rerunGovernmentReport}></span>`,
  body: html`<article class="report vx-scrolls" id="governmentReportOutput"></article>`,
});
registerView(view, {
  async onShow(_, place) {
    // A name that is not in the list is ignored, and the previous report stays chosen.
    if (place?.report && place.report in reports) currentGovReport = place.report;
    const today = todayLocal();
    // The period runs from the start of the current fiscal year to today: for a year ending with
    // December and a today of 2025-05-10, from 2025-01-01 to 2025-05-10. This happens at each
    // showing, so dates typed earlier are replaced.
    field('govDateFrom').value = fiscalYearContaining(today, state.company?.fiscal_year_end).start;
    for (const id of ['govDateTo', 'govAsOf']) field(id).value = today;
    // Awaited before the report is drawn, because the request reads the chosen fund from this
    // field.
    await populateGovFundSelector();
    await switchGovernmentReport(currentGovReport);
  },
});

export const showGovernmentReportsView = (): Promise<void> => showContent(view);

/**
 * The one way to change the report, from the choice as well as from the address. The current key
 * is set first, since updateGovDateFields reads it, and the fields are settled before the
 * rendering reads their values.
 */
export async function switchGovernmentReport(reportKey: string): Promise<void> {
  if (!(reportKey in reports)) return;
  currentGovReport = reportKey;
  notePlace(view, { report: reportKey });
  // Changes nothing when the user picked the report here, but is needed when the address did.
  field('govReportSelect').value = reportKey;
  updateGovDateFields();
  await renderGovernmentReport(reportKey);
}

/**
 * Hides the fields that the current report does not use. They keep their values, so a period typed
 * for one report still stands when the next one asks for a period.
 */
export function updateGovDateFields(): void {
  const { dates, isOfFund } = reports[currentGovReport]!;
  const show = (id: string, isShown: boolean) => document.getElementById(id)!.classList.toggle('hidden', !isShown);
  show('govDateRangeFields', dates === 'period');
  show('govAsOfField', dates === 'day');
  show('govFundSelectorField', isOfFund === true);
}

/** Whoever has no part in the group still sees the fund that is open. */
export async function populateGovFundSelector(): Promise<void> {
  const select = document.getElementById('govReportFundSelect')!;
  // A refused list becomes null and leads to the single choice "(current fund)". Its value is
  // empty, so no fund_id is sent. Other errors are passed on.
  const list = await request<FundList>('GET', '/api/funds').catch((error) => {
    if (error instanceof RequestError) return null;
    throw error;
  });
  draw(
    select,
    list
      ? list.funds.map(
          (fund) =>
            html`<option value=${fund.company_id} ?selected=${fund.company_id === state.companyId}>${fund.name}</option>`,
        )
      : html`<option value="">(current fund)</option>`,
  );
}

/**
 * Serves as the change handler of the fund and date fields, and so takes no notice of the event.
 */
export function rerunGovernmentReport(): Promise<void> {
  return renderGovernmentReport(currentGovReport);
}

/**
 * Draws one report into the output. A refused request ends as a message there, while an unknown
 * key does nothing.
 */
export async function renderGovernmentReport(reportKey: string): Promise<void> {
  const output = document.getElementById('governmentReportOutput');
  const report = reports[reportKey];
  if (!output || !report) return;
  // Cleared before the request, so that printing during the load or after a failure cannot pick up
  // the previous report.
  shown = null;
  // The budget report has its own renderer, which gets the element and the field values. It
  // returns before shown is set, so printing it or saving it as PDF fetches the table through
  // readTable.
  if (report.isOfBudget) {
    const [dateFrom, dateTo] = ['govDateFrom', 'govDateTo'].map((id) => field(id).value);
    return renderBudgetVsActualReport(output, { fundId: field('govReportFundSelect').value, dateFrom, dateTo });
  }
  try {
    const table = await latest(output, readTable(report));
    if (!table) return;
    shown = table;
    // Four columns or more get the wide layout; three do not.
    output.classList.toggle('vx-wide', table.columns.length > 3);
    draw(output, tableTemplate(table, report));
    activateHelpTips(output);
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    draw(output, vxUi.err(error.message || 'Failed to load report'));
  }
}

/** As the fields above it ask for it. */
async function readTable({ path, dates, isOfFund, table }: Report): Promise<ReportTable> {
  const valueIn = (id: string) => field(id).value;
  // Empty for a report of the whole government, even if a fund was chosen for an earlier report.
  const fundId = isOfFund ? valueIn('govReportFundSelect') : '';
  // The kind of dates picks one of three sets of parameters.
  const days: Record<string, string> = {
    day: { as_of: valueIn('govAsOf') },
    period: { date_from: valueIn('govDateFrom'), date_to: valueIn('govDateTo') },
    none: {},
  }[dates];
  // Spreading an empty string adds nothing, so fund_id is absent rather than blank. For fund 7 and
  // the year 2025 the query is fund_id=7&date_from=2025-01-01&date_to=2025-12-31.
  const asked = new URLSearchParams({ ...(fundId && { fund_id: fundId }), ...days });
  return { basis: null, filters: [], ...table(await request('GET', `/api/reports/${path}?${asked}`), state.companyId) };
}

/**
 * Handed over as a function, so the table is looked up at the click and not when the buttons are
 * drawn. When none is on screen, it is fetched as the fields now ask for it.
 */
const shownTable = (): ReportTable | Promise<ReportTable> => shown ?? readTable(reports[currentGovReport]!);

function openDownloads({ currentTarget }: Event): void {
  // Read when the menu opens, to settle which export its CSV entry uses.
  const { isOfBudget } = reports[currentGovReport]!;
  openRowMenu(currentTarget as HTMLElement, [
    { text: 'PDF', icon: 'print', run: () => saveReportPdf(shownTable) },
    {
      text: 'CSV for spreadsheets',
      icon: 'columns',
      // The budget report is exported by the module that drew it, the others from their table.
      run: () => (isOfBudget ? exportBvaCsv() : saveReportCsv(shownTable)),
    },
  ]);
}
