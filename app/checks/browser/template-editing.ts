// A memorized check or deposit is corrected in the form that writes one. While it stands there, the form has further fields for
// when it repeats, and saving changes the template: nothing is posted.
import { type Content, draw, html } from '../../frame/browser/draw.ts';
import type { MemorizedEntry } from './memorizing.ts';

/** Whoever keeps the template. */
export interface TemplateKeeper {
  /** The fields for when it repeats. They are drawn before `fill` runs. */
  schedule: Content;
  fill(): void;
  /** False leaves the form open. */
  save(entry: MemorizedEntry): Promise<boolean>;
}

/** What a form shows only while a template stands in it. */
export const templateStrip = html`<div class="template-strip stack hidden"></div>`;
export const templateButton = html`<button type="submit" class="btn btn-primary template-update hidden">Update Template</button>`;

/** Changes what the form has of all this. Its buttons for a new entry have the class `entry-actions`. */
export function showTemplateMode(modal: HTMLElement, isOn: boolean, title: string): void {
  const toggle = (selector: string, isHidden: boolean) => {
    for (const element of modal.querySelectorAll(selector)) element.classList.toggle('hidden', isHidden);
  };
  toggle('.template-strip, .template-update', !isOn);
  toggle('.entry-actions', isOn);
  const heading = modal.querySelector('.modal-title');
  if (heading) heading.textContent = title;
}

export function fillTemplateStrip(modal: HTMLElement, keeper: TemplateKeeper | null): void {
  draw(modal.querySelector('.template-strip')!, keeper?.schedule);
  keeper?.fill();
}
