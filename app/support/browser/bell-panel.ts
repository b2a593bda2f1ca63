// What the bell opens: the user's tickets with support's answers, and what is new in the program.

import { supportServiceUrl } from '../../frame/browser/branding.ts';
import { ask } from '../../frame/browser/dialogs.ts';
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { writeToSupport } from '../../frame/browser/health/service-notices.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { onSignedOut, state } from '../../frame/browser/state.ts';
import type { ProductUpdate } from '../common/product-updates.ts';
import { checkSupportNotifications, refreshBellBadge } from './bell.ts';
import { PictureField } from './picture-field.ts';
import {
  changelogState,
  formatChangelogFooterTimestamp,
  isUnread,
  loadChangelogState,
  patchSettings,
  shownUpdates,
} from './product-updates.ts';
import { askSupportService, refuse, supportEmail } from './support-service.ts';
import { readTickets, type Ticket, ticketStatus, ticketSummary } from './tickets.ts';
import './support-styles.ts';

interface ThreadMessage {
  sender_type: string;
  sender_name?: string | null;
  message?: string | null;
  created_at: string;
  screenshot_url?: string | null;
}

let supportTicketsCache: Ticket[] = [];
let currentTicketId: number | null = null;

const replyPicture = new PictureField({
  ids: {
    input: 'ticketReplyScreenshot',
    preview: 'ticketReplyScreenshotPreview',
    image: 'ticketReplyScreenshotImg',
    placeholder: 'ticketReplyScreenshotPlaceholder',
    name: 'ticketReplyScreenshotName',
  },
  tooLarge: 'Screenshot must be under 5 MB',
  notPicture: 'Please choose an image file',
});

mountModal({
  id: 'supportTicketsModal',
  title: 'Notifications',
  body: html`<section class="stack" id="bellTickets" aria-label="Your tickets"></section>
    <section class="stack" id="bellUpdates" aria-label="What is new"></section>`,
  async onOpen() {
    await Promise.all([showUpdates(), refreshSupportTickets()]);
  },
});

mountModal({
  id: 'ticketDetailModal',
  title: html`<span id="ticketDetailTitle"></span>`,
  body: html`<div id="ticketInfoHeader" class="stack"></div>
    <div id="ticketThread" class="stack" aria-live="polite"></div>
    <div class="stack" data-unguarded>
      <label class="field"><span>Your reply</span>
        <textarea class="form-input" id="ticketReplyMessage" rows="3"></textarea></label>
      ${replyPicture.template()}</div>`,
  footer: html`<button type="button" class="btn" @click=${backToTickets}>All notifications</button>
    <button type="button" class="btn btn-primary" id="sendTicketReplyBtn" @click=${sendTicketReply}>Send Reply</button>`,
  onOpen() {
    field('ticketReplyMessage').value = '';
    replyPicture.clear();
  },
});

// Whoever signs in next would see them until their own are read.
onSignedOut(() => document.getElementById('bellTickets')!.replaceChildren());

export const openSupportTickets = () => openModal('supportTicketsModal');

/** Reads the tickets anew and draws them, and the product updates that stand above them. */
export async function refreshSupportTickets(): Promise<void> {
  const tickets = supportServiceUrl() ? await readTickets() : null;
  supportTicketsCache = tickets ?? [];
  draw(
    document.getElementById('bellTickets')!,
    html`<h3>Your tickets</h3>${
      supportTicketsCache.length > 0
        ? supportTicketsCache.map(ticketCard)
        : html`<p class="text-muted">${noTickets(tickets !== null)}</p>`
    }`,
  );
}

function noTickets(isAnswered: boolean): string | TemplateResult {
  if (!supportServiceUrl()) return writeToSupport();
  if (!supportEmail()) return 'Your account has no email address, so your tickets are not known here.';
  return isAnswered
    ? 'Nothing yet. The question mark at the top leads to our forms.'
    : 'Your tickets could not be read. Please try again later.';
}

function ticketCard(ticket: Ticket): TemplateResult {
  return html`<button type="button" class="ticket ${ticket.has_unread_support_message ? 'unread' : ''}"
    @click=${() => openTicketDetail(ticket.id)}>${ticketSummary(ticket)}</button>`;
}

export async function openTicketDetail(ticketId: number): Promise<void> {
  const ticket = supportTicketsCache.find(({ id }) => id === ticketId);
  if (!ticket) return;
  currentTicketId = ticketId;
  await closeModal('supportTicketsModal');
  document.getElementById('ticketDetailTitle')!.textContent = `Ticket #${ticketId}`;
  drawTicketHeader(ticket);
  document.getElementById('ticketThread')!.replaceChildren();
  await openModal('ticketDetailModal');
  await showThread(ticketId);
  // Support's answers count as read now.
  void checkSupportNotifications();
}

function drawTicketHeader(ticket: Ticket): void {
  const { subject, category, created_at: createdAt, description, resolution_notes: notes } = ticket;
  draw(
    document.getElementById('ticketInfoHeader')!,
    html`<div class="ticket-head"><strong>${subject}</strong>${ticketStatus(ticket)}</div>
      <small class="text-muted">${category || 'General'} | Submitted ${new Date(createdAt).toLocaleDateString()}</small>
      ${ticket.resolved_in_version ? html`<span class="text-success">Fixed in version ${ticket.resolved_in_version}</span>` : nothing}
      ${notes ? html`<em>"${notes}"</em>` : nothing}
      <p class="ticket-words">${description}</p>`,
  );
}

async function showThread(ticketId: number): Promise<void> {
  const answer = await askSupportService(`/${ticketId}/messages?email=${encodeURIComponent(supportEmail())}`);
  if (currentTicketId !== ticketId) return;
  const messages: ThreadMessage[] = answer?.ok ? (answer.body.messages ?? []) : [];
  draw(
    document.getElementById('ticketThread')!,
    answer?.ok ? messages.map(threadMessage) : html`<p class="text-muted">The answers could not be read.</p>`,
  );
}

function threadMessage({ sender_type: type, sender_name: name, message, created_at: at, ...rest }: ThreadMessage) {
  const isOwn = type === 'user';
  return html`<article class="ticket-message ${isOwn ? 'own' : ''}">
    <small>${name || (isOwn ? 'You' : 'Support')} | ${new Date(at).toLocaleString()}</small>
    <p class="ticket-words">${message}</p>
    ${rest.screenshot_url ? html`<small>With a screenshot</small>` : nothing}</article>`;
}

export async function sendTicketReply(): Promise<void> {
  const ticketId = currentTicketId;
  if (ticketId === null) return;
  const message = field('ticketReplyMessage').value.trim();
  if (!message && !replyPicture.data) {
    refuse('Please enter a message or attach a screenshot');
    return;
  }
  const button = document.getElementById('sendTicketReplyBtn') as HTMLButtonElement;
  button.disabled = true;
  const answer = await askSupportService(`/${ticketId}/messages`, {
    email: supportEmail(),
    message,
    sender_name: state.user?.username || 'User',
    screenshot_data: replyPicture.data,
  });
  button.disabled = false;
  if (!answer?.ok) {
    refuse('Failed to send reply. Please try again.');
    return;
  }
  field('ticketReplyMessage').value = '';
  replyPicture.clear();
  showNotice('Reply sent successfully!', 'success');
  await showThread(ticketId);
  await refreshSupportTickets();
  const ticket = supportTicketsCache.find(({ id }) => id === ticketId);
  if (ticket && currentTicketId === ticketId) drawTicketHeader(ticket);
  void checkSupportNotifications();
}

async function backToTickets(): Promise<void> {
  if (await closeModal('ticketDetailModal')) await openSupportTickets();
}

/** Who looks at the updates has seen them; what was new stays marked until the panel opens again. */
async function showUpdates(): Promise<void> {
  await loadChangelogState();
  drawUpdates();
  const newest = changelogState.entries[0];
  if (!newest || changelogState.unreadCount === 0) return;
  await patchSettings({ changelog_last_seen_id: newest.id });
  refreshBellBadge();
}

function drawUpdates(): void {
  const updates = shownUpdates();
  const needsIntroduction = updates.length > 0 && !changelogState.settings?.changelog_intro_acknowledged;
  draw(
    document.getElementById('bellUpdates')!,
    html`<div class="ticket-head"><h3>What is new</h3>
        <button type="button" class="btn-link" @click=${openChangelogPreferences}>Notification Preferences</button></div>
      ${needsIntroduction ? introduction() : nothing}
      ${updates.length > 0 ? updates.map(updateRow) : html`<p class="text-muted">Product updates are switched off.</p>`}`,
  );
}

function introduction(): TemplateResult {
  const acknowledge = async (event: Event) => {
    (event.target as Element).closest('.message')!.remove();
    await patchSettings({ changelog_intro_acknowledged: true });
  };
  return html`<div class="message ticket-head"><span>Here we tell what is new in the program. You can
      <button type="button" class="btn-link" @click=${openChangelogPreferences}>switch that off</button>.</span>
    <button type="button" class="btn btn-small" @click=${acknowledge}>Got it</button></div>`;
}

function updateRow(update: ProductUpdate): TemplateResult {
  return html`<article class="product-update">
    <strong>${update.title}</strong>${isUnread(update) ? html` <span class="badge badge-accent">New</span>` : nothing}
    <p>${update.text}</p>
    <small>${formatChangelogFooterTimestamp(update.published_at)}</small></article>`;
}

export async function openChangelogPreferences(): Promise<void> {
  const isOn = changelogState.settings?.changelog_notifications_enabled ?? true;
  const wanted = await ask<boolean | null>(
    { id: 'changelogPrefsBackdrop', title: 'Notification Preferences', dismissed: null },
    (answer, dialog) => ({
      body: html`<label class="checkbox"><input type="checkbox" id="changelogEnabledCheckbox" ?checked=${isOn}>
        Send product updates to my bell</label>`,
      footer: html`<button type="button" class="btn" @click=${() => answer(null)}>Cancel</button>
        <button type="button" class="btn btn-primary" @click=${() =>
          answer(dialog().querySelector<HTMLInputElement>('#changelogEnabledCheckbox')!.checked)}>Save</button>`,
    }),
  );
  if (wanted === null) return;
  if (!(await patchSettings({ changelog_notifications_enabled: wanted })))
    showNotice('Your choice could not be saved. Please try again.', 'error');
  refreshBellBadge();
  if (isModalOpen('supportTicketsModal')) drawUpdates();
}
