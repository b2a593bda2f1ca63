// The chart of accounts as tables: by type, with details, or as a plain list under the classes of accounts. So that a
// chart of thousands is drawn in an instant, rows carry no listeners (the screen around them listens) and are made of
// few templates: one more within each row slows the drawing by a tenth.
import { accountLabel, type PlacedAccount } from '../../frame/browser/account-order.ts';
import { html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import type { Account } from '../../frame/browser/lists.ts';
import { formatMoney } from '../../frame/common/money.ts';
import { accountCategories, typeColourClass } from './account-categories.ts';
import { isBankAccount } from './account-display.ts';
import type { ChartSection } from './chart-sections.ts';

export function organizedView(sections: readonly ChartSection[]): TemplateResult {
  return chartTable(
    'organized',
    html`<th>Number</th><th>Name</th><th class="amount">Balance</th><th></th>`,
    sections.map(({ type, accounts, totalCents }) => {
      // Makes a class name of the type: "Fixed Asset" becomes type-fixed-asset.
      const typeClass = `type-${type.toLowerCase().replace(/\s+/g, '-')}`;
      const rows = accounts.map((placed) => accountRow(placed, typeClass));
      return rowGroup(typeHeader(type, totalCents), accounts.length, rows);
    }),
  );
}

function accountRow({ account, depth }: PlacedAccount, typeClass: string): TemplateResult {
  const levelClass = depth === 0 ? 'account-parent' : `account-child-${depth}`;
  // The ids on the row tell the screen's listener which account was pressed. The inactive class
  // brings its own leading space, so it is joined on without one.
  return html`<tr class=${`account-row ${levelClass} ${typeClass}${inactiveClass(account)}`} style=${levelStyle(depth)}
    data-account-id=${account.id} data-account-name=${account.account_name}>
    <td>${account.account_number}</td>
    <td class="chart-name" title=${account.account_name}>${nameInTree(account, depth)}${inactiveBadge(account)}</td>
    <td class="amount">${balanceInTree(account)}</td>
    ${actionsCell('Register')}
  </tr>`;
}

/** An account that is pressed here becomes the selected one, which sub-accounts can be added to. */
export function detailedView(sections: readonly ChartSection[]): TemplateResult {
  return chartTable(
    'detailed',
    html`<th>Account</th><th>Details</th><th class="amount">Balance</th><th></th><th></th>`,
    sections.map(({ type, accounts, totalCents }) =>
      rowGroup(typeHeader(type, totalCents), accounts.length, accounts.map(accountItem)),
    ),
  );
}

function accountItem({ account, depth }: PlacedAccount): TemplateResult {
  const isBank = isBankAccount(account);
  // Only an account at the top shows the total with its children here. A sub-account shows its own
  // balance even if it has children, unlike in the other two views, where balanceInTree gives the
  // total at any depth.
  const hasTotal = depth === 0 && account.has_children;
  // Each part starts with a space because it is glued to account-item: a bank account one level
  // down gets "account-item sub-account bank-account".
  const kind = `${depth > 0 ? ' sub-account' : ''}${isBank ? ' bank-account' : ''}${inactiveClass(account)}`;
  return html`<tr class=${`account-item${kind}`} style=${levelStyle(depth)}
    data-account-id=${account.id} data-account-name=${account.account_name}>
    <td class="chart-name" title=${account.account_name}>${depth > 0 ? '↳ ' : ''}${isBank ? '🏦 ' : ''}${accountLabel(account)}${inactiveBadge(
      account,
    )}</td>
    <td class="text-muted" title=${account.description || nothing}>
      ${isBank ? html`<span class="badge">${account.account_subtype || 'Bank Account'}</span>` : nothing}
      ${account.detail_type ? html`<span title="Detail type">· ${account.detail_type}</span>` : nothing}
      ${account.description}</td>
    <td class="amount">${formatCurrency(hasTotal ? account.total_with_children : account.balance)}</td>
    <td class="text-muted text-small">${hasTotal ? ' (incl. children)' : nothing}</td>
    ${actionsCell('Register')}
  </tr>`;
}

/** With a category's key only the accounts of that class are listed. */
export function quickListView(sections: readonly ChartSection[], categoryKey = 'all'): TemplateResult {
  const listed = accountCategories.flatMap(({ types }) => types);
  // Types that no category names are gathered under Other, so that their accounts don't drop out
  // of the list.
  const others = sections.map(({ type }) => type).filter((type) => !listed.includes(type));
  const categories = [...accountCategories, { key: 'other', name: 'Other', types: others }].filter(
    ({ key }) => categoryKey === 'all' || key === categoryKey,
  );
  return chartTable(
    'quicklist',
    html`<th>Number</th><th>Name</th><th>Type</th><th class="amount">Balance</th><th></th>`,
    categories.flatMap(({ name, types }) => {
      // Keeps the order of the sections. A category without any gives an empty list, so its
      // heading isn't drawn either.
      const members = sections.filter(({ type }) => types.includes(type));
      // The category's heading goes into the group of its first type only. The types are drawn
      // without totals here.
      return members.map(({ type, accounts }, position) =>
        rowGroup(
          html`${position === 0 ? categoryHeader(name) : nothing}${typeHeader(type)}`,
          accounts.length,
          accounts.map(quickListRow),
        ),
      );
    }),
  );
}

function quickListRow({ account, depth }: PlacedAccount): TemplateResult {
  // The indent stops at three levels: an account at depth 5 is set like one at depth 3, in the
  // style as well as in the class below.
  return html`<tr class=${`account-row${inactiveClass(account)}`} style=${levelStyle(Math.min(depth, 3))}
    data-account-id=${account.id} data-account-name=${account.account_name}>
    <td>${account.account_number}</td>
    <td class=${`chart-name${depth > 0 ? ` quicklist-indent-${Math.min(depth, 3)}` : ''}`}
      title=${account.account_name}>${nameInTree(account, depth)}${inactiveBadge(account)}</td>
    <td>${account.account_type}</td>
    <td class="amount">${balanceInTree(account)}</td>
    ${actionsCell('Reg')}
  </tr>`;
}

/** `heads` are the cells of the table's head; the style sheet has the columns of each layout. */
export function chartTable(layout: string, heads: TemplateResult, groups: readonly TemplateResult[]): TemplateResult {
  // Each group is a tbody of its own, so the groups are put straight into the table, next to its
  // head.
  return html`<div class="table-wrap chart-wrap"><table class=${`table chart-table chart-${layout}`}>
    <thead><tr>${heads}</tr></thead>${groups}
  </table></div>`;
}

/** The browser lays out only the groups in view; it reckons the height of the others from their number of rows. */
export function rowGroup(header: TemplateResult, rowCount: number, rows: unknown): TemplateResult {
  // The one added is the type's heading row: a type with 12 accounts gives --rows: 13. A caller
  // must pass the number of rows it really draws, or the reckoned height will be off.
  return html`<tbody style=${`--rows: ${rowCount + 1}`}>${header}${rows}</tbody>`;
}

/**
 * Without a total there is no amount cell. The test is for undefined, so a total of 0 is still
 * shown.
 */
function typeHeader(type: string, totalCents?: number): TemplateResult {
  return html`<tr class=${`chart-type ${typeColourClass(type)}`}><th scope="rowgroup">${type}</th>${
    totalCents === undefined ? nothing : html`<td class="amount">${formatMoney(totalCents)}</td>`
  }</tr>`;
}

export function categoryHeader(name: string): TemplateResult {
  return html`<tr class=${`chart-category ${typeColourClass(name)}`}><th scope="rowgroup">${name}</th></tr>`;
}

export function nameInTree(account: Account, depth: number): string {
  // Compared with false itself, so an account that comes without the field counts as active. The
  // class and the badge below follow the same rule.
  return `${depth > 0 ? '↳ ' : ''}${account.is_active === false ? '❌ ' : ''}${account.account_name}`;
}

/** Of a parent with everything below it. */
export function balanceInTree(account: Account): string {
  return formatCurrency(account.has_children ? account.total_with_children : account.balance);
}

export function inactiveClass(account: Account): string {
  return account.is_active === false ? ' inactive' : '';
}

/**
 * Top accounts get no style at all, which spares most charts an attribute on many rows, so the
 * style sheet has to manage where --level isn't set.
 */
export function levelStyle(depth: number): string | typeof nothing {
  return depth === 0 ? nothing : `--level: ${depth}`;
}

/**
 * The space before the badge is part of the template and keeps it apart from the name it follows.
 */
export function inactiveBadge(account: Account) {
  return account.is_active === false ? html` <span class="badge">(Inactive)</span>` : nothing;
}

/**
 * The buttons carry only a data-action. The listener around the table reads it together with the
 * account's id on the row, so renaming either breaks the buttons without an error here.
 */
function actionsCell(registerText: string): TemplateResult {
  return html`<td class="account-actions"><button type="button" class="btn-link" data-action="register"
      title="View Register">${registerText}</button>
    <button type="button" class="btn-link" data-action="edit" title="Edit Account">Edit</button></td>`;
}
