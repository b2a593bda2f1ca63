// What the two steps of the travel history share.

import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';

/** Shows that something takes its time, then what came of it, or why nothing did. */
export async function readInto<Answer>(
  area: HTMLElement,
  waiting: string,
  reading: () => Promise<Answer>,
  show: (answer: Answer) => TemplateResult,
): Promise<Answer | undefined> {
  draw(area, html`<p class="text-muted" role="status">${waiting}</p>`);
  try {
    const answer = await latest(area, reading());
    if (answer !== undefined) draw(area, show(answer));
    return answer;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    draw(area, vxUi.err(error.message));
    return undefined;
  }
}
