import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';

/** What stands where nothing is listed, with a sentence on what to do about it. */
export const integrationsEmptyState = (name: IconName, headline: string, coaching: string): TemplateResult =>
  html`<div class="empty-state">${icon(name, 'icon-large')}<strong>${headline}</strong><p>${coaching}</p></div>`;
