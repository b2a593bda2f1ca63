// The register's controls: dates by name or by hand, search, hiding what is reconciled, and the order.
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { computeRegisterDateRange } from './register-dates.ts';
import { displayRegisterTransactions, loadRegisterTransactions } from './register-loading.ts';
import { type RegisterFilters, register, type SortOrder } from './register-state.ts';

const REGISTER_SORT_ORDER_KEY = 'registerSortOrder';
const datePresetKey = 'registerDatePreset';
const searchDelayMs = 100;

let searchTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Puts the controls to where every register starts, the dates chosen last and nothing else filtered, or to where this one
 * stood.
 */
export function resetRegisterFilters(before?: RegisterFilters): RegisterFilters {
  clearFields();
  loadRegisterSortOrder();
  if (before) {
    const { dateFrom = '', dateTo = '', search = '', hideReconciled } = before;
    if (dateFrom || dateTo) control('registerDatePreset').value = 'custom';
    showRange({ from: dateFrom, to: dateTo });
    control('registerSearch').value = search;
    control('registerHideReconciled').checked = hideReconciled === 'true';
    return readFilters();
  }
  const preset = readStored(datePresetKey) ?? 'all';
  const range = computeRegisterDateRange(preset);
  if (range) {
    control('registerDatePreset').value = preset;
    showRange(range);
  }
  return readFilters();
}

/** Applies what stands in the controls, from the first page on. */
export async function filterRegisterTransactions(): Promise<void> {
  clearTimeout(searchTimer);
  if (register.account) await showFirstPage(readFilters());
}

export async function clearRegisterFilters(): Promise<void> {
  clearTimeout(searchTimer);
  clearFields();
  if (register.account) await showFirstPage({});
}

export function searchSoon(): void {
  clearTimeout(searchTimer);
  searchTimer = setTimeout(filterRegisterTransactions, searchDelayMs);
}

/** Takes the range of the chosen name. "Custom dates" leaves the fields to the user. */
export async function applyRegisterDatePreset(): Promise<void> {
  const preset = control('registerDatePreset').value || 'custom';
  if (preset !== 'custom') writeStored(datePresetKey, preset);
  const range = computeRegisterDateRange(preset);
  if (!range) return;
  showRange(range);
  await filterRegisterTransactions();
}

/** For a date that was typed by hand. */
export async function applyTypedDates(): Promise<void> {
  control('registerDatePreset').value = 'custom';
  await filterRegisterTransactions();
}

export function loadRegisterSortOrder(): SortOrder {
  register.sortOrder = readStored(REGISTER_SORT_ORDER_KEY) === 'newest' ? 'newest' : 'oldest';
  control('registerSortOrder').value = register.sortOrder;
  return register.sortOrder;
}

/** Either order shows the same page of lines. */
export function onRegisterSortOrderChange(): void {
  register.sortOrder = control('registerSortOrder').value === 'newest' ? 'newest' : 'oldest';
  writeStored(REGISTER_SORT_ORDER_KEY, register.sortOrder);
  if (register.account) displayRegisterTransactions(register.lines, register.openingBalance);
}

async function showFirstPage(filters: RegisterFilters): Promise<void> {
  register.page = 1;
  await loadRegisterTransactions(register.account!.id, filters);
}

function readFilters(): RegisterFilters {
  return {
    dateFrom: control('registerDateFrom').value,
    dateTo: control('registerDateTo').value,
    search: control('registerSearch').value.trim(),
    hideReconciled: control('registerHideReconciled').checked ? 'true' : '',
  };
}

function clearFields(): void {
  for (const id of ['registerDateFrom', 'registerDateTo', 'registerSearch']) control(id).value = '';
  control('registerHideReconciled').checked = false;
  control('registerDatePreset').value = 'all';
}

function showRange({ from, to }: { from: string; to: string }): void {
  control('registerDateFrom').value = from;
  control('registerDateTo').value = to;
}

function control(id: string): HTMLInputElement {
  return document.getElementById(id) as HTMLInputElement;
}
