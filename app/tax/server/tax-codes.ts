// Keeping a company's tax codes. Codes are never deleted, since documents name them: an inactive one is no longer offered.

import { fieldsOf, isEmptyField, sanitizeString, textOrNull } from '../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../frame/server/audit.ts';
import { refuseDuplicate } from '../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../frame/server/database.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { saveOnce } from '../../frame/server/request-keys.ts';
import { readId } from '../../frame/server/routes.ts';
import { requireOwn } from '../../frame/server/rows.ts';
import type { TaxCode } from '../common/tax-codes.ts';
import { getOrCreateItcAccount, getOrCreateTaxPayableAccount } from './tax-accounts.ts';

/** A component as requests and presets give it; accounts are named, or found by their usual names. */
export interface ComponentFields {
  name: string;
  /** Percent. */
  rate?: unknown;
  /**
   * The name of the account for the tax owed. It counts only while `liability_account_id` is
   * empty.
   */
  account?: unknown;
  /**
   * Comes before the name, and must be an account of the same company.
   */
  liability_account_id?: unknown;
  /**
   * Only the boolean true counts; the text 'true' leaves the component unrecoverable.
   */
  recoverable?: unknown;
  itcAccount?: unknown;
  /**
   * Like `itcAccount`, it is read only for a recoverable component.
   */
  itc_account_id?: unknown;
}

/**
 * What insertTaxCode stores. It upper-cases the code itself but checks neither names nor rates, so
 * callers do that first.
 */
export interface TaxCodeFields {
  code: string;
  name: string;
  description: string | null;
  components: readonly ComponentFields[];
}

/**
 * Thrown for a code of the same company only: another company may have the same one.
 */
const codeIsTaken = badRequest('A tax code with that code already exists');
const codeIsMissing = notFound('Tax code not found');

/** The company's codes, inactive ones too, or those of them that are asked for. */
export async function readTaxCodes(
  client: Runner,
  companyId: number,
  ids: readonly number[] | null = null,
): Promise<TaxCode[]> {
  // The left joins keep a code without components, and the FILTER turns its single row of nulls
  // into an empty list with a total of 0. Null for `ids` means all codes, while an empty list
  // finds none. The components are ordered by `sort_order`, then by id, so equal positions still
  // come out the same way each time.
  const { rows } = await client.query<TaxCode>(
    `SELECT code.id, code.code, code.name, code.description, code.is_active, code.is_default IS TRUE AS is_default,
       COALESCE(sum(component.rate), 0)::float AS total_rate,
       COALESCE(json_agg(json_build_object(
         'id', component.id, 'name', component.name, 'rate', component.rate,
         'liability_account_id', component.liability_account_id, 'account_name', liability.account_name,
         'recoverable', component.recoverable,
         'itc_account_id', component.itc_account_id, 'itc_account_name', credit.account_name,
         'sort_order', component.sort_order
       ) ORDER BY component.sort_order, component.id) FILTER (WHERE component.id IS NOT NULL), '[]') AS components
     FROM tax_codes code
     LEFT JOIN tax_code_components component ON component.tax_code_id = code.id
     LEFT JOIN accounts liability ON liability.id = component.liability_account_id
     LEFT JOIN accounts credit ON credit.id = component.itc_account_id
     WHERE code.company_id = $1 AND ($2::integer[] IS NULL OR code.id = ANY ($2))
     GROUP BY code.id
     ORDER BY code.code`,
    [companyId, ids],
  );
  return rows;
}

/**
 * Checks the whole body before the database is touched, then stores the code, its components and
 * the audit record in one go. saveOnce gets the raw body as well as the work.
 */
export function createTaxCode(companyId: number, body: unknown, actor: Actor): Promise<{ id: number }> {
  const { components, ...fields } = fieldsOf(body);
  const [code, name] = [textOrNull(fields.code), textOrNull(fields.name)];
  if (!code || !name) throw badRequest('Code and name are required');
  // A code without a list is allowed and has a total rate of 0, as one for untaxed sales needs.
  const given = readComponents(components) ?? [];
  for (const component of given) {
    const rate = readRate(component.rate);
    // Both ends are allowed. The texts '5' and '9.975' pass, while 100.5, -1, 'much' and a missing
    // rate are refused under the component's name.
    if (rate === null || rate < 0 || rate > 100)
      throw badRequest(`Component "${component.name}" needs a rate between 0 and 100`);
  }
  // Wraps the whole save, so a clash found while inserting is answered with `codeIsTaken`. Asking
  // beforehand would leave a gap between two requests.
  return refuseDuplicate(codeIsTaken, () =>
    saveOnce(companyId, body, async (client) => {
      const description = textOrNull(fields.description);
      const id = await insertTaxCode(client, companyId, { code, name, description, components: given });
      auditChange(client, companyId, actor, 'tax_code', id, 'create', `Tax code ${code.toUpperCase()} created`);
      return { id };
    }),
  );
}

/**
 * Needs the caller's transaction: the code, its components and the accounts made for them must be
 * kept or dropped together.
 */
export async function insertTaxCode(client: Transaction, companyId: number, fields: TaxCodeFields): Promise<number> {
  const { code, name, description, components } = fields;
  const { rows } = await client.query<{ id: number }>(
    'INSERT INTO tax_codes (company_id, code, name, description) VALUES ($1, $2, $3, $4) RETURNING id',
    [companyId, code.toUpperCase(), name, description],
  );
  await insertComponents(client, companyId, rows[0]!.id, components);
  return rows[0]!.id;
}

/** Changes what the body carries. A list of components replaces the stored ones. */
export async function updateTaxCode(companyId: number, id: number, body: unknown, actor: Actor): Promise<void> {
  // Fields are read so that null means "leave it as it is", which the COALESCE calls below rely
  // on.
  const fields = fieldsOf(body);
  const components = readComponents(fields.components);
  // Anything but a boolean is ignored, so the text 'false' doesn't deactivate a code.
  const isActive = typeof fields.is_active === 'boolean' ? fields.is_active : null;
  // Upper case here too, as on insertion; otherwise 'hst' could be stored beside 'HST'.
  const code = textOrNull(fields.code)?.toUpperCase() ?? null;
  const description = typeof fields.description === 'string' ? sanitizeString(fields.description) : null;
  await refuseDuplicate(codeIsTaken, () =>
    transaction(async (client) => {
      const { rowCount } = await client.query(
        `UPDATE tax_codes
         SET code = COALESCE($3, code), name = COALESCE($4, name), description = COALESCE($5, description),
           is_active = COALESCE($6, is_active)
         WHERE id = $1 AND company_id = $2`,
        [id, companyId, code, textOrNull(fields.name), description, isActive],
      );
      // A code of another company matches no row either and is reported as missing. This must come
      // before the components are touched, since the DELETE below looks at the code's id alone.
      if (rowCount === 0) throw codeIsMissing;
      if (components) {
        // The old rows go first, so the new ones may have the same names and positions. An empty
        // list stops after this with no components left.
        await client.query('DELETE FROM tax_code_components WHERE tax_code_id = $1', [id]);
        await insertComponents(client, companyId, id, components);
      }
      auditChange(client, companyId, actor, 'tax_code', id, 'update', 'Tax code updated');
    }),
  );
}

/**
 * The row and its components stay, so documents can still refer to them. Doing it twice is no
 * error, because an inactive code still matches the update.
 */
export function deactivateTaxCode(companyId: number, id: number, actor: Actor): Promise<void> {
  return transaction(async (client) => {
    const { rowCount } = await client.query(
      'UPDATE tax_codes SET is_active = FALSE WHERE id = $1 AND company_id = $2',
      [id, companyId],
    );
    if (rowCount === 0) throw codeIsMissing;
    auditChange(client, companyId, actor, 'tax_code', id, 'delete', 'Tax code deactivated');
  });
}

/** Makes the code the one that new sales receipts start with, in place of another one, or takes the mark from it. */
export function setDefaultTaxCode(companyId: number, id: number, isDefault: boolean): Promise<void> {
  return transaction(async (client) => {
    // All of them, so that of two who choose at once one comes after the other.
    const { rows } = await client.query<{ id: number }>(
      'SELECT id FROM tax_codes WHERE company_id = $1 ORDER BY id FOR NO KEY UPDATE',
      [companyId],
    );
    // Looked up among the locked rows, so the code can't belong to another company.
    if (!rows.some((code) => code.id === id)) throw codeIsMissing;
    // With `isDefault` true this touches the chosen code and the present default: if A has the
    // mark and B is chosen, the expression is false for A and true for B. With false only the
    // chosen row matches and loses its mark, so another default stays.
    await client.query(
      `UPDATE tax_codes SET is_default = $3 AND id = $2
       WHERE company_id = $1 AND (id = $2 OR $3 AND is_default)`,
      [companyId, id, isDefault],
    );
  });
}

/** Null when the request has no list, which leaves the stored components alone. */
function readComponents(value: unknown): ComponentFields[] | null {
  // An empty list passes through as an empty list, which callers tell apart from null.
  if (!Array.isArray(value)) return null;
  return value.map((component) => {
    const fields = fieldsOf(component);
    const name = textOrNull(fields.name);
    if (!name) throw badRequest('Every tax component needs a name');
    // The other fields are kept as they were sent; only the name is tidied. Rates and accounts are
    // checked later.
    return { ...fields, name };
  });
}

/**
 * Gives a number for numbers and for texts that are numbers, else null. Blank text is turned away
 * first because Number would make it 0, and a forgotten rate would become a free one. 'much' and
 * 'Infinity' end as null by the test for a finite number.
 */
function readRate(value: unknown): number | null {
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null;
  return Number.isFinite(Number(value)) ? Number(value) : null;
}

async function insertComponents(
  client: Transaction,
  companyId: number,
  taxCodeId: number,
  components: readonly ComponentFields[],
): Promise<void> {
  const records: object[] = [];
  // One after the other, not at once: a component may name an account that the one before it has
  // just created, and must find that instead of making a second.
  for (const [index, component] of components.entries()) {
    records.push({
      name: component.name,
      rate: readRate(component.rate) ?? 0,
      sort_order: index,
      recoverable: component.recoverable === true,
      ...(await findAccounts(client, companyId, component)),
    });
  }
  // The records are matched to columns by name, and a missing key becomes NULL, which is how a
  // component without credit gets no `itc_account_id`. An empty list inserts nothing.
  await client.query(
    `INSERT INTO tax_code_components
       (company_id, tax_code_id, name, rate, liability_account_id, sort_order, recoverable, itc_account_id)
     SELECT $1, $2, name, rate, liability_account_id, sort_order, recoverable, itc_account_id
     FROM json_populate_recordset(NULL::tax_code_components, $3) ORDER BY sort_order`,
    [companyId, taxCodeId, JSON.stringify(records)],
  );
}

/**
 * Chooses an account in three steps: the id if given, else the name, else a name made from the
 * component's, so 'City' posts to 'City Payable'. A named account is created if the company lacks
 * it.
 */
async function findAccounts(client: Transaction, companyId: number, component: ComponentFields) {
  const { name, account, itcAccount, liability_account_id: liabilityId, itc_account_id: creditId } = component;
  const liability = isEmptyField(liabilityId)
    ? await getOrCreateTaxPayableAccount(client, companyId, textOrNull(account) ?? `${name} Payable`)
    : await checkAccount(client, companyId, liabilityId);
  // Returns before the credit account is looked for, so none is created for a tax that can't be
  // claimed back.
  if (component.recoverable !== true) return { liability_account_id: liability };
  const credit = isEmptyField(creditId)
    ? await getOrCreateItcAccount(client, companyId, textOrNull(itcAccount) ?? `${name} Paid (ITC)`)
    : await checkAccount(client, companyId, creditId);
  return { liability_account_id: liability, itc_account_id: credit };
}

/**
 * Checks a given id against the company, so a component can't post to an account of another one:
 * that is refused as 'Account not found'.
 */
async function checkAccount(client: Runner, companyId: number, value: unknown): Promise<number> {
  const id = readId(value) ?? 0;
  await requireOwn(client, companyId, { accounts: [id] });
  return id;
}
