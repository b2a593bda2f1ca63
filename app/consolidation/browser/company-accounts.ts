// The accounts of any of the user's companies, for forms that stand in several books at once.
import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { ComboSelect } from '../../frame/browser/inputs/combo-select.ts';
import { request } from '../../frame/browser/request.ts';
import type { CompanyAccount } from '../common/groups.ts';

/** Read once for each opening of a form: accounts may have been added since the last one. */
export class CompanyAccounts {
  private readonly lists = new Map<string, Promise<CompanyAccount[]>>();

  forget(): void {
    this.lists.clear();
  }

  read(companyId: string): Promise<CompanyAccount[]> {
    const known = this.lists.get(companyId);
    if (known) return known;
    const list = request<CompanyAccount[]>('GET', `/api/consolidation/companies/${companyId}/accounts`);
    this.lists.set(companyId, list);
    list.catch(() => this.lists.delete(companyId));
    return list;
  }
}

export function renderTransferAccountOptions(accounts: readonly CompanyAccount[]): TemplateResult[] {
  return accounts.map(({ id, account_number, account_name, account_type }) => {
    const number = account_number ? `${account_number} - ` : '';
    return html`<option value=${id}>${number}${account_name}${account_type ? ` (${account_type})` : ''}</option>`;
  });
}

/** Offers these options alone; without any the field only says why. */
export function offerAccounts(
  select: HTMLSelectElement,
  first: string,
  accounts: readonly CompanyAccount[] = [],
): void {
  draw(select, [html`<option value="">${first}</option>`, ...renderTransferAccountOptions(accounts)]);
  select.value = '';
  select.disabled = accounts.length === 0;
  const combo = ComboSelect.attach(select, { placeholder: first });
  if (combo) Object.assign(combo, { placeholder: first, disabled: select.disabled });
  ComboSelect.sync(select);
}
