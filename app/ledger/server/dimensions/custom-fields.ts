// Fields of their own that companies add to invoices, estimates, bills, customers, vendors and journal entries.
import { fieldsOf, isEmptyField, textOrNull } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, updateRow } from '../../../frame/server/rows.ts';

/**
 * A row as the table holds it. Fields are listed by display_order and then by name, so equal
 * orders are fine.
 */
export interface FieldDefinition {
  id: number;
  entity_type: string;
  field_name: string;
  field_type: string;
  field_options: string[] | null;
  is_required: boolean;
  is_active: boolean;
  display_order: number;
}

/**
 * The refusal in createDefinition reads this list out in this order, so a new entry changes that
 * text too.
 */
const entityTypes = ['invoice', 'estimate', 'bill', 'customer', 'vendor', 'transaction'];
const fieldTypes = ['text', 'number', 'date', 'dropdown', 'checkbox', 'url', 'email', 'textarea'];

/**
 * One object serves every create and update, so nothing may be added to it for a single call.
 */
const nameIsTaken = new Refusal(409, 'A custom field with that name already exists for this entity type');

export async function readDefinitions(
  client: Runner,
  companyId: number,
  entityType: string | undefined,
): Promise<FieldDefinition[]> {
  // An empty entityType becomes null and then filters nothing, which lists the fields of all
  // kinds. The cast tells the database the type of a parameter that is compared with NULL.
  const { rows } = await client.query<FieldDefinition>(
    `SELECT * FROM custom_field_definitions
     WHERE company_id = $1 AND ($2::text IS NULL OR entity_type = $2)
     ORDER BY entity_type, display_order, field_name`,
    [companyId, entityType || null],
  );
  return rows;
}

/** A type that is not known is stored as text. */
export function createDefinition(companyId: number, body: unknown): Promise<FieldDefinition> {
  // The function isn't async, so bad input throws at the call itself instead of rejecting the
  // promise.
  const fields = fieldsOf(body);
  const fieldName = textOrNull(fields.fieldName);
  if (isEmptyField(fields.entityType) || !fieldName) throw badRequest('entityType and fieldName are required');
  if (!entityTypes.includes(fields.entityType as string))
    throw badRequest(`entityType must be one of: ${entityTypes.join(', ')}`);
  // Only a real true makes a field required; the text "true" doesn't. is_active is not given here,
  // which leaves it to the table's default.
  const columns = {
    entity_type: fields.entityType,
    field_name: fieldName,
    field_type: fieldTypes.includes(fields.fieldType as string) ? fields.fieldType : 'text',
    field_options: optionsJson(fields.fieldOptions),
    is_required: fields.isRequired === true,
    display_order: fields.displayOrder ?? 0,
  };
  // The name isn't looked up beforehand. The insert itself finds the conflict, which also holds
  // when two requests bring the same name at once.
  return refuseDuplicate(nameIsTaken, () => insertRow(database, 'custom_field_definitions', companyId, columns));
}

/** Changes what is sent and not null, as it was sent. The kind of record is fixed. */
export async function updateDefinition(companyId: number, id: number, body: unknown): Promise<FieldDefinition> {
  const fields = fieldsOf(body);
  const sent: Columns = {
    field_name: fields.fieldName,
    field_type: fields.fieldType,
    field_options: optionsJson(fields.fieldOptions),
    is_required: fields.isRequired,
    is_active: fields.isActive,
    display_order: fields.displayOrder,
  };
  // Compares with undefined and null instead of testing for truth, so that false, 0 and an empty
  // list of options get through. A column can't be set back to null this way.
  const changed = Object.entries(sent).filter(([, value]) => value !== undefined && value !== null);
  // An empty name would pass the filter above, so it is refused before anything is written.
  if (fields.fieldName === '') throw badRequest('entityType and fieldName are required');
  // updated_at is always among the columns, so a body without changes still updates the row and
  // returns it. No row means that the id is unknown or belongs to another company.
  const definition = await refuseDuplicate(nameIsTaken, () =>
    updateRow<FieldDefinition>(database, 'custom_field_definitions', companyId, id, {
      ...Object.fromEntries(changed),
      updated_at: new Date(),
    }),
  );
  if (!definition) throw definitionNotFound();
  return definition;
}

/** Deletes the field with what every record holds in it. */
export async function deleteDefinition(companyId: number, id: number): Promise<FieldDefinition> {
  const { rows } = await database.query<FieldDefinition>(
    'DELETE FROM custom_field_definitions WHERE id = $1 AND company_id = $2 RETURNING *',
    [id, companyId],
  );
  if (!rows[0]) throw definitionNotFound();
  return rows[0];
}

/** What one record holds in the active fields of the company. */
export async function readFieldValues(
  client: Runner,
  companyId: number,
  entityType: string,
  entityId: number,
): Promise<unknown[]> {
  // Cleared values stay in the table as rows with NULL, hence the last condition. Those of
  // inactive fields stay as well and show again once the field is active.
  const { rows } = await client.query(
    `SELECT v.id, v.definition_id, v.field_value, d.field_name, d.field_type, d.field_options, d.is_required
     FROM custom_field_values v JOIN custom_field_definitions d ON d.id = v.definition_id
     WHERE v.company_id = $1 AND v.entity_type = $2 AND v.entity_id = $3 AND d.is_active
       AND v.field_value IS NOT NULL
     ORDER BY d.display_order, d.field_name`,
    [companyId, entityType, entityId],
  );
  return rows;
}

/** Stores the values of a record; those of fields that the company doesn't have for this kind of record are skipped. */
export async function saveFieldValues(
  client: Runner,
  companyId: number,
  entityType: string,
  entityId: number,
  entries: unknown,
): Promise<unknown[]> {
  if (!Array.isArray(entries)) throw badRequest('fields must be an array of {definitionId, value}');
  // Keeps the last value for each field: red and then blue for field 5 leaves only blue. Without
  // this the INSERT would meet the same row twice, which ON CONFLICT DO UPDATE refuses with an
  // error.
  const values = new Map<number, string | null>();
  for (const entry of entries) {
    const definitionId = readId(entry?.definitionId);
    // Entries without a readable id are skipped. An empty value becomes null and isn't dropped,
    // because it has to overwrite what was stored before.
    if (definitionId !== null) values.set(definitionId, isEmptyField(entry.value) ? null : String(entry.value));
  }
  // The join drops ids that belong to another company or kind of record, and the returned rows are
  // those that were stored. The conflict key needs neither company nor kind because the definition
  // settles both; this relies on a definition's kind never changing.
  const { rows } = await client.query(
    `INSERT INTO custom_field_values (company_id, definition_id, entity_type, entity_id, field_value)
     SELECT $1, d.id, $2, $3, entry.value
     FROM unnest($4::integer[], $5::text[]) WITH ORDINALITY AS entry (definition_id, value, position)
     JOIN custom_field_definitions d ON d.id = entry.definition_id AND d.company_id = $1 AND d.entity_type = $2
     ORDER BY entry.position
     ON CONFLICT (definition_id, entity_id) DO UPDATE SET field_value = excluded.field_value, updated_at = now()
     RETURNING *`,
    [companyId, entityType, entityId, [...values.keys()], [...values.values()]],
  );
  return rows;
}

/**
 * Null stays a null of the database and doesn't become the JSON text "null", so updateDefinition
 * can filter it out. An empty list becomes "[]" and is stored.
 */
function optionsJson(options: unknown): string | null {
  return options === undefined || options === null ? null : JSON.stringify(options);
}

/**
 * A field of another company gets this same answer, so its existence isn't revealed.
 */
function definitionNotFound(): Refusal {
  return notFound('Custom field definition not found');
}
