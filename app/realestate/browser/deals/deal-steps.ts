// A deal's way to the commission check, and back where a step was wrong.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { amountField, dateField, pickerField } from '../../../frame/browser/form-fields.ts';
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
import type { ListedDeal } from '../../common/deals.ts';
import { realEstateChanged } from '../changes.ts';
import '../help-tips.ts';
import { splitBox } from './split-box.ts';

let dealId = 0;

const take = (step: string, body: object, request_key: string) =>
  saveToBooks<any>('POST', `/api/realestate/deals/${dealId}/${step}`, { ...body, request_key });

const closing = mountModal({
  id: 'reCloseModal',
  title: html`Close Deal <span id="reClNumber"></span>`,
  body: html`<p class="field-hint">Closing posts the commission journal: gross to income and receivable, the agent's and referrer's shares to Commissions Payable.<span data-help-tip="re-closing-je"></span></p>
    <div id="reClSplit"></div><div class="form-grid">${dateField('Closing date', { id: 'reClDate' })}</div>`,
  saveText: 'Close & Post',
  onOpen(deal: ListedDeal) {
    dealId = deal.id;
    document.getElementById('reClNumber')!.textContent = deal.deal_number;
    draw(document.getElementById('reClSplit')!, splitBox(deal.split));
    field('reClDate').value = todayLocal();
  },
  async save(requestKey) {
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
  async onOpen(id: number) {
    await accountList.load();
    dealId = id;
    field('reRcDate').value = todayLocal();
    writeAmountField(field('reRcAmount'), null);
  },
  async save(requestKey) {
    const cents = readAmountField(field('reRcAmount'));
    const body = {
      ...{ deposit_account_id: field('reRcAccount').value, receipt_date: field('reRcDate').value || todayLocal() },
      amount: cents === null ? null : centsToDecimal(cents),
    };
    if (!(await take('receive-commission', body, requestKey))) return false;
    showNotice('Commission receipt recorded', 'success');
    void realEstateChanged();
  },
});
pickOperatingAccount('reRcAccount');

export const reOpenCloseDeal = (deal: ListedDeal): Promise<boolean> => openModal('reCloseModal', deal);
export const reOpenReceive = (id: number): Promise<boolean> => openModal('reReceiveModal', id);

/** Takes back the receipt, or the closing where there is none. */
export async function reReopenDeal(deal: ListedDeal): Promise<void> {
  const entryId = deal.commission_received_transaction_id ?? deal.closing_transaction_id;
  const isReceived = deal.commission_received_transaction_id !== null;
  const isDone = await askAndSend({
    title: isReceived ? 'Take the receipt back' : 'Reopen deal',
    message: isReceived
      ? `The commission of ${deal.deal_number} counts as not received then. Reopen it once more to take the closing back, too.`
      : `The commission of ${deal.deal_number} is taken out of the books, and the deal can be corrected.`,
    confirmText: isReceived ? 'Take back' : 'Reopen',
    method: 'POST',
    path: `/api/realestate/deals/${deal.id}/reopen`,
    body: { request_key: newRequestKey() },
    send: toBooks('void', entryId!),
    done: isReceived ? 'Receipt taken back' : 'Deal reopened',
  });
  if (isDone) await realEstateChanged();
}

export async function reFallThrough(id: number): Promise<void> {
  const message =
    'Mark this deal as fell through? If earnest money is held in trust, refund it from the Escrow & Deposits tab afterward.';
  if (!(await confirmDialog({ title: 'Fell through', message, confirmText: 'Mark as fell through' }))) return;
  const { hint } = await request<{ hint: string | null }>('POST', `/api/realestate/deals/${id}/fall-through`, {
    request_key: newRequestKey(),
  });
  showNotice(['Deal marked fell through', hint].filter(Boolean).join(' — '), 'warning');
  await realEstateChanged();
}
