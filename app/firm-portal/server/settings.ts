// What the firm has chosen for a company's portal.
import { fieldsOf, textOrNull } from '../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../frame/server/audit.ts';
import { query, transaction } from '../../frame/server/database.ts';
import { outsideOrigin, publicAddress } from '../../frame/server/secure/own-address.ts';
import { type PortalSettings, type SettingsAnswer, usualColors } from '../common/firm-portal.ts';
import { type FirmCall, firmAuthor } from './firm-access.ts';

export const portalPage = '/firm-portal.html';

/**
 * Undefined means that nothing has been saved for the company yet. The upsert in `saveSettings`
 * conflicts on `company_id`, which needs that column to be unique, so there is no second row to
 * choose from.
 */
export async function findSettings(companyId: number): Promise<PortalSettings | undefined> {
  const { rows } = await query<PortalSettings>('SELECT * FROM firm_portal_settings WHERE company_id = $1', [companyId]);
  return rows[0];
}

export async function readSettings({ companyId }: FirmCall): Promise<SettingsAnswer & { success: true }> {
  // Reading writes nothing: a company without a row gets the usual settings, built anew for each
  // call.
  return answer((await findSettings(companyId)) ?? usualSettings(companyId));
}

/**
 * Reading and saving both answer through here, so the caller gets the same shape from either, with
 * the address beside the settings.
 */
const answer = (settings: PortalSettings) => ({
  success: true as const,
  settings,
  portalUrl: publicAddress(portalPage),
  opensOutside: outsideOrigin() !== null,
});

const usualSettings = (company_id: number): PortalSettings => ({
  company_id,
  is_portal_enabled: false,
  firm_name: '',
  firm_logo_path: null,
  firm_tagline: '',
  primary_color: usualColors.primary,
  secondary_color: usualColors.secondary,
  welcome_message: '',
  show_financials: true,
  show_documents: true,
  show_messages: true,
});

export async function saveSettings(call: FirmCall): Promise<SettingsAnswer & { success: true }> {
  const { companyId } = call;
  const fields = fieldsOf(call.body);
  // The order is that of the columns from $2 on, and the audit text below reads `values[0]` as the
  // portal switch. A save replaces all nine: a field left out is not kept as it was. With no
  // switches sent, the portal is off and the three sections are shown, as in `usualSettings`.
  const values = [
    fields.is_portal_enabled === true,
    textOrNull(fields.firm_name),
    textOrNull(fields.firm_tagline),
    colorOr(fields.primary_color, usualColors.primary),
    colorOr(fields.secondary_color, usualColors.secondary),
    textOrNull(fields.welcome_message),
    fields.show_financials !== false,
    fields.show_documents !== false,
    fields.show_messages !== false,
  ];
  const settings = await transaction(async (client) => {
    // The logo path is not among the columns, so a save over an existing row leaves it alone, and
    // RETURNING * still hands it back.
    const { rows } = await client.query<PortalSettings>(
      `INSERT INTO firm_portal_settings (company_id, is_portal_enabled, firm_name, firm_tagline, primary_color, secondary_color,
         welcome_message, show_financials, show_documents, show_messages)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)
       ON CONFLICT (company_id) DO UPDATE SET is_portal_enabled = excluded.is_portal_enabled, firm_name = excluded.firm_name,
         firm_tagline = excluded.firm_tagline, primary_color = excluded.primary_color,
         secondary_color = excluded.secondary_color, welcome_message = excluded.welcome_message,
         show_financials = excluded.show_financials, show_documents = excluded.show_documents,
         show_messages = excluded.show_messages, updated_at = now()
       RETURNING *`,
      [companyId, ...values],
    );
    auditPortal(client, firmAuthor(call, companyId), `Client portal ${values[0] ? 'on' : 'off'}, settings saved`);
    // There is a row in either case, since the conflict branch updates without a WHERE that could
    // skip it.
    return rows[0]!;
  });
  return answer(settings);
}

/** They reach the styles of pages that strangers see. */
function colorOr(value: unknown, usual: string): string {
  // Exactly six hex digits pass, in either case: '#1A2b3C' is kept, while 'red', '#fff' or a
  // colour with more text after it gives the usual one.
  return typeof value === 'string' && /^#[\da-f]{6}$/i.test(value) ? value : usual;
}

/** Who is let into the company's figures, and by whom, stands in its audit log. */
export function auditPortal(
  client: Parameters<typeof auditChange>[0],
  { companyId, actor }: Author,
  summary: string,
): void {
  auditChange(client, companyId, actor, 'company', companyId, 'update', summary);
}
