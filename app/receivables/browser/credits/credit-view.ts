// One credit as it stands: what it was for, which invoices have used it, and what is left.
import { factList } from '../../../documents/browser/document-view.ts';
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { ask } from '../../../frame/browser/dialogs.ts';
import { html, nothing } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { type CreditDetails, creditReasons } from '../../common/credits.ts';
import { voidCustomerCredit } from './credit-actions.ts';
import { openApplyCreditForm } from './credit-apply.ts';

/**
 * Fetches one credit, shows its facts in a dialog and then carries out what the user picked there.
 * The buttons only answer the dialog; applying or voiding starts after it has been answered, so
 * the form or question that follows isn't opened from within it. Which buttons appear depends on
 * the status and on what is left.
 */
export async function viewCustomerCredit(id: number): Promise<void> {
  const credit = await latest(viewCustomerCredit, request<CreditDetails>('GET', `/api/customer-credits/${id}`));
  if (!credit) return;
  // A voided credit can't be applied even if a balance is still recorded. Amounts may come as
  // text, so '0.00' is compared as the number 0.
  const isOpen = credit.status !== 'voided' && Number(credit.remaining_balance) > 0;
  const title = `Credit ${credit.credit_number}`;
  // Dismissing the dialog gives null, the same as Close, and neither line below then runs.
  const choice = await ask<'apply' | 'void' | null>({ id: 'creditView', title, dismissed: null }, (answer) => ({
    body: factsOf(credit),
    footer: html`${
      credit.status === 'voided'
        ? nothing
        : html`<button type="button" class="btn btn-quiet text-danger writes" @click=${() => answer('void')}>Void</button>`
    }<span class="spacer"></span>
      ${isOpen ? html`<button type="button" class="btn writes" @click=${() => answer('apply')}>Apply</button>` : nothing}
      <button type="button" class="btn btn-primary" autofocus @click=${() => answer(null)}>Close</button>`,
  }));
  if (choice === 'apply') await openApplyCreditForm(credit);
  if (choice === 'void') await voidCustomerCredit(credit);
}

function factsOf(credit: CreditDetails) {
  // An amount of '0.00' is non-empty text but the number 0, so the conversion is what keeps "with
  // tax" away from untaxed credits.
  const tax = Number(credit.tax_amount) ? ` with ${formatCurrencyWithSymbol(credit.tax_amount)} tax` : '';
  // Each use is written in the currency it carries, which can differ between invoices.
  const uses = credit.applications.map(
    (use) => html`<li>${use.invoice_number}: ${formatCurrencyWithSymbol(use.amount_applied, use.currency)}</li>`,
  );
  // A reason code that creditReasons doesn't know leaves Kind empty. With no uses the last entry
  // is false, not an empty list.
  return factList([
    ['Customer', credit.customer_name],
    ['Amount', `${formatCurrencyWithSymbol(credit.credit_amount)}${tax}`],
    ['Left', credit.status === 'voided' ? 'Voided' : formatCurrencyWithSymbol(credit.remaining_balance)],
    ['Date', formatDateDisplay(credit.credit_date)],
    ['Kind', creditReasons[credit.reason_code as keyof typeof creditReasons] ?? ''],
    ['Reason', credit.reason ?? ''],
    ['Notes', credit.notes ?? ''],
    ['Used for', uses.length > 0 && html`<ul class="plain-list">${uses}</ul>`],
  ]);
}
