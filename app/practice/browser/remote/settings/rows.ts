// What the blocks of remote access have in common.
import { addStyles, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import styles from './settings.css' with { type: 'text' };

addStyles(styles);

/** What is told of a person or a client, and what can be done about it, if anything. */
export const row = (title: unknown, text: unknown, actions: TemplateResult | false): TemplateResult =>
  html`<div class="setting"><span><strong>${title}</strong><p>${text}</p></span>${actions || nothing}</div>`;

export const withButton = (field: TemplateResult, button: TemplateResult): TemplateResult =>
  html`<span class="field-with-button">${field}${button}</span>`;
