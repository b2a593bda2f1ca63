// The chart of accounts as tables: by type, with details, or as a plain list under the classes of accounts. So that a
// chart of thousands is drawn in an instant, rows carry no listeners (the screen around them listens) and are made of
// few templates: one more within each row slows the drawing by a tenth.

import { type Content, html, nothing, repeat, type TemplateResult } from '../../../frame/browser/draw.ts';
import { accountLabel, type PlacedAccount } from '../../../frame/browser/inputs/account-order.ts';
import type { Account } from '../../../frame/browser/lists.ts';
import { batchesOf } from '../../../frame/common/batches.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { accountCategories, typeColourClass } from './account-categories.ts';
import { isBankAccount } from './account-display.ts';
import type { ChartSection } from './chart-sections.ts';

const groupSize = 50;

export function organizedView(sections: readonly ChartSection[]): TemplateResult {
  return chartTable(
    'organized',
    html`<th class="roomy">Number</th><th>Name</th><th class="amount">Balance</th><th></th>`,
    sections.map(({ type, accounts, totalCents }) => {
      const typeClass = `type-${type.toLowerCase().replace(/\s+/g, '-')}`;
      return rowGroups(typeHeader(type, totalCents), accounts, (placed) => accountRow(placed, typeClass));
    }),
  );
}

function accountRow({ account, depth }: PlacedAccount, typeClass: string): TemplateResult {
  const levelClass = depth === 0 ? 'account-parent' : `account-child-${depth}`;
  return html`<tr class=${`account-row ${levelClass} ${typeClass}${inactiveClass(account)}`} style=${levelStyle(depth)}
    data-account-id=${account.id} data-account-name=${account.account_name}>
    <td class="roomy">${account.account_number}</td>
    <td class="chart-name" title=${account.account_name}>${account.account_name}${inactiveBadge(account)}</td>
    <td class=${amountClass(balanceInTree(account))}>${balanceInTree(account)}</td>
    ${actionsCell('Register')}
  </tr>`;
}

/** An account that is pressed here becomes the selected one, which sub-accounts can be added to. */
export function detailedView(sections: readonly ChartSection[]): TemplateResult {
  return chartTable(
    'detailed',
    html`<th>Account</th><th class="roomy">Details</th><th class="amount">Balance</th><th class="roomy"></th><th></th>`,
    sections.map(({ type, accounts, totalCents }) => rowGroups(typeHeader(type, totalCents), accounts, accountItem)),
  );
}

function accountItem({ account, depth }: PlacedAccount): TemplateResult {
  const isBank = isBankAccount(account);
  const hasTotal = depth === 0 && account.has_children;
  const balance = amountInRow(hasTotal ? account.total_with_children : account.balance);
  const kind = `${depth > 0 ? ' sub-account' : ''}${isBank ? ' bank-account' : ''}${inactiveClass(account)}`;
  return html`<tr class=${`account-item${kind}`} style=${levelStyle(depth)}
    data-account-id=${account.id} data-account-name=${account.account_name}>
    <td class="chart-name" title=${account.account_name}>${accountLabel(account)}${inactiveBadge(account)}</td>
    <td class="text-muted roomy" title=${account.description || nothing}>
      ${isBank ? html`<span class="badge">${account.account_subtype || 'Bank Account'}</span>` : nothing}
      ${account.detail_type ? html`<span title="Detail type">· ${account.detail_type}</span>` : nothing}
      ${account.description}</td>
    <td class=${amountClass(balance)}>${balance}</td>
    <td class="text-muted text-small roomy">${hasTotal ? ' (incl. children)' : nothing}</td>
    ${actionsCell('Register')}
  </tr>`;
}

/** With a category's key only the accounts of that class are listed. */
export function quickListView(sections: readonly ChartSection[], categoryKey = 'all'): TemplateResult {
  const listed = accountCategories.flatMap(({ types }) => types);
  const others = sections.map(({ type }) => type).filter((type) => !listed.includes(type));
  const categories = [...accountCategories, { key: 'other', name: 'Other', types: others }].filter(
    ({ key }) => categoryKey === 'all' || key === categoryKey,
  );
  return chartTable(
    'quicklist',
    html`<th class="roomy">Number</th><th>Name</th><th class="roomy">Type</th><th class="amount">Balance</th><th></th>`,
    categories.flatMap(({ name, types }) => {
      const members = sections.filter(({ type }) => types.includes(type));
      return members.map(({ type, accounts }, position) =>
        rowGroups(html`${position === 0 ? categoryHeader(name) : nothing}${typeHeader(type)}`, accounts, quickListRow),
      );
    }),
  );
}

function quickListRow({ account, depth }: PlacedAccount): TemplateResult {
  return html`<tr class=${`account-row${inactiveClass(account)}`} style=${levelStyle(Math.min(depth, 3))}
    data-account-id=${account.id} data-account-name=${account.account_name}>
    <td class="roomy">${account.account_number}</td>
    <td class=${`chart-name${depth > 0 ? ` quicklist-indent-${Math.min(depth, 3)}` : ''}`}
      title=${account.account_name}>${account.account_name}${inactiveBadge(account)}</td>
    <td class="roomy">${account.account_type}</td>
    <td class=${amountClass(balanceInTree(account))}>${balanceInTree(account)}</td>
    ${actionsCell('Reg')}
  </tr>`;
}

/** `heads` are the cells of the table's head; the style sheet has the columns of each layout. */
export function chartTable(layout: string, heads: TemplateResult, groups: Content): TemplateResult {
  return html`<div class="table-wrap chart-wrap"><table class=${`table chart-table chart-${layout}`}>
    <thead><tr>${heads}</tr></thead>${groups}
  </table></div>`;
}

/** The rows in groups, of which the browser lays out those in view. It reckons the height of the others. */
export function rowGroups(
  header: TemplateResult,
  accounts: readonly PlacedAccount[],
  row: (placed: PlacedAccount) => TemplateResult,
): TemplateResult[] {
  return batchesOf(accounts, groupSize).map((members, index) => {
    // Ticks and the focus stay with their accounts when these change places.
    return html`<tbody style=${`--rows: ${members.length}`}>${index === 0 ? header : nothing}${repeat(
      members,
      ({ account }) => account.id,
      row,
    )}</tbody>`;
  });
}

function typeHeader(type: string, totalCents?: number): TemplateResult {
  return html`<tr class=${`chart-type ${typeColourClass(type)}`}><th scope="rowgroup">${type}</th>${
    totalCents === undefined ? nothing : html`<td class="amount">${formatMoney(totalCents)}</td>`
  }</tr>`;
}

export function categoryHeader(name: string): TemplateResult {
  return html`<tr class=${`chart-category ${typeColourClass(name)}`}><th scope="rowgroup">${name}</th></tr>`;
}

/** Of a parent with everything below it. */
export function balanceInTree(account: Account): string {
  return amountInRow(account.has_children ? account.total_with_children : account.balance);
}

/** Only the totals of the types carry the currency sign. */
function amountInRow(amount: Account['balance']): string {
  return formatMoney(toCents(amount) ?? 0, '');
}

export function amountClass(balance: string): string {
  return balance === '0.00' ? 'amount zero' : 'amount';
}

export function inactiveClass(account: Account): string {
  return account.is_active === false ? ' inactive' : '';
}

export function levelStyle(depth: number): string | typeof nothing {
  return depth === 0 ? nothing : `--level: ${depth}`;
}

export function inactiveBadge(account: Account) {
  return account.is_active === false ? html` <span class="badge">(Inactive)</span>` : nothing;
}

function actionsCell(registerText: string): TemplateResult {
  return html`<td class="account-actions"><button type="button" class="btn-link" data-action="register"
      title="View Register">${registerText}</button>
    <button type="button" class="btn-link writes" data-action="edit" title="Edit Account">Edit</button></td>`;
}
