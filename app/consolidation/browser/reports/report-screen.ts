// Reports over several companies at once. All of them share one line of fields; a posted run takes the business between the
// companies out of the first three.
import { addStyles, draw, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { openRowMenu } from '../../../frame/browser/records/row-menu.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { mountView, registerView } from '../../../frame/browser/view.ts';
import { attachDatePresetDropdown, fillPeriod } from '../../../reports/browser/date-preset-fields.ts';
import { PaperRefusal, printReport, saveReportCsv, saveReportPdf } from '../../../reports/browser/report-files.ts';
import { reportTemplate } from '../../../reports/browser/report-rows.ts';
import { describeTable, type ReportTable } from '../../../reports/common/report-table.ts';
import {
  clientSummaryTable,
  combinedTrialBalanceTable,
  companyComparisonTable,
  comparativeIncomeTables,
  consolidatedBalanceTable,
  consolidatedIncomeTable,
  type Eliminations,
  joinTables,
} from '../../common/consolidated-tables.ts';
import type { ConsolidationGroup } from '../../common/groups.ts';
import { type AccountElimination, type ListedRun, outdatedSentence, type RunDetail } from '../../common/runs.ts';
import { periodOf } from '../runs/run-words.ts';
import styles from './report-screen.css' with { type: 'text' };

/**
 * Draws one of six reports into a shared view and redraws it when a date, a company or the run
 * changes. load reads the fields, asks the server for the figures and, where the kind allows it,
 * for the run's eliminations, then turns both into tables that showTables draws. Two variables
 * carry the state: shown is the kind that reload repeats, and tables is what printing and
 * downloads take. The chosen run steers the other fields: it sets the dates and limits the
 * companies, and dates that leave its period drop it again.
 */
interface Kind {
  title: string;
  /**
   * Serves twice: as the end of the request's address and as the tab's data-report, by which load
   * finds the tab to mark as selected.
   */
  path: string;
  /** Which dates it is asked for. */
  dates: 'period' | 'day' | 'none';
  /** Whether a run's eliminations belong into it. */
  isConsolidated?: true;
  /** Several tables stand beside each other. */
  tables(answer: any, eliminations: Eliminations): ReportTable[];
}

const kinds: Kind[] = [
  {
    ...{ title: 'Income Statement', path: 'consolidated/income-statement', dates: 'period', isConsolidated: true },
    tables: (answer, eliminations) => [consolidatedIncomeTable(answer, eliminations)],
  },
  {
    ...{ title: 'Balance Sheet', path: 'consolidated/balance-sheet', dates: 'day', isConsolidated: true },
    tables: (answer, eliminations) => [consolidatedBalanceTable(answer, eliminations)],
  },
  {
    ...{ title: 'Trial Balance', path: 'consolidated/trial-balance', dates: 'day', isConsolidated: true },
    tables: (answer, eliminations) => [combinedTrialBalanceTable(answer, eliminations)],
  },
  {
    ...{ title: 'Comparative P&L', path: 'consolidated/comparative-pl', dates: 'period' },
    tables: comparativeIncomeTables,
  },
  {
    ...{ title: 'Client Summary', path: 'consolidated/client-summary', dates: 'none' },
    tables: (answer) => [clientSummaryTable(answer)],
  },
  {
    ...{ title: 'Comparison', path: 'multi-company-comparison', dates: 'period' },
    tables: (answer) => [companyComparisonTable(answer)],
  },
];
/**
 * Taken apart by position, so the names must follow the order of kinds, which is also the order of
 * the tabs. The cast tells the type checker that there are six; it checks nothing at run time.
 */
const [income, balance, trial, comparative, clients, comparison] = kinds as [Kind, Kind, Kind, Kind, Kind, Kind];

/**
 * Each of these also makes its report the one that later changes of the fields reload.
 */
export const loadConsolidatedIncomeStatement = () => load(income);
export const loadConsolidatedBalanceSheet = () => load(balance);
export const loadCombinedTrialBalance = () => load(trial);
export const loadComparativePL = () => load(comparative);
export const loadClientSummary = () => load(clients);
export const loadMultiCompanyComparison = () => load(comparison);

let shown = income;
/**
 * Set by showTables alone, so that paper and files carry what is on the screen.
 */
let tables: ReportTable[] = [];

addStyles(styles);
// Has to be mounted before the preset dropdown and the date listeners below, which find its fields
// by id. withoutRun is called while this is built, which works because function declarations are
// hoisted; printConsolidatedReport is a const further down and is therefore wrapped in an arrow
// that runs on the click.
mountView('consolidated-reports', {
  parent: 'consolidation',
  actions: html`<button type="button" class="btn btn-quiet" aria-haspopup="menu" @click=${openDownloads}>${icon('download')}Download</button>
    <button type="button" class="btn" @click=${() => printConsolidatedReport()}>${icon('print')}Print Report</button>`,
  filters: html`<span id="consolidatedPreset"></span>
    <span class="date-range"><input class="form-input" type="date" id="consolidatedStartDate" aria-label="From">
      <span>to</span><input class="form-input" type="date" id="consolidatedEndDate" aria-label="To"></span>
    <select class="form-select" id="consolidatedRunSelect" aria-label="Consolidation run"
      @change=${onConsolidatedRunPick}><option value="">${withoutRun()}</option></select>`,
  tabs: kinds.map(
    (kind) =>
      html`<button type="button" class="tab" role="tab" data-report=${kind.path} @click=${() => load(kind)}>${kind.title}</button>`,
  ),
  body: html`<fieldset class="toolbar" id="consolidatedCompanies" aria-label="Companies" @change=${reload}></fieldset>
    <div class="consolidated-report" id="consolidatedReport"></div>`,
});
attachDatePresetDropdown({
  containerId: 'consolidatedPreset',
  fromInputId: 'consolidatedStartDate',
  toInputId: 'consolidatedEndDate',
  initialPreset: 'year_to_date',
  onChange: () => onDatesChange(),
});
for (const id of ['consolidatedStartDate', 'consolidatedEndDate']) field(id).addEventListener('change', onDatesChange);

registerView('consolidated-reports', {
  async onShow() {
    // The order counts: the run picker ticks and locks the boxes drawn here, and load reads both
    // the boxes and the run.
    await drawCompanies();
    await populateConsolidatedRunPicker();
    await load(shown);
  },
});

function boxes(): HTMLInputElement[] {
  return [...document.querySelectorAll<HTMLInputElement>('.company-select-checkbox')];
}

/**
 * A locked box doesn't count, whatever its tick says.
 */
function getSelectedCompaniesForConsolidation(): number[] {
  return boxes().flatMap((box) => (box.checked && !box.disabled ? [Number(box.value)] : []));
}

/** What was ticked stays so; at first all are. */
async function drawCompanies(): Promise<void> {
  const { companies } = await request<{ companies: { id: number; name: string }[] }>('GET', '/api/companies');
  // Read before the boxes are drawn anew. If 3 was ticked and 5 was not, both stay so, and a
  // company 8 that had no box yet starts ticked.
  const before = new Map(boxes().map((box) => [Number(box.value), box.checked]));
  draw(
    field('consolidatedCompanies'),
    companies.map(
      ({ id, name }) => html`<label class="checkbox"><input type="checkbox" class="company-select-checkbox" value=${id}
        ?checked=${before.get(id) ?? true}> ${name}</label>`,
    ),
  );
}

/** Whoever has changed a field sees the report follow; who has unticked all companies isn't told off for it. */
function reload(): void {
  if (getSelectedCompaniesForConsolidation().length > 0) void load(shown).catch(showFailure);
  else showTables([]);
}

/** What a run eliminates was billed in its own period: other dates are shown without it. */
function onDatesChange(): void {
  // The option for no run carries no dates, so start is undefined and the report just follows. For
  // a run from 2024-01-01 to 2024-03-31, moving the end to 2024-02-29 breaks the match and drops
  // the run.
  const { start, end } = chosenRun().dataset;
  const isOfRun = field('consolidatedStartDate').value === start && field('consolidatedEndDate').value === end;
  if (!start || isOfRun) {
    reload();
    return;
  }
  // Emptied first, so that onConsolidatedRunPick finds the option without dates: it then leaves
  // the typed dates alone, unlocks the boxes and reloads. It is called by hand because a value set
  // by script fires no change event.
  field('consolidatedRunSelect').value = '';
  showNotice('A run eliminates only what was billed in its own period. These dates are shown without it.', 'info');
  onConsolidatedRunPick();
}

async function load(kind: Kind): Promise<void> {
  // Set before the check for companies, so the picked report is the one that appears once a
  // company is ticked.
  shown = kind;
  const asking = askFor(field('consolidatedReport'));
  for (const tab of document.querySelectorAll<HTMLElement>('#consolidatedReportsContent .tab'))
    tab.ariaSelected = String(tab.dataset.report === kind.path);
  const companyIds = getSelectedCompaniesForConsolidation();
  if (companyIds.length === 0) {
    showNotice('Please select at least one company', 'warning');
    return;
  }
  // The other kinds ignore a chosen run: no eliminations are asked for and no accounting method is
  // sent.
  const runId = kind.isConsolidated ? field('consolidatedRunSelect').value : '';
  const [startDate, endDate] = ['Start', 'End'].map((end) => field(`consolidated${end}Date`).value || null);
  // For fields reading 2024-01-01 and 2024-03-31, a period sends both, a day sends only 2024-03-31
  // as asOfDate, and none sends neither. An empty field goes out as null.
  const dates = { period: { startDate, endDate }, day: { asOfDate: endDate }, none: {} }[kind.dates];
  // Receivables and payables, which a run eliminates, are only known on the accrual basis.
  const body = { companyIds, ...dates, ...(runId && { accountingMethod: 'accrual' }) };
  try {
    // Both are asked at the same time. The eliminations turn their own failure into null, so only
    // the report's request can make the pair fail.
    const reading = Promise.all([
      request('POST', `/api/reports/${kind.path}`, body),
      runId ? fetchEliminationsForSelectedRun(runId, companyIds) : null,
    ]);
    const answers = await asking.answer(reading);
    // The pair is spread into the answer and the eliminations that tables expects. Without answers
    // the screen stays as it is.
    if (answers) showTables(kind.tables(...answers));
  } catch (error) {
    if (isAborted(error)) return;
    // Figures of the former report must not stay under the newly selected tab; with tables empty,
    // printing refuses too.
    showTables([]);
    showFailure(error, 'Failed to generate report: ');
  }
}

/** Without them the report is still worth seeing. */
async function fetchEliminationsForSelectedRun(
  runId: string,
  companyIds: readonly number[],
): Promise<AccountElimination[] | null> {
  try {
    // An array in a template is joined with commas, so companies 3 and 5 become companyIds=3,5.
    return await request('GET', `/api/consolidation-runs/${runId}/eliminations-by-account?companyIds=${companyIds}`);
  } catch (error) {
    if (!isAborted(error)) showNotice('Failed to load eliminations for selected run', 'error');
    return null;
  }
}

function showTables(drawn: ReportTable[]): void {
  tables = drawn;
  drawInPlace(field('consolidatedReport'), drawn.length > 0 ? drawn.map(tableTemplate) : nothing);
}

/** Figures of several companies open no register. */
const withoutActions = {
  openFigure: () => undefined,
  openRow: () => undefined,
  isOpen: () => false,
  isUnfolded: () => undefined,
};

const tableTemplate = (table: ReportTable): TemplateResult =>
  html`<article class="report"><header><h2>${table.title}</h2><p>${describeTable(table)}</p></header>${reportTemplate(table, withoutActions)}</article>`;

/**
 * Handed over as a function and not as its result, so the tables are joined only when a print or
 * download asks for them, and the refusal is thrown inside that call.
 */
function wholeReport(): ReportTable {
  if (tables.length === 0) throw new PaperRefusal('Please generate the report first');
  return joinTables(shown.title, tables);
}

export const printConsolidatedReport = () => printReport(wholeReport);
export const exportComparisonToExcel = () => saveReportCsv(wholeReport);

function openDownloads({ currentTarget }: Event): void {
  // currentTarget is the button itself, even when the click landed on the icon within it.
  openRowMenu(currentTarget as HTMLElement, [
    { text: 'PDF', icon: 'print', run: () => saveReportPdf(wholeReport) },
    { text: 'CSV for spreadsheets', icon: 'columns', run: exportComparisonToExcel },
  ]);
}

function withoutRun(): string {
  return '— None (roll-up only, no eliminations) —';
}

/** Only posted runs can be chosen; those that wait for it are named, so that nobody looks for them. */
export async function populateConsolidatedRunPicker(): Promise<void> {
  const groups = await request<ConsolidationGroup[]>('GET', '/api/consolidation-groups').catch(() => null);
  // What was offered before stays when the groups can't be read.
  if (groups) await offerRuns(groups);
  // Runs even when the groups couldn't be read, because the boxes may just have been redrawn and
  // the run still chosen limits them.
  tickCompaniesOfRun();
}

async function offerRuns(groups: readonly ConsolidationGroup[]): Promise<void> {
  const select = field('consolidatedRunSelect');
  // A group whose runs can't be read counts as having none and drops out of the list, while the
  // others stay. Promise.all keeps the order, so runs[index] belongs to groups[index].
  const runs = await Promise.all(
    groups.map(({ id }) => request<ListedRun[]>('GET', `/api/consolidation-runs?groupId=${id}`).catch(() => [])),
  );
  // Read after the waiting, so a run picked in the meantime is kept.
  const chosen = select.value;
  draw(select, [
    html`<option value="">${withoutRun()}</option>`,
    ...groups.map((group, index) => groupTemplate(group, runs[index]!)),
  ]);
  // A value without an option leaves nothing selected, and chosenRun would then have no option to
  // return. The check below tests the empty value first and falls back to the option for no run. A
  // disabled option can still be selected by script, hence the second half of the check.
  select.value = chosen;
  // It may be gone or no longer posted by now.
  if (!select.value || chosenRun().disabled) select.value = '';
}

function groupTemplate({ name, members }: ConsolidationGroup, runs: readonly ListedRun[]) {
  const usable = runs.filter(({ status }) => status === 'posted' || status === 'locked');
  const pending = runs.filter(({ status }) => status === 'scanned');
  if (usable.length + pending.length === 0) return nothing;
  // Goes into data-members as text such as 3,5, which tickCompaniesOfRun splits again.
  const companyIds = members.map((member) => member.company_id).join(',');
  return html`<optgroup label=${name}>${usable.map(
    (run) =>
      html`<option value=${run.id} data-members=${companyIds} data-start=${run.period_start} data-end=${run.period_end}>${periodOf(run)} · Posted (${run.pair_count} pairs)</option>`,
  )}${pending.map(
    (run) => html`<option value=${run.id} disabled>${periodOf(run)} · Scanned — must be posted to use</option>`,
  )}</optgroup>`;
}

function chosenRun(): HTMLOptionElement {
  return (document.getElementById('consolidatedRunSelect') as HTMLSelectElement).selectedOptions[0]!;
}

/** A run belongs to its period. */
export function onConsolidatedRunPick(): void {
  const { start, end } = chosenRun().dataset;
  if (start && end) {
    // The preset gives way to custom before the run's own dates are written. Writing them fires no
    // change event, so onDatesChange stays out of it and the reload at the end covers both fields.
    fillPeriod('consolidatedPreset', 'custom');
    field('consolidatedStartDate').value = start;
    field('consolidatedEndDate').value = end;
    // Not waited for: the report loads meanwhile, and a failure here only shows a notice.
    void warnOfOutdated(chosenRun().value).catch(showFailure);
  }
  // Before reload, which reads the ticks.
  tickCompaniesOfRun();
  reload();
}

async function warnOfOutdated(runId: string): Promise<void> {
  const run = await request<RunDetail>('GET', `/api/consolidation-runs/${runId}`);
  if (run.is_outdated) showNotice(outdatedSentence, 'warning');
}

/** The companies of its group are ticked, and no others can be. */
function tickCompaniesOfRun(): void {
  // Undefined without a run: every box is unlocked and keeps its tick. For members 3 and 5 among
  // boxes 3, 5 and 8, the first two are ticked, even if they were unticked before, and 8 is
  // unticked and locked. Dropping the run later unlocks 8 but doesn't tick it.
  const members = chosenRun().dataset.members?.split(',');
  for (const box of boxes()) {
    box.disabled = members !== undefined && !members.includes(box.value);
    if (members) box.checked = !box.disabled;
  }
}
