// The rows of a table that may have ten thousand of them: only those in sight stand in the page, so that opening, sorting and
// ticking take as long as with ten. All rows are equally high.
import { drawInPlace, html, repeat, type TemplateResult } from '../draw.ts';
import { onAllRowsWanted } from './all-rows.ts';

/** Fewer are drawn as they are. */
const longFrom = 150;
/** Rows beyond both edges, for whoever scrolls. */
const spareRows = 30;

export class LongRows<Row extends { id: number }> {
  private rows: readonly Row[] = [];
  private readonly body: HTMLTableSectionElement;
  private readonly template: (row: Row) => TemplateResult;
  private readonly columnCount: number;
  private rowHeight = 33;
  private drawn = { first: 0, last: 0 };

  constructor(body: HTMLTableSectionElement, columnCount: number, template: (row: Row) => TemplateResult) {
    this.body = body;
    this.columnCount = columnCount;
    this.template = template;
    const follow = () => requestAnimationFrame(() => this.follow());
    // Whatever scrolls: on a phone it is the page.
    document.addEventListener('scroll', follow, { capture: true, passive: true });
    window.addEventListener('resize', follow, { passive: true });
    onAllRowsWanted(() => this.body.checkVisibility() && this.draw({ first: 0, last: this.rows.length }));
  }

  show(rows: readonly Row[]): void {
    this.rows = rows;
    this.draw(this.inSight());
  }

  /** Draws again what has changed of the rows in the page. */
  redraw(): void {
    this.draw(this.drawn);
  }

  /** Scrolls a row into sight. */
  reveal(row: Row): void {
    const index = this.rows.indexOf(row);
    if (index < 0) return;
    const { first, last } = this.drawn;
    if (index < first || index >= last) this.draw(this.around(index, index));
    const place = index - this.drawn.first;
    this.body.querySelectorAll('tr:not(.rows-away)')[place]?.scrollIntoView({ block: 'nearest' });
  }

  private follow(): void {
    if (this.rows.length < longFrom || !this.body.checkVisibility()) return;
    const { first, last } = this.inSight();
    if (first < this.drawn.first - spareRows / 2 || last > this.drawn.last + spareRows / 2) this.draw({ first, last });
    else if ((first === 0 && this.drawn.first > 0) || (last === this.rows.length && this.drawn.last < last))
      this.draw({ first, last });
  }

  private inSight(): { first: number; last: number } {
    if (this.rows.length < longFrom) return { first: 0, last: this.rows.length };
    const { top } = this.body.getBoundingClientRect();
    const frame = this.body.closest('.table-wrap')!.getBoundingClientRect();
    const [from, to] = [Math.max(frame.top, 0), Math.min(frame.bottom, window.innerHeight)];
    return this.around((from - top) / this.rowHeight, (to - top) / this.rowHeight);
  }

  private around(from: number, to: number): { first: number; last: number } {
    const within = (index: number) => Math.min(Math.max(Math.round(index), 0), this.rows.length);
    const first = within(Math.min(from, this.rows.length) - spareRows);
    return { first, last: within(Math.max(to, first) + spareRows) };
  }

  private draw({ first, last }: { first: number; last: number }): void {
    this.drawn = { first, last: Math.min(last, this.rows.length) };
    const rows = repeat(this.rows.slice(first, last), ({ id }) => id, this.template);
    drawInPlace(this.body, html`${this.gap(first)}${rows}${this.gap(this.rows.length - this.drawn.last)}`);
    const height = this.body.querySelector<HTMLElement>('tr:not(.rows-away)')?.offsetHeight;
    if (!height || height === this.rowHeight) return;
    this.rowHeight = height;
    if (this.rows.length >= longFrom) this.draw(this.drawn);
  }

  /** What stands for rows that aren't drawn. */
  private gap(rowCount: number): TemplateResult {
    return html`<tr class="rows-away" ?hidden=${rowCount === 0}><td colspan=${this.columnCount}
      style="height: ${rowCount * this.rowHeight}px"></td></tr>`;
  }
}
