// The account and the payee of each row. Both are ordinary selects with a field to type in; the lists behind them are shared,
// so that fifty rows over a thousand accounts open at once.
import { ComboSelect } from '../../frame/browser/inputs/combo-select.ts';
import type { Choice } from '../../frame/browser/inputs/option-ranking.ts';
import { followSelect, offerLongList } from '../../frame/browser/inputs/select-options.ts';
import { accountList, customerList, SharedList, vendorList } from '../../frame/browser/lists.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import type { BankLineInReview } from '../common/bank-review.ts';
import { isPending, payeeOf, review, shownLines } from './review-state.ts';

export const createAccount = '__create_account__';
export const createCustomer = '__create_customer__';
export const createVendor = '__create_vendor__';

/** Rows that are in sight at once; the fields of the others can wait for a moment. */
const rowsInSight = 20;

/** Has every drawn row show what its line is assigned. */
export async function populateMatchingDropdowns(): Promise<void> {
  if (fillRows(rowsInSight)) return;
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  fillRows(Number.POSITIVE_INFINITY);
}

/** New rows from this place on are left for later. Answers whether all have their fields. */
function fillRows(newBefore: number): boolean {
  const lines = new Map(shownLines().map((line) => [String(line.id), line]));
  let isWhole = true;
  for (const [place, row] of document.querySelectorAll<HTMLElement>('#matchingRows > tr').entries()) {
    const line = lines.get(row.dataset.id!);
    const [account, payee] = row.querySelectorAll('select');
    if (!line || !account || !payee) continue;
    if (!account.dataset.picker) {
      if (place >= newBefore) {
        isWhole = false;
        continue;
      }
      attachAccounts(account, line.bank_account_id);
      attachPayees(payee);
    }
    const isFixed = !isPending(line) || !mayWrite();
    row.querySelector<HTMLInputElement>('[data-kind="account"]')!.placeholder = accountHint(line);
    choose(account, String(line.assigned_account_id ?? ''), isFixed);
    choose(payee, shownPayee(line), isFixed);
    // The keyboard reaches the fields of the active row; the others are one arrow away.
    const stop = line.id === review.activeId ? 0 : -1;
    for (const field of row.querySelectorAll<HTMLElement>('.bm-combo'))
      if (field.tabIndex !== stop) field.tabIndex = stop;
  }
  return isWhole;
}

/** Where the money goes that needs no account. */
function accountHint(line: BankLineInReview): string {
  if (line.linked_documents) return `Pays ${line.linked_documents}`;
  if (line.assigned_split_allocations) return `Split over ${line.assigned_split_allocations.length} accounts`;
  return isPending(line) && line.match_stage !== 'matches_existing' ? 'Choose account…' : '–';
}

/** The names of what lines are assigned already; until they are there the rows say so. */
export function loadNames(): void {
  for (const list of [accountList, customerList, vendorList])
    if (list.current().length === 0) list.load().catch(() => {});
}

function choose(select: HTMLSelectElement, value: string, isFixed: boolean): void {
  if (select.value !== value) select.value = value;
  if (select.disabled !== isFixed) select.disabled = isFixed;
}

/** After a choice the keys are the row's again. */
const backToRow = (field: HTMLInputElement) => field.closest('tr')?.focus();
const combo = (allowClear: boolean) => ({
  className: 'bm-combo',
  allowClear,
  onPick: (field: HTMLInputElement, keepFocus: boolean) => {
    if (!keepFocus) backToRow(field);
  },
  onDone: backToRow,
});

function attachAccounts(select: HTMLSelectElement, bankAccountId: number | null): void {
  select.append(new Option('', ''), new Option('+ New account…', createAccount));
  const field = accountPicker(select, {
    where: (account) => account.id !== bankAccountId,
    waits: true,
    // The line keeps its account until another one is chosen.
    combo: combo(false),
  });
  field!.dataset.kind = 'account';
}

/** Their names are for everybody. */
const employeeList = new SharedList<{ id: number; employee_name: string }>({
  path: '/api/employees',
  member: 'employees',
});

const kinds = [
  { type: 'customer', group: 'Customers', list: customerList, nameOf: (row: any): string => row.customer_name },
  { type: 'vendor', group: 'Vendors', list: vendorList, nameOf: (row: any): string => row.vendor_name },
  { type: 'employee', group: 'Employees', list: employeeList, nameOf: (row: any): string => row.employee_name },
] as const;

function attachPayees(select: HTMLSelectElement): void {
  select.append(new Option('', ''));
  followSelect(select, {
    before(value) {
      if (![...select.options].some((option) => option.value === value))
        select.add(new Option(payeeName(value), value));
    },
  });
  offerLongList(select, { choices: payeeChoices, isLoading: () => kinds.some(({ list }) => isAway(list)) });
  select.addEventListener('browse', () => {
    for (const { list } of kinds) list.load().catch(() => {});
  });
  const field = ComboSelect.attach(select, { placeholder: 'Payee…', ...combo(true) });
  field!.dataset.kind = 'payee';
}

const isAway = (list: (typeof kinds)[number]['list']) => list.loading !== null && list.current().length === 0;

/** Employees are no parties of the books: the line's memo names them. */
export const employeeMemo = 'Employee: ';

function shownPayee(line: BankLineInReview): string {
  const memo = line.assigned_memo ?? '';
  return payeeOf(line) || (memo.startsWith(employeeMemo) ? `employee:${memo.slice(employeeMemo.length)}` : '');
}

const unknownName = 'Loading…';

export function payeeName(value: string): string {
  const [type, id] = value.split(':');
  if (type === 'employee' && Number.isNaN(Number(id))) return id!;
  const kind = kinds.find((each) => each.type === type);
  const row = kind?.list.current().find((each) => each.id === Number(id));
  return row ? kind!.nameOf(row) : unknownName;
}

/** Null for somebody who isn't on the list. */
export async function employeeName(payee: string): Promise<string | null> {
  if (payeeName(payee) === unknownName) await employeeList.load().catch(() => {});
  const name = payeeName(payee);
  return name === unknownName ? null : name;
}

let described: readonly Choice[] = [];
let describedLists: readonly unknown[] = [];

function payeeChoices(): readonly Choice[] {
  const lists = kinds.map(({ list }) => list.current());
  if (lists.every((rows, index) => rows === describedLists[index])) return described;
  const commands = [
    { value: createVendor, label: '+ New vendor…', group: '', special: true },
    { value: createCustomer, label: '+ New customer…', group: '', special: true },
  ];
  const parties = kinds.flatMap(({ type, group, list, nameOf }) =>
    list.current().map((row) => ({ value: `${type}:${row.id}`, label: nameOf(row), group, special: false })),
  );
  describedLists = lists;
  described = [...commands, ...parties];
  return described;
}

/** Names that weren't known when their rows were drawn. */
for (const { list } of kinds)
  list.onChange(() => {
    for (const option of document.querySelectorAll<HTMLOptionElement>('.matching-entity-select > option')) {
      const name = option.value.includes(':') && payeeName(option.value);
      if (name && option.text !== name) option.text = name;
    }
  });
