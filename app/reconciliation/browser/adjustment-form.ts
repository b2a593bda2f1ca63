// The form for a charge or interest that the statement shows and the books don't have.
import { html } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { readAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { LastUsedAccounts } from '../../frame/browser/inputs/last-used-accounts.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { mountModal, openModal, saveModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { RequestError } from '../../frame/browser/request.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import { type AdjustmentType, adjustmentTypes } from '../common/adjustment-types.ts';
import { chooseUsualAccount, isOffsetAccount, postAdjustment } from './adjustments.ts';
import { reconciling, tellFailure } from './session-state.ts';

/**
 * Lets the user record a charge or interest during a reconciliation. Opening needs a session and
 * an account in the shared reconciling state; fill then empties the fields, loads the accounts and
 * has updateAdjustmentDefaults propose an account and a description for the kind. save checks the
 * amount and the account, posts them through postAdjustment and answers true only once that went
 * through. wasSaved carries this success to the closing handler, which moves the focus.
 */
const modalId = 'reconciliationAdjustmentModal';

mountModal({
  id: modalId,
  title: 'Charge or interest',
  subtitle: 'Recorded in the books and ticked at once',
  body: html`<div class="form-grid">
      <label class="field"><span>Kind</span><select class="form-select" id="adjustmentType" @change=${updateAdjustmentDefaults}>
        ${Object.entries(adjustmentTypes).map(([type, { label }]) => html`<option value=${type}>${label}</option>`)}</select></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="adjustmentDate" required></label>
      <label class="field"><span>Amount</span><input class="form-input amount amount-field" id="adjustmentAmount"
        inputmode="decimal" autocomplete="off" autofocus></label>
    </div>
    <div class="field"><label class="field-label" for="adjustmentAccount">Account</label><select id="adjustmentAccount"></select></div>
    <label class="field"><span>Description</span>
      <input class="form-input" id="adjustmentDescription" maxlength="500" autocomplete="off"></label>`,
  saveText: 'Add',
  onOpen: fill,
  save,
  onClose: () => {
    // Enter then completes the session, rather than press the button that has opened the form.
    if (wasSaved) document.querySelector<HTMLElement>('#reconciliationWorkspace .content-title')?.focus();
  },
});
/**
 * These lookups need the markup given to mountModal above, so they can't move ahead of it.
 */
const account = document.getElementById('adjustmentAccount') as HTMLSelectElement;
const description = field('adjustmentDescription');
// Without a type both income and expense accounts are offered, so the user may go against the
// usual choice, which chooseUsualAccount narrows to the kind.
accountPicker(account, { where: isOffsetAccount() });

/**
 * Set at the end of a successful save and cleared by fill, so that cancelling after an earlier
 * success doesn't move the focus.
 */
let wasSaved = false;

export async function openReconciliationAdjustment(): Promise<void> {
  // Both are checked because save and postAdjustment read them later without asking again.
  if (reconciling.session && reconciling.account) await openModal(modalId);
  else showNotice('No active reconciliation session.', 'error');
}

export const saveReconciliationAdjustment = (): Promise<boolean> => saveModal(modalId);

async function fill(): Promise<void> {
  wasSaved = false;
  field('adjustmentType').value = 'fee';
  // A date input takes only yyyy-mm-dd, so '2024-03-31T00:00:00' is cut to '2024-03-31'.
  field('adjustmentDate').value = reconciling.session?.statementDate?.slice(0, 10) ?? '';
  field('adjustmentAmount').value = '';
  description.value = '';
  // Has to finish first: the defaults are chosen from the accounts that accountList holds by then.
  await accountList.load();
  updateAdjustmentDefaults();
}

/** The account and the words that are usual for the kind. What the user has typed stays. */
function updateAdjustmentDefaults(): void {
  const type = chosenType();
  chooseUsualAccount(account, type);
  // The earlier kind isn't known here, so the text is compared with the usual ones of all kinds.
  // An untouched default is replaced when the kind changes; one changed character makes it the
  // user's own.
  const usualTexts = Object.values(adjustmentTypes).map((each): string => each.description);
  if (description.value.trim() === '' || usualTexts.includes(description.value))
    description.value = adjustmentTypes[type].description;
}

async function save(requestKey: string): Promise<boolean> {
  const amount = field('adjustmentAmount');
  const cents = readAmountField(amount);
  // The amount is judged first, and null, 0 or -500 cents all send the complaint to it. Past this
  // line cents is a positive number, which the conversion below relies on.
  const missing = cents === null || cents <= 0 ? amount : account.value === '' ? account : null;
  if (missing) return complainAbout(missing, 'Please fill in all required fields.');
  try {
    const posted = await postAdjustment({
      sessionId: reconciling.session!.sessionId,
      adjustmentType: chosenType(),
      transactionDate: field('adjustmentDate').value,
      amount: centsToDecimal(cents!),
      description: description.value.trim() || 'Bank adjustment',
      offsetAccountId: account.value,
      request_key: requestKey,
    });
    // Null means that a closed year was left closed, so no failure is told and nothing is
    // remembered.
    if (!posted) return false;
  } catch (error) {
    // An error that carries a saved record is handed on to the caller instead of being told here
    // as a failure to add.
    if (error instanceof RequestError && error.body?.savedRecord) throw error;
    // A message about the lock date gets empty prefixes, so it isn't introduced as a failure to
    // add.
    const isLocked = error instanceof Error && /lock date/i.test(error.message);
    tellFailure(error, isLocked ? ['', ''] : ['Failed to add adjustment: ', 'Error adding adjustment: ']);
    return false;
  }
  // Stored under the same key that chooseUsualAccount reads, so this kind starts with this account
  // next time.
  LastUsedAccounts.remember(adjustmentTypes[chosenType()].accountName, account.value);
  showNotice('Adjustment added and marked as pending.', 'success');
  wasSaved = true;
  return true;
}

const chosenType = () => field('adjustmentType').value as AdjustmentType;
