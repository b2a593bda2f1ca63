// What stands around the rows of a list of records.
import { formatMoney, toCents } from '../../common/money.ts';
import { type Content, html, nothing, type TemplateResult } from '../draw.ts';
import { leadingAmount } from '../figures.ts';
import { formatNumber } from '../format.ts';
import { icon } from '../icons.ts';
import { placeBelow } from '../placement.ts';
import type { BulkAction, Figure, ListButton, RecordListOptions } from './list-options.ts';
import type { ListedRecord } from './record-rows.ts';
import { workOnce } from './table-rows.ts';

/** Without a summary the figures only keep their place. */
export function figuresTemplate<Summary>(figures: readonly Figure<Summary>[], summary?: Summary): TemplateResult[] {
  return figures.map(({ title, amount, count, text, isBad, id }) => {
    const value = summary === undefined ? undefined : (amount ?? count ?? text)!(summary);
    const shown =
      value === undefined ? '\u00a0' : amount ? leadingAmount(value) : count ? formatNumber(value, 0) : value;
    return html`<div class=${isBad && Number(value) ? 'text-danger' : nothing}><dt>${title}</dt><dd id=${id ?? nothing}
      >${shown}</dd></div>`;
  });
}

export function searchField(records: string, id?: string): TemplateResult {
  return html`<label class="search-field">${icon('search')}<span class="visually-hidden">Search ${records}</span>
    <input type="search" name="search" class="form-input" id=${id ?? nothing} placeholder="Search ${records}"></label>`;
}

/** On a phone the fields would push the rows out of sight: this shows and hides them. */
export function filterToggle(): TemplateResult {
  const toggle = ({ currentTarget }: Event) => {
    const button = currentTarget as HTMLElement;
    button.ariaExpanded = String(button.ariaExpanded !== 'true');
  };
  return html`<button type="button" class="btn filter-toggle" aria-expanded="false" @click=${toggle}>${icon('filter')}Filter</button>`;
}

/** Fields that are seldom needed, behind a button in the line of filters. It is marked while one of them is set. */
export function filterPanel(title: string, fields: Content): TemplateResult {
  const place = ({ currentTarget }: Event) => {
    const panel = currentTarget as HTMLElement;
    placeBelow(panel, panel.previousElementSibling!, 'left');
  };
  const open = ({ currentTarget }: Event) =>
    ((currentTarget as HTMLElement).nextElementSibling as HTMLElement).togglePopover();
  return html`<span class="filter-panel"><button type="button" class="form-select filter-button" @click=${open}>${title}</button>
    <div popover="auto" role="group" aria-label=${title} @toggle=${place}>${fields}</div></span>`;
}

export function headerButtons({ create, buttons = [] }: Pick<RecordListOptions<any>, 'create' | 'buttons'>): Content {
  return [
    ...buttons.map((button) => buttonTemplate(button, 'btn-quiet')),
    create && buttonTemplate(create, 'btn-primary'),
  ];
}

export function emptyTemplate({ empty, create, buttons = [] }: RecordListOptions<any>): TemplateResult {
  return html`<div class="empty-state">${icon(empty.icon)}<strong>${empty.title}</strong><p>${empty.text}</p>
    <div class="toolbar">${create && buttonTemplate(create, 'btn-primary')}
      ${buttons.filter((button) => button.fillsList).map((button) => buttonTemplate(button))}</div></div>`;
}

export function tickAllTemplate(id: string | undefined, tickAll: (isTicked: boolean) => void): TemplateResult {
  return html`<th class="col-tick"><input type="checkbox" id=${id ?? nothing} aria-label="Select all on this page"
    @change=${({ target }: Event) => tickAll((target as HTMLInputElement).checked)}></th>`;
}

interface Ticked<Row> {
  rows: Row[];
  run(action: BulkAction<Row>): unknown;
  clear(): void;
}

/** It shows once a row is ticked. */
export function bulkBarTemplate<Row extends ListedRecord>(
  { records, bulkActions = [], amountOf }: RecordListOptions<Row, any>,
  { rows, run, clear }: Ticked<Row>,
): TemplateResult {
  const press =
    (action: BulkAction<Row>) =>
    ({ currentTarget }: Event) =>
      workOnce((currentTarget as HTMLElement).parentElement!, () => run(action));
  return html`<div class="bulk-bar ${rows.length > 0 ? 'visible' : ''}" role="group" aria-label="Selected ${records}">
    <strong role="status">${rows.length} selected</strong>
    ${amountOf ? html`<span class="amount">${formatMoney(sumOf(rows.map(amountOf)))}</span>` : nothing}
    ${bulkActions.map(
      (action) => html`<button type="button" class="btn btn-small ${action.reads ? '' : 'writes'}"
        @click=${press(action)}>${icon(action.icon)}${action.text}</button>`,
    )}
    <button type="button" class="btn btn-small btn-quiet" @click=${clear}>Clear selection</button>
  </div>`;
}

function buttonTemplate({ text, icon: sign, run, reads }: ListButton, look = ''): TemplateResult {
  return html`<button type="button" class="btn ${look} ${reads ? '' : 'writes'}" @click=${run}>${icon(sign)}${text}</button>`;
}

function sumOf(amounts: readonly (string | number)[]): number {
  return amounts.reduce((sum: number, amount) => sum + (toCents(amount) ?? 0), 0);
}
