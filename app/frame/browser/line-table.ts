// Lines that are typed in like a spreadsheet: those of invoices, bills, checks and journal entries. The form says what
// stands in a line; the table keeps a blank one waiting below, removes and moves them, and knows which are stored.
import { type Content, drawInto, html, nothing } from './draw.ts';
import { fillFields, readForm } from './form.ts';
import { icon } from './icons.ts';
import { readAmountField } from './inputs/amount-field.ts';
import { isSuggested } from './inputs/suggested-amount.ts';
import { rowsInWindow, showLater } from './records/later-rows.ts';

export type Line = HTMLTableRowElement;

/** In pixels, at the least: of a line with its fields, and of what a form has above and below its lines. */
const [lineHeight, formHeight] = [30, 200];

export interface LineTableOptions<Stored> {
  /** The body of the table that `lineSheet` draws. Others may empty it, and fill its lines without a key. */
  container: HTMLElement;
  /**
   * The cells of a line, between its number and the button that removes it. Fields are filled and read by their names. The
   * drawing is copied for each line, so listeners belong to the container.
   */
  cells(): Content;
  /** Puts pickers in front of a new line's selects. Fields with a name are filled afterwards. */
  wire?(line: Line, record?: Stored): void;
  /** Called whenever the totals may be others: lines were typed in, removed or moved. Keep it quick, it runs at each key. */
  onChange?(): void;
  /** Whether a line holds anything. Undefined, it does when a field differs from what the markup gives it. */
  isFilled?(line: Line): boolean | undefined;
  /** The next line comes only when Tab leaves the last field, not as soon as somebody types. */
  growsByTab?: boolean;
  /** A class of all lines. */
  lineClass?: string;
}

/** The table around the lines. Headings are `th`, the foot is a whole row; `keys` are those that only this form has. */
export function lineSheet(containerId: string, headings: Content, foot?: Content, keys?: Content): Content {
  return html`<div class="table-wrap sheet"><table class="table">
    <thead><tr><th class="col-line"></th>${headings}<th class="col-line"></th></tr></thead>
    <tbody id=${containerId}></tbody>
    ${foot ? html`<tfoot>${foot}</tfoot>` : nothing}
  </table>
  <div class="keys" aria-label="Shortcuts"><span><kbd>Alt</kbd><kbd>↑</kbd><kbd>↓</kbd> Move line</span>
    <span><kbd>Alt</kbd><kbd>Delete</kbd> Remove line</span>${keys}</div></div>`;
}

export class LineTable<Stored extends { id?: number }> {
  /** The number of the line added last. Whoever empties the container begins again with 0. */
  count = 0;
  readonly container: HTMLElement;
  private readonly options: LineTableOptions<Stored>;
  private readonly stored = new WeakMap<Element, Stored>();

  constructor(options: LineTableOptions<Stored>) {
    this.options = options;
    this.container = options.container;
    this.container.addEventListener('input', (event) => this.followEdit(event));
    this.container.addEventListener('change', (event) => this.followEdit(event));
    this.container.addEventListener('keydown', (event) => this.followKey(event), { capture: true });
    this.container.addEventListener('click', ({ target }) => {
      const button = (target as Element).closest('[data-line-action="remove"]');
      if (button) this.remove(this.lineOf(button)!);
    });
    this.container.addEventListener('pointerdown', (event) => {
      const handle = (event.target as Element).closest<HTMLElement>('[data-line-action="move"]');
      if (handle && event.button === 0) this.drag(this.lineOf(handle)!, handle, event);
    });
  }

  /** Begins with these lines, and a blank one below them. */
  fill(records: readonly Stored[] = []): void {
    this.clear();
    this.addLines(records);
    this.addWaitingLine();
    this.changed();
    showLater(this.lines().slice(rowsInWindow(lineHeight, formHeight)));
  }

  /** Appends a line, empty or with a record's values. Whoever adds several calls `changed` once they all stand. */
  append(record?: Stored): Line {
    return this.addLines([record])[0]!;
  }

  /** What the filled lines say, by the names of their fields; stored ones with their `id`. */
  read(): Record<string, any>[] {
    return this.filledLines().map((line) => ({ ...readForm(line), id: this.stored.get(line)?.id }));
  }

  /** The stored record that the line continues. */
  storedLine(line: Element): Stored | undefined {
    return this.stored.get(line);
  }

  clear(): void {
    this.container.replaceChildren();
    this.count = 0;
  }

  /** There is always a line to write in. */
  remove(line: Element): void {
    const next = line.nextElementSibling ?? line.previousElementSibling ?? this.append();
    const held = this.isFilled(line as Line);
    line.remove();
    this.renumber();
    this.changed();
    if (held) this.tellForm();
    focusLine(next);
  }

  /** Moves a line up (-1) or down (1) by one place. False where it can't go further. */
  move(line: Element, by: -1 | 1): boolean {
    const other = by < 0 ? line.previousElementSibling : line.nextElementSibling;
    // The blank line stays the last.
    const last = this.container.lastElementChild!;
    if (!other || (isWaiting(last) && (last === other || last === line))) return false;
    // The line itself stays in the page, and the focus in it.
    if (by < 0) line.after(other);
    else line.before(other);
    line.scrollIntoView({ block: 'nearest' });
    this.changed();
    this.tellForm();
    return true;
  }

  lines(): Line[] {
    return [...this.container.children] as Line[];
  }

  /** Those to be saved. */
  filledLines(): Line[] {
    return this.lines().filter((line) => this.isFilled(line));
  }

  /** A field of the line, by its name. */
  fieldIn(line: Element, name: string): HTMLInputElement {
    return line.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
  }

  /** What the amounts of these lines add up to. One that can't be read counts as 0; it stops the save. */
  sumCents(lines: readonly Element[] = this.lines(), name = 'amount'): number {
    return lines.reduce((sum, line) => sum + (readAmountField(this.fieldIn(line, name)) ?? 0), 0);
  }

  /** Leads to the line that waits to be written. */
  focusNext(line: Element | undefined = this.filledLines().at(-1)): void {
    focusLine((line ? line.nextElementSibling : this.container.firstElementChild) ?? this.append());
  }

  lineOf(element: Element): Line | null {
    const line = element.closest<Line>('tr');
    return line?.parentElement === this.container ? line : null;
  }

  /** To be called after lines were filled by code. */
  changed(): void {
    this.options.onChange?.();
  }

  /** No field has changed, but there is something to save, and to be asked about before the form closes. */
  private tellForm(): void {
    this.container.parentElement!.dispatchEvent(new Event('change', { bubbles: true }));
  }

  /** Chromium leaves the numbers below a removed line as they were until their counter changes. */
  private renumber(): void {
    const { style } = this.container;
    style.counterReset = style.counterReset ? '' : 'line';
  }

  private isFilled(line: Line): boolean {
    return this.options.isFilled?.(line) ?? fieldsOf(line).some((field) => isChanged(field) && !isSuggested(field));
  }

  private addLines(records: readonly (Stored | undefined)[]): Line[] {
    const model = drawInto<Line>(document.createElement('tbody'), this.template());
    labelCells(model, this.container.closest('table')!.tHead!.rows[0]!);
    const added = records.map(() => model.cloneNode(true) as Line);
    this.container.append(...added);
    for (const [index, line] of added.entries()) {
      this.count += 1;
      const record = records[index];
      this.options.wire?.(line, record);
      if (!record) continue;
      fillFields(line, record as Record<string, unknown>);
      if (record.id) this.stored.set(line, record);
    }
    return added;
  }

  private addWaitingLine(): void {
    const line = this.append();
    if (line.previousElementSibling) setWaiting(line, true);
  }

  private followEdit(event: Event): void {
    const line = this.lineOf(event.target as Element);
    if (!line) return;
    if (isUsersEdit(line, event)) {
      // An emptied line waits again. The first one doesn't: a form without any line is not complete.
      if (line.previousElementSibling) setWaiting(line, !this.isFilled(line));
      if (!this.options.growsByTab) this.keepWaitingLine(line);
    }
    this.changed();
  }

  /** To be called with a last line that was filled by code, on behalf of the user. */
  protected keepWaitingLine(line: Line): void {
    if (line === this.container.lastElementChild && this.isFilled(line)) this.addWaitingLine();
  }

  private followKey(event: KeyboardEvent): void {
    const line = this.lineOf(event.target as Element);
    if (!line) return;
    const { key, altKey, shiftKey } = event;
    if (key === 'Tab' && !shiftKey && event.target === lastStop(line)) {
      // The line has to be there before the focus moves on.
      this.keepWaitingLine(line);
    } else if (altKey && /^(ArrowUp|ArrowDown|Delete)$/.test(key)) {
      // Lists of suggestions take the arrows otherwise.
      event.preventDefault();
      event.stopPropagation();
      if (key === 'Delete') this.remove(line);
      else this.move(line, key === 'ArrowUp' ? -1 : 1);
    }
  }

  /** The line follows the pointer until it is let go. */
  private drag(line: Line, handle: HTMLElement, { pointerId, clientY }: PointerEvent): void {
    let lastY = clientY;
    const follow = (event: PointerEvent) => {
      const under = document.elementFromPoint(event.clientX, event.clientY);
      const target = under && this.lineOf(under);
      const by = event.clientY < lastY ? -1 : 1;
      lastY = event.clientY;
      // Where lines differ in height, the one that was passed may still lie under the pointer.
      const isAhead = (other: Node) =>
        Boolean(
          line.compareDocumentPosition(other) &
            (by < 0 ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING),
        );
      while (target && isAhead(target) && this.move(line, by));
    };
    handle.setPointerCapture(pointerId);
    line.classList.add('dragged');
    handle.addEventListener('pointermove', follow);
    handle.addEventListener(
      'lostpointercapture',
      () => {
        handle.removeEventListener('pointermove', follow);
        line.classList.remove('dragged');
      },
      { once: true },
    );
  }

  private template(): Content {
    const { cells, lineClass } = this.options;
    return html`<tr class=${lineClass ?? nothing}>
      <td class="line-number"><button type="button" class="line-button" data-line-action="move" tabindex="-1"
        title="Drag to move the line (Alt+↑, Alt+↓)" aria-label="Move line">${icon('drag')}</button><span></span></td>
      ${cells()}
      <td><button type="button" class="line-button" data-line-action="remove" tabindex="-1"
        title="Remove line (Alt+Delete)" aria-label="Remove line">${icon('close')}</button></td>
    </tr>`;
  }
}

/** Narrow windows show each cell below its heading. */
function labelCells(line: Line, { cells: headings }: HTMLTableRowElement): void {
  for (const [index, { textContent: heading }] of [...headings].entries())
    if (heading.trim()) line.cells[index]!.dataset.label = heading.trim();
}

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** Those that hold a value; the text field in front of a picker only shows one. */
function fieldsOf(line: Element): Field[] {
  return [...line.querySelectorAll<Field>('input:not([data-unguarded]), select, textarea')];
}

function isChanged(field: Field): boolean {
  if (field instanceof HTMLSelectElement) return field.selectedIndex > 0 && !field.selectedOptions[0]!.defaultSelected;
  if (field.type === 'checkbox')
    return (field as HTMLInputElement).checked !== (field as HTMLInputElement).defaultChecked;
  return field.value !== field.defaultValue;
}

function isWaiting(line: Element): boolean {
  return (line as HTMLElement).dataset.lgBlank === '1';
}

/** Nobody has to fill the line that waits; what it requires counts as soon as it holds something. */
function setWaiting(line: HTMLElement, waits: boolean): void {
  if (waits === isWaiting(line)) return;
  if (waits) line.dataset.lgBlank = '1';
  else delete line.dataset.lgBlank;
  line.classList.toggle('sheet-next', waits);
  for (const field of fieldsOf(line)) {
    if (waits && field.required) field.dataset.required = '';
    if (field.dataset.required === '') field.required = !waits;
  }
}

/** Forms also fill lines by code, which must not add any. A pick from a list is announced by code too. */
function isUsersEdit(line: Element, event: Event): boolean {
  return event.isTrusted || (event.type === 'change' && line.contains(document.activeElement));
}

function focusLine(line: Element): void {
  // It may be one that comes on screen later.
  (line as HTMLElement).hidden = false;
  line.querySelector<HTMLElement>('select, input, textarea')?.focus();
}

/** Where Tab leaves the line. */
function lastStop(line: Element): Element | undefined {
  return [...line.querySelectorAll<HTMLElement>('input, select, textarea, button')].findLast(
    (element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility(),
  );
}
