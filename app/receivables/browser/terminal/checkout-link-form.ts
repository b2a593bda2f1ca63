// Makes a payment page at Stripe.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { checkoutLinksChanged } from '../changes.ts';

/**
 * Collects the details of a new checkout link, has the server create it and tries to put its
 * address on the clipboard. The kind of amount steers the form: isFixed decides whether the amount
 * field is visible, whether it is checked and whether it is sent. After creation
 * checkoutLinksChanged is awaited, so that lists following the links can catch up.
 */
const modalId = 'createCheckoutLinkModal';

const modal = mountModal({
  id: modalId,
  title: 'New checkout link',
  body: html`<label class="field"><span>Title</span>
      <input class="form-input" id="checkoutTitle" maxlength="200" autocomplete="off" required></label>
    <label class="field"><span>Description</span><textarea class="form-textarea" id="checkoutDescription" rows="2"></textarea></label>
    <div class="form-grid">
      <label class="field"><span>Amount</span><select class="form-select" id="checkoutAmountType" @change=${toggleCheckoutLinkAmount}>
        <option value="fixed">Fixed</option><option value="custom">The payer enters it</option></select></label>
      <label class="field" id="checkoutAmountRow"><span>In US dollars</span>
        <input class="form-input amount amount-field" id="checkoutAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Accepted payments</span><select class="form-select" id="checkoutMethods">
        <option value="all">All methods</option><option value="ach_only">ACH only</option><option value="card_only">Card only</option></select></label>
      <div class="field"><label class="field-label" for="checkoutCustomer">For customer</label><select id="checkoutCustomer"></select></div>
      <label class="field wide"><span>Ask the payer for</span><input class="form-input" id="checkoutField" maxlength="50"
        placeholder="Order number" autocomplete="off"></label>
    </div>
    <p class="text-muted">Sales through this link are not recorded at once: they reach your books with the sales that are imported from
      Stripe.</p>`,
  saveText: 'Create Link',
  onOpen: fill,
  save: submitCheckoutLink,
});

// The select comes from the modal's body, so the picker can be attached only after mountModal.
customerPicker(document.getElementById('checkoutCustomer') as HTMLSelectElement, {
  placeholder: '— No specific customer —',
  waits: true,
});

export function openCreateCheckoutLinkModal(): Promise<boolean> {
  return openModal(modalId);
}

function fill(): void {
  modal.querySelector('form')!.reset();
  // Resetting a form returns a select to its default option, which need not be the empty one when
  // options are added by script. Setting the value states outright that no customer is chosen.
  field('checkoutCustomer').value = '';
  // The reset puts the type back to 'fixed' without firing a change event. Without this call the
  // amount would stay hidden after an earlier opening that ended on 'custom'.
  toggleCheckoutLinkAmount();
}

const isFixed = (): boolean => field('checkoutAmountType').value === 'fixed';

function toggleCheckoutLinkAmount(): void {
  document.getElementById('checkoutAmountRow')!.classList.toggle('hidden', !isFixed());
}

async function submitCheckoutLink(requestKey: string): Promise<boolean> {
  const amount = field('checkoutAmount');
  const cents = readAmountField(amount) ?? 0;
  // An empty amount counts as 0 and is refused, but just for fixed links; where the payer enters
  // the amount, the hidden field is not checked.
  if (isFixed() && cents <= 0) return complainAbout(amount, 'Amount must be greater than $0 for fixed-amount links');
  // Blank text becomes undefined, so an optional detail left empty is not sent as an empty string.
  const text = (id: string) => field(id).value.trim() || undefined;
  // An amount typed before switching to 'custom' is dropped here. With no customer chosen the
  // value '' converts to 0 and then to undefined.
  const { url } = await request('POST', '/api/checkout-links', {
    title: text('checkoutTitle'),
    description: text('checkoutDescription'),
    amount_type: field('checkoutAmountType').value,
    amount: isFixed() ? centsToDecimal(cents) : undefined,
    customer_id: Number(field('checkoutCustomer').value) || undefined,
    restrict_payment_methods: field('checkoutMethods').value,
    custom_field_label: text('checkoutField'),
    request_key: requestKey,
  });
  // The link exists by now, so a failed copy must not make the save fail. Browsers offer no
  // clipboard outside secure contexts, in which case the chain yields undefined; a refused write
  // yields false. Both lead to the notice that does not mention copying.
  const isCopied = await navigator.clipboard?.writeText(url).then(
    () => true,
    () => false,
  );
  showNotice(isCopied ? 'Checkout link created! URL copied to clipboard.' : 'Checkout link created!', 'success');
  await checkoutLinksChanged();
  return true;
}
