// The accounts that belong on the chosen return, with their lines, and how connections are saved.
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type LineSuggestion, suggestLines } from '../../common/returns/line-matching.ts';
import { belongsOnReturn, lineOnReturn, taxLineCatalogue } from '../../common/returns/tax-lines.ts';
import type { TaxCategory } from '../../common/returns/tax-year.ts';
import { shown, shownForm } from './tax-year.ts';

/**
 * Keeps the shared state of the tax line mapping and carries every change of it to the server.
 * `startMapping` fills `mapping` with freshly read accounts, and `visibleAccounts` narrows them by
 * return, filter and search without changing them. `saveConnection` and `saveTaxLineMapping` both
 * go through `connect`, which changes the account object in place before the server has answered.
 * Suggestions are a separate list that leads to connections only through `applySuggestions`.
 * Whoever draws the accounts registers with `onMappingChanged` and reads `mapping` again at each
 * repaint.
 */
export type AccountFilter = 'all' | 'unmapped' | 'activity';

export const mapping = {
  accounts: [] as TaxCategory[],
  suggestions: [] as LineSuggestion[],
  filter: 'all' as AccountFilter,
  /** In lower case. */
  search: '',
  selectedId: null as number | null,
};

/**
 * There is one listener, not a list: a later registration replaces the earlier one. Until the
 * first, a repaint does nothing.
 */
let repaint: () => void = () => {};
export const repaintMapping = (): void => repaint();

/** Whoever shows the accounts hears of each change. */
export function onMappingChanged(listener: () => void): void {
  repaint = listener;
}

export async function readLineAccounts(): Promise<TaxCategory[]> {
  const read = (list: string) => request('GET', `/api/tax/${list}-categories?taxYear=${shown.taxYear}`);
  // The three answers carry their lists under different names. If one request fails, the whole
  // reading fails, so no partial list is returned.
  const [income, expenses, balance] = await Promise.all([read('income'), read('expense'), read('balance-sheet')]);
  return [...income.income, ...expenses.expenses, ...balance.accounts];
}

/** Suggestions stay until the books or the return are others, or somebody has connected the account. */
export function startMapping(accounts: TaxCategory[]): void {
  // A suggestion survives only if its account is in the new list without a line and its key exists
  // on the shown return. With suggestions for accounts 4 and 7, and 7 connected by now, only the
  // one for 4 stays.
  const isSuggested = new Set(accounts.filter((account) => !lineOf(account)).map((account) => account.id));
  const keys = new Set(shownForm().lines.map((line) => line.key));
  const suggestions = mapping.suggestions.filter((each) => isSuggested.has(each.account_id) && keys.has(each.tax_line));
  // The object itself is kept and only its fields are replaced, because other modules hold a
  // reference to it.
  Object.assign(mapping, { accounts, suggestions, filter: 'all', search: '', selectedId: null });
}

export const lineOf = (account: TaxCategory) => lineOnReturn(account, shownForm());

export function visibleAccounts(): TaxCategory[] {
  const { accounts, filter, search } = mapping;
  const form = shownForm();
  return accounts.filter((account) => {
    if (!belongsOnReturn(account.account_type, form)) return false;
    if (filter === 'unmapped' && lineOf(account)) return false;
    if (filter === 'activity' && !account.total_amount) return false;
    // Only the account's text is lowered here, so `search` must already be in lower case. An empty
    // search matches every account.
    return `${account.account_number ?? ''} ${account.account_name}`.toLowerCase().includes(search);
  });
}

/** The new connection is there at once, and taken back when the server refuses it. An empty key disconnects. */
async function connect(accountId: number, key: string | null): Promise<void> {
  const account = mapping.accounts.find((each) => each.id === accountId);
  const former = account?.tax_line ?? null;
  if (account) account.tax_line = key || null;
  mapping.suggestions = mapping.suggestions.filter((each) => each.account_id !== accountId);
  try {
    // An empty key and null both go out as null, the same value the account now holds.
    await request('PATCH', `/api/accounts/${accountId}`, { tax_line: key || null });
  } catch (error) {
    if (account) account.tax_line = former;
    repaint();
    throw error;
  }
}

export async function saveConnection(accountId: number, key: string): Promise<void> {
  const account = mapping.accounts.find((each) => each.id === accountId);
  if (!account) return;
  // Null and an empty key count as equal here, so disconnecting an unconnected account sends no
  // request.
  if ((account.tax_line ?? '') === key) return repaint();
  // `connect` runs up to its request before it returns, so the account already has its new line
  // when the next statement repaints. Awaiting it right here would hold the picture back until the
  // server answers.
  const saved = connect(accountId, key);
  repaint();
  try {
    await saved;
  } catch {
    showNotice('Could not save that connection. Please try again.', 'error');
    return;
  }
  const { labelFor } = taxLineCatalogue(shown.taxYear);
  const name = account.account_name;
  showNotice(key ? `${name} → ${labelFor(key)}` : `${name} disconnected`, 'success');
}

/** For the list, where the account's own row shows it already, and stays while somebody is still choosing. */
export async function saveTaxLineMapping(accountId: number, taxLine: string | null): Promise<void> {
  try {
    await connect(accountId, taxLine);
    showNotice('Tax line mapping saved', 'success');
  } catch (error) {
    const reason = error instanceof TypeError ? error.message : 'Failed to save';
    showNotice(`Error saving tax line mapping: ${reason}`, 'error');
  }
}

/** False when they could not be read; those that are there stay. */
export async function findSuggestions(): Promise<boolean> {
  try {
    const answer = await request('GET', '/api/wizard/tax-mapping');
    if (answer.success !== true) throw new Error(answer.error);
    mapping.suggestions = suggestLines(shownForm(), mapping.accounts, answer.auto_mappings);
    return true;
  } catch {
    showNotice('Could not load suggestions.', 'error');
    return false;
  }
}

/** So many the server takes at once. */
const batchSize = 1000;

export async function applySuggestions(): Promise<void> {
  const applied = [...mapping.suggestions];
  try {
    // The batches go one after another: 2300 suggestions make requests of 1000, 1000 and 300.
    for (let start = 0; start < applied.length; start += batchSize) {
      const mappings = applied.slice(start, start + batchSize);
      await request('POST', '/api/accounts/tax-lines', { mappings });
      const lines = new Map(mappings.map((each) => [each.account_id, each.tax_line]));
      // Accounts outside this batch keep the line they have.
      for (const account of mapping.accounts) account.tax_line = lines.get(account.id) ?? account.tax_line;
      // Only what has been saved leaves the list. If the second of three batches fails, the first
      // 1000 stay connected and the rest are still suggested, so another call goes on from there.
      mapping.suggestions = applied.slice(start + batchSize);
    }
  } catch {
    showNotice('Could not save the suggested connections.', 'error');
    return repaint();
  }
  repaint();
  showNotice(`${countOf(applied.length, 'account')} connected`, 'success');
}
