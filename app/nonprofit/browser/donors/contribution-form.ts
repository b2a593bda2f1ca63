// A gift of money, which is posted, or of goods, which are described only.
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, fillForm, readForm } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import {
  fillTrackingFields,
  readTrackingFields,
  trackingFields,
} from '../../../ledger/browser/dimensions/dimension-pickers.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { givingChanged } from '../changes.ts';
import { donorPicker } from './member-list.ts';

const id = 'contributionModal';
/**
 * Names this form's tracking fields when they are drawn, filled and read, so all three calls need
 * the same value. The pickers also remember their last choice under it.
 */
const prefix = 'contribution';

/**
 * Mounted once when the module loads and used again for each opening. The hooks use form and
 * fieldOf, which are declared further down, so they can only run after the module has finished
 * loading.
 */
const modal = mountModal({
  id,
  title: 'Record a Contribution',
  body: html`<div class="form-grid">
      <label class="field"><span>Donor</span><select class="form-select" name="donor_id" required></select></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" name="contribution_date" required></label>
      <label class="checkbox wide"><input type="checkbox" name="is_noncash" @change=${showParts}> These are goods, not money</label>
      <label class="field of-money"><span>Amount</span><input class="form-input amount-field" name="amount"></label>
      <label class="field of-money"><span>Deposit to</span><select class="form-select" name="deposit_account_id"></select></label>
      <label class="field of-money"><span>Contribution income account</span><select class="form-select" name="income_account_id"></select></label>
      <label class="field wide of-goods"><span>What was given</span>
        <input class="form-input" name="noncash_description" placeholder="Twelve folding tables"></label>
      <label class="field"><span>Memo</span><input class="form-input" name="memo"></label>
    </div>
    <div class="of-money">${trackingFields(prefix)}</div>
    <label class="checkbox"><input type="checkbox" name="is_quid_pro_quo" @change=${showParts}> The donor received goods or services in return</label>
    <div class="form-grid of-return">
      <label class="field"><span>What the donor received</span><input class="form-input" name="goods_services_description"></label>
      <label class="field"><span>Its fair market value</span><input class="form-input amount-field" name="goods_services_fmv"></label>
    </div>`,
  // The form is filled before showParts, which reads the checkboxes to decide what is visible. The
  // donor is preset only when the caller names one.
  async onOpen(donorId?: number) {
    fillForm(form(), { donor_id: donorId, contribution_date: todayLocal() });
    showParts();
    await fillTrackingFields(prefix);
  },
  // Checks the form, posts it and tells the other views. Money needs an amount above zero and
  // goods need a description; the first lack is reported at its own field and nothing is sent.
  async save(request_key) {
    // The two fields about a return are taken out of the rest, since they are sent below only
    // under a condition.
    const { is_quid_pro_quo, goods_services_description, ...fields } = readForm(form());
    // An empty amount counts as 0, so it fails the check for money in the same way as a typed
    // zero.
    const centsIn = (name: string) => readAmountField(fieldOf(name)) ?? 0;
    if (fields.is_noncash ? !fields.noncash_description : centsIn('amount') <= 0)
      return fields.is_noncash
        ? complainAbout(fieldOf('noncash_description'), 'Describe what was given')
        : complainAbout(fieldOf('amount'), 'Enter an amount greater than zero');
    // The amount has to follow the spread, to replace the text read from the form. Hidden fields
    // keep what was typed, so they are neutralised here: 250 entered before ticking goods is sent
    // as 0, and the return's description and value go as null and 0 when that box isn't ticked.
    const saved = await saveToBooks('POST', '/api/contributions', {
      ...fields,
      amount: fields.is_noncash ? 0 : centsToDecimal(centsIn('amount')),
      is_quid_pro_quo,
      goods_services_description: is_quid_pro_quo ? goods_services_description : null,
      goods_services_fmv: is_quid_pro_quo ? centsToDecimal(centsIn('goods_services_fmv')) : 0,
      ...readTrackingFields(prefix),
      request_key,
    });
    // Returning false tells the dialog that nothing was saved, and neither the notice nor the
    // refresh follows.
    if (!saved) return false;
    showNotice('Contribution recorded', 'success');
    return givingChanged();
  },
});

const form = () => modal.querySelector('form')!;
/**
 * The name must belong to a field in the body above. The exclamation mark only quiets the type
 * check, so a misspelt name fails where the result is used.
 */
const fieldOf = (name: string) => form().querySelector<HTMLInputElement>(`[name="${name}"]`)!;
const selectOf = (name: string) => form().querySelector<HTMLSelectElement>(`select[name="${name}"]`)!;

// The pickers attach to selects inside the mounted form, so these calls have to stay below
// mountModal and the lookups.
donorPicker(selectOf('donor_id'));
// Money may go to a bank account or wait in undeposited funds; other accounts aren't offered.
accountPicker(selectOf('deposit_account_id'), {
  where: (account) => account.is_bank_account === true || account.system_account_type === 'undeposited_funds',
  placeholder: 'Select Bank Account...',
  remembers: prefix,
});
// Has a memory key of its own, so that the last income account doesn't overwrite the last deposit
// account.
accountPicker(selectOf('income_account_id'), {
  where: ({ account_type: type }) => type === 'Income' || type === 'Other Income',
  placeholder: 'Select Income Account...',
  remembers: `${prefix}-income`,
});

/**
 * Shows the fields that fit the two checkboxes, which work independently: goods swap with money,
 * while the part about a return can go with either. It only hides, and clears nothing.
 */
function showParts(): void {
  const isGoods = fieldOf('is_noncash').checked;
  // Loops over all matches, because the money part is spread over several fields and the tracking
  // block.
  const show = (part: string, isShown: boolean) => {
    for (const element of form().querySelectorAll(`.of-${part}`)) element.classList.toggle('hidden', !isShown);
  };
  show('money', !isGoods);
  show('goods', isGoods);
  show('return', fieldOf('is_quid_pro_quo').checked);
}

export const openContributionModal = (donorId?: number): Promise<boolean> => openModal(id, donorId);
export const submitContribution = (): Promise<boolean> => saveModal(id);
