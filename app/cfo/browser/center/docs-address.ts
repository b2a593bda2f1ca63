// Where the maker explains the CFO center, by the brand under which the program runs.
import { branding } from '../../../frame/browser/branding.ts';
import { makerBranding, productBranding } from '../../../frame/common/branding.ts';

export function cfoDocsUrl(anchor?: string): string {
  const isMaker = branding().app.nameTechnical.toLowerCase() === makerBranding.app.nameTechnical;
  const { website } = (isMaker ? makerBranding : productBranding).company;
  return `${website}/docs/cfo-center.html${anchor ? `#${anchor}` : ''}`;
}
