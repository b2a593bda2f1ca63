// A firm asks clients to link their own banks: the client gets a link by mail, and the firm never sees a password.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { workOnce } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, openBooks } from '../../../frame/browser/state.ts';
import type { BankInvitation } from '../../common/bank-feeds.ts';
import { ago } from '../../common/feed-rows.ts';
import { loadFeeds } from './feeds.ts';

/**
 * Null means that no list has been read since the company was opened, and the panel then shows
 * "Loading…". An empty array means that the server has answered and there are none. Code that
 * changes this or isShown calls draw() afterwards, as nothing redraws by itself.
 */
let invitations: BankInvitation[] | null = null;
let isShown = false;
// The list is dropped before the drawing, so that the clients of the former company vanish from an
// open panel at once. isShown stays as it was.
onCompanyChanged(() => {
  invitations = null;
  draw();
});

const panel = () => document.getElementById('bankLinkInvitations');

/** Shows the invitations, or hides them. */
export async function toggleInvites(): Promise<void> {
  // The flag is turned first, because both draw() and loadBankLinkInvitations() go by it. On
  // opening, the panel is drawn twice: at once with the list read before or "Loading…", and again
  // when the answer has come.
  isShown = !isShown;
  document.getElementById('bankInvitesToggle')?.setAttribute('aria-pressed', String(isShown));
  draw();
  if (isShown) await loadBankLinkInvitations();
}

/** Reads the invitations anew, where they are shown. */
export async function loadBankLinkInvitations(): Promise<void> {
  // Callers needn't check whether the panel is open: while it is hidden, no request is sent, and
  // opening it reads the list anyway.
  if (!isShown) return;
  const reading = request<{ invitations: BankInvitation[] }>('POST', '/api/stripe-fc/invitations/list');
  const answer = await latest(loadBankLinkInvitations, reading);
  // Without an answer to use, the list and the drawing stay as they were.
  if (!answer) return;
  invitations = answer.invitations;
  draw();
}

/** Takes over what clients have linked, and tells only of that. */
export async function claimBankLinkInvitations(): Promise<void> {
  // A failure counts as 0 here, so this check ends silently and without reading the feeds again.
  // claimInvites() lets the same failure through to its caller.
  const count = await claim().catch(() => 0);
  if (count === 0) return;
  showNotice(`${count} new bank account${count > 1 ? 's' : ''} added from client bank links!`, 'success');
  await loadFeeds();
}

/**
 * Behind the "Check for new" button, so it reports back even if nothing came. The claim has to be
 * finished before the two lists are read, or they could lack what it adds. If it fails, neither
 * the notice nor the reading happens.
 */
export async function claimInvites(): Promise<void> {
  await claim();
  showNotice('Checked for newly connected client accounts.', 'success');
  await Promise.all([loadFeeds(), loadBankLinkInvitations()]);
}

export async function cancelBankLinkInvitation(id: unknown): Promise<void> {
  const isDone = await askAndSend({
    title: 'Cancel the invitation',
    message: 'Cancel this invitation? The client will no longer be able to use the link.',
    confirmText: 'Cancel the invitation',
    cancelText: 'Keep it',
    danger: true,
    method: 'POST',
    path: '/api/stripe-fc/invitations/cancel',
    body: { invitation_id: id },
    done: 'Invitation cancelled',
  });
  // The list is read again only after a cancellation that went through; otherwise the rows stay as
  // drawn.
  if (isDone) await loadBankLinkInvitations();
}

export const inviteClient = (): Promise<boolean> => openModal('bankLinkInviteModal');

async function claim(): Promise<number> {
  // Noted before the request, as the user may open other books while it runs. If 2 accounts were
  // added for the books just left, the answer is 0, and claimBankLinkInvitations() announces
  // nothing in the wrong company.
  const books = openBooks();
  const { accounts_added: count } = await request<{ accounts_added: number }>(
    'POST',
    '/api/stripe-fc/invitations/claim',
  );
  // What came for other books waits in their list.
  return books === openBooks() ? count : 0;
}

function draw(): void {
  const place = panel();
  // Hiding empties the place instead of covering it, so the buttons of a hidden panel are gone
  // from the page too. Pages without the place are passed over.
  if (place) drawInPlace(place, isShown ? invitationPanel() : nothing);
}

function invitationPanel(): TemplateResult {
  // The button is taken from the event right away, since the browser clears currentTarget once the
  // event has been handled.
  const check = ({ currentTarget }: Event) => workOnce(currentTarget as HTMLElement, claimInvites);
  return html`<section class="stack" aria-label="Client bank invitations">
    <div class="toolbar"><h2>Client bank invitations</h2><span class="spacer"></span>
      <button type="button" class="btn btn-small btn-quiet writes" @click=${check}>${icon('repeat')}Check for new</button>
      <button type="button" class="btn btn-small writes" @click=${inviteClient}>${icon('mail')}Invite a client</button></div>
    ${invitations ? invitationList(invitations) : html`<p class="text-muted">Loading…</p>`}</section>`;
}

function invitationList(list: readonly BankInvitation[]): TemplateResult {
  if (list.length === 0)
    return html`<p class="text-muted">No invitations sent yet. Send one and your client connects their own bank — you never
      handle their login.</p>`;
  return html`<div class="table-wrap"><table class="table"><tbody>${list.map((invitation) => {
    const { id, email = 'Client', client_email: client = email, status = 'sent', created_at: sent } = invitation;
    return html`<tr><td class="clip fills" title=${client}>${client}</td>
      <td class="date text-muted">${status}${sent ? ` · ${ago(sent)}` : nothing}</td>
      <td class="row-actions"><button type="button" class="row-button delete writes" title="Cancel" aria-label="Cancel the invitation of ${client}"
        @click=${() => cancelBankLinkInvitation(id)}>${icon('close')}</button></td></tr>`;
  })}</tbody></table></div>`;
}

const modal = mountModal({
  id: 'bankLinkInviteModal',
  title: 'Invite a client to connect their bank',
  subtitle: 'They get a secure link and connect their own bank. You never see their banking login.',
  size: 'small',
  body: html`<div class="stack">
    <label class="field"><span>Client email</span><input class="form-input" id="bankLinkClientEmail" name="client_email" type="email"></label>
    <label class="field"><span>Client name (optional)</span><input class="form-input" id="bankLinkClientName" name="client_name"></label>
    <label class="field"><span>Add a note (optional)</span><textarea class="form-textarea" id="bankLinkCustomMessage"
      name="custom_message" rows="3"></textarea></label></div>`,
  saveText: 'Send invitation',
  // The same form serves each opening, so it is emptied lest the entries for one client go to the
  // next. Using modal here is fine, as this runs on opening, when the constant has long been set.
  onOpen: () => modal.querySelector('form')!.reset(),
  save: sendBankLinkInvitation,
});

async function sendBankLinkInvitation(requestKey: string) {
  const fields = readForm(modal);
  const address = modal.querySelector<HTMLInputElement>('#bankLinkClientEmail')!;
  if (!fields.client_email) return complainAbout(address, 'A client email is required.');
  // A rough check of the form only: one @, no blanks, and after the @ a dot with something on both
  // sides. A domain like "localhost" is refused. Nothing is sent until both checks are passed.
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(fields.client_email))
    return complainAbout(address, 'Please enter a valid email address');
  await request('POST', '/api/stripe-fc/invitations/create', { ...fields, request_key: requestKey });
  showNotice(`Invitation sent to ${fields.client_email}.`, 'success');
  // toggleInvites() would hide a panel that is open, so it is called only for a hidden one, where
  // it also reads the list. Either way the new invitation comes from the server and isn't added by
  // hand.
  if (!isShown) await toggleInvites();
  else await loadBankLinkInvitations();
}
