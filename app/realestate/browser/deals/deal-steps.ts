// A deal's way to the commission check, and back where a step was wrong.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { amountField, dateField, pickerField } from '../../../frame/browser/form-fields.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { pickOperatingAccount } from '../../../law/browser/trust/operating-account.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { DealStep, ListedDeal, ReceivedCommission } from '../../common/deals.ts';
import { realEstateChanged } from '../changes.ts';
import '../help-tips.ts';
import { splitBox } from './split-box.ts';

/**
 * Shared by the closing and the receipt modal. Each sets it in onOpen, and take builds the path
 * from it, so take must not be called before one of them was opened.
 */
let dealId = 0;

/**
 * Posts one step of the deal in dealId; the step's name is the last part of the path. The answer
 * can be empty when nothing was posted, so both callers check it before they report success.
 */
const take = <Answer extends DealStep>(step: string, body: object, request_key: string) =>
  saveToBooks<Answer>('POST', `/api/realestate/deals/${dealId}/${step}`, { ...body, request_key });

const closing = mountModal({
  id: 'reCloseModal',
  title: html`Close Deal <span id="reClNumber"></span>`,
  body: html`<p class="field-hint">Closing posts the commission journal: gross to income and receivable, the agent's and referrer's shares to Commissions Payable.<span data-help-tip="re-closing-je"></span></p>
    <div id="reClSplit"></div><div class="form-grid">${dateField('Closing date', { id: 'reClDate' })}</div>`,
  saveText: 'Close & Post',
  // The split is the one that came with the listed deal. It isn't worked out again here, so the
  // deal passed in has to be a current one.
  onOpen(deal: ListedDeal) {
    dealId = deal.id;
    document.getElementById('reClNumber')!.textContent = deal.deal_number;
    draw(document.getElementById('reClSplit')!, splitBox(deal.split));
    field('reClDate').value = todayLocal();
  },
  async save(requestKey) {
    // A date field that was cleared counts as today, so a closing date is sent in either case.
    const closed = await take('close', { closed_date: field('reClDate').value || todayLocal() }, requestKey);
    if (!closed) return false;
    showNotice(`Deal closed — commission journal posted (JE #${closed.transaction_id})`, 'success');
    void realEstateChanged();
  },
});
activateHelpTips(closing);

mountModal({
  id: 'reReceiveModal',
  title: 'Receive Commission Check',
  body: html`${pickerField('Deposit to', { id: 'reRcAccount', required: true })}
    <div class="form-grid">${dateField('Date', { id: 'reRcDate' })}${amountField('Amount', { id: 'reRcAmount', placeholder: 'Blank = gross commission' })}</div>`,
  saveText: 'Record Receipt',
  // Needs only the deal's id. The accounts are loaded before anything is set, and the amount is
  // emptied so that nothing remains from the deal that was opened before.
  async onOpen(id: number) {
    await accountList.load();
    dealId = id;
    field('reRcDate').value = todayLocal();
    writeAmountField(field('reRcAmount'), null);
  },
  async save(requestKey) {
    // Null and 0 differ here. A blank field gives null and is sent as null, which the placeholder
    // explains as the gross commission; a typed 4500 is read as 450000 cents and sent as a decimal
    // amount.
    const cents = readAmountField(field('reRcAmount'));
    const body = {
      ...{ deposit_account_id: field('reRcAccount').value, receipt_date: field('reRcDate').value || todayLocal() },
      amount: cents === null ? null : centsToDecimal(cents),
    };
    const received = await take<ReceivedCommission>('receive-commission', body, requestKey);
    if (!received) return false;
    // What is still open after the check: above 0 it was too small, below 0 too large. With a
    // commission of 9000 and a check of 8950, 50 is open and the notice says 50 less; with a check
    // of 9020 it is -20, and says 20 more.
    const { commission_open: open } = received;
    const difference = `${formatCurrency(Math.abs(open))} ${open > 0 ? 'less' : 'more'} than the commission`;
    showNotice(
      open === 0
        ? 'Commission receipt recorded'
        : `Commission receipt recorded — ${difference}. Settle the difference once it is final.`,
      'success',
    );
    void realEstateChanged();
  },
});
pickOperatingAccount('reRcAccount');

export const reOpenCloseDeal = (deal: ListedDeal): Promise<boolean> => openModal('reCloseModal', deal);
export const reOpenReceive = (id: number): Promise<boolean> => openModal('reReceiveModal', id);

/** For a check that was less or more than the commission, when that is final. */
export async function reSettleDifference({ id, deal_number, commission_open: open }: ListedDeal): Promise<void> {
  // The sign only chooses between the two messages, so the amount is shown without it. A
  // difference of 0 would get the wording for a check that was too large; the deals list offers
  // this step only when something is open.
  const amount = formatCurrency(Math.abs(open));
  const isDone = await askAndSend({
    title: 'Settle the difference',
    message:
      open > 0
        ? `The check for ${deal_number} was ${amount} less than the commission. The rest won't be expected any more, and lowers the commission income.`
        : `The check for ${deal_number} was ${amount} more than the commission. That becomes commission income, too.`,
    confirmText: 'Settle',
    method: 'POST',
    path: `/api/realestate/deals/${id}/settle-difference`,
    body: { request_key: newRequestKey() },
    send: toBooks('create'),
    done: 'Difference settled',
  });
  // Without a confirmed and posted settlement nothing has changed, so nobody is told to read
  // again.
  if (isDone) await realEstateChanged();
}

/**
 * What reopening would undo next: the journal entry to be voided, and the words with which the
 * user is asked and told.
 */
interface StepBack {
  /**
   * Can be null only for the closing, whose id is passed on unchecked. The other two are returned
   * only after a check.
   */
  entryId: number | null;
  title: string;
  message: string;
  confirmText: string;
  done: string;
}

/**
 * Looks for the latest step that was posted, in the reverse of the order in which they are taken:
 * difference, receipt, closing. A deal with closing 41, receipt 57 and no settled difference gives
 * 57; once that is taken back, the next call gives 41.
 */
function lastStepOf(deal: ListedDeal): StepBack {
  const { deal_number, difference_transaction_id, commission_received_transaction_id: receiptId } = deal;
  // Has to come before the receipt. A deal with a settled difference has a receipt as well, and
  // asking for that first would take the receipt away from under its settlement.
  if (difference_transaction_id !== null)
    return {
      ...{ entryId: difference_transaction_id, title: 'Take the settled difference back', confirmText: 'Take back' },
      message: `What the check for ${deal_number} was less or more than the commission is open again then. Reopen the deal once more to take the receipt back, too.`,
      done: 'The difference is open again',
    };
  if (receiptId !== null)
    return {
      ...{ entryId: receiptId, title: 'Take the receipt back', confirmText: 'Take back' },
      message: `The commission of ${deal_number} counts as not received then. Reopen it once more to take the closing back, too.`,
      done: 'Receipt taken back',
    };
  // Reached when neither a difference nor a receipt is posted, so that only the closing is left to
  // be undone.
  return {
    ...{ entryId: deal.closing_transaction_id, title: 'Reopen deal', confirmText: 'Reopen' },
    message: `The commission of ${deal_number} is taken out of the books, and the deal can be corrected.`,
    done: 'Deal reopened',
  };
}

/** Takes the last step back. */
export async function reReopenDeal(deal: ListedDeal): Promise<void> {
  // The entry's id is taken out, and the remaining properties are just those that askAndSend wants
  // as words. The id is sent along too, so the request names the very entry that the user was
  // asked about, and not merely the deal.
  const { entryId, ...words } = lastStepOf(deal);
  const isDone = await askAndSend({
    ...words,
    method: 'POST',
    path: `/api/realestate/deals/${deal.id}/reopen`,
    body: { transaction_id: entryId, request_key: newRequestKey() },
    send: toBooks('void', entryId),
  });
  if (isDone) await realEstateChanged();
}

/**
 * Asks and sends by itself, without askAndSend, because the answer carries a hint that belongs in
 * the notice. If the user declines, nothing is sent.
 */
export async function reFallThrough(id: number): Promise<void> {
  const message =
    'Mark this deal as fell through? If earnest money is held in trust, refund it from the Escrow & Deposits tab afterward.';
  if (!(await confirmDialog({ title: 'Fell through', message, confirmText: 'Mark as fell through' }))) return;
  const { hint } = await request<{ hint: string | null }>('POST', `/api/realestate/deals/${id}/fall-through`, {
    request_key: newRequestKey(),
  });
  // The hint may be null. It is filtered out then, so that the notice ends without a dangling
  // dash.
  showNotice(['Deal marked fell through', hint].filter(Boolean).join(' — '), 'warning');
  await realEstateChanged();
}
