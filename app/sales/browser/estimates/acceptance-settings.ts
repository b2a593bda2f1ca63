// The block of the settings that says what customers agree to when they sign an estimate, and how long they may take.
import { lockUnlessManager } from '../../../documents/browser/paper/company-papers.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { AcceptanceSettings } from '../../common/acceptance.ts';

/**
 * Draws the stored settings into the container and sends them back when the button is clicked.
 * Nothing is kept between the two steps: saving reads the fields from the page by their ids, so
 * these must match in both functions and the block may stand on a page only once.
 */
export async function showAcceptanceSettings(container: HTMLElement): Promise<void> {
  const settings = await request<AcceptanceSettings>('GET', '/api/acceptance-settings');
  draw(
    container,
    html`<label class="setting"><span><strong>Time to sign</strong><p>How long a new link stays open.</p></span>
        <span class="with-unit"><input class="form-input" type="number" id="acceptanceExpiryDays" min="1" max="365" step="1"
          value=${settings.acceptance_default_expiry_days}> days</span></label>
      <label class="setting"><span><strong>Terms</strong><p>What customers agree to. Left empty, it is the text in grey.</p></span>
        <textarea class="form-textarea" id="acceptanceTerms" rows="6" placeholder=${settings.default_terms_text}
          .value=${settings.acceptance_terms_text}></textarea></label>
      <div class="save-bar writes"><button type="button" class="btn" @click=${save}>Save terms</button></div>`,
  );
  // Has to follow the drawing, because the fields and the button are in the container only from
  // then on.
  lockUnlessManager(container);
}

async function save(): Promise<void> {
  const days = field('acceptanceExpiryDays');
  // The browser itself points out a number outside 1 to 365 or with a fraction, and nothing is
  // sent.
  if (!days.reportValidity()) return;
  // Terms of nothing but spaces are trimmed to an empty text, which stands for the default terms.
  const { message } = await request('PUT', '/api/acceptance-settings', {
    acceptance_terms_text: field('acceptanceTerms').value.trim(),
    acceptance_default_expiry_days: days.value,
  });
  showNotice(message, 'success');
}
