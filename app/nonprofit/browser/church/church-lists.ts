// What the screens of a church choose from: its members, its funds and its bank accounts.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { type Account, accountList, SharedList } from '../../../frame/browser/lists.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import type { ListedFund } from '../../common/church.ts';
import { onGivingChanged } from '../changes.ts';
import { memberList } from '../donors/member-list.ts';

/** All of them. */
export const fundList = new SharedList<ListedFund>({ path: '/api/church/funds' });

onGivingChanged(() => fundList.invalidate());

export async function loadCaches(): Promise<void> {
  await Promise.all([memberList.load(), fundList.load(), accountList.load()]);
}

export const isBankAccount = (account: Account): boolean => account.is_bank_account === true;

export const bankPicker = (select: HTMLSelectElement): unknown =>
  accountPicker(select, { where: isBankAccount, placeholder: 'Select Bank Account...', remembers: 'offering' });

/** In their order; the first one is what gifts are usually for. */
export const activeFunds = (): ListedFund[] => fundList.current().filter((fund) => fund.is_active);

/** A fund that was put aside is offered where a record has it. */
export function fundOptions(selectedId: number | null = null): Content {
  return fundList
    .current()
    .filter((fund) => fund.is_active || fund.id === selectedId)
    .map((fund) => html`<option value=${fund.id} ?selected=${fund.id === selectedId}>${fund.name}</option>`);
}

export const selectField = (id: string): HTMLSelectElement => document.getElementById(id) as HTMLSelectElement;
