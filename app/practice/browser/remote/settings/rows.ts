// What the blocks of remote access have in common.
import { addStyles, html, type TemplateResult } from '../../../../frame/browser/draw.ts';
import styles from './settings.css' with { type: 'text' };

addStyles(styles);

/** What is told of a person or a client, and what can be done about it. */
export const row = (title: unknown, text: unknown, actions: unknown): TemplateResult =>
  html`<div class="setting"><span><strong>${title}</strong><p>${text}</p></span>${actions}</div>`;

export const withButton = (field: TemplateResult, button: TemplateResult): TemplateResult =>
  html`<span class="field-with-button">${field}${button}</span>`;
