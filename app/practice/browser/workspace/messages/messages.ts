// Messages among the people of the companies that the accountant works for.
import { html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { formatMoment } from '../../../../frame/browser/local-dates.ts';
import { request } from '../../../../frame/browser/request.ts';
import { whileShown } from '../../../../frame/browser/view.ts';
import type { AccountantMessage, MessageList } from '../../../common/workspace.ts';
import { onMessagesChanged } from '../../changes.ts';
import { loadReview } from '../section-loading.ts';

// Shows the messages as cards, of which at most one is open. Opening and closing a card end in
// loadCommunicationHub, which reads the whole list afresh and redraws it; a sent message gets
// there through this listener. Which card is open is kept outside the cards, so it stays open over
// a redraw. The listener needs its arrow function, because loadCommunicationHub has no value yet
// when this line runs.
onMessagesChanged(whileShown('practice', () => loadCommunicationHub()));

/** The one whose whole text is on screen. */
let openedId: number | null = null;

export const loadCommunicationHub = (): Promise<void> =>
  loadReview<MessageList>({
    id: 'communication-hub',
    // The path takes no company and the section sets no text for a missing one, so it also loads
    // while no company is open.
    path: () => '/api/accountant/messages',
    failure: 'Error loading messages',
    draw: ({ messages, unreadCount }) => html`<div class="toolbar"><h2 class="card-title">Messages</h2>
        ${unreadCount > 0 ? html`<span class="badge badge-accent">${unreadCount} unread</span>` : nothing}<span class="spacer"></span>
        <button type="button" class="btn btn-primary" @click=${() => write()}>${icon('add')}New message</button></div>
      ${messages.length > 0 ? html`<div class="stack">${messages.map(messageCard)}</div>` : html`<p>No messages yet.</p>`}`,
  });

const write = async (answered?: AccountantMessage) => (await import('./message-form.ts')).openMessageForm(answered);

function messageCard(message: AccountantMessage): TemplateResult {
  const { id, is_read: isRead, subject, from_name: author, company_name: company } = message;
  const isOpened = id === openedId;
  // A preview gets its ellipsis from 100 characters on: one of 99 stands as it is. An empty
  // subject is replaced twice, by the author in the label and by "No subject" in the heading.
  return html`<article class="card ${isRead ? '' : 'unread-message'}" aria-label=${subject || `Message from ${author}`}>
    <button type="button" class="btn-link message-head" aria-expanded=${String(isOpened)} @click=${() => toggle(message)}>
      <strong>${subject || 'No subject'}</strong><span class="text-muted">${author} · ${company} · ${formatMoment(message.sent_at)}</span></button>
    <p class="practice-text">${isOpened ? message.message_text : `${message.preview}${message.preview.length < 100 ? '' : '…'}`}</p>
    ${
      isOpened
        ? html`<div><button type="button" class="btn btn-small" @click=${() => write(message)}>Answer</button></div>`
        : nothing
    }</article>`;
}

async function toggle({ id, is_read: isRead }: AccountantMessage): Promise<void> {
  // A click on the open card closes it; a click on another one puts that id in place of the
  // former, so two are never open.
  openedId = openedId === id ? null : id;
  // The mark is awaited before the list is read again, so that the reading comes after it. A
  // message already read needs no request.
  if (!isRead) await request('PATCH', `/api/accountant/messages/${id}/read`);
  await loadCommunicationHub();
}
