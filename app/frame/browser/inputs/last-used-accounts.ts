// Each form offers the account that was chosen the last time it was saved. Every company keeps its own memory. Pickers with
// `remembers` need no more than that: their modal offers the account when it opens, and remembers it when it has saved.
import { accountList } from '../lists.ts';
import { booksKey } from '../requests/remote-client.ts';
import { readStored, writeStored } from '../storage.ts';
import { optionsOf } from './select-options.ts';

export const LastUsedAccounts = { remember, get, applyToSelect };

/** To be called after a successful save. Money that waits to be deposited is no account to offer again. */
function remember(formKey: string, value: string | number | null | undefined): void {
  if (value === null || value === undefined || value === '' || value === 'undeposited') return;
  writeStored(storageKey(formKey), String(value));
}

function get(formKey: string): string | null {
  return readStored(storageKey(formKey));
}

/** Chooses the remembered account in a select that is still empty and offers it; answers whether it did. */
function applyToSelect(selectId: string, formKey: string): boolean {
  const select = document.getElementById(selectId) as HTMLSelectElement | null;
  const remembered = get(formKey);
  if (select?.value !== '' || !remembered) return false;
  if (!optionsOf(select).some((choice) => choice.value === remembered)) return false;
  select.value = remembered;
  select.dispatchEvent(new Event('change', { bubbles: true }));
  return true;
}

/** Fills those that are still empty: with the account of the last time, else with the only one that there is. */
export async function offerUsualAccounts(modal: Element): Promise<void> {
  const empty = remembering(modal).filter(({ value }) => value === '');
  if (empty.length === 0) return;
  await accountList.load().catch(() => {});
  for (const select of empty) if (!applyToSelect(select.id, select.dataset.remembers!)) chooseOnlyAccount(select);
}

export function rememberAccounts(modal: Element): void {
  for (const { dataset, value } of remembering(modal)) remember(dataset.remembers!, value);
}

function chooseOnlyAccount(select: HTMLSelectElement): void {
  const [only, another] = optionsOf(select).filter(({ special }) => !special);
  if (!only || another) return;
  select.value = only.value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

const remembering = (modal: Element) => [...modal.querySelectorAll<HTMLSelectElement>('select[data-remembers]')];

function storageKey(formKey: string): string {
  return `lastAcct_${formKey}_${booksKey()}`;
}
