// The bank account for clients' money, and the earnest money that goes in and out of it.
import { html } from '../../../frame/browser/draw.ts';
import { field, selectOf } from '../../../frame/browser/form.ts';
import { amountField, dateField, pickerField, textField } from '../../../frame/browser/form-fields.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { accountList, customerList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { activeAccount, chooseAccount } from '../../../law/browser/trust/active-account.ts';
import { pickOperatingAccount } from '../../../law/browser/trust/operating-account.ts';
import type { TrustPosted } from '../../../law/common/trust.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { realEstateChanged } from '../changes.ts';
import '../help-tips.ts';

/**
 * Turns a bank account into a trust account. The handlers may use setup although it is assigned
 * only when mountModal returns, since they run later, on opening and saving.
 */
const setup = mountModal({
  id: 'reTrustModal',
  title: 'Set Up Escrow / Deposit Trust Account',
  body: html`<p class="field-hint">Pick the bank account that holds client money (earnest deposits, security deposits). It becomes a trust account, with the matching liability.<span data-help-tip="re-escrow-account"></span></p>
    ${pickerField('Bank account', { id: 'reTsAccount', hint: 'Only bank accounts that hold no client money yet. Create one in Chart of Accounts first.' })}
    <div class="form-grid">${textField('State (2-letter, optional)', { id: 'reTsState', placeholder: 'TX' })}</div>`,
  saveText: 'Flag as Trust Account',
  async onOpen() {
    await accountList.load();
    setup.querySelector('form')!.reset();
  },
  async save() {
    // Checked here because the picker isn't marked as required. False tells the modal that nothing
    // was saved.
    if (!field('reTsAccount').value) {
      showNotice('Select a bank account', 'error');
      return false;
    }
    // An empty state is sent as null. The id for the steps below is taken from the answer, where
    // it is a number, and not from the field, which holds text.
    const { account_id } = await request<{ account_id: number }>('POST', '/api/trust/accounts', {
      ...{ account_id: field('reTsAccount').value, trust_regulatory_state: field('reTsState').value.trim() || null },
    });
    showNotice('Escrow account ready', 'success');
    // The loaded accounts still show this one as an ordinary bank account. They are dropped before
    // the change is announced, so that whoever reads the list again then gets the new state.
    accountList.invalidate();
    // Makes the new account the chosen one, also ahead of the announcement, so that what is drawn
    // again can already go by it.
    chooseAccount(account_id);
    void realEstateChanged();
  },
});
pickOperatingAccount('reTsAccount');
activateHelpTips(setup);

/**
 * The two words are also the last part of the path that save posts to, so they can't be renamed
 * freely.
 */
type Way = 'deposit' | 'refund';
/**
 * Kept outside the modal's handlers because save is given only the request key. Each opening sets
 * it anew.
 */
let way: Way = 'deposit';

/** Money that comes in for a buyer, or goes back to a client. */
const escrow = mountModal({
  id: 'reEscrowModal',
  title: html`<span id="reEmTitle"></span>`,
  body: html`<p class="field-hint" id="reEmHint">Returns held funds to the client — e.g. earnest money on a deal that fell through.</p>
    ${pickerField('Buyer / client', { id: 'reEmCustomer' })}
    <div class="form-grid">${amountField('Amount', { id: 'reEmAmount', required: true })}${dateField('Date', { id: 'reEmDate' })}
      ${textField('Reference / check #', { id: 'reEmRef' })}${textField('Memo', { id: 'reEmMemo', placeholder: 'EMD — 123 Main St' })}</div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="reEmSave"></button>`,
  // One modal serves both ways, so title, button and visible fields are set at each opening. The
  // customers are loaded first; until they are there, way keeps its former value.
  async onOpen(asked: Way) {
    await customerList.load();
    way = asked;
    const isDeposit = way === 'deposit';
    // Has to come before the date is set, as a reset would empty it again. It also clears what was
    // entered for the other way.
    escrow.querySelector('form')!.reset();
    document.getElementById('reEmTitle')!.textContent = isDeposit ? 'Deposit Earnest Money' : 'Refund from Escrow';
    document.getElementById('reEmSave')!.textContent = isDeposit ? 'Record Deposit' : 'Record Refund';
    document.getElementById('reEmHint')!.classList.toggle('hidden', isDeposit);
    // Hides the whole field with its label, not just the input. A refund has no memo, and save
    // reads it only for a deposit.
    field('reEmMemo').closest('.field')!.classList.toggle('hidden', !isDeposit);
    field('reEmDate').value = todayLocal();
  },
  async save(request_key) {
    const isDeposit = way === 'deposit';
    const customer_id = field('reEmCustomer').value;
    // A blank amount counts as 0, so that one comparison turns away blank, zero and negative
    // amounts alike.
    const cents = readAmountField(field('reEmAmount')) ?? 0;
    if (!customer_id || cents <= 0) {
      // A missing client is named first, and the amount only once a client is chosen. With neither
      // entered, a deposit asks for the buyer and a refund for the client.
      showNotice(customer_id ? 'Enter an amount' : isDeposit ? 'Select the buyer' : 'Select the client', 'error');
      return false;
    }
    // The one field serves both ways: it goes out as the reference number of a deposit or as the
    // check number of a refund, and as null if it is blank.
    const reference = field('reEmRef').value.trim() || null;
    // The trust account is asked for at the time of saving, not of opening, so it is the one that
    // is active now. The amount goes out as a decimal, made from whole cents.
    const posted = await saveToBooks<TrustPosted>('POST', `/api/trust/${way}`, {
      ...{ trust_account_id: await activeAccount(), customer_id, amount: centsToDecimal(cents), request_key },
      entry_date: field('reEmDate').value || todayLocal(),
      ...(isDeposit
        ? {
            reference_number: reference,
            source_of_funds: 'Earnest money',
            memo: field('reEmMemo').value.trim() || null,
          }
        : { check_number: reference }),
    });
    // Nothing was posted, so there is no balance to report and nothing to read again.
    if (!posted) return false;
    // The client's balance comes with the answer and isn't added up here, so it covers their other
    // entries too.
    const balance = formatCurrency(posted.client_trust_balance);
    showNotice(
      isDeposit ? `Earnest money in escrow — ${balance} held` : `Refunded — remaining balance ${balance}`,
      'success',
    );
    void realEstateChanged();
  },
});
customerPicker(selectOf('reEmCustomer'), { placeholder: 'Select the client' });

/**
 * These open the modals by id. For the escrow modal the second argument reaches onOpen as the way,
 * which is all that tells a deposit from a refund.
 */
export const reOpenTrustSetup = (): Promise<boolean> => openModal('reTrustModal');
export const reOpenEmdDeposit = (): Promise<boolean> => openModal('reEscrowModal', 'deposit');
export const reOpenEmdRefund = (): Promise<boolean> => openModal('reEscrowModal', 'refund');
