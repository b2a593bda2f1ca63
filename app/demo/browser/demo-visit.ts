// What visitors of the hosted demo see: whose demo it is, the company that is theirs, and the way to a copy of their own.

import { onBrandLoaded } from '../../frame/browser/branding.ts';
import { addStyles, drawInto, html, nothing } from '../../frame/browser/draw.ts';
import { selectCompany } from '../../frame/browser/main-app/company-switch.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { readStored, writeStored } from '../../frame/browser/storage.ts';
import { makerBranding, productBranding } from '../../frame/common/branding.ts';
import { type BlockedAnswer, demoStatus } from './demo-status.ts';
import styles from './demo-visit.css' with { type: 'text' };

addStyles(styles);

const bannerHeight = 32;

/** The brand under which the visitor came. */
function getBrand(): { name: string; title: string } {
  const { name } = (readStored('demoBrand') === 'corvanta' ? productBranding : makerBranding).app;
  return { name, title: `${name} – Online Demo` };
}

/** Whoever reviews the app of a shop comes with a link that says so, and uses the shared account. */
const isShopifyReview = () => new URLSearchParams(location.search).has('shopify_review');

function demoDownloadUrl(source: string): string | null {
  const url = demoStatus.downloadUrl && URL.parse(demoStatus.downloadUrl);
  if (!url) return null;
  url.searchParams.set('source', source);
  return url.href;
}

export function greetVisitor(): void {
  showDemoBanner();
  applyDemoBranding();
  // The answer about the brand may come later.
  onBrandLoaded(applyDemoBranding);
}

export function showDemoBanner(): void {
  if (!demoStatus.demoMode || document.getElementById('demoModeBanner')) return;
  const { name } = getBrand();
  const address = demoDownloadUrl('demo-banner');
  const link = address && html`<a href=${address} target="_blank" rel="noopener">Download the real thing →</a>`;
  drawInto(
    document.body,
    html`<div id="demoModeBanner" role="note">${
      isShopifyReview()
        ? html`🎭 ${name} DEMO — shared demo data, reset nightly.`
        : html`🎭 ${name} DEMO — data resets nightly. ${link || nothing}`
    }</div>`,
  );
  const margin = Number.parseInt(document.body.style.marginTop, 10) || 0;
  document.body.style.marginTop = `${margin + bannerHeight}px`;
}

/** Opens the company that the way into the demo has named. False leaves the choice to the visitor. */
export async function autoSelectDemoCompany(): Promise<boolean> {
  const [id, name] = [readStored('demoCompanyId'), readStored('demoCompanyName')];
  if (id === null) return false;
  // A reload begins as usual.
  writeStored('demoCompanyId', null);
  writeStored('demoCompanyName', null);
  try {
    if (!(await selectCompany(Number.parseInt(id, 10), name || 'Demo Company'))) return false;
    console.log('[DEMO] Auto-selected demo company:', id, name);
    return true;
  } catch (error) {
    console.error('[DEMO] Failed to auto-select demo company:', error);
    return false;
  }
}

export function applyDemoBranding(): void {
  const { name, title } = getBrand();
  document.title = title;
  for (const place of document.querySelectorAll('#headerLogoText, .login-title')) place.textContent = name;
}

/** Whose session has ended signs in with the shared account: the way into the demo would be another visit. */
export function fillSignIn(): void {
  const form = document.getElementById('loginForm') as HTMLFormElement | null;
  const { username, password } = demoStatus;
  if (!form || !username || !password || document.getElementById('demoLoginHint')) return;
  (form.elements.namedItem('username') as HTMLInputElement).value = username;
  (form.elements.namedItem('password') as HTMLInputElement).value = password;
  drawInto(
    form,
    html`<p id="demoLoginHint" class="field-hint">This is the account that all visitors share. Just sign in.</p>`,
  );
}

export function explainBlocked({ message }: BlockedAnswer): void {
  const notice = showNotice(message, 'warning', 'Not in the online demo', 12_000);
  const address = demoDownloadUrl('demo-blocked');
  if (address)
    drawInto(
      notice.querySelector('.notice-text')!,
      html`<a href=${address} target="_blank" rel="noopener">Download the real thing →</a>`,
    );
}
