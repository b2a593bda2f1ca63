// What the tabs of the CFO center have in common: the day they show, and a body that is read.
import { type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { isAborted } from '../../../frame/browser/request.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';

/** `choose` gets each day that is a whole date. */
export function dayFields(id: string, day: string, choose: (day: string) => unknown): TemplateResult {
  const change = ({ target }: Event) => {
    const { value } = target as HTMLInputElement;
    return isCalendarDate(value) && choose(value);
  };
  const chooseToday = ({ currentTarget }: Event) => {
    const today = todayLocal();
    (currentTarget as Element).parentElement!.querySelector<HTMLInputElement>(`#${id}`)!.value = today;
    return choose(today);
  };
  return html`<label class="toolbar-field"><span>As of</span><input type="date" class="form-input" id=${id} max="2999-12-31"
      value=${day} @change=${change}></label>
    <button type="button" class="btn" title="Jump to today" @click=${chooseToday}>Today</button>`;
}

/** A leading figure, and below it what it is about. */
export const detailedFigure = (
  label: string,
  value: Content,
  details: unknown,
  { className = '', title = '' } = {},
): TemplateResult =>
  html`<div class=${className || nothing}><dt>${label}</dt><dd title=${title || nothing}>${value}</dd><p class="text-muted">${details}</p></div>`;

export interface ReadBody<Answer> {
  read(): Promise<Answer>;
  /** Not called for an answer that was overtaken. */
  show(answer: Answer): unknown;
  /** A heading for when it fails. */
  failure: string;
}

/** What is there stays, a little paler, until the new answer has come. */
export async function fillBody<Answer>(body: HTMLElement, reading: ReadBody<Answer>): Promise<void> {
  const asking = askFor(body);
  body.classList.toggle('is-outdated', body.dataset.isFilled === 'true');
  if (body.dataset.isFilled !== 'true') draw(body, html`<p class="text-muted" role="status">Calculating…</p>`);
  try {
    const answer = await asking.answer(reading.read());
    if (answer === undefined) return;
    body.dataset.isFilled = 'true';
    await reading.show(answer);
  } catch (error) {
    if (!isAborted(error))
      draw(
        body,
        failureTemplate(reading.failure, error as Error, () => fillBody(body, reading)),
      );
  }
  if (asking.isLatest()) body.classList.remove('is-outdated');
}

function failureTemplate(heading: string, { message }: Error, retry: () => unknown): TemplateResult {
  return html`<div class="empty-state">${icon('warning', 'icon-large')}<strong>${heading}</strong>
    <p>${message || 'Please try again.'}</p>
    <button type="button" class="btn btn-primary" @click=${retry}>Try again</button></div>`;
}
