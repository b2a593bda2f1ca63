// A gift that arrives by itself.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { methodNames } from '../../common/church.ts';
import { givingChanged } from '../changes.ts';
import { memberList, memberPicker } from '../donors/member-list.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { activeFunds, bankPicker, fundOptions, loadCaches, selectField } from './church-lists.ts';
import { chOpenMember } from './member-form.ts';

/** Cash seldom comes by itself. */
const methods = ['check', 'online', 'ach', 'card', 'cash', 'other'] as const;

/**
 * Opens the form, with a member already chosen if an id is given. The lists are loaded first
 * because the options for funds are drawn from them straight away.
 */
export async function chOpenGift(memberId: number | null = null): Promise<void> {
  await loadCaches();
  // A gift needs a giver, so a church without members is led to the member form instead.
  if (memberList.current().length === 0) {
    showNotice('Add the member first.', 'error');
    return chOpenMember();
  }
  // The first active fund is preselected. Where there is none, fundOptions gets undefined, falls
  // back to null and marks nothing as selected.
  const body = html`<p class="vx-hint">For gifts between Sundays — an online gift, a mailed check, a year-end stock sale deposit.
      Sunday offerings go through <strong>Count an Offering</strong>.</p>
    <div class="form-grid">
      <label class="field"><span>Member</span><select class="form-select" id="chGfMember" required></select></label>
      <label class="field"><span>Fund</span>
        <select class="form-select" id="chGfFund" required>${fundOptions(activeFunds()[0]?.id)}</select></label>
      <label class="field"><span>Amount</span><input class="form-input amount-field" id="chGfAmount" required></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="chGfDate" required value=${todayLocal()}></label>
      <label class="field"><span>Method</span><select class="form-select" id="chGfMethod">
        ${methods.map((method) => html`<option value=${method}>${methodNames[method]}</option>`)}</select></label>
      <label class="field"><span>Check / reference #</span><input class="form-input" id="chGfRef" maxlength="100"></label>
      <label class="field"><span>Deposit to</span><select class="form-select" id="chGfBank" required></select></label>
      <label class="field"><span>Memo</span><input class="form-input" id="chGfMemo"></label>
    </div>`;
  const foot = html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Record Gift</button>`;
  // The promise is kept and awaited only at the end. The lines in between look up fields of the
  // dialog, so these must be on the page as soon as openModal returns.
  const opening = vxUi.openModal('Record a Gift', body, foot, false, chSubmitGift);
  memberPicker(selectField('chGfMember'));
  bankPicker(selectField('chGfBank'));
  // The select is drawn without options, and a value takes hold only when an option for it exists.
  // This therefore has to come after memberPicker.
  if (memberId !== null) selectField('chGfMember').value = String(memberId);
  await opening;
}

/**
 * Posts the gift and returns whether it was recorded. The key comes from the dialog and travels
 * with the request. Optional fields left empty go as null, and an amount field without an amount
 * goes as zero.
 */
async function chSubmitGift(request_key: string): Promise<boolean> {
  const saved = await saveToBooks('POST', '/api/church/gifts', {
    request_key,
    donor_id: vxUi.val('chGfMember'),
    fund_id: vxUi.val('chGfFund'),
    amount: centsToDecimal(readAmountField(field('chGfAmount')) ?? 0),
    gift_date: vxUi.val('chGfDate'),
    method: vxUi.val('chGfMethod'),
    check_number: vxUi.val('chGfRef') || null,
    deposit_account_id: vxUi.val('chGfBank'),
    memo: vxUi.val('chGfMemo') || null,
  });
  // Without a saved gift there is neither a notice nor an announcement, so no screen reloads for
  // nothing.
  if (!saved) return false;
  showNotice('Gift recorded', 'success');
  // Brings the fund totals and the open tab of the workspace up to date.
  await givingChanged();
  return true;
}
