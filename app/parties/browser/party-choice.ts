// The field in which a document names its customer or vendor. One who isn't on file yet is added from there, in the whole form
// for that kind of party.
import type { PartyType } from '../../frame/browser/inputs/party-field.ts';
import { type Vendor, vendorList } from '../../frame/browser/lists.ts';
import { onModalClosed } from '../../frame/browser/modal.ts';
import { customerPicker, vendorPicker } from '../../frame/browser/picker.ts';
import { request } from '../../frame/browser/request.ts';
import { requestParty } from './party-requests.ts';

const addCommand = '__add_new__';
const words = { customer: 'Customer', vendor: 'Vendor' };
const openForm = {
  customer: async () => (await import('./customer-form.ts')).openNewCustomerModal(),
  vendor: async () => (await import('./vendor-form.ts')).openNewVendorModal(),
};

/** Lets the select offer all parties of this type, and a new one. */
export function partyChoice(select: HTMLSelectElement, type: PartyType, placeholder: string): void {
  select.add(new Option(placeholder, ''));
  select.add(new Option(`+ Add New ${words[type]}...`, addCommand));
  const field = (type === 'customer' ? customerPicker : vendorPicker)(select, { placeholder, waits: true });
  select.addEventListener('change', (event) => {
    if (select.value !== addCommand) return;
    // No other listener should take the command for a party.
    event.stopImmediatePropagation();
    const typed = field?.value.trim() ?? '';
    select.value = '';
    void addParty(type, typed, (id) => chooseNew(select, id));
  });
}

export function findVendor(id: number): Vendor | undefined {
  return vendorList.current().find((vendor) => vendor.id === id);
}

/** From the list where it is loaded. */
export async function readVendor(id: number): Promise<Vendor> {
  return findVendor(id) ?? (await request<Vendor>('GET', `/api/vendors/${id}`));
}

async function addParty(type: PartyType, typedName: string, choose: (id: number) => unknown): Promise<void> {
  const takeBack = requestParty(type, typedName, (_name, id) => choose(id));
  const isOpen = await openForm[type]();
  // A form that was closed without a party must not answer for the next one.
  const forget = () => {
    takeBack();
    stopListening();
  };
  const stopListening = onModalClosed(forget);
  if (!isOpen) forget();
}

/** Chooses a party that has just been added. */
export function chooseNew(select: HTMLSelectElement, id: number): void {
  // The field shows the name only while nobody is at it.
  (document.activeElement as HTMLElement | null)?.blur();
  select.value = String(id);
  select.dispatchEvent(new Event('change', { bubbles: true }));
  select.focus();
}
