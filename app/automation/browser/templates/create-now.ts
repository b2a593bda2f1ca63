// A template's next document by hand: it fills the form of its kind, and moves on once that is saved.
import { templateLineItems } from '../../../documents/common/template-totals.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { markTemplate } from '../../../ledger/browser/journal/template-origin.ts';
import { getTaxCodeById, loadTaxCodes } from '../../../tax/browser/tax-codes.ts';
import type { ListedTemplate } from '../../common/templates.ts';
import { memorizedManualDateUsesToday } from './date-preference.ts';
import { findOwnForm, readMemorizedEntry } from './memorized-entry.ts';
import { daysBetween } from './memorizing.ts';

/**
 * Opens a form filled from the template and, if it did open, marks its modal with the template's
 * id and its next scheduled date. That date is marked even when the form itself is dated today, so
 * the two can differ. Invoices and bills go through documentOf, everything else through the
 * journal forms. The work stops without a word when latest yields no template or the user declines
 * the form.
 */
export async function createNowFromTemplate(id: number): Promise<void> {
  const path = `/api/memorized-transactions/${id}`;
  const template = await latest(createNowFromTemplate, request<ListedTemplate>('GET', path));
  if (!template) return;
  const { invoice_date: next } = template.calculated_dates;
  const modalId = await openForm(template, memorizedManualDateUsesToday() ? todayLocal() : next);
  if (modalId) markTemplate(document.getElementById(modalId)!, id, next);
}

/** Answers the modal of the form; null when the user would rather keep what stands there. */
async function openForm(template: ListedTemplate, date: string): Promise<string | null> {
  const { transaction_type: kind } = template;
  if (kind === 'invoice') {
    const { openPreparedInvoice } = await import('../../../sales/browser/invoices/invoice-form.ts');
    const customer = { customer_id: template.entity_id, customer_name: template.entity_name ?? undefined };
    // The customer and the date come after the stored document, so they replace what it holds
    // under the same names.
    const invoice = { ...(await documentOf(template, date)), ...customer, invoice_date: date };
    return (await openPreparedInvoice(invoice)) ? 'newInvoiceModal' : null;
  }
  if (kind === 'bill') {
    const { openPreparedBill } = await import('../../../purchases/browser/bills/bill-form.ts');
    const vendor = { vendor_id: template.entity_id, vendor_name: template.entity_name ?? undefined };
    const bill = { ...(await documentOf(template, date)), ...vendor, bill_date: date };
    return (await openPreparedBill(bill)) ? 'newBillModal' : null;
  }
  // Any kind other than an invoice or a bill is treated as a journal entry.
  return openEntryForm(template, date);
}

/**
 * Turns the stored data into what the document forms take. The due date keeps the template's
 * distance instead of its day: scheduled for 1 March and due on 31 March makes 30 days, so a form
 * dated 10 March is due on 9 April.
 */
async function documentOf({ template_data: data, calculated_dates: next }: ListedTemplate, date: string) {
  // The lookup below is synchronous, so the codes have to be loaded by then. If the code is not
  // found, the stored rate is used, and failing that an empty text.
  if (data.tax_code_id) await loadTaxCodes();
  return {
    ...(data as object),
    // As it is now, not as it was when the document was memorized.
    tax_rate: String(getTaxCodeById(data.tax_code_id)?.total_rate ?? data.tax_rate ?? ''),
    currency: data.currency_code || 'USD',
    due_date: addDays(date, daysBetween(next.invoice_date, next.due_date)),
    items: templateLineItems(data),
  };
}

async function openEntryForm(template: ListedTemplate, date: string): Promise<string | null> {
  const entry = await readMemorizedEntry(template, date);
  const form = findOwnForm(entry);
  // When an entry has its own form and the user declines it, the answer is null; the general
  // journal is not opened instead.
  if (form) return (await form.open(entry)) ? form.modalId : null;
  const { openGeneralJournalModal } = await import('../../../ledger/browser/journal/journal-form.ts');
  return (await openGeneralJournalModal(entry)) ? 'generalJournalModal' : null;
}
