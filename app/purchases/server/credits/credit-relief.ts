// What using up a vendor credit posts, whether a bill or money from the vendor stands against it: the same share of the tax
// that was claimed back is owed again, and all else lowers the account that the credit was given for.
import { centsToDecimal, shareCents, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { resolveBillTaxSplit } from '../../../tax/server/tax-split.ts';

export interface RelievedCredit {
  amount: string;
  tax_amount: string | null;
  tax_code_id: number | null;
  account_id: number | null;
}

/** Credits that come to `reliefCents` exactly. */
export async function buildVendorCreditReliefLines(
  companyId: number,
  credit: RelievedCredit,
  reliefCents: number,
  client: Transaction,
  label: string,
): Promise<EntryLine[]> {
  const [gross, tax] = [toCents(credit.amount) ?? 0, toCents(credit.tax_amount) ?? 0];
  const isTaxed = tax > 0 && gross > 0 && credit.tax_code_id !== null;
  const share = isTaxed ? shareCents(tax, reliefCents, gross) : 0;
  const split = share > 0 ? await resolveBillTaxSplit(client, companyId, credit.tax_code_id, share) : null;
  const claimed = (split ?? []).filter((part) => part.account_id !== null);
  const rest = claimed.reduce((left, part) => left - part.cents, reliefCents);
  const lines = claimed.map(({ account_id, cents, memo }): EntryLine => {
    return { account_id: account_id!, credit: centsToDecimal(cents), memo: `${memo} reversed` };
  });
  if (rest === 0) return lines;
  const account_id = credit.account_id ?? (await getVendorCreditOffsetAccount(companyId, client));
  return [...lines, { account_id, credit: centsToDecimal(rest), memo: label }];
}

/** Takes what vendors give back on credits that name no account. */
export function getVendorCreditOffsetAccount(companyId: number, client: Transaction): Promise<number> {
  const name = 'Purchase Returns and Allowances';
  return findOrCreateAccount(client, companyId, { name, type: 'Expense', subtype: 'Other Expenses' });
}
