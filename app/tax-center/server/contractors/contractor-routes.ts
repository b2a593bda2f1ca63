// What the 1099 center asks of the server.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { database, readSnapshot } from '../../../frame/server/database.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { readPaging } from '../../../frame/server/paging.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import type { ContractorPayments } from '../../common/contractors.ts';
import { taxYearIn } from '../returns/tax-figures.ts';
import { listContractors } from './contractor-list.ts';
import { readPayments } from './contractor-payments.ts';
import { getTaxBanditsSettings, getTaxBanditsToken } from './efile-client.ts';
import {
  payerOf,
  readPdfLinks,
  readStatus,
  registerPayer,
  submitForms,
  transmitForms,
  withdrawForm,
} from './efiling.ts';
import { drawFormCopies } from './form-paper.ts';
import { answerForm, deleteForm, findForm, generateForms, listForms } from './forms.ts';
import { maskSettings, readSettings, savePayer, saveServiceAccount } from './payer-settings.ts';
import { saveVendorDetails, vendorGroupIds } from './recipients.ts';
import { linkSamePerson } from './vendor-links.ts';

/**
 * An absent field or anything else that is not an array becomes an empty list, so the callees get
 * an array whatever the request held. The elements stay `unknown` in type.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const vendorId = (call: CompanyCall) => pathId(call, 'Vendor not found');
const formId = (call: CompanyCall) => pathId(call, 'Form not found');

/**
 * Handlers mostly translate: they take ids, years and fields out of the call, hand them to this
 * area's functions and shape the answer. The company id comes from the call itself, not from the
 * body or query, which keeps a lookup within that company.
 */
export const contractorRoutes: Route[] = [
  {
    method: 'PATCH',
    path: '/api/vendors/:id/1099',
    handle: (call) => saveVendorDetails(call.companyId, vendorId(call), fieldsOf(call.body), actorOf(call)),
  },
  {
    method: 'PATCH',
    path: '/api/vendors/:id/same-person',
    // The target goes on as it came, because it may be a number, digits in a string, or an empty
    // string that ends the link.
    handle: (call) =>
      linkSamePerson(call.companyId, vendorId(call), fieldsOf(call.body).same_person_as_id, actorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/1099/summary',
    handle: ({ companyId, query }) => {
      // Only the exact text `true` widens the list. A missing search becomes an empty string.
      const filter = { all: query.all === 'true', search: query.search?.trim() ?? '' };
      // Paging is null only when both parameters are absent; `?page=2` alone is enough to go
      // through `readPaging`.
      const paging = query.page === undefined && query.limit === undefined ? null : readPaging(query);
      // Other reads here are given `database`. The list has to run its queries on this client to
      // stay within the snapshot.
      return readSnapshot((client) => listContractors(client, companyId, taxYearIn(query.taxYear), filter, paging));
    },
  },
  { method: 'GET', path: '/api/1099/payments', handle: answerPayments },
  {
    method: 'POST',
    path: '/api/1099/generate',
    handle: (call) => {
      const { vendorIds, taxYear } = fieldsOf(call.body);
      return generateForms(call.companyId, taxYearIn(taxYear), listOf(vendorIds), actorOf(call));
    },
  },
  {
    method: 'GET',
    path: '/api/1099/forms',
    handle: async ({ companyId, query }) => {
      const taxYear = taxYearIn(query.taxYear);
      // The year goes back as `taxYearIn` read it, not as the raw query text.
      return { forms: await listForms(companyId, taxYear), taxYear };
    },
  },
  {
    method: 'GET',
    path: '/api/1099/forms/:id',
    handle: async (call) => {
      const form = await findForm(database, call.companyId, formId(call));
      const settings = await readSettings(database, call.companyId);
      // Order matters: the payer kept with the form is spread last and so wins over today's
      // settings. A form without one adds nothing, and the masked settings show through.
      return { ...answerForm(form), payer: settings && { ...maskSettings(settings), ...form.payer } };
    },
  },
  {
    method: 'GET',
    path: '/api/1099/forms/:id/pdf',
    handle: async (call) => {
      const form = await findForm(database, call.companyId, formId(call));
      // A form that has kept its payer is drawn with that one, whatever the settings say now.
      // Otherwise the payer is built from the current settings, or from an empty object when the
      // company has none.
      const payer = form.payer ?? payerOf((await readSettings(database, call.companyId)) ?? {});
      const name = `1099-NEC ${form.tax_year} ${form.recipient.vendor_name}.pdf`;
      return answerFile(call, { name, type: 'application/pdf', content: await drawFormCopies(form, payer) });
    },
  },
  {
    method: 'DELETE',
    path: '/api/1099/forms/:id',
    handle: async (call) => {
      // An id that can't be read becomes 0. Serial ids start at 1, so it matches no form and
      // `deleteForm` decides the answer.
      await deleteForm(call.companyId, readId(call.params.id) ?? 0, actorOf(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/1099/forms/:id/withdraw',
    handle: (call) => withdrawForm(call.companyId, formId(call), actorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/1099/settings',
    handle: async ({ companyId }) => {
      const settings = await readSettings(database, companyId);
      return settings ? maskSettings(settings) : {};
    },
  },
  {
    method: 'PUT',
    path: '/api/1099/settings',
    handle: ({ companyId, body }) => savePayer(companyId, fieldsOf(body)),
  },
  {
    method: 'PUT',
    path: '/api/1099/taxbandits/settings',
    handle: async ({ companyId, body }) => {
      await saveServiceAccount(companyId, fieldsOf(body));
      return { success: true, message: 'TaxBandits credentials saved' };
    },
  },
  { method: 'POST', path: '/api/1099/taxbandits/test-connection', handle: testConnection },
  {
    method: 'POST',
    path: '/api/1099/taxbandits/create-business',
    handle: ({ companyId, body }) => {
      const { email, businessType } = fieldsOf(body);
      return registerPayer(companyId, email, businessType);
    },
  },
  {
    method: 'POST',
    path: '/api/1099/taxbandits/submit',
    handle: (call) => {
      const { formIds, taxYear } = fieldsOf(call.body);
      return submitForms(call.companyId, taxYearIn(taxYear), listOf(formIds), actorOf(call));
    },
  },
  {
    method: 'POST',
    path: '/api/1099/taxbandits/transmit',
    handle: (call) => {
      const { submissionId, recordIds } = readSubmission(call.body);
      return transmitForms(call.companyId, submissionId, recordIds, actorOf(call));
    },
  },
  {
    method: 'GET',
    path: '/api/1099/taxbandits/status',
    handle: async ({ companyId, query }) => {
      // A GET has no body here, so the query string goes through the same reader, and its record
      // ids are ignored.
      const { submissionId } = readSubmission(query);
      return { success: true, status: await readStatus(companyId, submissionId) };
    },
  },
  ...(['draft', 'filed'] as const).map(
    (kind): Route => ({
      method: 'POST',
      path: kind === 'draft' ? '/api/1099/taxbandits/draft-pdf' : '/api/1099/taxbandits/pdf',
      writes: 'viewersToo',
      // Both routes share this handler; `kind` is fixed for each by the surrounding `map` and
      // tells `readPdfLinks` which copies are wanted.
      handle: async ({ companyId, body }) => {
        const { submissionId, recordIds } = readSubmission(body);
        return { success: true, pdfUrls: await readPdfLinks(companyId, kind, submissionId, recordIds) };
      },
    }),
  ),
];

async function answerPayments({ companyId, query }: CompanyCall): Promise<ContractorPayments> {
  // A missing or unreadable vendor id becomes 0, which no vendor has, so it ends in the same 404
  // as an unknown one. Any name of a linked group leads to the whole group, and the answer carries
  // the canonical id.
  const group = await vendorGroupIds(companyId, readId(query.vendorId) ?? 0);
  if (!group) throw notFound('Vendor not found');
  const rows = await readPayments(database, companyId, taxYearIn(query.taxYear), group.ids);
  // Sums are made in whole cents because decimals drift: 0.1 + 0.2 gives 0.30000000000000004,
  // while 10 + 20 cents gives 30. The `!` relies on each row having a readable amount.
  const cents = rows.map(({ amount }) => toCents(amount)!);
  // `cents[index]` belongs to `rows[index]`, so neither list may be sorted or filtered on its own.
  // Without payments the total is 0, the starting value of the sum.
  return {
    vendor_id: group.canonicalId,
    names: group.names,
    payments: rows.map((row, index) => ({ ...row, amount: centsToNumber(cents[index]!) })),
    total_paid: centsToNumber(cents.reduce((sum, each) => sum + each, 0)),
  };
}

/** Whatever is wrong is the user's to mend, in the settings beside the button. */
async function testConnection({ companyId }: CompanyCall) {
  try {
    const settings = await getTaxBanditsSettings(companyId);
    // Signing in is the whole test: the token is dropped and no form is touched.
    await getTaxBanditsToken(settings);
    const message = 'Successfully connected to TaxBandits API';
    return { success: true, message, environment: settings.tb_environment };
  } catch (error) {
    // A `ServiceFailure` carries status 500. Wrapping it again keeps its sentence but answers as a
    // bad request.
    throw badRequest((error as Error).message);
  }
}

function readSubmission(fields: unknown): { submissionId: string; recordIds: string[] } {
  const { submissionId, recordIds } = fieldsOf(fields);
  if (typeof submissionId !== 'string' || !submissionId) throw badRequest('Submission ID required');
  // Record ids sent as numbers become text, 12 turning into '12', whereas a submission id must
  // already be text. Without record ids the list is empty.
  return { submissionId, recordIds: listOf(recordIds).map(String) };
}
