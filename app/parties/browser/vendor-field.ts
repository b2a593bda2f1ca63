// Whose bill or order it is: chosen from the list, or named when the form opens for a vendor.
import { addStyles, type Content, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { type Vendor, vendorList } from '../../frame/browser/lists.ts';
import { findVendor, partyChoice } from './party-choice.ts';
import styles from './vendor-field.css' with { type: 'text' };

addStyles(styles);

export interface VendorField {
  /** Names the vendor for good, or offers the list. */
  set(vendorId: number | null, vendorName?: string | null): void;
  /** Whether the vendor may be another one after all. */
  allowChange(isAllowed: boolean): void;
  id(): number | null;
}

/** To be wired with `wireVendorField` once it stands in the page. */
export function vendorField(prefix: string): Content {
  return html`<div class="field wide"><label class="field-label" for="${prefix}VendorSelect">Vendor</label>
    <input type="hidden" id="${prefix}VendorId" name="vendor_id">
    <div class="fixed-choice hidden" id="${prefix}VendorFixed">
      <input class="form-input" id="${prefix}VendorName" aria-label="Vendor" readonly tabindex="-1" data-unguarded>
      <button type="button" class="row-button" id="${prefix}VendorChange" title="Choose another vendor"
        aria-label="Choose another vendor">${icon('edit')}</button></div>
    <div id="${prefix}VendorChoice"><select id="${prefix}VendorSelect" required></select></div></div>`;
}

/** `onVendor` hears whom the user has chosen. */
export function wireVendorField(prefix: string, onVendor: (vendor: Vendor | undefined) => void): VendorField {
  const part = (name: string) => document.getElementById(`${prefix}Vendor${name}`)!;
  const select = part('Select') as HTMLSelectElement;
  const id = () => Number(field(`${prefix}VendorId`).value) || null;
  partyChoice(select, 'vendor', '-- Select Vendor --');
  select.addEventListener('change', () => {
    field(`${prefix}VendorId`).value = select.value;
    onVendor(findVendor(Number(select.value)));
  });
  const show = (isFixed: boolean) => {
    part('Fixed').classList.toggle('hidden', !isFixed);
    part('Choice').classList.toggle('hidden', isFixed);
    select.required = !isFixed;
  };
  part('Change').addEventListener('click', () => {
    select.value = String(id() ?? '');
    show(false);
    select.focus();
  });
  return {
    set(vendorId, vendorName) {
      // Who opens the form without a vendor is about to choose one.
      if (!vendorId) void vendorList.load().catch(() => {});
      field(`${prefix}VendorId`).value = String(vendorId ?? '');
      field(`${prefix}VendorName`).value = vendorName ?? '';
      select.value = '';
      show(vendorId !== null);
    },
    allowChange: (isAllowed) => part('Change').classList.toggle('hidden', !isAllowed),
    id,
  };
}
