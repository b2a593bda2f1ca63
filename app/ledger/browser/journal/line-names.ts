// The customer or vendor of a journal line. Accounts Payable and Accounts Receivable are kept by name: a line there
// needs one, or the open items of nobody would grow.
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { attachPartyField, type PartyType } from '../../../frame/browser/inputs/party-field.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import type { JournalLineTable } from './journal-line-table.ts';

type ControlKind = 'AP' | 'AR';

const kinds = {
  AP: { account: 'Accounts Payable', party: 'Vendor', type: 'vendor' },
  AR: { account: 'Accounts Receivable', party: 'Customer', type: 'customer' },
} as const;

/** Whether the account collects what is owed to vendors (AP) or by customers (AR). */
export function getAccountAPARType(accountId: number | string | null): ControlKind | null {
  const wanted = Number(accountId);
  const account = accountList.current().find(({ id }) => id === wanted);
  if (!account) return null;
  const marker = (account.system_account_type ?? '').toLowerCase();
  const name = account.account_name.trim().toLowerCase();
  if (/^(accounts_payable|ap)$/.test(marker)) return 'AP';
  if (/^(accounts_receivable|ar)$/.test(marker)) return 'AR';
  if (/^(accounts payable( |$)|a\/p)/.test(name)) return 'AP';
  if (/^(accounts receivable( |$)|a\/r)/.test(name)) return 'AR';
  return null;
}

/** What to say of a line on this account that names nobody; null where that is fine. */
export function nameRequirement(accountId: number | string): string | null {
  const kind = getAccountAPARType(accountId);
  return kind && `${kinds[kind].party} name is required when the account is ${kinds[kind].account}.`;
}

/** Lets the name fields of the table's lines suggest parties, each from its first focus on. */
export function watchLineNames(table: JournalLineTable, addParty: (field: HTMLInputElement, typed: string) => void) {
  table.container.addEventListener(
    'focus',
    ({ target }) => {
      const line = table.lineOf(target as Element);
      const field = line && table.fieldsOf(line).name;
      // The list of suggestions stands behind the field.
      if (!field || target !== field || field.nextElementSibling) return;
      attachPartyField(field, drawInto(field.parentElement!, html`<div></div>`), {
        type: () => requiredPartyType(field),
        addNew: (typed) => addParty(field, typed),
      });
    },
    { capture: true },
  );
  const follow = ({ target }: Event) => {
    const line = table.lineOf(target as Element);
    if (line) updateNameRequirement(table, line);
  };
  table.container.addEventListener('change', follow);
  table.container.addEventListener('input', follow);
}

/** Whom the line's account asks for, as `updateNameRequirement` noted it at the field. */
export function requiredPartyType(name: HTMLElement): PartyType | null {
  const kind = name.dataset.requiredKind as ControlKind | undefined;
  return kind ? kinds[kind].type : null;
}

/** Shows at the line's name field whether its account asks for a name. */
export function updateNameRequirement(table: JournalLineTable, line: Element): void {
  const { account, name } = table.fieldsOf(line);
  if (!name) return;
  const kind = getAccountAPARType(account.value);
  if (kind) name.dataset.requiredKind = kind;
  else delete name.dataset.requiredKind;
  name.placeholder = kind ? `${kinds[kind].party} *` : 'Name...';
  if (kind && name.value.trim() === '') name.setAttribute('aria-invalid', 'true');
  else name.removeAttribute('aria-invalid');
}

/** Marks every line that lacks the name its account asks for, and answers the last of them with what to say. */
export function findMissingName(table: JournalLineTable): { field: HTMLInputElement; sentence: string } | null {
  let missing: { field: HTMLInputElement; sentence: string } | null = null;
  for (const [index, line] of table.lines().entries()) {
    const { account, debit, credit, name } = table.fieldsOf(line);
    updateNameRequirement(table, line);
    const kind = getAccountAPARType(account.value);
    if (!kind || !name || name.value.trim() !== '' || !(debit.value.trim() || credit.value.trim())) continue;
    missing = { field: name, sentence: `Line ${index + 1}: ${nameRequirement(account.value)}` };
  }
  return missing;
}
