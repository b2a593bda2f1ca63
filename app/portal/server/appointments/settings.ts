// How a company takes appointments, whether customers book by themselves, and whether another system bills the work.
import { randomBytes } from 'node:crypto';
import { DOVARI_CONFLICTING_PROVIDERS } from '../../../connectors/server/dovari-conflicts.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { markup } from '../../../frame/common/markup.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { type DovariSettings, paymentModes } from '../../common/appointments.ts';

export type SettingsRow = DovariSettings & { company_id: number; published_digest: string | null };

/**
 * Creates nothing: null means that the company has no row yet. It takes the runner from its
 * caller, so it can also read inside an open transaction.
 */
export async function findSettings(client: Runner, companyId: number): Promise<SettingsRow | null> {
  const { rows } = await client.query<SettingsRow>('SELECT * FROM dovari_settings WHERE company_id = $1', [companyId]);
  return rows[0] ?? null;
}

/**
 * A company gets its row at the first read, filled with the defaults of the table.
 */
export async function readSettings(companyId: number): Promise<SettingsRow> {
  const stored = await findSettings(database, companyId);
  if (stored) return stored;
  // Two first reads at once may both get here. The conflict clause lets the later insert pass
  // without an error, and the read that follows finds the row whichever of them made it.
  await database.query('INSERT INTO dovari_settings (company_id) VALUES ($1) ON CONFLICT DO NOTHING', [companyId]);
  return (await findSettings(database, companyId))!;
}

/**
 * Too small or unreadable falls back to the usual value, while too large is cut to the most. For
 * the slot length (60, 5, 1440), '90 min' gives 90, '3' gives 60, '2000' gives 1440 and 'abc'
 * gives 60, as NaN fails the comparison.
 */
const wholeNumber = (value: unknown, usual: number, least: number, most: number): number => {
  const number = Number.parseInt(String(value), 10);
  return number >= least ? Math.min(number, most) : usual;
};

/**
 * Accepts what is above 0 and up to 100, as text with two decimals to suit the DECIMAL(5,2)
 * columns: '12.5' becomes '12.50'. Anything else, 0 included, becomes 10, so a discount is
 * switched off by its enabled flag and not by its percentage.
 */
const percent = (value: unknown): string | number => {
  const number = Number(value);
  return number > 0 && number <= 100 ? number.toFixed(2) : 10;
};

/**
 * Expects the whole form. A field left out of the body is not kept as stored but set to its
 * fallback: switches go off, numbers return to their usual values.
 */
export function saveSettings({ companyId, actor }: Author, body: unknown): Promise<SettingsRow> {
  const fields = fieldsOf(body);
  const color = readText(fields.booking_page_color);
  const isPublic = fields.allow_public_booking === true;
  return transaction(async (client) => {
    // The columns are spelled out here instead of being taken from the body, because store puts
    // their names into the SQL as they are.
    const settings = await store(client, companyId, {
      slot_duration_minutes: wholeNumber(fields.slot_duration_minutes, 60, 5, 1440),
      buffer_minutes: wholeNumber(fields.buffer_minutes, 0, 0, 1440),
      max_daily_appointments: wholeNumber(fields.max_daily_appointments, 20, 1, 1000),
      default_payment_mode: paymentModes.find((mode) => mode === fields.default_payment_mode) ?? 'pay_later',
      auto_invoice_on_complete: fields.auto_invoice_on_complete === true,
      default_location: readText(fields.default_location),
      default_reminder_hours: wholeNumber(fields.default_reminder_hours, 24, 1, 8760),
      military_discount_enabled: fields.military_discount_enabled === true,
      military_discount_percent: percent(fields.military_discount_percent),
      senior_discount_enabled: fields.senior_discount_enabled === true,
      senior_discount_percent: percent(fields.senior_discount_percent),
      allow_public_booking: isPublic,
      booking_page_title: readText(fields.booking_page_title),
      booking_page_description: readText(fields.booking_page_description),
      booking_page_color: color && /^#[0-9a-f]{6}$/i.test(color) ? color : null,
    });
    const summary = `Appointment settings changed${isPublic ? ', customers book online' : ''}`;
    auditChange(client, companyId, actor, 'appointment_settings', companyId, 'update', summary);
    // The token is made once, when booking is first opened to customers. Switching it off and on
    // again keeps the old token, so addresses already handed out work again. 18 random bytes give
    // 24 characters that need no escaping in an address.
    if (!isPublic || settings.public_booking_token) return settings;
    return store(client, companyId, { public_booking_token: randomBytes(18).toString('base64url') });
  });
}

/**
 * Inserts the row or changes only the named columns, leaving the others alone. Names go straight
 * into the statement and so must come from code, never from a request; values travel as
 * parameters. With read_only and read_only_reason, $1 is the company and the two values are $2 and
 * $3.
 */
async function store(client: Transaction, companyId: number, columns: Record<string, unknown>): Promise<SettingsRow> {
  const names = Object.keys(columns);
  const { rows } = await client.query<SettingsRow>(
    `INSERT INTO dovari_settings (company_id, ${names.join(', ')})
     VALUES ($1, ${names.map((_, index) => `$${index + 2}`).join(', ')})
     ON CONFLICT (company_id) DO UPDATE SET ${names.map((name) => `${name} = excluded.${name}`).join(', ')}, updated_at = now()
     RETURNING *`,
    [companyId, ...Object.values(columns)],
  );
  // Insert and update both return their row, so there is exactly one.
  return rows[0]!;
}

/** Hands invoices and card payments over to another system, so that no job is billed twice, or takes them back. */
export async function setReadOnly({ companyId, actor }: Author, body: unknown): Promise<boolean> {
  const { read_only, provider_slug } = fieldsOf(body);
  const isOn = read_only === true;
  const slug = String(provider_slug ?? '').toLowerCase();
  // An unknown or absent slug does not stop the switch; only the wording of the reason and of the
  // audit entry becomes general.
  const provider = DOVARI_CONFLICTING_PROVIDERS.get(slug) ?? 'a connected system';
  // Null when switched off, which store writes like any other value, so the old reason does not
  // linger.
  const reason = isOn
    ? `Dovari is read-only because ${provider} handles your invoicing. Turn this off in Dovari settings if you want to invoice from here again.`
    : null;
  await transaction(async (client) => {
    // The switch and its audit entry share one transaction. Only these two columns and updated_at
    // change, so the booking settings stay as they were.
    await store(client, companyId, { read_only: isOn, read_only_reason: reason });
    const summary = isOn ? `Appointments are billed by ${provider}` : 'Appointments are billed here again';
    auditChange(client, companyId, actor, 'appointment_settings', companyId, 'update', summary);
  });
  return isOn;
}

/**
 * Uses findSettings and not readSettings, so that merely asking for the addresses does not create
 * a settings row.
 */
export async function readCloudAddresses(companyId: number): Promise<Record<string, string | null>> {
  const settings = await findSettings(database, companyId);
  // Slashes at the end are cut, since the paths below bring their own.
  const base = supportServiceUrl()?.replace(/\/+$/, '');
  // The token outlives the switch, so its presence alone does not mean that customers may book;
  // the flag has to be asked as well.
  const token = settings?.allow_public_booking ? settings.public_booking_token : null;
  if (!token || !base) return { cloud_url: null, widget_url: null };
  const cloud_url = `${base}/book/${token}`;
  const widget_script = `${base}/dovari-widget`;
  const style = 'border-radius: 12px; box-shadow: 0 2px 12px rgba(0, 0, 0, 0.1);';
  return {
    cloud_url,
    widget_script,
    widget_embed: markup`<script src="${widget_script}" data-token="${token}"></script>`.text,
    iframe_embed:
      markup`<iframe src="${cloud_url}" width="100%" height="700" frameborder="0" style="${style}"></iframe>`.text,
  };
}
