// The fields of its own that a company prints on documents: a booking number, a job site. Documents keep their values under
// the field's key, so it never changes.
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type TemplateField, TPL_FIELD_SCOPES, TPL_FIELD_TYPES } from '../../common/paper/templates.ts';

/**
 * Leaves out company_id, so the rows can go to the browser as they are.
 */
const columns = `id, field_key, field_label, field_type, field_scope, options, is_active, display_order, created_at,
  updated_at`;
/**
 * Counts the key without a suffix too: 'booking', then 'booking_2' up to 'booking_49'.
 */
const mostFieldsOfOneKey = 49;
/**
 * Also the answer for a field of another company, since the queries below look for id and company
 * together.
 */
const fieldIsMissing = notFound('Custom field not found');

/** Inactive ones too: documents may still hold their values. */
export async function listTemplateFields(client: Runner, companyId: number): Promise<TemplateField[]> {
  // The caller chooses the client, so that createTemplateField can read within its own
  // transaction. Fields with the same display_order follow their labels.
  const { rows } = await client.query<TemplateField>(
    `SELECT ${columns} FROM invoice_template_fields WHERE company_id = $1 ORDER BY display_order, field_label`,
    [companyId],
  );
  return rows;
}

/**
 * The body is checked before the transaction opens, so a refused one takes no lock. The function
 * isn't async: these refusals are thrown at once and not through the promise.
 */
export function createTemplateField(companyId: number, body: unknown): Promise<TemplateField> {
  const fields = fieldsOf(body);
  const label = textOrNull(fields.field_label);
  if (!label) throw badRequest('field_label is required');
  const type = TPL_FIELD_TYPES.find((known) => known === fields.field_type);
  if (!type) throw badRequest(`field_type must be one of: ${TPL_FIELD_TYPES.join(', ')}`);
  const scope = TPL_FIELD_SCOPES.find((known) => known === (fields.field_scope ?? 'header'));
  if (!scope) throw badRequest('field_scope must be header or line');
  // Made from the label just this once. A later change of the label leaves it alone.
  const key = keyOf(label);
  if (!key) throw badRequest('field_label must contain at least one alphanumeric character');
  return transaction(async (client) => {
    // Two fields at the same moment would take the same key and place.
    await client.query('SELECT FROM companies WHERE id = $1 FOR NO KEY UPDATE', [companyId]);
    // Must come after the lock. Read earlier, the list could miss a key that another call is just
    // storing, and both would choose the same one.
    const stored = await listTemplateFields(client, companyId);
    const taken = new Set(stored.map((field) => field.field_key));
    // For 'booking' the suffixes run from index 0 + 2 to index 47 + 2, so the candidates are
    // 'booking', 'booking_2' and so on to 'booking_49'. The first that no field of the company has
    // is taken, inactive fields included.
    const keys = [key, ...Array.from({ length: mostFieldsOfOneKey - 1 }, (_, index) => `${key}_${index + 2}`)];
    const free = keys.find((candidate) => !taken.has(candidate));
    if (!free) throw badRequest('Could not allocate a unique field_key');
    // max() without GROUP BY gives one row even when the company has no fields, so exactly one row
    // is inserted. The first field gets place 0; after a largest place of 4 the next gets 5.
    const { rows } = await client.query<TemplateField>(
      `INSERT INTO invoice_template_fields
         (company_id, field_key, field_label, field_type, field_scope, options, display_order)
       SELECT $1, $2, $3, $4, $5, $6, COALESCE(max(display_order) + 1, 0)
       FROM invoice_template_fields WHERE company_id = $1
       RETURNING ${columns}`,
      [companyId, free, label, type, scope, json(fields.options)],
    );
    return rows[0]!;
  });
}

/** What the body leaves out, or sends as null, stays as it is. */
export async function changeTemplateField(companyId: number, id: number, body: unknown): Promise<TemplateField> {
  // Type and scope are taken out because a wrong value for them is refused, while a wrong
  // is_active or display_order is passed over.
  const { field_type: type, field_scope: scope, ...fields } = fieldsOf(body);
  if (isGiven(type) && !TPL_FIELD_TYPES.some((known) => known === type)) throw badRequest('invalid field_type');
  if (isGiven(scope) && !TPL_FIELD_SCOPES.some((known) => known === scope)) throw badRequest('invalid field_scope');
  // Each null parameter makes COALESCE keep the stored value, so a display_order of 'x' becomes
  // null and changes nothing. It also means that null can't clear the options. The key is not
  // among the columns set here, since documents refer to it.
  const { rows } = await database.query<TemplateField>(
    `UPDATE invoice_template_fields SET
       field_label = COALESCE($3, field_label), field_type = COALESCE($4, field_type),
       field_scope = COALESCE($5, field_scope), options = COALESCE($6, options),
       is_active = COALESCE($7, is_active), display_order = COALESCE($8, display_order), updated_at = now()
     WHERE company_id = $1 AND id = $2 RETURNING ${columns}`,
    [
      companyId,
      id,
      textOrNull(fields.field_label),
      type ?? null,
      scope ?? null,
      json(fields.options),
      typeof fields.is_active === 'boolean' ? fields.is_active : null,
      Number.isInteger(fields.display_order) ? fields.display_order : null,
    ],
  );
  if (!rows[0]) throw fieldIsMissing;
  return rows[0];
}

/**
 * Removes the row for good, whereas is_active = false keeps it in the list. Once it is gone its
 * key is free, and a new field with the same label gets that key again.
 */
export async function deleteTemplateField(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query('DELETE FROM invoice_template_fields WHERE company_id = $1 AND id = $2', [
    companyId,
    id,
  ]);
  if (rowCount === 0) throw fieldIsMissing;
}

/** 'booking_no' for 'Booking no.'. */
function keyOf(label: string): string {
  // Letters and digits of every script stay, and each run of anything else becomes one underscore.
  // 'Booking #' turns into 'booking_' and then 'booking'; '#!' turns into '_' and then nothing,
  // which createTemplateField refuses.
  return label
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '_')
    .replace(/^_+|_+$/g, '');
}

/**
 * False, 0 and an empty string count as given.
 */
function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/**
 * Nothing given must become an SQL NULL and not the JSON text 'null', or COALESCE would overwrite
 * the stored options.
 */
function json(value: unknown): string | null {
  return isGiven(value) ? JSON.stringify(value) : null;
}
