// What the sections of the portal have in common.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { sentenceOf } from '../../../frame/browser/small-page.ts';

/** Fills the place with what is read, or with the reason why it could not be. A section that was left has no place any more. */
export async function fill<Answer>(
  place: HTMLElement | null,
  read: () => Promise<Answer>,
  show: (answer: Answer) => Content,
  failure: string,
): Promise<void> {
  if (!place) return;
  try {
    const answer = await latest(place, read());
    if (answer !== undefined) draw(place, show(answer));
  } catch (error) {
    draw(place, html`<p class="text-danger">${sentenceOf(error) || failure}</p>`);
  }
}

/** Where nothing is yet: what it is, and what belongs here. */
export const emptyPlace = (title: string, text: string): Content =>
  html`<div><h3>${title}</h3><p class="text-muted">${text}</p></div>`;
