// The amounts of a budget: a row for each account, a field for each period. Charts have a thousand accounts, so only those
// stand there that have amounts, or did something in the year before; others are added by their name.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { addStyles, draw, drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { reportingStandard } from '../../../frame/browser/reporting-standard.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { expenseTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import type { IncomeAccount, IncomeStatement } from '../../../reports/common/statements.ts';
import { type BudgetPeriod, generateBudgetPeriods } from '../../common/budgets/budget-periods.ts';
import type { BudgetDetail, BudgetLine } from '../../common/budgets/budgets.ts';
import { budgetsChanged } from '../changes.ts';
import styles from './budget-grid.css' with { type: 'text' };

/**
 * Shows one budget as a table of accounts by periods, lets its amounts be typed, and sends them
 * back as one list. Opening runs fill, which loads the budget, the year before and the accounts,
 * builds rows and draws them in portions; closing empties the table. The variables of the module
 * hold the one budget on screen, and the order of rows must match the order of the table's rows,
 * since drawing and keyboard moves count on it. Sums are kept in whole cents and become decimals
 * again when sent. Posting to the ledger saves pending changes first and then opens the budget
 * anew.
 */
const modalId = 'budgetDetailModal';

/**
 * A row exists before its table row does. Its lines hold what was loaded, and once fields is set
 * the inputs count instead. The fields stand in the order of periods, so one index serves for
 * both.
 */
interface GridRow {
  account: Pick<Account, 'id' | 'account_name' | 'account_number' | 'account_type'>;
  /** By the start of their period. */
  lines: Map<string, Pick<BudgetLine, 'amount' | 'notes'>>;
  /** One for each period, once the row is drawn. */
  fields?: HTMLInputElement[];
}

/** They fill a large window. The others follow while somebody looks at these: thousands of fields take a while. */
const firstRowCount = 40;

/**
 * Saving changes the updated_at in here, because the grid may stay open and save again.
 */
let open: BudgetDetail;
let periods: BudgetPeriod[] = [];
let rows: GridRow[] = [];
/** What the year before brought or cost, by account. */
let yearBefore = new Map<number, number>();
/** Amounts for other periods than those of the grid. They are sent back as they came. */
let otherLines: BudgetLine[] = [];

addStyles(styles);
const modal = mountModal({
  id: modalId,
  title: 'Budget',
  size: 'full',
  body: html`<div id="budgetDetailContent"></div>
    <div class="budget-add writes"><select id="budgetAddAccount" aria-label="Add an account" data-unguarded></select></div>`,
  footer: html`<button type="button" class="btn btn-quiet writes hidden" id="postBudget" @click=${() => postBudgetToGl(open.budget.id)}>${icon('journal')}Post to the budgetary ledger</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Close</button>
    <button type="submit" class="btn btn-primary writes">Save</button>`,
  onOpen: fill,
  // Giving rows a new array also stops drawFurtherRows, should it still be at work: it compares
  // the array it began with to the current one.
  onClose() {
    // The next one would first lay out all fields of this one again.
    rows = [];
    content.replaceChildren();
  },
  save: (requestKey) => sendLines(requestKey),
});
const content = document.getElementById('budgetDetailContent')!;
// Both listeners sit on the container, whose element outlives the rows, so rows drawn later or
// added by hand need none of their own.
content.addEventListener('change', updateBudgetRowTotals);
content.addEventListener('keydown', moveBetweenRows);

const accountToAdd = document.getElementById('budgetAddAccount') as HTMLSelectElement;
accountPicker(accountToAdd, {
  placeholder: 'Add an account',
  // An account that has a row isn't offered again. Two rows would share the id of their total, and
  // both would send amounts for the same periods.
  where: ({ id }) => !rows.some(({ account }) => account.id === id),
});
accountToAdd.addEventListener('change', () => addAccount(Number(accountToAdd.value)));

export const openBudgetDetail = (id: number): Promise<boolean> => openModal(modalId, id);

/**
 * Everything must be loaded before the rows are built: rowsOf looks accounts up in accountList,
 * and rowTemplate reads yearBefore and periods.
 */
async function fill(id: number): Promise<void> {
  open = await request<BudgetDetail>('GET', `/api/budgets/${id}`);
  const { budget, lines } = open;
  const [before] = await Promise.all([readYearBefore(budget.start_date), accountList.load()]);
  yearBefore = new Map(before.map((account) => [account.id as number, toCents(account.periodActivity)!]));
  periods = generateBudgetPeriods(budget);
  // Both ends have to match a period of the grid. In a monthly grid an amount for 2025-01-01 to
  // 2025-03-31 shares its start with January but isn't shown there; it goes to otherLines and is
  // sent along unchanged.
  const isShown = ({ period_start, period_end }: BudgetLine) =>
    periods.some(({ start, end }) => start === period_start && end === period_end);
  otherLines = lines.filter((line) => !isShown(line));
  rows = rowsOf(lines.filter(isShown), before);
  modal.querySelector('.modal-title')!.textContent = budget.name;
  modal.querySelector('.modal-subtitle')!.textContent =
    `${formatDateDisplay(budget.start_date)} to ${formatDateDisplay(budget.end_date)}`;
  // Only governments adopt their budgets into a ledger.
  const mayPost = reportingStandard() === 'gasb' && !budget.is_posted;
  document.getElementById('postBudget')!.classList.toggle('hidden', !mayPost);
  draw(content, gridTemplate());
  drawRows(firstRowCount);
  updateBudgetRowTotals();
  // Not awaited, so that the modal can be used while the remaining rows are added.
  void drawFurtherRows(rows);
}

async function drawFurtherRows(shown: readonly GridRow[]): Promise<void> {
  // The limit lies one portion beyond the number of rows, so that the last, partly filled portion
  // is drawn too. With 100 rows the counts are 80 and 120, and the second draws the last 20. With
  // 40 rows or fewer the loop doesn't run.
  for (let count = 2 * firstRowCount; count < shown.length + firstRowCount; count += firstRowCount) {
    // The timeout begins within an animation frame and ends after it, which gives the browser a
    // chance to paint and to handle typing between two portions.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    // Another budget was opened meanwhile.
    if (rows !== shown) return;
    drawRows(count);
  }
}

/** Those among so many that aren't there yet. */
function drawRows(count: number): void {
  const body = content.querySelector('tbody')!;
  // The number of rows in the table tells where to go on, so a count that has been reached already
  // draws nothing. This holds only while rows grows at its end and isn't sorted again.
  const missing = rows.slice(body.rows.length, count);
  if (missing.length === 0) return;
  // Remembered before drawing, since body.rows grows with it: the new elements begin at this
  // index.
  const first = body.rows.length;
  drawInto(body, missing.map(rowTemplate));
  missing.forEach((row, index) => {
    row.fields = [...body.rows[first + index]!.querySelectorAll('input')];
  });
}

/** What stands in the fields, or would. */
function amountsOf({ fields, lines }: GridRow): number[] {
  // Once there are fields they alone count, and an empty or unreadable one is 0. Rows not drawn
  // yet answer from their loaded lines, so totals and saving are complete even while drawing goes
  // on.
  if (fields) return fields.map((field) => (field.value === '' ? 0 : (readAmountField(field) ?? 0)));
  return periods.map(({ start }) => toCents(lines.get(start)?.amount) ?? 0);
}

const sumOf = (amounts: readonly number[]) => amounts.reduce((sum, cents) => sum + cents, 0);

/** The income statement of the twelve months before, as far as accounts did anything. */
async function readYearBefore(start: string): Promise<IncomeAccount[]> {
  // For a budget that starts on 2025-01-01 this asks for 2024-01-01 to 2024-12-31. It is twelve
  // months whatever the length of the budget.
  const days = new URLSearchParams({ dateFrom: addMonths(start, -12), dateTo: addDays(start, -1) });
  const statement = await request<IncomeStatement>('GET', `/api/reports/income-statement?${days}`);
  const { income, otherIncome, costOfGoodsSold, expenses, otherExpenses } = statement;
  return [income, otherIncome, costOfGoodsSold, expenses, otherExpenses]
    .flat()
    .filter(({ periodActivity }) => periodActivity !== 0);
}

/**
 * Collects one row per account, first from the lines of the budget and then from the accounts that
 * were active the year before. An account found in both keeps the row with its amounts. The lines
 * must have been filtered to the periods of the grid, because the start of a period alone is their
 * key here.
 */
function rowsOf(lines: readonly BudgetLine[], active: readonly IncomeAccount[]): GridRow[] {
  const byAccount = new Map<number, GridRow>();
  const rowFor = (account: GridRow['account']) => {
    const row = byAccount.get(account.id) ?? { account, lines: new Map() };
    byAccount.set(account.id, row);
    return row;
  };
  for (const { account_id: id, account_name, account_number, account_type, period_start, amount, notes } of lines) {
    const row = rowFor({ id, account_name, account_number, account_type });
    // A second amount for the same account and period is added to the first: 100.00 and 50.00 show
    // as 150.00. Their notes are joined line by line, and null stands for none. Saving then sends
    // a single line in their place.
    const other = row.lines.get(period_start);
    // Programs may have sent several amounts for one field.
    const sum = centsToDecimal(toCents(amount)! + (toCents(other?.amount) ?? 0));
    row.lines.set(period_start, { amount: sum, notes: [other?.notes, notes].filter(Boolean).join('\n') || null });
  }
  // The statement contributes just the id; names and type come from the account list. An account
  // that isn't in the list gets no row.
  for (const { id } of active) {
    const account = accountList.current().find((each) => each.id === id);
    if (account) rowFor(account);
  }
  return [...byAccount.values()].sort(byChart);
}

const sections = [
  { title: 'Income', types: incomeTypes, sign: 1 },
  { title: 'Expenses', types: expenseTypes, sign: -1 },
] as const;
/**
 * Gives 0 for income, 1 for expenses and -1 for other accounts. Both the sorting and the sign in
 * the totals build on that -1.
 */
const sectionOf = ({ account }: GridRow) => sections.findIndex(({ types }) => types.includes(account.account_type));

/** Income, expenses, then accounts of the balance sheet; each by number and name. */
function byChart(one: GridRow, other: GridRow): number {
  // Turns the -1 of the other accounts into the last place: with two sections, 0 stays 0, 1 stays
  // 1, and -1 becomes (-1 + 3) % 3 = 2.
  const place = (row: GridRow) => (sectionOf(row) + sections.length + 1) % (sections.length + 1);
  const [a, b] = [one.account, other.account];
  return (
    place(one) - place(other) ||
    (a.account_number ?? '~').localeCompare(b.account_number ?? '~') ||
    a.account_name.localeCompare(b.account_name)
  );
}

/** The roles say what the elements are no more once they have a layout of their own. */
function gridTemplate(): TemplateResult {
  const head = (text: string) => html`<th class="amount" role="columnheader">${text}</th>`;
  const sum = html`<td class="amount" role="cell"></td>`;
  // The style sheet gets the number of periods through --periods, as it differs between budgets.
  return html`<div class="budget-grid" style=${`--periods: ${periods.length}`}><table role="table">
    <thead role="rowgroup"><tr role="row"><th role="columnheader">Account</th>${head('Year before')}
      ${periods.map(({ label }) => head(label))}${head('Total')}</tr></thead>
    <tbody role="rowgroup"></tbody>
    <tfoot role="rowgroup"><tr role="row"><th role="rowheader">Planned result</th><td role="cell"></td>${periods.map(() => sum)}${sum}</tr></tfoot>
  </table></div>`;
}

/**
 * Runs while row.fields is still unset, so the total at the end comes from the loaded lines. The
 * id of that total cell is how updateBudgetRowTotals finds it later. Without the right to write,
 * the inputs are disabled.
 */
function rowTemplate(row: GridRow): TemplateResult {
  const { account, lines } = row;
  const { id, account_name: name, account_number: number } = account;
  const isLocked = !mayWrite();
  const before = yearBefore.get(id);
  return html`<tr role="row"><th role="rowheader" title=${name}>${number ? html`<small>${number}</small> ` : nothing}${name}
      <button type="button" class="line-button writes" title="Copy the first amount to the other periods"
        aria-label="Copy the first amount of ${name} to the other periods" @click=${copyAcross}>${icon('right')}</button></th>
    <td class="amount text-muted" role="cell">${before === undefined ? nothing : formatMoney(before, '')}</td>
    ${periods.map(
      ({
        start,
        end,
        label,
      }) => html`<td role="cell"><input class="form-input amount amount-field" inputmode="decimal" autocomplete="off"
        aria-label="${name}, ${label}" data-account=${id} data-start=${start} data-end=${end} ?disabled=${isLocked}
        value=${lines.get(start)?.amount ?? ''}></td>`,
    )}
    <td class="amount" role="cell" id="budgetRowTotal_${id}">${formatMoney(sumOf(amountsOf(row)), '')}</td></tr>`;
}

/**
 * The new row goes to the end, not to its place in the chart, to keep rows and table in the same
 * order. It is sorted in when the budget is next opened, if it has a row then.
 */
function addAccount(id: number): void {
  const account = accountList.current().find((each) => each.id === id);
  accountToAdd.value = '';
  if (!account) return;
  const row: GridRow = { account, lines: new Map() };
  rows.push(row);
  // Draws up to the very end, including rows that were still waiting for their portion. Only then
  // does the new row have the fields that the next line needs.
  drawRows(rows.length);
  row.fields![0]!.focus();
}

/**
 * Adds up every row again after a change. Income counts as plus, expenses as minus, and other
 * accounts as 0: with 1,000.00 of income and 400.00 of expenses in a period, the footer shows
 * 600.00. The totals at the end of the rows carry no such sign.
 */
export function updateBudgetRowTotals(): void {
  const results = periods.map(() => 0);
  for (const row of rows) {
    const amounts = amountsOf(row);
    const sign = sections[sectionOf(row)]?.sign ?? 0;
    amounts.forEach((cents, index) => {
      results[index]! += sign * cents;
    });
    // A row that isn't drawn has no total cell yet. Its amounts still count in the footer, and
    // rowTemplate fills in its total when its turn comes.
    if (row.fields)
      document.getElementById(`budgetRowTotal_${row.account.id}`)!.textContent = formatMoney(sumOf(amounts), '');
  }
  // The empty footer cell below the year before has no amount class and so isn't in this list.
  // That leaves one cell for each period and one for the sum, just as many as the values below.
  const footer = [...content.querySelectorAll('tfoot td.amount')];
  [...results, sumOf(results)].forEach((cents, index) => {
    footer[index]!.textContent = formatMoney(cents, '');
  });
}

/** The same rent each month is typed once. */
function copyAcross({ currentTarget }: Event): void {
  const fields = [...(currentTarget as Element).closest('tr')!.querySelectorAll<HTMLInputElement>('input')];
  // The first filled field is the source. Later fields are overwritten even if they hold
  // something, earlier ones stay empty: from blank, 500, 300, blank comes blank, 500, 500, 500.
  // When the whole row is blank, its first field gets the focus.
  const first = fields.findIndex(({ value }) => value !== '');
  if (first < 0) return void fields[0]!.focus();
  for (const each of fields.slice(first + 1)) each.value = fields[first]!.value;
  // Values set by a script raise no change event. One that bubbles is enough, since the listener
  // on the container recalculates the whole grid.
  fields[first]!.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Up, down and Enter lead to the same period of another account. */
function moveBetweenRows(event: KeyboardEvent): void {
  const field = event.target as HTMLElement;
  const step = { ArrowUp: -1, ArrowDown: 1, Enter: 1 }[event.key];
  if (!step || !field.matches('input[data-account]')) return;
  // Keeps Enter from submitting the form, which has a submit button, and the arrows from moving
  // the cursor within the field.
  event.preventDefault();
  const all = rows.flatMap(({ fields = [] }) => fields);
  // The fields lie in one long list, so the same period of the next account is as many places
  // further as there are periods: with 12 of them, down leads from index 5 to 17 and up from 17 to
  // 5. Beyond either end there is no field, and the focus stays.
  all[all.indexOf(field as HTMLInputElement) + step * periods.length]?.select();
}

/** Saves the amounts of the budget that is open, and leaves it open. */
export const saveBudgetLines = (): Promise<boolean> => saveModal(modalId, false);

async function sendLines(request_key: string): Promise<boolean> {
  // The whole grid is sent, not just what changed. An amount of 0 is left out, so clearing a field
  // takes its line off the list, and its notes with it. The notes of the other lines have no field
  // here and are carried along from what was loaded.
  const typed = rows.flatMap((row) =>
    amountsOf(row).flatMap((cents, index) => {
      const { start, end } = periods[index]!;
      const notes = row.lines.get(start)?.notes ?? null;
      const line = { account_id: row.account.id, period_start: start, period_end: end, notes };
      return cents === 0 ? [] : [{ ...line, amount: centsToDecimal(cents) }];
    }),
  );
  const { id, updated_at } = open.budget;
  const body = { lines: [...typed, ...otherLines], updated_at, request_key };
  const answer = await sendUnlessChanged(body, (sent) => sendAmended(id, sent));
  if (!answer) return false;
  // The next save from the same open grid sends this time. With the old one, the user's own save
  // would look like a change made by somebody else.
  open.budget.updated_at = answer.updated_at;
  showNotice(`Saved ${answer.count} budget entries`, 'success');
  await budgetsChanged();
  return true;
}

interface SavedLines {
  count: number;
  updated_at: string;
}

/** Null where the user would rather leave what was adopted as it is. */
async function sendAmended(id: number, body: object): Promise<SavedLines | null> {
  const send = (amend?: true) => request<SavedLines>('POST', `/api/budgets/${id}/lines`, { ...body, amend });
  try {
    return await send();
  } catch (error) {
    // Only the answer that asks for an amendment becomes a question to the user; other errors go
    // on to the caller. If the user agrees, the same lines are sent a second time, marked as an
    // amendment.
    if (!(error instanceof RequestError && error.body?.needs_amendment)) throw error;
    const agrees = await confirmDialog({
      title: 'Amend the budget',
      message: error.message,
      confirmText: 'Save the amendment',
      unasked: true,
    });
    return agrees ? send(true) : null;
  }
}

/**
 * Goes in a fixed order: ask, save what is unsaved, approve if needed, then post. A failure on the
 * way skips the later steps, but what was saved or approved before it stays so.
 */
export async function postBudgetToGl(id: number): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Post budget',
    message: html`<p>Post this budget to the budgetary general ledger?</p>
      <p>This journalizes the adopted amounts (Estimated Revenues and Appropriations). Save your budget lines and set the budget to approved first — after posting, changes go through tracked amendments.</p>`,
    confirmText: 'Post',
  });
  // What gets posted is what the server holds, so typed amounts have to reach it first. If saving
  // them doesn't succeed, nothing is posted.
  if (!agrees || (unsavedChanges.isDirty(modalId) && !(await saveBudgetLines()))) return;
  try {
    // The status is read afresh instead of from open, which may be older than the last change to
    // the budget.
    const { budget } = await request<BudgetDetail>('GET', `/api/budgets/${id}`);
    if (budget.status !== 'approved') await request('PUT', `/api/budgets/${id}`, { status: 'approved' });
    const posted = await request('POST', `/api/budgets/${id}/post-to-gl`, {});
    const [revenues, appropriations] = [posted.estimated_revenues, posted.appropriations].map(formatCurrency);
    showNotice(`Budget posted — Estimated Revenues ${revenues}, Appropriations ${appropriations}`, 'success');
  } catch (error) {
    showFailure(error);
    return;
  }
  await budgetsChanged();
  // Opening it again loads the budget as posted, and fill then hides the button for posting.
  await openBudgetDetail(id);
}
