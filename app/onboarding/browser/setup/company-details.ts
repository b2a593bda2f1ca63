// Below the form for a new company: what comes next, for whoever hesitates.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';

export function detailsTemplate(): TemplateResult {
  // Whoever creates a first company is asked next with which screen to begin.
  void import('../home/chooser.ts').catch(() => {});
  return html`<p>
  <button type="button" class="btn-link" @click=${toggleWizardDetails}>What happens next?</button>
  <span id="wizardDetailsExpand" class="text-muted" style="display: none"><br>Your books begin with the accounts that most small
    businesses use. A few questions later add those of your trade, and everything can be changed at any time. Do you come from
    another program? Then bring its lists, balances and history along under Company → QuickBooks Import.</span></p>`;
}

export function toggleWizardDetails(): void {
  const details = document.getElementById('wizardDetailsExpand');
  if (!details) return;
  const isShown = details.style.display === 'none';
  details.style.display = isShown ? '' : 'none';
  details.previousElementSibling!.textContent = isShown ? 'Show less...' : 'Show more...';
}
