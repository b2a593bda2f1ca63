// The form for an obligation of the contract that is open.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedObligation } from '../../common/revenue/contracts.ts';
import { contractsChanged } from '../changes.ts';
import { fillObligationFields, obligationFields, readObligationFields } from './obligation-fields.ts';
import { contractPath, openContract } from './open-contract.ts';

/**
 * Adds an obligation to the open contract or edits one. Opening passes an id or null to fill,
 * which looks the obligation up, keeps it in edited and fills the fields; save then relies on
 * edited to choose between updating and adding. The obligation that holds the rest of the price
 * gets special care: its amount is locked in the form and left out of the request.
 */
const modalId = 'revRecObligationFormModal';

const modal = mountModal({
  id: modalId,
  title: 'Obligation',
  body: html`${obligationFields('po')}<p class="field-hint" id="poRestHint"></p>`,
  onOpen: fill,
  save,
});

/**
 * Set by fill at each opening and read by save, so it always belongs to the form as last opened.
 */
let edited: ListedObligation | null = null;

/** Without an id it is for a new one. */
export async function openRevRecObligationModal(id?: number): Promise<boolean> {
  return openContract !== null && openModal(modalId, id ?? null);
}

function fill(id: number | null): void {
  const { obligations } = openContract!;
  // Null matches no id, so the form is then for a new obligation. An id that is not among the
  // obligations has the same effect.
  edited = obligations.find((obligation) => obligation.id === id) ?? null;
  modal.querySelector('.modal-title')!.textContent = edited ? 'Edit Obligation' : 'New Obligation';
  fillObligationFields('po', edited);
  const rest = obligations.find((obligation) => obligation.holds_rest);
  // Set at each opening, since the field may still be disabled from the obligation shown before.
  field('poAllocated').disabled = edited?.holds_rest ?? false;
  document.getElementById('poRestHint')!.textContent = edited?.holds_rest
    ? "It gets what the other obligations leave of the contract's price."
    : rest
      ? `What it is allocated is taken from "${rest.name}", which gets what the others leave.`
      : '';
}

async function save(request_key: string): Promise<boolean> {
  // The amount is split off because it is not sent in every case.
  const { allocated_amount, ...fields } = readObligationFields('po');
  if (!fields.name) return complainAbout(field('poName'), 'Name is required');
  const path = `${contractPath()}/obligations`;
  if (edited) {
    const { id, updated_at, holds_rest } = edited;
    // For the holder of the rest, the spread of false adds nothing and the body has no amount. The
    // updated_at sent along is the one from when the form was filled.
    const body = { ...fields, ...(!holds_rest && { allocated_amount }), updated_at };
    // A falsy answer ends save with false, before the notice and the refresh.
    if (!(await sendUnlessChanged(body, (sent) => request('PUT', `${path}/${id}`, sent)))) return false;
  } else await request('POST', path, { ...fields, allocated_amount, request_key });
  showNotice(edited ? 'Obligation updated' : 'Obligation added', 'success');
  await contractsChanged();
  return true;
}
