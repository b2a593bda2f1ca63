// Turning a document into a template: one that is stored, or one that still stands in its form.

import { lineTypeOf } from '../../../documents/common/line-types.ts';
import { documentTotals } from '../../../documents/common/totals.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import { payrollOwner } from '../../../ledger/common/pay-readers.ts';
import type { TemplateData, TemplateEntryLine } from '../../common/templates.ts';
import { openMemorizeDialog } from './memorize-dialog.ts';

/**
 * Records come from the API as well as from forms, with different sets of fields, so they are
 * typed loosely and each reader below supplies its own defaults.
 */
type Fields = Record<string, any>;

/** What a template keeps of an invoice or a bill, beside its party, its dates and its sums. */
const keptColumns = [
  'notes',
  'internal_notes',
  'tax_code_id',
  'class_id',
  'location_id',
  'tracking_assignments',
  'sales_rep_id',
  'ar_account_id',
  'template_id',
  'custom_fields',
  'restrict_payment_methods',
  'pass_processing_fee_to_customer',
  'deposit_type',
  'deposit_value',
  'reference_number',
];

/**
 * Takes a stored invoice or the values of a form. The customer is written twice, in the content
 * and beside it, where the dialog puts it into fields of its own.
 */
export function memorizeInvoice(invoice: Fields): Promise<boolean> {
  const { customer_id: customerId, invoice_date: date } = invoice;
  const template_data = {
    ...contentOf(invoice, date),
    entity_id: customerId,
    payment_terms: invoice.payment_terms || null,
  };
  const memorized = {
    transaction_type: 'invoice',
    entity_type: 'customer',
    entity_id: customerId,
    template_data,
  } as const;
  // Only an invoice with an id is in the books, and only then does the dialog count the first date
  // from the invoice date. Otherwise null makes it propose today.
  return openMemorizeDialog(memorized, `Invoice for Customer #${customerId}`, invoice.id ? date : null);
}

/**
 * Works like memorizeInvoice, but keeps the bill number and no payment terms.
 */
export function memorizeBill(bill: Fields): Promise<boolean> {
  const { vendor_id: vendorId, bill_date: date, bill_number } = bill;
  const template_data = { ...contentOf(bill, date), entity_id: vendorId, bill_number };
  const memorized = { transaction_type: 'bill', entity_type: 'vendor', entity_id: vendorId, template_data } as const;
  return openMemorizeDialog(memorized, `Bill for Vendor #${vendorId}`, bill.id ? date : null);
}

/**
 * A template has no dates of its own, so the due date is kept as a distance from the document's
 * date: March 1 to March 31 gives 30. If either date is missing, the distance is 0.
 */
function contentOf(document: Fields, date: string | null): TemplateData {
  // Amounts may arrive as text: "500.00" becomes 500, and a missing or unreadable one becomes 0.
  const number = (name: string) => Number(document[name]) || 0;
  return {
    ...knownOf(document, keptColumns),
    due_date_offset: date && document.due_date ? daysBetween(date, document.due_date) : 0,
    subtotal: number('subtotal'),
    tax_rate: number('tax_rate'),
    tax_amount: number('tax_amount'),
    discount_amount: number('discount_amount'),
    total_amount: number('total_amount'),
    currency_code: document.currency || 'USD',
    items: document.items ?? [],
  };
}

/**
 * Copies only what the record mentions. A field that is null is kept as null, while one that is
 * undefined is left out altogether.
 */
const knownOf = (record: Fields, names: readonly string[]): Fields =>
  Object.fromEntries(names.filter((name) => record[name] !== undefined).map((name) => [name, record[name]]));

/**
 * Only the first ten characters count, so a timestamp works as well as a date. Plain dates have no
 * time zone, so a change to summer time can't cost a day. The result is negative if the second
 * date is the earlier one.
 */
export function daysBetween(from: string, to: string): number {
  const [start, end] = [from, to].map((date) => Temporal.PlainDate.from(date.slice(0, 10)));
  return start!.until(end!).days;
}

/** The invoice that is being written. Nothing of it is saved. */
export async function memorizeInvoiceFromForm(): Promise<boolean> {
  // The invoice form is loaded on demand, so pages that never memorize from it don't need it.
  const { readInvoiceForm } = await import('../../../sales/browser/invoices/invoice-form.ts');
  const invoice: Fields = readInvoiceForm();
  // An item line without a description is taken for an empty row and dropped, while lines of other
  // types stay. An empty or zero quantity becomes 1.
  const lines: Fields[] = invoice.items
    .filter((line: Fields) => lineTypeOf(line.line_type) !== 'item' || line.description)
    .map((line: Fields) => ({ ...line, quantity: Number(line.quantity) || 1 }));
  // The keys are the words the user reads in the notice. Lines of other types alone don't suffice;
  // at least one item has to be left after the filter.
  const needs = {
    Customer: Boolean(invoice.customer_id),
    'At least one line item with a description': lines.some((line) => lineTypeOf(line.line_type) === 'item'),
  };
  const missing = Object.entries(needs).flatMap(([name, isThere]) => (isThere ? [] : [name]));
  if (missing.length > 0) {
    showNotice(`To memorize, please fill in: ${missing.join(', ')}`, 'error');
    return false;
  }
  // The totals are worked out from the filtered lines, the same array that is mapped below, so
  // lineCents[index] belongs to the line at that index.
  const totals = documentTotals(lines, invoice.tax_rate, toCents(invoice.discount_amount) ?? 0);
  // The form's values come first and the calculated ones overwrite them. Without a date the
  // invoice takes today's, so the distance to its due date can still be measured.
  return memorizeInvoice({
    ...invoice,
    invoice_date: invoice.invoice_date || todayLocal(),
    subtotal: centsToNumber(totals.subtotalCents),
    tax_amount: centsToNumber(totals.taxCents),
    total_amount: centsToNumber(totals.totalCents),
    items: lines.map((line, index) => ({ ...line, amount: centsToNumber(totals.lineCents[index]!) })),
  });
}

/** The entry that was looked at last. */
export async function memorizeGeneralTransaction(): Promise<boolean> {
  // The entry is handed over on the window object; memorizeEntry below puts it there.
  const entry = (window as unknown as Fields)._lastViewedTransaction as Fields | undefined;
  if (!entry) return complain('No transaction loaded');
  const template_data = contentOfEntry(entry);
  // A balanced entry needs at least two lines. contentOfEntry returns a list even if the entry has
  // none, hence the assertion.
  if (template_data.entries!.length < 2) return complain('This transaction has no account lines to memorize');
  // Empty parts are left out, so there is no dangling dash: "Check" and "Rent" give "Check -
  // Rent", and "Check" alone stays "Check". Long descriptions are cut so that the name has at most
  // 80 characters.
  const name = [template_data.original_type, entry.description].filter(Boolean).join(' - ').slice(0, 80);
  // The party of an entry stands within template_data, so the template itself is marked 'none'.
  return openMemorizeDialog(
    { transaction_type: 'transaction', entity_type: 'none', entity_id: 0, template_data },
    name,
    entry.id ? entry.transaction_date : null,
  );
}

/** An entry that is stored, or a check or deposit as its form hands it over. */
export function memorizeEntry(entry: object): Promise<boolean> {
  // The entry is read back before anything is awaited, so no other call can replace it in between.
  (window as unknown as Fields)._lastViewedTransaction = entry;
  return memorizeGeneralTransaction();
}

/** What a template keeps of an entry: one that is stored, or a check or deposit as its form hands it over. */
export function contentOfEntry(entry: Fields): TemplateData {
  // A check's memo goes before its description, and because of ?? even an empty memo does. Only
  // null or undefined falls back to the description.
  const { transaction_type, description, check_memo, payee_address, entity_type, entity_id } = entry;
  return {
    original_type: transaction_type || 'General Journal',
    description: check_memo ?? description ?? '',
    reference: entry.reference_number ?? entry.reference ?? null,
    payee_address: payee_address || undefined,
    party: entity_id ? { entity_type, entity_id } : undefined,
    // Forms say nothing of tags that they don't show, and the template keeps them.
    ...knownOf(entry, ['class_id', 'location_id', 'tracking_assignments']),
    entries: ((entry.entries ?? []) as Fields[]).map(readLine),
  };
}

/**
 * Reduces a line to what a template needs. Its id is dropped, amounts become numbers, and party,
 * class and location are kept only if they have a value, so null, 0 and empty text leave no key
 * behind.
 */
function readLine(line: Fields): TemplateEntryLine {
  const { account_id, memo, entity_type, entity_id, entity_name, class_id, location_id } = line;
  const named = { entity_type, entity_id, entity_name, class_id, location_id };
  return {
    account_id,
    debit: Number(line.debit) || 0,
    credit: Number(line.credit) || 0,
    memo: memo ?? '',
    ...Object.fromEntries(Object.entries(named).filter(([, value]) => value)),
  };
}

/** An entry that belongs to an invoice or a bill stands for that document. */
export async function memorizeTransactionFromList(transactionId: number): Promise<boolean> {
  // readRecord has already told the user about a failure, so false is all that is left to return.
  const entry = await readRecord(`/api/transactions/${transactionId}`);
  if (!entry) return false;
  // Templates are for everybody to read, and what they create is no payroll run.
  if (entry.owner_type === payrollOwner)
    return complain('Paychecks are not memorized. The form for the next one takes over the amounts of the last.');
  if (entry.owner_type === 'invoice' || entry.owner_type === 'bill') {
    // The type makes the path: an entry owned by bill 7 reads /api/bills/7. The document is
    // memorized instead of its ledger lines, so its items and terms are kept.
    const document = await readRecord(`/api/${entry.owner_type}s/${entry.owner_id}`);
    // If the document couldn't be read, the comparison gives false and neither function is called.
    return document !== null && (entry.owner_type === 'bill' ? memorizeBill : memorizeInvoice)(document);
  }
  return memorizeEntry(entry);
}

/**
 * Doesn't throw: the real error goes to the console, the user sees a general sentence, and the
 * caller gets null, which it has to check.
 */
async function readRecord(path: string): Promise<Fields | null> {
  try {
    return await request<Fields>('GET', path);
  } catch (error) {
    console.error('A transaction could not be read to be memorized:', error);
    showFailure(new Error('Failed to load transaction details'));
    return null;
  }
}

/**
 * Returns the literal false, so a caller can show the reason and give up in one statement.
 */
function complain(sentence: string): false {
  showNotice(sentence, 'error');
  return false;
}
