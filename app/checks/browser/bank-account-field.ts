// The bank account that a check is drawn on, or that a deposit reaches.
import { complainAbout } from '../../frame/browser/form.ts';
import { accountPicker } from '../../frame/browser/picker.ts';

export function bankAccountPicker(select: HTMLSelectElement, remembers: string): void {
  accountPicker(select, {
    remembers,
    placeholder: 'Select Bank Account...',
    where: ({ account_type: type, is_trust_account: holdsTrust }) => type === 'Bank' && !holdsTrust,
  });
}

/** Says what is wrong with a choice at the field in front of its select, which people see. Answers false. */
export function complainAtPicker(select: HTMLSelectElement, sentence: string): false {
  return complainAbout((select.parentElement!.querySelector('.cs-combo') ?? select) as HTMLInputElement, sentence);
}
