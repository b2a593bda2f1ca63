// The two sides of the workspace: what went out of the account, and what came in.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { confirmDialog } from '../../frame/browser/modal.ts';
import { LongRows } from '../../frame/browser/records/long-rows.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import { formatMoney } from '../../frame/common/money.ts';
import { countOf } from '../../frame/common/words.ts';
import { columnSorts, nameOf, type SortColumn } from '../common/line-order.ts';
import type { OpenLine } from '../common/sessions.ts';
import {
  centsOf,
  getReconSortMode,
  isOpen,
  reconVisibleTransactions,
  setReconSortMode,
  sortReconTransactions,
  sumCents,
} from './session-lines.ts';
import { reconciling, reconIsLiability } from './session-state.ts';
import { tick } from './ticks.ts';

/**
 * Draws the open lines in two columns by the sign of their amount and passes ticks on to the
 * session. The markup of columnsTemplate has to be in the page before startColumns makes the two
 * sides; only then can lines be displayed, redrawn or revealed. A change of lines or order goes
 * through displayUnreconciledTransactions, while ticks and marks need only redrawLines. Boxes lead
 * through the toggle functions to tick, and are put back when that fails.
 */
const sideKeys = ['payments', 'deposits'] as const;
export type SideKey = (typeof sideKeys)[number];

/** Which lines the keyboard and the search have marked. */
export const marked = { cursorId: null as number | null, foundIds: new Set<number>() };

const notUpdated = ['Failed to update transactions: ', 'Error updating transactions: '] as const;

/**
 * One column and the lines it shows. The table body is looked up once, in the constructor, and the
 * other parts anew at each use, so a side belongs to the markup that stood when it was made.
 */
class Side {
  lines: OpenLine[] = [];
  private readonly key: SideKey;
  private readonly rows: LongRows<OpenLine>;

  constructor(key: SideKey) {
    this.key = key;
    this.rows = new LongRows(this.part('tbody'), 6, rowTemplate);
  }

  show(lines: OpenLine[]): void {
    this.lines = lines;
    // Only the words depend on the kind of account. On a liability the negative lines are charges,
    // yet their key stays 'payments'.
    const title = reconIsLiability(reconciling.account)
      ? { payments: 'Charges', deposits: 'Payments and credits' }[this.key]
      : { payments: 'Payments', deposits: 'Deposits' }[this.key];
    this.part('header strong').textContent = title;
    this.part('section').ariaLabel = title;
    const count = countOf(lines.length, 'item');
    // The sum is shown without its sign, as the column already tells the direction: -1200 and -800
    // cents give 20.00.
    this.part('header > span').textContent = `${count} · ${formatMoney(Math.abs(sumCents(lines)))}`;
    this.part('.none-outstanding').classList.toggle('hidden', lines.length > 0);
    this.rows.show(lines);
    this.showTicks();
  }

  /** Draws what ticks and marks have changed. */
  redraw(): void {
    this.rows.redraw();
    this.showTicks();
  }

  reveal(line: OpenLine): void {
    this.rows.reveal(line);
  }

  private showTicks(): void {
    const box = this.part<HTMLInputElement>('header input');
    // Lines at 2 can't be changed here, so they don't count for the box in the header, and a
    // column with nothing else hides it.
    const changeable = this.lines.filter((line) => line.is_reconciled !== 2);
    box.classList.toggle('hidden', changeable.length === 0);
    box.disabled = !mayWrite();
    // The length is asked for because some() is false for an empty list, which would tick the box
    // of an empty column. One open line among the changeable ones is enough to clear it.
    box.checked = changeable.length > 0 && !changeable.some(isOpen);
  }

  private part<Kind extends HTMLElement = HTMLElement>(selector: string): Kind {
    const side = document.getElementById(`reconciliation-${this.key}`)!;
    // The section bears the id itself, and querySelector looks only at what is inside, so the
    // section has to be returned directly.
    return (selector === 'section' ? side : side.querySelector(selector)) as Kind;
  }
}

/** Made when the workspace stands in the page. */
let sides: Record<SideKey, Side>;

export function startColumns(): void {
  sides = { payments: new Side('payments'), deposits: new Side('deposits') };
}

/** The lines on screen from the top down, the left side first. */
export function shownLines(): OpenLine[] {
  // Find steps through its matches in this order, the whole left column before the right one.
  return sideKeys.flatMap((key) => sides[key].lines);
}

/** Draws the lines that show, in their order. */
export function displayUnreconciledTransactions(): void {
  // Sorting comes before grouping, which keeps the order within each group. A side without lines
  // has no group and gets an empty list, so that its old rows go.
  const bySide = Map.groupBy(sortReconTransactions(reconVisibleTransactions()), sideOf);
  for (const key of sideKeys) sides[key].show(bySide.get(key) ?? []);
  showSorting();
}

/** Draws what has changed in rows that stay where they are. */
export function redrawLines(): void {
  for (const key of sideKeys) sides[key].redraw();
}

export function revealLine(line: OpenLine): void {
  sides[sideOf(line)].reveal(line);
}

export async function toggleTransactionReconciliation(lineId: number, isTicked: boolean): Promise<void> {
  const line = reconciling.lines.find(({ id }) => id === lineId);
  // An unknown id, NaN included, finds no line and ends here, as does a line at 2.
  if (!line || line.is_reconciled === 2) return;
  const failure = ['Failed to update transaction: ', 'Error updating transaction: '] as const;
  if (await tick([line], isTicked, failure)) return;
  const box = document.querySelector<HTMLInputElement>(`[data-transaction-id="${lineId}"] .transaction-checkbox`);
  // The browser has already turned the box, so after a failure it is set from the line itself. The
  // row may no longer be in the page, hence the check.
  if (box) box.checked = !isOpen(line);
}

/** Ticks or unticks a whole side, after a question: hundreds of ticks are quickly lost by a slip. */
export async function toggleSelectColumn(key: SideKey, isTicked: boolean, box: HTMLInputElement): Promise<void> {
  // Puts the box back when the user declines or the update fails, since the click has already
  // turned it.
  if (!(await toggleLines(sides[key].lines, isTicked, 'in this column'))) box.checked = !isTicked;
}

/** The same for all lines that show. False when nothing came of it. */
export async function toggleSelectAll(isTicked: boolean): Promise<boolean> {
  return toggleLines(shownLines(), isTicked, 'on this screen');
}

async function toggleLines(lines: readonly OpenLine[], isTicked: boolean, where: string): Promise<boolean> {
  // Takes just the lines that would change: of three lines at 0, 1 and 2, ticking takes the first
  // and unticking the second. The question therefore names the true number.
  const changed = lines.filter((line) => line.is_reconciled === (isTicked ? 0 : 1));
  if (changed.length === 0) {
    // With nothing to change there is no question. Redrawing brings the header box in line with
    // the rows, and true keeps toggleSelectColumn from turning it back.
    redrawLines();
    return true;
  }
  const verb = isTicked ? 'SELECT' : 'DESELECT';
  const agrees = await confirmDialog({
    title: isTicked ? 'Select all?' : 'Deselect all?',
    message: `${verb} all ${countOf(changed.length, 'transaction')} ${where}?\n\nClick Cancel if you clicked this by accident.`,
  });
  // Nothing is sent without consent. False stands for a refusal as well as for a failed update.
  return agrees && tick(changed, isTicked, notUpdated);
}

/** A first click takes a column's usual order, the next one turns it round. */
export function sortReconByColumn(column: SortColumn): void {
  const [first, second] = columnSorts[column];
  // Any mode but the column's first leads to the first, so coming from another column or from the
  // second order starts over.
  setReconSortMode(getReconSortMode() === first ? second : first);
  displayUnreconciledTransactions();
}

function showSorting(): void {
  const mode = getReconSortMode();
  // The order may have been changed by a column head, so the select has to follow.
  (document.getElementById('reconSort') as HTMLSelectElement).value = mode;
  for (const head of document.querySelectorAll<HTMLElement>('#reconciliationWorkspace th[data-sort]')) {
    // Each column has two modes, and either one makes it the active column. The others lose
    // aria-sort, so that no old arrow stays behind.
    const isActive = (columnSorts[head.dataset.sort as SortColumn] as readonly string[]).includes(mode);
    const isAscending = mode.endsWith('_asc');
    if (isActive) head.setAttribute('aria-sort', isAscending ? 'ascending' : 'descending');
    else head.removeAttribute('aria-sort');
  }
}

/**
 * Zero counts as a deposit. Drawing and revealing both ask here, so a line is looked for on the
 * side where it was put.
 */
const sideOf = (line: OpenLine): SideKey => (centsOf(line) < 0 ? 'payments' : 'deposits');

function rowTemplate(line: OpenLine): TemplateResult {
  const name = nameOf(line);
  const amount = formatMoney(Math.abs(centsOf(line)), '');
  // The entry's memo comes first. The description steps in only where there is a payee; otherwise
  // the cell stays empty.
  const memo = line.entry_memo || (line.payee_name ? line.description : '') || '';
  const classes = [
    'transaction-item',
    !isOpen(line) && 'ticked',
    line.id === marked.cursorId && 'cursor',
    marked.foundIds.has(line.id) && 'found',
  ];
  // The tick is set as a property, because the attribute no longer moves a box that the user has
  // clicked. The id on the row is what followBox and the repair after a failed tick look for.
  return html`<tr class=${classes.filter(Boolean).join(' ')} data-transaction-id=${line.id}>
    <td class="col-tick"><input type="checkbox" class="transaction-checkbox" aria-label="${name}, ${amount}"
      .checked=${!isOpen(line)} ?disabled=${line.is_reconciled === 2 || !mayWrite()}></td>
    <td class="date">${formatDateDisplay(line.transaction_date)}</td><td class="clip roomy">${line.reference}</td>
    <td class="clip" title=${name}>${name}</td><td class="clip spare" title=${memo}>${memo}</td>
    <td class="amount leads">${amount}</td></tr>`;
}

/** The markup of both sides. */
export function columnsTemplate(): TemplateResult {
  // The section ids are those that Side looks up. One listener on the table body serves all rows,
  // since change events bubble, so rows can come and go without their own.
  return html`<div class="sides">${sideKeys.map(
    (key) => html`<section class="side" id="reconciliation-${key}">
      <header><label class="checkbox"><input type="checkbox" title="Select/deselect every transaction in this column"
          @change=${({ target }: Event) => {
            const box = target as HTMLInputElement;
            void toggleSelectColumn(key, box.checked, box);
          }}> <strong></strong></label><span></span></header>
      <div class="table-wrap"><table class="table">
        <thead><tr><th class="col-tick"></th>${headTemplate('date', 'Date', 'col-date')}
          ${headTemplate('ref', 'Check #', 'col-check roomy')}${headTemplate('payee', 'Name')}<th class="spare">Memo</th>
          ${headTemplate('amount', 'Amount', 'col-amount amount')}</tr></thead>
        <tbody @change=${followBox}></tbody></table>
        <p class="text-muted none-outstanding">None outstanding</p></div>
    </section>`,
  )}</div>`;
}

function headTemplate(column: SortColumn, label: string, className = ''): TemplateResult {
  // showSorting reads data-sort back to find the modes of the column.
  return html`<th class=${className} data-sort=${column}><button type="button" class="sort-button" title="Sort by ${label}"
    @click=${() => sortReconByColumn(column)}>${label}${icon('down')}</button></th>`;
}

function followBox({ target }: Event): void {
  const box = target as HTMLInputElement;
  // A box outside a row gives NaN, which matches no line, so the toggle does nothing.
  const lineId = Number(box.closest<HTMLElement>('[data-transaction-id]')?.dataset.transactionId);
  void toggleTransactionReconciliation(lineId, box.checked);
}
