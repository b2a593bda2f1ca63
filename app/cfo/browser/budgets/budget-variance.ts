// The budget tab of the CFO center: which accounts are off their plan, and why.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, RequestError, request } from '../../../frame/browser/request.ts';
import { openBooks } from '../../../frame/browser/state.ts';
import { storage } from '../../../frame/browser/storage.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { toCents } from '../../../frame/common/money.ts';
import { isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import { showEntries } from '../../../reports/browser/figure-entries.ts';
import type { BudgetAgainstActual, VarianceComment, VarianceRow } from '../../common/budgets/budgets.ts';
import {
  cfoBvaPresetRange,
  type DateRange,
  type VariancePreset,
  variancePresets,
} from '../../common/budgets/variance-periods.ts';
import { detailedFigure } from '../center/tab-parts.ts';
import { fileWords, saveCsv } from '../csv-file.ts';
import styles from './budget-variance.css' with { type: 'text' };
import { isOverThreshold, usualThreshold, varianceGroups } from './variance-rules.ts';
import { cfoBva, commentOf, signed } from './variance-state.ts';
import { varianceTable } from './variance-table.ts';

/**
 * Compares a budget with the books for a chosen period and lets users explain the variances.
 * Controls change the shared state in cfoBva; a new budget or period then goes through cfoBvaLoad,
 * while thresholds, the filter and comments just draw again from the data at hand. render must
 * come first, as it builds the frame and sets the host without which loading and drawing do
 * nothing. The choices are kept in storage and read back once, when the module loads.
 */
const preferencesKey = 'cfoBudgetVsActual';

addStyles(styles);
// Has to stand below preferencesKey, which it reads right away. It runs before the first render,
// so the first request already uses the stored budget and preset.
cfoBvaLoadPrefs();

export async function render(pane: HTMLElement): Promise<void> {
  // The entries behind a figure stay beside it while somebody writes why it is off.
  draw(
    pane,
    html`<div class="stack bva-head"></div>
      <div class="with-drill"><div class="stack bva-body"></div><aside class="drill-panel hidden"></aside></div>`,
  );
  cfoBva.host = pane;
  // Figures and dates of other books must not appear, not even while loading. The chosen budget id
  // is kept; should the server not know it, readWanted asks again without one.
  if (cfoBva.books !== openBooks()) Object.assign(cfoBva, { data: null, from: null, to: null });
  cfoBva.editing = null;
  await cfoBvaLoad();
}

/**
 * Fetches what the state asks for, puts the answer into it and draws. Failures end as a message in
 * the pane, so callers get no rejection for them.
 */
export async function cfoBvaLoad(): Promise<void> {
  const { host } = cfoBva;
  if (!host) return;
  const asking = askFor(cfoBva);
  // The note appears only when there is nothing to show. Otherwise the previous figures stay until
  // the new ones arrive.
  if (!cfoBva.data) drawParts(host, html`<p class="text-muted" role="status">Loading budget vs actual...</p>`);
  try {
    const answer = await asking.answer(readWanted());
    // Without an answer the state stays as it is, and nothing is drawn.
    if (!answer) return;
    const { budget, periodStart, periodEnd } = answer;
    // The days come from the answer, not from the request. Whoever switches to custom dates
    // therefore starts with the period on screen.
    Object.assign(cfoBva, { data: answer, books: openBooks(), from: periodStart ?? null, to: periodEnd ?? null });
    if (budget) cfoBva.budgetId = budget.id;
    cfoBvaSavePrefs();
    cfoBvaDraw();
  } catch (error) {
    // A request that was broken off is no failure to tell the user about.
    if (isAborted(error)) return;
    console.error('Budget against actual could not be loaded:', error);
    const sentence = (error as Error).message || 'Failed to load budget vs actual';
    drawParts(host, html`<p class="message message-error">${sentence}</p>`);
  }
}

/** The days of a preset may depend on the budget, which the server chooses when none is known. */
async function readWanted(): Promise<BudgetAgainstActual> {
  // The budget's own dates are known only if an earlier answer listed it. On the first load known
  // is undefined, even when an id was stored.
  const known = cfoBva.data?.budgets.find(({ id }) => id === cfoBva.budgetId);
  const range = rangeFor(known);
  let answer = await cfoBvaFetch(cfoBva.budgetId, range);
  // Somebody has deleted the budget that was chosen last.
  answer ??= (await cfoBvaFetch(null, range))!;
  const { budget } = answer;
  // One request is enough if there is no budget, if the dates are custom, or if the range was
  // already worked out from this very budget.
  if (!budget || cfoBva.preset === 'custom' || budget.id === known?.id) return answer;
  const exact = rangeFor(budget);
  const isExact = !exact || (exact.from === answer.periodStart && exact.to === answer.periodEnd);
  // The second request is made only if the budget's dates lead to other days than those answered.
  // Suppose the first answer covers January to June, but the preset gives July to December for
  // that budget: then it is asked again with those. If the budget has vanished in between, the
  // first answer stands.
  return isExact ? answer : ((await cfoBvaFetch(budget.id, exact)) ?? answer);
}

function rangeFor(budget: { start_date: string; end_date: string } | undefined): DateRange | null {
  const { preset, from, to } = cfoBva;
  if (preset !== 'custom') return cfoBvaPresetRange(preset, budget, todayLocal());
  // With custom chosen but a date lacking, there is no range, and the request goes out without
  // days.
  return from && to ? { from, to } : null;
}

/** Null when there is no such budget any more. */
async function cfoBvaFetch(budgetId: number | null, range: DateRange | null): Promise<BudgetAgainstActual | null> {
  // Spreading false or null adds no key, so a missing budget or range leaves its parameters out of
  // the query altogether.
  const query = new URLSearchParams({
    ...(budgetId !== null && { budgetId: String(budgetId) }),
    ...(range && { periodStart: range.from, periodEnd: range.to }),
  });
  try {
    return await request<BudgetAgainstActual>('GET', `/api/cfo/budget-vs-actual?${query}`);
  } catch (error) {
    // Only a 404 for a particular budget becomes null. Without an id it is thrown like other
    // errors, which is why readWanted can count on an answer from its second try.
    if (budgetId !== null && error instanceof RequestError && error.status === 404) return null;
    throw error;
  }
}

/**
 * Draws from the state alone and makes no request, so it can follow each change of a setting.
 * Before the first answer it does nothing.
 */
export function cfoBvaDraw(): void {
  const { host, data } = cfoBva;
  if (!host || !data) return;
  if (data.budgets.length === 0) {
    drawParts(
      host,
      html`<div class="empty-state">${icon('calendar', 'icon-large')}<strong>No budget yet</strong>
        <p>Budget vs Actual compares the plan you set against what your books actually record, account by account, and lets you explain every variance that matters. Create a budget in the Budget Manager and it appears here.</p>
        <button type="button" class="btn btn-primary" @click=${() => showContent('budgets')}>Open Budget Manager</button></div>`,
    );
    return;
  }
  drawParts(
    host,
    html`${toolbar(data)}${tiles(data)}`,
    varianceTable(data, { openEntries, editComment, saveComment: cfoBvaSaveComment }),
  );
  // Comes after drawing, because it works on elements that have just been put into the host.
  activateHelpTips(host);
  // The field is there only while a comment is being edited. The cursor goes behind the existing
  // text, so that typing continues it.
  const comment = host.querySelector<HTMLTextAreaElement>('#cfoBvaCommentInput');
  comment?.focus();
  comment?.setSelectionRange(comment.value.length, comment.value.length);
}

/** The entries beside the table stay as they are. */
function drawParts(host: HTMLElement, head: TemplateResult, table?: TemplateResult): void {
  draw(host.querySelector('.bva-head')!, head);
  draw(host.querySelector('.bva-body')!, table);
}

function toolbar({ budgets, budget, periodStart, periodEnd, basis }: BudgetAgainstActual): TemplateResult {
  const { preset, threshold, onlyFlagged } = cfoBva;
  // Reads the value at the time of the event, for both selects.
  const chosen = (event: Event) => (event.target as HTMLSelectElement).value;
  return html`<div class="toolbar filters" role="search">
      <select class="form-select" id="cfoBvaBudget" aria-label="Budget"
        @change=${(event: Event) => cfoBvaSetBudget(Number(chosen(event)))}>${budgets.map(
          ({ id, name, fiscal_year: year }) =>
            html`<option value=${id} ?selected=${id === budget?.id}>${name} (FY${year})</option>`,
        )}</select>
      <select class="form-select" id="cfoBvaPreset" aria-label="Period"
        @change=${(event: Event) => cfoBvaSetPreset(chosen(event) as VariancePreset)}>${Object.entries(
          variancePresets,
        ).map(([key, label]) => html`<option value=${key} ?selected=${key === preset}>${label}</option>`)}</select>
      ${
        preset === 'custom'
          ? html`<input type="date" class="form-input" id="cfoBvaFrom" aria-label="From" value=${periodStart!} @change=${cfoBvaSetCustom}>
            <input type="date" class="form-input" id="cfoBvaTo" aria-label="To" value=${periodEnd!} @change=${cfoBvaSetCustom}>`
          : nothing
      }
      <span class="toolbar-field"><span>Comment threshold</span><span data-help-tip="budget-variance-thresholds"></span>
        <input type="number" class="form-input amount bva-threshold" id="cfoBvaThPct" min="0" step="1" value=${threshold.pct}
          aria-label="Variance percentage threshold" @change=${cfoBvaSetThreshold}>% and $<input type="number"
          class="form-input amount bva-threshold" id="cfoBvaThAmt" min="0" step="100" value=${threshold.amount}
          aria-label="Variance dollar threshold" @change=${cfoBvaSetThreshold}></span>
      <label class="checkbox"><input type="checkbox" id="cfoBvaOnlyFlagged" ?checked=${onlyFlagged}
        @change=${(event: Event) => cfoBvaSetOnlyFlagged((event.target as HTMLInputElement).checked)}> Only over threshold</label>
      <span class="spacer"></span>
      <button type="button" class="btn btn-quiet" @click=${cfoBvaExportCsv}>${icon('download')}CSV</button>
    </div>
    <p class="text-muted">${formatDateDisplay(periodStart)} – ${formatDateDisplay(periodEnd)} · ${basis === 'cash' ? 'Cash' : 'Accrual'} basis, as on your income statement · Budget lines count in full for each month the period touches.</p>`;
}

function tiles(data: BudgetAgainstActual): TemplateResult {
  const { revenue, expenses, net } = data.totals!;
  // Counts over all rows, whether or not the table is limited to those over the threshold.
  // Comments on rows below it don't count as explanations: with five rows over it and two of them
  // commented, the tile says 2 of 5 explained.
  const flagged = data.variance.filter((row) => isOverThreshold(row, cfoBva.threshold));
  const explained = flagged.filter((row) => commentOf(data, row.account_id)).length;
  return html`<dl class="figures">
    ${detailedFigure('Revenue', formatCurrency(revenue.actual), `Budget ${formatCurrency(revenue.budgeted)}`)}
    ${detailedFigure('Expenses', formatCurrency(expenses.actual), `Budget ${formatCurrency(expenses.budgeted)}`)}
    ${detailedFigure('Net vs plan', signed(net.variance), `Net budget ${formatCurrency(net.budgeted)}`, { className: net.variance > 0 ? 'text-success' : net.variance < 0 ? 'text-danger' : '' })}
    ${detailedFigure('Over threshold', String(flagged.length), flagged.length > 0 ? `${explained} of ${flagged.length} explained` : 'Nothing needs a comment')}
  </dl>`;
}

/** What the journal says of an account in the period on screen. */
function openEntries(row: VarianceRow): Promise<void> {
  const { host, data } = cfoBva;
  const panel = host!.querySelector<HTMLElement>('.drill-panel')!;
  // The cash basis applies to accounts of the income statement alone. For others isCash is false,
  // even when the comparison is on a cash basis.
  const isFlow = isIncomeStatementType(row.account_type);
  const figure = {
    name: row.account_name,
    cents: toCents(row.actual)!,
    accountIds: [row.account_id],
    span: { from: data!.periodStart!, to: data!.periodEnd! },
    query: new URLSearchParams(),
    isCash: isFlow && data!.basis === 'cash',
  };
  return showEntries(panel, figure, () => panel.classList.add('hidden'));
}

/**
 * Null ends the editing. As the state holds a single id, opening one comment closes another, and
 * text typed there isn't saved.
 */
function editComment(accountId: number | null): void {
  cfoBva.editing = accountId;
  cfoBvaDraw();
}

/**
 * Set while a comment is on its way, so that a second click doesn't send it again.
 */
let isSavingComment = false;

/** An empty text removes the comment as well, and asks nothing. */
export async function cfoBvaSaveComment(accountId: number, remove = false): Promise<void> {
  const { data } = cfoBva;
  if (isSavingComment || !data) return;
  // Text of nothing but spaces is trimmed to an empty one and so removes the comment too. When
  // removing, the field isn't read, as it may not be on the page.
  const comment = remove ? '' : fieldText('cfoBvaCommentInput').trim();
  if (remove && !(await confirmDialog({ title: 'Delete comment', message: 'Delete this comment?', danger: true })))
    return;
  isSavingComment = true;
  try {
    // The period is taken from the data held since the call began, the same object whose comments
    // are amended below. A load in the meantime can't mix the two.
    const { periodStart, periodEnd } = data;
    const body = { periodStart, periodEnd, accountId, classId: null, locationId: null, comment };
    const saved = (await request<{ comment: VarianceComment | null }>('PUT', '/api/cfo/variance-comments', body))
      .comment;
    // The old comment is taken out before the new one is added, which keeps one per account here.
    // After a removal the server returns null, and nothing is added.
    const others = data.comments.filter((each) => each !== commentOf(data, accountId));
    data.comments = saved ? [...others, saved] : others;
    cfoBva.editing = null;
    showNotice(saved ? 'Comment saved' : 'Comment removed', 'success');
  } finally {
    // Also runs when the request fails, or no comment could be saved any more. The error goes on
    // to the caller, and editing stays set because the lines that end it were skipped.
    isSavingComment = false;
  }
  cfoBvaDraw();
}

/**
 * The preset stays, but its days are worked out anew, since they may depend on the budget.
 */
export function cfoBvaSetBudget(id: number): Promise<void> {
  Object.assign(cfoBva, { budgetId: id, editing: null });
  return cfoBvaLoad();
}

/** Custom dates begin with those on screen, and load once they are changed. */
export function cfoBvaSetPreset(preset: VariancePreset): void | Promise<void> {
  Object.assign(cfoBva, { preset, editing: null });
  if (preset !== 'custom') return cfoBvaLoad();
  // Other presets are stored by cfoBvaLoad once the answer is there. Nothing is loaded here, so it
  // has to be done at this point.
  cfoBvaSavePrefs();
  cfoBvaDraw();
}

export async function cfoBvaSetCustom(): Promise<void> {
  const [from, to] = ['cfoBvaFrom', 'cfoBvaTo'].map((id) => fieldText(id));
  // While one of the dates is empty, nothing happens: no message and no request.
  if (!from || !to) return;
  // Date inputs give year, month and day with leading zeros, so comparing them as text puts them
  // in order: 2025-03-31 is greater than 2025-03-01. After the message the state still has the
  // earlier dates.
  if (from > to) {
    showNotice('The start date must be on or before the end date', 'error');
    return;
  }
  Object.assign(cfoBva, { from, to, editing: null });
  await cfoBvaLoad();
}

export function cfoBvaSetThreshold(): void {
  const read = (id: string, usual: number) => {
    // An empty text would become 0 as a number, and a threshold of 0 is a valid choice. It is
    // therefore made NaN: empty or -5 gives the usual threshold, while 0 stays 0.
    const value = fieldText(id) === '' ? Number.NaN : Number(fieldText(id));
    return Number.isFinite(value) && value >= 0 ? value : usual;
  };
  cfoBva.threshold = {
    pct: read('cfoBvaThPct', usualThreshold.pct),
    amount: read('cfoBvaThAmt', usualThreshold.amount),
  };
  cfoBvaSavePrefs();
  cfoBvaDraw();
}

export function cfoBvaSetOnlyFlagged(onlyFlagged: boolean): void {
  cfoBva.onlyFlagged = onlyFlagged;
  cfoBvaSavePrefs();
  cfoBvaDraw();
}

const fieldText = (id: string) => (document.getElementById(id) as HTMLInputElement).value;

function cfoBvaLoadPrefs(): void {
  // What is stored may be missing or come from other circumstances, so each value is checked by
  // itself and the default kept where it doesn't fit.
  const { pct, amount, preset, budgetId, onlyFlagged } = storage.get(preferencesKey, {}) ?? {};
  // Number.isFinite converts nothing, so a text such as "5" is refused, as are null and undefined.
  // Zero passes.
  const isUsable = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;
  if (isUsable(pct)) cfoBva.threshold.pct = pct;
  if (isUsable(amount)) cfoBva.threshold.amount = amount;
  // A stored name counts only if it is among the presets; rangeFor relies on that.
  if (Object.hasOwn(variancePresets, preset ?? '')) cfoBva.preset = preset;
  if (isUsable(budgetId)) cfoBva.budgetId = budgetId;
  cfoBva.onlyFlagged = Boolean(onlyFlagged);
}

function cfoBvaSavePrefs(): void {
  const { threshold, preset, budgetId, onlyFlagged } = cfoBva;
  // The threshold is spread into pct and amount at the top level, where cfoBvaLoadPrefs looks for
  // them. Custom dates aren't stored, only that custom was chosen.
  storage.set(preferencesKey, { ...threshold, preset, budgetId, onlyFlagged });
}

/**
 * Exports the loaded rows in the order of the groups, including those that the filter for flagged
 * rows leaves out. The column Over Threshold tells them apart, by the limits set at the moment.
 */
export function cfoBvaExportCsv(): void {
  const { data, threshold } = cfoBva;
  if (!data || data.variance.length === 0) {
    showNotice('Nothing to export', 'error');
    return;
  }
  const head = ['Account Number', 'Account Name', 'Type', 'Budget', 'Actual', 'Variance', 'Variance %', 'Status'];
  const rows = varianceGroups
    .flatMap(({ has }) => data.variance.filter(has))
    .map((row: VarianceRow) => {
      const comment = commentOf(data, row.account_id);
      // A variance without a percentage gives an empty cell, not 0. Others are rounded to one
      // decimal and stay numbers: 12.34 becomes 12.3.
      const pct = row.variance_pct === null ? '' : Number(row.variance_pct.toFixed(1));
      const isOver = isOverThreshold(row, threshold) ? 'Yes' : 'No';
      // The order must follow the headings: the eight in head, then the three that are added when
      // saving. Six values here and five in the next line make the same eleven.
      return [
        ...[row.account_number ?? '', row.account_name, row.account_type, row.budgeted, row.actual, row.variance],
        ...[pct, row.status, isOver, comment?.comment ?? '', comment?.author_name ?? ''],
      ];
    });
  const name = `budget-vs-actual-${fileWords(data.budget?.name ?? 'budget')}-${data.periodStart}-to-${data.periodEnd}`;
  saveCsv(name, [[...head, 'Over Threshold', 'Comment', 'Comment By'], ...rows]);
}
