// What later areas add to invoices.
import { placeFor } from '../../frame/browser/places.ts';
import type { InvoiceDetail } from '../common/invoices.ts';

/** Keep an invoice as a template: one that is stored, and the one in the form. */
export const memorizeInvoice = placeFor<(invoice: InvoiceDetail) => unknown>();
export const memorizeWrittenInvoice = placeFor<() => unknown>();

export const receiveInvoicePayment = placeFor<(customerId: number | null, invoiceId: number) => unknown>();

/** Fills the sections of an invoice's view on what was paid and what was given back. */
export const showInvoicePayments = placeFor<(invoice: InvoiceDetail) => unknown>();

/** Makes a link under which the customer pays the invoice. */
export const offerPaymentLink = placeFor<(invoiceId: number) => unknown>();
