// Whether an answer has helped. The server passes it on to whoever improves the assistant, where the user lets it.
import { draw, drawInto, html } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { lastRequest } from './history.ts';

/**
 * Records whether the user found an answer helpful and sends that with the question and the
 * answer's text. A thumbs up goes out at once, while a thumbs down first opens a text box and goes
 * out when Send is pressed. The number that messages.ts gave the message ties its row, its text
 * box and the handlers together, and the row carries the answer's text in its data.
 */
type Sentiment = 'positive' | 'negative';

const rowOf = (number: number) => document.getElementById(`aiFeedback_${number}`);

export function handleAIResponseFeedback(number: number, direction: 'up' | 'down', pressed: HTMLElement): void {
  const row = rowOf(number);
  if (!row) return;
  // Both buttons are disabled before anything else happens, so an answer can be rated only once.
  for (const button of row.querySelectorAll('button')) button.disabled = true;
  pressed.classList.add(`selected-${direction}`);
  row.classList.add('answered');
  if (direction === 'up') {
    sendResponseFeedback(row.dataset.messageContent!, 'positive');
    drawInto(row, html`<span class="ai-feedback-thanks" role="status">Thanks!</span>`);
    return;
  }
  const id = `aiFeedbackText_${number}`;
  const box = drawInto<HTMLElement>(
    row.parentElement!,
    html`<div class="ai-feedback-text-area"><textarea class="form-textarea" id=${id} rows="2" placeholder="What went wrong? (optional)"
        aria-label="What went wrong?"></textarea>
      <span class="text-muted">Does not count against your chat allowance</span>
      <button type="button" class="btn btn-small" @click=${() => submitResponseFeedback(number)}>Send</button></div>`,
  );
  box.querySelector('textarea')!.focus();
}

export function submitResponseFeedback(number: number): void {
  const typed = document.getElementById(`aiFeedbackText_${number}`) as HTMLTextAreaElement;
  // The comment is optional: if it is empty after trimming, the thumbs down still goes out, with
  // null for the corrections.
  sendResponseFeedback(rowOf(number)?.dataset.messageContent ?? '', 'negative', typed.value.trim());
  draw(typed.parentElement!, html`<span role="status">Thanks for your feedback!</span>`);
}

function sendResponseFeedback(message: string, sentiment: Sentiment, comment = ''): void {
  const record = {
    request_text: lastRequest(),
    ai_response: { message },
    action_type: 'response_feedback',
    outcome: sentiment === 'positive' ? 'thumbs_up' : 'thumbs_down',
    corrections: comment ? { user_comment: comment } : null,
  };
  // Nobody waits for it, and nobody misses it.
  request('POST', '/api/ai/interaction-track', record).catch((error) => console.warn('Feedback was not sent:', error));
}
