// Payment links of these books: their sales come with those of Stripe, once that is connected.
import { type Content, html } from '../../frame/browser/draw.ts';
import { request } from '../../frame/browser/request.ts';
import { showContent } from '../../frame/browser/view.ts';

/** Answers the warning for the page of links, or null when their sales are recorded. */
export async function warnOfMissingSales(): Promise<Content> {
  const { recorded } = await request<{ recorded: boolean }>('GET', '/api/integrations/stripe/link-sales');
  if (recorded) return null;
  return html`What is paid at these links is not in your books yet. Connect the same Stripe account and choose its accounts under
    <button type="button" class="btn-link" @click=${() => showContent('settings', 'integrations')}>Integrations</button>.`;
}
