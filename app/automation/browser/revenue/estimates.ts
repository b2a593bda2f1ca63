// What may still change the price of the open contract: bonuses, rebates, refunds.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatPercent } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { request } from '../../../frame/browser/request.ts';
import type { VariableConsideration } from '../../common/revenue/modifications.ts';
import { contractsChanged } from '../changes.ts';
import { mountDetails } from './contract-details.ts';
import { contractPath, openContract } from './open-contract.ts';
import { considerationNames } from './revenue-words.ts';

/**
 * Shows the estimates that may still move the price of the open contract, with buttons to add,
 * edit or delete one. The read function fetches the list and hands it to tableTemplate, or returns
 * an empty state when nothing is recorded. Adding and editing share openForm, and deletion goes
 * through deleteRevRecVC, which calls contractsChanged once the record is gone. Paths and
 * obligation names both come from the shared open contract, so one has to be open when the table
 * is drawn.
 */
export const openRevRecVarConsiderationList = mountDetails({
  id: 'revRecVCModal',
  title: 'Variable Consideration',
  hint: 'The next allocation proposes the contract value with what counts of these estimates.',
  create: { text: 'New Variable Consideration', run: () => openForm() },
  async read() {
    // A failed request rejects read as a whole, so the empty state appears only after an answer
    // with an empty list.
    const estimates = await request<VariableConsideration[]>('GET', `${contractPath()}/variable-consideration`);
    return estimates.length > 0 ? tableTemplate(estimates) : noneYet();
  },
});

/**
 * Called without an id from the create button and with one from a row. The form's module is
 * imported only when one of them is pressed.
 */
const openForm = async (id?: number) => (await import('./estimate-form.ts')).openRevRecVCFormModal(id);

const noneYet = () => html`<div class="empty-state"><strong>The price is fixed</strong>
  <p>Estimate here what may still change it, such as a bonus for being early or a rebate for a large year.</p></div>`;

function tableTemplate(estimates: readonly VariableConsideration[]): TemplateResult {
  // An estimate without an obligation, or with an id that the open contract does not list, finds
  // no name in this map and is shown as for the whole contract.
  const names = new Map(openContract!.obligations.map(({ id, name }) => [id, name]));
  return html`<div class="table-wrap"><table class="table two-lines">
    <thead><tr><th>Type</th><th class="roomy">For</th><th class="col-amount amount roomy">Estimated</th><th class="col-amount amount roomy">Withheld</th>
      <th class="col-amount amount">Counts</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${estimates.map((estimate) => {
      const name = considerationNames[estimate.consideration_type];
      return html`<tr><td class="obligation-name">${name}<small>${estimate.notes}</small></td>
        <td class="clip roomy">${names.get(estimate.obligation_id!) ?? 'The whole contract'}</td>${amountCell(estimate.estimated_amount, 'roomy')}
        <td class="amount roomy">${formatPercent(estimate.constraint_pct)}</td>${amountCell(estimate.constraint_amount, 'leads col-amount')}
        <td><div class="toolbar row-tools">
          <button type="button" class="btn btn-small writes" aria-label="Edit ${name}" @click=${() => openForm(estimate.id)}>Edit</button>
          <button type="button" class="row-button delete writes" title="Delete" aria-label="Delete ${name}"
            @click=${() => deleteRevRecVC(estimate.id)}>${icon('delete')}</button></div></td></tr>`;
    })}</tbody></table></div>`;
}

async function deleteRevRecVC(id: number): Promise<void> {
  const isGone = await deleteRecord(
    `${contractPath()}/variable-consideration/${id}`,
    'estimate',
    'Delete this variable consideration item?',
    { done: 'Deleted' },
  );
  // A falsy result means nothing was deleted, so there is nothing to announce.
  if (isGone) await contractsChanged();
}
