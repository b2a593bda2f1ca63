// Each form offers the account that was chosen the last time it was saved. Every company keeps its own memory.

import { state } from '../state.ts';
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

function storageKey(formKey: string): string {
  return `lastAcct_${formKey}_${state.companyId ?? 'na'}`;
}
