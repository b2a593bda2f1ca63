// The sales taxes of all Canadian provinces as ready-made codes, which a company adds at once and then changes at will.
import { type Actor, logAuditEvent } from '../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../frame/server/database.ts';
import { getOrCreateItcAccount } from './tax-accounts.ts';
import { type ComponentFields, insertTaxCode, type TaxCodeFields } from './tax-codes.ts';

const gst: ComponentFields = federal('GST', 5);

const CANADIAN_TAX_PRESETS: readonly TaxCodeFields[] = [
  {
    code: 'GST',
    name: 'GST only - no provincial tax',
    description:
      'GST at 5% with no provincial tax. Use in any province - including MB, SK and BC - for items that are GST-only.',
    components: [gst],
  },
  preset('HST-ON', 'HST - Ontario', federal('HST', 13)),
  preset('HST-NS', 'HST - Nova Scotia', federal('HST', 14)),
  preset('HST-15', 'HST - NB/NL/PE', federal('HST', 15)),
  preset('BC', 'British Columbia - GST + PST', gst, { name: 'PST (BC)', rate: 7, account: 'PST Payable' }),
  preset('SK', 'Saskatchewan - GST + PST', gst, { name: 'PST (SK)', rate: 6, account: 'PST Payable' }),
  preset('MB', 'Manitoba - GST + RST', gst, { name: 'RST (MB)', rate: 7, account: 'RST Payable' }),
  preset('QC', 'Quebec - GST + QST', gst, {
    name: 'QST',
    rate: 9.975,
    account: 'QST Payable',
    recoverable: true,
    itcAccount: 'QST Paid (ITC)',
  }),
  preset('ZERO', 'Zero-rated (0%)'),
];

/** Names that a preset had before. Codes that still carry one take the present name. */
const SUPERSEDED_TAX_PRESET_NAMES: Readonly<Record<string, readonly string[]>> = {
  GST: ['GST only (AB/NT/NU/YT)'],
};

function federal(name: string, rate: number): ComponentFields {
  return { name, rate, account: 'GST/HST Payable', recoverable: true, itcAccount: 'GST/HST Paid (ITC)' };
}

function preset(code: string, name: string, ...components: ComponentFields[]): TaxCodeFields {
  return { code, name, description: null, components };
}

/** Adds the codes that the company lacks and answers how many. Each is there for good, even when a later one fails. */
export async function seedCanadianTaxCodes(
  companyId: number,
  actor: Actor,
): Promise<{ created: number; skipped: number }> {
  let created = 0;
  for (const fields of CANADIAN_TAX_PRESETS) {
    await transaction(async (client) => {
      // Two people may ask for the codes at once.
      await client.query("SELECT pg_advisory_xact_lock(hashtext('tax codes'), $1)", [companyId]);
      const { rows } = await client.query<{ id: number }>(
        'SELECT id FROM tax_codes WHERE company_id = $1 AND code = $2',
        [companyId, fields.code],
      );
      if (rows[0]) return bringUpToDate(client, companyId, rows[0].id, fields);
      await insertTaxCode(client, companyId, fields);
      created += 1;
    });
  }
  const summary = `Canadian tax codes seeded (${created} added)`;
  await logAuditEvent(companyId, actor.id, 'tax_code', 0, 'create', { summary }, actor.ip);
  return { created, skipped: CANADIAN_TAX_PRESETS.length - created };
}

/** Gives a code of an earlier version its present name and input tax credits; what users have changed stays. */
async function bringUpToDate(
  client: Transaction,
  companyId: number,
  id: number,
  { code, name, description, components }: TaxCodeFields,
): Promise<void> {
  await client.query(
    `UPDATE tax_codes SET name = $2, description = COALESCE(NULLIF(description, ''), $3)
     WHERE id = $1 AND name = ANY ($4)`,
    [id, name, description, SUPERSEDED_TAX_PRESET_NAMES[code] ?? []],
  );
  for (const component of components.filter(({ recoverable }) => recoverable)) {
    const accountId = await getOrCreateItcAccount(client, companyId, String(component.itcAccount));
    await client.query(
      `UPDATE tax_code_components SET recoverable = TRUE, itc_account_id = COALESCE(itc_account_id, $3)
       WHERE tax_code_id = $1 AND name = $2 AND NOT recoverable`,
      [id, component.name, accountId],
    );
  }
}
