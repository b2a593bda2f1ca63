/*
 * Maps requests about refunds to the functions that carry them out, for money a gateway sends back
 * and money paid to a customer from the company's own accounts. Handlers take the company from the
 * call and ids from the path, and the writing ones pass on the author too. Customer refunds get
 * their database client here, from `postOnce` or `journalTransaction`, while `refundInvoice` is
 * called without one.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import {
  createCustomerRefund,
  deleteCustomerRefund,
  listCustomerRefunds,
  readCustomerRefund,
} from './customer-refunds.ts';
import { listInvoiceRefunds, readGatewayRefund, refundInvoice } from './gateway-refunds.ts';

const refundId = (call: CompanyCall) => pathId(call, 'Refund not found');
const invoiceId = (call: CompanyCall) => pathId(call, 'Invoice not found');

/** `/api/refunds` lists what was paid back from own accounts, `/api/refunds/:id` answers a refund of a gateway. */
export const refundRoutes: Route[] = [
  { method: 'GET', path: '/api/refunds', handle: ({ companyId }) => listCustomerRefunds(companyId) },
  {
    method: 'GET',
    path: '/api/refunds/:id',
    failure: 'Failed to load refund',
    handle: (call) => readGatewayRefund(call.companyId, refundId(call)),
  },
  {
    method: 'GET',
    path: '/api/invoices/:id/refunds',
    failure: 'Failed to load refunds',
    handle: (call) => listInvoiceRefunds(call.companyId, invoiceId(call)),
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/refund',
    handle: (call) => refundInvoice(authorOf(call), invoiceId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/customers/:id/refunds',
    handle: async (call) => {
      const customer = pathId(call, 'Customer not found');
      // The path's customer is spread in last, so it wins over a `customer` field in the body. A
      // request repeated with the same `request_key` is answered with the refund made the first
      // time.
      const asked = { ...fieldsOf(call.body), customer };
      return created(
        await postOnce(call.companyId, asked, (client) =>
          createCustomerRefund(client, authorOf(call), customer, call.body),
        ),
      );
    },
  },
  {
    method: 'GET',
    path: '/api/customer-refunds/:id',
    handle: (call) => readCustomerRefund(call.companyId, refundId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/customer-refunds/:id',
    handle: async (call) => {
      // The id is read before the transaction starts, so a bad path opens none.
      const id = refundId(call);
      const reopenedYears = await journalTransaction((client) => deleteCustomerRefund(client, authorOf(call), id));
      return { success: true, reopenedYears };
    },
  },
];
