// The Reports view: the list of all reports, and the one that somebody has opened, with the entries behind its figures.
import { notePlace, type Place, placeOfAddress, viewAddress } from '../../frame/browser/address.ts';
import { addStyles, draw, drawInPlace, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { findOwner } from '../../frame/browser/entries.ts';
import { figure } from '../../frame/browser/figures.ts';
import { icon } from '../../frame/browser/icons.ts';
import { askFor, latest } from '../../frame/browser/latest.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { requireCompanySelection } from '../../frame/browser/main-app/company-switch.ts';
import { openModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import { openRowMenu } from '../../frame/browser/records/row-menu.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { currentView, mountView, nameRecord, registerView, showContent } from '../../frame/browser/view.ts';
import { toCents } from '../../frame/common/money.ts';
import {
  loadTrackingSettings,
  onTrackingSettings,
  trackedKinds,
} from '../../ledger/browser/dimensions/class-location-fields.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import { openAccountRegister } from '../../ledger/browser/register/register.ts';
import { editTransaction } from '../../ledger/browser/transactions/transaction-editing.ts';
import { describeTable, isEmptyTable, type ReportRow, type ReportTable } from '../common/report-table.ts';
import { type Figure, showEntries } from './figure-entries.ts';
import type { ReadReport, Report, ReportPart } from './kinds/report-kind.ts';
import { openMemorizeReportModal, setActiveMemorizableReport } from './memorize-form.ts';
import { loadMemorizedReports, reportRunners } from './memorized-list.ts';
import {
  applyStandardReportConfig,
  captureStandardReportConfig,
  chosenPreset,
  fillFilterFields,
  hasWholeDates,
  readBar,
  readDrawing,
  reportBar,
  restoreBar,
  showBarFor,
  startBar,
} from './report-bar.ts';
import { printReport, saveBoardPdf, saveLedgerPdf, saveReportCsv, saveReportPdf } from './report-files.ts';
import { findReport, loadReport, reportGroups } from './report-list.ts';
import { reportTemplate } from './report-rows.ts';
import styles from './reports.css' with { type: 'text' };

/**
 * Holds all that a redraw needs, so folding and layout changes work without a new run. Each
 * successful run puts a fresh object in its place. Code that waits for an answer keeps the old
 * object and compares it with shown, to notice that the answer belongs to a report that is gone.
 */
interface ShownReport {
  kind: Report;
  /**
   * What the line of filters said when the figures were read. Entries and the ledger's PDF go by
   * this, even if the fields have been changed since.
   */
  query: URLSearchParams;
  read: ReadReport;
  table: ReportTable;
  /** What was read on below the table, and below its rows. */
  more: ReportRow[];
  /**
   * Reads the next part below the table. While it is null, no "Show more" button is drawn under
   * the rows.
   */
  next: ReportPart['next'];
  /**
   * By account id: the rows read so far below that account, and how to read on from there. An
   * account that is closed has no entry.
   */
  unfolded: Map<number, ReportPart>;
  /** Sections of which only the name is shown. */
  folded: Set<string>;
}

/**
 * Null means that the list of reports is on screen. It is set before the figures arrive, so a kind
 * can be chosen while shown is still null.
 */
let kind: Report | null = null;
/** Fields of the report's own stand in its place. */
let isInSetup = false;
/**
 * Stays null until the first answer of the chosen kind is drawn. A later run that fails leaves it
 * alone, and the earlier figures remain usable.
 */
let shown: ShownReport | null = null;
/**
 * The row is compared by identity. A newly drawn table has new row objects, so this must be
 * cleared whenever the table is replaced.
 */
let openFigure: { row: ReportRow; column: number } | null = null;
const reports = reportGroups().flatMap(([, group]) => group);
/** Those that have fields of their own instead of the line of filters are memorized by these names. */
const typesOfOwn: Readonly<Record<string, string>> = {
  'custom-report': 'custom_builder',
  'trend-analysis': 'trend_analysis',
};
/** The last answer of each kind, which papers for directors and lenders are made of. */
const answers = new Map<string, unknown>();

addStyles(styles);
/**
 * The section has to be mounted before showParts and offerTrackedReports run below, as both look
 * up elements inside it.
 */
const section = mountView('reports', {
  parent: 'reports',
  // The list appears at once, and the memorized reports follow when their promise is done.
  openParent: () => {
    showList();
    return loadMemorizedReports();
  },
  actions: html`<button type="button" class="btn btn-quiet" id="changeReportSetup" @click=${() => showSetup(true)}>${icon('edit')}Change selection</button>
    <button type="button" class="btn btn-quiet" id="memorizeReport" @click=${() => openMemorizeReportModal()}>${icon('star')}Memorize</button>
    <button type="button" class="btn btn-quiet" id="refreshReport" @click=${() => refreshCurrentReport()}>${icon('repeat')}Refresh</button>
    <button type="button" class="btn btn-quiet" id="downloadReport" aria-haspopup="menu" @click=${openDownloads}>${icon('download')}Download</button>
    <button type="button" class="btn" id="printReport" @click=${() => printCurrentReport()}>${icon('print')}Print</button>`,
  filters: reportBar({ onChange: () => runIfComplete(), onRedraw: () => drawAnew() }),
  body: html`<div class="report-list" id="reportList"><section class="hidden" id="memorizedReportsList"></section>${reportGroups().map(groupTemplate)}
      <section><h2>Data</h2><button type="button" class="btn" @click=${() => openModal('dataExportModal')}>${icon('download')}Export data</button></section></div>
    <div id="reportSetup"></div>
    <div class="with-drill" id="openReport"><article class="report" id="reportDisplayArea"></article>
      <aside class="drill-panel hidden" id="figureEntries"></aside></div>`,
});
startBar();
// With kind still null, this shows the list and hides the toolbar, the filters and the report.
showParts();

// Listens for later changes, and the call below applies what is known by now. Without that call,
// the links by class and location would all stay visible until the first change.
onTrackingSettings(offerTrackedReports);
offerTrackedReports();

registerView('reports', {
  // An address without a known report leads to the list. Otherwise the line of filters is restored
  // first and the report opened second, because its run reads those filters.
  async onShow(_options, given) {
    const asking = askFor(section);
    const place = given ?? placeOfAddress();
    const named = findReport(place?.report);
    if (!named) {
      showList();
      await Promise.all([loadMemorizedReports(), loadTrackingSettings()]);
      return;
    }
    // True when the same report already has figures on screen, not merely when it was chosen.
    const isOpen = kind?.key === named.key && shown !== null;
    // A report with fields of its own is left as it stands, so returning to it does not open its
    // setup again.
    if (isOpen && kind?.setup) return;
    // Coming back to an open report without a given place keeps what is set in the filters. A
    // given place, or a report that is not open yet, overwrites them.
    if (given || !isOpen) await restoreBar(place!);
    // Restoring can take a while. If the view was asked for something else meanwhile, that later
    // request wins.
    if (asking.isLatest()) await openReport(named.key);
  },
});
// Answers are kept beyond the report on screen, so they must go too. Otherwise a board paper could
// be made with the figures of the company before.
onCompanyChanged(() => {
  forgetReport();
  answers.clear();
});
/**
 * While somebody is choosing in a setup, new bookings do not start a run. Another view being in
 * front stops it as well.
 */
const runAgain = () => {
  if (currentView() === 'reports' && !isInSetup) void runIfComplete();
};
onJournalChanged(runAgain);
// Among the reports, a change in the list of accounts reruns just the chart of accounts, and that
// once it has been drawn.
accountList.onChange(() => {
  if (kind?.key === 'chart-of-accounts' && shown) runAgain();
});
// Gives each kind a runner under its memorized name, so that a stored configuration can be turned
// back into a report.
for (const { key } of reports) {
  reportRunners.set(typeOf(key), async (config) => {
    const { setup } = await loadReport(key);
    if (setup) {
      // The fields must be open before the stored values can be put into them, and runSetup then
      // takes those values as if they had been chosen by hand.
      await openReport(key);
      setup.restore(config);
      await runSetup();
      return;
    }
    // The filters are set before the report opens, since opening it runs it with them.
    await applyStandardReportConfig(config);
    // A stored 'ar-aging' with isDetailed opens 'ar-aging-detail'. Where no such detail report is
    // known, the plain one opens.
    await openReport(config.isDetailed && findReport(`${key}-detail`) ? `${key}-detail` : key);
  });
}
// The functions look up the answer when they are called, so they give the latest one, or null
// before the first. 'comparison' is no report opened by that key here: run stores answers with a
// compareMode under it.
for (const [name, key] of Object.entries({
  currentIncomeStatementData: 'income-statement',
  currentBalanceSheetData: 'balance-sheet',
  currentCashFlowData: 'cash-flow',
  currentComparativeReportData: 'comparison',
  currentCustomerReportData: 'customer-transactions',
  currentVendorReportData: 'vendor-transactions',
}))
  publishValue(name, () => answers.get(key) ?? null);

/** Draws a report with what stands in the line of filters. It resolves when the report is there, or its refusal is. */
export async function openReport(key: string): Promise<void> {
  // When nothing comes back, the call ends before the kind, the filters or the address are
  // touched.
  const chosen = await latest(displayArea(), loadReport(key));
  if (!chosen) return;
  if (!requireCompanySelection(chosen.words?.name ?? `${chosen.title.toLowerCase()} report`)) return;
  // Another report clears the area at once. The same key keeps its figures until new ones arrive,
  // and run can then carry its closed sections over.
  if (kind?.key !== key) forgetReport();
  kind = chosen;
  showBarFor(chosen);
  // Nothing is run yet on this path. The setup receives runSetup and calls for the figures once
  // its fields are filled.
  if (chosen.setup) {
    noteReport({ report: chosen.key });
    await chosen.setup.open(document.getElementById('reportSetup')!, runSetup);
    // While the setup was opening, another report may have been chosen, and its parts must not be
    // hidden by this one.
    if (kind === chosen) showSetup(true);
    return;
  }
  showSetup(false);
  // This is not awaited, so the figures need not wait for the choices in the filters. A failure is
  // shown by itself and does not stop the run.
  if (chosen.isFiltered) void fillFilterFields().catch(showFailure);
  await run();
}

function showSetup(isVisible: boolean): void {
  isInSetup = isVisible;
  showParts();
}

/**
 * When take returns something falsy, no run starts and the setup stays as it is.
 */
async function runSetup(): Promise<void> {
  if (kind?.setup?.take()) await run();
}

/** Board packs know an aging and its details as one report. The settings tell which of them was memorized. */
const isAgingDetail = ({ key }: Report): boolean => key.endsWith('-aging-detail');

/** Memorized reports name their kind as board packs read it: 'standard:income_statement'. */
function typeOf(key: string): string {
  // 'income-statement' becomes 'standard:income_statement', while 'trend-analysis' is found in the
  // table above and becomes 'trend_analysis' without a prefix.
  return typesOfOwn[key] ?? `standard:${key.replaceAll('-', '_')}`;
}

/** Has the server compute the figures once more. */
export async function refreshCurrentReport(): Promise<void> {
  // A failure here is swallowed on purpose of the next line: the report is read again even if the
  // server could not drop its stored figures.
  await request('POST', '/api/reports/invalidate-cache').catch(() => {});
  await runIfComplete();
}

const boardKinds = ['income-statement', 'balance-sheet', 'cash-flow'];

function openDownloads({ currentTarget }: Event): void {
  // A comparison is left out because its answer is stored under 'comparison'. The board paper is
  // looked up by the report's key and would show an earlier answer with a single period.
  const isForBoards = shown && boardKinds.includes(shown.kind.key) && !isComparison();
  openRowMenu(currentTarget as HTMLElement, [
    { text: 'PDF', icon: 'print', run: saveCurrentReportPdf },
    { text: 'CSV for spreadsheets', icon: 'columns', run: saveCurrentReportCsv },
    ...(isForBoards
      ? [{ text: 'Board-ready PDF', icon: 'people' as const, run: () => exportBoardReadyPDF(shown!.kind.key) }]
      : []),
  ]);
}

/** For directors and lenders: the statement that was last on screen, with a few sentences about it. */
export async function exportBoardReadyPDF(reportType: string): Promise<void> {
  // Looks in the stored answers and not at the screen, so this also works after the reader has
  // gone on to another report or to the list.
  const data = answers.get(reportType) as Record<string, string> | undefined;
  if (data) await saveBoardPdf(reportType, data);
  else showNotice('Please generate the report first', 'error');
}

/** Nothing leaves the page before a report is on screen. */
function isReportThere(): boolean {
  if (shown) return true;
  // With no report chosen the sentence reads "Please generate the report first". A report's own
  // wording for this goes before the general one, and is shown as a warning.
  const { title = 'report', words } = kind ?? {};
  if (words?.missing) showNotice(words.missing, 'warning');
  else showNotice(`Please generate the ${title} first`, 'error');
  return false;
}

export async function printCurrentReport(): Promise<void> {
  // The function itself is handed over, not its result, so the whole table is read while the paper
  // is being made.
  if (isReportThere()) await printReport(wholeTable, kind?.words?.noPaper);
}

export async function saveCurrentReportPdf(): Promise<void> {
  if (!isReportThere()) return;
  // A ledger is saved from its key, its query and the filter texts. Other reports hand over their
  // finished table.
  if (!shown!.read.isLedger) {
    await saveReportPdf(wholeTable);
    return;
  }
  const { kind: ledger, query } = shown!;
  const { filters = [] } = readDrawing();
  await saveLedgerPdf({ report: ledger.key, query: Object.fromEntries(query), filters });
}

/**
 * Goes by the query of the report on screen. A comparison that was chosen but not yet drawn does
 * not count.
 */
export const isComparison = (): boolean => shown?.query.has('compareMode') ?? false;

export async function saveCurrentReportCsv(): Promise<void> {
  if (isReportThere()) await saveReportCsv(wholeTable, isComparison() ? 'Comparison' : 'Report');
}

/** The last answer of that kind is on screen, and papers can be made of it. */
export const isShown = (key: string): boolean => shown?.kind.key === key;

/**
 * The kind is cleared first, since showParts, called through showSetup, decides by it what to
 * show. The empty place then takes the report out of the address.
 */
function showList(): void {
  kind = null;
  forgetReport();
  showSetup(false);
  noteReport({});
}

/** Back leads to the list of reports, or to the report before, whatever was set in this one. */
function noteReport(place: Place): void {
  // The last argument is true when the report differs from the one in the address. Going from the
  // list to a balance sheet gives true, new dates within that balance sheet give false.
  notePlace('reports', place, placeOfAddress()?.report !== place.report);
}

function showParts(): void {
  // The class says the opposite of the argument, hence the negation. A selector that matches
  // nothing throws.
  const toggle = (selector: string, isVisible: boolean) =>
    section.querySelector(selector)!.classList.toggle('hidden', !isVisible);
  toggle('.parent-view', kind !== null);
  // Printing, downloading and the figures make way while the fields of a setup are on screen.
  for (const part of ['.content-header > .toolbar', '#openReport']) toggle(part, kind !== null && !isInSetup);
  toggle('.filters', kind !== null && !kind.setup);
  // Without a kind the expression is undefined as well, so the button is hidden on the list too.
  toggle('#changeReportSetup', kind?.setup !== undefined);
  toggle('#reportSetup', isInSetup);
  toggle('#reportList', kind === null);
  nameRecord('reports', kind?.title ?? 'Reports');
}

function forgetReport(): void {
  // Asking without using the result makes earlier requests for this area outdated. A late answer
  // can then not draw into the area that is emptied here.
  askFor(displayArea());
  shown = null;
  closeEntries();
  // The outdated run no longer removes its busy mark, as it checks isLatest first. So it has to be
  // removed here.
  displayArea().ariaBusy = null;
  drawInPlace(displayArea(), nothing);
}

async function runIfComplete(): Promise<void> {
  // With dates still incomplete nothing happens, and the figures on screen stay.
  if (kind && hasWholeDates(kind)) await run();
}

async function run(): Promise<void> {
  // Kept for the whole run, because kind can change while the answer is on its way.
  const running = kind!;
  const { subject, title, words = {} } = running;
  const query = readBar(running);
  // A subject 'vendor' needs 'vendorId' in the query. Without it no request is made: figures
  // already on screen stay under a notice, and an empty area gets the sentence itself.
  if (subject && !query.has(`${subject}Id`)) {
    const sentence = `Please select ${subject === 'account' ? 'an' : 'a'} ${subject} first`;
    if (shown) showNotice(sentence, 'warning');
    else drawInPlace(displayArea(), html`<p class="text-muted">${sentence}</p>`);
    return;
  }
  const asking = askFor(displayArea());
  const preset = chosenPreset();
  // The report and the preset come after the query's fields, so they win over fields of the same
  // name. Dates set by hand give an empty preset, 'last_year' is noted as such.
  noteReport({
    ...Object.fromEntries(query),
    report: running.key,
    preset: preset === 'custom' ? '' : preset,
  });
  displayArea().ariaBusy = 'true';
  try {
    // Comes back empty when a newer request has overtaken this one, and then nothing may be stored
    // or drawn.
    const read = await asking.answer(running.read(query));
    if (!read) return;
    // Keeping comparisons apart leaves the answer for a single period in place for board papers.
    answers.set(query.has('compareMode') ? 'comparison' : running.key, read.data);
    const table = read.draw(readDrawing());
    // Figures may change while somebody looks at a few sections.
    const folded = shown?.kind === running ? shown.folded : new Set<string>();
    // Parts that were read on belong to the old figures, so they start empty again. Closed
    // sections are carried over.
    shown = { kind: running, query, read, table, more: [], next: read.next ?? null, unfolded: new Map(), folded };
    // The open figure points at a row of the old table and would match none in the new one.
    closeEntries();
    drawReport();
    // The setup is hidden after success alone, so a failed run leaves the fields there to be
    // corrected.
    if (isInSetup) showSetup(false);
    // An 'ar-aging-detail' is stored as 'standard:ar_aging' with isDetailed, which the runners
    // above turn back into the detail report. The configuration is captured when the function is
    // called, not now.
    setActiveMemorizableReport({
      reportType: typeOf(running.key).replace('_aging_detail', '_aging'),
      displayName: title,
      captureConfig:
        running.setup?.capture ??
        (() => captureStandardReportConfig(isAgingDetail(running) ? { isDetailed: true } : {})),
    });
  } catch (error) {
    // A request that was broken off is no failure to tell anybody about.
    if (isAborted(error)) return;
    if (running.setup) {
      showNotice(`Failed to generate ${title.toLowerCase()}`, 'error');
      return;
    }
    const { refused = `Error generating ${title}: `, noAnswer = `Failed to generate ${title}. Please try again.` } =
      words;
    showFailure(error, refused, noAnswer);
  } finally {
    // A run that was overtaken leaves the mark alone, as it now belongs to the newer run.
    if (asking.isLatest()) displayArea().ariaBusy = null;
  }
}

/**
 * Makes the table anew from the answer already held, without asking the server. Opened accounts
 * and closed sections stay as they are.
 */
function drawAnew(): void {
  if (!shown) return;
  shown.table = shown.read.draw(readDrawing());
  closeEntries();
  drawReport();
}

function drawReport(): void {
  if (!shown) return;
  const { table, read, next } = shown;
  const rows = allRows(shown);
  // Five columns or more get the wide layout.
  const isWide = table.columns.length > 4;
  displayArea().classList.toggle('wide', isWide);
  const { figures = [], emptyText = 'Nothing was booked here in this period.' } = table;
  drawInPlace(
    displayArea(),
    html`<header><h2>${table.company}</h2><p>${describeTable(table)}</p>
        ${read.note ? html`<p>${read.note}</p>` : nothing}${read.hasFolds ? foldButtons() : nothing}</header>
      ${figures.length > 0 ? html`<dl class="figures">${figures.map((each) => figure(each.title, each.text))}</dl>` : nothing}
      ${isEmptyTable({ rows }) ? html`<p class="text-muted">${emptyText}</p>` : nothing}
      ${rows.length > 0 ? reportTemplate({ ...table, rows }, { openFigure: figureOpener, openRow: rowOpener, isOpen, isUnfolded, buttonsOf: read.buttonsOf }) : nothing}
      ${next ? html`<button type="button" class="btn" @click=${readOn}>Show more</button>` : nothing}
      ${read.below ?? nothing}`,
  );
}

function foldButtons(): TemplateResult {
  // Returns the handler for a click. All section names close everything, and an empty list opens
  // everything.
  const fold = (sections: readonly ReportRow[]) => () => {
    shown!.folded = new Set(sections.map((row) => row.label));
    drawReport();
  };
  const sections = shown!.table.rows.filter((row) => row.kind === 'section');
  return html`<div class="toolbar"><button type="button" class="btn-link" @click=${fold(sections)}>Collapse all</button>
    <button type="button" class="btn-link" @click=${fold([])}>Expand all</button></div>`;
}

/** With the lines that were opened below their accounts, and without those of sections that were closed. */
function allRows({ table, more, unfolded, folded }: ShownReport): ReportRow[] {
  // Carries over from a section to the rows after it. With 'Income' closed, its own row stays and
  // 'Sales' is dropped, until the next section decides anew. Totals in between are dropped too.
  let isFolded = false;
  const rows = table.rows.flatMap((row): ReportRow[] => {
    if (row.kind === 'section') isFolded = folded.has(row.label);
    else if (isFolded) return [];
    const part = row.accountId === undefined ? undefined : unfolded.get(row.accountId);
    if (!part) return [row];
    // This row is a 'line' with an account id. So a click reaches unfold, which reads on for a
    // line but would close an account.
    const goOn: ReportRow[] = part.next
      ? [{ kind: 'line', label: 'Show more', depth: 1, values: [], accountId: row.accountId }]
      : [];
    return [row, ...part.rows, ...goOn];
  });
  return [...rows, ...more];
}

async function readOn(): Promise<void> {
  // If the report was run again while the part was being read, the part belongs to old figures and
  // is dropped.
  const reading = shown!;
  const part = await reading.next!();
  if (reading !== shown) return;
  reading.more.push(...part.rows);
  reading.next = part.next;
  drawReport();
}

/** Opens and closes the lines below an account, and reads on where there are more. */
async function unfold(row: ReportRow): Promise<void> {
  const reading = shown!;
  const accountId = row.accountId!;
  const before = reading.unfolded.get(accountId);
  // A click on an open account forgets its rows, and opening it again reads from the beginning.
  if (row.kind === 'account' && before) {
    reading.unfolded.delete(accountId);
  } else {
    // Reads on for the "Show more" row, or reads the first lines of an account that was closed.
    // The new rows are put after those already there.
    const part = await (before?.next ? before.next() : reading.read.readLines!(accountId));
    reading.unfolded.set(accountId, { rows: [...(before?.rows ?? []), ...part.rows], next: part.next });
  }
  if (reading === shown) drawReport();
}

function toggleSection({ label }: ReportRow): void {
  const { folded } = shown!;
  // delete returns false when the label was not in the set, and then it is added. One call thus
  // switches either way.
  if (!folded.delete(label)) folded.add(label);
  drawReport();
}

function isUnfolded({ kind, label, accountId }: ReportRow): boolean | undefined {
  // Undefined means that a row cannot be opened at all, while false means that it is closed.
  if (shown?.read.hasFolds && kind === 'section') return !shown.folded.has(label);
  if (!shown?.read.readLines || kind !== 'account') return undefined;
  return shown.unfolded.has(accountId!);
}

function rowOpener(row: ReportRow): (() => unknown) | undefined {
  const { kind: rowKind, accountId, transactionId, record } = row;
  // The order of these checks decides. A line with both a transaction and an account must open the
  // transaction, and an account with lines unfolds them instead of leaving for the register.
  if (shown!.read.hasFolds && rowKind === 'section') return () => toggleSection(row);
  if (record) return () => openRecord(record);
  if (transactionId !== undefined) return () => editTransaction(transactionId);
  if (accountId === undefined) return undefined;
  if (shown!.read.readLines) return () => unfold(row);
  // A row that stands for one account opens that account's own entries. A parent with accounts
  // below it opens theirs too, to agree with the figure.
  return () => openAccountRegister(accountId, '', { directOnly: accountsOf(row, shown!.table.rows).length === 1 });
}

function openRecord({ type, id }: NonNullable<ReportRow['record']>): unknown {
  // Customers and vendors have views of their own. Other types go to their owner, and nothing
  // happens when there is none.
  if (type === 'customer' || type === 'vendor') return showContent(type, undefined, { id: String(id) });
  return findOwner(type)?.(id);
}

function figureOpener(row: ReportRow, column: number): (() => unknown) | undefined {
  const { read, query, table } = shown!;
  const span = read.spans?.[column];
  // Without a span of days or an account there are no entries to look up, so no handler is given.
  if (!span || row.accountId === undefined) return undefined;
  return async () => {
    // A second click on the same figure closes its entries again.
    if (isOpen(row, column)) {
      closeEntries();
      drawReport();
      return;
    }
    openFigure = { row, column };
    drawReport();
    // Tells which side adds to the figure. With 'by column', the first column counts debits and
    // the others credits; without a sign it stays undefined.
    const countsUp = { credits: 'credit', 'by column': column === 0 ? 'debit' : 'credit' } as const;
    const figure: Figure = {
      name: row.label,
      cents: toCents(row.values[column] as number)!,
      accountIds: accountsOf(row, table.rows),
      span,
      query,
      countsUp: read.sign && countsUp[read.sign],
      isCash: table.basis === 'cash',
    };
    await showEntries(entriesPanel(), figure, () => {
      closeEntries();
      drawReport();
    });
  };
}

/** A parent's figure has those of the accounts below it in it. */
function accountsOf(row: ReportRow, rows: readonly ReportRow[]): number[] {
  // The row is found by identity, so it must be one of the objects in rows and not a copy.
  const start = rows.indexOf(row);
  const below = rows.slice(start + 1);
  // Stops at the first row that is no account or is not deeper. A parent of depth 1 before depths
  // 2, 3 and 1 takes the first two. With -1 there is no such row, and the rest of the table
  // belongs to it.
  const end = below.findIndex((each) => each.kind !== 'account' || each.depth <= row.depth);
  const children = row.isParent ? below.slice(0, end < 0 ? undefined : end) : [];
  const ids = [row, ...children].flatMap((each) => (each.accountId === undefined ? [] : [each.accountId]));
  // An id that stands in several rows is passed on once.
  return [...new Set(ids)];
}

const isOpen = (row: ReportRow, column: number): boolean => openFigure?.row === row && openFigure.column === column;

/**
 * The table is not redrawn here, so callers that keep it on screen call drawReport afterwards to
 * unmark the figure.
 */
function closeEntries(): void {
  openFigure = null;
  entriesPanel().classList.add('hidden');
  draw(entriesPanel(), nothing);
}

async function wholeTable(): Promise<ReportTable> {
  const { read, table } = shown!;
  // Reports that are read in parts fetch all their rows for a file. Otherwise the table is used as
  // it was drawn, with the rows of closed sections in it.
  return read.readWhole ? read.readWhole(readDrawing()) : table;
}

function displayArea(): HTMLElement {
  return document.getElementById('reportDisplayArea')!;
}

function entriesPanel(): HTMLElement {
  return document.getElementById('figureEntries')!;
}

/** The reports by class and location stand in the list while the company tracks these. */
function offerTrackedReports(): void {
  const tracked = trackedKinds();
  // Reports without tracks are left alone. The others need a link in the list, or the lookup
  // throws.
  for (const { key, tracks } of reports)
    if (tracks) section.querySelector(`[data-report="${key}"]`)!.classList.toggle('hidden', !tracked.includes(tracks));
}

function groupTemplate([title, group]: ReturnType<typeof reportGroups>[number]): TemplateResult {
  return html`<section><h2>${title}</h2>${group.map((each) => {
    const open = (event: MouseEvent) => {
      if (event.ctrlKey || event.metaKey) return;
      event.preventDefault();
      void openReport(each.key);
    };
    const place: Place = { report: each.key };
    return html`<a href=${viewAddress('reports', place)} data-report=${each.key} @click=${open}>${each.title}<small>${each.text}</small></a>`;
  })}</section>`;
}
