// Making a document of a template: it is written like one that somebody enters, and the template moves on to its next date
// in the same transaction.
import { lineTypeOf } from '../../../documents/common/line-types.ts';
import { parseTemplateData, type TemplateLine, templateLineItems } from '../../../documents/common/template-totals.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { priceLine, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { refreshRates } from '../../../ledger/server/currencies/exchange-rates.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { readRole } from '../../../ledger/server/transactions/entry-approval.ts';
import { readEntryBody } from '../../../ledger/server/transactions/entry-body.ts';
import { postTyped } from '../../../ledger/server/transactions/transaction-form.ts';
import { insertBill } from '../../../purchases/server/bills/bills.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import {
  calculateMemorizedTransactionDates,
  calculateNextOccurrence,
  runsByItself,
  type TemplateDates,
} from '../../common/template-dates.ts';
import {
  type CreatedDocument,
  entryTypeOf,
  isFrequency,
  type TemplateData,
  withoutCheckNumber,
} from '../../common/templates.ts';
import { contentOf, type TemplateRow, withoutDeletedTags } from './templates.ts';

export interface Created {
  document: CreatedDocument;
  /** From then on the template's next document is due. */
  next_date: string;
  reopenedYears: ReopenedYear[];
}

/** Makes the template's next document. The row is held, and whether it is due has been looked at. */
export async function createFromTemplate(client: Transaction, author: Author, stored: TemplateRow): Promise<Created> {
  const content = parseTemplateData(stored.template_data) as TemplateData;
  const template = { ...stored, template_data: await withoutDeletedTags(client, stored.company_id, content) };
  const { invoiceDate: date } = calculateMemorizedTransactionDates(template);
  await refuseInactiveParty(client, template);
  const { reopenedYears, ...document } = await writers[template.transaction_type](client, author, template);
  await noteDocument(client, template, { ...document, date }, date);
  const next_date = await advanceTemplate(client, template, date);
  client.afterCommit(() =>
    console.log(
      `✓ Created ${document.type} ${document.number ?? `#${document.id}`} of ${date}: ${template.template_name}`,
    ),
  );
  return { document: { ...document, date }, next_date, reopenedYears };
}

type Written = Omit<CreatedDocument, 'date'> & { reopenedYears: ReopenedYear[] };
type Writer = (client: Transaction, author: Author, template: TemplateRow) => Promise<Written>;

const writers: Record<TemplateRow['transaction_type'], Writer> = {
  invoice: async (client, author, template) => {
    const { invoice_number, custom_fields, ...body } = await documentBody(client, template);
    const invoice = { ...body, custom_fields, customer_id: template.entity_id, status: 'sent' };
    const { id, invoice_number: number, reopenedYears } = await insertInvoice(client, author, invoice, 'program');
    return { type: 'invoice', id, number, reopenedYears };
  },
  bill: async (client, author, template) => {
    // The vendor numbers each bill anew; until its paper is there, the company's own series does.
    const { bill_number, ...body } = await documentBody(client, template);
    const bill = { ...body, vendor_id: template.entity_id };
    const { id, bill_number: number, reopenedYears } = await insertBill(client, author, bill, 'program');
    return { type: 'bill', id, number, reopenedYears };
  },
  transaction: writeEntry,
  journal_entry: writeEntry,
};

/** What the form would send. Totals are worked out by whoever writes the document. */
async function documentBody(client: Runner, template: TemplateRow): Promise<Record<string, any>> {
  const { entity_id, status, exchange_rate, ...data } = contentOf(template) as Record<string, unknown>;
  const { invoiceDate, dueDate } = calculateMemorizedTransactionDates(template);
  const currency = currencyOf(data);
  return {
    ...data,
    // The code says what is due today: its rate may have changed since the document was memorized.
    tax_rate: data.tax_code_id ? null : data.tax_rate,
    invoice_date: invoiceDate,
    bill_date: invoiceDate,
    due_date: dueDate,
    items: templateLineItems(data).map(exactLine),
    currency,
    exchange_rate: await findRate(client, currency, invoiceDate),
  };
}

function currencyOf(data: Record<string, unknown>): string {
  return (readText(data.currency_code) ?? readText(data.currency) ?? 'USD').toUpperCase();
}

/** A line comes to its amount, also where that is no whole number of cents for each. */
function exactLine(line: TemplateLine): TemplateLine {
  const isExact =
    lineTypeOf(line.line_type) !== 'item' || priceLine(line.quantity, line.unit_price) === toCents(line.amount);
  return isExact ? line : { ...line, quantity: 1, unit_price: line.amount };
}

/** Never older or newer than a week: after a long weekend, the rate of the first working day is as good as any. */
async function findRate(client: Runner, currency: string, date: string): Promise<string> {
  if (currency === 'USD') return '1';
  const today = todayLocal();
  const { rows } = await client.query<{ rate: string }>(
    `SELECT rate FROM exchange_rates
     WHERE from_currency = 'USD' AND to_currency = $1 AND rate_date BETWEEN $2::date - 7 AND $2::date + 7
     ORDER BY abs(rate_date - $2::date), rate_date LIMIT 1`,
    [currency, date < today ? date : today],
  );
  if (rows[0]) return rows[0].rate;
  throw badRequest(
    `There is no exchange rate from USD to ${currency} for ${date}. Refresh the rates, or enter it yourself.`,
  );
}

/** Asks the service for today's rates where one of the templates needs them. Without an answer, older ones may do. */
export async function prepareRates(
  runner: Runner,
  templates: readonly Pick<TemplateRow, 'template_data'>[],
): Promise<void> {
  const needed = new Set(templates.map(({ template_data: data }) => currencyOf(parseTemplateData(data))));
  needed.delete('USD');
  if (needed.size === 0) return;
  const { rowCount } = await runner.query(
    `SELECT FROM exchange_rates WHERE from_currency = 'USD' AND rate_date = $1 AND to_currency = ANY ($2)`,
    [todayLocal(), [...needed]],
  );
  if (rowCount === needed.size) return;
  await refreshRates('USD').catch((error) => console.error('Exchange rates for templates:', (error as Error).message));
}

async function writeEntry(client: Transaction, { companyId, userId }: Author, template: TemplateRow): Promise<Written> {
  const data = contentOf(template);
  const entry = readEntryBody({
    ...fieldsOf(data.party),
    class_id: data.class_id,
    location_id: data.location_id,
    tracking_assignments: data.tracking_assignments,
    payee_address: data.payee_address,
    entries: data.entries,
    description: readText(data.description) ?? template.template_name,
    reference: data.reference,
    transaction_type: entryTypeOf(data),
    transaction_date: calculateMemorizedTransactionDates(template).invoiceDate,
    ...(isCheck(data) && checkFields(data)),
  });
  // Whoever wrote the template has typed the entry, also where somebody else creates it.
  const author = { userId, role: await readRole(client, companyId, template.written_by) };
  const { id, reopenedYears } = await postTyped(client, companyId, author, entry, 'program');
  return { type: 'transaction', id, number: entry.header.reference_number ?? null, reopenedYears };
}

const isCheck = (data: TemplateData) => entryTypeOf(data).toLowerCase() === 'check';

/** Without a number each waits to be printed and gets its own. */
function checkFields(data: TemplateData) {
  const { reference, description, entries } = withoutCheckNumber(data);
  return reference ? {} : { reference, description, entries, print_later: true };
}

async function refuseInactiveParty(client: Runner, { company_id, entity_type, entity_id }: TemplateRow): Promise<void> {
  if (entity_type === 'none' || !entity_id) return;
  const { rows } = await client.query<{ name: string }>(
    `SELECT customer_name AS name FROM customers
     WHERE $3 = 'customer' AND company_id = $1 AND id = $2 AND NOT is_active
     UNION ALL
     SELECT vendor_name FROM vendors WHERE $3 = 'vendor' AND company_id = $1 AND id = $2 AND NOT is_active`,
    [company_id, entity_id, entity_type],
  );
  if (rows[0]) throw badRequest(`The ${entity_type} ${rows[0].name} is inactive`);
}

export const documentTypeOf = ({ transaction_type: kind }: TemplateRow): CreatedDocument['type'] =>
  kind === 'journal_entry' ? 'transaction' : kind;

export async function noteDocument(
  client: Transaction,
  { id, company_id }: TemplateRow,
  document: Omit<CreatedDocument, 'number'>,
  occurrenceDate: string,
): Promise<void> {
  await insertRow(client, 'memorized_transaction_history', company_id, {
    memorized_transaction_id: id,
    created_date: document.date,
    occurrence_date: occurrenceDate,
    document_type: document.type,
    document_id: document.id,
  });
}

/** Older books may hold frequencies by which nothing can step. */
function nextOccurrence(template: TemplateRow, documentDate: string): TemplateDates {
  if (!isFrequency(template.frequency)) throw badRequest(`Invalid frequency: ${template.frequency}`);
  return calculateNextOccurrence(template, documentDate);
}

/** Moves the template on from a document of that date. Answers from which day on the next one is due to be made. */
export async function advanceTemplate(
  client: Transaction,
  template: TemplateRow,
  documentDate: string,
): Promise<string> {
  const { invoiceDate, processingDate } = nextOccurrence(template, documentDate);
  const data = parseTemplateData(template.template_data);
  const isOver = template.end_date !== null && invoiceDate > template.end_date;
  await client.query(
    `UPDATE memorized_transactions
     SET next_date = $2, last_created_date = $3, template_data = $4, status = CASE WHEN $5 THEN 'ended' ELSE status END,
       last_failure = NULL, updated_at = now()
     WHERE id = $1`,
    [
      template.id,
      processingDate,
      documentDate,
      JSON.stringify(data.original_invoice_date ? { ...data, original_invoice_date: invoiceDate } : data),
      isOver,
    ],
  );
  // Forms move a template on after their document was saved: by then somebody may have a forecast with both.
  await invalidateReportCache(template.company_id, client);
  client.afterCommit(() => {
    console.log(`📅 Advanced next occurrence: ${invoiceDate} (processing: ${processingDate})`);
    if (isOver)
      console.log(
        `ℹ Marked memorized transaction as 'ended' - next occurrence (${invoiceDate}) is past end date (${template.end_date}): ${template.template_name}`,
      );
    console.log(`✓ Advanced next_date for memorized transaction: ${template.template_name}`);
  });
  return processingDate;
}

/** Leaves out the documents that were due before today. Without a schedule, such as one that ended meanwhile, none was. */
export async function skipMissed(client: Transaction, template: TemplateRow): Promise<string> {
  if (!runsByItself(template)) return template.next_date;
  const today = todayLocal();
  let { invoiceDate, processingDate } = calculateMemorizedTransactionDates(template);
  while (processingDate < today) ({ invoiceDate, processingDate } = nextOccurrence(template, invoiceDate));
  const data = { ...parseTemplateData(template.template_data), original_invoice_date: invoiceDate };
  await client.query(
    `UPDATE memorized_transactions
     SET next_date = $2, template_data = $3, last_failure = NULL, updated_at = now(),
       status = CASE WHEN end_date < $4 THEN 'ended' ELSE status END
     WHERE id = $1`,
    [template.id, processingDate, JSON.stringify(data), invoiceDate],
  );
  return processingDate;
}
