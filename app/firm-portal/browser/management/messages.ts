// The conversation with the company's people.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { longestMessage, type PortalMessage } from '../../common/firm-portal.ts';
import { SendingKey } from '../sending.ts';
import { threadOf } from '../thread.ts';

const threadId = 'firmMessageThread';
const previewLength = 200;
/**
 * One for the whole module, so it outlives a redrawn pane and still knows of an attempt that
 * failed.
 */
const sendingKey = new SendingKey();

export async function show(pane: HTMLElement): Promise<void> {
  // The form is drawn only if it isn't there yet. Drawing it at each call could cost somebody a
  // half-written message.
  if (!document.getElementById(threadId))
    draw(
      pane,
      html`<section class="stack"><div class="thread" id=${threadId} tabindex="0" aria-label="Conversation"></div>
        <form class="writing writes" @submit=${sendFirmPortalMessage}>
          <textarea class="form-textarea" id="fpMessageInput" rows="2" maxlength=${longestMessage} aria-label="Message" placeholder="Type a message..."></textarea>
          <button type="button" class="btn" @click=${refreshFirmPortalMessages}>${icon('repeat')}Refresh</button>
          <button class="btn btn-primary">Send</button></form></section>`,
    );
  await refreshFirmPortalMessages();
}

/**
 * Runs when the tab opens, on Refresh and after each sent message. Without a thread in the page it
 * asks nothing of the server, which matters because reading also marks the messages as read.
 */
export async function refreshFirmPortalMessages(): Promise<void> {
  const thread = document.getElementById(threadId);
  if (!thread) return;
  const reading = request<{ messages: PortalMessage[] }>('GET', `/api/firm-portal/messages/${state.companyId}`);
  const answer = await latest(thread, reading);
  if (!answer) return;
  const none = html`<p class="text-muted">Nobody has written yet. All people of the company read what you write here.</p>`;
  draw(thread, threadOf(answer.messages, 'accountant') ?? none);
  // Has to follow the drawing, since scrollHeight grows only with the new messages in place.
  thread.scrollTo({ top: thread.scrollHeight });
  // Reading them has marked them.
  void updateCount('firmPortal');
}

/**
 * As the form's submit handler it has to stop the browser from sending the form and leaving the
 * page. Called without an event, it sends all the same.
 */
export async function sendFirmPortalMessage(event?: Event): Promise<void> {
  event?.preventDefault();
  // Kept for both requests, so the notification names the same company as the message even if
  // another one is opened in between.
  const { companyId } = state;
  const message = field('fpMessageInput').value.trim();
  if (!message) return;
  // The key is made from the company and the text, and renewed only after the POST has succeeded.
  // A failed attempt therefore skips both the renewal and the clearing of the field, and can be
  // sent again as it stands.
  const request_key = sendingKey.of(`${companyId} ${message}`);
  await request('POST', '/api/firm-portal/messages', { companyId, message, request_key });
  sendingKey.renew();
  field('fpMessageInput').value = '';
  // Spreading splits the text by code points, so the cut after 200 can't tear an emoji's surrogate
  // pair apart, as message.slice(0, 200) could.
  const messagePreview = [...message].slice(0, previewLength).join('');
  request('POST', '/api/firm-portal/notify/message', { companyId, messagePreview }).catch((error) =>
    console.warn('Nobody was told of the message:', error),
  );
  await refreshFirmPortalMessages();
}
