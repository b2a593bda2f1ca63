// The bank account that a check is drawn on, or that a deposit reaches.
import { complainAbout } from '../../frame/browser/form.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { accountPicker } from '../../frame/browser/picker.ts';

export function bankAccountPicker(select: HTMLSelectElement): void {
  accountPicker(select, {
    placeholder: 'Select Bank Account...',
    where: ({ account_type: type }) => type === 'Bank',
  });
}

/** Chooses the account of a stored line, or none. An inactive one is not in the list, but its entry keeps it. */
export function chooseBankAccount(
  select: HTMLSelectElement,
  line?: { account_id: number; account_name?: string },
): void {
  for (const option of select.querySelectorAll('[data-stored]')) option.remove();
  if (line?.account_name && !accountList.current().some(({ id }) => id === line.account_id)) {
    const option = new Option(line.account_name, String(line.account_id));
    option.dataset.stored = '';
    select.add(option);
  }
  select.value = String(line?.account_id ?? '');
}

/** Says what is wrong with a choice at the field in front of its select, which people see. Answers false. */
export function complainAtPicker(select: HTMLSelectElement, sentence: string): false {
  return complainAbout((select.parentElement!.querySelector('.cs-combo') ?? select) as HTMLInputElement, sentence);
}
