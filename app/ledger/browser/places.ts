// What later areas add to the screens of the journal.
import type { TemplateResult } from '../../frame/browser/draw.ts';
import { placeFor } from '../../frame/browser/places.ts';
import type { StoredEntry } from './journal/journal-lines.ts';

/** Keeps a stored entry as a template. */
export const memorizeEntry = placeFor<(transactionId: number) => unknown>();

/** Shows a payment from the time when each was recorded on one invoice. False when the entry is none. */
export const openOlderPayment = placeFor<(entry: StoredEntry) => Promise<boolean>>();

/** Shows whom checks were written to who are neither customers nor vendors. */
export const showOtherPayees = placeFor<() => unknown>();

/** The programs that a non-profit's expenses can be kept for. */
export const accountPrograms = placeFor<() => Promise<readonly { id: number; name: string }[]>>();

/** Settles what has to be decided before the year with this last day is closed. False when the user would rather wait. */
export const decideBeforeClosing = placeFor<(yearEnd: string) => Promise<boolean>>();

/** The company's tax codes, for the register. */
export const registerTaxCodes = placeFor<{
  /** Empty until they are read, as where the company has none. */
  active(): readonly unknown[];
  load(): Promise<unknown>;
  options(selectedId: string): readonly TemplateResult[];
  /** Null when there is nothing to divide. */
  split(amount: number, codeId: string, includesTax: boolean): TaxSplit | null;
}>();

/** An amount as a tax code divides it. */
export interface TaxSplit {
  totalTax: number;
  components: TaxComponent[];
}

export interface TaxComponent {
  name: string;
  rate: number;
  amount: number;
  liability_account_id: number | null;
  /** Where the tax on a purchase is claimed back. */
  itc_account_id: number | null;
  recoverable: boolean;
}
