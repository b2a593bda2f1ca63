// What a form may ask for, and what becomes of the choice that a screen sends.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type FieldDefinition, readDefinitions } from '../../../ledger/server/dimensions/custom-fields.ts';
import {
  type CatalogField,
  type FieldCatalog,
  type FormField,
  nameFields,
  REG_CF_TYPE_MAP,
  REG_STANDARD_FIELDS,
} from '../../common/registration.ts';

/**
 * The catalogue and the check of stored forms both draw on this, so a field switched off can be
 * neither offered nor saved anew.
 */
export async function regCustomFieldDefs(companyId: number): Promise<FieldDefinition[]> {
  return (await readDefinitions(database, companyId, 'customer')).filter((definition) => definition.is_active);
}

export async function readCatalog(companyId: number): Promise<FieldCatalog> {
  const definitions = await regCustomFieldDefs(companyId);
  return { standard: [...REG_STANDARD_FIELDS], custom: definitions.map(catalogField) };
}

/**
 * The key is made from the id, as cf_7 for id 7, so renaming a field doesn't break it. A type
 * without a mapping is asked for as plain text.
 */
const catalogField = ({ id, field_name, field_type, field_options }: FieldDefinition): CatalogField => ({
  key: `cf_${id}`,
  label: field_name,
  type: REG_CF_TYPE_MAP[field_type] ?? 'text',
  custom_field_id: id,
  ...(Array.isArray(field_options) && { options: field_options.map(String) }),
});

/** The fields as they are stored. Those that the company no longer has are left out without a word. */
export async function regNormalizeFields(companyId: number, rawFields: unknown): Promise<FormField[]> {
  // Type and custom_field_id are taken from this catalogue, not from what was sent; the screen
  // decides on order, label, help and whether an answer is required.
  const { standard, custom } = await readCatalog(companyId);
  const fields = new Map<string, FormField>();
  for (const raw of Array.isArray(rawFields) ? rawFields.map(fieldsOf) : []) {
    const isKey = ({ key }: CatalogField) => key === raw.key;
    const known = standard.find(isKey) ?? custom.find(isKey);
    // Of two entries with one key the first wins. The map keeps the order of insertion, and so the
    // order the screen chose.
    if (!known || fields.has(known.key)) continue;
    // Options are taken off here and put back for a select alone.
    const { options, ...field } = known;
    fields.set(known.key, {
      ...field,
      label: readText(raw.label)?.slice(0, 120) ?? known.label,
      required: raw.required === true,
      help: readText(raw.help)?.slice(0, 240) ?? null,
      source: known.custom_field_id ? 'custom' : 'standard',
      ...(known.type === 'select' && options && { options }),
    });
  }
  // Also reached when rawFields is no array, or when it names nothing the company has.
  if (fields.size === 0) throw badRequest('Pick at least one field to collect.');
  if (!nameFields.some((key) => fields.has(key)))
    throw badRequest(
      'Include a name field (first/last name, company name or contact person) so each registration can become a customer.',
    );
  return [...fields.values()];
}
