// Selects over the shared lists. In the page such a select holds the empty and the chosen option only: a form of 50
// lines over 2,000 accounts would otherwise take seconds to open. Setting its `value` brings the option along, the
// focus brings the rest, and `optionsOf` gives the whole list to whoever needs it.
import { formatCurrency } from './format.ts';
import { accountLabel, accountsByType } from './inputs/account-order.ts';
import { type ComboOptions, ComboSelect, forgetTyped, redrawOpenList } from './inputs/combo-select.ts';
import type { Choice } from './inputs/option-ranking.ts';
import { choicesInPage, followSelect, offerLongList } from './inputs/select-options.ts';
import {
  type Account,
  accountList,
  type Customer,
  customerList,
  type Item,
  itemList,
  type SharedList,
  type Vendor,
  vendorList,
} from './lists.ts';
import { onCompanyChanged } from './state.ts';

export { chooseStored, optionsOf } from './inputs/select-options.ts';

export interface PickerOptions<Row> {
  /** Text of the empty option and of the empty field. */
  placeholder?: string;
  /** Which records are offered. It is asked again at each opening, so it may follow other fields of the form. */
  where?(row: Row): boolean;
  /** Records that mostly belong here stand first, and all others below this heading. */
  prefers?: { where(row: Row): boolean; others: string };
  /** What a record is called in this field, if not by its usual name. */
  label?(row: Row): string;
  /** The list is read only when somebody looks into it, for fields that often stay as they are. */
  waits?: true;
  /**
   * The name of the form, whose next new record gets the account of the last one. For the account that each record of the form
   * has: an empty field would be filled in an old record, too.
   */
  remembers?: string;
  /** How the text field in front behaves; false leaves the select bare, or to a line grid. */
  combo?: ComboOptions | false;
}

/**
 * Options that already stand in the select, such as a form's own commands or a record's inactive account, are kept
 * and offered beside the list. Answers the text field in front of the select.
 */
export function accountPicker(select: HTMLSelectElement, options: PickerOptions<Account> = {}) {
  return makePicker(select, accounts, options);
}

export function customerPicker(select: HTMLSelectElement, options: PickerOptions<Customer> = {}) {
  return makePicker(select, customers, options);
}

export function vendorPicker(select: HTMLSelectElement, options: PickerOptions<Vendor> = {}) {
  return makePicker(select, vendors, options);
}

/** Products and services. */
export function itemPicker(select: HTMLSelectElement, options: PickerOptions<Item> = {}) {
  return makePicker(select, items, options);
}

/**
 * A picker over a list of an area's own, such as the members of a church. To be made once, at the top level of a module:
 * `export const memberPicker = pickerOver(memberList, 'Select Member...', (member) => member.donor_name);`
 */
export function pickerOver<Row extends { id: number }>(
  list: SharedList<Row>,
  placeholder: string,
  nameOf: (row: Row) => string,
): (select: HTMLSelectElement, options?: PickerOptions<Row>) => HTMLInputElement | undefined {
  const source = new ChoiceSource(list, placeholder, (rows) => rows.map((row) => choiceOf(row, nameOf(row))));
  return (select, options = {}) => makePicker(select, source, options);
}

interface ListedChoice<Row> extends Choice {
  row: Row;
}

/** A shared list as choices, worked out once for each state of the list. */
class ChoiceSource<Row extends { id: number }> {
  readonly list: SharedList<Row>;
  readonly placeholder: string;
  private readonly describe: (rows: readonly Row[]) => ListedChoice<Row>[];
  private describedRows: readonly Row[] = [];
  private choices: readonly ListedChoice<Row>[] = [];
  private byValue: ReadonlyMap<string, ListedChoice<Row>> = new Map();

  constructor(list: SharedList<Row>, placeholder: string, describe: (rows: readonly Row[]) => ListedChoice<Row>[]) {
    this.list = list;
    this.placeholder = placeholder;
    this.describe = describe;
    list.onChange(() => eachPicker(this, (picker) => picker.refresh()));
  }

  all(): readonly ListedChoice<Row>[] {
    this.update();
    return this.choices;
  }

  find(value: string): ListedChoice<Row> | undefined {
    this.update();
    return this.byValue.get(value);
  }

  private update(): void {
    const rows = this.list.current();
    if (rows === this.describedRows) return;
    this.describedRows = rows;
    this.choices = this.describe(rows);
    this.byValue = new Map(this.choices.map((choice) => [choice.value, choice]));
  }
}

const accounts = new ChoiceSource(accountList, 'Select Account...', (rows) =>
  accountsByType(rows).flatMap(({ type, accounts: placed }) =>
    placed.map(({ account, depth }) => ({ ...choiceOf(account, accountLabel(account)), group: type, depth })),
  ),
);
const customers = new ChoiceSource(customerList, 'Select Customer...', (rows) =>
  rows.map((customer) => choiceOf(customer, customer.customer_name)),
);
const vendors = new ChoiceSource(vendorList, 'Select Vendor...', (rows) =>
  rows.map((vendor) => choiceOf(vendor, vendor.vendor_name)),
);
const items = new ChoiceSource(itemList, 'Select Item...', (rows) =>
  rows.map((item) => ({ ...choiceOf(item, item.name), code: item.sku, note: noteOfItem(item) })),
);

/** What the item does to a document: its price, or that it has none. */
function noteOfItem({ product_type: type, is_percentage: isPercentage, unit_price: price }: Item): string {
  if (type === 'subtotal') return 'subtotal divider';
  if (type === 'info') return 'text line';
  if (type === 'group') return 'group';
  return isPercentage ? `${Number(price).toFixed(2)} %` : formatCurrency(price);
}

function choiceOf<Row extends { id: number }>(row: Row, label: string): ListedChoice<Row> {
  return { value: String(row.id), label, group: '', special: false, row };
}

const pickers = new WeakMap<HTMLSelectElement, Picker<any>>();

function makePicker<Row extends { id: number }>(
  select: HTMLSelectElement,
  source: ChoiceSource<Row>,
  options: PickerOptions<Row>,
): HTMLInputElement | undefined {
  if (!pickers.has(select)) pickers.set(select, new Picker(select, source, options));
  if (options.remembers) select.dataset.remembers = options.remembers;
  if (options.combo === false) return undefined;
  return ComboSelect.attach(select, { placeholder: options.placeholder ?? source.placeholder, ...options.combo });
}

/** Pickers that left the page are forgotten with it; one that comes back is brought up to date by its next value. */
function eachPicker(source: unknown, work: (picker: Picker<any>) => void): void {
  for (const select of document.querySelectorAll<HTMLSelectElement>('select[data-picker]')) {
    const picker = pickers.get(select);
    if (picker && (!source || picker.source === source)) work(picker);
  }
}

// Ids of the company before mean nothing in the next one.
onCompanyChanged(() => eachPicker(null, (picker) => picker.clear()));

class Picker<Row extends { id: number }> {
  readonly source: ChoiceSource<Row>;
  private readonly select: HTMLSelectElement;
  private readonly where: (row: Row) => boolean;
  private readonly prefers: PickerOptions<Row>['prefers'];
  private readonly label: ((row: Row) => string) | undefined;
  /** The option that stands for the choice while the rest of the list is away. */
  private held: HTMLOptionElement | null = null;
  /** What the focus brought into a bare select. */
  private brought: HTMLElement[] = [];

  constructor(select: HTMLSelectElement, source: ChoiceSource<Row>, options: PickerOptions<Row>) {
    const { placeholder, where, prefers, label, waits } = options;
    this.select = select;
    this.source = source;
    this.where = where ?? (() => true);
    this.prefers = prefers;
    this.label = label;
    select.dataset.picker = '';
    if (![...select.options].some((option) => option.value === '')) {
      select.prepend(new Option(placeholder ?? source.placeholder, ''));
      // The browser had chosen what stood first until now.
      if (!select.selectedOptions[0]?.defaultSelected) select.selectedIndex = 0;
    }
    followSelect(select, { before: (value) => this.hold(value) });
    offerLongList(select, {
      choices: () => this.choices(),
      knows: (value) => this.source.find(value) !== undefined,
      isLoading: () => this.isLoading(),
    });
    select.addEventListener('focus', () => {
      this.loadList();
      this.bringList();
    });
    select.addEventListener('blur', () => this.putListAway());
    select.addEventListener('browse', () => this.loadList());
    if (!waits) this.loadList();
  }

  clear(): void {
    forgetTyped(this.select);
    this.select.value = '';
  }

  /** The list has changed: names, and what an open list shows, follow. */
  refresh(): void {
    this.putListAway();
    if (document.activeElement === this.select) this.bringList();
    redrawOpenList(this.select);
  }

  private isLoading(): boolean {
    const { list } = this.source;
    return list.loading !== null && list.current().length === 0;
  }

  private choices(): Choice[] {
    // Nobody can tell yet whether a name is new.
    const isUnknown = this.isLoading();
    const ownOptions = choicesInPage(this.select).filter(
      (choice) => !this.source.find(choice.value) && !(choice.special && isUnknown),
    );
    return [...ownOptions, ...this.offered()];
  }

  private offered(): ListedChoice<Row>[] {
    const offered = this.preferredFirst(this.source.all().filter((choice) => this.where(choice.row)));
    return this.label ? offered.map((choice) => ({ ...choice, label: this.label!(choice.row) })) : offered;
  }

  private preferredFirst(choices: ListedChoice<Row>[]): ListedChoice<Row>[] {
    if (!this.prefers) return choices;
    const { where, others } = this.prefers;
    const rest = choices.filter((choice) => !where(choice.row));
    return [
      ...choices.filter((choice) => where(choice.row)),
      ...rest.map((choice) => ({ ...choice, group: others, note: choice.group })),
    ];
  }

  /** Has an option for the value that is about to be set. A stored id is kept even when the list doesn't know it. */
  private hold(value: string): void {
    if (this.held?.value === value || this.brought.length > 0) return;
    this.held?.remove();
    this.held = null;
    if ([...this.select.options].some((option) => option.value === value)) return;
    const choice = this.source.find(value);
    if (!choice && !/^\d+$/.test(value)) return;
    const label = choice && (this.label?.(choice.row) ?? choice.label);
    this.held = new Option(label ?? (this.source.all().length > 0 ? 'No longer offered' : 'Loading…'), value);
    this.select.add(this.held);
  }

  private bringList(): void {
    const { value } = this.select;
    this.held?.remove();
    this.held = null;
    const groups = Map.groupBy(this.offered(), (choice) => choice.group);
    for (const [label, choices] of groups) {
      const options = choices.map((choice) => new Option(indented(choice), choice.value));
      if (label === '') this.brought.push(...options);
      else this.brought.push(groupElement(label, options));
    }
    this.select.append(...this.brought);
    this.select.value = value;
  }

  private putListAway(): void {
    const { value } = this.select;
    for (const element of this.brought) element.remove();
    this.brought = [];
    this.held?.remove();
    this.held = null;
    this.select.value = value;
  }

  private loadList(): void {
    const { list } = this.source;
    // Without an answer the page shows that the server is away; the next focus asks again.
    const loaded = list.load().catch(() => {});
    // A list that stays empty is known to be so only now.
    void loaded.then(() => list.current().length === 0 && redrawOpenList(this.select));
  }
}

function groupElement(label: string, options: HTMLOptionElement[]): HTMLOptGroupElement {
  const group = document.createElement('optgroup');
  group.label = label;
  group.append(...options);
  return group;
}

function indented({ label, depth = 0 }: Choice): string {
  return '\u00a0\u00a0'.repeat(depth) + label;
}
