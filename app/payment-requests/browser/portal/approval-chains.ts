// Who approves which amounts.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayNameUsers } from '../../../frame/browser/requests/remote-client.ts';
import { isManager, state } from '../../../frame/browser/state.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { ApprovalChain } from '../../common/approval-chains.ts';
import { menuCell, menuHead } from '../row-menu.ts';

const modalId = 'tamrixApprovalChainModal';
const path = '/api/tamrix/approval-chains';

/**
 * The mounted element is kept because fill looks up the title inside it and the reading of the
 * members is tied to it.
 */
const modal = mountModal({
  id: modalId,
  title: 'New Approval Chain',
  size: 'medium',
  body: html`<label class="field"><span>Name</span><input class="form-input" id="chainName" maxlength="200"></label>
    <label class="field"><span>Description</span><input class="form-input" id="chainDescription" maxlength="500"></label>
    <div class="form-grid"><label class="field"><span>Amounts from</span><input class="form-input amount-field" id="chainMinAmount"></label>
      <label class="field"><span>Up to</span><input class="form-input amount-field" id="chainMaxAmount" placeholder="No limit"></label></div>
    <label class="checkbox"><input type="checkbox" id="chainIsDefault"> Also for amounts that no other chain covers</label>
    <section class="stack"><h3 class="field-label">Steps</h3><div id="tamrixChainStepsArea" class="stack"></div>
      <div><button type="button" class="btn btn-small" @click=${addChainStep}>${icon('add')}Add Step</button></div></section>`,
  onOpen: fill,
  save,
});

/**
 * A row of the form, which may be incomplete: approver_user_id is null until somebody is chosen.
 * approver_name is there for display alone and isn't sent when the chain is saved.
 */
interface WorkingStep {
  approver_user_id: number | null;
  approver_name: string;
  label: string;
  is_required: boolean;
}

/** As they stand in the open form, in the order of the approvals. */
export let tamrixChainSteps: WorkingStep[] = [];
/**
 * Id of the chain being edited, or null for a new one. fill sets it, and save chooses between PUT
 * and POST by it.
 */
let openedId: number | null = null;
/**
 * Kept from one opening to the next and replaced only by a successful reading, so a later failure
 * still leaves the earlier names to choose from.
 */
let members: readonly { id: number; username: string; role_name: string | null }[] = [];

export const openCreateApprovalChainModal = (): Promise<boolean> => openModal(modalId);
export const closeApprovalChainModal = (): Promise<boolean> => closeModal(modalId);
export const submitApprovalChain = (): Promise<boolean> => saveModal(modalId);

const readChains = async () => (await request<{ chains: ApprovalChain[] }>('GET', path)).chains;

/**
 * Reads the chains afresh instead of using the drawn row, so the form starts from what is stored
 * now. An id that is no longer among them opens nothing and shows no message.
 */
export async function editApprovalChain(id: number): Promise<void> {
  try {
    const chain = (await readChains()).find((each) => each.id === id);
    if (chain) await openModal(modalId, chain);
  } catch (error) {
    showFailure(error, 'Error loading chain: ');
  }
}

/**
 * Without a chain each field falls back to its empty value, which also clears what the last
 * opening left. The steps are put in place before anything is drawn, since renderChainSteps reads
 * them from the module's variable.
 */
async function fill(chain?: ApprovalChain): Promise<void> {
  openedId = chain?.id ?? null;
  draw(modal.querySelector('.modal-title')!, chain ? 'Edit Approval Chain' : 'New Approval Chain');
  field('chainName').value = chain?.name ?? '';
  field('chainDescription').value = chain?.description ?? '';
  writeAmountField(field('chainMinAmount'), toCents(chain?.min_amount) ?? 0);
  // The lower amount falls back to 0, but this one doesn't: an empty field is how a chain without
  // an upper limit is shown.
  writeAmountField(field('chainMaxAmount'), toCents(chain?.max_amount));
  field('chainIsDefault').checked = chain?.is_default ?? false;
  // Each step is copied because the row handlers write into these objects; typing must not change
  // the chain that was handed in. A missing label becomes an empty string for the text field.
  tamrixChainSteps = (chain?.steps ?? []).map((step) => ({ ...step, label: step.approver_label ?? '' }));
  // Drawn once before the members are known, so the steps are visible while the request runs.
  // populateChainStepUsers draws them again with the full choice.
  renderChainSteps();
  await populateChainStepUsers();
}

/** Without an answer there is nobody to choose. */
export async function populateChainStepUsers(): Promise<void> {
  // Where the users may not be named, the select boxes offer just the approvers already saved, by
  // the names stored in their steps.
  if (!mayNameUsers()) return;
  const reading = request<typeof members>('GET', `/api/companies/${state.companyId}/users`);
  const found = await latest(modal, reading).catch((error) => {
    console.warn('The members of the company could not be read:', error);
    return undefined;
  });
  if (!found) return;
  members = found;
  renderChainSteps();
}

/**
 * Draws the rows from tamrixChainSteps, so it has to be called after steps are added, removed or
 * replaced and after members changes. Edits within a row write straight into its step and need no
 * redraw.
 */
export function renderChainSteps(): void {
  draw(
    document.getElementById('tamrixChainStepsArea')!,
    tamrixChainSteps.length > 0
      ? tamrixChainSteps.map(stepRow)
      : html`<p class="text-muted">No steps yet. Click "Add Step" to configure approvers.</p>`,
  );
}

function stepRow(step: WorkingStep, position: number): TemplateResult {
  // The three handlers change the step object that sits in tamrixChainSteps itself. That is how
  // save sees the choices without reading the rows, and why a redraw doesn't lose them.
  const choose = ({ target }: Event) => {
    // The empty option gives Number('') = 0, which becomes null, the mark for nobody chosen. An
    // option with the value "7" gives 7.
    step.approver_user_id = Number((target as HTMLSelectElement).value) || null;
  };
  const name = ({ target }: Event) => {
    step.label = (target as HTMLInputElement).value;
  };
  const require = ({ target }: Event) => {
    step.is_required = (target as HTMLInputElement).checked;
  };
  // A saved approver may not be among the members, for instance while those are still being read.
  // The row then adds an option with the stored name, so the select keeps showing that person
  // instead of the empty choice.
  const known = members.some((member) => member.id === step.approver_user_id);
  return html`<div class="toolbar" role="group" aria-label="Step ${position + 1}"><span>Step ${position + 1}</span>
    <select class="form-select" aria-label="Approver" @change=${choose}><option value="">Select approver...</option>
      ${members.map(({ id, username, role_name: role }) => html`<option value=${id} ?selected=${id === step.approver_user_id}>${username} (${role ?? 'user'})</option>`)}
      ${step.approver_user_id && !known ? html`<option value=${step.approver_user_id} selected>${step.approver_name}</option>` : ''}</select>
    <input class="form-input" aria-label="Label" placeholder="Label (e.g., Manager)" .value=${step.label} @input=${name}>
    <label class="checkbox"><input type="checkbox" .checked=${step.is_required} @change=${require}> Required</label>
    <button type="button" class="row-button delete" title="Remove" aria-label="Remove step ${position + 1}"
      @click=${() => removeChainStep(position)}>${icon('close')}</button></div>`;
}

function addChainStep(): void {
  // A new step is required unless the box is cleared. It has no approver yet, so it isn't sent
  // until one is chosen.
  tamrixChainSteps.push({ approver_user_id: null, approver_name: '', label: '', is_required: true });
  renderChainSteps();
}

/**
 * The position counts from 0, while the rows are labelled from 1. The redraw is needed because
 * each row's button holds its position: after removing position 0 of three, the former step 2
 * becomes step 1 and must remove position 0 itself.
 */
export function removeChainStep(position: number): void {
  tamrixChainSteps.splice(position, 1);
  renderChainSteps();
}

/**
 * The name and the steps are checked before any request is sent, and either failing ends the save
 * with nothing stored.
 */
async function save(): Promise<boolean> {
  const name = field('chainName').value.trim();
  if (!name) return complainAbout(field('chainName'), 'Chain name is required');
  // Rows where nobody was chosen are left out and the rest keep their order: of three rows with
  // the middle one empty, the first and third are sent. Only if none is left does the message
  // below appear.
  const steps = tamrixChainSteps.filter((step) => step.approver_user_id !== null);
  if (steps.length === 0) {
    showNotice('At least one approval step is required', 'error');
    return false;
  }
  // Both are in cents, or null for an empty field. They are turned into plain numbers for the
  // request just below.
  const [least, most] = [readAmountField(field('chainMinAmount')), readAmountField(field('chainMaxAmount'))];
  // An empty lower amount is sent as 0 and an empty upper one as null, meaning no limit. The upper
  // amount is compared with null, so an entered 0 isn't mistaken for an empty field.
  const body = {
    name,
    description: field('chainDescription').value.trim() || null,
    is_default: field('chainIsDefault').checked,
    min_amount: centsToNumber(least ?? 0),
    max_amount: most === null ? null : centsToNumber(most),
    steps: steps.map(({ approver_user_id, label, is_required }) => ({ approver_user_id, label, is_required })),
  };
  if (openedId) await request('PUT', `${path}/${openedId}`, body);
  else await request('POST', path, body);
  showNotice(openedId ? 'Approval chain updated' : 'Approval chain created', 'success');
  await loadTamrixApprovalChains();
  return true;
}

export async function loadTamrixApprovalChains(): Promise<void> {
  const container = document.getElementById('tamrixApprovalChains');
  // No container means no request. Unlike the reading of the members, a failure here isn't caught
  // and goes on to the caller.
  const chains = container && (await latest(container, readChains()));
  if (!chains) return;
  // Built once and placed in both the table view and the empty state. For anyone who isn't a
  // manager it is an empty string, so neither shows it.
  const button = isManager()
    ? html`<div><button type="button" class="btn btn-small" @click=${openCreateApprovalChainModal}>${icon('add')}New chain</button></div>`
    : '';
  draw(
    container,
    chains.length > 0
      ? html`${button}<div class="table-wrap"><table class="table"><thead><tr><th>Name</th><th>Approvers</th><th class="col-type">Amounts</th>
          ${menuHead}</tr></thead><tbody>${chains.map(chainRow)}</tbody></table></div>`
      : html`<div class="empty-state">${icon('complete')}<strong>Nobody has to approve requests yet</strong>
          <p>A chain names who approves which amounts, step by step. Money can only be sent once everybody required has approved.</p>${button}</div>`,
  );
}

function chainRow(chain: ApprovalChain): TemplateResult {
  const { id, name, is_default: isDefault, min_amount: least, max_amount: most, steps } = chain;
  // The names keep the order of the steps, and only optional ones are marked: a required Owner
  // followed by an optional Clerk reads "Owner › Clerk (optional)".
  const people = steps.map((step) => (step.is_required ? step.approver_name : `${step.approver_name} (optional)`));
  // A chain without an upper amount has no range to show, so it reads "From" and the lower amount.
  const range = most ? `${formatCurrency(least)} to ${formatCurrency(most)}` : `From ${formatCurrency(least)}`;
  return html`<tr><td class="clip" title=${chain.description ?? name}>${name} ${isDefault ? html`<span class="badge">Default</span>` : ''}</td>
    <td>${people.join(' › ') || 'Nobody'}</td><td>${range}</td>
    ${menuCell(name, [
      isManager() && { text: 'Edit', icon: 'edit', run: () => editApprovalChain(id) },
      isManager() && { text: 'Delete', icon: 'delete', run: () => deleteApprovalChain(id) },
    ])}</tr>`;
}

export async function deleteApprovalChain(id: number): Promise<void> {
  const question = 'Delete this approval chain? Existing requests using it will not be affected.';
  const done = 'Approval chain deleted';
  // The table is read again only after deleteRecord reports success; otherwise the row stays.
  if (await deleteRecord(`${path}/${id}`, 'approval chain', question, { done })) await loadTamrixApprovalChains();
}
