// The draws into which a total is divided, typed in below the lines of an estimate or in the view of an invoice.
import { formatCents } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { EstimateDraw } from '../../common/estimates.ts';

export interface ScheduleTableOptions {
  /** Begins the ids: the draws of 'estimateSchedule' stand in `estimateScheduleBody`. */
  prefix: string;
  /** Begins the classes of the fields. */
  classPrefix: string;
  /** What the draws should come to. */
  totalCents(): number;
  currency(): string | null;
}

/** A draw as the server takes it. */
export interface SentDraw {
  id?: number;
  label: string;
  amount: string;
  due_date: string | null;
  due_condition: string | null;
  sort_order: number;
}

/** The sheet for a table with this prefix, and below it what fills in amounts. */
export function scheduleSheet(prefix: string, table: () => ScheduleTable): Content {
  return html`${lineSheet(
    `${prefix}Body`,
    html`<th>Draw</th><th class="col-amount amount">Amount</th><th>Due date</th><th>or condition</th>`,
  )}
    <div class="toolbar fold-list">
      <button type="button" class="btn btn-quiet" @click=${() => table().addDraw()}>${icon('add')}Add draw</button>
      <button type="button" class="btn btn-quiet" @click=${() => table().splitEvenly()}>${icon('split')}Split evenly</button>
      <button type="button" class="btn btn-quiet" @click=${() => table().fillRemaining()}>${icon('total')}Rest into the last</button>
      <span class="spacer"></span><span class="with-icon" id="${prefix}Balance" role="status"></span></div>`;
}

export class ScheduleTable extends LineTable<EstimateDraw> {
  private readonly scheduleOptions: ScheduleTableOptions;

  constructor(options: ScheduleTableOptions) {
    super({
      container: document.getElementById(`${options.prefix}Body`)!,
      cells: () => cellsTemplate(options.classPrefix),
      wire: (line, record) => {
        if (!record?.invoice_id) return;
        // Its invoice stands.
        amountOf(line).readOnly = true;
        amountOf(line).title = `Billed by invoice ${record.invoice_number}`;
      },
      onChange: () => this.showBalance(),
    });
    this.scheduleOptions = options;
  }

  /** The line that waits becomes the next draw. */
  addDraw(): void {
    const line = this.lines().at(-1)!;
    const label = labelOf(line);
    label.value = this.usualLabel(line);
    // The table takes a change for the user's own where the focus is.
    amountOf(line).focus();
    label.dispatchEvent(new Event('change', { bubbles: true }));
  }

  /** Divides what is not billed yet among the draws. The last one takes the cents that are left. */
  splitEvenly(): void {
    const open = this.openDraws();
    const openCents = Math.max(this.scheduleOptions.totalCents() - this.sumCents(this.billedDraws()), 0);
    const eachCents = Math.floor(openCents / open.length);
    for (const line of open) writeAmountField(amountOf(line), eachCents);
    if (open.length > 0) writeAmountField(amountOf(open.at(-1)!), openCents - eachCents * (open.length - 1));
    this.changed();
  }

  /** The last draw gets what the others leave of the total. */
  fillRemaining(): void {
    const last = this.openDraws().at(-1);
    if (!last) return;
    const others = this.filledLines().filter((line) => line !== last);
    writeAmountField(amountOf(last), Math.max(this.scheduleOptions.totalCents() - this.sumCents(others), 0));
    this.changed();
  }

  /** To be asked before a save: a draw of nothing would be lost. */
  isComplete(): boolean {
    const empty = this.filledLines().find((line) => centsOf(line) <= 0);
    return !empty || complainAbout(amountOf(empty), `${this.labelText(empty)} has no amount`);
  }

  items(): SentDraw[] {
    return this.filledLines().map((line, place) => {
      const { id, due_date, due_condition } = this.readDraw(line);
      return {
        id,
        label: this.labelText(line),
        amount: centsToDecimal(centsOf(line)),
        due_date: due_date || null,
        due_condition: due_condition || null,
        sort_order: place,
      };
    });
  }

  private showBalance(): void {
    const { prefix, totalCents, currency } = this.scheduleOptions;
    const sum = this.sumCents();
    const difference = totalCents() - sum;
    const money = (cents: number) => formatCents(cents, currency());
    const place = document.getElementById(`${prefix}Balance`)!;
    const sums = `Scheduled: ${money(sum)} / ${money(totalCents())}`;
    place.classList.toggle('text-success', difference === 0);
    place.classList.toggle('text-warning', difference !== 0);
    const kind = difference > 0 ? 'remaining' : 'over';
    draw(
      place,
      difference === 0 ? html`${sums} ${icon('done')} Balanced` : `${sums} (${money(Math.abs(difference))} ${kind})`,
    );
  }

  private openDraws(): Line[] {
    return this.filledLines().filter((line) => !amountOf(line).readOnly);
  }

  private billedDraws(): Line[] {
    return this.filledLines().filter((line) => amountOf(line).readOnly);
  }

  private readDraw(line: Line) {
    const text = (name: string) => line.querySelector<HTMLInputElement>(`[name="${name}"]`)!.value.trim();
    return { id: this.storedLine(line)?.id, due_date: text('due_date'), due_condition: text('due_condition') };
  }

  private labelText(line: Line): string {
    return labelOf(line).value.trim() || this.usualLabel(line);
  }

  private usualLabel(line: Line): string {
    return `Draw ${this.lines().indexOf(line) + 1}`;
  }
}

const labelOf = (line: Line) => line.querySelector<HTMLInputElement>('[name="label"]')!;
const amountOf = (line: Line) => line.querySelector<HTMLInputElement>('[name="amount"]')!;
const centsOf = (line: Line) => readAmountField(amountOf(line)) ?? 0;

function cellsTemplate(classPrefix: string): Content {
  return html`<td><input class="form-input ${classPrefix}-label" name="label" placeholder="Draw" aria-label="Draw" autocomplete="off"></td>
    <td><input class="form-input amount amount-field ${classPrefix}-amount" name="amount" inputmode="decimal" placeholder="0.00"
      aria-label="Amount of the draw" autocomplete="off"></td>
    <td><input class="form-input ${classPrefix}-due-date" type="date" name="due_date" aria-label="Due date of the draw"></td>
    <td><input class="form-input ${classPrefix}-due-condition" name="due_condition" placeholder="e.g. Upon completion"
      aria-label="Condition of the draw" autocomplete="off"></td>`;
}
