// What stands above a tile of the dashboard.
import { viewAddress } from '../../frame/browser/address.ts';
import { html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { findView } from '../../frame/browser/entries.ts';
import { navigateView } from '../../frame/browser/main-app/navigation.ts';

/** The link leads to the view where the work is done, if this page has it. */
export function tileHead(title: string, view: string, link: string): TemplateResult {
  const isThere = findView(view) !== undefined;
  return html`<header><h2>${title}</h2>${
    isThere
      ? html`<a href=${viewAddress(view)} @click=${(event: MouseEvent) => navigateView(event, view)}>${link}</a>`
      : nothing
  }</header>`;
}
