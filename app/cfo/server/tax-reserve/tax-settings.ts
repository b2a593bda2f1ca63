// What a company has said about its income tax, and what is assumed until then.
import { readDecimal } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { expenseTypes } from '../../../ledger/common/account-types.ts';
import {
  type AccountOption,
  ENTITY_TYPES,
  type EntityType,
  type TaxReserveSettings,
  usualFederalRates,
} from '../../common/tax-reserve/tax-reserve.ts';

/** Money that is there. A liability has a credit balance, and would count as money that is missing. */
export const RESERVE_ACCOUNT_TYPES: readonly string[] = ['Bank', 'Other Current Asset'];
/** Payments are debited to a prepayment, to the tax that was accrued, or to an expense. */
export const PAYMENT_ACCOUNT_TYPES: readonly string[] = [
  ...['Other Current Asset', 'Prepayment', 'Current Assets', 'Other Current Liability', 'Current Liabilities'],
  ...['Equity', ...expenseTypes],
];

/**
 * The rows are used under their column names, without mapping, and each field may be null.
 * guessEntityType reads just reporting_standard and tax_form; the other two travel along for
 * callers.
 */
export interface TaxedCompany {
  fiscal_year_end: string | null;
  reporting_standard: string | null;
  tax_form: string | null;
  accounting_method: string | null;
}

/**
 * The id must belong to an existing company: the assertion on the first row only satisfies the
 * type checker, and no row would give undefined.
 */
export async function readTaxedCompany(client: Runner, companyId: number): Promise<TaxedCompany> {
  const { rows } = await client.query<TaxedCompany>(
    'SELECT fiscal_year_end, reporting_standard, tax_form, accounting_method FROM companies WHERE id = $1',
    [companyId],
  );
  return rows[0]!;
}

/**
 * Used only while a company has saved nothing. Case is ignored, and the reporting standard
 * outranks the form: FASB_958 with F1120 gives nonprofit, while F1120 alone gives c_corp.
 */
function guessEntityType({ reporting_standard, tax_form }: TaxedCompany): EntityType {
  const form = tax_form?.toLowerCase() ?? '';
  if (['fasb_958', 'gasb'].includes(reporting_standard?.toLowerCase() ?? '') || form === 'f990') return 'nonprofit';
  const types: Record<string, EntityType> = {
    f1120: 'c_corp',
    f1120s: 's_corp',
    f1065: 'partnership',
    schedule_c: 'sole_prop',
  };
  // A missing form has become an empty string, so it ends here like a form the table doesn't know,
  // as llc.
  return types[form] ?? 'llc';
}

/**
 * Answers in one shape whether or not a row exists; saved tells the two apart. The company is
 * looked at only when there is no row, so it affects the assumed values and never the saved ones.
 */
export async function loadSettings(
  client: Runner,
  companyId: number,
  company: TaxedCompany,
): Promise<TaxReserveSettings> {
  // The left join keeps the settings when updated_by matches no user; only updated_by_name is null
  // then.
  const { rows } = await client.query<TaxReserveSettings>(
    `SELECT TRUE AS saved, entity_type, federal_rate::float8, state_rate::float8, effective_rate_override::float8,
       reserve_account_id, estimated_payments_account_id, safe_harbor_prior_year_tax::float8,
       username AS updated_by_name, settings.updated_at
     FROM cfo_tax_reserve_settings settings LEFT JOIN users ON users.id = updated_by WHERE company_id = $1`,
    [companyId],
  );
  // A saved row is returned whole. A rate that was saved as null stays null here and is not
  // replaced by the usual one.
  if (rows[0]) return rows[0];
  const entity_type = guessEntityType(company);
  return {
    ...{ saved: false, entity_type, federal_rate: usualFederalRates[entity_type].rate, state_rate: 0 },
    ...{ effective_rate_override: null, reserve_account_id: null, estimated_payments_account_id: null },
    ...{ safe_harbor_prior_year_tax: null, updated_by_name: null, updated_at: null },
  };
}

/**
 * Replaces all settings of the company at once: a field that the body leaves out is stored as
 * null, not kept. The checks before the transaction throw directly, since the function is not
 * async, rather than through the returned promise.
 */
export function saveSettings({ companyId, userId, actor }: Author, body: unknown): Promise<TaxReserveSettings> {
  const fields = fieldsOf(body);
  const entityType = ENTITY_TYPES.find((each) => each === fields.entity_type);
  if (!entityType) throw badRequest(`entity_type must be one of: ${ENTITY_TYPES.join(', ')}`);
  const [reserveId, paymentsId] = [
    readReference(fields.reserve_account_id),
    readReference(fields.estimated_payments_account_id),
  ];
  // Two empty choices are equal as well, so null has to be let through first.
  if (reserveId !== null && reserveId === paymentsId)
    throw badRequest('Choose different accounts for the reserve and for estimated payments.');
  // The order must match $3 to $8 of the insert below; the company and the entity type come before
  // them, the user after.
  const columns = [
    readRate('Federal rate', fields.federal_rate),
    readRate('State rate', fields.state_rate),
    readRate('Effective rate', fields.effective_rate_override),
    ...[reserveId, paymentsId, readTax(fields.safe_harbor_prior_year_tax)],
  ];
  return transaction(async (client) => {
    // Both accounts are checked before the insert, so a refused one keeps the row from being
    // written.
    await requireType(client, companyId, reserveId, RESERVE_ACCOUNT_TYPES);
    await requireType(client, companyId, paymentsId, PAYMENT_ACCOUNT_TYPES);
    await client.query(
      `INSERT INTO cfo_tax_reserve_settings (company_id, entity_type, federal_rate, state_rate, effective_rate_override,
         reserve_account_id, estimated_payments_account_id, safe_harbor_prior_year_tax, updated_by)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9)
       ON CONFLICT (company_id) DO UPDATE SET entity_type = excluded.entity_type, federal_rate = excluded.federal_rate,
         state_rate = excluded.state_rate, effective_rate_override = excluded.effective_rate_override,
         reserve_account_id = excluded.reserve_account_id,
         estimated_payments_account_id = excluded.estimated_payments_account_id,
         safe_harbor_prior_year_tax = excluded.safe_harbor_prior_year_tax, updated_by = excluded.updated_by, updated_at = now()`,
      [companyId, entityType, ...columns, userId],
    );
    auditChange(client, companyId, actor, 'company', companyId, 'update', 'Settings of the tax reserve changed');
    // Reading through the same client sees the row just written, before the transaction ends, and
    // answers with the same shape as a plain load.
    return loadSettings(client, companyId, await readTaxedCompany(client, companyId));
  });
}

/**
 * Returns the decimal as text, so the stored rate never passes through floating point; Number
 * serves only the comparison. Empty gives null, 0 and 100 are accepted, and 100.5 is refused.
 */
function readRate(label: string, value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const rate = readDecimal(value, { digits: 7, decimals: 3 });
  // The range is tested in the positive and then negated, so NaN would be refused too.
  if (rate === null || !(Number(rate) >= 0 && Number(rate) <= 100))
    throw badRequest(`${label} must be a percentage from 0 to 100.`);
  return rate;
}

/**
 * The sign is read from the text, which spares a long amount the rounding of Number. Empty means
 * unknown and gives null, unlike 0.
 */
function readTax(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const tax = readDecimal(value, { digits: 15, decimals: 2 });
  if (tax === null || tax.startsWith('-')) throw badRequest('Last year’s tax must be an amount from 0 on.');
  return tax;
}

/**
 * No account chosen is fine. The lookup includes the company, so another company's account counts
 * as not found.
 */
async function requireType(client: Runner, companyId: number, id: number | null, types: readonly string[]) {
  if (id === null) return;
  const { rows } = await client.query<{ account_name: string; account_type: string }>(
    'SELECT account_name, account_type FROM accounts WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw badRequest('An account was not found in this company');
  const { account_name: name, account_type: type } = rows[0];
  if (!types.includes(type)) throw badRequest(`"${name}" is a ${type} account and cannot be used for this`);
}

/**
 * One query serves both lists. A type that both constants name, Other Current Asset, puts its
 * accounts into both. Accounts whose is_active is null are offered; inactive ones are not, though
 * requireType would still accept them.
 */
export async function accountOptions(
  companyId: number,
): Promise<{ reserve: AccountOption[]; payments: AccountOption[] }> {
  const { rows } = await database.query<AccountOption>(
    `SELECT id, concat_ws(' ', account_number, account_name) AS name, account_type AS type FROM accounts
     WHERE company_id = $1 AND is_active IS NOT FALSE AND account_type = ANY ($2::text[])
     ORDER BY account_type, account_number NULLS LAST, account_name`,
    [companyId, [...RESERVE_ACCOUNT_TYPES, ...PAYMENT_ACCOUNT_TYPES]],
  );
  // Filtering keeps the order of the query, so both lists stay sorted by type, number and name.
  return {
    reserve: rows.filter(({ type }) => RESERVE_ACCOUNT_TYPES.includes(type)),
    payments: rows.filter(({ type }) => PAYMENT_ACCOUNT_TYPES.includes(type)),
  };
}
