// The modifications of the open contract. Each is recorded first, then approved, then applied, after which it stays as it is.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { type ListedModification, modificationTypes } from '../../common/revenue/modifications.ts';
import { contractsChanged } from '../changes.ts';
import { mountDetails } from './contract-details.ts';
import { contractPath } from './open-contract.ts';
import { treatmentNames } from './revenue-words.ts';

/**
 * Lists the modifications of the open contract and takes them through their stages. The read
 * function fetches them, and for each row detailsOf, statusOf and actionsOf derive the text, the
 * badge and the buttons from the same record. A recorded one can be approved, an approved one can
 * be applied or taken back, and both can be deleted; once applied_at is set no button is left.
 * Each action waits for the server and then calls contractsChanged, and applying also reports a
 * changed journal.
 */
export const openRevRecModificationsList = mountDetails({
  id: 'revRecModsListModal',
  title: 'Contract Modifications',
  create: {
    text: 'New Modification',
    // The form's module is loaded only when the button is pressed, and the result of opening it is
    // passed on.
    run: async () => (await import('./modification-form.ts')).openRevRecModificationWizard(),
  },
  async read() {
    const modifications = await request<ListedModification[]>('GET', `${contractPath()}/modifications`);
    return modifications.length > 0 ? tableTemplate(modifications) : noneYet();
  },
});

const noneYet = () => html`<div class="empty-state"><strong>Nothing was modified</strong>
  <p>Record here what the customer and you have agreed on since: another price, a longer term, more or less to deliver.</p></div>`;

function tableTemplate(modifications: readonly ListedModification[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table two-lines">
    <thead><tr><th class="col-date">Date</th><th>Modification</th><th class="col-type roomy">Treatment</th><th class="col-status">Status</th>
      <th><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${modifications.map(
      (modification) => html`<tr><td class="date">${formatDateDisplay(modification.modification_date)}</td>
        <td class="obligation-name">${modification.description ?? modificationTypes[modification.modification_type]}<small>${detailsOf(modification)}</small></td>
        <td class="roomy">${treatmentNames[modification.treatment]}</td><td class="col-status">${statusOf(modification)}</td>
        <td><div class="toolbar row-tools">${actionsOf(modification)}</div></td></tr>`,
    )}</tbody></table></div>`;
}

/**
 * Explains a row in its second line. If the snapshot tells what was changed, that list is shown
 * and the reasoning is dropped. Otherwise it is the reasoning, preceded by the recommended
 * treatment only where another one was chosen, so that a departure from it stands out.
 */
function detailsOf({ after_snapshot, treatment }: ListedModification): string {
  const { changed, recommended_treatment: recommended, recommendation_reasoning: reasoning } = after_snapshot;
  // An empty list is truthy too, so it would give an empty text instead of the reasoning.
  if (changed) return changed.join('; ');
  return recommended === treatment ? reasoning : `Recommended: ${treatmentNames[recommended]}. ${reasoning}`;
}

/**
 * Tests applied_at first, because an applied modification may still carry its approval and would
 * otherwise be shown as approved.
 */
function statusOf({ after_snapshot, is_approved, approved_by_name }: ListedModification): Content {
  if (after_snapshot.applied_at) return html`<span class="status status-paid">Applied</span>`;
  return is_approved
    ? html`<span class="status status-pending" title=${approved_by_name ? `By ${approved_by_name}` : nothing}>Approved</span>`
    : html`<span class="status status-draft">Recorded</span>`;
}

/**
 * Follows the same order as statusOf, so badge and buttons agree. Apply is drawn only for an
 * approved modification; a recorded one has to go through approve first.
 */
function actionsOf({ id, after_snapshot, is_approved }: ListedModification): Content {
  // Rendering nothing here is what keeps an applied modification from being changed in this list.
  if (after_snapshot.applied_at) return null;
  return html`${
    is_approved
      ? html`<button type="button" class="btn btn-small writes" @click=${() => approve(id, false)}>Unapprove</button>
        <button type="button" class="btn btn-small writes" @click=${() => applyRevRecModification(id)}>Apply</button>`
      : html`<button type="button" class="btn btn-small writes" @click=${() => approve(id, true)}>Approve</button>`
  }
    <button type="button" class="row-button delete writes" title="Delete" aria-label="Delete modification"
      @click=${() => deleteRevRecModification(id)}>${icon('delete')}</button>`;
}

/**
 * Serves both directions: true approves, false takes the approval back. A failed request throws
 * before the notice, so success is never announced too early.
 */
async function approve(id: number, is_approved: boolean): Promise<void> {
  await request('PATCH', `${contractPath()}/modifications/${id}`, { is_approved });
  showNotice(is_approved ? 'Modification approved' : 'Modification unapproved', 'success');
  await contractsChanged();
}

async function deleteRevRecModification(id: number): Promise<void> {
  const isGone = await deleteRecord(
    `${contractPath()}/modifications/${id}`,
    'modification',
    'Delete this modification draft?',
  );
  // Nothing is refreshed when deleteRecord reports that the record was not deleted.
  if (isGone) await contractsChanged();
}

/**
 * Asks first, since applying changes the contract itself and this list offers no way back.
 */
async function applyRevRecModification(id: number): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Apply modification',
    message:
      'Apply this modification?\n\nThis will mutate the contract / obligations per the chosen treatment. The modification record becomes immutable after applying — for further changes, create a new modification.',
    confirmText: 'Apply',
  });
  // Declining ends here, before any request.
  if (!agrees) return;
  // The answer lists the changes in words. They are joined for the notice, so two entries appear
  // as one text with a semicolon between them.
  const { changed } = await request<{ changed: string[] }>('POST', `${contractPath()}/modifications/${id}/apply`);
  showNotice(`Modification applied: ${changed.join('; ')}`, 'success');
  // What was due by then is posted first, and what catches up at once, too.
  journalChanged();
  // Needed besides journalChanged, as the terms of the contract or its obligations may differ now
  // and the row has to lose its buttons.
  await contractsChanged();
}
