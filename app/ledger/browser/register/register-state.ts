// The register that is open: its account, what filters it, and the page of lines on screen. Other screens read and set
// the published values.
import { publishValue } from '../../../frame/browser/publish.ts';
import { isDebitIncreaseType } from '../../common/account-types.ts';
import type { RegisterLine } from '../../common/register-line.ts';

export interface RegisterAccount {
  id: number;
  name: string;
  /** 'Unknown' when the account could not be read. */
  account_type: string;
  account_number?: string | null;
}

/** As they are sent: dates as 'YYYY-MM-DD', an empty text for what doesn't filter. */
export interface RegisterFilters {
  dateFrom?: string;
  dateTo?: string;
  search?: string;
  hideReconciled?: 'true' | '';
}

export type SortOrder = 'oldest' | 'newest';

export const register = {
  account: null as RegisterAccount | null,
  /** New entries need a class, a location or another value, for which a row has no field. */
  needsTrackingFields: false,
  /** Leaves out the lines of the accounts below this one. */
  directOnly: false,
  filters: {} as RegisterFilters,
  /** Page 1 holds the newest lines, in either order. */
  page: 1,
  /** The entry whose page is to be read next, wherever it is. */
  soughtEntryId: null as number | null,
  totalPages: 1,
  sortOrder: 'oldest' as SortOrder,
  /** Oldest first. */
  lines: [] as readonly RegisterLine[],
  /** The balance before the first of the lines. */
  openingBalance: 0,
};

publishValue(
  'currentRegisterAccount',
  () => register.account,
  (account: RegisterAccount | null) => (register.account = account),
);
publishValue(
  'currentRegisterFilters',
  () => (register.account ? register.filters : null),
  (filters: RegisterFilters | null) => (register.filters = filters ?? {}),
);
publishValue(
  'registerCurrentPage',
  () => register.page,
  (page: number) => (register.page = page),
);
publishValue('registerTotalPages', () => register.totalPages);
publishValue('registerSortOrder', () => register.sortOrder);

/** What a line says it was for, and what the register shows as its memo. */
export function memoOf({ description, memo }: Pick<RegisterLine, 'description' | 'memo'>): string {
  return description || memo || '';
}

/** What the columns for credits and for debits are called in the register of such an account. */
export function amountLabels(accountType: string | undefined): [credits: string, debits: string] {
  if (accountType === 'Bank' || accountType === undefined || accountType === 'Unknown') return ['Payment', 'Deposit'];
  if (accountType === 'Credit Card' || accountType === 'Line of Credit') return ['Charge', 'Payment'];
  return isDebitIncreaseType(accountType) ? ['Decrease', 'Increase'] : ['Increase', 'Decrease'];
}
