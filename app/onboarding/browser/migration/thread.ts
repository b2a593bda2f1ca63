// The conversation with the team that moves the books.
import { branding } from '../../../frame/browser/branding.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, newRequestKey, request } from '../../../frame/browser/request.ts';
import type { ThreadMessage } from '../../common/migration/answers.ts';
import { tellRefusal } from './parts.ts';
import { isSaved, panelChanged, wgState } from './state.ts';

/**
 * One address serves both ways: GET reads the conversation and POST adds a message to it.
 */
const path = '/api/white-glove/job/messages';

export const wgRenderThread = (): Content =>
  html`<section class="card stack"><h3>Conversation</h3>${threadTemplate()}</section>`;

/**
 * The order of the checks matters. A failed load leaves an empty list behind together with the
 * error, so the error has to be looked at before the messages, or the failure would read as "No
 * messages yet". Null means that nothing has been loaded yet, an empty list that there is nothing
 * to show.
 */
function threadTemplate(): Content {
  const { job, messages, threadError } = wgState;
  if (!job?.ticket_id)
    return html`<p class="text-muted">The conversation opens soon. We hear of your migration as soon as our service can be reached.</p>`;
  if (threadError)
    return html`<p class="message message-error">${threadError}</p>
      <div class="toolbar"><button type="button" class="btn" @click=${loadWhiteGloveThread}>Retry</button></div>`;
  if (messages === null) return html`<p class="text-muted">Loading…</p>`;
  return html`<div class="wg-thread" role="log">${
    messages.length === 0
      ? html`<p class="text-muted">No messages yet. We'll post here when we need a decision from you — and you can ask us anything in the meantime.</p>`
      : messages.map(messageTemplate)
  }</div>
    <textarea class="form-textarea writes" id="wgReply" rows="3" aria-label="Your message" placeholder="Ask us anything about your migration…"></textarea>
    <div class="toolbar"><button type="button" class="btn writes" @click=${wgSendMessage}>Send</button>
      <button type="button" class="btn btn-quiet" @click=${loadWhiteGloveThread}>Refresh</button></div>`;
}

function messageTemplate({ sender_type: type, sender_name: name, created_at: date, message }: ThreadMessage): Content {
  const isOwn = type === 'user';
  // An empty name falls back too, not just a missing one: to "You" for the customer's own
  // messages, to the name from the branding for the others.
  const sender = name || (isOwn ? 'You' : branding().company.name);
  return html`<div class="wg-message ${isOwn ? 'own' : ''}"><small>${sender} · ${formatMoment(date)}</small><p class="preformatted">${message}</p></div>`;
}

/** A failure is shown as one, and never as a conversation without messages. */
export async function loadWhiteGloveThread(): Promise<void> {
  wgState.threadError = null;
  // Without a ticket there is no conversation to ask for. The empty list takes the place of null,
  // and no request is sent.
  if (!isSaved() || !wgState.job!.ticket_id) {
    wgState.messages = [];
    return;
  }
  try {
    wgState.messages = (await request('GET', path)).messages ?? [];
  } catch (error) {
    // An aborted request is no failure to report: the messages stay as they were, and nothing is
    // drawn anew.
    if (isAborted(error)) return;
    wgState.messages = [];
    wgState.threadError = (error as Error).message || 'Could not load the conversation';
  }
  await panelChanged();
}

/**
 * The key belongs to one message until that has been sent. After a failure it stays, so a second
 * try goes out under the same key as the first.
 */
let requestKey = newRequestKey();

export async function wgSendMessage(): Promise<void> {
  const reply = field('wgReply');
  const message = reply.value.trim();
  if (!message) {
    showNotice('Write a message first', 'error');
    return;
  }
  try {
    await request('POST', path, { message, request_key: requestKey });
  } catch (error) {
    tellRefusal(error, 'Could not send');
    return;
  }
  // Reached after a success only. A refused message stays in the field with its old key. The new
  // key must be there before the next message is sent, or two different messages would share one.
  requestKey = newRequestKey();
  reply.value = '';
  showNotice('Sent', 'success');
  await loadWhiteGloveThread();
}
