// The rows of the open register: its header with the opening balance, the lines, and between them the rows that are being
// typed in, which stay where they are whenever the lines are drawn anew.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency, formatNumber } from '../../../frame/browser/format.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import type { RegisterLine } from '../../common/register-line.ts';
import { balanceText, lineTemplate } from './register-line.ts';
import { register } from './register-state.ts';

type Row = HTMLTableRowElement;

/** What follows a row that is typed in and moves with it: its split lines, and what the server said about it. */
const companions = '.register-split-row, .register-row-message';

/** The line of which each row was made, as text. */
const drawnFrom = new WeakMap<Row, string>();

export function registerTable(): HTMLTableElement {
  return document.getElementById('registerTable') as HTMLTableElement;
}

export function registerBody(): HTMLTableSectionElement {
  return document.getElementById('registerTableBody') as HTMLTableSectionElement;
}

export function drawRegister(): void {
  const body = registerBody();
  const giveFocusBack = rememberFocus(body);
  arrange(body, placeTypedRows(body, makeRows(body)));
  makeRoomForAmounts();
  showLatestBalance(body);
  giveFocusBack();
}

/** Columns of a fixed width would let a large amount run into the next one. */
function makeRoomForAmounts(): void {
  const { lines, openingBalance } = register;
  const largest = (amounts: (number | string)[]) => Math.max(0, ...amounts.map((amount) => Math.abs(Number(amount))));
  const balance = largest([openingBalance, ...lines.map((line) => line.balance)]);
  const change = largest(lines.flatMap((line) => [line.debit_amount, line.credit_amount]));
  const { style } = registerTable();
  style.setProperty('--balance-length', String(formatCurrency(-balance).length));
  style.setProperty('--amount-length', String(formatNumber(change, 2).length));
}

export function focusLine(lineId: string | undefined): void {
  registerBody().querySelector<Row>(`.register-line[data-line-id="${lineId}"]`)?.focus();
}

/** The focus goes back to the same place in the same line or, when the line is gone, to the one in its place. */
function rememberFocus(body: HTMLTableSectionElement): () => void {
  const active = document.activeElement!;
  const row = body.contains(active)
    ? active.closest<Row>('.register-line')
    : // The row of an edit loses the focus while it is being saved.
      active === document.body && body.querySelector<Row>('.saved[data-line-id]');
  const index = row ? [...body.rows].indexOf(row) : -1;
  return () => {
    const lines = [...body.querySelectorAll<Row>('.register-line')];
    if (!body.querySelector('.register-line[tabindex="0"]')) lines.at(-1)?.setAttribute('tabindex', '0');
    if (!row) return;
    const next = lines.find(({ dataset }) => dataset.lineId === row.dataset.lineId) ?? body.rows[index] ?? lines.at(-1);
    const button = next?.querySelector<HTMLElement>(`[data-action="${active.getAttribute('data-action')}"]`);
    (button ?? next)?.focus({ preventScroll: true });
  };
}

/** The row for the next entry shows the balance that it will change. */
function showLatestBalance(body: Element): void {
  const latest = register.lines.at(-1)?.balance ?? register.openingBalance;
  for (const row of body.querySelectorAll('.register-entry-row:not([data-below-line])'))
    row.querySelector('.register-row-balance')!.textContent = balanceText(latest);
}

/** The line that a row of the open register shows. */
export function lineOfRow(row: Element | null): RegisterLine | undefined {
  return register.lines.find(({ id }) => String(id) === (row as Row | null)?.dataset.lineId);
}

function makeRows(body: Element): Row[] {
  const lines = makeLines(body);
  const empty = lines.length === 0 ? rowsOf(emptyTemplate()) : [];
  const header = rowsOf(headerTemplate());
  // The opening balance stands beside the oldest line.
  return register.sortOrder === 'oldest' ? [...header, ...lines, ...empty] : [...empty, ...lines.reverse(), ...header];
}

/** Lines that look as before keep their rows: most of them do when an entry is added at the end. */
function makeLines(body: Element): Row[] {
  const shown = new Map([...body.querySelectorAll<Row>('.register-line')].map((row) => [drawnFrom.get(row), row]));
  const texts = register.lines.map((line) => JSON.stringify(line));
  const missing = register.lines.filter((_, index) => !shown.has(texts[index]));
  const made = rowsOf(missing.map(lineTemplate)).values();
  return texts.map((text) => {
    const row = shown.get(text) ?? made.next().value!;
    drawnFrom.set(row, text);
    return row;
  });
}

function rowsOf(content: TemplateResult | TemplateResult[]): Row[] {
  const holder = document.createElement('tbody');
  draw(holder, content);
  return [...holder.rows];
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
    <td class="cell-account-header" colspan="8">${number ? `${number} — ` : ''}${name || 'Account'}</td>
    <td class="cell-balance amount">${formatCurrency(register.openingBalance)}</td>
    <td colspan="2"></td>
  </tr>`;
}

function emptyTemplate(): TemplateResult {
  const isFiltered = Object.values(register.filters).some(Boolean);
  return html`<tr class="register-empty"><td colspan="11">${
    isFiltered
      ? html`No line matches these filters.
          <button type="button" class="btn-link" data-action="clear-filters">Show all lines</button>`
      : `Nothing has been posted to this account yet.${mayWrite() ? ' Type the first entry below.' : ''}`
  }</td></tr>`;
}
