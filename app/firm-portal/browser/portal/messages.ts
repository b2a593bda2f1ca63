// The conversation with the firm.
import { draw, html } from '../../../frame/browser/draw.ts';
import { RequestError } from '../../../frame/browser/request-error.ts';
import { tell } from '../../../portal/browser/questions.ts';
import { longestMessage, type PortalMessage } from '../../common/firm-portal.ts';
import { SendingKey } from '../sending.ts';
import { threadOf } from '../thread.ts';
import { emptyPlace, fill } from './parts.ts';
import { byId, portal } from './session.ts';

/**
 * Kept apart from the section's drawing, so a redraw does not start a new one between a failed
 * message and its next attempt.
 */
const sendingKey = new SendingKey();
const noMessages = emptyPlace('No Messages', 'Start a conversation with your accountant.');

export function renderMessagesSection(place: HTMLElement): void {
  draw(
    place,
    html`<section class="card stack"><div class="head-line"><h2>Messages</h2>
        <button type="button" class="btn" @click=${loadPortalMessages}>Refresh</button></div>
      <div class="thread" id="portalMessageThread" tabindex="0" aria-label="Conversation">Loading messages...</div>
      <form class="writing" @submit=${sendPortalMessage}>
        <textarea class="form-textarea" id="portalMessageInput" rows="2" maxlength=${longestMessage} aria-label="Message" placeholder="Type a message..." required></textarea>
        <button class="btn btn-primary">Send</button></form></section>`,
  );
  void loadPortalMessages();
}

/**
 * Also the handler of the Refresh button, and run again after each message sent.
 */
export async function loadPortalMessages(): Promise<void> {
  const read = () => portal<{ messages: PortalMessage[] }>('GET', 'client/messages');
  await fill(
    byId('portalMessageThread'),
    read,
    ({ messages }) => threadOf(messages, 'client') ?? noMessages,
    'Failed to load messages',
  );
  // Waits for fill, so the new messages already count towards the height. The browser limits the
  // huge value to the real end, which shows the latest part of the thread. The place may be gone
  // if the section was left during the read.
  byId('portalMessageThread')?.scrollTo({ top: Number.MAX_SAFE_INTEGER });
}

async function sendPortalMessage(event: Event): Promise<void> {
  event.preventDefault();
  const field = byId<HTMLTextAreaElement>('portalMessageInput');
  // The required attribute accepts a text of spaces alone, so the trimmed text is tested once
  // more. The same trimmed text is sent and used for the key.
  const message = field.value.trim();
  if (!message) return;
  try {
    await portal('POST', 'client/messages', { message, request_key: sendingKey.of(message) });
    sendingKey.renew();
  } catch (error) {
    return tell((error instanceof RequestError && error.message) || 'Failed to send message');
  }
  // Reached only after success; a message that failed stays in the field.
  field.value = '';
  await loadPortalMessages();
}
