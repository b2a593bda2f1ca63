// One request: what is asked for and by whom, who has approved it, what became of the money, and what can be done next.

import { finalStatuses, type TransferStatus } from '../../../banking/common/bank-transfers.ts';
import { DocumentDialog } from '../../../documents/browser/document-dialog.ts';
import { type DocumentAction, factList } from '../../../documents/browser/document-view.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { appPrompt, confirmDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite, state } from '../../../frame/browser/state.ts';
import { booksChanged } from '../../../ledger/browser/journal/closed-year.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import type { RequestActivity, RequestApproval, RequestDetail, RequestMessage } from '../../common/requests.ts';
import { onRequestPartsChanged } from '../changes.ts';
import { getTamrixPriorityBadge, getTamrixStatusBadge } from './badges.ts';
import { renderTamrixPayToBlock } from './pay-to.ts';
import { requestsPath, tellRequestsChanged, updateRequestStatus } from './request-actions.ts';
import { filesTemplate } from './request-files.ts';
import { findZelleAccounts } from './zelle-accounts.ts';

/**
 * Shows one payment request in a dialog and offers the steps that its state allows. The dialog's
 * read fetches the detail and adds canSendZelle; viewTemplate draws the body from it, while
 * actionsOf and moreOf choose the buttons. The small tests isOpen, isInBooks and isPayable serve
 * texts and buttons alike, which keeps the two in agreement. Once shown, followTransfer asks about
 * a linked transfer and opens the request anew if something changed.
 */
interface Shown extends RequestDetail {
  /** The bank accounts that the request could be paid from by Zelle. */
  canSendZelle: boolean;
}

const view = new DocumentDialog<Shown>({
  id: 'tamrixDetailModal',
  title: 'Payment request',
  async read(id) {
    const detail = await request<RequestDetail>('GET', `${requestsPath}/${id}`);
    const { pay_to_zelle_email: email, pay_to_zelle_phone: phone } = detail.request;
    // The accounts are looked up only if the request can still be paid and the payee has a Zelle
    // email or phone. Otherwise the list is empty and canSendZelle false, without a further
    // request.
    const accounts = isPayable(detail) && (email || phone) ? await findZelleAccounts() : [];
    return { ...detail, canSendZelle: accounts.length > 0 };
  },
  name: ({ request: shown }) => html`${shown.title} ${getTamrixStatusBadge(shown.status)}`,
  body: viewTemplate,
  actions: actionsOf,
  more: moreOf,
  // Not awaited, so the dialog doesn't wait for the answer about the transfer.
  onShown: (detail) => void followTransfer(detail),
});

export const openTamrixDetail = (id: number): Promise<void> => view.open(id);
// Registered once when the module loads. A change to the parts of a request, such as a payee saved
// as a vendor, reads the whole request again.
onRequestPartsChanged((id) => openTamrixDetail(id));
export const closeTamrixDetailModal = (): Promise<boolean> => view.close();

/**
 * These statuses still await a decision, so the request can be approved, rejected or asked about.
 */
const isOpen = ({ request: { status } }: RequestDetail) =>
  ['pending', 'awaiting_approval', 'needs_info'].includes(status);
/**
 * The entry's id decides, not the status: a request can be paid and still have no transaction.
 */
const isInBooks = ({ request: { transaction_id: id } }: RequestDetail) => id !== null;
/**
 * Needs both: no entry in the books and no closing status. A request in "needs_info" without a
 * transaction is payable; an approved one with transaction 12 is not.
 */
const isPayable = (detail: RequestDetail) =>
  !isInBooks(detail) && !['paid', 'rejected', 'cancelled'].includes(detail.request.status);

function viewTemplate(detail: Shown): Content {
  const { request: shown, missing_approvals: missing } = detail;
  const { submitted_by_name: name, submitted_by_email: email, transaction_id: entryId } = shown;
  return html`<dl class="figures">${figure('Amount', formatCurrency(shown.amount))}</dl>
    ${
      missing.length > 0 && isPayable(detail)
        ? html`<div class="message">Still to be approved by ${missing.join(', ')} before money can be sent.</div>`
        : ''
    }
    ${
      shown.status === 'paid' && !isInBooks(detail)
        ? html`<div class="message message-warning">Not in the books yet. Use "Record Payment", unless the payment was entered elsewhere.</div>`
        : ''
    }
    <div class="document-columns">
      ${factList([
        ['Number', shown.request_number],
        ['From', name],
        ['Email', email],
        ['Submitted', formatDateDisplay(shown.created_at.slice(0, 10))],
      ])}
      ${factList([
        ['Due', shown.due_date && formatDateDisplay(shown.due_date)],
        ['Priority', getTamrixPriorityBadge(shown.priority)],
        ['Category', shown.category],
        ['Vendor', shown.vendor_name],
        ['Account', shown.account_name],
        [
          'In the books',
          entryId !== null &&
            html`<button type="button" class="btn-link" @click=${view.leaveFor(() => editTransaction(entryId))}>Transaction #${entryId}</button>`,
        ],
      ])}</div>
    ${shown.description && html`<div class="lines">${shown.description}</div>`}
    <div class="document-columns">${renderTamrixPayToBlock(shown)}${approvalList(detail.approvals, missing)}</div>${filesTemplate(detail)}
    ${messageList(detail)}${activityList(detail.activity)}`;
}

/**
 * Words for a single approval. approvalList shows a status that is not listed here as it is.
 */
const decisions: Record<string, string> = { pending: 'Waiting', approved: 'Approved', rejected: 'Rejected' };

/**
 * An approval can be out of date: if Ann's says "approved" but the missing approvals still name
 * Ann, her line reads "To approve again". Approvals are matched to the missing ones by name.
 */
function approvalList(approvals: readonly RequestApproval[], missing: readonly string[]): Content {
  if (approvals.length === 0) return '';
  return html`<section><h3>Approvals</h3><dl class="facts">${approvals.map((approval) => {
    const { approver_name: name, status, notes, is_required: isRequired } = approval;
    const isOutdated = status === 'approved' && missing.includes(name ?? '');
    const word = isOutdated ? 'To approve again' : (decisions[status] ?? status);
    return html`<div><dt>${name ?? 'Somebody who left'}</dt><dd>${word}${isRequired ? '' : ' (optional)'}${notes ? `: ${notes}` : ''}</dd></div>`;
  })}</dl></section>`;
}

function messageList({ request: { id }, messages }: RequestDetail): Content {
  const send = (event: KeyboardEvent) => {
    // Ctrl+Enter or Cmd+Enter sends. Enter alone keeps its usual meaning in a textarea and starts
    // a new line.
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void sendTamrixMessage(id);
  };
  return html`<section><h3>Messages</h3>${messages.map(messageTemplate)}
    <div class="field writes"><label class="field-label" for="tamrixDetailMessageInput">Colleagues read this. To ask the submitter, use "Needs Info".</label>
      <div class="with-button"><textarea class="form-textarea" id="tamrixDetailMessageInput" rows="1" @keydown=${send}></textarea>
        <button type="button" class="btn" @click=${() => sendTamrixMessage(id)}>${icon('chat')}Send</button></div></div></section>`;
}

/**
 * One formatter for messages and history; undefined takes the locale of the browser.
 */
const moment = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

function messageTemplate({ sender_name: name, created_at: at, message }: RequestMessage): Content {
  // filter drops an empty name before joining, so a message without a sender shows its time alone,
  // with no stray dot in front.
  return html`<div class="tamrix-message"><small class="text-muted">${[name, moment.format(new Date(at))].filter(Boolean).join(' · ')}</small>
    <div class="lines">${message}</div></div>`;
}

/**
 * The name in brackets is added only if the details don't contain it: "Approved by Ann" stays as
 * it is, "Approved" becomes "Approved (Ann)". Entries without details get the name too.
 */
function activityList(activity: readonly RequestActivity[]): Content {
  return html`<section><h3>History</h3><dl class="facts">${activity.map(
    ({ created_at: at, performed_by_name: name, details }) =>
      html`<div><dt>${moment.format(new Date(at))}</dt><dd>${details}${name && !details?.includes(name) ? html` <span class="text-muted">(${name})</span>` : ''}</dd></div>`,
  )}</dl></section>`;
}

/**
 * Called by the button and by the keyboard shortcut. A message of blanks only is dropped without a
 * word.
 */
export async function sendTamrixMessage(id: number): Promise<void> {
  const box = field('tamrixDetailMessageInput');
  const message = box.value.trim();
  if (!message) return;
  try {
    await request('POST', `${requestsPath}/${id}/messages`, { message });
  } catch (error) {
    // Returning here leaves the text in the box, so nobody has to type it again after a failure.
    showFailure(error, 'Error sending message: ');
    return;
  }
  box.value = '';
  // Opening the request again reads it from the server, which brings the new message into the
  // list.
  await openTamrixDetail(id);
}

/** An approver whose role only reads decides all the same. */
const isNamed = ({ approvals }: RequestDetail) =>
  approvals.some((approval) => approval.approver_user_id === state.user?.id);

/**
 * Picks the main buttons from status, role and missing approvals. An entry whose condition fails
 * stays in the list as false, which the return type allows for.
 */
function actionsOf(detail: Shown): (DocumentAction | false | null)[] {
  const { id, status, terms_version: version } = detail.request;
  const decides = mayWrite() || isNamed(detail);
  // Can hold even when the status is "approved" already, namely when the user's own approval is
  // among the missing ones. Approve and Reject then show although isOpen is false.
  const isWaitingForMe = detail.missing_approvals.includes(state.user?.username ?? '') && isPayable(detail);
  // Paying by Zelle is held back from a user whose own approval is missing, even if the request as
  // a whole counts as approved.
  const isApproved = status === 'approved' && !isWaitingForMe;
  // Sends the version of the terms shown in this dialog along with the decision. view.thenClose
  // wraps the call into what the button runs.
  const set = (next: string) => view.thenClose(() => updateRequestStatus(id, next, '', version));
  // An approved or paid request without an entry gets "Record Payment" as a main button. For
  // requests still open, moreOf offers it.
  const records = !isInBooks(detail) && (status === 'approved' || status === 'paid');
  return [
    isOpen(detail) && { text: 'Needs Info', icon: 'help', run: () => askForInfo(detail) },
    decides &&
      (isOpen(detail) || isWaitingForMe) && { text: 'Reject', icon: 'close', reads: true, run: set('rejected') },
    decides &&
      (isOpen(detail) || isWaitingForMe) && {
        text: 'Approve',
        icon: 'done',
        look: 'btn-primary',
        reads: true,
        run: set('approved'),
      },
    ['rejected', 'cancelled'].includes(status) && { text: 'Reopen', icon: 'undo', run: set('pending') },
    records &&
      ({
        text: 'Record Payment',
        icon: 'reconcile',
        look: isApproved && detail.canSendZelle ? '' : isWaitingForMe ? '' : 'btn-primary',
        run: () => openConvert(id),
      } as DocumentAction),
    isApproved &&
      detail.canSendZelle && {
        text: 'Pay by Zelle',
        icon: 'payment',
        look: 'btn-primary',
        // The Zelle dialog is loaded at the click, so opening a request doesn't need its code.
        run: async () => (await import('./zelle-payment.ts')).openTamrixZelleConfirm(detail.request),
      },
  ];
}

/**
 * The less frequent steps. "Record Payment" is here only for a payable request that is not
 * approved, so it never stands in both lists: "pending" gets it here, "approved" and "paid" get it
 * from actionsOf.
 */
function moreOf(detail: Shown): DocumentAction[] {
  const { id, status } = detail.request;
  const isUnpaid = isPayable(detail);
  const items: (DocumentAction | false)[] = [
    {
      text: 'Edit',
      icon: 'edit',
      run: view.leaveFor(async () => (await import('./request-form.ts')).editTamrixRequest(detail.request)),
    },
    isUnpaid && { text: 'Mark Paid', icon: 'done', run: () => confirmMarkPaidWithoutJournal(id) },
    isUnpaid && status !== 'approved' && { text: 'Record Payment', icon: 'reconcile', run: () => openConvert(id) },
    isUnpaid && {
      text: 'Cancel request',
      icon: 'void',
      run: view.thenClose(() => updateRequestStatus(id, 'cancelled')),
    },
    {
      text: 'Delete',
      icon: 'delete',
      run: view.thenClose(async () => {
        const isGone = await deleteRecord(
          `${requestsPath}/${id}`,
          'request',
          'Delete this payment request, with its messages and files?',
        );
        // The desk and its count are refreshed only if the record was really deleted; the same
        // answer goes back to view.thenClose.
        if (isGone) await tellRequestsChanged();
        return isGone;
      }),
    },
  ];
  // Takes out the entries whose condition failed, leaving real actions only.
  return items.filter((item) => item !== false);
}

/**
 * Needs no leaveFor around it, because openConvertModal closes the detail dialog itself before it
 * opens its own.
 */
const openConvert = async (id: number) => (await import('./record-payment.ts')).openConvertModal(id);

async function askForInfo({ request: { id } }: RequestDetail): Promise<void> {
  const question = 'What does the submitter have to tell you? They get it by e-mail.';
  const notes = await appPrompt(question, '', { title: 'Needs Info', okLabel: 'Ask', multiline: true });
  // Null means the question was cancelled, and nothing is sent. An empty answer is not null, so it
  // still sets "needs_info", with empty notes.
  if (notes !== null && (await updateRequestStatus(id, 'needs_info', notes.trim()))) await view.close();
}

/**
 * Sets the status without making a transaction. The request then counts as paid but not in the
 * books, so the dialog warns about that and goes on offering "Record Payment".
 */
export async function confirmMarkPaidWithoutJournal(id: number): Promise<void> {
  const message = [
    'Mark this request as paid WITHOUT creating a journal entry?',
    'This is only correct if you already recorded the payment in your books elsewhere (e.g. you entered the check manually in a register, or the payment came in via a different workflow).',
    'If you have NOT recorded the payment yet, click Cancel and use "Record Payment" instead — that one writes the journal entry for you.',
    'Continue with Mark Paid (no entry)?',
  ];
  const paragraphs = html`<span class="lines">${message.join('\n\n')}</span>`;
  if (!(await confirmDialog({ title: 'Mark Paid', message: paragraphs, confirmText: 'Mark Paid' }))) return;
  // The note goes out with the status, to say why there is no entry. If the update throws, the
  // dialog stays open.
  await updateRequestStatus(id, 'paid', 'Marked paid without journal entry (recorded externally)');
  await view.close();
}

/** Nobody tells the server what became of a transfer: it asks when the request opens. */
async function followTransfer(detail: Shown): Promise<void> {
  const { request: shown, transfer } = detail;
  if (!transfer || !mayWrite() || transfer.status === 'unclear') return;
  // What arrived at once may not be in the books yet, if the server stopped right then.
  if (finalStatuses.includes(transfer.status) && shown.status === 'paid') return;
  // A transfer that failed or came back has its outcome already, so there is nothing to ask.
  if (transfer.status === 'failed' || transfer.status === 'returned') return;
  const path = `/api/bank-transfers/${transfer.id}/check-status`;
  // A failed check counts as no answer and ends quietly below: nobody asked for it, and the
  // request is on show anyway.
  const now = await request<TransferStatus>('POST', path, {}).catch(() => null);
  // The same status on a paid request means no news. A changed status, or a request not yet paid,
  // goes on to the refresh.
  if (!now || (now.status === transfer.status && shown.status === 'paid')) return;
  if (now.status === 'failed' || now.status === 'returned') {
    const what = now.status === 'failed' ? 'failed' : 'came back';
    const sentence = `The Zelle payment of ${formatCurrency(transfer.amount)} ${what}. The request is open again.`;
    showNotice(sentence, 'warning', null, 15_000);
    // Failed or returned money may alter the books too, so their listeners get the answer as well
    // as the desk.
    booksChanged(now);
  }
  await tellRequestsChanged();
  // Compares the object itself, not the id: while the answers were awaited, the user may have
  // opened another request, reloaded this one or closed the dialog. None of these should be
  // overridden by a late answer.
  if (view.shown === detail && view.isOpen()) await view.open(shown.id);
}
