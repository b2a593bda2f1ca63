// The form for a customer.
import { addStyles, html } from '../../frame/browser/draw.ts';
import { LineTable, lineSheet } from '../../frame/browser/line-table.ts';
import { chooseStored } from '../../frame/browser/picker.ts';
import { customerKind } from '../common/party-kinds.ts';
import styles from './party-form.css' with { type: 'text' };
import { mountPartyForm, textField } from './party-form.ts';

// Mounting happens while the module loads, so importing it is enough to put the form on the page.
// The form comes first and the line table of related parties after it, because the table lives in
// a container that the form draws. Callers reach both through the functions exported at the end.
addStyles(styles);

/**
 * The keys are the values of the contact_type field, the texts are what the user reads. The key
 * customer has to stay, since onFill falls back on it.
 */
const contactTypes = { customer: 'Customer', donor: 'Donor', grantor: 'Grantor', member: 'Member' };

/**
 * The callbacks below name relatedParties, which is declared further down. That works as long as
 * they run after the whole module has loaded, not during the mounting itself.
 */
const form = mountPartyForm(customerKind, {
  createText: 'Create Customer',
  fields: html`${textField('customerFirstName', 'first_name', 'First name', 100)}
    ${textField('customerLastName', 'last_name', 'Last name', 100)}
    <label class="field nonprofit-only-field"><span>Kind of contact</span>
      <select class="form-select" id="customerContactType" name="contact_type">${Object.entries(contactTypes).map(
        ([type, text]) => html`<option value=${type}>${text}</option>`,
      )}</select></label>`,
  further: html`<label class="field"><span>Accepted payments</span>
      <select class="form-select" id="customerDefaultRestrictPaymentMethods" name="default_restrict_payment_methods">
        <option value="">No restriction</option><option value="all">All methods</option>
        <option value="ach_only">ACH only</option><option value="card_only">Card only</option></select></label>
    <label class="field"><span>Card processing fee</span>
      <select class="form-select" id="customerDefaultPassProcessingFee" name="default_pass_processing_fee">
        <option value="">As usual</option><option value="true">The customer pays it</option>
        <option value="false">We pay it</option></select></label>
    <label class="field law-firm-only"><span>Kind of client</span>
      <input class="form-input" id="customerClientType" name="client_type" maxlength="100" autocomplete="off"></label>
    <label class="field wide"><span>Notes</span><textarea class="form-textarea" id="customerNotes" name="notes" rows="2"></textarea></label>`,
  below: html`<section class="law-firm-only related-parties" id="customerRelatedParties"><h2>Related parties</h2>
    <p class="field-hint">People and firms whose interests are this client's. Conflict checks find them.</p>
    ${lineSheet('customerRelatedPartyLines', html`<th>Name</th><th>Relationship</th><th>Notes</th>`)}</section>`,
  // The related parties come out of the line table under the same key from which onFill takes
  // them, so both have to change together.
  read: () => ({ coi_related_parties: relatedParties.read() }),
  onFill(customer) {
    relatedParties.fill(customer?.coi_related_parties ?? []);
    const select = document.getElementById('customerContactType') as HTMLSelectElement;
    // With || an empty text counts like a missing one: a new customer and one stored with '' both
    // get the kind customer.
    chooseStored(select, customer?.contact_type || 'customer');
  },
});

interface RelatedParty {
  /**
   * None of the cells holds an id, so a line typed in by hand has none.
   */
  id?: number;
  name: string;
  relationship: string | null;
  notes: string | null;
}

/**
 * The name has to be a key of RelatedParty. The label is for screen readers, as the visible
 * heading stands in the table head.
 */
const cell = (name: string, label: string) =>
  html`<td><input class="form-input" name=${name} aria-label=${label} maxlength="200" autocomplete="off"></td>`;
/**
 * The container is part of the form's own markup, so this has to stay below the call of
 * mountPartyForm.
 */
const relatedParties = new LineTable<RelatedParty>({
  container: document.getElementById('customerRelatedPartyLines')!,
  cells: () => [
    cell('name', 'Related party'),
    cell('relationship', 'Relationship'),
    cell('notes', 'Notes on the party'),
  ],
});

/** Opens an empty form, with the name that another screen has left for it. */
export const openNewCustomerModal = form.openNew;
/**
 * The area's entry offers these functions by name as text, so a new name here needs the same
 * change there.
 */
export const editCustomer = form.edit;
export const toggleCustomerStatus = form.toggleStatus;
export const deleteCustomer = form.remove;
