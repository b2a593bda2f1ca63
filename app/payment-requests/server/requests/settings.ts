// What a company has decided for its payment requests.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import type { DeskSettings } from '../../common/requests.ts';

/** Those of a company that never saved any are the usual ones. */
export async function loadTamrixSettings(companyId: number, client: Runner = database): Promise<DeskSettings> {
  // The join starts from companies, so a company without a settings row still yields a row, and
  // COALESCE fills its NULLs: Zelle off, no unsupported institutions, payee notices on. A row
  // whose switch columns are NULL gets the same defaults.
  const { rows } = await client.query<DeskSettings>(
    `SELECT company.id AS company_id, COALESCE(zelle_send_enabled, FALSE) AS zelle_send_enabled,
       COALESCE(zelle_unsupported_institutions, '{}') AS zelle_unsupported_institutions,
       COALESCE(default_notify_payee_on_paid, TRUE) AS default_notify_payee_on_paid
     FROM companies company LEFT JOIN tamrix_settings ON company_id = company.id WHERE company.id = $1`,
    [companyId],
  );
  // The id has to belong to an existing company. Then there is exactly one row, since company_id
  // is unique in tamrix_settings and the join can't multiply it.
  return rows[0]!;
}

/**
 * Saves just the switches that the body holds as booleans and returns the settings as they then
 * stand. For a company without a row, a body with zelle_send_enabled true alone stores TRUE and
 * NULL, which reads back as Zelle on and notices on.
 */
export function saveDeskSettings(author: Author, body: unknown): Promise<DeskSettings> {
  const fields = fieldsOf(body);
  // Null stands for "not given", so a text such as "false" leaves the stored switch alone and
  // isn't taken as true.
  const readSwitch = (value: unknown) => (typeof value === 'boolean' ? value : null);
  const sendsZelle = readSwitch(fields.zelle_send_enabled);
  const tellsPayee = readSwitch(fields.default_notify_payee_on_paid);
  return transaction(async (client) => {
    // In the update, a NULL parameter falls back to the stored column, while FALSE isn't NULL and
    // does overwrite. The list of unsupported institutions isn't touched here.
    await client.query(
      `INSERT INTO tamrix_settings AS stored (company_id, zelle_send_enabled, default_notify_payee_on_paid)
       VALUES ($1, $2, $3)
       ON CONFLICT (company_id) DO UPDATE SET updated_at = now(),
         zelle_send_enabled = COALESCE(excluded.zelle_send_enabled, stored.zelle_send_enabled),
         default_notify_payee_on_paid = COALESCE(excluded.default_notify_payee_on_paid, stored.default_notify_payee_on_paid)`,
      [author.companyId, sendsZelle, tellsPayee],
    );
    // Read through the transaction's own client, because a query outside it wouldn't see the row
    // before the commit. The summary thus names both switches as they are now, also the one that
    // wasn't sent.
    const settings = await loadTamrixSettings(author.companyId, client);
    const summary = `Payment requests: Zelle payments ${settings.zelle_send_enabled ? 'on' : 'off'}, notices to paid vendors ${settings.default_notify_payee_on_paid ? 'on' : 'off'}`;
    auditChange(client, author.companyId, author.actor, 'company', author.companyId, 'update', summary);
    return settings;
  });
}

/** The desk offers no Zelle payment from its accounts any more. */
export async function rememberUnsupported(companyId: number, institution: string): Promise<void> {
  // Adds the institution once: if the exact text is in the list already, the WHERE skips the
  // update and updated_at keeps its value. Appending to the stored array inside the statement
  // keeps both names when two calls arrive together. A row created here leaves both switches NULL,
  // so their defaults still apply.
  await database.query(
    `INSERT INTO tamrix_settings AS stored (company_id, zelle_unsupported_institutions) VALUES ($1, ARRAY[$2])
     ON CONFLICT (company_id) DO UPDATE SET updated_at = now(),
       zelle_unsupported_institutions = stored.zelle_unsupported_institutions || excluded.zelle_unsupported_institutions
     WHERE $2 <> ALL (stored.zelle_unsupported_institutions)`,
    [companyId, institution],
  );
}
