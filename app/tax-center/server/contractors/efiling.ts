// Filing 1099 forms: they are created at the e-file service, then transmitted to the IRS. A form is claimed before the
// service is asked, and free again once the service has clearly refused. When an answer is lost, the service is asked what
// became of the form; nothing is sent a second time unless a person asks for it and the service knows nothing of the first.
import { randomUUID } from 'node:crypto';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { PayerSettings, TinType } from '../../common/contractors.ts';
import { type Recipient, readRecipients, rowsOf } from './contractor-list.ts';
import { callTaxBandits, getTaxBanditsSettings, type Reply, refusalOf, ServiceFailure } from './efile-client.ts';
import {
  type FormPayer,
  isUnsentSql,
  readForms,
  reasonAgainst,
  type StoredForm,
  type SubmittedForm,
  takeFormTurn,
} from './forms.ts';
import { isProduction, type SettingsRow, storeBusinessId } from './payer-settings.ts';

/** After that long the service has either done a lost request or never will. */
const lostMinutes = 10;

/**
 * This text is stored with each claim. Lookups and withdrawals compare it with the current
 * setting, so forms of the sandbox are not searched for in production or the other way round.
 */
const environmentOf = (settings: SettingsRow) => (isProduction(settings) ? 'production' : 'sandbox');
/**
 * Strips everything but digits, so (207) 555-0123 becomes 2075550123; null and undefined give an
 * empty text.
 */
const digitsOf = (text: string | null | undefined) => (text ?? '').replace(/\D/g, '');
/** Two digits, a hyphen and seven. A social security number has its hyphens elsewhere. */
const isEin = (tin: string | null | undefined) => /^\s*\d{2}-\d{7}\s*$/.test(tin ?? '');

/**
 * Registers the payer from the saved settings, so these must be stored first. The business id it
 * saves is what submitForms requires before it sends anything.
 */
export async function registerPayer(companyId: number, email: unknown, businessType: unknown) {
  const settings = await getTaxBanditsSettings(companyId);
  const reply = await callTaxBandits(settings, 'POST', 'Business/Create', {
    BusinessNm: settings.payer_name ?? '',
    PayerRef: `company_${companyId}`,
    TradeNm: settings.payer_name_line2 ?? '',
    IsEIN: isEin(settings.payer_tin),
    EINorSSN: digitsOf(settings.payer_tin),
    Email: readText(email) ?? '',
    ContactNm: settings.payer_name ?? '',
    Phone: digitsOf(settings.payer_phone),
    BusinessType: readText(businessType) ?? 'CORP',
    IsForeign: false,
    USAddress: {
      Address1: settings.payer_address1 ?? '',
      Address2: settings.payer_address2 ?? '',
      City: settings.payer_city ?? '',
      State: settings.payer_state ?? '',
      ZipCd: (settings.payer_zip ?? '').replace(/[^\d-]/g, ''),
    },
  });
  // A reply of 200 without a business id counts as a failure too, because there would be nothing
  // to file forms under.
  if (reply.StatusCode !== 200 || !reply.BusinessId) throw refusalOf(reply, 'Failed to create business in TaxBandits');
  await storeBusinessId(companyId, String(reply.BusinessId));
  return { success: true, businessId: reply.BusinessId };
}

/**
 * A form marked as submitting, with the record that goes to the service. Its place in the array is
 * significant: the record carries index + 1 as its SequenceId, and readRecords finds the form
 * again by that number.
 */
interface ClaimedForm {
  id: number;
  name: string;
  record: object;
}

/** Creates forms at the service under one submission. What is incomplete or refused stays unsent and is named. */
export async function submitForms(companyId: number, taxYear: number, formIds: readonly unknown[], actor: Actor) {
  const settings = await getTaxBanditsSettings(companyId);
  if (!settings.tb_business_id) throw badRequest('Register your business with TaxBandits first, under Payer Settings.');
  // Must come before the claim. Lost forms that the service has become submitted, and old ones it
  // lacks become drafts, which the next step can then claim in the same request.
  await findLostForms(companyId, settings);
  const { claimed, unsent } = await claimForms(companyId, taxYear, formIds, settings, actor);
  // With nothing claimed the service is not asked at all. The reasons are given if there are any;
  // otherwise the forms were already sent, are still claimed, or do not exist for this year.
  if (claimed.length === 0)
    throw badRequest(unsent.join(' ') || 'None of these forms waits to be submitted.', { details: unsent });
  try {
    const reply = await createForms(settings, taxYear, claimed);
    return await takeReply(reply, claimed, unsent);
  } catch (error) {
    // Errors of other kinds pass through without a release. Refusals raised in takeReply have
    // released their forms there already, and after a failed database write the service may well
    // have the forms.
    if (!(error instanceof ServiceFailure)) throw error;
    // A clear failure means that nothing was created, so the forms become drafts at once. After an
    // unclear one the service's list is asked, and the forms stay claimed unless it settles them.
    if (!error.isUnclear) await releaseForms(claimed);
    else if ((await findLostForms(companyId, settings)) >= claimed.length) return submitted(claimed.length, unsent);
    throw error.isUnclear ? unclearSubmission(error) : error;
  }
}

/**
 * The promise in this message rests on findLostForms, which runs at the start of the next submit
 * and uses the same number of minutes to decide when a claim is old.
 */
function unclearSubmission({ message }: Error): ServiceFailure {
  return new ServiceFailure(
    `${message}. It is not known yet whether the forms have arrived. Submit again in ${lostMinutes} minutes: what is there already will not be sent twice.`,
  );
}

function createForms(settings: SettingsRow, taxYear: number, claimed: readonly ClaimedForm[]): Promise<Reply> {
  // All claimed forms travel in one request and get one submission id. The records must keep the
  // order of the claimed array, as their sequence numbers were assigned from it.
  return callTaxBandits(settings, 'POST', 'Form1099NEC/Create', {
    SubmissionManifest: {
      TaxYear: String(taxYear),
      IsFederalFiling: true,
      IsStateFiling: false,
      IsPostal: false,
      IsOnlineAccess: false,
    },
    ReturnHeader: { Business: { BusinessId: settings.tb_business_id } },
    ReturnData: claimed.map(({ record }) => record),
  });
}

/** Stores what was accepted. A form of which the reply says nothing stays claimed, until the service is asked about it. */
async function takeReply(reply: Reply, claimed: readonly ClaimedForm[], unsent: readonly string[]) {
  const { SuccessRecords, ErrorRecords } = fieldsOf(reply.Form1099Records);
  // Both lists are matched to claimed forms, which leaves three groups: accepted, refused, and
  // those that neither list mentions.
  const accepted = readRecords(SuccessRecords, claimed);
  const refused = readRecords(ErrorRecords, claimed);
  // Without a single record in the reply, the failure concerns the request as a whole and all
  // forms are released. If there are records, they decide form by form, whatever the status code
  // says.
  if (reply.StatusCode !== 200 && accepted.size + refused.size === 0) {
    await releaseForms(claimed);
    throw refusalOf(reply, 'TaxBandits did not accept the forms');
  }
  const records = [...accepted].map(([{ id }, { RecordId }]) => ({ formId: id, recordId: String(RecordId) }));
  await storeRecords(records, String(reply.SubmissionId));
  // Just the refused forms are released. Releasing an unmentioned one could send it twice, because
  // the service may have it after all.
  await releaseForms([...refused.keys()]);
  // Covers refused and unmentioned forms alike; one without a complaint is called not confirmed
  // yet. The full stop is added here, which is why complaintOf removes the service's own.
  const reasons = claimed
    .filter((form) => !accepted.has(form))
    .map((form) => `${form.name}: ${complaintOf(refused.get(form)) || 'not confirmed yet'}.`);
  const notSubmitted = [...unsent, ...reasons];
  // If no form was accepted the request itself fails, with the reasons both as one text and as a
  // list. With at least one accepted it succeeds and names the others.
  if (accepted.size === 0) throw badRequest(notSubmitted.join(' '), { details: notSubmitted });
  return submitted(accepted.size, notSubmitted);
}

/**
 * Builds the answer for full and partial success. One form sent and one held back give "1 form
 * submitted to TaxBandits. Not submitted: ..." followed by the reason; with nothing held back the
 * second part is left out.
 */
function submitted(formsSubmitted: number, unsent: readonly string[]) {
  const forms = `${countOf(formsSubmitted, 'form')} submitted to TaxBandits.`;
  const message = [forms, ...(unsent.length > 0 ? ['Not submitted:', ...unsent] : [])].join(' ');
  return { success: true, message, formsSubmitted, unsent };
}

/** The service lists records by their place in what was sent. */
function readRecords(value: unknown, claimed: readonly ClaimedForm[]): Map<ClaimedForm, Record<string, unknown>> {
  const records = (Array.isArray(value) ? value : []).map(fieldsOf);
  const found = records.flatMap((record) => {
    // SequenceId counts from 1, so "2" means claimed[1]. A missing or unknown number finds no
    // form, and the record is dropped.
    const form = claimed[Number(record.SequenceId) - 1];
    return form ? ([[form, record]] as const) : [];
  });
  // The keys are the very objects of the claimed array, so has and get work by identity. Copies of
  // the forms would not be found.
  return new Map(found);
}

function complaintOf(record: Record<string, unknown> | undefined): string {
  // No record or no list of errors gives an empty text, which the caller replaces with words of
  // its own.
  const errors = Array.isArray(record?.Errors) ? record.Errors.map(fieldsOf) : [];
  return errors.map(({ Message, Name }) => String(Message ?? Name ?? '').replace(/\.$/, '')).join('; ');
}

async function claimForms(
  companyId: number,
  taxYear: number,
  formIds: readonly unknown[],
  settings: SettingsRow,
  actor: Actor,
): Promise<{ claimed: ClaimedForm[]; unsent: string[] }> {
  return transaction(async (client) => {
    // The turn is taken before the forms are read, and reading and marking share one transaction.
    // Two submits at the same moment therefore cannot both find the same form waiting.
    await takeFormTurn(client, companyId);
    // Ids that cannot be read are dropped, and the query limits the rest to this company, the tax
    // year and unsent forms. Forms that don't match are passed over without a reason.
    const waiting = await readForms(client, companyId, `tax_year = $2 AND form.id = ANY ($3) AND ${isUnsentSql}`, [
      taxYear,
      formIds.map(readId).filter((id) => id !== null),
    ]);
    const recipients = await readRecipients(client, companyId, taxYear);
    // Maps each waiting form to its reason for staying, or to null if it may go. The null entries
    // are claimed below, the others are returned as unsent.
    const reasons = new Map(waiting.map((form) => [form, reasonToWait(form, recipients.get(form.vendor_id)!)]));
    const ready = waiting.filter((form) => reasons.get(form) === null);
    const payer = payerOf(settings);
    // Recipient and payer are stored together, encrypted, as they are being sent. This is what
    // lets a submitted form keep its contents when the vendor or the settings change later.
    const submittedForms = ready.map(({ recipient }): SubmittedForm => ({ recipient, payer }));
    // Each claim gets a new reference, which is both stored in the row and sent as PayeeRef. It is
    // the one thing to recognise a form by when the answer with its record id is lost.
    const references = ready.map(() => randomUUID());
    // The arrays are unnested side by side, so position n of each must belong to the same form;
    // all are built from ready without reordering. The column reported keeps the ids of all
    // vendors whose payments the form covers, so joined names are still known after they are
    // separated.
    await client.query(
      `UPDATE form_1099s SET status = 'submitting', claimed_at = now(), updated_at = now(), tb_environment = $3,
         submitted_encrypted = given.content, tb_payee_ref = given.reference, nonemployee_compensation = given.amount,
         reported = given.reported
       FROM unnest($1::integer[], $2::text[], $4::text[], $5::numeric[], $6::jsonb[])
         AS given (id, content, reference, amount, reported)
       WHERE form_1099s.id = given.id`,
      [
        ready.map(({ id }) => id),
        submittedForms.map((form) => encrypt(JSON.stringify(form))),
        environmentOf(settings),
        references,
        ready.map((form) => form.nonemployee_compensation),
        ready.map((form) => JSON.stringify({ vendorIds: rowsOf(recipients.get(form.vendor_id)!).map(({ id }) => id) })),
      ],
    );
    for (const { id, recipient } of ready) {
      const summary = `1099-NEC for ${taxYear} submitted: ${recipient.vendor_name}`;
      auditChange(client, companyId, actor, 'form_1099', id, 'submit', summary);
    }
    // The place given here, index + 1, is what the service repeats in its reply.
    const claimed = ready.map((form, index) => ({
      id: form.id,
      name: form.recipient.vendor_name,
      record: recordOf(form, index + 1, references[index]!),
    }));
    return { claimed, unsent: [...reasons.values()].filter((reason) => reason !== null) };
  });
}

/**
 * Picks the payer's own fields one by one, so the credentials held in the same settings row do not
 * end up in the stored form. Absent values become null, since JSON would leave undefined ones out.
 */
export function payerOf(settings: PayerSettings): FormPayer {
  return {
    payer_name: settings.payer_name ?? null,
    payer_name_line2: settings.payer_name_line2 ?? null,
    payer_tin: settings.payer_tin ?? null,
    payer_address1: settings.payer_address1 ?? null,
    payer_address2: settings.payer_address2 ?? null,
    payer_city: settings.payer_city ?? null,
    payer_state: settings.payer_state ?? null,
    payer_zip: settings.payer_zip ?? null,
    payer_phone: settings.payer_phone ?? null,
  };
}

/** The books may have changed since the draft was written. */
function reasonToWait(form: StoredForm, recipient: Recipient): string | null {
  const { vendor_name: name } = form.recipient;
  // Happens when names were joined after the draft was written: if Bob now belongs to Ann, his
  // payments are reported on her form, and sending his too would report them twice.
  if (recipient.vendor.id !== form.vendor_id) return `${name} stands on the form of ${recipient.vendor.vendor_name}.`;
  const reason = reasonAgainst(recipient, form.tax_year);
  if (reason) return `${reason}.`;
  const missing = missingIn(form);
  // If nothing is missing this returns null, which claimForms takes as ready.
  return missing && `${name} has no ${missing}.`;
}

function missingIn({ recipient }: StoredForm): string | null {
  // Counts digits only, so 12-3456789 and 123456789 are both whole, while eight digits are not.
  const isWhole = digitsOf(recipient.tin).length === 9;
  // Each entry is either a text or false, and the falses are filtered out. The two entries on the
  // number exclude each other: its kind is asked for only once it has nine digits.
  const missing = [
    !isWhole && 'taxpayer number of nine digits',
    // Filed as the wrong kind, it would belong to somebody else.
    isWhole && !tinTypeOf(recipient.tin, recipient.tin_type) && 'kind of taxpayer number (SSN or EIN)',
    !recipient.address && 'address',
    !recipient.city && 'city',
    !recipient.state && 'state',
    !recipient.zip && 'ZIP code',
  ].filter((part) => part !== false);
  return missing.length > 0 ? missing.join(', ') : null;
}

/** Null where neither somebody has said it nor the hyphens tell. */
function tinTypeOf(tin: string | null, chosen: TinType | null): TinType | null {
  // A chosen kind wins over what the hyphens suggest.
  if (chosen) return chosen;
  // 55-5666777 gives EIN and 123-45-6789 gives SSN. 987654321 gives null, and missingIn then holds
  // the form back instead of letting a guess go out.
  return isEin(tin) ? 'EIN' : /^\s*\d{3}-\d{2}-\d{4}\s*$/.test(tin ?? '') ? 'SSN' : null;
}

/**
 * Expects a form that passed missingIn, so number, kind and address are present here. The amount
 * is stored as decimal text and goes through cents to a number: 5100.50 becomes 510050 cents and
 * is sent as 5100.5.
 */
function recordOf(
  { recipient, nonemployee_compensation: amount }: StoredForm,
  place: number,
  reference: string,
): object {
  return {
    SequenceId: String(place),
    Recipient: {
      PayeeRef: reference,
      TINType: tinTypeOf(recipient.tin, recipient.tin_type),
      TIN: digitsOf(recipient.tin),
      FirstPayeeNm: recipient.vendor_name,
      SecondPayeeNm: recipient.company_name ?? '',
      IsForeign: false,
      USAddress: {
        Address1: recipient.address,
        Address2: '',
        City: recipient.city,
        State: recipient.state,
        ZipCd: recipient.zip,
      },
      Email: recipient.email ?? '',
      Phone: digitsOf(recipient.phone),
    },
    NECFormData: { B1NEC: centsToNumber(toCents(amount)!), B2IsDirectSales: false, B4FedTaxWH: 0 },
  };
}

/** With the record that the service has deleted, also a form that somebody else's question has just found there again. */
async function releaseForms(forms: readonly { id: number }[], deletedRecordId?: string): Promise<void> {
  // Makes forms drafts again and clears every trace of the submission, including the reference.
  // The condition on the status protects forms that another request has settled meanwhile. The
  // record id covers a withdrawal during which another submit still saw the record in the list and
  // set the form back to submitted.
  await database.query(
    `UPDATE form_1099s SET status = 'draft', claimed_at = NULL, submitted_encrypted = NULL, tb_environment = NULL,
       tb_payee_ref = NULL, tb_submission_id = NULL, tb_record_id = NULL, reported = NULL, irs_status = NULL,
       irs_status_detail = NULL, updated_at = now()
     WHERE id = ANY ($1) AND (status = 'submitting' OR tb_record_id = $2)`,
    [forms.map(({ id }) => id), deletedRecordId],
  );
}

async function storeRecords(records: readonly { formId: number; recordId: string }[], submissionId: string) {
  // Touches forms in submitting only, so a late answer cannot turn a filed form or a draft back
  // into a submitted one. The count tells the caller how many rows really changed.
  const { rowCount } = await database.query(
    `UPDATE form_1099s SET status = 'submitted', tb_submission_id = $3, tb_record_id = given.record_id, updated_at = now()
     FROM unnest($1::integer[], $2::text[]) AS given (id, record_id)
     WHERE form_1099s.id = given.id AND status = 'submitting'`,
    [records.map(({ formId }) => formId), records.map(({ recordId }) => recordId), submissionId],
  );
  return rowCount;
}

/**
 * Asks the service for forms whose answer never came; answers how many it has. Those of which it still knows nothing after
 * a while may be submitted again.
 */
async function findLostForms(companyId: number, settings: SettingsRow): Promise<number> {
  // Age is measured by the database clock, the same one that wrote claimed_at. Withdrawals whose
  // outcome is unknown are in submitting as well, so they are settled here too.
  const { rows } = await database.query<{ id: number; tax_year: number; tb_payee_ref: string; is_old: boolean }>(
    `SELECT id, tax_year, tb_payee_ref, claimed_at < now() - make_interval(mins => $2) AS is_old FROM form_1099s
     WHERE company_id = $1 AND status = 'submitting' AND tb_environment = $3`,
    [companyId, lostMinutes, environmentOf(settings)],
  );
  let found = 0;
  // The service lists records by tax year, so one lookup serves all lost forms of that year.
  for (const [taxYear, forms] of Map.groupBy(rows, (form) => form.tax_year)) {
    const records = await listRecords(settings, taxYear);
    // No usable list means nothing is known, so even old claims stay as they are. Releasing them
    // here could send a form twice.
    if (!records) continue;
    for (const { id, tb_payee_ref, is_old } of forms) {
      const record = records.get(tb_payee_ref);
      // Adds 1 if this call settled the form, and 0 if another request did so first. A form
      // missing from the list is released only when its claim is older than lostMinutes; until
      // then the request may still be on its way.
      if (record) found += await storeRecords([{ formId: id, recordId: record.recordId }], record.submissionId);
      else if (is_old) await releaseForms([{ id }]);
    }
  }
  return found;
}

interface ServiceRecord {
  submissionId: string;
  recordId: string;
}

/**
 * Also tells where the list ends: a page with fewer records than this is the last one.
 */
const listPageSize = 100;
/**
 * Together with the page size this limits a lookup to 10,000 records of one year.
 */
const mostPages = 100;

/** What the service has of a year, by the references that it was given; null when it doesn't say. */
async function listRecords(settings: SettingsRow, taxYear: number): Promise<Map<string, ServiceRecord> | null> {
  const records = new Map<string, ServiceRecord>();
  for (let page = 1; page <= mostPages; page += 1) {
    const path = `Form1099NEC/List?TaxYear=${taxYear}&Page=${page}&PageSize=${listPageSize}`;
    // A failed call becomes null and ends the lookup with no answer, so callers need not tell an
    // outage from a refusal.
    const reply = await callTaxBandits(settings, 'GET', path).catch(() => null);
    if (reply?.StatusCode !== 200 || !Array.isArray(reply.Form1099Records)) return null;
    for (const { PayeeRef, SubmissionId, RecordId } of reply.Form1099Records.map(fieldsOf)) {
      // One unreadable record spoils the whole list. A partial map would make an existing form
      // look absent, and absence is what leads callers to release it.
      if (typeof RecordId !== 'string') return null;
      records.set(String(PayeeRef), { submissionId: String(SubmissionId), recordId: RecordId });
    }
    // With exactly 100 records one more page is requested; it comes back empty and ends the loop.
    if (reply.Form1099Records.length < listPageSize) return records;
  }
  // Every permitted page was full, so there may be more. That counts as not knowing, just like a
  // failed call.
  return null;
}

/**
 * The field names match the quoted aliases in the query of claimWithdrawal, whose row is used as
 * this type without conversion.
 */
interface SubmittedRecord extends ServiceRecord {
  taxYear: number;
}

/**
 * Has the service delete a form that it has not transmitted yet: then it is a draft again, and can be corrected. Whether it
 * is gone says the service's list, since answers may be lost, and somebody may have deleted it there.
 */
export async function withdrawForm(companyId: number, id: number, actor: Actor) {
  const settings = await getTaxBanditsSettings(companyId);
  // The form is claimed before the service is asked, and the returned record holds the ids that
  // the claim has just cleared from the row. They are needed for the deletion and for putting the
  // form back.
  const record = await claimWithdrawal(companyId, id, environmentOf(settings), actor);
  // Restores the ids and the submitted status. If another submit has found the form meanwhile, it
  // is no longer in submitting and this changes nothing.
  const keep = () => storeRecords([{ formId: id, recordId: record.recordId }], record.submissionId);
  // A failure is remembered and not thrown yet, because the list below decides: a deletion whose
  // answer was lost may have worked.
  let failure: Error | null = null;
  try {
    const asked = new URLSearchParams({ SubmissionId: record.submissionId, RecordIds: record.recordId });
    const reply = await callTaxBandits(settings, 'DELETE', `Form1099NEC/Delete?${asked}`);
    if (reply.StatusCode !== 200) failure = refusalOf(reply, 'TaxBandits did not delete the form');
  } catch (error) {
    failure = error as Error;
  }
  const records = await listRecords(settings, record.taxYear);
  // Requires a complete list without this record. Then the form is released whatever the deletion
  // itself answered.
  if (records && ![...records.values()].some(({ recordId }) => recordId === record.recordId)) {
    await releaseForms([{ id }], record.recordId);
    return { success: true, message: 'The form is a draft again' };
  }
  // True only for a clear no. A deletion that seemed to succeed leaves failure at null and is not
  // a refusal.
  const isRefused = failure !== null && !(failure instanceof ServiceFailure && failure.isUnclear);
  // Neither the list nor the deletion gave a clear answer, so the form stays claimed and the next
  // submit settles it.
  if (!records && !isRefused) throw new ServiceFailure(unclearWithdrawal);
  // Reached when the list still has the record, or when there is no list but the service clearly
  // refused. Either way the form is still submitted there.
  await keep();
  throw failure ?? badRequest('TaxBandits still has the form. Please try again in a few minutes.');
}

/**
 * Submitting again is the way out because submitForms starts with findLostForms, which gives the
 * form its record back or, once the claim is old enough, makes it a draft that goes out anew.
 */
const unclearWithdrawal = `TaxBandits has not said yet whether it has deleted the form. Submit it again in ${lostMinutes} minutes: if it is still there, it will not be sent twice.`;

/** Meanwhile it stands as one whose submission was not confirmed, so that nobody transmits it or writes it anew. */
function claimWithdrawal(companyId: number, id: number, environment: string, actor: Actor): Promise<SubmittedRecord> {
  return transaction(async (client) => {
    // The inner select reads the ids before they are set to null, since returning the updated
    // columns would give just the nulls. It also locks the row. The payee reference is left in
    // place, as findLostForms needs it to recognise the form.
    const { rows } = await client.query<SubmittedRecord>(
      `UPDATE form_1099s form SET status = 'submitting', claimed_at = now(), tb_submission_id = NULL,
         tb_record_id = NULL, updated_at = now()
       FROM (
         SELECT id, tax_year AS "taxYear", tb_submission_id AS "submissionId", tb_record_id AS "recordId"
         FROM form_1099s
         WHERE id = $2 AND company_id = $1 AND status = 'submitted' AND tb_environment = $3 FOR UPDATE
       ) submitted
       WHERE form.id = submitted.id RETURNING submitted.*`,
      [companyId, id, environment],
    );
    // No row covers several cases: an unknown id, another company or environment, a draft, or a
    // form that is claimed or filed.
    if (!rows[0]) throw badRequest('Only a form that was submitted and not yet transmitted can be taken back');
    auditChange(client, companyId, actor, 'form_1099', id, 'withdraw', '1099-NEC taken back from the e-file service');
    return rows[0];
  });
}

/** Files the forms of a submission, or those of its records that are named. */
export async function transmitForms(companyId: number, submissionId: string, recordIds: string[], actor: Actor) {
  const settings = await getTaxBanditsSettings(companyId);
  // Settles an earlier transmission first. Its forms become filed if the service says they were
  // sent, or submitted again once the claim is older than lostMinutes, and can then be claimed
  // below. If the status cannot be read, the error ends the request here.
  if (await isTransmitting(companyId, submissionId)) await readStatus(companyId, submissionId);
  const ids = await claimTransmission(companyId, submissionId, recordIds, actor);
  // Nothing claimed has two meanings, and the message tells them apart: an earlier attempt is
  // still open, or no form is in submitted.
  if (ids.length === 0) {
    const isUnclear = await isTransmitting(companyId, submissionId);
    throw badRequest(isUnclear ? unclearTransmission : 'No form of this submission waits to be transmitted.');
  }
  // The change is put into the SQL as it stands, so it must be a fixed text from this function and
  // not contain outside values. Forms that readStatus has settled meanwhile are left alone by the
  // condition on the status.
  const moveOn = (change: string) =>
    database.query(
      `UPDATE form_1099s SET ${change}, updated_at = now() WHERE id = ANY ($1) AND status = 'transmitting'`,
      [ids],
    );
  let reply: Reply;
  try {
    // Without record ids the property is left out altogether, which asks for the whole submission,
    // matching what claimTransmission has claimed.
    reply = await callTaxBandits(settings, 'POST', 'Form1099NEC/Transmit', {
      SubmissionId: submissionId,
      ...(recordIds.length > 0 && { RecordIds: recordIds }),
    });
  } catch (error) {
    // After a clear failure nothing was transmitted, so the forms go back to submitted and can be
    // tried again.
    if (!(error instanceof ServiceFailure && error.isUnclear)) {
      await moveOn("status = 'submitted'");
      throw error;
    }
    // The answer was lost, so the status is asked for at once. An error of this question is
    // dropped, because the next line looks at the rows: if any is still transmitting, the outcome
    // stays open.
    await readStatus(companyId, submissionId).catch(() => null);
    if (await isTransmitting(companyId, submissionId)) throw new ServiceFailure(unclearTransmission);
    return transmitted;
  }
  if (reply.StatusCode !== 200) {
    await moveOn("status = 'submitted'");
    throw refusalOf(reply, 'Failed to transmit');
  }
  // Recorded as TRANSMITTED for now; readStatus later replaces irs_status with what the service
  // reports, such as ACCEPTED.
  await moveOn("status = 'filed', irs_status = 'TRANSMITTED', transmitted_at = now(), filed_at = now()");
  return transmitted;
}

const transmitted = { success: true, message: 'Forms transmitted to IRS successfully' };
const unclearTransmission = `TaxBandits has not said yet whether the forms have gone to the IRS. Refresh their status in ${lostMinutes} minutes.`;

async function isTransmitting(companyId: number, submissionId: string): Promise<boolean> {
  // The select list is empty on purpose: the row count is all that is needed, and one row is
  // enough to answer.
  const { rowCount } = await database.query(
    `SELECT FROM form_1099s WHERE company_id = $1 AND tb_submission_id = $2 AND status = 'transmitting' LIMIT 1`,
    [companyId, submissionId],
  );
  return rowCount > 0;
}

function claimTransmission(companyId: number, submissionId: string, recordIds: string[], actor: Actor) {
  return transaction(async (client) => {
    // Changing the status is the claim itself: a second request for the same forms matches none in
    // submitted and gets an empty list. An empty array of record ids selects every form of the
    // submission.
    const { rows } = await client.query<{ id: number }>(
      `UPDATE form_1099s SET status = 'transmitting', claimed_at = now(), updated_at = now()
       WHERE company_id = $1 AND tb_submission_id = $2 AND status = 'submitted'
         AND (cardinality($3::text[]) = 0 OR tb_record_id = ANY ($3))
       RETURNING id`,
      [companyId, submissionId, recordIds],
    );
    for (const { id } of rows)
      auditChange(client, companyId, actor, 'form_1099', id, 'transmit', '1099-NEC transmitted to the IRS');
    return rows.map(({ id }) => id);
  });
}

/** Statuses of forms that have left the service for the IRS. */
const sentStatuses = ['TRANSMITTED', 'SENT_TO_AGENCY', 'ACCEPTED', 'PARTIALLY_ACCEPTED', 'REJECTED'];

/** Reads back what became of a submission. This also settles a transmission whose answer was lost. */
export async function readStatus(companyId: number, submissionId: string): Promise<Reply> {
  const settings = await getTaxBanditsSettings(companyId);
  const path = `Form1099NEC/Status?SubmissionId=${encodeURIComponent(submissionId)}`;
  const reply = await callTaxBandits(settings, 'GET', path);
  if (reply.StatusCode !== 200) throw refusalOf({ ...reply, Errors: undefined }, 'Failed to get status');
  const records = (Array.isArray(reply.FormRecords) ? reply.FormRecords : []).map(fieldsOf);
  // Records without an id or a status are skipped, so a gap in the reply does not overwrite what
  // is stored.
  const known = records.filter(({ RecordId, Status }) => RecordId && Status);
  // The status may be plain text or an object. The nested federal status is preferred; failing
  // that the text itself is used, or the object as JSON.
  const statuses = known.map(({ Status }) => String(fieldsOf(fieldsOf(Status).FederalReturn).Status ?? textOf(Status)));
  // A sent form becomes filed, and a transmission unconfirmed for over lostMinutes falls back to
  // submitted so that it can be repeated. Rejected counts as sent, since the form did reach the
  // IRS. Statuses are compared in capitals with underscores, so "Sent to Agency" matches
  // SENT_TO_AGENCY. COALESCE keeps the first dates when the status is read again.
  await database.query(
    `UPDATE form_1099s SET irs_status = given.status, irs_status_detail = given.detail, updated_at = now(),
       status = CASE
         WHEN form_1099s.status IN ('submitted', 'transmitting') AND given.is_sent THEN 'filed'
         WHEN form_1099s.status = 'transmitting' AND claimed_at < now() - make_interval(mins => $6) THEN 'submitted'
         ELSE form_1099s.status END,
       transmitted_at = CASE WHEN given.is_sent THEN COALESCE(transmitted_at, now()) ELSE transmitted_at END,
       filed_at = CASE WHEN given.is_sent THEN COALESCE(filed_at, now()) ELSE filed_at END
     FROM unnest($2::text[], $3::text[], $4::text[], $5::boolean[]) AS given (record_id, status, detail, is_sent)
     WHERE company_id = $1 AND tb_record_id = given.record_id`,
    [
      companyId,
      known.map(({ RecordId }) => String(RecordId)),
      statuses,
      known.map(({ Status }) => JSON.stringify(Status)),
      statuses.map((status) => sentStatuses.includes(status.toUpperCase().replace(/\W+/g, '_'))),
      lostMinutes,
    ],
  );
  return reply;
}

/**
 * Text is returned as it is, because JSON would put quotes around it and the comparison with
 * sentStatuses would fail.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

/** Links to the service's papers: drafts, or the copies of what was filed. */
export async function readPdfLinks(
  companyId: number,
  kind: 'draft' | 'filed',
  submissionId: string,
  recordIds: string[],
): Promise<Reply> {
  const settings = await getTaxBanditsSettings(companyId);
  // Here each record id is wrapped in an object, unlike in the transmission, which sends plain
  // ids.
  const asked = { SubmissionId: submissionId, RecordIds: recordIds.map((RecordId) => ({ RecordId })) };
  const reply =
    kind === 'draft'
      ? await callTaxBandits(settings, 'POST', 'Form1099NEC/RequestDraftPdfUrl', asked)
      : await callTaxBandits(settings, 'POST', 'Form1099NEC/RequestPdfURLs', {
          ...asked,
          Customization: { TINMaskType: 'BOTH' },
        });
  // The reply is handed on unchanged, so callers see the service's own field names.
  if (reply.StatusCode === 200) return reply;
  throw refusalOf(reply, kind === 'draft' ? 'Failed to get draft PDF' : 'Failed to get PDFs');
}
