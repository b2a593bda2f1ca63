// One way to show a list of records: figures, a line of filters, rows, and a foot that keeps count, leads to the other
// pages and offers what can be done with the ticked rows. A screen says what it lists; how lists behave stands here.

import { parseAmount } from '../common/money.ts';
import type { Pagination } from '../common/pagination.ts';
import { notePlace, type Place } from './address.ts';
import { addStyles, draw, drawInPlace, html, nothing, repeat, type TemplateResult } from './draw.ts';
import { fillForm, readForm } from './form.ts';
import { askFor } from './latest.ts';
import styles from './record-list.css' with { type: 'text' };
import type { BulkAction, ListAnswer, ListViewOptions, RecordListOptions } from './records/list-options.ts';
import {
  bulkBarTemplate,
  emptyTemplate,
  figuresTemplate,
  filterToggle,
  headerButtons,
  searchField,
  tickAllTemplate,
} from './records/list-templates.ts';
import { pageControls } from './records/pagination.ts';
import { headTemplate, type ListedRecord, offeredActions, type RowAction, rowTemplate } from './records/record-rows.ts';
import { openRowMenu } from './records/row-menu.ts';
import { selectTableRow, watchRowKeys, workOnce } from './records/table-rows.ts';
import { RequestError } from './request.ts';
import { mayWrite, onCompanyChanged } from './state.ts';
import { mountView, registerView, whileShown } from './view.ts';

export type { BulkAction, Figure, ListAnswer, RecordListOptions } from './records/list-options.ts';
export { filterPanel } from './records/list-templates.ts';
export type { Column, RowAction } from './records/record-rows.ts';

addStyles(styles);

const pageSize = 100;
const filterDelayMs = 100;
/** They fill a large window. The others are drawn once these can be seen. */
const firstRowCount = 40;

/** Makes a view of one list. Its filters and its page are as they were when the user comes back to it. */
export function mountRecordList<Row extends ListedRecord, Summary = unknown>(
  view: string,
  options: ListViewOptions<Row, Summary>,
): RecordList<Row, Summary> {
  const section = mountView(view, { actions: headerButtons(options), body: null });
  const body = section.querySelector<HTMLElement>('.content-body')!;
  const list = new RecordList(body, options, (place) => notePlace(view, place));
  registerView(view, {
    async onShow(_, place) {
      const prepared = options.onShow?.();
      // The filters of the address may need choices that are still on their way.
      if (place) await prepared;
      await Promise.all([prepared, place ? list.goTo(place) : list.load()]);
    },
  });
  onCompanyChanged(() => list.reset());
  for (const follow of options.follows ?? []) follow(whileShown(view, () => list.load()));
  return list;
}

export class RecordList<Row extends ListedRecord, Summary = unknown> {
  /** Those of the page on screen. */
  rows: readonly Row[] = [];
  private readonly container: HTMLElement;
  private readonly options: RecordListOptions<Row, Summary>;
  private readonly onPlace: (place: Place) => void;
  private readonly tickedIds = new Set<number>();
  private pagination: Pagination = { page: 1, pageSize, totalCount: 0, totalPages: 0 };
  /** What was last asked for: the filters as a query. */
  private askedFilters = '';
  private filterTimer: ReturnType<typeof setTimeout> | undefined;

  /** `onPlace` hears of every page that is shown, by its number and its filters. */
  constructor(
    container: HTMLElement,
    options: RecordListOptions<Row, Summary>,
    onPlace: (place: Place) => void = () => {},
  ) {
    this.container = container;
    this.options = options;
    this.onPlace = onPlace;
    container.classList.add('record-list', 'unread');
    draw(container, this.frameTemplate());
    this.drawFigures();
    watchRowKeys(this.part('tbody'), 'tr[data-id]', {
      Enter: '.row-link',
      ' ': '.col-tick > input',
      Delete: (row) =>
        this.runRowAction(
          row,
          this.options.rowActions?.find(({ icon }) => icon === 'delete'),
        ),
    });
  }

  /** Reads the page on screen anew, or another one. */
  async load(page = this.pagination.page): Promise<void> {
    clearTimeout(this.filterTimer);
    const asking = askFor(this);
    const filters = this.readFilters();
    const isOtherList = filters.toString() !== this.askedFilters || page !== this.pagination.page;
    this.askedFilters = filters.toString();
    this.container.querySelector('.clear-filters')?.classList.toggle('hidden', this.askedFilters === '');
    const body = this.part('tbody');
    body.ariaBusy = 'true';
    try {
      const query = new URLSearchParams([...filters, ['page', String(page)], ['limit', String(pageSize)]]);
      const answer = await asking.answer(this.options.read(query));
      if (!answer) return;
      const shown = pageOf(answer, page);
      const { totalPages } = shown.pagination;
      // The last page went with its last row.
      if (page > Math.max(totalPages, 1)) return await this.load(totalPages || 1);
      const isUnseen = isOtherList || this.rows.length === 0;
      // Before the rows are drawn: afterwards the browser would have to lay them out for it first.
      if (isOtherList) this.part('.table-wrap').scrollTop = 0;
      this.show(shown, isUnseen ? firstRowCount : undefined);
      this.onPlace({ ...Object.fromEntries(filters), page: page > 1 ? String(page) : '' });
    } catch (error) {
      // Without an answer the rows on screen are better than none.
      if (!(error instanceof RequestError)) throw error;
      drawInPlace(body, this.failureTemplate());
    } finally {
      if (asking.isLatest()) {
        body.ariaBusy = null;
        this.container.classList.remove('unread');
      }
    }
  }

  /** Fills the fields above the list, those that aren't named with nothing, and lists what matches. */
  async filter(filters: Record<string, string> = {}): Promise<void> {
    await this.goTo({ ...filters, page: '' });
  }

  /** Shows the page and the filters that `onPlace` has named. */
  async goTo({ page, ...filters }: Place): Promise<void> {
    const form = this.container.querySelector<HTMLFormElement>('.filters');
    if (form) fillForm(form, filters);
    await this.load(Number(page) || 1);
  }

  /** What is set above the list. */
  readFilters(): URLSearchParams {
    const form = this.container.querySelector('.filters');
    const fields = Object.entries(form ? readForm(form) : {});
    return new URLSearchParams(fields.filter(([, value]) => value).map(([name, value]) => [name, String(value)]));
  }

  /** The rows whose boxes are ticked. */
  ticked(): Row[] {
    return this.rows.filter(({ id }) => this.tickedIds.has(id));
  }

  /** Ticks these rows of the page and no others. */
  tick(rows: readonly Row[]): void {
    this.tickedIds.clear();
    for (const { id } of rows) this.tickedIds.add(id);
    this.drawRows();
  }

  /** Follows boxes that were ticked or unticked. */
  takeTicks(): void {
    const boxes = this.container.querySelectorAll<HTMLInputElement>('tbody .col-tick > :checked');
    const ids = new Set([...boxes].map((box) => Number(box.value)));
    this.tick(this.rows.filter(({ id }) => ids.has(id)));
  }

  /** Draws a page as the server answers it. */
  show(answer: ListAnswer<Row, Summary>, drawnAtFirst = Number.POSITIVE_INFINITY): void {
    const { rows, pagination, summary } = pageOf(answer, this.pagination.page);
    this.rows = rows;
    this.pagination = pagination;
    const listedIds = new Set(rows.map(({ id }) => id));
    for (const id of this.tickedIds) if (!listedIds.has(id)) this.tickedIds.delete(id);
    const isWhole = this.askedFilters === '' || this.options.filtersKeepAll === true;
    this.container.classList.toggle('nothing-yet', pagination.totalCount === 0 && isWhole);
    this.drawFigures(summary);
    this.drawRows(drawnAtFirst);
    if (rows.length > drawnAtFirst) requestAnimationFrame(() => setTimeout(() => this.drawRows()));
  }

  /** Forgets what belongs to the books that were open. */
  reset(): void {
    clearTimeout(this.filterTimer);
    askFor(this);
    this.container.querySelector<HTMLFormElement>('.filters')?.reset();
    this.tickedIds.clear();
    this.rows = [];
    this.pagination = { page: 1, pageSize, totalCount: 0, totalPages: 0 };
    // Where the next books refuse to list anything, nothing else would take them away.
    this.drawFigures();
    this.drawFoot();
  }

  private drawFigures(summary?: Summary): void {
    const { figures } = this.options;
    if (figures) drawInPlace(this.part('.figures'), figuresTemplate(figures, summary));
  }

  private drawRows(atMost = this.rows.length): void {
    const { options, tickedIds } = this;
    const rows = this.rows.slice(0, atMost);
    const body = this.part('tbody');
    const elements = () => [...body.querySelectorAll<HTMLElement>('tr[data-id]')];
    const focusedIndex = elements().findIndex((row) => row.contains(document.activeElement));
    const isTicked = (row: Row) => (options.bulkActions ? tickedIds.has(row.id) : undefined);
    const rowTemplates = repeat(
      rows,
      ({ id }) => id,
      (row) => rowTemplate(options, row, isTicked(row)),
    );
    drawInPlace(body, rows.length > 0 ? rowTemplates : this.noMatchTemplate());
    // The keyboard goes on beside a row that is gone, and Tab always finds a row.
    const near = elements()[focusedIndex] ?? elements().at(-1);
    if (focusedIndex >= 0 && !body.contains(document.activeElement)) near?.focus();
    if (!body.querySelector('tr[tabindex="0"]')) elements()[0]?.setAttribute('tabindex', '0');
    this.drawFoot();
    // What was pressed may go with what it did: with the first record, the last tick, the last page.
    const pressed = document.activeElement;
    const hasGone = this.container.contains(pressed) && (!pressed!.checkVisibility() || pressed!.matches(':disabled'));
    if (hasGone) body.querySelector<HTMLElement>('tr[tabindex="0"]')?.focus();
  }

  private drawFoot(): void {
    const { options } = this;
    const ticked = this.ticked();
    const bulkBar = () =>
      bulkBarTemplate(options, {
        rows: ticked,
        run: (action) => this.runBulkAction(action),
        clear: () => this.tick([]),
      });
    const tickAll = this.container.querySelector<HTMLInputElement>('thead .col-tick > input');
    if (tickAll) {
      tickAll.checked = ticked.length > 0 && ticked.length === this.rows.length;
      tickAll.indeterminate = ticked.length > 0 && ticked.length < this.rows.length;
    }
    drawInPlace(
      this.part('.table-foot'),
      html`${options.bulkActions ? bulkBar() : nothing}<span class="spacer"></span>
        ${pageControls(this.pagination, (page) => this.load(page))}`,
    );
  }

  private async runBulkAction(action: BulkAction<Row>): Promise<void> {
    if ((await action.run(this.ticked())) !== true) return;
    this.tickedIds.clear();
    await this.load();
  }

  /** Waits for the next key, and does nothing where a field only ends up as it was. */
  private filterSoon(): void {
    clearTimeout(this.filterTimer);
    this.filterTimer = setTimeout(() => {
      const amounts = [...this.container.querySelectorAll<HTMLInputElement>('.filters .amount-field')];
      const isHalfTyped = amounts.some(({ value }) => value.trim() !== '' && parseAmount(value) === null);
      if (!isHalfTyped && this.readFilters().toString() !== this.askedFilters) void this.load(1);
    }, filterDelayMs);
  }

  private press(event: PointerEvent): void {
    const { open, rowActions } = this.options;
    const element = (event.target as Element).closest<HTMLTableRowElement>('tr[data-id]');
    if (!element) return;
    const button = (event.target as Element).closest<HTMLElement>('button, a, input');
    if (button?.ariaHasPopup) this.openMenu(element, button);
    else if (button?.dataset.action) this.runRowAction(element, rowActions![Number(button.dataset.action)]);
    else if (open && (button ? button.matches('.row-link') : isMeantForRow(event))) this.openRow(element);
    else if (!open && !button) selectTableRow(element);
  }

  private openRow(element: HTMLElement): void {
    void workOnce(element, () => this.options.open?.(this.rowOf(element)));
  }

  private runRowAction(element: HTMLElement, action: RowAction<Row> | undefined): void {
    if (!action || !this.offeredActions(element).includes(action)) return;
    void workOnce(element, async () => {
      if ((await action.run(this.rowOf(element))) === true) await this.load();
    });
  }

  private openMenu(element: HTMLElement, button: HTMLElement): void {
    const items = this.offeredActions(element).map((action) => ({
      ...action,
      run: () => this.runRowAction(element, action),
    }));
    openRowMenu(button, items);
  }

  private offeredActions(element: HTMLElement): RowAction<Row>[] {
    return offeredActions(this.options.rowActions, this.rowOf(element)).filter(({ reads }) => reads || mayWrite());
  }

  private rowOf(element: HTMLElement): Row {
    return this.rows.find(({ id }) => id === Number(element.dataset.id))!;
  }

  private part<Kind extends HTMLElement = HTMLElement>(selector: string): Kind {
    return this.container.querySelector<Kind>(selector)!;
  }

  private frameTemplate(): TemplateResult {
    const { options } = this;
    const { records, search, filters, figures, ids, bulkActions } = options;
    const filterSoon = () => this.filterSoon();
    const submit = (event: Event) => {
      event.preventDefault();
      void this.load(1);
    };
    const hasTwoLines = options.twoLines || options.columns.some(({ className }) => className === 'col-status');
    const tickAll = (isTicked: boolean) => this.tick(isTicked ? this.rows : []);
    return html`${figures ? html`<dl class="figures"></dl>` : nothing}
      ${
        search || filters
          ? html`<form class="toolbar filters" role="search" @input=${filterSoon} @change=${filterSoon} @submit=${submit}>
              ${search ? searchField(records, search.id) : nothing}${filters ? filterToggle() : nothing}${filters}
              <button type="button" class="btn btn-quiet clear-filters" @click=${() => this.filter()}>Clear</button></form>`
          : nothing
      }
      <div class="table-wrap fills-view"><table class="table ${hasTwoLines ? 'two-lines' : ''}">
        <thead>${headTemplate(options, bulkActions ? tickAllTemplate(ids?.tickAll, tickAll) : null)}</thead>
        <tbody id=${ids?.body ?? nothing} @click=${(event: PointerEvent) => this.press(event)}
          @change=${() => this.takeTicks()}></tbody>
      </table></div>
      <footer class="table-foot"></footer>
      ${emptyTemplate(options)}`;
  }

  private noMatchTemplate(): TemplateResult {
    return this.inPlaceOfRows(html`<strong>No ${this.options.records} match</strong>
      <button type="button" class="btn" @click=${() => this.filter()}>Clear the filters</button>`);
  }

  private failureTemplate(): TemplateResult {
    return this.inPlaceOfRows(html`<strong class="text-danger">Failed to load ${this.options.records}</strong>
      <button type="button" class="btn" @click=${() => this.load()}>Try again</button>`);
  }

  private inPlaceOfRows(content: TemplateResult): TemplateResult {
    const heads = [...this.container.querySelectorAll('th')].filter((head) => head.checkVisibility());
    return html`<tr><td colspan=${heads.length}><div class="empty-state">${content}</div></td></tr>`;
  }
}

interface ListPage<Row, Summary> extends ListAnswer<Row, Summary> {
  pagination: Pagination;
}

/** A page of an answer that holds everything. */
function pageOf<Row, Summary>(answer: ListAnswer<Row, Summary>, page: number): ListPage<Row, Summary> {
  const { rows, pagination } = answer;
  if (pagination) return { ...answer, pagination };
  const totalPages = Math.ceil(rows.length / pageSize);
  const shown = rows.slice((page - 1) * pageSize, page * pageSize);
  return { ...answer, rows: shown, pagination: { page, pageSize, totalCount: rows.length, totalPages } };
}

/** The whole row is the link, but not right beside its box and its buttons, nor where somebody has marked a text to copy. */
function isMeantForRow({ target }: Event): boolean {
  return !(target as Element).closest('.col-tick, .row-actions') && getSelection()?.type !== 'Range';
}
