// How the user wants accounts shown: with or without their numbers, sorted by number or by name. Until they choose, the
// chart itself decides. Every list and picker of the page follows.
import { setAccountDisplay } from '../../../frame/browser/inputs/account-order.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';

export type AccountSortMode = 'name' | 'number';

interface InferredDisplay {
  sort: AccountSortMode;
  show: boolean;
  /** No account is loaded yet, so the answer may change. */
  provisional: boolean;
}

type NamedAccount = Pick<Account, 'account_number' | 'account_name'>;

const KEY_SHOW = 'accountShowNumbers';
const KEY_SORT = 'accountSortMode';
/** Stands once the user has seen that there is a choice. */
export const KEY_BANNER = 'accountDisplayBannerDismissed';
const names = new Intl.Collator();
const numbers = new Intl.Collator('en', { numeric: true });

const stored = { show: readStored(KEY_SHOW), sort: readStored(KEY_SORT) };
// Whoever opens no books from before has never seen the chart without the choice.
if (readStored('currentCompanyId') === null) writeStored(KEY_BANNER, 'true');
let inferred: InferredDisplay | null = null;

setAccountDisplay({ label: (account) => formatAccountLabel(account), compare: compareAccountsByOrder });
accountList.onChange((accounts) => {
  // The books were left; the next ones may be numbered differently.
  if (accounts.length === 0) inferred = null;
});

export function getShowAccountNumbers(): boolean {
  return stored.show === null ? inferDefaults().show : stored.show === 'true';
}

/** Always by name while numbers are hidden: nothing on screen would explain their order. */
export function getAccountSortMode(): AccountSortMode {
  if (!getShowAccountNumbers()) return 'name';
  return stored.sort === 'name' || stored.sort === 'number' ? stored.sort : inferDefaults().sort;
}

/** A chart counts as numbered when at least half of its accounts carry a number. */
function inferDefaults(): InferredDisplay {
  const accounts = accountList.current();
  if (accounts.length === 0) return { sort: 'name', show: false, provisional: true };
  inferred ??= describe(accounts.filter((account) => numberOf(account) !== '').length >= accounts.length / 2);
  return inferred;
}

/** Whether the user has chosen, and not the chart. */
export function hasStoredDisplay(): boolean {
  return stored.show !== null || stored.sort !== null;
}

export function storeAccountDisplay({ show, sort }: { show?: boolean; sort?: AccountSortMode }): void {
  if (show !== undefined) stored.show = String(show);
  if (sort !== undefined) stored.sort = sort;
  writeStored(KEY_SHOW, stored.show);
  writeStored(KEY_SORT, stored.sort);
  // Lists work out labels and order once for each state of the accounts.
  accountList.replace([...accountList.current()]);
}

/**
 * The name of an account, after its number where numbers are shown. Names in imported charts begin with those of their
 * parents ('Utilities:Electric'), of which the last one is enough. `force` shows the number in any case.
 */
export function formatAccountLabel(account: NamedAccount, { leaf = true, force = false } = {}): string {
  const name = (leaf && account.account_name.split(':').at(-1)!.trim()) || account.account_name;
  const number = force || getShowAccountNumbers() ? numberOf(account) : '';
  return number === '' ? name : `${number} - ${name}`;
}

/** The order of accounts with the same parent: the one that the user gave them, then the number or the name. */
export function compareAccountsByOrder(a: Account, b: Account): number {
  const byNumber = () => (getAccountSortMode() === 'number' ? compareNumbers(numberOf(a), numberOf(b)) : 0);
  return (
    placeOf(a) - placeOf(b) ||
    Number(isBankAccount(b)) - Number(isBankAccount(a)) ||
    byNumber() ||
    names.compare(a.account_name, b.account_name)
  );
}

/** Books taken over from elsewhere mark some bank accounts by their subtype only. */
export function isBankAccount({ is_bank_account: isMarked, account_subtype: subtype }: Account): boolean {
  return Boolean(isMarked) || subtype === 'Bank';
}

/** Accounts that were created after the others were put in order come behind them. */
function placeOf({ display_order: place }: Account): number {
  return place || Number.MAX_SAFE_INTEGER;
}

/** Accounts without a number come last. */
function compareNumbers(a: string, b: string): number {
  return Number(a === '') - Number(b === '') || numbers.compare(a, b);
}

function describe(isNumbered: boolean): InferredDisplay {
  return { sort: isNumbered ? 'number' : 'name', show: isNumbered, provisional: false };
}

function numberOf({ account_number: number }: NamedAccount): string {
  return number?.trim() ?? '';
}
