// What customers owe and have paid ahead: statements, retainers, and files of payments.
import { readPaging } from '../../frame/server/paging.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import { readPartyHistory } from '../../parties/server/party-history.ts';
import { customerHistory, readCustomerBalance } from './customer-history.ts';
import { listPaymentBatches, processPaymentBatch, readPaymentBatch } from './imports/payment-batches.ts';
import {
  changeRetainer,
  createRetainer,
  listRetainerMoves,
  listRetainers,
  moveRetainer,
} from './retainers/retainers.ts';
import { listOwingCustomers, readStatement } from './statements/customer-statements.ts';

/**
 * The three id readers differ in the message they give to pathId, so that a refusal names the kind
 * of record that was asked for.
 */
const customerId = (call: CompanyCall) => pathId(call, 'Customer not found');
const retainerId = (call: CompanyCall) => pathId(call, 'Retainer not found');
const batchId = (call: CompanyCall) => pathId(call, 'Batch not found');

/**
 * Each handler passes on the caller's company id, and that keeps companies apart: asking for a
 * customer, retainer or batch of another company ends in a 404.
 */
export const accountRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/customers/:id/history',
    failure: 'Failed to load the history',
    // The reader of histories is shared with other code, and `customerHistory` is what makes it a
    // customer's. Filters and paging come from the same query string.
    handle: (call) =>
      readPartyHistory(customerHistory, call.companyId, customerId(call), call.query, readPaging(call.query, 100)),
  },
  {
    method: 'GET',
    path: '/api/customers/:id/balance',
    failure: 'Failed to load what the customer owes',
    handle: (call) => readCustomerBalance(call.companyId, customerId(call)),
  },
  {
    method: 'GET',
    path: '/api/customer-statements/batch',
    // Covers the whole company, so there is no customer id to read here, unlike the statement of a
    // single customer below.
    handle: (call) => listOwingCustomers(call.companyId, call.query),
  },
  {
    method: 'GET',
    path: '/api/customers/:id/statement',
    failure: 'Failed to generate statement',
    handle: (call) => readStatement(call.companyId, customerId(call), call.query),
  },
  {
    method: 'GET',
    path: '/api/retainers',
    failure: 'Failed to fetch retainers',
    handle: (call) => listRetainers(call.companyId, call.query),
  },
  {
    method: 'POST',
    path: '/api/retainers',
    failure: 'Failed to create retainer',
    // The retainer has to be awaited before it goes into the answer, otherwise a promise would be
    // sent in its place.
    handle: async ({ companyId, localUserId, body }) =>
      created({ success: true, retainer: await createRetainer(companyId, localUserId, body) }),
  },
  {
    method: 'PUT',
    path: '/api/retainers/:id',
    failure: 'Failed to update retainer',
    handle: async (call) => ({
      success: true,
      retainer: await changeRetainer(call.companyId, retainerId(call), call.body),
    }),
  },
  {
    method: 'POST',
    path: '/api/retainers/:id/deposit',
    failure: 'Failed to record deposit',
    // The kind of move is fixed by the route and not taken from the body, so a body cannot turn a
    // deposit into a draw.
    handle: (call) => moveRetainer(call.companyId, call.localUserId, retainerId(call), 'deposit', call.body),
  },
  {
    method: 'POST',
    path: '/api/retainers/:id/draw',
    failure: 'Failed to record draw-down',
    // Shares moveRetainer with the deposit. A draw above the balance is refused with 400: 500.01
    // out of 500.00 fails.
    handle: (call) => moveRetainer(call.companyId, call.localUserId, retainerId(call), 'draw', call.body),
  },
  {
    method: 'GET',
    path: '/api/retainers/:id/transactions',
    failure: 'Failed to fetch retainer transactions',
    handle: (call) => listRetainerMoves(call.companyId, retainerId(call)),
  },
  { method: 'GET', path: '/api/payments/import', handle: ({ companyId }) => listPaymentBatches(companyId) },
  {
    method: 'GET',
    path: '/api/payments/import/:id',
    handle: (call) => readPaymentBatch(call.companyId, batchId(call)),
  },
  {
    method: 'POST',
    path: '/api/payments/import/:id/process',
    // The body is not passed on, as the rows are stored with the batch already. Processing a batch
    // again finds no rows left and answers with zero for both counts.
    handle: (call) => processPaymentBatch(call.companyId, batchId(call)),
  },
];
