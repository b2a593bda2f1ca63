// The two fields of a register row that are typed as names: the payee, and the account on the other side. Both complete
// what is typed and create what is not on file yet.
import { html } from '../../../frame/browser/draw.ts';
import {
  allParties,
  attachPartyField,
  openQuickCreate,
  type Party,
} from '../../../frame/browser/inputs/party-field.ts';
import { SmartAutocomplete, type Suggestions } from '../../../frame/browser/inputs/smart-autocomplete.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { type AccountCandidate, filterAccountsForPicker } from '../accounts/account-candidates.ts';
import { formatAccountLabel } from '../accounts/account-display.ts';
import { register } from './register-state.ts';

/** An account as a row names it. */
export interface NamedAccount {
  id: number;
  name: string;
}

/** Stands for an entry without customer and vendor. */
const general: Party = { type: 'general', id: 0, label: 'General', value: '', group: '', special: false };

/** Types that are not listed are short enough. */
const typeAbbreviations: Record<string, string> = {
  'Accounts Receivable': 'A/R',
  'Accounts Payable': 'A/P',
  'Other Current Asset': 'Cur Asset',
  Prepayment: 'Prepaid',
  'Fixed Asset': 'Fixed',
  'Other Asset': 'Asset',
  'Credit Card': 'CC',
  'Line of Credit': 'LOC',
  'Other Current Liability': 'Cur Liab',
  'Long-Term Liability': 'LT Liab',
  'Other Income': 'Oth Inc',
  'Cost of Goods Sold': 'COGS',
};

const suggestions = new WeakMap<HTMLInputElement, Suggestions<any>>();

/** The element after the field shows the list, here and below. */
export function attachPayeePicker(field: HTMLInputElement): void {
  const picker = attachPartyField(field, field.nextElementSibling as HTMLElement, {
    matching: payeesMatching,
    mustExist: true,
    addNew: (typed) => void createPayee(field, typed),
  });
  suggestions.set(field, picker);
}

/** Offers every account but the register's own. */
export function attachAccountPicker(field: HTMLInputElement, chosen?: NamedAccount): void {
  if (chosen) {
    field.value = chosen.name;
    field.dataset.accountId = String(chosen.id);
  }
  const picker = SmartAutocomplete.attach<AccountCandidate>(field, field.nextElementSibling as HTMLElement, {
    items: (typed) => filterAccountsForPicker(typed).filter(({ id }) => id !== register.account?.id),
    label: ({ account_name: name }) => name,
    id: ({ id }) => id,
    idKey: 'accountId',
    renderItem: accountItem,
    warnInvalid: true,
    isExactMatch: () => readAccount(field) !== null,
    minWidth: 320,
    addNew: { onClick: (typed) => void createAccount(field, typed) },
  });
  suggestions.set(field, picker);
}

/** The id of the account that the field names, by its name or its number; null when there is none, or several. */
export function readAccount(field: HTMLInputElement): number | null {
  if (field.dataset.accountId) return Number(field.dataset.accountId);
  const text = field.value.trim().toLowerCase();
  const accountsWith = (has: (account: Account) => string | null) =>
    accountList
      .current()
      .filter((account) => account.id !== register.account?.id && has(account)?.toLowerCase() === text);
  const named = accountsWith((account) => account.account_name);
  const found = named.length > 0 ? named : accountsWith((account) => account.account_number);
  return text !== '' && found.length === 1 ? found[0]!.id : null;
}

/** Gives a picker the focus without opening its list, which would cover the lines above. */
export function focusPicker(field: HTMLInputElement): void {
  suggestions.get(field)!.fill(field.value, field.dataset.entityId ?? field.dataset.accountId);
}

/** Customers, then vendors, then "General". */
function payeesMatching(typed: string): readonly Party[] {
  const text = typed.trim().toLowerCase();
  const matching = [...allParties(), general].filter(({ label }) => label.toLowerCase().includes(text));
  const { customer = [], vendor = [], general: nobody = [] } = Object.groupBy(matching, ({ type }) => type);
  return [...customer, ...vendor, ...nobody];
}

function accountItem(account: AccountCandidate) {
  const type = typeAbbreviations[account.account_type] ?? account.account_type;
  return html`<span><span class="register-hint">[${type}]</span>
    ${'\u00a0\u00a0'.repeat(account.depth)}${formatAccountLabel(account)}</span>`;
}

async function createAccount(field: HTMLInputElement, name: string): Promise<void> {
  const { openNewAccountModal } = await import('../accounts/account-form.ts');
  await openNewAccountModal({ name, onCreated: (id, createdName) => suggestions.get(field)!.fill(createdName, id) });
}

async function createPayee(field: HTMLInputElement, typedName: string): Promise<void> {
  const isDeposit = field.closest('tr')!.querySelector<HTMLInputElement>('.excel-edit-deposit')!.value !== '';
  const party = await openQuickCreate(isDeposit ? 'customer' : 'vendor', typedName);
  if (!party) return;
  suggestions.get(field)!.fill(party.name, party.id);
  field.dataset.entityType = party.type;
}
