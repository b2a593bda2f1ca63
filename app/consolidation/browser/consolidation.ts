// The user's groups of companies, and the way to their runs.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { registerView, showContent } from '../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import type { ConsolidationGroup, GroupMember } from '../common/groups.ts';
import {
  consolidation,
  openScreensWith,
  readGroupsAndCompanies,
  type Screen,
  type ScreenPlace,
  showScreen,
} from './consolidation-view.ts';
import { openConsolidationGroupModal } from './groups/group-form.ts';
import { openConsolidationRunDetail } from './runs/run-detail.ts';
import { openConsolidationGroupRuns } from './runs/run-list.ts';
import { openIntercompanyTransferModal } from './transfers/transfer-form.ts';

export { deleteConsolidationRun, openConsolidationRunDetail, rescanConsolidationRun } from './runs/run-detail.ts';
export { openConsolidationGroupRuns } from './runs/run-list.ts';

// The address holds text, as drawScreen wrote it: group "3" and run "12" become 3 and 12. A
// missing part becomes 0, which openScreen takes as absent, so a bare address leads to the groups.
registerView('consolidation', {
  onShow: (_options, place) => openScreen({ groupId: Number(place?.group ?? 0), runId: Number(place?.run ?? 0) }),
});
// Until this has run, goToScreen does nothing. The screens of runs can thus return here through
// the view without importing this module, which itself imports them.
openScreensWith(openScreen);

/**
 * A run goes before its group: { groupId: 3, runId: 12 } opens run 12, { groupId: 3 } the runs of
 * group 3. Undefined, 0 and NaN all count as not given.
 */
function openScreen({ groupId, runId }: ScreenPlace): Promise<void> {
  if (runId) return openConsolidationRunDetail(runId, groupId);
  return groupId ? openConsolidationGroupRuns(groupId) : loadConsolidation();
}

/**
 * The lists must be read before rendering, because the screen is built from the shared state and
 * not from an answer handed over. A failed read doesn't reject: showScreen shows the error in the
 * view instead.
 */
export function loadConsolidation(): Promise<void> {
  return showScreen({}, 'consolidation groups', 'Loading consolidation groups…', async () => {
    await readGroupsAndCompanies();
    return renderConsolidationGroupsView();
  });
}

function renderConsolidationGroupsView(): Screen {
  const { groups, companies } = consolidation;
  // A group and a transfer both need two companies. With fewer, the buttons for them give way to a
  // warning, but groups that exist are still listed. "New Group" appears only beside existing
  // groups; without any, the empty state carries the button instead.
  const mayCreate = companies.length >= 2;
  return {
    title: 'Consolidation Groups',
    details:
      'Group related companies to produce a single consolidated financial statement with intercompany transactions eliminated.',
    actions: html`<button type="button" class="btn" @click=${() => showContent('consolidated-reports')}>${icon('report')}Consolidated reports</button>
      ${
        mayCreate
          ? html`<button type="button" class="btn" @click=${() => openIntercompanyTransferModal()}>${icon('transfer')}Transfer</button>
            ${groups.length > 0 ? html`<button type="button" class="btn btn-primary" @click=${() => openConsolidationGroupModal()}>${icon('add')}New Group</button>` : nothing}`
          : nothing
      }`,
    body: html`${mayCreate ? nothing : needsCompanies()}${groups.length === 0 ? noGroups(mayCreate) : groups.map(renderConsolidationGroupCard)}`,
  };
}

const needsCompanies = () => html`<div class="message message-warning">
  <strong>You need at least 2 companies to set up a consolidation group.</strong>
  <p>Consolidation rolls up financials across multiple companies you own. Create another company first, then come back here to group them.</p></div>`;

const noGroups = (mayCreate: boolean) => html`<div class="empty-state">${icon('link', 'icon-large')}
  <strong>No consolidation groups yet</strong>
  <p>A consolidation group combines two or more companies you own into a single reporting view, with intercompany transactions eliminated.</p>
  ${mayCreate ? html`<button type="button" class="btn btn-primary" @click=${() => openConsolidationGroupModal()}>${icon('add')}Create Your First Group</button>` : nothing}</div>`;

function renderConsolidationGroupCard(group: ConsolidationGroup): TemplateResult {
  const { id, name, members, reporting_currency, match_amount_tolerance, match_date_window_days } = group;
  // The tolerance arrives in whole currency units and is turned into cents for formatting. The
  // assertion relies on the server sending a valid amount here.
  const facts = [
    `Parent: ${group.parent_company_name ?? gone}`,
    `Currency: ${reporting_currency}`,
    `Match tolerance: ${formatMoney(toCents(match_amount_tolerance)!)} / ±${match_date_window_days} days`,
  ];
  // The buttons hand over the id alone, so what they open looks the group up itself. A group
  // without members keeps its table head, with a hint below it.
  return html`<section class="consolidation-group" aria-label=${name}>
    <header class="toolbar"><h2>${name}</h2><span class="spacer"></span>
      <button type="button" class="btn btn-small" title="View consolidation runs" @click=${() => openConsolidationGroupRuns(id)}>${icon('reconcile')}Runs</button>
      <button type="button" class="btn btn-quiet btn-small" title="Edit group" @click=${() => openConsolidationGroupModal(id)}>${icon('edit')}Edit</button>
      <button type="button" class="btn btn-quiet btn-small" title="Delete group" @click=${() => deleteConsolidationGroup(id)}>${icon('delete')}Delete</button>
    </header>
    <p class="text-muted">${facts.join(' · ')}</p>
    <table class="table"><thead><tr><th>Member Entities (${members.length})</th><th class="amount">Ownership</th></tr></thead>
      <tbody>${members.map((member) => memberTemplate(member, group))}</tbody></table>
    ${members.length === 0 ? html`<p class="text-muted">No members yet — click Edit to add companies.</p>` : nothing}
  </section>`;
}

/** The owner of the group doesn't belong to that company any more. */
const gone = 'a company that is no longer open to you';

/**
 * The parent is marked by comparing ids strictly, so both must be of the same type. Number drops
 * trailing zeros: "60.50" shows as 60.5%. A value that gives no number, such as undefined, shows
 * as 100%.
 */
function memberTemplate(member: GroupMember, { parent_company_id }: ConsolidationGroup): TemplateResult {
  const isParent = member.company_id === parent_company_id;
  const ownership = Number(member.ownership_pct);
  return html`<tr><td>${member.company_name ?? html`<span class="text-danger">${gone}</span>`}
      ${isParent ? html` <span class="badge badge-accent">PARENT</span>` : nothing}</td>
    <td class="amount">${Number.isFinite(ownership) ? ownership : 100}%</td></tr>`;
}

/**
 * The group is looked up in the lists read last, since the question names it. An id that isn't
 * there, or any id before the first read, ends the call without a question.
 */
export async function deleteConsolidationGroup(groupId: number): Promise<void> {
  const group = consolidation.groups.find(({ id }) => id === groupId);
  if (!group) return;
  const isGone = await deleteRecord(
    `/api/consolidation-groups/${groupId}`,
    'consolidation group',
    `Delete consolidation group "${group.name}"?\n\nThis will remove the group and any associated consolidation runs. Source transactions and intercompany tags on your companies will remain untouched.`,
    { done: 'Consolidation group deleted' },
  );
  // The list is read again only after a deletion that went through; otherwise the screen stays as
  // it is.
  if (isGone) await loadConsolidation();
}
