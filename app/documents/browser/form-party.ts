// For whom a document is written, or from whom it comes: the field in its form.
import { type Content, html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import type { Customer, Vendor } from '../../frame/browser/lists.ts';
import {
  customerChoice,
  customerSelect,
  fillCustomerChoice,
  showChosenCustomer,
} from '../../parties/browser/customer-choice.ts';
import { readVendor } from '../../parties/browser/party-choice.ts';
import { type VendorField, vendorField, wireVendorField } from '../../parties/browser/vendor-field.ts';

/**
 * Draws and runs the field that names the other side of a document, a customer or a vendor.
 * partyField gives the markup. FormParty is built once that is on the page, because for a customer
 * its constructor looks the select up by the same prefix. After that, fill sets the choice from a
 * stored document or a given id, read turns it into the property to send, and the callbacks tell
 * the form who was chosen.
 */
export interface PartyOptions {
  prefix: string;
  party: 'customer' | 'vendor';
  /** Whoever pays at once may stay unnamed. Then this is said below the field. */
  unnamed?: string;
  onCustomer?(customer: Customer | null): void;
  onVendor?(vendor: Vendor | undefined): void;
}

/**
 * The name only reaches the customer's select; a vendor field is made from the prefix alone.
 */
export function partyField({ prefix, party, unnamed }: PartyOptions, name = 'customer_id'): Content {
  if (party === 'vendor') return vendorField(prefix);
  return html`<div class="field wide"><label class="field-label" for="${prefix}Customer">Customer</label>
    ${customerSelect(`${prefix}Customer`, name)}<span class="field-hint" id="${prefix}CustomerAddress">${unnamed}</span></div>`;
}

export class FormParty {
  readonly vendor: VendorField | null;
  private readonly options: PartyOptions;

  constructor(options: PartyOptions) {
    const { prefix, party, unnamed, onVendor } = options;
    this.options = options;
    // Null stands for a customer here, and the other methods branch on it.
    this.vendor = party === 'vendor' ? wireVendorField(prefix, (vendor) => onVendor?.(vendor)) : null;
    if (this.vendor) return;
    customerChoice(this.select);
    this.select.required = unnamed === undefined;
    this.select.addEventListener('change', () => this.showCustomer());
  }

  id(): number | null {
    // An empty select gives Number('') = 0 and so null, while '17' gives 17.
    return this.vendor ? this.vendor.id() : Number(this.select.value) || null;
  }

  read(): object {
    return { [`${this.options.party}_id`]: this.id() };
  }

  async fill(document: object | undefined, givenId: number | null): Promise<void> {
    const { party, onVendor } = this.options;
    const stored = document as Record<string, any> | undefined;
    // A stored document wins over the given id, even where its own id is null.
    const id: number | null = stored ? stored[`${party}_id`] : givenId;
    const name: string | undefined = stored?.[`${party}_name`];
    if (this.vendor) {
      // Only an id without a name costs a request.
      const given = id && !name ? await readVendor(id) : undefined;
      this.vendor.set(id, name ?? given?.vendor_name);
      if (!stored) onVendor?.(given);
    } else {
      await fillCustomerChoice(this.select, id, name);
      // Called directly, since a value set by code fires no change event of its own.
      void this.showCustomer();
    }
  }

  private get select(): HTMLSelectElement {
    return field(`${this.options.prefix}Customer`) as unknown as HTMLSelectElement;
  }

  /** Shows where the document goes. */
  private async showCustomer(): Promise<void> {
    const { prefix, unnamed, onCustomer } = this.options;
    const place = `${prefix}CustomerAddress`;
    const customer = await showChosenCustomer(this.select, place);
    if (!customer && unnamed) document.getElementById(place)!.textContent = unnamed;
    onCustomer?.(customer);
  }
}
