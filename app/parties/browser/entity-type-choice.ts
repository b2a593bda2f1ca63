// Asks whether a new name is a customer or a vendor, for callers outside the bundle that have left the name for the form
// which opens next.
import { html } from '../../frame/browser/draw.ts';
import { closeModal, mountModal } from '../../frame/browser/modal.ts';

const modalId = 'entityTypeSelectionModal';

mountModal({
  id: modalId,
  title: 'Customer or vendor?',
  size: 'small',
  body: html`<p>A customer pays you, a vendor is paid by you.</p>`,
  footer: html`<button type="button" class="btn" @click=${cancelEntityTypeSelection}>Cancel</button>
    <button type="button" class="btn" @click=${() => selectEntityType('vendor')}>Vendor</button>
    <button type="button" class="btn btn-primary" @click=${() => selectEntityType('customer')}>Customer</button>`,
});

/** Goes on to the form for a new customer or vendor. */
export async function selectEntityType(type: string): Promise<void> {
  await closeModal(modalId);
  if (type === 'customer') await (await import('./customer-form.ts')).openNewCustomerModal();
  if (type === 'vendor') await (await import('./vendor-form.ts')).openNewVendorModal();
}

export function cancelEntityTypeSelection(): Promise<boolean> {
  return closeModal(modalId);
}
