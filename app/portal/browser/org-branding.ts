// A company's colours and logo at the head of the pages that its customers open: `portalHeader` with `orgLogo` in it.

export interface OrgBranding {
  company_name: string | null;
  brand_color: string;
  accent_color: string;
  logo: string | null;
}

export function applyOrgBranding(branding: OrgBranding | null): void {
  if (!branding?.brand_color) return;
  const { brand_color: from, accent_color: to, logo, company_name } = branding;
  Object.assign(document.getElementById('portalHeader')!.style, {
    background: `linear-gradient(135deg, ${from}, ${to || from})`,
    color: textOn(from),
  });
  if (!logo) return;
  const picture = document.getElementById('orgLogo') as HTMLImageElement;
  Object.assign(picture, { src: logo, alt: company_name ?? '' });
  picture.classList.remove('hidden');
}

/** What is read more easily on that colour. Colours without their parts count as dark, as most brands are. */
export function textOn(color: string): 'black' | 'white' {
  const [, red = '0', green = '0', blue = '0'] = /^#(\w\w)(\w\w)(\w\w)$/.exec(color) ?? [];
  const part = (digits: string) => Number.parseInt(digits, 16);
  return 0.299 * part(red) + 0.587 * part(green) + 0.114 * part(blue) > 160 ? 'black' : 'white';
}
