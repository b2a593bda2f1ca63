// Registrations that wait for a person: each becomes a new customer, or joins one who is on file.
import { addStyles, draw, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { whileShown } from '../../../frame/browser/view.ts';
import { partiesChanged } from '../../../parties/browser/party-changes.ts';
import { customerKind } from '../../../parties/common/party-kinds.ts';
import { viewCustomerDetail } from '../../../receivables/browser/customers/customer.ts';
import {
  nameFields,
  REG_STANDARD_FIELDS,
  type Registration,
  type RegistrationPortal,
} from '../../common/registration.ts';
import { registrationsChanged } from './changes.ts';
import styles from './review.css' with { type: 'text' };

addStyles(styles);

const rereadMs = 30_000;
/**
 * One handle for the whole module, so that a new load can cancel the reread an earlier one has
 * planned.
 */
let rereading: ReturnType<typeof setTimeout> | undefined;

/**
 * Draws the filter and the empty list only if they aren't on the page yet. Coming back to the tab
 * therefore keeps the chosen status, while the registrations are read anew each time.
 */
export async function show(pane: HTMLElement): Promise<void> {
  if (!document.getElementById('regSubmissionsList'))
    draw(
      pane,
      html`<div class="filters"><select class="form-select" id="regStatusFilter" aria-label="Status" @change=${regLoadSubmissions}>
          <option value="pending">To review</option><option value="approved">New customers</option>
          <option value="merged">Added to customers</option><option value="rejected">Rejected</option>
          <option value="all">All</option></select></div>
        <div id="regSubmissionsList"></div>`,
    );
  await regLoadSubmissions();
}

/**
 * Serves the first showing, a change of the filter and the timed reread alike. It takes the status
 * from the select at each run, so a reread follows whatever is chosen by then. Without the list on
 * the page it ends at once and plans no further reread.
 */
export async function regLoadSubmissions(): Promise<void> {
  const list = document.getElementById('regSubmissionsList');
  if (!list) return;
  const status = document.querySelector<HTMLSelectElement>('#regStatusFilter')!.value;
  // Both requests run side by side, because a row needs its portal for the name and the labels.
  const answer = await latest(
    list,
    Promise.all([
      request<{ submissions: Registration[] }>('GET', `/api/registration-submissions?status=${status}`),
      request<{ portals: RegistrationPortal[] }>('GET', '/api/registration-portals'),
    ]),
  );
  // Without an answer from latest, this run neither draws nor touches the timer.
  if (!answer) return;
  const [{ submissions }, { portals }] = answer;
  drawInPlace(
    list,
    submissions.length > 0 ? submissions.map((each) => rowOf(each, portals)) : nothingHere(status === 'pending'),
  );
  // While people register in the next room, nobody wants to press a button for each of them.
  clearTimeout(rereading);
  // A single timeout, set again after each drawing, counts its 30 seconds from the finished
  // answer, so slow requests don't pile up. Clearing the old one first keeps a change of the
  // filter from starting a second chain beside it.
  rereading = setTimeout(whileShown('registrationPortals', regLoadSubmissions), rereadMs);
}

const nothingHere = (isPending: boolean): TemplateResult =>
  isPending
    ? html`<div class="empty-state">${icon('people', 'icon-large')}<strong>Nothing waiting for review.</strong>
        <p>New registrations show up here as they come in. Use <b>Check now</b> to look right away.</p></div>`
    : html`<p class="text-muted">No registrations in this view.</p>`;

/**
 * The portal may be missing from the list. The heading then leaves out its name, and the answers
 * fall back on the standard labels.
 */
function rowOf(registration: Registration, portals: readonly RegistrationPortal[]): TemplateResult {
  const { id, display_name: name, answers, submitted_at } = registration;
  const portal = portals.find((each) => each.id === registration.portal_id);
  const moment = new Date(submitted_at).toLocaleString('en-US', { dateStyle: 'medium', timeStyle: 'short' });
  return html`<article class="registration" data-id=${id}>
    <header><strong>${name}</strong>${portal ? html`<small>${portal.name}</small>` : nothing}<small>${moment}</small></header>
    <dl>${shownAnswers(name, answers, portal).map(
      ({ label, text }) => html`<div><dt>${label}</dt><dd>${text}</dd></div>`,
    )}</dl>
    <div class="toolbar">${actionsOf(registration)}</div></article>`;
}

/** In the order of the form, without the names that the heading says. */
function shownAnswers(name: string, answers: Registration['answers'], portal: RegistrationPortal | undefined) {
  // The form's own fields come before the standard ones, and the two steps below rely on that
  // order: for the labels and for the sequence of the answers.
  const fields = [...(portal?.fields ?? []), ...REG_STANDARD_FIELDS].map(({ key, label }) => [key, label] as const);
  // A Map keeps the last value given for a key. Reversed, the form's own label comes last and
  // wins: 'Parent or guardian' for contact_name replaces the standard label.
  const labels = new Map(fields.toReversed());
  // A Set keeps the first place of a key, so duplicates don't move. Answers whose key is in
  // neither list follow at the end instead of getting lost.
  const keys = new Set([...fields.map(([key]) => key), ...Object.keys(answers)]);
  return [...keys].flatMap((key) => {
    const text = answers[key];
    // Empty answers are dropped. Under the heading 'Ana Reyes' a name field with 'Ana' is dropped
    // too, but one with a name the heading lacks stays.
    if (!text || (nameFields.includes(key) && name.includes(text))) return [];
    return [{ label: labels.get(key) ?? 'Former field', text }];
  });
}

/**
 * The status decides the buttons: a rejected registration can be restored, a pending one rejected,
 * added to a match or made a customer, and any other only leads to its customer. The handlers that
 * change something on the server are wrapped in once.
 */
function actionsOf({ id, status, display_name: name, matches, customer_id }: Registration): unknown {
  if (status === 'rejected')
    return html`<button type="button" class="btn writes" aria-label="Restore ${name}" @click=${once(() => regRestore(id))}>Restore</button>`;
  // Approved and merged registrations both end here. An empty customer_id means there is no
  // customer left to open.
  if (status !== 'pending')
    return customer_id
      ? html`<button type="button" class="btn btn-quiet" aria-label="Open customer ${name}"
          @click=${() => regOpenCustomer(customer_id)}>${icon('customer')}Open customer</button>`
      : html`<span class="text-muted">The customer was deleted</span>`;
  // Each match gets its own button. Its email and phone are written out only when there are
  // several, since two customers called Ana Reyes would otherwise look alike; a single match has
  // them in the title.
  return html`<button type="button" class="btn btn-quiet writes" aria-label="Reject ${name}" @click=${once(() => regReject(id))}>Reject</button>
    ${matches.map((match) => {
      const contact = [match.email, match.phone].filter(Boolean).join(' · ');
      return html`<button type="button" class="btn writes" title=${contact || nothing} aria-label="Add ${name} to customer ${match.customer_name}, ${contact}"
        @click=${once(() => regApprove(id, match.id))}>Add to ${match.customer_name}${
          matches.length > 1 && contact ? html` <small>${contact}</small>` : nothing
        }</button>`;
    })}
    <button type="button" class="btn writes" aria-label="Create customer ${name}" @click=${once(() => regApprove(id))}>${icon('add')}Create customer</button>`;
}

/**
 * With a customer's id the registration joins that customer, without one the server creates a new
 * customer. The notice and the announcements wait for the server's answer, so a failed request
 * claims no success.
 */
export async function regApprove(id: number, mergeIntoCustomerId?: number): Promise<void> {
  const body = mergeIntoCustomerId ? { merge_into_customer_id: mergeIntoCustomerId } : {};
  await request('POST', `/api/registration-submissions/${id}/approve`, body);
  showNotice(mergeIntoCustomerId ? 'Added to the existing customer.' : 'Customer created.', 'success');
  // Approving touches customers as well as registrations, so both are announced; rejecting and
  // restoring announce registrations alone.
  await Promise.all([partiesChanged(customerKind), registrationsChanged()]);
}

async function regReject(id: number): Promise<void> {
  await request('POST', `/api/registration-submissions/${id}/reject`);
  showNotice('Registration rejected. You find it under "Rejected".', 'success');
  await registrationsChanged();
}

async function regRestore(id: number): Promise<void> {
  await request('POST', `/api/registration-submissions/${id}/restore`);
  showNotice('Registration waits for review again.', 'success');
  await registrationsChanged();
}

/**
 * Promise.resolve gives callers a promise whether or not viewCustomerDetail returns one.
 */
export const regOpenCustomer = (customerId: number): Promise<unknown> =>
  Promise.resolve(viewCustomerDetail(customerId));
