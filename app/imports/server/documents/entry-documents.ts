// Documents as their imported entries tell them. Where the form would post the very same entry, the entry becomes the
// document's own, and people correct both as usual. Everywhere else the document only stands for its line.
import { sumPercentages } from '../../../frame/common/money.ts';
import type { ControlLine, EntryPart } from './imported-lines.ts';
import { isCustomerCreditType } from './source-types.ts';

export interface DocumentItem {
  account_id: number | null;
  description: string | null;
  cents: number;
}

export interface ToldDocument {
  items: DocumentItem[];
  taxCents: number;
  /** Percent, by which the tax comes out to the cent; null without a tax. */
  taxRate: string | null;
}

export interface DocumentAccounts {
  /** On which customers owe and vendors are owed. */
  control: ReadonlySet<number>;
  /** To which forms post by themselves. */
  receivable: number | null;
  payable: number | null;
  salesTax: number | null;
}

/** Null when an invoice would not post this entry. */
export function toldInvoice(
  line: ControlLine,
  parts: readonly EntryPart[],
  accounts: DocumentAccounts,
): ToldDocument | null {
  const others = othersOf(line, parts, accounts);
  if (!others) return null;
  const taxes = others.filter((part) => part.account_id === accounts.salesTax);
  const sold = others.filter((part) => part.account_id !== accounts.salesTax);
  const taxCents = taxes.reduce((sum, part) => sum + part.cents, 0);
  const taxRate = taxCents === 0 ? null : rateOf(sold, taxCents);
  if (taxCents === 0 || taxRate === null || sold.length === 0)
    return { items: others.map(itemOf), taxCents: 0, taxRate: null };
  return { items: sold.map(itemOf), taxCents, taxRate };
}

/** The same for a bill, whose lines are debits. */
export function toldBill(
  line: ControlLine,
  parts: readonly EntryPart[],
  accounts: DocumentAccounts,
): ToldDocument | null {
  if (line.account_id !== accounts.payable) return null;
  const others = othersOf(line, parts, accounts);
  const items = others?.map((part) => itemOf({ ...part, cents: 0 - part.cents }));
  return items ? { items, taxCents: 0, taxRate: null } : null;
}

/** The account that a payment went to, when the entry holds nothing else. */
export function depositOf(
  line: ControlLine,
  parts: readonly EntryPart[],
  accounts: DocumentAccounts,
): { accountId: number | null; isAlike: boolean } {
  // What stands against a credit is no money that came in.
  if (isCustomerCreditType(line.type)) return { accountId: null, isAlike: false };
  const debits = parts.filter((part) => part.cents < 0 && !accounts.control.has(part.account_id));
  const [largest] = debits.toSorted((one, other) => one.cents - other.cents);
  const isAlike = parts.length === 2 && debits.length === 1 && line.account_id === accounts.receivable;
  return { accountId: largest?.account_id ?? null, isAlike };
}

function othersOf(line: ControlLine, parts: readonly EntryPart[], { control }: DocumentAccounts): EntryPart[] | null {
  const others = parts.filter((part) => !control.has(part.account_id));
  return parts.length - others.length === 1 && others.length > 0 && line.cents !== 0 ? others : null;
}

const itemOf = ({ account_id, memo, cents }: EntryPart): DocumentItem => ({ account_id, description: memo, cents });

/** The shortest rate that brings the tax to the cent, since an edit works it out anew. Forms take four decimals. */
function rateOf(sold: readonly EntryPart[], taxCents: number): string | null {
  const base = sold.reduce((sum, part) => sum + part.cents, 0);
  if (base <= 0) return null;
  for (const decimals of [2, 3, 4]) {
    const percent = ((taxCents / base) * 100).toFixed(decimals);
    if (sumPercentages(sold.map(({ cents }) => ({ cents, percent }))) === taxCents) return percent;
  }
  return null;
}
