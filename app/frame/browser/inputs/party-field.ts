// Text fields that name a customer or a vendor. The field carries whom it means in its data attributes `entityType` and
// `entityId`, where other code finds and sets them.
import { html } from '../draw.ts';
import { type Customer, customerList, type Vendor, vendorList } from '../lists.ts';
import { openModal } from '../modal.ts';
import { type Choice, rankChoices } from './option-ranking.ts';
import { SmartAutocomplete, type Suggestions } from './smart-autocomplete.ts';

export type PartyType = 'customer' | 'vendor';

export interface Party extends Choice {
  type: PartyType | 'general';
  id: number;
}

export interface CreatedParty {
  type: PartyType;
  id: number;
  name: string;
}

interface PartyFieldOptions {
  /** Only parties of this type are offered; null for both. */
  type?(): PartyType | null;
  /** What is offered for the typed text; the names that fit best come first without it. */
  matching?(typed: string): readonly Party[];
  /** Marks the field when it is left with a name that is not on file. */
  mustExist?: boolean;
  /** What is not on file can be added from the list. */
  addNew(typedName: string): void;
}

// Whoever types at once is ahead of the names.
for (const list of [customerList, vendorList])
  list.onChange(() => SmartAutocomplete.redrawOpenList(document.activeElement));

const names = new Intl.Collator();
let known: { customers: readonly Customer[]; vendors: readonly Vendor[]; parties: readonly Party[] } | null = null;

/** The open company's customers and vendors by name. */
export function allParties(): readonly Party[] {
  const [customers, vendors] = [customerList.current(), vendorList.current()];
  if (known?.customers === customers && known.vendors === vendors) return known.parties;
  const parties = [
    ...customers.map((customer) => partyOf('customer', customer.id, customer.customer_name)),
    ...vendors.map((vendor) => partyOf('vendor', vendor.id, vendor.vendor_name)),
  ].sort((a, b) => names.compare(a.label, b.label));
  known = { customers, vendors, parties };
  return parties;
}

/** Suggests parties under the field, which may also hold a name that is not on file. */
export function attachPartyField(
  field: HTMLInputElement,
  list: HTMLElement,
  { type, matching = (typed) => rankParties(typed, type?.()), mustExist = false, addNew }: PartyFieldOptions,
): Suggestions<Party> {
  field.addEventListener('input', () => {
    field.dataset.entityType = '';
  });
  return SmartAutocomplete.attach<Party>(field, list, {
    items: matching,
    label: (party) => party.label,
    renderItem: (party) => html`<span>${party.label}</span><span class="cs-list-tag">${party.type}</span>`,
    id: (party) => party.id,
    idKey: 'entityId',
    onSelect: (party) => {
      field.dataset.entityType = party.type;
    },
    warnInvalid: mustExist,
    minWidth: 260,
    isExactMatch: () => readParty(field) !== undefined,
    addNew: {
      caption: (typed) =>
        typed === '' || matching(typed).length > 0 ? '+ Add New...' : `+ Add "${typed}" as new customer/vendor`,
      onClick: addNew,
    },
  });
}

/** Names a party in the field, as if it had been chosen there. */
export function writeParty(
  field: HTMLInputElement,
  name: string | null,
  type?: string | null,
  id?: number | string | null,
): void {
  field.value = name ?? '';
  field.dataset.entityType = type ?? '';
  field.dataset.entityId = id ? String(id) : '';
  field.classList.remove('invalid-entry');
}

/**
 * Whom the field names: null for nobody in particular, undefined for a name that is not on file. Where a customer and a
 * vendor share a typed name, the usual type decides.
 */
export function readParty(
  field: HTMLInputElement,
  usualType?: PartyType,
): Pick<Party, 'type' | 'id'> | null | undefined {
  const { entityType, entityId } = field.dataset;
  const name = field.value.trim().toLowerCase();
  if (name === '' || name === 'general') return null;
  if (entityType && entityId) return { type: entityType as PartyType, id: Number(entityId) };
  const bearers = allParties().filter((party) => party.label.toLowerCase() === name);
  return bearers.find((party) => party.type === usualType) ?? bearers[0];
}

/**
 * Lets the user put somebody on file without leaving the form. Resolves to the new customer or vendor, which the shared
 * lists already hold, or to null when the user gives up.
 */
export function openQuickCreate(type: PartyType | null, typedName: string): Promise<CreatedParty | null> {
  return new Promise((resolve) => {
    void openModal('quickCreateModal', type, typedName, resolve).then((isOpen) => {
      if (!isOpen) resolve(null);
    });
  });
}

function rankParties(typed: string, type: PartyType | null = null): readonly Party[] {
  return rankChoices(type ? allParties().filter((party) => party.type === type) : allParties(), typed);
}

function partyOf(type: PartyType, id: number, name: string): Party {
  return { type, id, label: name, value: `${type}:${id}`, group: '', special: false };
}
