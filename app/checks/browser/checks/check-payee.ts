// Whom a check is made out to: a customer or vendor, or any other name.
import { field } from '../../../frame/browser/form.ts';
import {
  allParties,
  attachPartyField,
  openQuickCreate,
  type Party,
  readParty,
  writeParty,
} from '../../../frame/browser/inputs/party-field.ts';
import { customerList, vendorList } from '../../../frame/browser/lists.ts';

/** How journal lines name a party. */
export interface CheckPayee {
  entityName: string | null;
  entityType: string | null;
  entityId: number | null;
}

const payeeField = () => field('checkPayeeName');

/** What stands in the address and nobody typed. */
let filledAddress = '';

/** `onPayee` hears of each payee who is chosen from the list. */
export function watchCheckPayee(onPayee: (party: Party) => void): void {
  const take = (party: Party) => {
    const address = field('checkPayeeAddress');
    if (address.value.trim() === '' || address.value === filledAddress) {
      filledAddress = addressOf(party);
      address.value = filledAddress;
    }
    onPayee(party);
  };
  const list = document.getElementById('checkPayeeDropdown')!;
  const suggestions = attachPartyField(payeeField(), list, {
    matching: checkPayeeItems,
    addNew: async (typed) => {
      const created = await openQuickCreate(null, typed);
      if (!created) return;
      writeParty(payeeField(), created.name, created.type, created.id);
      const party = allParties().find(({ type, id }) => type === created.type && id === created.id);
      if (party) take(party);
    },
  });
  const { onSelect } = suggestions.options;
  suggestions.options.onSelect = (party) => {
    onSelect?.(party);
    take(party);
  };
}

/** Puts a stored payee into the form, or none. */
export function writeCheckPayee({ entityName, entityType, entityId }: CheckPayee, address: string | null): void {
  filledAddress = '';
  writeParty(payeeField(), entityName, entityType, entityId);
  field('checkPayeeAddress').value = address ?? '';
}

/** A name that is on file counts as that party, however it was typed. */
export function readCheckPayee(): CheckPayee {
  const party = readParty(payeeField(), 'vendor');
  return {
    entityName: payeeField().value.trim() || null,
    entityType: party?.type ?? null,
    entityId: party?.id ?? null,
  };
}

/** What the envelope shows: a payee on file has an address also when the field was left empty. */
export function readPayeeAddress(): string {
  const party = readParty(payeeField(), 'vendor');
  return field('checkPayeeAddress').value.trim() || (party ? addressOf(party) : '');
}

/** As it stands on an envelope. */
function addressOf({ type, id }: Pick<Party, 'type' | 'id'>): string {
  const { address, city, state, zip } =
    (type === 'vendor' ? vendorList : customerList).current().find((record) => record.id === id) ??
    ({} as Record<string, string>);
  const place = [[city, state].filter(Boolean).join(', '), zip].filter(Boolean).join(' ');
  return [address, place].filter(Boolean).join('\n');
}

interface Payee {
  party: Party;
  searched: string;
}

let sorted: { parties: readonly Party[]; payees: readonly Payee[] } | null = null;

/** Customers stand before vendors, each kind by name. It runs at every key, over thousands of names. */
function checkPayeeItems(typed = ''): readonly Party[] {
  const parties = allParties();
  if (sorted?.parties !== parties) {
    const ofType = (wanted: string) => parties.filter(({ type }) => type === wanted);
    const payees = [...ofType('customer'), ...ofType('vendor')];
    sorted = { parties, payees: payees.map((party) => ({ party, searched: party.label.toLowerCase() })) };
  }
  const text = typed.trim().toLowerCase();
  return sorted.payees.filter(({ searched }) => searched.includes(text)).map(({ party }) => party);
}
