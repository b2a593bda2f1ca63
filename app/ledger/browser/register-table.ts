// The rows of the open register: its header with the opening balance, the lines, and between them the rows that are being
// typed in, which stay where they are whenever the lines are drawn anew.
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { typeIcon } from '../../frame/browser/type-icon.ts';
import { getAccountFullPath } from './account-path.ts';
import { rowButton } from './register-buttons.ts';
import { memoOf, type RegisterLine, register } from './register-state.ts';

type Row = HTMLTableRowElement;

/** What follows a row that is typed in and moves with it: its split lines, and what the server said about it. */
const companions = '.register-split-row, .register-row-message';

export function registerTable(): HTMLTableElement {
  return document.getElementById('registerTable') as HTMLTableElement;
}

export function registerBody(): HTMLTableSectionElement {
  return document.getElementById('registerTableBody') as HTMLTableSectionElement;
}

export function drawRegister(): void {
  const body = registerBody();
  const focused = body.contains(document.activeElement) ? document.activeElement!.closest<Row>('.register-line') : null;
  const focusedAction = document.activeElement?.getAttribute('data-action');
  arrange(body, placeTypedRows(body, makeLines()));
  syncTaxColumn();
  showLatestBalance(body);
  const lines = [...body.querySelectorAll<Row>('.register-line')];
  const next = lines.find((row) => row.dataset.lineId === focused?.dataset.lineId);
  (next ?? lines.at(-1))?.setAttribute('tabindex', '0');
  (next?.querySelector<HTMLElement>(`[data-action="${focusedAction}"]`) ?? next)?.focus({ preventScroll: true });
}

/** Cells that reach across the tax column are one column narrower while it is hidden. */
export function syncTaxColumn(): void {
  const table = registerTable();
  const hidden = table.classList.contains('register-no-tax') ? 1 : 0;
  for (const cell of table.querySelectorAll<HTMLTableCellElement>('[data-full-span]'))
    cell.colSpan = Number(cell.dataset.fullSpan) - hidden;
}

export function focusLine(lineId: string | undefined): void {
  registerBody().querySelector<Row>(`.register-line[data-line-id="${lineId}"]`)?.focus();
}

/** The row for the next entry shows the balance that it will change. */
function showLatestBalance(body: Element): void {
  const latest = register.lines.at(-1)?.balance ?? register.openingBalance;
  for (const row of body.querySelectorAll('.register-entry-row:not([data-below-line])'))
    row.querySelector('.register-row-balance')!.textContent = formatCurrency(latest);
}

/** The line that a row of the open register shows. */
export function lineOfRow(row: Element | null): RegisterLine | undefined {
  return register.lines.find(({ id }) => String(id) === (row as Row | null)?.dataset.lineId);
}

function makeLines(): Row[] {
  const lines = register.lines.map(lineTemplate);
  const isOldestFirst = register.sortOrder === 'oldest';
  const empty = lines.length === 0 ? emptyTemplate() : nothing;
  // The opening balance stands beside the oldest line.
  const rows = isOldestFirst ? [headerTemplate(), ...lines, empty] : [empty, ...lines.reverse(), headerTemplate()];
  const drawn = document.createElement('tbody');
  draw(drawn, rows);
  return [...drawn.rows];
}

/** Puts each row that is typed in after the line below which it was begun, in place of the line that it edits, or last. */
function placeTypedRows(body: Element, lines: Row[]): Row[] {
  const typed = [...body.querySelectorAll<Row>('.excel-register-edit-row:not(.saved)')];
  const placed = lines.flatMap((line) => {
    const { lineId } = line.dataset;
    if (lineId === undefined) return [line];
    const edit = typed.find((row) => row.dataset.lineId === lineId);
    const below = typed.filter((row) => row.dataset.belowLine === lineId);
    return [...(edit ? withCompanions(edit) : [line]), ...below.flatMap(withCompanions)];
  });
  return [...placed, ...typed.filter((row) => !placed.includes(row)).flatMap(withCompanions)];
}

export function withCompanions(row: Row): Row[] {
  const group = [row];
  for (let next = row.nextElementSibling; next?.matches(companions); next = next.nextElementSibling)
    group.push(next as Row);
  return group;
}

/** Brings the rows into this order. A row that is in its place is not touched, so that it keeps the focus. */
function arrange(body: Element, rows: readonly Row[]): void {
  const wanted = new Set<Element>(rows);
  for (const child of [...body.children]) if (!wanted.has(child)) child.remove();
  let next = body.firstElementChild;
  for (const row of rows) {
    if (row === next) next = next.nextElementSibling;
    else body.insertBefore(row, next);
  }
}

function headerTemplate(): TemplateResult {
  const { account_number: number, name } = register.account ?? {};
  return html`<tr class="register-account-header-row">
    <td class="cell-account-header" colspan="9" data-full-span="9">${number ? `${number} — ` : ''}${name || 'Account'}</td>
    <td class="cell-balance amount">${formatCurrency(register.openingBalance)}</td>
    <td colspan="2"></td>
  </tr>`;
}

function emptyTemplate(): TemplateResult {
  const isFiltered = Object.values(register.filters).some(Boolean);
  return html`<tr class="register-empty"><td colspan="12" data-full-span="12">${
    isFiltered
      ? html`No line matches these filters.
          <button type="button" class="btn-link" data-action="clear-filters">Show all lines</button>`
      : 'Nothing has been posted to this account yet. Type the first entry below.'
  }</td></tr>`;
}

const statuses = [
  { sign: '○', title: 'Not reconciled' },
  { sign: '◐', title: 'Pending' },
  { sign: '✓', title: 'Reconciled' },
];

function lineTemplate(line: RegisterLine): TemplateResult {
  const status = statuses[line.is_reconciled] ?? statuses[0]!;
  const offset = getAccountFullPath(line.offset_account_id ?? line.offset_account_name);
  return html`<tr class="register-line ${line.is_voided ? 'voided' : ''}" tabindex="-1" data-line-id=${line.id}
    data-transaction-id=${line.transaction_id}>
    <td>${formatDateDisplay(line.transaction_date)}</td>
    ${clipped(line.entity_name)}${clipped(line.reference)}
    <td class="clip" title=${line.transaction_type ?? ''}>${typeIcon(line.transaction_type)}
      <span class="reg-type">${line.transaction_type}</span></td>
    ${clipped(memoOf(line))}
    <td class="amount">${amount(line.credit_amount)}</td>
    <td class="amount">${amount(line.debit_amount)}</td>
    <td class="cell-tax-col"></td>
    <td class="clip" title=${typeof offset === 'string' ? offset : line.offset_account_name}>${line.offset_account_name}</td>
    <td class="cell-balance amount">${formatCurrency(line.balance)}</td>
    <td class="register-status">${lineButton('status', status.title, `status-${line.is_reconciled}`, status.sign)}</td>
    <td class="cell-actions">${lineButton('edit', 'Edit Transaction')}${lineButton('copy', 'Copy Transaction')}${lineButton(
      'delete',
      'Delete Transaction',
    )}</td>
  </tr>`;
}

/** Out of the Tab order: the keys of the line do the same, and a hundred lines would have hundreds of stops. */
function lineButton(action: string, title: string, classes = action, sign?: string): TemplateResult {
  return rowButton(action, title, { classes, sign, isTabStop: false });
}

function clipped(text: string | null): TemplateResult {
  return html`<td class="clip" title=${text ?? ''}>${text}</td>`;
}

function amount(value: string): string {
  return Number(value) === 0 ? '' : formatCurrency(value).replace('$', '');
}
