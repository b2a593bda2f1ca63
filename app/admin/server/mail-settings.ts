// How a company sends its e-mail, and whether its customers are reminded of what they owe. Both stand on the company's
// own row, where the senders read them.

import { todayLocal } from '../../frame/common/local-dates.ts';
import type { Actor } from '../../frame/server/audit.ts';
import { query, transaction } from '../../frame/server/database.ts';
import { encrypt } from '../../frame/server/encryption.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { auditSettings } from './companies.ts';

export const emailMethods = ['relay', 'smtp', 'mailto'];

/** The settings that are free texts. */
export const emailTexts = [
  'reply_to_email',
  'invoice_thank_you_url',
  'smtp_host',
  'smtp_user',
  'smtp_password',
  'smtp_from_name',
  'smtp_from_email',
];

export interface ReminderSettings {
  enabled: boolean;
  days_before_due: number;
  days_after_due: number[];
}

export const usualReminders: ReminderSettings = { enabled: false, days_before_due: 3, days_after_due: [7, 14, 30] };

const shownColumns = `id, name, email_method, reply_to_email, invoice_thank_you_url, smtp_host, smtp_port, smtp_secure,
  smtp_user, smtp_from_name, smtp_from_email`;

/** Replaces all settings; only the password stays when none is given. */
export async function saveEmailSettings(
  companyId: number,
  settings: Record<string, unknown>,
  actor: Actor,
): Promise<unknown> {
  return transaction(async (client) => {
    const { rows: stored } = await client.query<Record<string, unknown>>(
      `SELECT ${shownColumns}, smtp_password_host FROM companies WHERE id = $1 FOR NO KEY UPDATE`,
      [companyId],
    );
    const { smtp_password_host: knownHost, ...before } = stored[0]!;
    // Whoever sends the stored password to a server of their own would read it there, and it may open a whole mailbox.
    if (knownHost && settings.smtp_host && settings.smtp_host !== knownHost && !settings.smtp_password)
      throw badRequest('Please enter the password for the new mail server, too.');
    const { rows } = await client.query<Record<string, unknown>>(
      `UPDATE companies SET
         email_method = $2, reply_to_email = $3, invoice_thank_you_url = $4, smtp_host = $5, smtp_port = $6,
         smtp_secure = $7, smtp_user = $8, smtp_password = COALESCE($9, smtp_password), smtp_from_name = $10,
         smtp_from_email = $11,
         smtp_password_host = CASE WHEN COALESCE($9, smtp_password) IS NOT NULL THEN COALESCE($5, smtp_password_host) END
       WHERE id = $1
       RETURNING ${shownColumns}`,
      [
        companyId,
        settings.email_method || 'relay',
        settings.reply_to_email || null,
        settings.invoice_thank_you_url || null,
        settings.smtp_host || null,
        settings.smtp_port || null,
        settings.smtp_secure !== false,
        settings.smtp_user || null,
        encrypt(settings.smtp_password ? String(settings.smtp_password) : null),
        settings.smtp_from_name || null,
        settings.smtp_from_email || null,
      ],
    );
    const after = rows[0]!;
    const changed = Object.keys(after).filter((name) => after[name] !== before[name]);
    if (settings.smtp_password) changed.push('smtp_password');
    if (changed.length > 0) auditSettings(client, companyId, actor, changed);
    return after;
  });
}

export async function readReminderSettings(companyId: number): Promise<unknown> {
  const { rows } = await query('SELECT reminder_settings FROM companies WHERE id = $1', [companyId]);
  if (!rows[0]) throw notFound('Company not found');
  return rows[0].reminder_settings ?? usualReminders;
}

/** Keeps the day on which reminders are switched on: they ask for nothing that fell due before. */
export async function saveReminderSettings(
  companyId: number,
  settings: { enabled: boolean },
  actor: Actor,
): Promise<void> {
  await transaction(async (client) => {
    await client.query(
      `UPDATE companies SET reminder_settings = $2, reminders_since = CASE
         WHEN NOT $3 OR reminder_settings->>'enabled' = 'true' THEN reminders_since ELSE $4::date END
       WHERE id = $1`,
      [companyId, JSON.stringify(settings), settings.enabled, todayLocal()],
    );
    auditSettings(client, companyId, actor, [`payment reminders ${settings.enabled ? 'on' : 'off'}`]);
  });
}
