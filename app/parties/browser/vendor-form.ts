// The form for a vendor.
import { branding } from '../../frame/browser/branding.ts';
import { addStyles, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { vendorKind } from '../common/party-kinds.ts';
import styles from './party-form.css' with { type: 'text' };
import { mountPartyForm, textField } from './party-form.ts';

addStyles(styles);

/**
 * Matched exactly and with case, so an account typed 'expense' would not be offered. Both
 * spellings of each kind are listed because either one lets an account through.
 */
const expenseTypes = ['Expense', 'Expenses', 'Cost of Goods Sold', 'COGS'];

/**
 * Has to run before the account picker below, which looks up by id a select that exists only in
 * the markup passed here as `further`.
 */
const form = mountPartyForm(vendorKind, {
  createText: 'Add Vendor',
  fields: html`${textField('vendorPaymentTerms', 'payment_terms', 'Payment terms', 50)}
    ${textField('vendorTaxId', 'tax_id', 'Tax ID', 50)}`,
  further: html`<div class="field wide"><label class="field-label" for="vendorDefaultExpenseAccount">Usual expense account</label>
      <select id="vendorDefaultExpenseAccount" name="default_expense_account_id"></select></div>
    <label class="field"><span>Zelle recipient</span>
      <input class="form-input" id="vendorZelleRecipientName" name="zelle_recipient_name" maxlength="100" autocomplete="off"></label>
    <label class="field"><span>Recipient is</span>
      <select class="form-select" id="vendorZelleRecipientType" name="zelle_recipient_type">
        <option value="business">A business</option><option value="individual">A person</option></select></label>
    ${textField('vendorZelleEmail', 'zelle_email', 'Zelle email', 254, 'email')}
    ${textField('vendorZellePhone', 'zelle_phone', 'Zelle phone', 50, 'tel')}
    <label class="field wide"><span>Notes</span><textarea class="form-textarea" id="vendorNotes" name="notes" rows="2"></textarea></label>`,
  onFill(vendor) {
    // A select set to an empty value would show no option, so a vendor stored without a recipient
    // type (null or '') gets 'business'. A stored 'individual' is left alone, and so is the form
    // when there is no vendor.
    if (vendor && !vendor.zelle_recipient_type) field('vendorZelleRecipientType').value = 'business';
  },
});

accountPicker(document.getElementById('vendorDefaultExpenseAccount') as HTMLSelectElement, {
  placeholder: `— Let ${branding().app.nameShort} decide from the receipt —`,
  // Only an explicit false hides an account: one whose `is_active` is missing or null is still
  // offered, provided its type is in the list.
  where: ({ account_type: type, is_active: isActive }) => expenseTypes.includes(type) && isActive !== false,
});

/** Opens an empty form, with the name that another screen has left for it. */
export const openNewVendorModal = form.openNew;
/**
 * Works on the same single form as the other exports, mounted once when the module loads.
 */
export const editVendor = form.edit;
export const toggleVendorStatus = form.toggleStatus;
export const deleteVendor = form.remove;
