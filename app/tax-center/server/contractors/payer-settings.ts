// The company as the payer on 1099 forms, and its account at the e-file service, whose keys are stored encrypted.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { decryptOrPlain, encrypt } from '../../../frame/server/encryption.ts';
import { type Columns, updateRow } from '../../../frame/server/rows.ts';
import type { PayerSettings } from '../../common/contractors.ts';
import { takeFormTurn } from './forms.ts';

export type SettingsRow = PayerSettings & { id: number; company_id: number };

/**
 * maskSettings hides just these. A column read with readKey belongs here too, or its encrypted
 * text would go out with the answer.
 */
const keyColumns = ['efile_api_key', 'tb_client_secret', 'tb_user_token'] as const;

const payerColumns: BodyColumns = {
  payer_name: [readText],
  payer_name_line2: [readText],
  payer_tin: [readText],
  payer_address1: [readText],
  payer_address2: [readText],
  payer_city: [readText],
  payer_state: [readText],
  payer_zip: [readText],
  payer_phone: [readText],
  efile_provider: [readText],
  efile_api_key: [readKey],
};

const accountColumns: BodyColumns = {
  tb_client_id: [readText],
  tb_client_secret: [readKey],
  tb_user_token: [readKey],
};

/**
 * Masks have to be gone before this runs, so both saves call withoutMasks first: else the dots
 * would be encrypted over the real key.
 */
function readKey(value: unknown): string | null {
  return encrypt(readText(value));
}

/** A key that comes back as it was shown says nothing. */
function withoutMasks(fields: Record<string, unknown>): Record<string, unknown> {
  // maskKey shows 'abcd1234' as eight dots and '1234', and four dots at the start are enough to
  // know it. The field is removed rather than set to null, so that the stored key stays.
  const isShown = (value: unknown) => typeof value === 'string' && value.trim().startsWith('••••');
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => !isShown(value)));
}

export async function readSettings(client: Runner, companyId: number): Promise<SettingsRow | null> {
  const { rows } = await client.query<SettingsRow>('SELECT * FROM form_1099_settings WHERE company_id = $1', [
    companyId,
  ]);
  return rows[0] ?? null;
}

export function maskSettings(settings: SettingsRow): SettingsRow {
  return { ...settings, ...Object.fromEntries(keyColumns.map((name) => [name, maskKey(settings[name])])) };
}

function maskKey(stored: string | null | undefined): string | null | undefined {
  if (!stored) return stored;
  try {
    return `••••••••${decryptOrPlain(stored)!.slice(-4)}`;
  } catch {
    // A key that can't be decrypted still shows as present, just without its ending.
    return '••••••••';
  }
}

/** Keeps what the body says nothing of. */
export async function savePayer(companyId: number, fields: Record<string, unknown>): Promise<SettingsRow> {
  const columns = readColumns(withoutMasks(fields), payerColumns);
  return transaction(async (client) => maskSettings((await store(client, companyId, columns)).after));
}

export const isProduction = ({ tb_environment }: PayerSettings): boolean => tb_environment === 'production';

export async function saveServiceAccount(companyId: number, fields: Record<string, unknown>): Promise<void> {
  // Unlike a masked key, a missing environment is not kept: it becomes the sandbox.
  const tb_environment = readText(fields.tb_environment) ?? 'sandbox';
  const columns = {
    ...readColumns(withoutMasks(fields), accountColumns),
    tb_environment,
    efile_provider: 'taxbandits',
  };
  await transaction(async (client) => {
    const { before, after } = await store(client, companyId, columns);
    // Compared through isProduction, so going from null to 'sandbox' is no change. In the same
    // transaction, the switch and the clearing hold together or not at all.
    if (isProduction(before) !== isProduction(after)) await leaveEnvironment(client, companyId, after);
  });
}

/**
 * The ids of one environment mean nothing in the other. What was only tried out in the sandbox has never reached the tax
 * office, and still has to be filed.
 */
async function leaveEnvironment(client: Transaction, companyId: number, settings: SettingsRow): Promise<void> {
  // Held until the transaction ends, so that nobody whose work takes this turn writes forms while
  // they are reset.
  await takeFormTurn(client, companyId);
  await client.query('UPDATE form_1099_settings SET tb_business_id = NULL WHERE company_id = $1', [companyId]);
  // The business id goes in both directions, but forms are reset only on the way to production.
  // One filed there keeps its state when the account returns to the sandbox.
  if (!isProduction(settings)) return;
  // As drafts without submitted data, these forms follow the books and today's names again.
  await client.query(
    `UPDATE form_1099s SET status = 'draft', submitted_encrypted = NULL, claimed_at = NULL, tb_environment = NULL,
       tb_payee_ref = NULL, reported = NULL, tb_submission_id = NULL, tb_record_id = NULL, irs_status = NULL, irs_status_detail = NULL, transmitted_at = NULL,
       filed_at = NULL, updated_at = now()
     WHERE company_id = $1 AND tb_environment = 'sandbox'`,
    [companyId],
  );
}

async function store(client: Transaction, companyId: number, columns: Columns) {
  // The update is needed even for a row that exists, as DO NOTHING would not return it. It also
  // locks the row until the transaction ends, so two saves take turns and `before` is what the
  // second one really replaces.
  const { rows } = await client.query<SettingsRow>(
    `INSERT INTO form_1099_settings (company_id) VALUES ($1)
     ON CONFLICT (company_id) DO UPDATE SET updated_at = now() RETURNING *`,
    [companyId],
  );
  const [before] = rows;
  const changed = { ...columns, updated_at: new Date() };
  const after = await updateRow<SettingsRow>(client, 'form_1099_settings', companyId, before!.id, changed);
  return { before: before!, after: after! };
}

export async function storeBusinessId(companyId: number, businessId: string): Promise<void> {
  // Changes nothing, and raises no error, for a company without a settings row.
  await database.query('UPDATE form_1099_settings SET tb_business_id = $2, updated_at = now() WHERE company_id = $1', [
    companyId,
    businessId,
  ]);
}
