// The accounts that can receive a statement, as choices.
import { draw, html } from '../../../frame/browser/draw.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';

/**
 * Fills a select with the active accounts that either have one of these types or are marked as
 * bank accounts, whatever their type.
 */
const types = ['Bank', 'Current Assets', 'Credit Card'];

const receivesStatements = ({ account_type: type, is_bank_account: isBank }: Account) => types.includes(type) || isBank;

/** Fills the select and keeps what was chosen there. */
export async function offerStatementAccounts(select: HTMLSelectElement, emptyText: string): Promise<void> {
  const chosen = select.value;
  const accounts = (await accountList.load()).filter((account) => account.is_active && receivesStatements(account));
  draw(
    select,
    html`<option value="">${emptyText}</option>${accounts.map(
      ({ id, account_name: name, account_type: type }) =>
        html`<option value=${id}>${name}${type === 'Credit Card' ? ' (Credit Card)' : ''}</option>`,
    )}`,
  );
  // Ids are numbers and select values are text, hence the conversion. An account that is no longer
  // offered falls back to the empty option.
  select.value = accounts.some(({ id }) => String(id) === chosen) ? chosen : '';
}
