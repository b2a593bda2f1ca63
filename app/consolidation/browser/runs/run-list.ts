// The runs of one group, and the form that begins a new one.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay, localDateStr, todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ConsolidationGroup } from '../../common/groups.ts';
import { isClosedRun, type ListedRun, type ScanResult } from '../../common/runs.ts';
import { consolidation, readGroupsAndCompanies, type Screen, showScreen } from '../consolidation-view.ts';
import { deleteConsolidationRun, openConsolidationRunDetail } from './run-detail.ts';
import { periodOf, renderStatusBadge } from './run-words.ts';

// Lists the runs of a group and creates new ones through a modal that is mounted once, when the
// module loads. The button on the list opens the modal with the group's id, which is kept in
// newRunGroupId until saving. Saving checks the period, creates the run, has the server match it
// and then opens its detail screen. The two requests have to follow one another, because the match
// needs the id of the created run.
mountModal({
  id: 'createRunModal',
  title: 'New Run',
  body: html`<div class="form-grid">
      <label class="field" for="runPeriodStart"><span>From</span><input class="form-input" id="runPeriodStart" type="date"></label>
      <label class="field" for="runPeriodEnd"><span>To</span><input class="form-input" id="runPeriodEnd" type="date"></label></div>
    <label class="field" for="runNotes"><span>Notes</span><textarea class="form-textarea" id="runNotes" rows="2"></textarea></label>`,
  saveText: 'Create and match',
  // Runs at each opening and sets all three fields anew, so nothing typed for an earlier run is
  // carried into the next.
  onOpen: (groupId: number) => {
    // Saving is handed a request key but no group, so the group has to be remembered here.
    newRunGroupId = groupId;
    // The suggestion is the whole calendar year before the current one: on 2025-03-10 the first
    // four characters give 2025, less 1 is 2024, so the period runs from 2024-01-01 to 2024-12-31.
    const lastYear = Number(todayLocal().slice(0, 4)) - 1;
    field('runPeriodStart').value = `${lastYear}-01-01`;
    field('runPeriodEnd').value = `${lastYear}-12-31`;
    field('runNotes').value = '';
  },
  save: (requestKey) => submitCreateRun(newRunGroupId, requestKey),
  openSaved: (id) => openConsolidationRunDetail(id, newRunGroupId),
});
/**
 * Set by onOpen before a save can read it. It may stand below mountModal because the callbacks
 * read it when they are called, not when they are handed over.
 */
let newRunGroupId = 0;

/**
 * Unlike the detail screen, this one reads the groups every time, so names and members are as
 * current as the runs.
 */
export function openConsolidationGroupRuns(groupId: number): Promise<void> {
  return showScreen({ groupId }, 'runs', 'Loading runs…', async () => {
    const [runs] = await Promise.all([
      request<ListedRun[]>('GET', `/api/consolidation-runs?groupId=${groupId}`),
      readGroupsAndCompanies(),
    ]);
    // The search has to wait for both reads, since the groups may not have been there before. The
    // id must belong to one of the user's groups: renderRuns takes the result apart without asking
    // whether it is there.
    return renderRuns(consolidation.groups.find(({ id }) => id === groupId)!, runs);
  });
}

/**
 * The button for a new run appears in one place: among the actions when there are runs, otherwise
 * inside the empty state, next to the explanation.
 */
function renderRuns({ id, name, members }: ConsolidationGroup, runs: readonly ListedRun[]): Screen {
  const create = html`<button type="button" class="btn btn-primary" @click=${() => openModal('createRunModal', id)}>${icon('add')}New run</button>`;
  return {
    title: name,
    details: members.map((member) => member.company_name).join(', '),
    actions: runs.length > 0 ? create : '',
    body:
      runs.length > 0
        ? html`<div class="table-wrap"><table class="table">
            <thead><tr><th>Period</th><th class="col-status">Status</th><th class="amount">Pairs</th><th class="col-date roomy">Created</th><th class="col-actions"></th></tr></thead>
            <tbody>${runs.map(renderRunRow)}</tbody></table></div>`
        : html`<div class="empty-state">${icon('reconcile', 'icon-large')}<strong>No runs yet</strong>
            <p>A run finds what these companies have billed each other in a period, so that it can be eliminated.</p>${create}</div>`,
  };
}

/**
 * The creation time is turned into a day of the local calendar before it is formatted, so a run
 * made late in the evening shows the day the user had. Closed runs offer no deletion, as on their
 * own screen.
 */
function renderRunRow(run: ListedRun): TemplateResult {
  return html`<tr><td>${periodOf(run)}</td><td>${renderStatusBadge(run.status)}</td><td class="amount">${run.pair_count}</td>
    <td class="date roomy">${formatDateDisplay(localDateStr(new Date(run.created_at)))}</td>
    <td class="row-actions"><span class="toolbar row-tools">${
      isClosedRun(run.status) ? nothing : rowButton('delete', 'Delete this run', () => deleteConsolidationRun(run.id))
    }<button type="button" class="btn btn-small" @click=${() => openConsolidationRunDetail(run.id, run.group_id)}>View</button></span></td></tr>`;
}

/** Creates the run and matches it at once. One whose matching fails stays as a draft. */
export async function submitCreateRun(group_id: number, request_key: string): Promise<boolean> {
  // Date inputs give year-month-day text, or an empty text when nothing is chosen. In that form,
  // alphabetical order is also the order of the days.
  const [period_start, period_end] = [field('runPeriodStart').value, field('runPeriodEnd').value];
  // Missing dates are dealt with first, as comparing an empty text would lead to the wrong
  // message. A period of one day is allowed: with 2024-12-31 in both fields, the end is not before
  // the start.
  const refusal =
    !period_start || !period_end
      ? 'Both start and end dates are required'
      : period_end < period_start
        ? 'End date must be on or after start date'
        : null;
  if (refusal) {
    // Nothing has been sent at this point, and false reports that nothing was saved.
    showNotice(refusal, 'error');
    return false;
  }
  // Notes of nothing but spaces are sent as null.
  const notes = field('runNotes').value.trim() || null;
  const run = await request('POST', '/api/consolidation-runs', {
    group_id,
    period_start,
    period_end,
    notes,
    request_key,
  });
  // If this request fails, the error leaves the function before the notice, although the run
  // exists by then.
  const { matched, discrepancies, unmatched_a, unmatched_b } = await request<ScanResult>(
    'POST',
    `/api/consolidation-runs/${run.id}/scan-intercompany`,
  );
  showNotice(
    `Run created. Matched ${matched} pair(s), ${discrepancies} discrepancy(ies), ${unmatched_a + unmatched_b} unmatched item(s).`,
    'success',
  );
  // The group is passed along, so the screen has the right one before the run has been read.
  await openConsolidationRunDetail(run.id, group_id);
  return true;
}
