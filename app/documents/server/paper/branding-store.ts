// A company's branding: one record for its documents and for every public page that carries its name.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, query, type Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  defaultBranding,
  type InvoiceBranding,
  isColor,
  isFontFamily,
  logoAddress,
} from '../../common/paper/branding.ts';

/**
 * Compared exactly, so 'image/jpg' is refused although 'image/jpeg' is allowed.
 */
const logoTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml', 'image/webp'];
/**
 * Counts characters of base64, not bytes. Four characters carry three bytes, so this is 2,250,000
 * bytes of image.
 */
const longestLogo = 3_000_000;

const text = (value: unknown) => readText(value) ?? '';
/**
 * Only a literal true ticks: the string 'true' and the number 1 both give false.
 */
const tick = (value: unknown) => value === true;
/**
 * Takes numeric strings too: '0.4' becomes 0.4. Whatever is no finite number, such as 'up' or
 * '0.25in', becomes 0 and is not refused.
 */
const inches = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);

/**
 * Pairs each column with the reader for its value. saveBranding puts the resulting names into its
 * SQL text, so these keys must stay fixed column names. The logo has its own functions and is left
 * out here.
 */
const columns: BodyColumns = {
  brand_color: [colorOf('brand_color')],
  accent_color: [colorOf('accent_color')],
  font_family: [readFont],
  template_style: [readText],
  show_logo: [tick],
  show_company_phone: [tick],
  show_company_email: [tick],
  show_tax_id: [tick],
  show_status: [tick],
  envelope_window: [tick],
  envelope_offset_x: [inches],
  envelope_offset_y: [inches],
  envelope_fold_marks: [tick],
  payment_instructions: [text],
  terms_and_conditions: [text],
  thank_you_message: [text],
  custom_footer: [text],
};

/** The stored record, or the defaults of a company that never saved one. */
export async function readBranding(client: Runner, companyId: number): Promise<InvoiceBranding> {
  const { rows } = await client.query<InvoiceBranding>('SELECT * FROM invoice_branding WHERE company_id = $1', [
    companyId,
  ]);
  // The defaults are handed out as the shared object itself, so callers must not change it.
  return rows[0] ?? defaultBranding;
}

/** Keeps the logo, and whatever the body says nothing about. */
export async function saveBranding(companyId: number, body: unknown): Promise<InvoiceBranding> {
  const fields = readColumns(fieldsOf(body), columns);
  const names = Object.keys(fields);
  // Names and values come from the same object and so keep the same order. With brand_color and
  // show_logo sent, the columns are company_id, brand_color, show_logo and the values $1, $2, $3;
  // hence index + 2. With no fields, the record is still created or its updated_at renewed.
  const { rows } = await query<InvoiceBranding>(
    `INSERT INTO invoice_branding (company_id${names.map((name) => `, ${name}`).join('')})
     VALUES ($1${names.map((_, index) => `, $${index + 2}`).join('')})
     ON CONFLICT (company_id) DO UPDATE
       SET updated_at = now()${names.map((name) => `, ${name} = excluded.${name}`).join('')}
     RETURNING *`,
    [companyId, ...Object.values(fields)],
  );
  // DO UPDATE returns the row after an insert and after an update alike, so there is one here.
  return rows[0]!;
}

/**
 * A first logo may come before any other branding; the insert then leaves the remaining columns to
 * the database's defaults. The length is checked before the pattern, so an oversized text is never
 * scanned.
 */
export async function saveLogo(companyId: number, body: unknown): Promise<void> {
  const { logo_data: data, logo_mime_type: type } = fieldsOf(body);
  if (typeof data !== 'string' || !data || isEmptyField(type)) throw badRequest('Logo data and MIME type are required');
  if (!logoTypes.includes(type as string)) throw badRequest('Invalid image type. Allowed: PNG, JPEG, GIF, SVG, WebP');
  if (data.length > longestLogo) throw badRequest('Logo too large. Maximum file size is 2MB.');
  // Accepts bare base64 in either alphabet, with line breaks. A whole data URL is refused for its
  // colon, and quotes or angle brackets don't match either. Only the form is checked; nothing is
  // decoded.
  if (!/^[\w+/\s-]+=*\s*$/.test(data)) throw badRequest('The logo could not be read');
  await query(
    `INSERT INTO invoice_branding (company_id, logo_data, logo_mime_type) VALUES ($1, $2, $3)
     ON CONFLICT (company_id) DO UPDATE
       SET logo_data = excluded.logo_data, logo_mime_type = excluded.logo_mime_type, updated_at = now()`,
    [companyId, data, type],
  );
}

/**
 * Clears two columns instead of deleting the record, which also holds colours and texts. Without a
 * record nothing is created, and the defaults still apply.
 */
export async function deleteLogo(companyId: number): Promise<void> {
  await query(
    'UPDATE invoice_branding SET logo_data = NULL, logo_mime_type = NULL, updated_at = now() WHERE company_id = $1',
    [companyId],
  );
}

/**
 * Both colours are filled in even when none was saved, so a page can use them unchecked. Name and
 * contact lines are null when empty.
 */
export interface PortalBranding {
  company_name: string | null;
  brand_color: string;
  accent_color: string;
  /** A data URL. */
  logo: string | null;
  email: string | null;
  phone: string | null;
  website: string | null;
  address: string | null;
}

/** Name, look and contact lines for public pages. Null without a company or when it can't be read; never rejects. */
export async function portalBranding(companyId: number | null): Promise<PortalBranding | null> {
  if (!companyId) return null;
  try {
    const { rows } = await query<Record<'name' | 'email' | 'phone' | 'website' | Place, string | null>>(
      'SELECT name, email, phone, website, address, city, state, zip FROM companies WHERE id = $1',
      [companyId],
    );
    // An unknown id gives no row; the destructuring then throws, and the catch turns that into
    // null.
    const { name, email, phone, website, address, city, state, zip } = rows[0]!;
    const { brand_color: brand, accent_color: accent, ...branding } = await readBranding(database, companyId);
    // Empty parts leave no stray commas: a city 'Springfield' and zip '12345' without a state give
    // 'Springfield, 12345'.
    const place = [city, state, zip].filter(Boolean).join(', ');
    // A missing accent takes the company's own brand colour before the default accent, so
    // '#123456' alone serves as both.
    return {
      company_name: name || null,
      brand_color: brand || defaultBranding.brand_color!,
      accent_color: accent || brand || defaultBranding.accent_color!,
      logo: logoAddress(branding),
      email: email || null,
      phone: phone || null,
      website: website || null,
      address: [address, place].filter(Boolean).join(' · ') || null,
    };
  } catch (error) {
    console.warn('The public branding of a company could not be read:', error);
    return null;
  }
}

type Place = 'address' | 'city' | 'state' | 'zip';

/** Colours and fonts reach the styles of pages: whatever is none is refused. */
function colorOf(column: string): (value: unknown) => string | null {
  return (value) => {
    // Null clears the colour, which lets the fallbacks apply when it is read.
    if (isEmptyField(value)) return null;
    if (!isColor(value)) throw badRequest(`${column} must be a colour such as #2563eb`);
    return value;
  };
}

function readFont(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  if (!isFontFamily(value)) throw badRequest('font_family must be a list of font names');
  return value;
}
