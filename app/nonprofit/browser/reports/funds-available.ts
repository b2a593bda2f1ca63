/*
 * Turns the answer about releasable restrictions into a worklist, one row for each restriction
 * with a button that opens the release form for its id. It only builds the content: it requests
 * nothing, keeps no state and does not redraw itself after a release. An answer without
 * restrictions becomes an explanation instead of an empty table.
 */
import { type Content, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import type { FundsAvailable } from '../../common/statements.ts';
import { openReleaseRestrictionModal } from '../restrictions/release-form.ts';
import { money, releasableTypes } from './statement-tables.ts';

/** What somebody should look at, and release where its condition is met. */
export function renderFundsAvailable({ restrictions = [], count, total_releasable, note }: FundsAvailable): Content {
  // A missing list counts as an empty one through the default above, though null would not.
  if (restrictions.length === 0)
    return html`<div class="empty-state">${icon('complete')}<strong>No restrictions currently available for release</strong>
      <p>All purpose- and time-restricted funds are either fully released or have a $0 balance.</p></div>`;
  // The count and the total are shown as the answer gives them and are not added up from the rows.
  return html`<header><h2>Funds Available for Release</h2><p>Worklist — human review required before releasing</p></header>
    <div class="message message-info">${count} restriction(s) with releasable balance, totaling ${money(total_releasable)}. ${note}</div>
    <div class="table-wrap"><table class="table"><thead><tr><th>Restriction</th><th class="col-type roomy">Type</th><th class="roomy">Donor</th>
      <th class="roomy">Release Condition</th><th class="amount col-amount">Remaining</th>
      <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
      <tbody>${restrictions.map(
        (each) => html`<tr><td>${each.name}</td><td class="roomy">${releasableTypes[each.restriction_type]}</td>
          <td class="roomy">${each.donor_name || '—'}</td><td class="roomy">${each.released_when_condition || '—'}</td>
          <td class="amount">${money(each.remaining_balance)}</td>
          <td class="row-actions"><button type="button" class="btn writes" aria-label="Release ${each.name}"
            @click=${() => openReleaseRestrictionModal(each.id)}>Release</button></td></tr>`,
      )}</tbody></table></div>`;
}
