// What a company's templates decide about its papers: which fields print, in which order, and in whose look.
import { defaultBranding, type InvoiceBranding, isColor, isFontFamily } from './branding.ts';

/** Where cells of a paper can stand, and what the layout editor calls these places. */
export const TPL_REGIONS = {
  facts: 'Beside the title',
  notes: 'Beside the totals',
  end: 'Below the totals',
} as const;

export type Region = keyof typeof TPL_REGIONS;

interface StandardCell {
  label: string;
  region: Region;
  /** Whether it prints where no template says anything about it. */
  usual: boolean;
}

/** In the order of the standard layout. `show_` and the key is the cell's switch in a template. */
export const standardCells = {
  document_date: { label: 'Date', region: 'facts', usual: true },
  due_date: { label: 'Due date or validity', region: 'facts', usual: true },
  payment_terms: { label: 'Payment terms', region: 'facts', usual: true },
  sales_rep: { label: 'Sales rep', region: 'facts', usual: true },
  customer_email: { label: 'Customer e-mail', region: 'facts', usual: false },
  customer_phone: { label: 'Customer phone', region: 'facts', usual: false },
  payment_instructions: { label: 'How to pay', region: 'notes', usual: true },
  notes: { label: 'Notes', region: 'notes', usual: true },
  thank_you: { label: 'Closing line', region: 'notes', usual: true },
  payment_schedule: { label: 'Payment schedule', region: 'end', usual: true },
  other_ways_to_pay: { label: 'Other ways to pay', region: 'end', usual: true },
  terms: { label: 'Terms and conditions', region: 'end', usual: true },
} as const satisfies Record<string, StandardCell>;

export type StandardCellKey = keyof typeof standardCells;

export const TPL_CELL_LABELS: Record<string, string> = Object.fromEntries(
  Object.entries(standardCells).map(([key, { label }]) => [key, label]),
);

/** The switches of a template: the cells above, and what the lines show. */
export const standardFields: readonly { key: string; label: string; usual: boolean }[] = [
  ...Object.entries(standardCells).map(([key, { label, usual }]) => ({ key: `show_${key}`, label, usual })),
  { key: 'show_quantity', label: 'Quantity of lines', usual: true },
  { key: 'show_unit_price', label: 'Price of lines', usual: true },
];

export type LayoutConfig = { enabled?: boolean; regions?: Partial<Record<string, string[]>> };

export interface TemplateStyle {
  override_company_branding?: boolean;
  logo_position?: string | null;
  logo_data?: string | null;
  logo_mime_type?: string | null;
  brand_color?: string | null;
  accent_color?: string | null;
  font_family?: string | null;
  custom_footer?: string | null;
  layout_config?: LayoutConfig | null;
}

export interface InvoiceTemplate {
  id: number;
  name: string;
  description: string | null;
  template_kind: string;
  is_default: boolean;
  field_config: Record<string, unknown>;
  style_config: TemplateStyle;
}

export const TPL_FIELD_TYPES = ['text', 'textarea', 'number', 'date', 'dropdown', 'checkbox'] as const;
export const TPL_FIELD_SCOPES = ['header', 'line'] as const;
export const templateKinds = ['invoice', 'estimate', 'both'] as const;

export interface TemplateField {
  id: number;
  field_key: string;
  field_label: string;
  field_type: string;
  field_scope: string;
  options: { values?: string[] } | null;
  is_active: boolean;
}

export type TemplateChoice = Pick<InvoiceTemplate, 'field_config' | 'style_config'> | null;

/** Whether a template lets that standard field print. */
export function showsField(template: TemplateChoice, key: string): boolean {
  const chosen = template?.field_config[key];
  return typeof chosen === 'boolean' ? chosen : (standardFields.find((field) => field.key === key)?.usual ?? true);
}

/** The custom fields that a template includes, among these. */
export function fieldsOfTemplate(template: TemplateChoice, fields: readonly TemplateField[]): TemplateField[] {
  return template ? fields.filter(({ field_key: key }) => template.field_config[key] === true) : [];
}

/**
 * What stands in a region, in its order: keys of standard cells, and 'cf_' with the key of a custom field. A layout of the
 * template's own is all that counts then.
 */
export function cellsOfRegion(template: TemplateChoice, region: Region, fields: readonly TemplateField[]): string[] {
  const layout = template?.style_config.layout_config;
  if (layout?.enabled) return layout.regions?.[region] ?? [];
  const cells = Object.entries(standardCells).filter(([, cell]) => cell.region === region);
  const shown = cells.map(([key]) => key).filter((key) => showsField(template, `show_${key}`));
  const customOf = (scope: string) =>
    fieldsOfTemplate(template, fields).flatMap((field) => (field.field_scope === scope ? `cf_${field.field_key}` : []));
  if (region === 'facts') return [...shown, ...customOf('header')];
  return region === 'notes' ? [...customOf('line'), ...shown] : shown;
}

/** The look of a document: the company's, with what its template puts in place of it. */
export function brandingFor(branding: InvoiceBranding | null, template: TemplateChoice): InvoiceBranding {
  const own = branding ?? defaultBranding;
  const style = template?.style_config;
  if (!style?.override_company_branding) return own;
  return {
    ...own,
    ...(isColor(style.brand_color) && { brand_color: style.brand_color }),
    ...(isColor(style.accent_color) && { accent_color: style.accent_color }),
    ...(isFontFamily(style.font_family) && { font_family: style.font_family }),
    ...(style.custom_footer && { custom_footer: style.custom_footer }),
    ...(style.logo_data && { logo_data: style.logo_data, logo_mime_type: style.logo_mime_type, show_logo: true }),
  };
}
