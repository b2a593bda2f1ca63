// The journal entry by which a sold asset leaves the books, as far as the register knows it: where the cost stands, and what
// takes the gain or the loss, only the user can say.
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { openGeneralJournalModal } from '../../../ledger/browser/journal/journal-form.ts';
import type { StoredEntry, StoredLine } from '../../../ledger/browser/journal/journal-lines.ts';
import { bookValue, type DepreciationPeriod, type ListedAsset } from '../../common/depreciation.ts';

export async function openSaleEntry(asset: ListedAsset, periods: readonly DepreciationPeriod[]): Promise<void> {
  const { asset_name: name, purchase_cost: cost, accumulated_depreciation: depreciation } = asset;
  const lineOf = (debit: string, credit: string, memo: string, account?: StoredLine) =>
    ({
      account_id: account?.account_id ?? 0,
      account_name: account?.account_name ?? '',
      debit,
      credit,
      memo,
    }) as StoredLine;
  const entries = [
    lineOf(depreciation, '0.00', `Depreciation of ${name}`, await findAccumulated(periods)),
    lineOf(bookValue(asset), '0.00', `Gain or loss: book value of ${name}`),
    lineOf('0.00', cost, `Cost of ${name}`),
  ].filter(({ debit, credit }) => toCents(debit) !== toCents(credit));
  await openGeneralJournalModal({
    id: 0,
    transaction_type: null,
    transaction_date: asset.disposal_date!,
    description: `Sale of ${name}`,
    total_amount: centsToDecimal(toCents(cost)!),
    entries,
  } as StoredEntry);
}

/** The account to which its depreciation went. */
async function findAccumulated(periods: readonly DepreciationPeriod[]): Promise<StoredLine | undefined> {
  const entryId = periods.findLast((period) => period.posted)?.journal_entry_id;
  if (!entryId) return undefined;
  const { entries } = await request<StoredEntry>('GET', `/api/transactions/${entryId}`);
  return entries.find((line) => toCents(line.credit)! > 0);
}
