// How a company's documents look: what its settings store, and the style that papers are drawn in.
import type { EnvelopeSettings } from './envelope.ts';

export const documentStyles = ['modern', 'classic', 'minimal', 'bold'] as const;
export type DocumentStyle = (typeof documentStyles)[number];

export interface InvoiceBranding extends EnvelopeSettings {
  brand_color: string | null;
  accent_color: string | null;
  font_family: string | null;
  template_style: string | null;
  show_logo: boolean | null;
  show_company_phone: boolean | null;
  show_company_email: boolean | null;
  show_tax_id: boolean | null;
  show_status: boolean | null;
  custom_footer: string | null;
  payment_instructions: string | null;
  terms_and_conditions: string | null;
  thank_you_message: string | null;
  /** The picture in Base64. */
  logo_data: string | null;
  logo_mime_type?: string | null;
}

/** What applies until a company saves something. */
export const defaultBranding: InvoiceBranding = {
  brand_color: '#2563eb',
  accent_color: '#1e40af',
  font_family: 'Helvetica, Arial, sans-serif',
  template_style: 'modern',
  show_logo: true,
  show_company_phone: true,
  show_company_email: true,
  show_tax_id: false,
  show_status: true,
  envelope_window: false,
  envelope_offset_x: 0,
  envelope_offset_y: 0,
  envelope_fold_marks: true,
  custom_footer: '',
  payment_instructions: '',
  terms_and_conditions: '',
  thank_you_message: 'Thank you for your business!',
  logo_data: null,
};

export interface PdfStyle {
  style: DocumentStyle;
  brandColor: string;
  accentColor: string;
  textColor: string;
  mutedColor: string;
  /** Behind every other row. */
  lightBg: string;
  showLogo: boolean;
  logoData: string | null;
  logoMime: string | null;
  thankYou: string | null;
  customFooter: string | null;
  envelopeWindow: boolean;
  envelopeOffsetX: unknown;
  envelopeOffsetY: unknown;
  envelopeFoldMarks: boolean;
}

export function getPdfStyleConfig(branding: Partial<InvoiceBranding> | null | undefined): PdfStyle {
  const { brand_color: brand, accent_color: accent, template_style: style } = branding ?? {};
  const brandColor = colorOr(brand, defaultBranding.brand_color!);
  return {
    style: documentStyles.find((known) => known === style?.toLowerCase()) ?? 'modern',
    brandColor,
    accentColor: colorOr(accent, isColor(brand) ? brandColor : defaultBranding.accent_color!),
    textColor: '#333333',
    mutedColor: '#666666',
    lightBg: '#f8f9fa',
    showLogo: branding?.show_logo !== false,
    logoData: branding?.logo_data || null,
    logoMime: branding?.logo_mime_type || null,
    thankYou: branding?.thank_you_message ?? null,
    customFooter: branding?.custom_footer ?? null,
    envelopeWindow: branding?.envelope_window === true,
    envelopeOffsetX: branding?.envelope_offset_x ?? null,
    envelopeOffsetY: branding?.envelope_offset_y ?? null,
    envelopeFoldMarks: branding?.envelope_fold_marks !== false,
  };
}

export interface BarLook {
  ground: string;
  color: string;
  /** Along the bar's bottom edge. */
  rule: string | null;
}

/** The bar above the lines of a document, or above a section of it. */
export function barLook(cfg: PdfStyle, bar: 'table' | 'section'): BarLook {
  const dark = bar === 'table' ? '#374151' : cfg.textColor;
  if (cfg.style === 'modern') return { ground: cfg.brandColor, color: '#ffffff', rule: null };
  if (cfg.style === 'bold') return { ground: cfg.accentColor, color: '#ffffff', rule: null };
  if (cfg.style === 'classic') return { ground: '#f3f4f6', color: dark, rule: cfg.brandColor };
  return { ground: '#fafafa', color: bar === 'table' ? dark : cfg.brandColor, rule: null };
}

/** The colour of the title and of what is due. */
export function leadingColor(cfg: PdfStyle): string {
  if (cfg.style === 'modern') return cfg.brandColor;
  return cfg.style === 'bold' ? cfg.accentColor : cfg.textColor;
}

/** What pages can show as a data URL; a logo that was stored without a type is a PNG. */
const pictureTypes = ['image/png', 'image/jpeg', 'image/jpg', 'image/gif', 'image/webp', 'image/svg+xml'];

/** The logo for pages and e-mails; null where there is none or it is hidden. */
export function logoAddress(
  branding: Pick<Partial<InvoiceBranding>, 'show_logo' | 'logo_data' | 'logo_mime_type'>,
): string | null {
  const { show_logo: isShown, logo_data: data, logo_mime_type: type } = branding;
  const mimeType = (type || 'image/png').toLowerCase();
  return data && isShown !== false && pictureTypes.includes(mimeType) ? `data:${mimeType};base64,${data}` : null;
}

/** '#rrggbb'. Colours reach the styles of pages, so nothing else is ever stored or used. */
export function isColor(value: unknown): value is string {
  return typeof value === 'string' && /^#[\da-f]{6}$/i.test(value);
}

/** Names of fonts with commas between them, for the same reason. */
export function isFontFamily(value: unknown): value is string {
  return typeof value === 'string' && /^[\w\s,'"-]{1,200}$/.test(value);
}

function colorOr(value: unknown, otherwise: string): string {
  return isColor(value) ? value : otherwise;
}
