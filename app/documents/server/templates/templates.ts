// The templates that a company has for its invoices and estimates. At most one is the default for a kind of document.
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import { isColor, isFontFamily } from '../../common/paper/branding.ts';
import { type InvoiceTemplate, templateKinds } from '../../common/paper/templates.ts';

/**
 * Without company_id, which answers don't carry.
 */
const columns = `id, name, description, template_kind, is_default, field_config, style_config, display_order, created_at,
  updated_at`;
const nameIsTaken = new Refusal(409, 'A template with this name already exists');
const templateIsMissing = notFound('Template not found');

/** All of them, or those that serve a kind of document. The default comes first. Logos may weigh megabytes. */
export async function listTemplates(
  companyId: number,
  kind: string | null,
  withLogos = true,
): Promise<InvoiceTemplate[]> {
  // A kind of 'estimate' finds the templates for estimates and those for 'both'; null finds all.
  // An unknown kind isn't refused and finds just those for 'both'. The minus operator drops the
  // logo_data key from the JSON that is returned, while the stored row keeps it.
  const { rows } = await database.query<InvoiceTemplate>(
    `SELECT id, name, description, template_kind, is_default, field_config,
       CASE WHEN $3 THEN style_config ELSE style_config - 'logo_data' END AS style_config,
       display_order, created_at, updated_at
     FROM invoice_templates
     WHERE company_id = $1 AND ($2::text IS NULL OR template_kind IN ($2, 'both'))
     ORDER BY is_default DESC, display_order, name`,
    [companyId, kind, withLogos],
  );
  return rows;
}

/**
 * An id of null finds nothing, since a comparison with NULL is never true. The client is a
 * parameter so that changeTemplate can read within its transaction.
 */
export async function findTemplate(
  client: Runner,
  companyId: number,
  id: number | null,
): Promise<InvoiceTemplate | null> {
  const { rows } = await client.query<InvoiceTemplate>(
    `SELECT ${columns} FROM invoice_templates WHERE company_id = $1 AND id = $2`,
    [companyId, id],
  );
  return rows[0] ?? null;
}

export async function readTemplate(companyId: number, id: number): Promise<InvoiceTemplate> {
  const template = await findTemplate(database, companyId, id);
  if (!template) throw templateIsMissing;
  return template;
}

export function createTemplate(companyId: number, body: unknown): Promise<InvoiceTemplate> {
  const fields = fieldsOf(body);
  const name = textOrNull(fields.name);
  if (!name) throw badRequest('Name is required');
  // The configurations are JSON text by now, hence '{}' as a string for a missing one.
  const template = {
    name,
    description: textOrNull(fields.description),
    template_kind: readKind(fields.template_kind) ?? 'invoice',
    is_default: Boolean(fields.is_default),
    field_config: readConfig(fields, 'field_config') ?? '{}',
    style_config: readConfig(fields, 'style_config') ?? '{}',
  };
  // The refusal wraps the whole transaction and not just the insert. A name that is taken thus
  // undoes the clearing of the old default too.
  return refuseDuplicate(nameIsTaken, () =>
    transaction(async (client) => {
      // There is no row to spare yet, so the id is null.
      if (template.is_default) await clearDefault(client, companyId, template.template_kind, null);
      return withoutCompany(await insertRow<InvoiceTemplate>(client, 'invoice_templates', companyId, template));
    }),
  );
}

/** What the body leaves out, or sends as null, stays as it is. */
export function changeTemplate(companyId: number, id: number, body: unknown): Promise<InvoiceTemplate> {
  const fields = fieldsOf(body);
  return refuseDuplicate(nameIsTaken, () =>
    transaction(async (client) => {
      // Read first because the stored kind is needed when the body names a new default without a
      // kind.
      const stored = await findTemplate(client, companyId, id);
      if (!stored) throw templateIsMissing;
      const kind = readKind(fields.template_kind);
      // The new kind counts before the stored one: an invoice template that becomes the default
      // for estimates displaces the default for estimates. Its own id is spared.
      if (fields.is_default === true) await clearDefault(client, companyId, kind ?? stored.template_kind, id);
      // An empty description clears the stored text, while null leaves it. A configuration
      // replaces the stored one as a whole, so keys that the body omits from it are lost.
      const changes = {
        name: textOrNull(fields.name),
        description: typeof fields.description === 'string' ? fields.description.trim() : null,
        template_kind: kind,
        is_default: typeof fields.is_default === 'boolean' ? fields.is_default : null,
        field_config: readConfig(fields, 'field_config'),
        style_config: readConfig(fields, 'style_config'),
      };
      // Null stands for 'not given' here, and only null is dropped. An is_default of false passes
      // the filter and is stored.
      const given = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== null));
      // The time is set in any case, so even an empty body leaves a column to update.
      const changed = { ...given, updated_at: new Date() };
      return withoutCompany((await updateRow<InvoiceTemplate>(client, 'invoice_templates', companyId, id, changed))!);
    }),
  );
}

/**
 * Deleting the default doesn't make another template the default.
 */
export async function deleteTemplate(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query('DELETE FROM invoice_templates WHERE company_id = $1 AND id = $2', [
    companyId,
    id,
  ]);
  if (rowCount === 0) throw templateIsMissing;
}

/** Makes room for a new default. Locked in one order, so that two of them can't wait for each other. */
async function clearDefault(client: Transaction, companyId: number, kind: string, exceptId: number | null) {
  // Locks all templates of the company, not just those about to change. The UPDATE alone sets no
  // order in which it locks its rows.
  await client.query('SELECT FROM invoice_templates WHERE company_id = $1 ORDER BY id FOR NO KEY UPDATE', [companyId]);
  // For 'invoice' this clears defaults of kind 'invoice' and 'both'; for 'both' the list holds the
  // same kind twice, so the other kinds keep theirs. IS DISTINCT FROM is needed for a null
  // exceptId: it is then true for every id, whereas <> would give NULL and clear nothing.
  await client.query(
    `UPDATE invoice_templates SET is_default = FALSE, updated_at = now()
     WHERE company_id = $1 AND is_default AND template_kind IN ($2, 'both') AND id IS DISTINCT FROM $3`,
    [companyId, kind, exceptId],
  );
}

/**
 * An empty string counts as not given. The caller decides what that means: 'invoice' for a new
 * template, no change for a stored one.
 */
function readKind(value: unknown): string | null {
  if (value === undefined || value === null || value === '') return null;
  const kind = templateKinds.find((known) => known === value);
  if (!kind) throw badRequest('template_kind must be invoice, estimate, or both');
  return kind;
}

/**
 * Returns JSON text for the column, or null if nothing was given. Arrays need their own test
 * because typeof calls them objects too.
 */
function readConfig(fields: Record<string, unknown>, name: 'field_config' | 'style_config'): string | null {
  const value = fields[name];
  if (value === undefined || value === null) return null;
  if (typeof value !== 'object' || Array.isArray(value)) throw badRequest(`${name} must be an object`);
  const { brand_color: brand, accent_color: accent, font_family: font } = value as Record<string, unknown>;
  // They reach the styles of pages.
  if ([brand, accent].some((color) => color && !isColor(color)))
    throw badRequest('The colours of a template must be written like #2563eb');
  // As with the colours, an empty or missing font passes, so a template needn't set one.
  if (font && !isFontFamily(font)) throw badRequest('The font of a template must be a list of font names');
  return JSON.stringify(value);
}

/**
 * Works on a copy, and does nothing to a row that has no company_id.
 */
function withoutCompany<Row>(row: Row): Row {
  const { company_id: _company, ...others } = row as Row & { company_id?: number };
  return others as Row;
}
