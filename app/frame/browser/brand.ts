// For the pages that customers see: they are written with the product's own brand, and this script puts the brand of
// the installation in its place. What fails here leaves the page as it was written.
import type { PublicBranding } from '../common/branding.ts';

async function applyBrand(): Promise<void> {
  const brand = await readBrand();
  if (!brand?.app?.name) return;
  const { name } = brand.app;
  for (const element of marked('data-brand-name')) element.textContent = name;
  if (brand.company?.website)
    for (const link of marked('data-brand-link')) link.setAttribute('href', brand.company.website);
  for (const line of marked('data-brand-powered-by')) attribute(line, brand);
  document.title = document.title.replace('{BRAND}', () => name);
  Object.assign(window, { APP_BRANDING: brand });
  document.dispatchEvent(new CustomEvent('brandingready', { detail: brand }));
}

async function readBrand(): Promise<PublicBranding | null> {
  try {
    const answer = await fetch('/api/branding');
    if (!answer.ok) return null;
    const body = await answer.json();
    return body.branding ?? body;
  } catch {
    return null;
  }
}

/** "Powered by", with the brand's name leading to its web site. A partner of its own name may leave the line out. */
function attribute(line: HTMLElement, { app, company, whiteLabel }: PublicBranding): void {
  if (whiteLabel?.partnerName && whiteLabel.showPoweredBy === false) {
    line.hidden = true;
    return;
  }
  const text = whiteLabel?.poweredByText || `Powered by ${app.name}`;
  const start = company?.website ? text.indexOf(app.name) : -1;
  if (start < 0) {
    line.textContent = text;
    return;
  }
  const link = Object.assign(document.createElement('a'), {
    href: company.website,
    target: '_blank',
    rel: 'noopener',
    textContent: app.name,
  });
  link.style.cssText = 'color: inherit; font-weight: 600; text-decoration: none';
  line.replaceChildren(text.slice(0, start), link, text.slice(start + app.name.length));
}

function marked(attributeName: string): NodeListOf<HTMLElement> {
  return document.querySelectorAll<HTMLElement>(`[${attributeName}]`);
}

if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', applyBrand);
else void applyBrand();
