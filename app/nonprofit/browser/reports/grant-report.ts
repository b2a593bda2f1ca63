/*
 * Draws how much of each grant is spent, with the accounts behind it in rows that can be folded
 * out. Which grants are open is kept in a set beside the page: rendering reads it, and a click
 * changes both the set and the rows already on the page, without a new request. Clearing the set
 * touches no row; that shows with the next rendering.
 */
import { type Content, html } from '../../../frame/browser/draw.ts';
import type { GrantReport, GrantUse } from '../../common/statements.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { leftOf, money } from './statement-tables.ts';

/**
 * Ids of the open grants. It outlives a rendering, so running the report again keeps them open.
 */
const expanded = new Set<number>();

export const foldGrants = (): void => expanded.clear();

/** Shows the accounts that a grant was spent on, or hides them. */
export function toggleGrantDetail(grantId: number): void {
  // `delete` answers whether the id was there, so this one line closes an open grant and opens a
  // closed one.
  if (!expanded.delete(grantId)) expanded.add(grantId);
  const isOpen = expanded.has(grantId);
  for (const row of document.querySelectorAll(`.grant-detail[data-grant="${grantId}"]`))
    row.classList.toggle('hidden', !isOpen);
  const caret = document.querySelector<HTMLElement>(`.grant-caret[data-grant="${grantId}"]`);
  if (!caret) return;
  caret.textContent = isOpen ? '▾' : '▸';
  caret.ariaExpanded = String(isOpen);
}

export function renderGrantBudgetVsActual({ grants }: GrantReport): Content {
  if (grants.length === 0)
    return vxUi.empty(
      'report',
      'No grants',
      'A donor restriction with an original amount is a grant. What is spent under its tag counts against it.',
    );
  return html`<header><h2>Grant Budget vs. Actual</h2></header>
    <div class="table-wrap"><table class="table"><thead><tr><th>Grant</th><th class="amount col-amount roomy">Budget</th>
      <th class="amount col-amount roomy">Spent in period</th><th class="amount col-amount">Spent to date</th>
      <th class="amount col-amount">Left</th><th class="col-type">Used</th></tr></thead><tbody>${grants.map(rowsOf)}</tbody></table></div>`;
}

/**
 * The account rows of a closed grant are drawn as well, only hidden, because `toggleGrantDetail`
 * finds them by `data-grant`. Without a percentage the bar is empty and the text is a dash, which
 * tells it apart from a true 0%.
 */
function rowsOf(grant: GrantUse): Content {
  const { id, name, accounts, used_pct: used } = grant;
  const isOpen = expanded.has(id);
  return html`<tr><td><button type="button" class="btn-link grant-caret" data-grant=${id} aria-expanded=${isOpen}
        aria-label="Accounts of ${name}" @click=${() => toggleGrantDetail(id)}>${isOpen ? '▾' : '▸'}</button> ${name}</td>
      <td class="amount roomy">${money(grant.budget)}</td><td class="amount roomy">${money(grant.spent_in_period)}</td>
      <td class="amount">${money(grant.spent)}</td><td class="amount">${money(leftOf(grant))}</td>
      <td>${vxUi.bar(used ?? 0, colourOf(grant))}<span class="vx-hint">${used === null ? '—' : `${used}%`}</span></td></tr>
    ${accounts.map(
      (row) => html`<tr class="grant-detail vx-dimmed ${isOpen ? '' : 'hidden'}" data-grant=${id}>
        <td>${row.accountNumber} ${row.accountName}</td><td class="roomy"></td><td class="amount roomy">${money(row.spent_in_period)}</td>
        <td class="amount">${money(row.spent)}</td><td></td><td></td></tr>`,
    )}`;
}

/**
 * Being over budget decides first, whatever the percentage. Below that, 90 already warns while 89
 * does not, and a missing percentage counts as 0.
 */
function colourOf({ is_over_budget, used_pct }: GrantUse): string {
  if (is_over_budget) return 'var(--danger)';
  return (used_pct ?? 0) >= 90 ? 'var(--warning)' : 'var(--success)';
}
