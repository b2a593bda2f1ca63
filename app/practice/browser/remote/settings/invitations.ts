// Where a company lets its accountant in, who works on another computer.
import { askAndSend } from '../../../../frame/browser/asked-changes.ts';
import { copyText } from '../../../../frame/browser/clipboard.ts';
import { draw, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { readForm } from '../../../../frame/browser/form.ts';
import { choiceField, labelled, textField } from '../../../../frame/browser/form-fields.ts';
import { latest } from '../../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import { accessChanged, onAccessChanged } from '../changes.ts';
import { row, withButton } from './rows.ts';

/**
 * Serves both lists, those waiting and those accepted. accepted_at is null until the accountant
 * has accepted.
 */
interface Invitation {
  id: number;
  accountant_email: string;
  invitation_code: string;
  access_level: string;
  expires_at: string;
  accepted_at: string | null;
}

/**
 * The answer to a new invitation. Its names are written differently from those of Invitation, so
 * the two can't stand in for each other. connectionId and tailscaleIP say where these books can be
 * reached, and both may be null.
 */
interface NewInvitation {
  invitation: { invitationCode: string; accountantEmail: string; expiresAt: string };
  connectionId: string | null;
  tailscaleIP: string | null;
  emailSent: boolean;
}

/**
 * Belongs to one intended invitation, not to one attempt: it is replaced after the server has
 * answered. If a request fails and the user submits again, the same key goes out, which lets the
 * repetition be recognised.
 */
let requestKey = newRequestKey();

// Creating and revoking announce their change through accessChanged() and don't reload the lists
// themselves, so the lists depend on this registration.
onAccessChanged(loadAccountantInvitations);

export async function showInvitations(container: HTMLElement): Promise<void> {
  container.classList.add('stack');
  draw(
    container,
    html`<p class="text-muted">Your accountant works in these books from their own computer. They get a code, and you can end the access at any time.</p>
      <form id="accountantInviteForm" class="stack" novalidate @submit=${createAccountantInvitation}>
        <div class="form-grid">
          ${labelled(
            "Accountant's e-mail",
            html`<input class="form-input" type="email" id="accountantInviteEmail" name="accountantEmail" autocomplete="off">`,
          )}
          ${choiceField(
            'Access level',
            [
              ['full', 'Full Access'],
              ['read_only', 'Read-Only'],
            ],
            { id: 'accountantAccessLevel', name: 'accessLevel' },
          )}
          ${textField('Notes', { id: 'accountantInviteNotes', name: 'notes', wide: true })}
        </div>
        <div class="toolbar"><span class="spacer"></span><button type="submit" class="btn btn-primary">Create invitation</button></div>
      </form>
      <div id="invitationCodeArea" class="hidden"></div>
      <div id="pendingInvitationsList"></div>
      <div id="activeAccountantsList"></div>`,
  );
  // Has to follow the draw, since the load returns at once when pendingInvitationsList isn't on
  // the page.
  await loadAccountantInvitations();
}

/**
 * Checks the fields, sends, shows the code and then has the lists reloaded. There is no catch: a
 * failed request rejects, and the fields and the request key stay as they were.
 */
export async function createAccountantInvitation(event?: Event): Promise<void> {
  event?.preventDefault();
  const form = document.getElementById('accountantInviteForm') as HTMLFormElement;
  const fields = readForm(form);
  // Holds the first complaint that applies, or false if there is none. The pattern asks for one @
  // with something before it and a dot with text on both sides after it, and allows no spaces. It
  // doesn't tell whether the address exists.
  const complaint = !fields.accountantEmail
    ? "Please enter your accountant's email address"
    : !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(fields.accountantEmail)
      ? 'Please enter a valid email address'
      : state.companyId === null && 'Please select a company first';
  if (complaint) {
    showNotice(complaint, 'error');
    return;
  }
  // The names of the inputs become the names in the body: accountantEmail, accessLevel and notes.
  const body = { ...fields, companyId: state.companyId, request_key: requestKey };
  const answer = await request<NewInvitation>('POST', '/api/accountant-access/invite', body);
  // Placed after the await, so only an answered request uses up the key. Renewing it earlier would
  // make a second attempt look like another invitation.
  requestKey = newRequestKey();
  // The access level isn't reset and stays chosen for the next invitation.
  for (const id of ['accountantInviteEmail', 'accountantInviteNotes'])
    (document.getElementById(id) as HTMLInputElement).value = '';
  // Shown before the lists are reloaded, so the code is on the page even if the reload takes long
  // or fails.
  showCode(answer);
  await accessChanged();
  showNotice(
    answer.emailSent
      ? `Invitation email sent to ${answer.invitation.accountantEmail}! The code is also shown below.`
      : 'Invitation created! Share the code below with your accountant.',
    'success',
  );
}

/** The code alone doesn't tell where these books are. */
function showCode({ invitation, connectionId, tailscaleIP }: NewInvitation): void {
  const area = document.getElementById('invitationCodeArea')!;
  // The relay connection goes first, and the Tailscale address is used if there is none. With
  // neither, the connection field is left out and a note says that this computer can't be reached
  // yet.
  const place = connectionId ?? tailscaleIP;
  area.classList.remove('hidden');
  draw(
    area,
    html`<div class="message stack" data-secret>
      <span>For ${invitation.accountantEmail}, until ${formatDateDisplay(invitation.expiresAt)}:</span>
      <div class="form-grid">
        ${place ? copyField('Connection', 'invitationConnection', place) : nothing}
        ${copyField('Invitation code', 'generatedInvitationCode', invitation.invitationCode)}
      </div>
      ${place ? nothing : html`<strong>Nobody can reach this computer yet.</strong><span>Switch on the relay above, or connect this computer to a private network below. Your accountant then also needs the connection that is shown there.</span>`}
    </div>`,
  );
}

/**
 * The button copies the text passed in, not the content of the input. The input is read-only but
 * can still be selected, for copying by hand.
 */
function copyField(label: string, id: string, text: string): TemplateResult {
  return labelled(
    label,
    withButton(
      html`<input class="form-input" id=${id} value=${text} readonly>`,
      html`<button type="button" class="btn" aria-label=${`Copy: ${label}`} @click=${() => copyToClipboard(text)}>Copy</button>`,
    ),
  );
}

export async function loadAccountantInvitations(): Promise<void> {
  const pending = document.getElementById('pendingInvitationsList');
  // Invitations belong to a company, so nothing is asked while none is open.
  if (state.companyId === null || !pending) return;
  const path = `/api/accountant-access/invitations?companyId=${state.companyId}`;
  // A failed read turns into undefined, and both lists then keep what they show.
  const reading = request<{ pending?: Invitation[]; accepted?: Invitation[] }>('GET', path).catch(() => undefined);
  // The element of the pending list serves as the key for latest, although the one answer fills
  // both lists.
  const answer = await latest(pending, reading);
  if (!answer) return;
  displayPendingInvitations(answer.pending ?? []);
  displayActiveAccountants(answer.accepted ?? []);
}

/**
 * Whatever isn't 'full' reads as Read-Only, including the form's own 'read_only'.
 */
const levelOf = ({ access_level: level }: Invitation) => (level === 'full' ? 'Full Access' : 'Read-Only');

/**
 * With nobody waiting, even the heading disappears. Invitations past their date stay, with
 * 'Expired' in place of 'Until', and can still be revoked. The date is compared with this
 * computer's clock, so a wrong clock shows the wrong word.
 */
export function displayPendingInvitations(invitations: readonly Invitation[]): void {
  const place = document.getElementById('pendingInvitationsList');
  if (!place) return;
  draw(
    place,
    invitations.length === 0
      ? nothing
      : html`<h4>Waiting for an answer</h4>${invitations.map((invitation) => {
          const isOver = new Date(invitation.expires_at) < new Date();
          const until = `${isOver ? 'Expired' : 'Until'} ${formatDateDisplay(invitation.expires_at)}`;
          return row(
            invitation.accountant_email,
            html`${levelOf(invitation)} · ${until} · <span data-secret>${invitation.invitation_code}</span>`,
            html`<button type="button" class="btn btn-small" aria-label=${`Revoke the invitation of ${invitation.accountant_email}`}
            @click=${() => revokeAccountantInvitation(invitation.id)}>Revoke</button>`,
          );
        })}`,
  );
}

/**
 * Unlike the list of those waiting, this one says in words that it is empty, so that a company can
 * see that nobody has access.
 */
export function displayActiveAccountants(invitations: readonly Invitation[]): void {
  const place = document.getElementById('activeAccountantsList');
  if (!place) return;
  draw(
    place,
    invitations.length === 0
      ? html`<p class="text-muted">No accountants currently have access to this company</p>`
      : html`<h4>Accountants with access</h4>${invitations.map((invitation) =>
          row(
            `✅ ${invitation.accountant_email}`,
            `Access Level: ${levelOf(invitation)} · Connected: ${formatDateDisplay(invitation.accepted_at)}`,
            html`<button type="button" class="btn btn-small" title="Revoke access"
              aria-label=${`Revoke access of ${invitation.accountant_email}`}
              @click=${() => revokeAccountantAccess(invitation.id)}>🚫 Revoke Access</button>`,
          ),
        )}`,
  );
}

/**
 * Sends the same request as revokeAccountantAccess, since an accepted invitation keeps its id. The
 * two differ in their wording and in what happens to the code on the page.
 */
export async function revokeAccountantInvitation(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Revoke invitation',
    message:
      'Are you sure you want to revoke this invitation? The accountant will no longer be able to use this invitation code.',
    confirmText: 'Revoke',
    danger: true,
    method: 'DELETE',
    path: `/api/accountant-access/invitations/${id}`,
    done: 'Invitation revoked successfully',
  });
  // If the revocation wasn't carried out, the code shown above stays visible.
  if (!isDone) return;
  // Nobody should hand over a code that opens nothing any more. Others stand in the list.
  document.getElementById('invitationCodeArea')?.classList.add('hidden');
  // Also needed for the list, which would otherwise go on offering the revoked invitation.
  await accessChanged();
}

/**
 * The id is that of the accepted invitation, not of the accountant. The area with a new code stays
 * as it is, because that code may be meant for somebody else.
 */
export async function revokeAccountantAccess(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Revoke access',
    message:
      "Are you sure you want to revoke this accountant's access? They will no longer be able to view your books.",
    confirmText: 'Revoke access',
    danger: true,
    method: 'DELETE',
    path: `/api/accountant-access/invitations/${id}`,
    done: 'Accountant access revoked successfully',
  });
  if (isDone) await accessChanged();
}

export async function copyToClipboard(text: string): Promise<void> {
  // copyText reports by its result whether it worked. If it didn't, the user is asked to copy by
  // hand.
  if (await copyText(text)) showNotice('Copied to clipboard!', 'success');
  else showNotice('Failed to copy. Please copy manually.', 'error');
}
