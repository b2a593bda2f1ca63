// The form for a revenue contract. What was agreed is settled when it is created; modifications change it later.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { accountList, customerList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker, customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, parseAmount } from '../../../frame/common/money.ts';
import { type ContractDetail, type ContractMethod, contractMethods } from '../../common/revenue/contracts.ts';
import { countMonths } from '../../common/revenue/schedule.ts';
import { contractsChanged } from '../changes.ts';
import { revenuePath } from './open-contract.ts';
import { contractStatusNames, methodTexts } from './revenue-words.ts';

/**
 * One dialog both creates a contract and edits one, and `edited` decides which. fill loads the
 * contract and the lists for the pickers, writes the fields and then works out what is shown
 * beside them; input in the terms or the milestone lines updates those displays through showPlan
 * and updateMilestoneTotal. save sends the full terms for a new contract, but just the name,
 * description and status for an existing one. The pickers and the milestone table are attached
 * after mountModal, since they need the elements of its body.
 */
const modalId = 'revRecContractModal';

const modal = mountModal({
  id: modalId,
  title: html`<span id="revRecModalTitle"></span>`,
  body: html`<div class="form-grid">
      <label class="field"><span>Contract name</span><input class="form-input" id="revRecContractName" name="contract_name"
        maxlength="255" autocomplete="off" required></label>
      <label class="field" id="revRecStatusField"><span>Status</span><select class="form-select" id="revRecStatus" name="status">
        ${contractStatusNames.map(([status, text]) => html`<option value=${status} ?disabled=${status === 'cancelled'}>${text}</option>`)}</select></label>
    </div>
    <fieldset class="stack" id="revRecTerms">
      <div class="form-grid">
        <div class="field"><label class="field-label" for="revRecCustomer">Customer</label><select id="revRecCustomer" required></select></div>
        <label class="field"><span>Contract value</span><input class="form-input amount amount-field" id="revRecContractValue"
          inputmode="decimal" autocomplete="off" required @input=${showPlan}></label>
      </div>
      <div class="form-grid">
        <div class="field"><label class="field-label" for="revRecDeferredAccount">Deferred revenue account</label>
          <select id="revRecDeferredAccount" required></select></div>
        <div class="field"><label class="field-label" for="revRecRevenueAccount">Revenue account</label>
          <select id="revRecRevenueAccount" required></select></div>
      </div>
      <div class="form-grid">
        <label class="field"><span>Start date</span><input class="form-input" type="date" id="revRecStartDate" name="start_date"
          required @input=${showPlan}></label>
        <label class="field"><span>End date</span><input class="form-input" type="date" id="revRecEndDate" name="end_date"
          required @input=${showPlan}></label>
      </div>
      <label class="field"><span>Recognition method</span><select class="form-select" id="revRecMethod" name="recognition_method"
        required @change=${updateRevRecMethodHelp}><option value="">Select method...</option>${contractMethods.map(
          (method) => html`<option value=${method}>${methodTexts[method].label}</option>`,
        )}</select><small class="field-hint" id="revRecMethodHelp"></small></label>
      <p id="revRecPerPeriodDisplay"><strong id="revRecPerPeriodAmount"></strong></p>
      <div class="stack hidden" id="revRecMilestonesSection">
        ${lineSheet(
          'revRecMilestonesList',
          html`<th>Milestone</th><th class="col-amount amount">Amount</th><th class="col-type">Target date</th>`,
        )}
        <p id="revRecMilestoneTotalDisplay" role="status"></p>
      </div>
    </fieldset>
    <p class="field-hint" id="revRecTermsHint">What was agreed changes by a modification, in the contract's obligations.</p>
    <label class="field"><span>Description</span><textarea class="form-textarea" id="revRecDescription" name="description" rows="2"></textarea></label>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="revRecSaveBtn"></button>`,
  onOpen: fill,
  save,
});

/**
 * Leaves an account out just when its flag is false, for both account pickers.
 */
const where = (account: { is_active: boolean }) => account.is_active !== false;
/**
 * The keys are the column names of a contract. fill reads the loaded contract by them and save
 * sends the chosen ids under them, so a renamed key breaks both ways.
 */
const pickers = {
  customer_id: document.getElementById('revRecCustomer') as HTMLSelectElement,
  deferred_revenue_account_id: document.getElementById('revRecDeferredAccount') as HTMLSelectElement,
  revenue_account_id: document.getElementById('revRecRevenueAccount') as HTMLSelectElement,
};
customerPicker(pickers.customer_id, { placeholder: 'Select customer...' });
accountPicker(pickers.deferred_revenue_account_id, { placeholder: 'Select account...', where });
accountPicker(pickers.revenue_account_id, { placeholder: 'Select account...', where });

/**
 * One line of the milestone table. Its properties carry the names of the inputs in the cells, and
 * the amount is decimal text, not cents.
 */
interface MilestoneLine {
  id?: number;
  name?: string;
  amount?: string;
  target_date?: string | null;
}

const milestones = new LineTable<MilestoneLine>({
  container: document.getElementById('revRecMilestonesList')!,
  cells:
    () => html`<td><input class="form-input" name="name" aria-label="Milestone name" maxlength="255" autocomplete="off"></td>
    <td><input class="form-input amount amount-field" name="amount" aria-label="Amount" inputmode="decimal" autocomplete="off"></td>
    <td><input class="form-input" type="date" name="target_date" aria-label="Target date"></td>`,
  onChange: updateMilestoneTotal,
});

/**
 * Set by fill at each opening; null means a new contract. save takes the id and updated_at from
 * it, so it has to hold the contract as it was loaded.
 */
let edited: ContractDetail | null = null;

/** Without an id it is for a new one. A contract is cancelled by a modification, which also drops what was still to come. */
export const openRevRecContractModal = (id?: number): Promise<boolean> => openModal(modalId, id ?? null);

/**
 * Prepares the form for either use. The order matters: first the data and lists, then the fields,
 * and last the displays that are derived from the fields.
 */
async function fill(id: number | null): Promise<void> {
  // The lists are awaited together with the contract because the pickers are set further down, and
  // a select drops a value for which it has no option.
  const [contract] = await Promise.all([
    id === null ? null : request<ContractDetail>('GET', `${revenuePath}/contracts/${id}`),
    accountList.load(),
    customerList.load(),
  ]);
  edited = contract;
  document.getElementById('revRecModalTitle')!.textContent = edited
    ? 'Edit Revenue Contract'
    : 'Create Revenue Contract';
  document.getElementById('revRecSaveBtn')!.textContent = edited ? 'Update Contract' : 'Create Contract';
  fillForm(modal.querySelector('form')!, { ...(edited ?? { start_date: todayLocal() }) });
  // The amount field is written in cents, while the contract carries its value as decimal text.
  writeAmountField(field('revRecContractValue'), edited && parseAmount(edited.contract_value));
  for (const [column, select] of Object.entries(pickers))
    select.value = String(edited?.[column as keyof typeof pickers] ?? '');
  // A disabled fieldset disables every control inside it, so the terms of an existing contract can
  // be read but not changed, and their required marks don't hold up saving. Name, status and
  // description lie outside and stay editable.
  document.querySelector<HTMLFieldSetElement>('#revRecTerms')!.disabled = edited !== null;
  // The status and the hint about modifications make sense for an existing contract only; save
  // sends no status for a new one.
  for (const element of ['revRecStatusField', 'revRecTermsHint'])
    document.getElementById(element)!.classList.toggle('hidden', edited === null);
  // The server's milestone_name becomes name, as the input in the line is called. A new contract
  // passes undefined, so no lines of an earlier contract are handed over.
  milestones.fill(
    edited?.milestones.map(({ milestone_name: name, amount, target_date }) => ({ name, amount, target_date })),
  );
  // Comes last because it reads the method, value, dates and lines written above. Setting them
  // from code fires no input or change event, so nothing else would refresh the help, the sections
  // and the totals.
  updateRevRecMethodHelp();
}

/**
 * Adds a line from outside the form, then reports the change itself. The date is cut to its first
 * ten characters, as a date input takes no time: 2025-03-31T00:00:00Z becomes 2025-03-31.
 */
export function addRevRecMilestone(name = '', amount = '', targetDate = ''): void {
  milestones.append({ name, amount, target_date: targetDate.slice(0, 10) });
  milestones.changed();
}

/** What the chosen method means, and the fields that only it needs. */
function updateRevRecMethodHelp(): void {
  const method = field('revRecMethod').value as ContractMethod | '';
  // While no method is chosen, the empty text is used as it is, since methodTexts has no entry for
  // it.
  document.getElementById('revRecMethodHelp')!.textContent = method && methodTexts[method].help;
  // Lines already entered are hidden, not removed. They come back when the method is chosen again,
  // and save leaves them out for any other method.
  document.getElementById('revRecMilestonesSection')!.classList.toggle('hidden', method !== 'milestone');
  // Milestones are due when they are completed, whenever that is.
  field('revRecEndDate').required = method !== 'milestone';
  showPlan();
}

/** What the terms come to. */
function showPlan(): void {
  // Both displays depend on the contract value, so a change of it has to refresh the two together.
  calculateRevRecPerPeriod();
  updateMilestoneTotal();
}

/**
 * Shows what a straight-line contract brings each month. The line is hidden for other methods and
 * as long as the value or one of the dates is missing.
 */
function calculateRevRecPerPeriod(): void {
  const cents = readAmountField(field('revRecContractValue')) ?? 0;
  const [start, end] = [field('revRecStartDate').value, field('revRecEndDate').value];
  const isKnown = field('revRecMethod').value === 'straight_line' && cents > 0 && start !== '' && end !== '';
  document.getElementById('revRecPerPeriodDisplay')!.classList.toggle('hidden', !isKnown);
  if (!isKnown) return;
  const months = countMonths(start, end);
  // Rounded to the cent for display and not sent anywhere. 12,000.00 over 12 months gives
  // 1,000.00; 10,000.00 gives 833.33, and twelve times that is 9,999.96.
  const perMonth = formatCurrency(centsToDecimal(Math.round(cents / months)));
  document.getElementById('revRecPerPeriodAmount')!.textContent = `${perMonth}/month (${months} months)`;
}

/**
 * Compares the sum of the lines with the contract value. It runs on changes in the milestone table
 * and, through showPlan, on changes of the terms.
 */
function updateMilestoneTotal(): void {
  const total = milestones.sumCents();
  const value = readAmountField(field('revRecContractValue')) ?? 0;
  // Both sides are whole cents, so plain equality is exact. Lines of 4,000.00 and 5,500.00 against
  // a value of 10,000.00 show a difference of 500.00.
  const isBalanced = total === value;
  const comparison = isBalanced ? '(Balanced)' : `(Difference: ${formatMoney(Math.abs(total - value))})`;
  const display = document.getElementById('revRecMilestoneTotalDisplay')!;
  // Without a contract value there is nothing to compare with: the sum stands alone and has no
  // colour.
  display.className = value <= 0 ? '' : isBalanced ? 'text-success' : 'text-danger';
  draw(
    display,
    html`Milestone total: <strong>${formatMoney(total)}</strong>${value > 0 ? ` of ${formatMoney(value)} contract value ${comparison}` : nothing}`,
  );
}

/** Lines without a name or an amount are none. */
function collectMilestones(): object[] {
  // An amount that can't be read counts as 0, which drops its line. What remains gets its amount
  // rewritten as decimal text, and an empty target date becomes null.
  return milestones.read().flatMap(({ name, amount, target_date }) => {
    const cents = parseAmount(amount) ?? 0;
    return name && cents > 0 ? [{ name, amount: centsToDecimal(cents), target_date: target_date || null }] : [];
  });
}

/**
 * The request_key goes along when a contract is created; an update relies on updated_at instead.
 */
async function save(request_key: string): Promise<boolean> {
  const texts = {
    contract_name: field('revRecContractName').value.trim(),
    description: field('revRecDescription').value.trim(),
  };
  if (edited) {
    const { id, updated_at } = edited;
    // None of the terms are in the body, in keeping with the fieldset that is disabled while
    // editing.
    const body = { ...texts, status: field('revRecStatus').value, updated_at };
    // A false answer ends the save there: no notice appears, and the lists aren't told of a
    // change.
    if (!(await sendUnlessChanged(body, (sent) => request('PUT', `${revenuePath}/contracts/${id}`, sent))))
      return false;
    showNotice('Contract updated', 'success');
  } else {
    const value = field('revRecContractValue');
    const cents = readAmountField(value) ?? 0;
    if (cents <= 0) return complainAbout(value, 'Enter what the customer pays');
    const { deferred_revenue_account_id: deferred, revenue_account_id: revenue } = pickers;
    // Compared as text, which works because both pickers hold ids as their option values.
    if (deferred.value === revenue.value)
      return complainAbout(revenue, 'Choose two accounts: revenue moves from the first to the second');
    const method = field('revRecMethod').value;
    // Empty picks and an empty end date are sent as null. For methods other than milestone,
    // spreading false adds nothing, so the body has no milestones property at all.
    await request('POST', `${revenuePath}/contracts`, {
      ...texts,
      ...Object.fromEntries(Object.entries(pickers).map(([column, select]) => [column, Number(select.value) || null])),
      contract_value: centsToDecimal(cents),
      recognition_method: method,
      start_date: field('revRecStartDate').value,
      end_date: field('revRecEndDate').value || null,
      ...(method === 'milestone' && { milestones: collectMilestones() }),
      request_key,
    });
    showNotice('Contract created', 'success');
  }
  // Reached only after the request went through, so what reloads on this signal reads the stored
  // contract.
  await contractsChanged();
  return true;
}
