// Column templates, and which provider a company uses.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import type { ColumnTemplate } from '../../common/payroll-import.ts';
import { builtInTemplates } from '../../common/payroll-providers.ts';

/**
 * The table keeps the mapping as JSON text, so a row differs from a template in this one field
 * until withMapping has parsed it.
 */
type TemplateRow = Omit<ColumnTemplate, 'column_mapping'> & { column_mapping: string };

const withMapping = (row: TemplateRow): ColumnTemplate => ({
  ...row,
  column_mapping: JSON.parse(row.column_mapping),
});

/**
 * The defaults are seeded on demand: when no row read is a default, the built-in ones are
 * inserted. The second read happens only if that insert added a row; otherwise the first list is
 * the answer.
 */
export async function listTemplates(companyId: number): Promise<ColumnTemplate[]> {
  const templates = await readTemplates(companyId);
  const isSeeded = templates.some((template) => template.is_default);
  return !isSeeded && (await seedDefaultPayrollTemplates()) ? readTemplates(companyId) : templates;
}

/**
 * Defaults are picked by their flag because the seed gives them no company_id. They come first,
 * then the company's own by name, with id deciding between equal names so that the order stays the
 * same.
 */
async function readTemplates(companyId: number): Promise<ColumnTemplate[]> {
  const { rows } = await database.query<TemplateRow>(
    `SELECT * FROM payroll_import_templates WHERE company_id = $1 OR is_default
     ORDER BY is_default DESC, template_name, id`,
    [companyId],
  );
  return rows.map(withMapping);
}

/** Answers whether one was missing. */
export async function seedDefaultPayrollTemplates(): Promise<boolean> {
  // One parameter carries all the templates as a JSON array, which the database unfolds into rows.
  // Rows that conflict are skipped and not counted, so rowCount is the number really added.
  const { rowCount } = await database.query(
    `INSERT INTO payroll_import_templates (template_name, provider_name, column_mapping, is_default)
     SELECT template_name, provider_name, column_mapping::text, TRUE
     FROM jsonb_to_recordset($1) AS template (template_name TEXT, provider_name TEXT, column_mapping JSONB)
     ON CONFLICT DO NOTHING`,
    [JSON.stringify(builtInTemplates)],
  );
  return rowCount > 0;
}

/**
 * This is not an async function: a refused body throws at the call itself, before saveOnce is
 * reached, and not through the promise.
 */
export function saveTemplate(companyId: number, body: unknown): Promise<ColumnTemplate> {
  const { templateName, providerName, columnMapping } = fieldsOf(body);
  const name = readText(templateName);
  const mapping = fieldsOf(columnMapping);
  // An empty object counts as no mapping.
  if (!name || Object.keys(mapping).length === 0) throw badRequest('Template name and column mapping are required');
  return saveOnce(companyId, body, async (client) => {
    // The insert runs on the client that saveOnce hands over, not on the shared database. A
    // provider that reads as null is stored as 'custom'.
    const { rows } = await client.query<TemplateRow>(
      `INSERT INTO payroll_import_templates (company_id, template_name, provider_name, column_mapping)
       VALUES ($1, $2, $3, $4) RETURNING *`,
      [companyId, name, readText(providerName) ?? 'custom', JSON.stringify(mapping)],
    );
    return withMapping(rows[0]!);
  });
}

export async function deleteTemplate(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query(
    'DELETE FROM payroll_import_templates WHERE id = $1 AND company_id = $2 AND NOT is_default',
    [id, companyId],
  );
  // An unknown id, a template of another company and a default all delete zero rows, so they share
  // one refusal.
  if (rowCount === 0) throw notFound(missingTemplate);
}

export const missingTemplate = 'Template not found or cannot delete default templates';

/**
 * Null stands both for a company without a provider and for a company that is not found.
 */
export async function readProvider(companyId: number): Promise<string | null> {
  const { rows } = await database.query<{ payroll_provider: string | null }>(
    'SELECT payroll_provider FROM companies WHERE id = $1',
    [companyId],
  );
  return rows[0]?.payroll_provider ?? null;
}

export async function saveProvider(companyId: number, body: unknown): Promise<string | null> {
  const provider = readText(fieldsOf(body).provider);
  // A provider that reads as null is written as null, which clears the earlier choice.
  await database.query('UPDATE companies SET payroll_provider = $2 WHERE id = $1', [companyId, provider]);
  return provider;
}
