// Suggestions under a free-text field: the rest of the best match is completed behind the cursor, and what isn't on
// file can be added from the list.
import { type Content, draw, html, nothing } from '../draw.ts';
import { placeOf, windowSize } from '../placement.ts';
import { rankChoices } from './option-ranking.ts';

export interface SuggestionOptions<Item> {
  /** The items to choose from, or a function that answers those for the typed text in the order to be shown. */
  items: readonly Item[] | ((typed: string) => readonly Item[]);
  /** The text put into the field when the item is chosen. */
  label(item: Item): string;
  id?(item: Item): string | number | null | undefined;
  /** The field's data attribute that takes the chosen item's id. */
  idKey?: string;
  onSelect?(item: Item): void;
  renderItem?(item: Item): Content;
  /** Heading under which the item stands. */
  group?(item: Item): string;
  addNew?: { caption?(typed: string): string; onClick(typed: string): void };
  /** Marks the field when it is left with text that `isExactMatch` rejects. */
  warnInvalid?: boolean;
  isExactMatch?(text: string): boolean;
  minWidth?: number;
  /** The list is as wide as its content, not as the field. */
  autoWidth?: boolean;
  maxHeight?: number;
  refocusOnSelect?: boolean;
}

interface ListState {
  /** The next focus of the field follows a choice and doesn't open the list again. */
  justSelected: boolean;
  /** The user is pressing the list or its scroll bar. */
  interacting: boolean;
}

type Dropdown = HTMLElement & { _saState?: ListState };

const drawnAtMost = 100;
const leaveDelayMs = 200;
const notFoundHint = 'Not found - Click "Add New" or select from list';
const attached = new WeakMap<HTMLInputElement, Suggestions<any>>();

export const SmartAutocomplete = {
  /**
   * Binds a text field and the element that shows its list. Whoever fills the field itself uses `fill`. A form that
   * does this at each opening gives the field new options.
   */
  attach<Item>(input: HTMLInputElement, dropdown: HTMLElement, options: SuggestionOptions<Item>): Suggestions<Item> {
    const before = attached.get(input);
    if (before) {
      before.options = options;
      return before;
    }
    const suggestions = new Suggestions(input, dropdown, options);
    attached.set(input, suggestions);
    return suggestions;
  },

  /** For items that arrive while somebody is typing into a field already. */
  redrawOpenList(input: Element | null): void {
    attached.get(input as HTMLInputElement)?.redrawOpenList();
  },
};

/** One field with its list. */
export class Suggestions<Item> {
  private readonly input: HTMLInputElement;
  private readonly dropdown: Dropdown;
  options: SuggestionOptions<Item>;
  private readonly state: ListState = { justSelected: false, interacting: false };
  private items: readonly Item[] = [];
  /** The highlighted entry, the one for adding included; -1 for none. */
  private selectedIndex = -1;
  /** What the user really typed, without the completion. */
  private typed = '';
  private completes = false;
  private leftByTab = false;

  constructor(input: HTMLInputElement, dropdown: Dropdown, options: SuggestionOptions<Item>) {
    this.input = input;
    this.dropdown = dropdown;
    this.options = options;
    dropdown._saState = this.state;
    dropdown.classList.add('autocomplete-dropdown');
    dropdown.style.display = 'none';
    dropdown.setAttribute('role', 'listbox');
    // Browsers let Tab stop at a list that scrolls.
    dropdown.tabIndex = -1;
    input.autocomplete = 'off';
    input.setAttribute('role', 'combobox');
    input.setAttribute('aria-autocomplete', 'both');
    input.setAttribute('aria-expanded', 'false');
    this.listenToField();
    this.listenToList();
  }

  /** Puts a name into the field as if it had been chosen, and gives the field the focus without opening the list. */
  fill(text: string, id?: string | number | null): void {
    this.input.value = text;
    this.storeId(id);
    this.markInvalid(false);
    this.close();
    this.state.justSelected = true;
    if (this.options.refocusOnSelect !== false) this.input.focus();
    // A field that had the focus all the time gets no focus event that would use the mark up.
    if (document.activeElement === this.input) this.state.justSelected = false;
  }

  close(): void {
    this.dropdown.style.display = 'none';
    this.selectedIndex = -1;
    this.input.setAttribute('aria-expanded', 'false');
  }

  redrawOpenList(): void {
    const isBeingUsed = this.selectedIndex >= 0 || this.state.interacting;
    if (this.isOpen() && !isBeingUsed) this.suggest(this.typed, { completes: this.completes });
  }

  private listenToField(): void {
    const { input, state } = this;
    input.addEventListener('focus', () => {
      this.leftByTab = false;
      if (!state.justSelected) this.suggest(input.value, { completes: false });
      state.justSelected = false;
    });
    input.addEventListener('input', (event) => {
      const hasCompletion = input.selectionStart !== input.selectionEnd;
      this.storeId(null);
      this.suggest(hasCompletion ? input.value.slice(0, input.selectionStart!) : input.value, {
        completes: !(event as InputEvent).isComposing && !/^delete/.test((event as InputEvent).inputType ?? ''),
      });
    });
    input.addEventListener('keydown', (event) => this.handleKey(event));
    input.addEventListener('blur', () => setTimeout(() => this.leave(), leaveDelayMs));
  }

  private listenToList(): void {
    const { dropdown, state } = this;
    dropdown.addEventListener('mousedown', (event) => {
      // The field keeps the focus while the list or its scroll bar is used.
      event.preventDefault();
      state.interacting = true;
      document.addEventListener('mouseup', () => setTimeout(() => (state.interacting = false)), { once: true });
    });
    dropdown.addEventListener('click', (event) => {
      const entry = (event.target as Element).closest<HTMLElement>('.autocomplete-item');
      if (entry) this.take(Number(entry.dataset.index));
    });
  }

  private handleKey(event: KeyboardEvent): void {
    const { input } = this;
    this.leftByTab = event.key === 'Tab';
    if (event.key === 'Backspace' && input.selectionStart !== input.selectionEnd && this.hasCompletion()) {
      event.preventDefault();
      input.value = this.typed;
      this.storeId(null);
      this.suggest(this.typed, { completes: false });
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault();
      if (this.isOpen()) this.highlight(this.selectedIndex + (event.key === 'ArrowDown' ? 1 : -1));
      else this.suggest(input.value, { completes: false });
    } else if ((event.key === 'Enter' || event.key === 'Tab') && this.isOpen() && this.selectedIndex >= 0) {
      event.preventDefault();
      this.take(this.selectedIndex);
    } else if (event.key === 'Enter') {
      // The row or form around the field saves now, before the field is left.
      this.acceptFullName();
    } else if (event.key === 'Escape' && this.isOpen()) {
      // Only the list closes, not the row or the dialog around the field.
      event.preventDefault();
      event.stopPropagation();
      this.close();
    }
  }

  private suggest(typed: string, { completes }: { completes: boolean }): void {
    this.typed = typed;
    this.completes = completes;
    this.selectedIndex = -1;
    this.items = this.findItems(typed);
    if (this.items.length === 0 && !this.options.addNew) {
      this.close();
      return;
    }
    if (completes) this.complete();
    this.drawList();
    this.dropdown.style.display = 'block';
    this.input.setAttribute('aria-expanded', 'true');
    this.place();
  }

  private findItems(typed: string): readonly Item[] {
    const { items, label } = this.options;
    if (typeof items === 'function') return items(typed);
    const choices = items.map((item) => ({ value: '', label: label(item), group: '', special: false, item }));
    return rankChoices(choices, typed).map((choice) => choice.item);
  }

  /** Writes the rest of the best match behind the cursor, selected, so that the next key replaces it. */
  private complete(): void {
    const { input, typed } = this;
    if (typed.trim() === '' || input.value !== typed) return;
    const beginning = typed.toLowerCase();
    let best: string | undefined;
    // There may be thousands, at every key.
    for (const item of this.items) {
      const name = this.options.label(item);
      if (name.slice(0, typed.length).toLowerCase() !== beginning) continue;
      // A name typed in full is not continued to a longer one.
      if (name.length === typed.length) return;
      best ??= name;
    }
    if (!best) return;
    input.value = typed + best.slice(typed.length);
    input.setSelectionRange(typed.length, input.value.length);
  }

  private hasCompletion(): boolean {
    return this.input.selectionStart === this.typed.length && this.input.selectionEnd === this.input.value.length;
  }

  private drawList(): void {
    const { renderItem, label, group, addNew } = this.options;
    const drawn = this.items.slice(0, drawnAtMost);
    const hidden = this.items.length - drawn.length;
    let heading = '';
    draw(this.dropdown, [
      ...drawn.map((item, index) => {
        const itsGroup = group?.(item) ?? '';
        const isNewGroup = itsGroup !== '' && itsGroup !== heading;
        heading = itsGroup;
        return html`${isNewGroup ? html`<div class="autocomplete-group">${itsGroup}</div>` : nothing}
          <div class="autocomplete-item" role="option" data-index=${index}>${renderItem?.(item) ?? label(item)}</div>`;
      }),
      hidden > 0 ? html`<div class="autocomplete-more">${hidden} more, type to find them</div>` : nothing,
      addNew ? addNewEntry(drawn.length, addNew.caption?.(this.typed.trim()) ?? defaultCaption(this.typed)) : nothing,
    ]);
  }

  private entries(): HTMLElement[] {
    return [...this.dropdown.querySelectorAll<HTMLElement>('.autocomplete-item')];
  }

  /** Stops at the last entry; above the first one nothing is highlighted. */
  private highlight(index: number): void {
    const entries = this.entries();
    this.selectedIndex = Math.max(-1, Math.min(index, entries.length - 1));
    for (const [position, entry] of entries.entries()) {
      entry.classList.toggle('selected', position === this.selectedIndex);
      entry.setAttribute('aria-selected', String(position === this.selectedIndex));
    }
    entries[this.selectedIndex]?.scrollIntoView({ block: 'nearest' });
  }

  private take(index: number): void {
    const item = this.items[index];
    if (index < Math.min(this.items.length, drawnAtMost) && item !== undefined) {
      this.fill(this.options.label(item), this.options.id?.(item));
      this.options.onSelect?.(item);
    } else {
      this.close();
      this.options.addNew?.onClick(this.typed.trim());
    }
  }

  private leave(): void {
    const { input, dropdown, state, options } = this;
    if (state.interacting || document.activeElement === input) return;
    if (this.isOpen() && !this.leftByTab && dropdown.matches(':hover')) {
      state.justSelected = true;
      input.focus();
      return;
    }
    this.acceptFullName();
    const text = input.value.trim();
    if (options.warnInvalid) this.markInvalid(text !== '' && !options.isExactMatch?.(text));
    this.close();
  }

  /** Takes a name whose beginning was typed, and left, before the items were there. */
  acceptTyped(): void {
    if (this.completes) {
      this.items = this.findItems(this.typed);
      this.complete();
    }
    this.acceptFullName();
  }

  /** A name typed in full is as good as one that was picked, when only one item bears it. */
  private acceptFullName(): void {
    const { id, label, onSelect } = this.options;
    const name = this.input.value.trim().toLowerCase();
    if (name === '') return;
    const bearers = this.findItems(name).filter((item) => label(item).trim().toLowerCase() === name);
    const [item] = bearers;
    if (!item || bearers.length > 1) return;
    this.input.value = label(item);
    if (!id || this.input.dataset[this.idKey()]) return;
    this.storeId(id(item));
    onSelect?.(item);
  }

  private storeId(id: string | number | null | undefined): void {
    if (this.options.id || id) this.input.dataset[this.idKey()] = id === null || id === undefined ? '' : String(id);
  }

  private idKey(): string {
    return this.options.idKey ?? 'id';
  }

  private markInvalid(isInvalid: boolean): void {
    const { input } = this;
    input.classList.toggle('invalid-entry', isInvalid);
    if (isInvalid) input.title = notFoundHint;
    else if (input.title === notFoundHint) input.title = '';
  }

  private isOpen(): boolean {
    return this.dropdown.style.display !== 'none';
  }

  private place(): void {
    const { style } = this.dropdown;
    const { minWidth = 0, maxHeight = 300, autoWidth } = this.options;
    const box = placeOf(this.input);
    const page = windowSize();
    const width = Math.max(box.width, minWidth);
    const below = page.height - box.bottom;
    const opensUp = below < maxHeight && box.top > below;
    style.position = 'fixed';
    style.left = `${Math.max(0, Math.min(box.left, page.width - width - 8))}px`;
    style.minWidth = `${width}px`;
    style.width = autoWidth ? 'max-content' : `${width}px`;
    style.maxHeight = `${Math.min(maxHeight, Math.max(160, (opensUp ? box.top : below) - 8))}px`;
    style.top = opensUp ? 'auto' : `${box.bottom}px`;
    style.bottom = opensUp ? `${page.height - box.top}px` : 'auto';
  }
}

function addNewEntry(index: number, caption: string): Content {
  return html`<div class="autocomplete-item add-new" role="option" data-index=${index}>${caption}</div>`;
}

function defaultCaption(typed: string): string {
  return typed.trim() === '' ? '+ Add new' : `+ Add "${typed.trim()}"`;
}
