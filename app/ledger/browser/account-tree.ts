// The rows of the chart of accounts.
import type { PlacedAccount } from '../../frame/browser/account-order.ts';
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import type { Account } from '../../frame/browser/lists.ts';
import { formatMoney } from '../../frame/common/money.ts';
import { type ChartSection, chartSections } from './chart-sections.ts';

export function chartTable(accounts: readonly Account[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Number</th><th>Name</th><th class="amount">Balance</th><th></th></tr></thead>
    ${chartSections(accounts).map(sectionRows)}
  </table></div>`;
}

function sectionRows({ type, accounts, totalCents }: ChartSection): TemplateResult {
  return html`<tbody>
    <tr class="coa-type"><th colspan="2" scope="rowgroup">${type}</th><th class="amount">${formatMoney(totalCents)}</th><th></th></tr>
    ${accounts.map(accountRow)}
  </tbody>`;
}

function accountRow({ account, depth }: PlacedAccount): TemplateResult {
  return html`<tr class="account-row" data-account-id=${account.id} data-account-name=${account.account_name}>
    <td>${account.account_number}</td>
    <td>${depth > 0 ? '↳ ' : ''}${account.account_name}</td>
    <td class="amount">${formatCurrency(account.has_children ? account.total_with_children : account.balance)}</td>
    <td><button type="button" class="btn btn-small">Register</button></td>
  </tr>`;
}
