// Records a modification of the open contract. Nothing changes until it is approved and applied.

import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type ModificationType, modificationTypes } from '../../common/revenue/modifications.ts';
import { contractsChanged } from '../changes.ts';
import { fillObligationFields, obligationFields, readObligationFields } from './obligation-fields.ts';
import { contractPath, openContract } from './open-contract.ts';
import { optionsOf, treatmentNames } from './revenue-words.ts';

/**
 * Builds the form for a new modification and sends what was entered as one request. The chosen
 * type drives everything: groupsOf says which groups of fields belong to it, updateModWizardFields
 * shows those and disables the rest, and readParams sends only the values of that type. Opening
 * runs fill, which resets the fields and then adjusts the groups to the empty type. The contract
 * is read from the shared openContract, so the form opens only while there is one.
 */
const modalId = 'revRecModificationModal';

/**
 * Each key becomes the id of the fieldset that wraps its fields, and groupsOf refers to the same
 * keys. Using satisfies instead of a type annotation keeps the literal keys, from which Group is
 * derived.
 */
const groups = {
  modObligationField: html`<label class="field"><span>Obligation</span><select class="form-select" id="modObligation" required></select></label>`,
  modNewAllocatedField: html`<label class="field"><span>New allocated amount</span><input class="form-input amount amount-field" id="modNewAllocated"
    inputmode="decimal" autocomplete="off" required></label>`,
  modNewEndDateField: html`<label class="field"><span>New end date</span><input class="form-input" type="date" id="modNewEndDate" required></label>`,
  modLastDayHint: html`<p class="field-hint">That is the last day which still earns revenue.</p>`,
  modNewObligationFields: html`<div class="stack">${obligationFields('mod')}</div>`,
} satisfies Record<string, TemplateResult>;
type Group = keyof typeof groups;

/**
 * The Record type demands an entry for each modification type, so a new type does not compile
 * until its fields are chosen. A group may serve several types, as modLastDayHint does for
 * reduce_obligation and cancel.
 */
const groupsOf: Record<ModificationType, Group[]> = {
  price_change: ['modObligationField', 'modNewAllocatedField'],
  extend_term: ['modObligationField', 'modNewEndDateField'],
  reduce_obligation: ['modObligationField', 'modLastDayHint'],
  add_obligation: ['modNewObligationFields'],
  cancel: ['modLastDayHint'],
};

// Runs once when the module loads. The handlers named here are function declarations further down,
// which are hoisted and so can be passed already.
mountModal({
  id: modalId,
  title: 'New Modification',
  body: html`<div class="form-grid">
      <label class="field"><span>Type</span><select class="form-select" id="modType" required @change=${updateModWizardFields}>
        <option value="">Select type...</option>${optionsOf(modificationTypes)}</select></label>
      <label class="field"><span>Effective on</span><input class="form-input" type="date" id="modDate" required></label>
    </div>
    ${Object.entries(groups).map(([id, fields]) => html`<fieldset id=${id}>${fields}</fieldset>`)}
    <label class="field"><span>Revenue that was recognized already</span><select class="form-select" id="modTreatment">
      <option value="">As recommended for the change</option>${optionsOf(treatmentNames)}</select></label>
    <label class="field"><span>Description</span><textarea class="form-textarea" id="modNote" rows="2"></textarea></label>`,
  saveText: 'Record',
  onOpen: fill,
  save,
});

/**
 * Resolves to false without opening anything when no contract is open, which fill relies on when
 * it reads the obligations.
 */
export async function openRevRecModificationWizard(): Promise<boolean> {
  return openContract !== null && openModal(modalId);
}

function fill(): void {
  // The form stays mounted between uses, so values from the last time have to be cleared here.
  for (const id of ['modType', 'modTreatment', 'modNote', 'modNewEndDate']) field(id).value = '';
  field('modDate').value = todayLocal();
  writeAmountField(field('modNewAllocated'), null);
  // Cancelled obligations are not offered for a change.
  const live = openContract!.obligations.filter((obligation) => obligation.status !== 'cancelled');
  document
    .getElementById('modObligation')!
    .replaceChildren(
      new Option('Select obligation...', ''),
      ...live.map(({ id, name }) => new Option(name, String(id))),
    );
  fillObligationFields('mod', null);
  // Has to follow the reset of the type: with an empty type all groups are hidden until one is
  // picked.
  updateModWizardFields();
}

/** Fields that are out of sight are disabled, so that nobody has to fill them. */
function updateModWizardFields(): void {
  // The empty choice has no entry in groupsOf, hence the fallback to no groups at all.
  const shown = groupsOf[field('modType').value as ModificationType] ?? [];
  for (const id of Object.keys(groups) as Group[]) {
    const group = document.getElementById(id) as HTMLFieldSetElement;
    group.disabled = !shown.includes(id);
    group.classList.toggle('hidden', group.disabled);
  }
  // Recorded with any other change, it could be approved and never applied.
  const separate = document.querySelector<HTMLOptionElement>('#modTreatment [value="separate_contract"]')!;
  separate.disabled = field('modType').value !== 'add_obligation';
  // Disabling an option does not deselect it. Without this, someone who picks a separate contract
  // for add_obligation and then switches to price_change would still send that treatment.
  if (separate.disabled && separate.selected) field('modTreatment').value = '';
}

async function save(request_key: string): Promise<boolean> {
  const type = field('modType').value as ModificationType;
  // The shared obligation fields do not mark the name as required, so it is checked here, before
  // anything is sent. Blanks alone do not count as a name.
  if (type === 'add_obligation' && !field('modName').value.trim())
    return complainAbout(field('modName'), 'Name is required');
  // If the request fails, the error leaves save before the notice and the refresh. An empty
  // treatment is sent as null, which stands for the recommended one.
  await request('POST', `${contractPath()}/modifications`, {
    modification_type: type,
    params: readParams(type),
    modification_date: field('modDate').value,
    treatment: field('modTreatment').value || null,
    description: field('modNote').value.trim() || null,
    request_key,
  });
  showNotice('Modification recorded. Approve it, then apply it.', 'success');
  await contractsChanged();
  return true;
}

/**
 * Returns only what the type needs. The conditional spreads add nothing when their condition is
 * false, so reduce_obligation on obligation 7 gives just obligation_id 7, while price_change adds
 * the new amount. An amount left unread is sent as zero.
 */
function readParams(type: ModificationType): object {
  if (type === 'add_obligation') return readObligationFields('mod');
  if (type === 'cancel') return {};
  return {
    obligation_id: Number(field('modObligation').value),
    ...(type === 'price_change' && {
      new_allocated_amount: centsToDecimal(readAmountField(field('modNewAllocated')) ?? 0),
    }),
    ...(type === 'extend_term' && { new_end_date: field('modNewEndDate').value }),
  };
}
