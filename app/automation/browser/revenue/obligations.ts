// One revenue contract: what it promises, how its price is shared out, and when it becomes revenue.

import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { type Content, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import {
  type ContractDetail,
  type ListedObligation,
  type Milestone,
  measuredMethods,
  type ScheduledEntry,
} from '../../common/revenue/contracts.ts';
import { contractsChanged, onContractsChanged } from '../changes.ts';
import { contractPath, openContract, revenuePath, setOpenContract } from './open-contract.ts';
import { openCompletionForm, openProgressForm } from './progress-forms.ts';
import { contractStatus, methodTemplate, obligationMethodNames } from './revenue-words.ts';

const modalId = 'revRecObligationsModal';

/**
 * The three footer buttons load their module on the first click, so opening this dialog does not
 * fetch the code for modifications, estimates or invoice bindings. The handlers refer to `area`,
 * which is declared further down; that works because they run after the module has been evaluated.
 */
const modal = mountModal({
  id: modalId,
  title: 'Obligations',
  size: 'large',
  body: html`<div id="revRecObligations" class="stack"></div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${async () =>
    (await import('./modifications.ts')).openRevRecModificationsList()}>Modifications</button>
    <button type="button" class="btn btn-quiet" @click=${async () =>
      (await import('./estimates.ts')).openRevRecVarConsiderationList()}>Variable consideration</button>
    <button type="button" class="btn btn-quiet" @click=${async () =>
      (await import('./invoice-bindings.ts')).openRevRecInvoiceBindings()}>Invoices</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Close</button>`,
  async onOpen(id: number) {
    // The old tables stay visible while the same contract is read again. For another contract, or
    // when none is remembered because the company has changed, they are replaced at once, so that
    // nobody sees or clicks rows of the wrong contract while waiting.
    if (openContract?.contract.id !== id) drawInPlace(area, 'Loading…');
    await read(id);
  },
});
/**
 * This lookup has to follow mountModal, which is given the element with this id as part of its
 * body.
 */
const area = document.getElementById('revRecObligations')!;
// Saving in any of the dialogs for details announces a change, and this is where the tables catch
// up. With the dialog closed nothing is read, since the next opening reads afresh anyway. The
// promise is returned, not dropped, so that the announcer can wait for the redraw.
onContractsChanged(() => {
  if (openContract && isModalOpen(modalId)) return read(openContract.contract.id);
});

/** The name is shown until the contract is there. */
export function viewRevRecObligations(id: number, name = ''): Promise<boolean> {
  // An empty name becomes "Contract". Once the answers are in, read() puts the stored contract
  // name here, so a name that was passed in outdated form corrects itself.
  modal.querySelector('.modal-title')!.textContent = `Obligations — ${name || 'Contract'}`;
  return openModal(modalId, id);
}

/**
 * Fetches the contract, its obligations and its schedule side by side, then publishes and draws
 * them together. Promise.all makes the three one unit: if one request fails, nothing is stored or
 * drawn from the other two.
 */
async function read(id: number): Promise<void> {
  const path = `${revenuePath}/contracts/${id}`;
  const reading = Promise.all([
    request<ContractDetail>('GET', path),
    request<ListedObligation[]>('GET', `${path}/obligations`),
    request<{ entries: ScheduledEntry[] }>('GET', `${path}/schedule`),
  ]);
  const answers = await latest(modal, reading);
  // Without answers from latest() both the remembered contract and the dialog stay as they are.
  // Storing before this check could pair the tables of one contract with the id of another.
  if (!answers) return;
  const [contract, obligations, { entries }] = answers;
  // Store before drawing: the buttons drawn below build their addresses with contractPath(), which
  // reads the contract from here and has no fallback for null.
  setOpenContract({ contract, obligations });
  modal.querySelector('.modal-title')!.textContent = `Obligations — ${contract.contract_name}`;
  modal.querySelector('.modal-subtitle')!.textContent = contract.customer_name;
  // Milestones appear when there are some. The allocation panel appears when there is something to
  // share out, meaning more than one obligation, or a proposed price that differs from the current
  // one. With a single obligation and 12,000.00 for both prices it stays away; with a proposed
  // price of 13,000.00 it is shown even for that one obligation. Both prices are compared in
  // cents, not as text.
  drawInPlace(
    area,
    html`${figuresTemplate(contract)}${obligationTable(obligations, contract)}
      ${contract.milestones.length > 0 ? milestoneTable(contract.milestones) : nothing}
      ${obligations.length > 1 || toCents(contract.proposed_price) !== priceOf(contract) ? allocationPanel(contract, obligations) : nothing}
      <details><summary>Schedule, ${entries.length} entries</summary>${scheduleTable(entries, obligations)}</details>`,
  );
}

/**
 * The price in cents. A transaction price that is missing or zero gives way to the contract value,
 * because `||` treats null and 0 alike: 0.00 with a contract value of 12,000.00 yields 1200000.
 * The contract value itself must be present.
 */
const priceOf = ({ transaction_price, contract_value }: ContractDetail): number =>
  toCents(transaction_price) || toCents(contract_value)!;

function figuresTemplate(contract: ContractDetail): TemplateResult {
  // The negative tabindex lets the list receive the focus that autofocus asks for, while the Tab
  // key still passes over it.
  return html`<dl class="figures" tabindex="-1" autofocus>${figure('Price', leadingAmount(centsToDecimal(priceOf(contract))))}
    ${figure('Recognized', leadingAmount(contract.recognized_amount))}
    ${figure('Method', methodTemplate(contract.recognition_method))}${figure('Status', contractStatus(contract.status))}</dl>`;
}

/**
 * A cancelled contract keeps its rows for reading but loses the button that adds obligations, and
 * the flag handed to obligationRow takes the Progress button from the rows as well.
 */
function obligationTable(obligations: readonly ListedObligation[], { status }: ContractDetail): TemplateResult {
  return html`<div class="table-wrap"><table class="table two-lines">
      <thead><tr><th>Obligation</th><th class="roomy">Method</th><th class="col-amount amount roomy">Standalone price</th>
        <th class="col-amount amount">Allocated</th><th class="col-amount amount roomy">Recognized</th>
        <th><span class="visually-hidden">Actions</span></th></tr></thead>
      <tbody>${obligations.map((obligation) => obligationRow(obligation, status !== 'cancelled'))}</tbody>
    </table></div>
    ${
      status === 'cancelled'
        ? nothing
        : html`<div><button type="button" class="btn writes" @click=${() => openForm()}>${icon('add')}Add obligation</button></div>`
    }`;
}

/**
 * Without an id the form is for a new obligation, with one it edits that obligation. Click
 * handlers must therefore call it inside an arrow function; passed directly, it would receive the
 * click event as the id.
 */
const openForm = async (id?: number) => (await import('./obligation-form.ts')).openRevRecObligationModal(id);

/**
 * Builds one row. Progress is offered when three things hold together: the method is one of the
 * measured ones, the obligation is not cancelled, and neither is the contract. The obligation
 * marked `holds_rest` has its Delete button disabled, with the reason in the tooltip.
 */
function obligationRow(obligation: ListedObligation, isOpen: boolean): TemplateResult {
  const { id, name, description, status, recognition_method: method } = obligation;
  // Anything but "cancelled" counts as live, also an empty status, which matches the badge below:
  // it shows ACTIVE when there is no status.
  const isLive = status !== 'cancelled';
  return html`<tr><td class="obligation-name"><strong>${name}</strong>
      <span class="badge ${isLive ? 'badge-success' : 'badge-danger'}">${(status || 'active').toUpperCase()}</span>
      ${description ? html`<small>${description}</small>` : nothing}</td>
    <td class="roomy">${obligationMethodNames[method] ?? method}</td>${amountCell(obligation.ssp_amount, 'roomy')}
    ${amountCell(obligation.allocated_amount, 'leads col-amount')}${amountCell(obligation.recognized_amount, 'text-success roomy')}
    <td><div class="toolbar row-tools">${
      measuredMethods.includes(method) && isLive && isOpen
        ? html`<button type="button" class="btn btn-small writes" aria-label="Report progress of ${name}"
            @click=${() => openProgressForm(obligation)}>Progress</button>`
        : nothing
    }<button type="button" class="btn btn-small writes" aria-label="Edit ${name}" @click=${() => openForm(id)}>Edit</button>
      <button type="button" class="row-button delete writes" aria-label="Delete ${name}" ?disabled=${obligation.holds_rest}
        title=${obligation.holds_rest ? 'It goes with the contract' : 'Delete'} @click=${() => deleteRevRecObligation(id)}>${icon('delete')}</button></div></td></tr>`;
}

/**
 * The last two columns mirror each other. An open milestone has a Complete button and no action at
 * the end, a completed one shows its date and can be opened again. A milestone without a target
 * date gets a dash.
 */
function milestoneTable(milestones: readonly Milestone[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table two-lines">
    <thead><tr><th>Milestone</th><th class="col-date roomy">Target</th><th class="col-amount amount">Amount</th><th class="col-status">Completed</th>
      <th><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${milestones.map(
      (milestone) => html`<tr><td class="clip">${milestone.milestone_name}</td>
        <td class="date roomy">${formatDateDisplay(milestone.target_date) || '–'}</td>${amountCell(milestone.amount, 'col-amount')}
        <td class="col-status">${
          milestone.is_completed
            ? html`<span class="status status-paid date">${formatDateDisplay(milestone.completed_date)}</span>`
            : html`<button type="button" class="btn btn-small writes" aria-label="Complete ${milestone.milestone_name}"
                @click=${() => openCompletionForm(milestone)}>Complete</button>`
        }</td>
        <td class="row-actions">${
          milestone.is_completed
            ? html`<button type="button" class="row-button writes" title="Not completed yet" aria-label="Open ${milestone.milestone_name} again"
                @click=${() => reopenMilestone(milestone)}>${icon('undo')}</button>`
            : nothing
        }</td></tr>`,
    )}</tbody></table></div>`;
}

/**
 * Undoes a completion with a DELETE on the same address to which the completion form sends its
 * POST.
 */
async function reopenMilestone({ id, milestone_name: name }: Milestone): Promise<void> {
  const isDone = await askAndSend({
    title: 'Open milestone again',
    message: `Is "${name}" not completed yet? Revenue that it has brought is taken back, and waits until it is.`,
    confirmText: 'Open again',
    method: 'DELETE',
    path: `${revenuePath}/milestones/${id}/complete`,
    done: 'Milestone is open again',
  });
  // Nothing was changed when the question was declined, so there is nothing to announce.
  if (!isDone) return;
  // Taking revenue back concerns the journal as well as the contracts, so both are told. The
  // second call also brings this dialog up to date, through the listener near the top.
  journalChanged();
  await contractsChanged();
}

/**
 * Price, method and, for the residual method, the obligation that gets the remainder are read from
 * these fields by id when Allocate is clicked. The price starts with the contract's proposed
 * price, which may differ from the one in force.
 */
function allocationPanel(contract: ContractDetail, obligations: readonly ListedObligation[]): Content {
  if (contract.status === 'cancelled') return null;
  // Cancelled obligations take no part: they cannot be picked for the remainder and are not named
  // in the hint about missing prices.
  const live = obligations.filter((obligation) => obligation.status !== 'cancelled');
  return html`<section class="stack writes"><h3>Allocate the price</h3>
    <div class="form-grid">
      <label class="field"><span>Transaction price</span><input class="form-input amount amount-field" id="allocTxPrice" inputmode="decimal"
        autocomplete="off" .value=${contract.proposed_price}></label>
      <label class="field"><span>Method</span><select class="form-select" id="allocMethod" @change=${showResidual}>
        <option value="relative_ssp">By standalone selling prices</option><option value="residual">One gets what is left</option></select></label>
      <label class="field hidden" id="allocResidualField"><span>Gets what is left</span><select class="form-select" id="allocResidualOblig">
        <option value="">Select obligation...</option>${live.map(({ id, name }) => html`<option value=${id}>${name}</option>`)}</select></label>
    </div>
    ${unpricedHint(live)}
    <div><button type="button" class="btn" @click=${runRevRecAllocation}>Allocate</button></div></section>`;
}

/** The contract's own obligation needs no price once the others have taken everything. */
function unpricedHint(live: readonly ListedObligation[]): Content {
  // A selling price that is missing and one of zero count the same. The `holds_rest` obligation is
  // named as long as something is allocated to it: without a price and with 3,000.00 allocated it
  // is listed, with 0.00 allocated it is not.
  const unpriced = live.filter(
    ({ ssp_amount, allocated_amount, holds_rest }) =>
      !toCents(ssp_amount) && !(holds_rest && !toCents(allocated_amount)),
  );
  // A single live obligation has nobody to share with, so a missing selling price needs no hint.
  if (unpriced.length === 0 || live.length === 1) return null;
  const names = unpriced.map(({ name }) => `"${name}"`).join(', ');
  return html`<p class="field-hint" id="allocUnpriced">Without a standalone selling price, and so without a share: ${names}.</p>`;
}

/**
 * The selection of the residual obligation and the hint about missing prices are shown in turn:
 * the hint speaks of shares by selling price, which the residual choice replaces. The hint may be
 * absent, hence the optional call.
 */
function showResidual(): void {
  const isResidual = field('allocMethod').value === 'residual';
  document.getElementById('allocResidualField')!.classList.toggle('hidden', !isResidual);
  document.getElementById('allocUnpriced')?.classList.toggle('hidden', isResidual);
}

/**
 * Checks the panel's fields, sends them, and leaves the redraw with the new shares to the
 * announcement at the end.
 */
export async function runRevRecAllocation(): Promise<void> {
  if (!openContract) return;
  const [price, residual] = [field('allocTxPrice'), field('allocResidualOblig')];
  // An amount that cannot be read becomes zero and so meets the same complaint as a zero or
  // negative price.
  const cents = readAmountField(price) ?? 0;
  if (cents <= 0) return void complainAbout(price, 'Enter a transaction price greater than zero');
  const allocation_method = field('allocMethod').value;
  // The empty first option is there to force a choice. It matters for the residual method alone;
  // otherwise the field is hidden and its value ignored.
  if (allocation_method === 'residual' && !residual.value)
    return void complainAbout(residual, 'Pick a residual obligation');
  // Spreading `false` adds no property, so `residual_obligation_id` is absent from the body unless
  // the residual method is chosen, even if an obligation was picked before switching back. The
  // price travels as a decimal text made from whole cents.
  const { message } = await request<{ message: string }>('POST', `${contractPath()}/allocate`, {
    transaction_price: centsToDecimal(cents),
    allocation_method,
    ...(allocation_method === 'residual' && { residual_obligation_id: Number(residual.value) }),
  });
  showNotice(message || 'Allocation complete', 'success');
  await contractsChanged();
}

/**
 * The address is built from the contract that is open at the moment of the click. A refused or
 * failed deletion that yields false leaves the tables alone.
 */
async function deleteRevRecObligation(id: number): Promise<void> {
  const isGone = await deleteRecord(
    `${contractPath()}/obligations/${id}`,
    'obligation',
    'Delete this obligation? This cannot be undone.\n\nNote: obligations with already-recognized periods cannot be deleted — cancel them instead.',
  );
  if (isGone) await contractsChanged();
}

function scheduleTable(entries: readonly ScheduledEntry[], obligations: readonly ListedObligation[]): TemplateResult {
  // The map covers cancelled obligations too, so that their entries keep a name in the schedule.
  const names = new Map(obligations.map(({ id, name }) => [id, name]));
  // The label joins the obligation's name and the entry's notes. The Set keeps equal texts from
  // appearing twice and the filter drops what is missing: "Setup" with the note "Setup" gives
  // "Setup", with the note "Second part" it gives "Setup: Second part", and an entry without an
  // obligation shows its note alone. An entry without a date is shown as "Open".
  return html`<div class="table-wrap"><table class="table two-lines">
    <thead><tr><th class="col-date">Due</th><th>Obligation</th><th class="roomy">Posted as</th><th class="col-status">Status</th>
      <th class="col-amount amount">Amount</th></tr></thead>
    <tbody>${entries.map(
      (entry) => html`<tr><td class="date">${formatDateDisplay(entry.period_end) || 'Open'}</td>
        <td class="clip">${[...new Set([names.get(entry.obligation_id!), entry.notes])].filter(Boolean).join(': ')}</td>
        <td class="roomy">${entry.journal_ref ?? '–'}</td><td class="col-status">${entryStatus(entry)}</td>${amountCell(entry.recognition_amount, 'col-amount')}</tr>`,
    )}</tbody></table></div>`;
}

/**
 * The order of the checks matters: a recognized or cancelled entry is shown as such even if it
 * still carries a reason for an earlier failure. Among the rest, that reason separates "Not
 * posted", with the reason as tooltip, from "Planned".
 */
function entryStatus({ status, recognized_date, failure_reason }: ScheduledEntry): Content {
  if (status === 'recognized')
    return html`<span class="status status-paid date">${formatDateDisplay(recognized_date)}</span>`;
  if (status === 'cancelled') return html`<span class="status status-void">Cancelled</span>`;
  return failure_reason
    ? html`<span class="status status-overdue" title=${failure_reason}>Not posted</span>`
    : html`<span class="status status-draft">Planned</span>`;
}
