// Templates for adjusting entries: each user's own, and those of the system.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { query, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, readId } from '../../../frame/server/routes.ts';
import { type EntryTemplate, type TemplateLine, templateCategories } from '../../common/entry-templates.ts';
import { requireUser } from './clients.ts';
import { insertOwn } from './own-rows.ts';

export const missingTemplate = 'Template not found or access denied';

export async function listTemplates(call: CompanyCall) {
  const { category, includeSystem } = call.query;
  // AND binds tighter than OR, so includeSystem affects the system's templates only and the user's
  // own are listed either way. Leaving the parameter out includes them; just the text 'false'
  // doesn't. Descending order puts true, and so the system's, first.
  const { rows: templates } = await query<EntryTemplate>(
    `SELECT * FROM adjusting_entry_templates
     WHERE is_active AND (user_id = $1 OR is_system_template AND $3) AND ($2::text IS NULL OR category = $2)
     ORDER BY is_system_template DESC, template_name, id`,
    [requireUser(call), category || null, includeSystem !== 'false'],
  );
  return { templates, categories: templateCategories };
}

/** One that the user may apply. */
export async function findTemplate(userId: number, id: number): Promise<EntryTemplate> {
  const { rows } = await query<EntryTemplate>(
    'SELECT * FROM adjusting_entry_templates WHERE id = $1 AND is_active AND (user_id = $2 OR is_system_template)',
    [id, userId],
  );
  // A template that doesn't exist, is inactive or belongs to somebody else gets one and the same
  // answer.
  if (!rows[0]) throw notFound(missingTemplate);
  return rows[0];
}

export function createTemplate(call: CompanyCall): Promise<{ template: EntryTemplate }> {
  const userId = requireUser(call);
  const fields = fieldsOf(call.body);
  const template_name = readText(fields.template_name);
  if (!template_name || !fields.template_data) throw badRequest('Template name and data are required');
  // No stored lines are passed to nameAccounts, so every account of a new template must belong to
  // the open company. The accounts are looked up with the same client that inserts the template.
  return saveOnce(call.companyId, fields, async (client) => ({
    template: await insertOwn<EntryTemplate>(client, 'adjusting_entry_templates', userId, {
      company_id: call.companyId,
      created_by: userId,
      template_name,
      template_type: readText(fields.template_type) ?? 'adjusting_entry',
      description: readText(fields.description),
      category: readText(fields.category),
      template_data: await nameAccounts(client, call.companyId, fields.template_data, []),
    }),
  }));
}

export function changeTemplate(call: CompanyCall, id: number): Promise<{ template: EntryTemplate }> {
  const fields = fieldsOf(call.body);
  return transaction(async (client) => {
    // Must come first: it checks ownership, locks the row and supplies the stored lines that
    // nameAccounts falls back on.
    const stored = await holdOwn(client, requireUser(call), id, 'Cannot edit system templates');
    const data = await nameAccounts(client, call.companyId, fields.template_data, stored.template_data?.entries ?? []);
    const { rows } = await client.query<EntryTemplate>(
      `UPDATE adjusting_entry_templates
       SET template_name = $2, description = $3, category = $4, template_data = $5, updated_at = now()
       WHERE id = $1 RETURNING *`,
      [id, readText(fields.template_name), readText(fields.description), readText(fields.category), data],
    );
    // The row can't be gone, as holdOwn found and locked it in this transaction.
    return { template: rows[0]! };
  });
}

export function deleteTemplate(call: CompanyCall, id: number): Promise<{ success: true }> {
  return transaction(async (client) => {
    // The DELETE below filters by id alone, so this check is what keeps other users' and the
    // system's templates out of reach.
    await holdOwn(client, requireUser(call), id, 'Cannot delete system templates');
    await client.query('DELETE FROM adjusting_entry_templates WHERE id = $1', [id]);
    return { success: true };
  });
}

/**
 * Finds system templates as well, so that they are refused with their own message instead of
 * seeming not to exist. The lock lasts until the transaction ends and makes a second edit or
 * deletion wait, while foreign key checks on the row can go on. Unlike findTemplate it doesn't ask
 * for is_active.
 */
async function holdOwn(client: Transaction, userId: number, id: number, systemRefusal: string): Promise<EntryTemplate> {
  const { rows } = await client.query<EntryTemplate>(
    'SELECT * FROM adjusting_entry_templates WHERE id = $1 AND (user_id = $2 OR is_system_template) FOR NO KEY UPDATE',
    [id, userId],
  );
  if (!rows[0]) throw notFound(missingTemplate);
  // Tested after the row is found and whoever its user_id names, so a system template stays closed
  // even to that user.
  if (rows[0].is_system_template) throw forbidden(systemRefusal);
  return rows[0];
}

/**
 * Puts numbers and names beside the accounts' ids, by which they are found in other books. A template that is edited in
 * other books than before may keep accounts of the earlier ones.
 */
async function nameAccounts(
  client: Runner,
  companyId: number,
  data: unknown,
  storedLines: readonly TemplateLine[],
): Promise<string | null> {
  if (!data) return null;
  // Other keys of the data are kept as they came; only the entries are rebuilt, with five known
  // fields each.
  const { entries, ...others } = fieldsOf(data);
  const lines = (Array.isArray(entries) ? entries : []).map(fieldsOf);
  const ids = lines.map((line) => readId(line.account_id));
  // Limited to the open company, so an id from other books finds nothing here and depends on the
  // stored lines.
  const { rows } = await client.query<{ id: number; account_number: string | null; account_name: string }>(
    'SELECT id, account_number, account_name FROM accounts WHERE company_id = $1 AND id = ANY ($2)',
    [companyId, ids],
  );
  // Say the lines use accounts 5 and 9 and the company has only 5. Line one takes its number and
  // name from the chart, so a renamed account is brought up to date; line two copies them from a
  // stored line with id 9. If there is none, the whole template is refused.
  const named = lines.map((line, index) => {
    const account =
      rows.find(({ id }) => id === ids[index]) ?? storedLines.find((stored) => stored.account_id === ids[index]);
    if (!account) throw badRequest('Account not found');
    // Debit and credit stay text, because they may hold variables that are filled on applying.
    // amountOf reads '' as zero.
    return {
      account_id: ids[index],
      account_number: account.account_number ?? null,
      account_name: account.account_name ?? null,
      debit: readText(line.debit) ?? '',
      credit: readText(line.credit) ?? '',
    };
  });
  return JSON.stringify({ ...others, entries: named });
}
