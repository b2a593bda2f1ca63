// A button of a row that is known by its icon; its words are its title. The last one of a row is always seen, the others
// when somebody is at the row.
import { html, type TemplateResult } from '../draw.ts';
import { type IconName, icon } from '../icons.ts';

export function rowButton(name: IconName, text: string, run: () => unknown, label = text): TemplateResult {
  return html`<button type="button" class=${name === 'delete' ? 'row-button delete' : 'row-button'} title=${text}
    aria-label=${label} @click=${run}>${icon(name)}</button>`;
}
