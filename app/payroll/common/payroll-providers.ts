// What has to be kept up to date about outside payroll providers: where people sign in there, and the column templates of
// their exports. A template is added only with the headings that the provider's own documentation names, and says where;
// until then the columns are recognised by their usual names (`PAYROLL_FIELDS`).
import { type ColumnMapping, PAYROLL_FIELDS } from './payroll-import.ts';

export interface PayrollProvider {
  id: string;
  name: string;
  /** Where the sign-in page isn't known for sure, the provider's site, which leads there. */
  url: string | null;
}

export const PAYROLL_PROVIDERS: readonly PayrollProvider[] = [
  { id: 'adp', name: 'ADP', url: 'https://online.adp.com/' },
  { id: 'gusto', name: 'Gusto', url: 'https://app.gusto.com/login' },
  { id: 'paychex', name: 'Paychex', url: 'https://myapps.paychex.com/' },
  { id: 'quickbooks', name: 'QuickBooks Payroll', url: 'https://qbo.intuit.com/' },
  { id: 'patriot', name: 'Patriot', url: 'https://www.patriotsoftware.com/' },
  { id: 'onpay', name: 'OnPay', url: 'https://onpay.com/' },
  { id: 'square', name: 'Square Payroll', url: 'https://squareup.com/login' },
  { id: 'surepayroll', name: 'SurePayroll', url: 'https://www.surepayroll.com/' },
  { id: 'rippling', name: 'Rippling', url: 'https://app.rippling.com/' },
  { id: 'wagepoint', name: 'Wagepoint', url: 'https://wagepoint.com/' },
  { id: 'custom', name: 'Other provider', url: null },
];

export interface BuiltInTemplate {
  template_name: string;
  provider_name: string;
  column_mapping: ColumnMapping;
}

/** For registers that people keep themselves: each column is called like its field here. */
export const builtInTemplates: readonly BuiltInTemplate[] = [
  {
    template_name: 'Plain register',
    provider_name: 'custom',
    column_mapping: Object.fromEntries(PAYROLL_FIELDS.map(({ key, label }) => [key, label])),
  },
];
