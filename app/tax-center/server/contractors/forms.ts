// 1099-NEC forms: one for each recipient and year. Until it is submitted, a form follows the books; then it keeps what was
// submitted.
import { centsToDecimal, centsToNumber } from '../../../frame/common/money.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { decrypt } from '../../../frame/server/encryption.ts';
import { maskOf } from '../../../frame/server/identity-numbers.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { revealTaxNumber } from '../../../parties/server/tax-numbers.ts';
import type { Form1099, GenerateAnswer, TinType } from '../../common/contractors.ts';
import { type Recipient, readRecipients, rowsOf } from './contractor-list.ts';
import { readTotals } from './contractor-payments.ts';

/** Whoever writes forms of a company takes turns, so that no contractor gets two. */
export async function takeFormTurn(client: Transaction, companyId: number): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtext('1099 forms'), $1)", [companyId]);
}

/** May still be changed or deleted, and has never left the server. */
export const isUnsentSql = "status IN ('draft', 'generated')";

const isUnsent = (status: string | null) => status === null || status === 'draft' || status === 'generated';

/** Writes the forms of these vendors anew, each for the recipient to whom the vendor belongs. */
export async function generateForms(
  companyId: number,
  taxYear: number,
  vendorIds: readonly unknown[],
  actor: Actor,
): Promise<GenerateAnswer> {
  return transaction(async (client) => {
    await takeFormTurn(client, companyId);
    const recipients = await readRecipients(client, companyId, taxYear);
    const errors: GenerateAnswer['errors'] = [];
    const due = new Set<Recipient>();
    for (const vendorId of vendorIds) {
      const recipient = recipients.get(readId(vendorId) ?? 0);
      const error = recipient ? reasonAgainst(recipient, taxYear) : 'Vendor not found';
      if (error) errors.push({ vendorId, error });
      else due.add(recipient!);
    }
    const generated = await storeForms(client, companyId, taxYear, [...due]);
    for (const { formId, vendorName } of generated) {
      const summary = `1099-NEC for ${taxYear} generated: ${vendorName}`;
      auditChange(client, companyId, actor, 'form_1099', formId, 'create', summary);
    }
    return { generated, errors };
  });
}

/** Why no form of the year can be written for them, nor leave. */
export function reasonAgainst(recipient: Recipient, taxYear: number): string | null {
  const { vendor, isEligible, paidCents } = recipient;
  const { vendor_name: name } = vendor;
  // Also one that went out before the names were linked: what it reports would be reported twice.
  if (rowsOf(recipient).some((row) => !isUnsent(row.form_status)))
    return `The ${taxYear} form of ${name} has already been submitted`;
  if (!isEligible) return `${name} is not marked as a 1099 contractor`;
  return paidCents > 0 ? null : `${name} was paid nothing in ${taxYear} that belongs on a 1099`;
}

async function storeForms(
  client: Runner,
  companyId: number,
  taxYear: number,
  due: readonly Recipient[],
): Promise<GenerateAnswer['generated']> {
  const linkedIds = due.flatMap(({ linked }) => linked.map(({ id }) => id));
  await client.query(
    `DELETE FROM form_1099s WHERE company_id = $1 AND tax_year = $2 AND vendor_id = ANY ($3) AND ${isUnsentSql}`,
    [companyId, taxYear, linkedIds],
  );
  const { rows } = await client.query<{ id: number; vendor_id: number }>(
    `INSERT INTO form_1099s (company_id, tax_year, vendor_id, nonemployee_compensation)
     SELECT $1, $2, vendor_id, amount FROM unnest($3::integer[], $4::numeric[]) AS due (vendor_id, amount)
     ON CONFLICT (company_id, tax_year, vendor_id) DO UPDATE
       SET nonemployee_compensation = excluded.nonemployee_compensation, status = 'draft', updated_at = now()
     RETURNING id, vendor_id`,
    [companyId, taxYear, due.map(({ vendor }) => vendor.id), due.map(({ paidCents }) => centsToDecimal(paidCents))],
  );
  const formIds = new Map(rows.map((row) => [row.vendor_id, row.id]));
  return due.map(({ vendor, paidCents }) => ({
    formId: formIds.get(vendor.id)!,
    vendorId: vendor.id,
    vendorName: vendor.vendor_name,
    amount: centsToNumber(paidCents),
  }));
}

export interface FormRecipient {
  vendor_name: string;
  company_name: string | null;
  /** In full. */
  tin: string | null;
  tin_type: TinType | null;
  address: string | null;
  city: string | null;
  state: string | null;
  zip: string | null;
  email: string | null;
  phone: string | null;
}

export interface FormPayer {
  payer_name: string | null;
  payer_name_line2: string | null;
  payer_tin: string | null;
  payer_address1: string | null;
  payer_address2: string | null;
  payer_city: string | null;
  payer_state: string | null;
  payer_zip: string | null;
  payer_phone: string | null;
}

/** What a form said when it was submitted. */
export interface SubmittedForm {
  recipient: FormRecipient;
  payer: FormPayer;
}

export type StoredForm = Omit<Form1099, keyof FormRecipient> & {
  recipient: FormRecipient;
  /** Null until it is submitted: then those of today count. */
  payer: FormPayer | null;
};

/** The forms for which the condition holds, over `form` and parameters from $2 on, by their vendors' names. */
export async function readForms(
  client: Runner,
  companyId: number,
  condition: string,
  params: readonly unknown[],
): Promise<StoredForm[]> {
  const { rows } = await client.query(
    `SELECT form.id, form.vendor_id, tax_year, status, nonemployee_compensation, tb_submission_id, tb_record_id,
       irs_status, irs_status_detail, transmitted_at, filed_at, form.updated_at, submitted_encrypted,
       vendor.vendor_name, company_name, address, city, state, zip, email, phone, numbered.tax_id, numbered.tin_type
     FROM form_1099s form JOIN vendors vendor ON vendor.id = form.vendor_id
     LEFT JOIN LATERAL (
       SELECT tax_id, tin_type FROM vendors member
       WHERE (member.id = vendor.id OR member.same_person_as_id = vendor.id) AND tax_id IS NOT NULL
       ORDER BY member.id <> vendor.id, vendor_name LIMIT 1
     ) numbered ON TRUE
     WHERE form.company_id = $1 AND ${condition} ORDER BY vendor.vendor_name`,
    [companyId, ...params],
  );
  return followBooks(client, companyId, rows.map(readForm));
}

/** Payments may come in, or be voided, between the draft and the day on which it is submitted. */
async function followBooks(client: Runner, companyId: number, forms: readonly StoredForm[]): Promise<StoredForm[]> {
  const found = [...forms];
  for (const [taxYear, ofYear] of Map.groupBy(forms, (form) => form.tax_year)) {
    const unsent = ofYear.filter(({ status }) => isUnsent(status));
    if (unsent.length === 0) continue;
    const totals = await readTotals(client, companyId, taxYear);
    for (const form of unsent) {
      const nonemployee_compensation = centsToDecimal(totals.get(form.vendor_id) ?? 0);
      found[forms.indexOf(form)] = { ...form, nonemployee_compensation };
    }
  }
  return found;
}

function readForm({ submitted_encrypted, tax_id, ...row }: any): StoredForm {
  const { vendor_name, company_name, address, city, state, zip, email, phone, tin_type, ...form } = row;
  const details = { vendor_name, company_name, address, city, state, zip, email, phone };
  const sent = readSubmitted(submitted_encrypted);
  const recipient = sent?.recipient ?? { ...details, tin: revealTaxNumber(tax_id), tin_type };
  return { ...form, recipient, payer: sent?.payer ?? null };
}

/** Null also for what another installation has encrypted. */
function readSubmitted(stored: string | null): SubmittedForm | null {
  try {
    return stored ? JSON.parse(decrypt(stored)!) : null;
  } catch {
    return null;
  }
}

/** For people, who get no number in full. */
export function answerForm({ recipient, payer: _, ...form }: StoredForm): Form1099 & { email: string | null } {
  const { vendor_name, tin, tin_type, address, city, state, zip, email } = recipient;
  return { ...form, vendor_name, tin: tin && maskOf(tin), tin_type, address, city, state, zip, email };
}

export async function findForm(client: Runner, companyId: number, id: number): Promise<StoredForm> {
  const [form] = await readForms(client, companyId, 'form.id = $2', [id]);
  if (!form) throw notFound('Form not found');
  return form;
}

export async function deleteForm(companyId: number, id: number, actor: Actor): Promise<void> {
  await transaction(async (client) => {
    // Otherwise a form could go while it is being submitted, and the next one would be filed beside it.
    await takeFormTurn(client, companyId);
    const { rowCount } = await client.query(
      "DELETE FROM form_1099s WHERE id = $1 AND company_id = $2 AND status = 'draft'",
      [id, companyId],
    );
    if (rowCount === 0) throw badRequest('Form not found or cannot delete non-draft form');
    auditChange(client, companyId, actor, 'form_1099', id, 'delete', 'Draft of a 1099-NEC deleted');
  });
}

export const listForms = async (companyId: number, taxYear: number): Promise<Form1099[]> =>
  (await readForms(database, companyId, 'tax_year = $2', [taxYear])).map(answerForm);
