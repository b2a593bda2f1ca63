// The chart of accounts with a box on each row, for changing many accounts at once, and with the means to put accounts
// into an order of their own.

import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import type { PlacedAccount } from '../../../frame/browser/inputs/account-order.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { accountCategories } from './account-categories.ts';
import { compareAccountsByOrder } from './account-display.ts';
import { selectedAccounts } from './account-selection.ts';
import {
  amountClass,
  balanceInTree,
  categoryHeader,
  chartTable,
  inactiveBadge,
  inactiveClass,
  levelStyle,
  rowGroups,
} from './account-tree.ts';
import type { ChartSection } from './chart-sections.ts';

/**
 * Gathers the accounts of all types in a class into one list, in the order the class names its
 * types; a type without a section adds nothing. The number in a heading counts sub-accounts too,
 * and a class without accounts gets no heading.
 */
export function multiSelectView(sections: readonly ChartSection[]): TemplateResult {
  const groups = accountCategories.map(({ name, types }) => ({
    name,
    accounts: types.flatMap((type) => sections.find((section) => section.type === type)?.accounts ?? []),
  }));
  return chartTable(
    'multiselect',
    html`<th><input type="checkbox" id="multiSelectAllAccounts" aria-label="Select all accounts"></th>
      <th class="roomy">Number</th><th>Name</th><th class="roomy">Type</th><th class="amount">Balance</th>
      <th class="roomy">Status</th><th>Order</th>`,
    groups
      .filter((group) => group.accounts.length > 0)
      .map((group) =>
        rowGroups(categoryHeader(`${group.name} (${group.accounts.length})`), group.accounts, renderMultiSelectRow),
      ),
  );
}

/**
 * The tick is set as a property from `selectedAccounts`, so a redraw shows the current selection.
 * The selection code finds the boxes by their class and reads the id from them, so both must stay.
 * Only an `is_active` of exactly false reads as Inactive.
 */
function renderMultiSelectRow({ account, depth }: PlacedAccount): TemplateResult {
  return html`<tr class=${`account-row${inactiveClass(account)}`} style=${levelStyle(depth)} data-account-id=${account.id}>
    <td><input type="checkbox" class="bulk-select-cb" data-account-id=${account.id} aria-label=${account.account_name}
      .checked=${selectedAccounts.has(account.id)}></td>
    <td class="roomy">${account.account_number}</td>
    <td class="chart-name" title=${account.account_name}>${account.account_name}${inactiveBadge(account)}</td>
    <td class="roomy">${account.account_type}</td>
    <td class=${amountClass(balanceInTree(account))}>${balanceInTree(account)}</td>
    <td class="roomy">${account.is_active === false ? 'Inactive' : 'Active'}</td>
    <td><button type="button" class="row-button" data-action="up" title="Move up" aria-label="Move up">${icon('up')}</button
      ><button type="button" class="row-button" data-action="down" title="Move down" aria-label="Move down">${icon('down')}</button></td>
  </tr>`;
}

/**
 * Moves an account up (-1) or down (1) among the accounts with the same parent, at the top among those of its type. The
 * page shows the new order at once.
 */
export async function moveAccountInOrder(accountId: number, direction: -1 | 1): Promise<void> {
  const accounts = accountList.current();
  const account = accounts.find((candidate) => candidate.id === accountId);
  if (!account) return;
  // Filtering makes a new array, so sorting it leaves the page's list in its order. The objects
  // are the same ones, which is why `indexOf` finds the account.
  const siblings = accounts.filter((other) => isSibling(other, account)).sort(compareAccountsByOrder);
  const position = siblings.indexOf(account);
  const neighbour = siblings[position + direction];
  // The first account can't go up nor the last one down: the index falls outside the array, and
  // nothing is changed or sent.
  if (!neighbour) return;
  siblings[position + direction] = account;
  siblings[position] = neighbour;
  // With A, B, C and C moved up, the order becomes A, C, B, numbered 1, 2, 3. Numbering all
  // siblings anew also settles equal or missing numbers, which swapping two of them would not.
  for (const [index, sibling] of siblings.entries()) sibling.display_order = index + 1;
  accountList.replace([...accounts]);
  try {
    // The whole row of siblings is sent, since any of their numbers may have changed.
    await request('PATCH', '/api/accounts/reorder', { orderedIds: siblings.map(({ id }) => id) });
  } catch {
    showNotice('Could not save the new order. Reloading…', 'error');
    // The accounts on the page already carry the new numbers, so only a reload brings back the
    // order the server has.
    await accountList.reload();
  }
}

/**
 * Below a parent the type doesn't matter. At the top every account has null as its parent, so
 * there the type separates them: a Bank and an Expense account never change places. The account
 * counts as its own sibling, which the search for its position relies on.
 */
function isSibling(other: Account, account: Account): boolean {
  if (other.parent_account_id !== account.parent_account_id) return false;
  return account.parent_account_id !== null || other.account_type === account.account_type;
}
