// The choice of the account on which a customer owes an invoice.
import { draw, html } from '../../frame/browser/draw.ts';
import { type Account, accountList } from '../../frame/browser/lists.ts';
import { chooseStored } from '../../frame/browser/picker.ts';

/** Offers the active receivable accounts and the stored one, and chooses that. Answers how many are active. */
export async function fillReceivableChoice(select: HTMLSelectElement, stored: unknown): Promise<number> {
  const accounts = accountList.current().length > 0 ? accountList.current() : await accountList.load().catch(() => []);
  const offered = accounts
    .filter(({ account_type: type, is_active: isActive }) => type === 'Accounts Receivable' && isActive !== false)
    .sort(byNumber);
  draw(select, [
    html`<option value="">(default A/R account)</option>`,
    ...offered.map(({ id, account_number: number, account_name: name }) => {
      return html`<option value=${id}>${[number, name].filter(Boolean).join(' - ')}</option>`;
    }),
  ]);
  chooseStored(select, stored, 'Account as stored');
  return offered.length;
}

function byNumber(a: Account, b: Account): number {
  return (a.account_number ?? '').localeCompare(b.account_number ?? '') || a.account_name.localeCompare(b.account_name);
}
