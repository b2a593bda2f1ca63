// Asks which account pays for a trip, and records its expense.
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { Trip } from '../../common/mileage.ts';

const modalId = 'mileageExpenseModal';
/** Whoever drove may also be owed the money, or have put it into the business. */
const payingTypes = ['Bank', 'Credit Card', 'Line of Credit', 'Other Current Liability', 'Equity'];

// The trip given to openTripExpenseModal arrives in fill as the modal opens, and save later works
// with what fill has kept.
mountModal({
  id: modalId,
  title: 'Create expense',
  size: 'small',
  body: html`<p id="mileageExpenseTrip"></p>
    <div class="field"><label class="field-label" for="mileageExpenseAccount">Paid from</label>
      <select id="mileageExpenseAccount"></select></div>
    <label class="field"><span>Paid on</span><input class="form-input" type="date" id="mileageExpenseDate" required></label>`,
  saveText: 'Create expense',
  onOpen: fill,
  save,
});

/**
 * The select is part of the modal's body, so it exists only after mountModal.
 */
const account = document.getElementById('mileageExpenseAccount') as HTMLSelectElement;
accountPicker(account, {
  remembers: 'mileageExpense',
  placeholder: 'Select account...',
  // An account that doesn't say whether it is active is offered as well, since only an explicit
  // false rules it out. A trust account is left out even when its type is Bank.
  where: ({ account_type: type, is_active: isActive, is_trust_account: holdsTrust }) =>
    isActive !== false && !holdsTrust && payingTypes.includes(type),
});

/**
 * Has no value until fill has run, and save reads its id. Each opening replaces it.
 */
let trip: Trip;

export function openTripExpenseModal(ofTrip: Trip): Promise<boolean> {
  return openModal(modalId, ofTrip);
}

async function fill(ofTrip: Trip): Promise<void> {
  trip = ofTrip;
  const { trip_date: date, distance, deductible_amount: amount } = trip;
  // Number drops trailing zeros, so a distance of '12.50' reads as 12.5 miles.
  document.getElementById('mileageExpenseTrip')!.textContent =
    `${formatCurrency(amount)} for ${Number(distance)} miles on ${formatDateDisplay(date)}`;
  // Payment is proposed for today, not for the day of the trip, which the sentence above the
  // fields shows.
  field('mileageExpenseDate').value = todayLocal();
  account.value = '';
}

async function save(requestKey: string): Promise<boolean> {
  // The select isn't marked as required, so it is checked here. Number('') is 0, and an empty
  // choice would otherwise be sent as account 0.
  if (!account.value) return complainAbout(account, 'Choose the account that pays');
  // The amount shown in the modal is not part of the request, which carries the trip's id, the
  // account, the day and the key.
  const saved = await saveToBooks<{ message: string; reopenedYears: ReopenedYear[] }>(
    'POST',
    `/api/mileage/${trip.id}/create-expense`,
    {
      payment_account_id: Number(account.value),
      payment_date: field('mileageExpenseDate').value,
      request_key: requestKey,
    },
  );
  // False reports that nothing was recorded. The success notice is skipped.
  if (!saved) return false;
  showNotice(saved.message, 'success');
  return true;
}
