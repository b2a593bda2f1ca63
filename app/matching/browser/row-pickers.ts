// The account and the payee of each row. Both are ordinary selects with a field to type in; the lists behind them are shared,
// so that fifty rows over a thousand accounts open at once.
import { ComboSelect } from '../../frame/browser/inputs/combo-select.ts';
import type { Choice } from '../../frame/browser/inputs/option-ranking.ts';
import { followSelect, offerLongList } from '../../frame/browser/inputs/select-options.ts';
import { customerList, vendorList } from '../../frame/browser/lists.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import { findLine, isPending, payeeOf, review } from './review-state.ts';

export const createAccount = '__create_account__';
export const createCustomer = '__create_customer__';
export const createVendor = '__create_vendor__';

/** Has every drawn row show what its line is assigned. */
export async function populateMatchingDropdowns(): Promise<void> {
  for (const row of document.querySelectorAll<HTMLElement>('#matchingTransactionList .matching-tx-row')) {
    const line = findLine(row.dataset.id!);
    const account = row.querySelector<HTMLSelectElement>('.matching-account-select');
    const payee = row.querySelector<HTMLSelectElement>('.matching-entity-select');
    if (!line || !account || !payee) continue;
    if (!account.dataset.picker) attachAccounts(account, line.bank_account_id);
    if (!payee.dataset.payees) attachPayees(payee);
    const isFixed = !isPending(line) || !mayWrite();
    choose(account, String(line.assigned_account_id ?? ''), isFixed);
    choose(payee, payeeOf(line), isFixed);
    // The keyboard reaches the fields of the active row; the others are one arrow away.
    for (const field of row.querySelectorAll<HTMLElement>('.bm-combo'))
      field.tabIndex = line.id === review.activeId ? 0 : -1;
  }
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
    placeholder: 'Choose account…',
    where: (account) => account.id !== bankAccountId,
    waits: true,
    // The line keeps its account until another one is chosen.
    combo: combo(false),
  });
  field!.dataset.kind = 'account';
}

const kinds = [
  { type: 'customer', group: 'Customers', list: customerList, nameOf: (row: any): string => row.customer_name },
  { type: 'vendor', group: 'Vendors', list: vendorList, nameOf: (row: any): string => row.vendor_name },
] as const;

function attachPayees(select: HTMLSelectElement): void {
  select.dataset.payees = '';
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

const isAway = (list: typeof customerList | typeof vendorList) => list.loading !== null && list.current().length === 0;

export function payeeName(value: string): string {
  const [type, id] = value.split(':');
  const kind = kinds.find((each) => each.type === type);
  const row = kind?.list.current().find((each) => each.id === Number(id));
  return row ? kind!.nameOf(row) : 'Loading…';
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
