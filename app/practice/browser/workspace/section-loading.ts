// How the sections read what they show. Those with forms keep what is on screen when that fails, and say so in a notice; those
// that only show something offer to try again.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';

export async function loadList<Answer>(
  sectionId: string,
  path: string,
  failure: string,
  show: (answer: Answer, section: HTMLElement) => void,
): Promise<void> {
  const section = document.getElementById(sectionId);
  if (!section) return;
  try {
    const answer = await latest(section, request<Answer>('GET', path));
    if (answer) show(answer, section);
  } catch (error) {
    if (!isAborted(error)) showNotice(failure, 'error');
  }
}

export interface ReviewSection<Answer> {
  id: string;
  /** What stands there while no company is open; without it the section is about all of them. */
  withoutCompany?: string;
  path(companyId: number | null): string;
  failure: string;
  draw(answer: Answer): Content;
}

export async function loadReview<Answer>(review: ReviewSection<Answer>): Promise<void> {
  const section = document.getElementById(review.id);
  if (!section) return;
  if (review.withoutCompany && state.companyId === null) {
    draw(section, html`<p class="text-muted">${review.withoutCompany}</p>`);
    return;
  }
  if (!section.hasChildNodes()) draw(section, html`<p class="text-muted" role="status">Loading…</p>`);
  try {
    const answer = await latest(section, request<Answer>('GET', review.path(state.companyId)));
    if (answer) draw(section, review.draw(answer));
  } catch (error) {
    if (isAborted(error)) return;
    draw(
      section,
      html`<div class="message message-error" role="alert">${review.failure}
        <button type="button" class="btn btn-small" @click=${() => loadReview(review)}>Retry</button></div>`,
    );
  }
}
