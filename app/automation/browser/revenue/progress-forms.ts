// What no calendar knows: how far the work is, and which milestones are reached.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { ListedObligation, Milestone } from '../../common/revenue/contracts.ts';
import { contractsChanged } from '../changes.ts';
import { contractPath, revenuePath } from './open-contract.ts';

/**
 * Percentage and amount exclude each other: typing in one empties the other, so 40 % followed by
 * an amount leaves the amount alone. The two handlers cannot set each other off, because a value
 * set by a script fires no input event.
 */
const clear = (id: string) => () => {
  field(id).value = '';
};

const progressModal = mountModal({
  id: 'revRecProgressModal',
  title: 'Report progress',
  subtitle: ' ',
  size: 'small',
  body: html`<p id="progressSoFar"></p>
    <div class="form-grid">
      <label class="field"><span>Done by now, %</span><input class="form-input amount" type="number" id="progressPercent" min="0" max="100"
        step="0.01" @input=${clear('progressAmount')}></label>
      <label class="field"><span>Or earned by now</span><input class="form-input amount amount-field" id="progressAmount" inputmode="decimal"
        autocomplete="off" @input=${clear('progressPercent')}></label>
      <label class="field"><span>As of</span><input class="form-input" type="date" id="progressDate" required></label>
    </div>
    <p class="field-hint">Say what has been earned in all. The difference to what is known becomes revenue, also when it is less.</p>`,
  // Opening starts from blank entries, so that a figure typed for one obligation is never sent for
  // the next.
  onOpen: (obligation: ListedObligation) => {
    // Remembered for save(), which is not given the obligation.
    reported = obligation;
    const [earned, allocated] = [obligation.earned_amount, obligation.allocated_amount].map(formatCurrency);
    progressModal.querySelector('.modal-subtitle')!.textContent = obligation.name;
    document.getElementById('progressSoFar')!.textContent = `${earned} of ${allocated} are earned so far.`;
    field('progressPercent').value = '';
    writeAmountField(field('progressAmount'), null);
    // Today is both the proposed date and the latest one the field accepts.
    field('progressDate').value = field('progressDate').max = todayLocal();
  },
  // Sends the total reached so far, not the increase. The key received here goes along in the body
  // unchanged.
  async save(request_key) {
    const percent = field('progressPercent');
    const cents = readAmountField(field('progressAmount'));
    // Zero is a valid report: the text "0" is not empty, and an amount of 0 cents is not null.
    if (percent.value === '' && cents === null) return complainAbout(percent, 'Enter a percentage or an amount');
    // The body carries either `percent` or `amount`, never both. Typing 40 sends the percentage
    // "40"; with that field empty the amount is sent as a decimal text, and the check above
    // guarantees that it is there.
    const earned = percent.value === '' ? { amount: centsToDecimal(cents!) } : { percent: percent.value };
    const body = { obligation_id: reported!.id, date: field('progressDate').value, ...earned, request_key };
    const { message } = await request<{ message: string }>('POST', `${contractPath()}/progress`, body);
    showNotice(message, 'success');
    await contractsChanged();
  },
});

/**
 * Set when the dialog opens and read when it is saved. It can be declared below the dialog because
 * those callbacks run later.
 */
let reported: ListedObligation | null = null;

export const openProgressForm = (obligation: ListedObligation): Promise<boolean> =>
  openModal('revRecProgressModal', obligation);

/**
 * Unlike progress, a completion is addressed by the milestone's own id and does not need the open
 * contract.
 */
const milestoneModal = mountModal({
  id: 'revRecMilestoneModal',
  title: 'Complete milestone',
  subtitle: ' ',
  size: 'small',
  body: html`<label class="field"><span>Completed on</span><input class="form-input" type="date" id="milestoneDate" required></label>
    <p class="field-hint">Its amount is revenue from that day on.</p>`,
  saveText: 'Complete',
  // Keeps the milestone for save() and proposes today, which is also the latest day allowed.
  onOpen: (milestone: Milestone) => {
    completed = milestone;
    milestoneModal.querySelector('.modal-subtitle')!.textContent = milestone.milestone_name;
    field('milestoneDate').value = field('milestoneDate').max = todayLocal();
  },
  async save() {
    const body = { completed_date: field('milestoneDate').value };
    await request('POST', `${revenuePath}/milestones/${completed!.id}/complete`, body);
    showNotice('Milestone completed', 'success');
    // Brings the obligations dialog behind this one up to date, where the Complete button gives
    // way to the date.
    await contractsChanged();
  },
});

/**
 * The milestone in the dialog, null until it is opened for the first time.
 */
let completed: Milestone | null = null;

export const openCompletionForm = (milestone: Milestone): Promise<boolean> =>
  openModal('revRecMilestoneModal', milestone);
