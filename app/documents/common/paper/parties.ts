// Whose document it is and for whom, line by line, and the paper that its sender's printers hold.
import type { InvoiceBranding } from './branding.ts';
import type { DocumentRecord } from './document-record.ts';

/**
 * Picks by prefix, so a new `company_` or `billing_` field of DocumentRecord is included without a
 * change here.
 */
type NamedParties = Pick<
  DocumentRecord,
  Extract<keyof DocumentRecord, `company_${string}` | `billing_${string}` | 'customer_name' | 'customer_company'>
>;

export interface Parties {
  firm: string;
  firmLines: string[];
  customer: string;
  customerLines: string[];
}

/**
 * In lower case, as countryOf returns names; the lists below must keep to that too.
 */
const homeCountry = 'united states';
/** Elsewhere printers hold A4. */
const letterCountries = [
  homeCountry,
  'canada',
  'mexico',
  'puerto rico',
  'philippines',
  'colombia',
  'chile',
  'venezuela',
];
const otherNames: Record<string, string> = {
  '': homeCountry, // Only companies elsewhere have a reason to name their country.
  us: homeCountry,
  usa: homeCountry,
  'u.s.': homeCountry,
  'u.s.a.': homeCountry,
  'united states of america': homeCountry,
  ca: 'canada',
  mx: 'mexico',
  méxico: 'mexico',
};

export function partiesOf(record: NamedParties, branding: InvoiceBranding): Parties {
  const { customer_company: company, customer_name: customer } = record;
  const place = cityLine(record.billing_city, record.billing_state, record.billing_zip);
  // Both countries go through countryOf, so 'USA' and 'United States' count as the same and the
  // address names no country.
  const isAbroad = record.billing_country && countryOf(record.billing_country) !== countryOf(record.company_country);
  // Phone and e-mail print unless switched off, the tax ID only when switched on. A failed
  // condition leaves false or an empty value, which `present` drops. The customer's company is
  // left out where it repeats the name.
  return {
    firm: record.company_name,
    firmLines: present([
      record.company_address,
      cityLine(record.company_city, record.company_state, record.company_zip),
      branding.show_company_phone !== false && record.company_phone,
      branding.show_company_email !== false && record.company_email,
      record.company_website,
      branding.show_tax_id === true && record.company_tax_id && `Tax ID: ${record.company_tax_id}`,
    ]),
    customer: customer || 'Customer',
    customerLines: present([
      company !== customer && company,
      record.billing_address,
      present([place, isAbroad && record.billing_country]).join(', '),
    ]),
  };
}

export function paperSizeOf({ company_country: country }: Pick<DocumentRecord, 'company_country'>): 'letter' | 'a4' {
  // 'U.S.A.' becomes 'united states' and gets letter; 'Germany' is not in the list and gets A4.
  return letterCountries.includes(countryOf(country)) ? 'letter' : 'a4';
}

/** The texts among these that say something. */
export function present(values: readonly (string | null | undefined | false)[]): string[] {
  // Texts of nothing but white space are dropped; the others stay as they are, untrimmed.
  return values.filter((value): value is string => typeof value === 'string' && value.trim() !== '');
}

function cityLine(city?: string | null, state?: string | null, zip?: string | null): string {
  // Gives 'Austin, TX 78701', or 'TX 78701' without a city. With no parts at all the result is
  // empty, and partiesOf leaves the line out.
  return present([city, present([state, zip]).join(' ')]).join(', ');
}

function countryOf(country: string | null | undefined): string {
  const name = country?.trim().toLowerCase() ?? '';
  // A name without an entry passes in lower case, so 'Canada' matches the list as 'canada'.
  return otherNames[name] ?? name;
}
