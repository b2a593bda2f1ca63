import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { RequestError, request } from '../../frame/browser/request.ts';

/** What stands where nothing is listed, with a sentence on what to do about it. */
export const integrationsEmptyState = (name: IconName, headline: string, coaching: string): TemplateResult =>
  html`<div class="empty-state">${icon(name, 'icon-large')}<strong>${headline}</strong><p>${coaching}</p></div>`;

/** Reads a list that others than administrators and managers don't see. Where there is none, the panel says why. */
export async function readForManagers<Answer>(
  panel: HTMLElement | null,
  path: string,
  words: { refused: string; failed: string },
): Promise<Answer | undefined> {
  if (!panel?.isConnected) return undefined;
  try {
    return await latest(panel, request<Answer>('GET', path));
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    draw(
      panel,
      error.status === 403
        ? integrationsEmptyState('lock', 'Admins and managers only', words.refused)
        : integrationsEmptyState('warning', words.failed, 'Refresh the page to try again.'),
    );
    return undefined;
  }
}
