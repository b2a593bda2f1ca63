// The field in which a line of a deposit says whose money it is: 'customer_5' or 'vendor_7', or nobody's in particular.
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import type { Choice } from '../../../frame/browser/inputs/option-ranking.ts';
import { allParties, openQuickCreate, type Party } from '../../../frame/browser/inputs/party-field.ts';
import { followSelect, offerLongList } from '../../../frame/browser/inputs/select-options.ts';
import { customerList, vendorList } from '../../../frame/browser/lists.ts';

const addCommand = '__add_new__';
const addChoice: Choice = { value: addCommand, label: '+ Add New...', group: '', special: true };

/** Offers all customers and vendors in a select that holds no more than the chosen one. */
export function payerPicker(select: HTMLSelectElement): void {
  followSelect(select, { before: (value) => hold(select, value) });
  offerLongList(select, {
    choices: () => [...payers(), addChoice],
    isLoading: () => payers().length === 0 && (customerList.loading ?? vendorList.loading) !== null,
  });
  const field = ComboSelect.attach(select, { placeholder: 'Customer or vendor' });
  select.addEventListener('change', (event) => {
    if (select.value !== addCommand) return;
    event.stopImmediatePropagation();
    void addPayer(select, field?.value ?? '');
  });
}

let known: { parties: readonly Party[]; choices: readonly Choice[] } | null = null;

function payers(): readonly Choice[] {
  const parties = allParties();
  if (known?.parties !== parties) {
    const choices = parties.map(({ type, id, label }) => ({
      value: `${type}_${id}`,
      label,
      group: '',
      special: false,
      note: type,
    }));
    known = { parties, choices };
  }
  return known.choices;
}

export function findPayer(value: string): Choice | undefined {
  return payers().find((choice) => choice.value === value);
}

/** Has an option for the value that is about to be chosen. */
function hold(select: HTMLSelectElement, value: string): void {
  if ([...select.options].some((option) => option.value === value)) return;
  const choice = value === addCommand ? addChoice : findPayer(value);
  if (choice) select.add(new Option(choice.label, value));
}

async function addPayer(select: HTMLSelectElement, typedName: string): Promise<void> {
  select.value = '';
  const created = await openQuickCreate(null, typedName.trim());
  if (!created) return;
  select.value = `${created.type}_${created.id}`;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}
