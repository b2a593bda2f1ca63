/*
 * Connects the HTTP routes for payments and receipts with the functions that do the work. Reads go
 * straight to the queries, with the company taken from the call and the id from the path. Payments
 * recorded or changed by form pass through one helper, which guards against a repeated request,
 * does the work in a transaction and answers with the payment as it then stands. Card charges and
 * deletions take paths of their own. Older payments have separate routes, as they live in another
 * table.
 */
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { readPaging } from '../../../frame/server/paging.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId, readReference } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import type { PaymentDetails } from '../../common/payments.ts';
import { receiveCardPayment } from '../gateways/card-charges.ts';
import {
  type ChangedPayment,
  changeCustomerPayment,
  receiveCustomerPayment,
  receiveInvoicePayment,
  voidCustomerPayment,
} from './customer-payments.ts';
import { listPayments } from './payment-list.ts';
import {
  listCustomerPayments,
  listInvoicePayments,
  listOlderPayments,
  listUnpaidInvoices,
  readOlderPayment,
  readPayment,
} from './payment-reads.ts';
import { emailReceipt, makeReceipt } from './receipts.ts';

/**
 * Each of these three reads the same path parameter; they differ in what the refusal says is
 * missing.
 */
const customerId = (call: CompanyCall) => pathId(call, 'Customer not found');
const invoiceId = (call: CompanyCall) => pathId(call, 'Invoice not found');
const paymentId = (call: CompanyCall) => pathId(call, 'Payment not found');

export const paymentRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/payments',
    handle: ({ companyId, query }) => listPayments(companyId, query, readPaging(query)),
  },
  {
    method: 'GET',
    path: '/api/customers/:id/unpaid-invoices',
    handle: (call) => listUnpaidInvoices(call.companyId, customerId(call)),
  },
  {
    method: 'GET',
    path: '/api/customers/:id/payments',
    handle: (call) => listCustomerPayments(call.companyId, customerId(call)),
  },
  {
    method: 'POST',
    path: '/api/customers/:id/payments',
    handle: async (call) => created(await receive(call)),
  },
  {
    method: 'GET',
    path: '/api/payments/:id',
    handle: (call) => readPayment(database, call.companyId, paymentId(call)),
  },
  {
    method: 'PUT',
    path: '/api/payments/:id',
    handle: (call) => {
      const id = paymentId(call);
      // The id goes into what is asked, because the same form sent for two payments is two
      // requests. It stands after the body's fields, so a field called `id` in the body cannot
      // replace it.
      return record(call, { ...fieldsOf(call.body), id }, (client) =>
        changeCustomerPayment(client, authorOf(call), id, call.body),
      );
    },
  },
  {
    method: 'DELETE',
    path: '/api/customer-payments/:id',
    handle: async (call) => {
      const id = paymentId(call);
      // Does not go through `record`: the answer needs just the number and the reopened years, so
      // the payment is not read again. A second deletion is refused by the work itself, not
      // answered from the first.
      const saved = await journalTransaction((client) => voidCustomerPayment(client, authorOf(call), id));
      return { message: `Payment ${saved.payment_number} deleted`, reopenedYears: saved.reopenedYears };
    },
  },
  {
    method: 'GET',
    path: '/api/invoices/:id/payments',
    handle: (call) => listInvoicePayments(call.companyId, invoiceId(call)),
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/payment',
    handle: async (call) => created(await receiveForInvoice(call)),
  },
  {
    method: 'GET',
    path: '/api/invoices/:id/receipt-pdf',
    failure: 'Failed to generate receipt',
    handle: async (call) => answerFile(call, await makeReceipt(call.companyId, invoiceId(call))),
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/email-receipt',
    failure: 'Failed to email receipt',
    handle: (call) => emailReceipt(call.companyId, invoiceId(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/invoice-payments',
    failure: 'Failed to fetch payments',
    handle: ({ companyId, query }) => {
      // One of the two must be there. Without this check a call with neither would get an empty
      // list instead of an explanation.
      if (isEmptyField(query.transaction_id) && isEmptyField(query.customer_id))
        throw badRequest('Customer ID or Transaction ID is required');
      const transactionId = readReference(query.transaction_id);
      // Both values are handed on, and listOlderPayments lets the transaction decide when there is
      // one.
      return listOlderPayments(companyId, { transactionId, customerId: readId(query.customer_id) });
    },
  },
  {
    method: 'GET',
    path: '/api/invoice-payments/:id',
    failure: 'Failed to fetch payment',
    handle: (call) => readOlderPayment(call.companyId, paymentId(call)),
  },
];

/**
 * The payment with its applications, plus the fiscal years that the change has reopened.
 */
type Received = PaymentDetails & { reopenedYears: ReopenedYear[] };

/** Records a payment from its form, once for each time that the form is sent. */
function receive(call: CompanyCall): Promise<Received> {
  const customer = customerId(call);
  // Just the boolean true asks for a charge. The text "true" or a 1 records a payment that was
  // received elsewhere.
  const isCharge = fieldsOf(call.body).process_gateway === true;
  // Has to come before the charge, since this is the place where an API key is kept from moving a
  // customer's money.
  if (isCharge && call.isApiKeyRequest) throw forbidden('API keys record payments. They cannot charge cards.');
  // A charge does not go through `record`, so the protection from repeated forms below does not
  // cover it; it is left to receiveCardPayment.
  if (isCharge) return receiveCardPayment(authorOf(call), customer, call.body);
  // The customer is in the path and not in the form, so it is added to what is asked. Otherwise
  // equal forms for two customers would look like one form sent twice.
  return record(call, { ...fieldsOf(call.body), customer }, (client) =>
    receiveCustomerPayment(client, authorOf(call), customer, call.body),
  );
}

/**
 * Uses the key `invoice` where a customer's payment uses `customer`, so the same form for invoice
 * 5 and for customer 5 stays two different requests.
 */
function receiveForInvoice(call: CompanyCall): Promise<Received> {
  const invoice = invoiceId(call);
  return record(call, { ...fieldsOf(call.body), invoice }, (client) =>
    receiveInvoicePayment(client, authorOf(call), invoice, call.body),
  );
}

/**
 * Hands `asked` to postOnce as the mark of the request, so everything that tells two requests
 * apart must be in it. `work` gets the transaction and returns at least the payment's id.
 */
function record(
  { companyId }: CompanyCall,
  asked: object,
  work: (client: Transaction) => Promise<ChangedPayment>,
): Promise<Received> {
  return postOnce(companyId, asked, async (client) => {
    const { id, reopenedYears } = await work(client);
    // Reads through the same client, because the change is not committed yet and another
    // connection would not see it.
    return { ...(await readPayment(client, companyId, id)), reopenedYears };
  });
}
