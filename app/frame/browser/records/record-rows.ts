// The rows of a list of records: a cell for each column, and the buttons of what a row offers.

import { type Content, html, nothing, type TemplateResult } from '../draw.ts';
import { amountCell } from '../figures.ts';
import { type IconName, icon } from '../icons.ts';
import { formatDateDisplay } from '../local-dates.ts';

export interface ListedRecord {
  id: number;
}

export interface Column<Row> {
  title: string;
  /**
   * How wide it is and when it goes: 'col-date roomy'. The widths are those of `tables.css`; `spare` leaves at 1360 px and
   * `roomy` on a phone. A column without a width shares what the others leave.
   */
  className?: string;
  /** The one column in bold: what is still owed. */
  leads?: true;
  /** A date in a `col-date` and an amount in a `col-amount` are written as such; a text is cut where it doesn't fit. */
  show(row: Row): Content;
}

/** Something that a row offers. It resolves to true when the list has to be read anew. */
export interface RowAction<Row> {
  text: string;
  /** 'delete' also answers the Delete key. */
  icon: IconName;
  run(row: Row): unknown;
  /** Left out for what every row offers. */
  isOffered?(row: Row): boolean;
  /** It changes nothing, so viewers are offered it too. */
  reads?: true;
}

export interface RowParts<Row> {
  columns: readonly Column<Row>[];
  /** How people call the record, for the labels of its boxes and buttons. */
  nameOf(row: Row): string;
  /** With it the first column is a link. */
  open?(row: Row): unknown;
  rowActions?: readonly RowAction<Row>[];
  rowClass?(row: Row): string;
  /** The class of the boxes, where other code looks for them. */
  tickClass?: string;
}

/** As many fit beside each other; where there are more, the last place is the menu's. */
const buttonsAtMost = 3;

export function headTemplate<Row>({ columns, rowActions }: RowParts<Row>, tickAll: Content): TemplateResult {
  return html`<tr>${tickAll}${columns.map(
    ({ title, className }) => html`<th class=${classesOf(className, isAmount(className) && 'amount')}>${title}</th>`,
  )}${rowActions ? actionsHead(rowActions.length === 1) : nothing}</tr>`;
}

/** Above the buttons of rows that have a menu in their place on a phone. */
export function actionsHead(isSingle = false): TemplateResult {
  return html`<th class="${isSingle ? 'col-action' : 'col-actions'} folds"><span class="visually-hidden">Actions</span></th>`;
}

export function rowTemplate<Row extends ListedRecord>(parts: RowParts<Row>, row: Row, isTicked?: boolean) {
  const name = parts.nameOf(row);
  return html`<tr tabindex="-1" data-id=${row.id} class=${parts.rowClass?.(row) ?? nothing}>
    ${
      isTicked === undefined
        ? nothing
        : html`<td class="col-tick"><input type="checkbox" class=${parts.tickClass ?? nothing} tabindex="-1" value=${row.id}
            aria-label="Select ${name}" .checked=${isTicked}></td>`
    }
    ${parts.columns.map((column, index) => cellTemplate(column, row, index === 0 && parts.open !== undefined))}
    ${parts.rowActions ? html`<td class="row-actions folds">${actionButtons(parts.rowActions, row, name)}</td>` : nothing}
  </tr>`;
}

export function offeredActions<Row>(actions: readonly RowAction<Row>[] | undefined, row: Row): RowAction<Row>[] {
  return (actions ?? []).filter((action) => action.isOffered?.(row) ?? true);
}

function cellTemplate<Row>({ className, leads, show }: Column<Row>, row: Row, isLink: boolean): TemplateResult {
  const value = show(row);
  // However a screen writes that there is nothing, the list shows it in one way.
  if (typeof value === 'string' && /^[-–—]$/.test(value)) return html`<td class=${classesOf(className, 'zero')}>–</td>`;
  const text = isDate(className) && typeof value === 'string' ? formatDateDisplay(value) : value;
  if (isAmount(className) && (typeof value === 'string' || typeof value === 'number'))
    return amountCell(value, classesOf(className, leads && 'leads'));
  if (isLink)
    return html`<td class=${classesOf(className, 'clip')}><button type="button" tabindex="-1" class="btn-link row-link"
      title=${typeof text === 'string' ? text : nothing}>${text || '–'}</button></td>`;
  if (isDate(className)) return html`<td class=${classesOf(className, 'date')}>${text || '–'}</td>`;
  if (typeof text !== 'string')
    return html`<td class=${classesOf(className, isAmount(className) && 'amount', leads && 'leads')}>${text}</td>`;
  return html`<td class=${classesOf(className, 'clip')} title=${text}>${text}</td>`;
}

/** Out of the way of Tab: the keys of the row do the same. */
function actionButtons<Row>(actions: readonly RowAction<Row>[], row: Row, name: string): Content {
  const offered = offeredActions(actions, row);
  if (offered.length === 0) return null;
  const needsMenu = actions.length > buttonsAtMost;
  const shown = needsMenu ? offeredActions(actions.slice(0, buttonsAtMost - 1), row) : offered;
  const buttons = shown.map(
    (action) => html`<button type="button" tabindex="-1" data-action=${actions.indexOf(action)} title=${action.text}
      class=${classesOf('row-button roomy', action.icon === 'delete' && 'delete', !action.reads && 'writes')}
      aria-label="${action.text} ${name}">${icon(action.icon)}</button>`,
  );
  const writes = !offered.some(({ reads }) => reads) && 'writes';
  // The menu always shows, the buttons when somebody is at the row.
  return needsMenu
    ? [buttons, menuButton(name, classesOf(writes))]
    : [menuButton(name, classesOf('unless-roomy', writes)), buttons];
}

/** Opens a menu with all that the row offers. With the class `unless-roomy` it is there only where buttons have no room. */
export function menuButton(name: string, className: string): TemplateResult {
  return html`<button type="button" tabindex="-1" class=${classesOf('row-button', className)} title="More"
    aria-label="More for ${name}" aria-haspopup="menu">${icon('more')}</button>`;
}

const isDate = (className = '') => className.includes('col-date');
const isAmount = (className = '') => className.includes('col-amount');

function classesOf(...classes: (string | false | undefined)[]): string {
  return classes.filter(Boolean).join(' ');
}
