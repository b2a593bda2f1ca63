// A report's table on screen. Figures of accounts open the entries behind them, names of records the record.
import { type Content, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { type ReportColumn, type ReportRow, type ReportTable, writeLabel, writeValue } from '../common/report-table.ts';

export interface RowActions {
  /** Undefined where the figure doesn't open anything. */
  openFigure(row: ReportRow, column: number): (() => unknown) | undefined;
  openRow(row: ReportRow): (() => unknown) | undefined;
  /** The figure whose entries stand beside the report. */
  isOpen(row: ReportRow, column: number): boolean;
  /** Rows below this one: whether they are shown, or undefined where there are none. */
  isUnfolded(row: ReportRow): boolean | undefined;
  /** What can be done with the record of a row, in a column of its own. */
  buttonsOf?(row: ReportRow): TemplateResult;
}

export function reportTemplate({ labelTitle, columns, rows }: ReportTable, actions: RowActions): TemplateResult {
  const hasNumbers = rows.some((row) => row.number);
  return html`<table class=${`report-table ${labelTitle === 'Date' ? 'by-date' : ''}`}><thead><tr><th scope="col">${labelTitle}</th>
      ${columns.map((column) => html`<th scope="col" class=${classOf(column)}>${column.title}</th>`)}
      ${actions.buttonsOf ? html`<th class="report-buttons roomy"><span class="visually-hidden">Actions</span></th>` : nothing}</tr></thead>
    <tbody>${rows.map((row, index) => rowTemplate(row, rows[index - 1], columns, hasNumbers, actions))}</tbody></table>`;
}

function rowTemplate(
  row: ReportRow,
  before: ReportRow | undefined,
  columns: readonly ReportColumn[],
  hasNumbers: boolean,
  actions: RowActions,
): TemplateResult {
  const { kind, values } = row;
  if (kind === 'section' && values.length === 0)
    return html`<tr class="report-section"><th scope="rowgroup" colspan=${columns.length + (actions.buttonsOf ? 2 : 1)}><span>${sectionName(row, actions)}</span></th></tr>`;
  const cells = columns.map((column, index) => {
    const text = writeValue(values[index] ?? null, column, kind);
    const open = text && column.type === 'amount' ? actions.openFigure(row, index) : undefined;
    const isOpen = open ? actions.isOpen(row, index) : false;
    return html`<td class=${`${classOf(column)} ${text === '–' ? 'zero' : ''} ${column.isGrowth ? toneOf(row, values[index]) : ''}`}>${
      open
        ? html`<button type="button" class="drill" title="Show the entries" aria-expanded=${isOpen} @click=${open}>${text}</button>`
        : text
    }</td>`;
  });
  const buttons = actions.buttonsOf ? html`<td class="report-buttons roomy">${actions.buttonsOf(row)}</td>` : nothing;
  return html`<tr class=${rowClass(row, before)}><td>${nameTemplate(row, hasNumbers, actions)}</td>${cells}${buttons}</tr>`;
}

/** Where sections can be closed, their names do it. */
function sectionName(row: ReportRow, { openRow, isUnfolded }: RowActions): Content {
  const toggle = openRow(row);
  if (!toggle) return row.label;
  return html`<button type="button" class="btn-link report-name" aria-expanded=${isUnfolded(row)!} @click=${toggle}>${icon('down')}${row.label}</button>`;
}

function nameTemplate(row: ReportRow, hasNumbers: boolean, actions: RowActions): Content {
  const { kind, number, depth } = row;
  const label = writeLabel(row);
  const open = actions.openRow(row);
  const unfolded = actions.isUnfolded(row);
  const name = open
    ? html`<button type="button" class="btn-link report-name" title=${tipOf(row, unfolded)} aria-expanded=${unfolded ?? nothing} @click=${open}>${label}</button>`
    : label;
  const isListed = hasNumbers && (kind === 'account' || kind === 'line');
  const indent = depth > 0 ? `margin-left: ${depth * 20}px` : nothing;
  return html`<span class="report-label">${isListed ? html`<span class="account-number">${number}</span>` : nothing}<span
    class=${row.isParent && depth === 0 ? 'report-parent' : nothing} style=${indent}>${name}</span></span>`;
}

/** Only for what leads to a register. */
function tipOf({ kind, accountId, isOwn }: ReportRow, unfolded: boolean | undefined): string | typeof nothing {
  if (kind !== 'account' || accountId === undefined || unfolded !== undefined) return nothing;
  return isOwn ? 'Click to view entries posted directly to this account' : 'Click to view register';
}

/** A total that doesn't follow the rows that it sums is a result between sections, as the gross profit is. */
function rowClass({ kind }: ReportRow, before: ReportRow | undefined): string {
  if (kind === 'grand') return 'report-result';
  if (kind !== 'total') return '';
  return !before || before.kind === 'total' || before.kind === 'grand' ? 'report-subresult' : 'report-total';
}

function toneOf({ isCost }: ReportRow, growth: unknown): string {
  if (typeof growth !== 'number') return '';
  return (isCost ? growth <= 0 : growth >= 0) ? 'text-success' : 'text-danger';
}

function classOf({ type, title }: ReportColumn): string {
  if (title === 'Number' || title.endsWith(' #')) return 'report-text report-number';
  if (type === 'change') return 'amount change';
  return type === 'amount' || type === 'count' ? `amount ${type === 'count' ? 'count-figure' : ''}` : 'report-text';
}
