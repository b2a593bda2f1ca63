// What templates are called and come to, wherever they are listed.
import { listedAmount } from '../../../documents/browser/listed-amount.ts';
import { computeMemorizedTemplateTotals } from '../../../documents/common/template-totals.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { frequencyNames, isFrequency, type MemorizedTransaction } from '../../common/templates.ts';

/** Older books may hold other frequencies: they are shown as they are. */
export const formatFrequency = (frequency: string): string =>
  isFrequency(frequency) ? frequencyNames[frequency] : frequency;

export function kindOf({ transaction_type: kind, template_data: data }: MemorizedTransaction): string {
  // An entry carries its finer kind in its data, such as Check or Deposit, and counts as a General
  // Journal without one.
  if (kind === 'transaction') return data.original_type || 'General Journal';
  return { invoice: 'Invoice', bill: 'Bill', journal_entry: 'Journal Entry' }[kind] ?? kind;
}

export function templateAmount({ transaction_type: kind, template_data: data }: MemorizedTransaction): Content {
  if (kind === 'invoice' || kind === 'bill') {
    const { total_amount: total, currency_code: currency } = computeMemorizedTemplateTotals(data);
    return listedAmount(String(total), currency);
  }
  // Only the debits are added, since the credits are the other side of the same money: a check
  // with 900 debit on rent and 900 credit on the bank comes to 900, not 1800. The sum runs in
  // whole cents, and a debit that toCents can't read counts as 0.
  const entries = Array.isArray(data.entries) ? data.entries : [];
  return centsToDecimal(entries.reduce((sum, { debit }) => sum + (toCents(debit) ?? 0), 0));
}

/**
 * The first match wins: ended hides an old failure, and a failure hides that the template is
 * automatic. A manual frequency is by hand even with auto_create set.
 */
export function templateStatus({ status, frequency, auto_create, last_failure }: MemorizedTransaction): Content {
  const [look, text] =
    status === 'ended'
      ? ['void', 'Ended']
      : last_failure
        ? ['refused', 'Not created']
        : auto_create && frequency !== 'manual'
          ? ['paid', 'Automatic']
          : ['pending', 'By hand'];
  return html`<span class="status status-${look}">${text}</span>`;
}
