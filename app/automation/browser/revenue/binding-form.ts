// Binds an amount of an invoice to the open contract, or to one of its obligations.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { EligibleInvoice } from '../../common/revenue/disclosures.ts';
import { contractsChanged } from '../changes.ts';
import { contractPath, openContract } from './open-contract.ts';

/**
 * Mounts the dialog once, when the module loads, and refills it at each opening. fill asks the
 * server for the eligible invoices and keeps the unbound balance and the sales tax of each on its
 * option; onBindInvoiceChange reads them back from the selected option to propose an amount. save
 * then posts whatever amount stands in the field, proposed or typed. The request paths and the
 * obligations come from openContract, so a contract has to be open before the dialog is.
 */
const modalId = 'revRecBindingFormModal';

mountModal({
  id: modalId,
  title: 'Bind an Invoice',
  size: 'small',
  body: html`<label class="field"><span>Invoice</span><select class="form-select" id="bindInvoice" @change=${onBindInvoiceChange}></select></label>
    <label class="field"><span>Obligation</span><select class="form-select" id="bindObligation"></select></label>
    <label class="field"><span>Amount</span><input class="form-input amount amount-field" id="bindAmount" inputmode="decimal" autocomplete="off">
      <small class="field-hint" id="bindAmountHint"></small></label>`,
  saveText: 'Bind',
  onOpen: fill,
  save,
});

/**
 * Answers false and opens nothing while no contract is open, because fill reads openContract
 * without checking it.
 */
export async function openRevRecBindingFormModal(): Promise<boolean> {
  return openContract !== null && openModal(modalId);
}

async function fill(): Promise<void> {
  const invoices = await request<EligibleInvoice[]>('GET', `${contractPath()}/eligible-invoices`);
  const choices = invoices.map((invoice) => {
    const { id, invoice_number: number, invoice_date: date, total_amount: total } = invoice;
    const choice = new Option(`${number}, ${formatDateDisplay(date)}, ${formatCurrency(total)}`, String(id));
    // Subtracted in whole cents, so no fraction creeps in: a total of 1000.00 with 250.00 bound
    // gives 100000 − 25000 = 75000, kept as 750.00 because data attributes hold text.
    choice.dataset.remaining = centsToDecimal(toCents(total)! - toCents(invoice.already_bound)!);
    choice.dataset.tax = invoice.sales_tax;
    return choice;
  });
  const none = invoices.length > 0 ? 'Select invoice...' : 'This customer has no invoice yet';
  document.getElementById('bindInvoice')!.replaceChildren(new Option(none, ''), ...choices);
  const obligations = openContract!.obligations.map(({ id, name }) => new Option(name, String(id)));
  document.getElementById('bindObligation')!.replaceChildren(new Option('The whole contract', ''), ...obligations);
  writeAmountField(field('bindAmount'), null);
  // Replacing the options fires no change event, so the handler is called by hand. The empty first
  // option carries no balance, which clears the hint left from the last opening.
  onBindInvoiceChange();
}

/** Proposes what isn't bound yet, without the sales tax. Where nothing is left, the amount stays as it was. */
function onBindInvoiceChange(): void {
  const { remaining, tax } = (document.getElementById('bindInvoice') as HTMLSelectElement).selectedOptions[0]!.dataset;
  const [unboundCents, taxCents] = [toCents(remaining) ?? 0, toCents(tax) ?? 0];
  // With 750.00 unbound and 80.00 of tax, 670.00 is proposed. With 50.00 unbound and the same tax
  // the result is −30.00, so there is neither a hint nor a new amount.
  const proposedCents = unboundCents - taxCents;
  const proposal =
    taxCents > 0
      ? `, $${centsToDecimal(taxCents)} of it sales tax. Defaults to the rest, since tax is no revenue.`
      : '. Defaults to full balance.';
  document.getElementById('bindAmountHint')!.textContent =
    proposedCents > 0 ? `Unbound balance on this invoice: $${centsToDecimal(unboundCents)}${proposal}` : '';
  if (proposedCents > 0) writeAmountField(field('bindAmount'), proposedCents);
}

async function save(request_key: string): Promise<boolean> {
  const [invoice, amount] = [field('bindInvoice'), field('bindAmount')];
  const cents = readAmountField(amount) ?? 0;
  if (!invoice.value || cents <= 0)
    return complainAbout(invoice.value ? amount : invoice, 'Pick an invoice and enter an amount > 0');
  // The whole contract has an empty value in the obligation list: Number turns it into 0, and that
  // is sent as null.
  await request('POST', `${contractPath()}/link-invoice`, {
    invoice_id: Number(invoice.value),
    obligation_id: Number(field('bindObligation').value) || null,
    amount: centsToDecimal(cents),
    request_key,
  });
  showNotice('Invoice bound to contract', 'success');
  await contractsChanged();
  return true;
}
