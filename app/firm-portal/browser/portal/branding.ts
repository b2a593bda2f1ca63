/*
 * Puts the firm's colours into custom properties on the root element, where the page's styles can
 * read them, and its name into the title. An empty or missing value leaves what was there before.
 */
import { textOn } from '../../../portal/browser/org-branding.ts';
import type { Profile } from '../../common/firm-portal.ts';

type Branding = { [Name in keyof Profile['branding']]?: string | null };

/** The firm's colours, and its name in the window's title. */
export function applyBranding(branding: Branding | null): void {
  if (!branding) return;
  const { primaryColor, secondaryColor, firmName } = branding;
  const { style } = document.documentElement;
  if (primaryColor) {
    style.setProperty('--portal-primary', primaryColor);
    const text = textOn(primaryColor);
    style.setProperty('--text-on-fill', text);
    // Depends on the text colour just chosen: black text gives 100%, any other answer of textOn
    // gives 82%.
    style.setProperty('--portal-strength', text === 'black' ? '100%' : '82%');
  }
  if (secondaryColor) style.setProperty('--portal-secondary', secondaryColor);
  if (firmName) document.title = `${firmName} - Client Portal`;
}
