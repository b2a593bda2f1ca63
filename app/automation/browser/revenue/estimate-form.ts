// The form for an estimate of what may still change the price of the open contract.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatPercent } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, sumPercentages, toCents } from '../../../frame/common/money.ts';
import type { VariableConsideration } from '../../common/revenue/modifications.ts';
import { contractsChanged } from '../changes.ts';
import { contractPath, openContract } from './open-contract.ts';
import { considerationNames, estimationNames, optionsOf } from './revenue-words.ts';

/**
 * Enters or edits one estimate for the open contract. fill finds the estimate by its id, writes
 * the fields and draws the preview, which input in the amount or the percentage then keeps up to
 * date. save builds one body for both uses and sends it as a change when `edited` is set,
 * otherwise as a new estimate. Paths and obligations come from openContract, which therefore has
 * to be set throughout.
 */
const modalId = 'revRecVCFormModal';

const modal = mountModal({
  id: modalId,
  title: 'Variable Consideration',
  body: html`<div class="form-grid">
      <label class="field"><span>Type</span><select class="form-select" id="vcType">${optionsOf(considerationNames)}</select></label>
      <label class="field"><span>Obligation</span><select class="form-select" id="vcObligation"></select></label>
      <label class="field"><span>Estimated amount</span><input class="form-input amount amount-field" id="vcAmount" inputmode="decimal"
        autocomplete="off" @input=${updateVCConstrainedPreview}></label>
      <label class="field"><span>Estimated as</span><select class="form-select" id="vcMethod"><option value="">Not said</option>
        ${optionsOf(estimationNames)}</select></label>
      <label class="field"><span>Withheld, %</span><input class="form-input amount" type="number" id="vcConstraintPct" min="0" max="100" step="0.01"
        placeholder="As usual in this company" @input=${updateVCConstrainedPreview}></label>
    </div>
    <p class="field-hint">What lowers the price, such as a rebate, is entered with a minus.</p>
    <p id="vcConstrainedPreview"></p>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="vcNotes" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
});

/**
 * Set by fill at each opening and read by save, which takes the id and updated_at from it. Null
 * means a new estimate.
 */
let edited: VariableConsideration | null = null;

/** Without an estimate it is for a new one. */
export async function openRevRecVCFormModal(id?: number): Promise<boolean> {
  // The id reaches fill through openModal; null stands for a new estimate. With no contract open
  // the answer is false and nothing opens.
  return openContract !== null && openModal(modalId, id ?? null);
}

async function fill(id: number | null): Promise<void> {
  const path = `${contractPath()}/variable-consideration`;
  // The estimate is picked from the contract's whole list; a new one needs no request.
  const estimates = id === null ? [] : await request<VariableConsideration[]>('GET', path);
  // An id that isn't in the list, such as one removed meanwhile, gives null, and the form then
  // opens for a new estimate.
  const estimate = estimates.find((each) => each.id === id) ?? null;
  edited = estimate;
  modal.querySelector('.modal-title')!.textContent = estimate
    ? 'Edit Variable Consideration'
    : 'New Variable Consideration';
  const choices = openContract!.obligations.map(({ id, name }) => new Option(name, String(id)));
  // The options have to be in place before the values are written below, since a select can't take
  // a value it has no option for.
  document.getElementById('vcObligation')!.replaceChildren(new Option('The whole contract', ''), ...choices);
  const texts = {
    vcObligation: estimate?.obligation_id,
    vcType: estimate?.consideration_type ?? 'refund_estimate',
    vcMethod: estimate?.estimation_method,
    vcConstraintPct: estimate?.constraint_pct,
    vcNotes: estimate?.notes,
  };
  // Missing values are written as empty text, which also clears what an earlier opening left
  // behind. A new estimate starts with the type refund_estimate.
  for (const [id, text] of Object.entries(texts)) field(id).value = String(text ?? '');
  writeAmountField(field('vcAmount'), toCents(estimate?.estimated_amount));
  updateVCConstrainedPreview();
}

/** What counts of the estimate. An empty percentage is the company's usual one, which only the server knows. */
function updateVCConstrainedPreview(): void {
  const cents = readAmountField(field('vcAmount')) ?? 0;
  // An empty percentage counts as 0 in the preview, so the full amount is shown as counted.
  const percent = Number(field('vcConstraintPct').value) || 0;
  const preview = document.getElementById('vcConstrainedPreview')!;
  preview.classList.toggle('hidden', cents === 0);
  // Percentages are reckoned in hundredths, so 10,000 is the whole. 25 % withheld gives 10,000 −
  // 2,500 = 7,500, or 75.00 %, and of 1,000.00 estimated 750.00 counts. A rebate of −1,000.00
  // gives −750.00 in the same way.
  const countedPercent = centsToDecimal(10_000 - (toCents(percent) ?? 0));
  const constrained = formatMoney(sumPercentages([{ cents, percent: countedPercent }]));
  draw(
    preview,
    html`${formatMoney(cents)} estimated × (1 − ${formatPercent(percent)}) = <strong>${constrained}</strong> constrained.`,
  );
}

async function save(request_key: string): Promise<boolean> {
  const amount = field('vcAmount');
  const cents = readAmountField(amount) ?? 0;
  // Refuses zero or an unreadable amount but lets negative ones through, as they lower the price.
  if (cents === 0) return complainAbout(amount, 'Estimated amount is required');
  // An empty percentage is left out of the body. Sent as 0 it would say that nothing is withheld,
  // which is a different statement.
  const constraint = field('vcConstraintPct').value;
  const body = {
    obligation_id: Number(field('vcObligation').value) || null,
    consideration_type: field('vcType').value,
    estimation_method: field('vcMethod').value || null,
    estimated_amount: centsToDecimal(cents),
    ...(constraint !== '' && { constraint_pct: constraint }),
    notes: field('vcNotes').value.trim() || null,
  };
  const path = `${contractPath()}/variable-consideration`;
  if (edited) {
    const { id, updated_at } = edited;
    const change = { ...body, updated_at };
    // A false answer ends the save without a notice or a reload. Otherwise updated_at has gone
    // along, to tell whether the estimate changed since it was loaded.
    if (!(await sendUnlessChanged(change, (sent) => request('PUT', `${path}/${id}`, sent)))) return false;
  } else await request('POST', path, { ...body, request_key });
  showNotice(edited ? 'Updated' : 'Added', 'success');
  // Told after the request has gone through, so the dialogs that reload on this signal read the
  // stored estimate.
  await contractsChanged();
  return true;
}
