/*
 * Serves the credit memos of customers over HTTP. Reading goes straight to the database in the
 * functions below, with the company id as a filter. Writing, applying and voiding go through
 * `once`, which hands the request to postOnce and runs the work with the transaction it gets from
 * there. The rules for amounts and postings are kept in the functions that do this work, so a
 * handler here just reads ids and passes on the author and the body.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import type { CreditDetails, CreditItem, CustomerCredit } from '../../common/credits.ts';
import { applyCredit, createCredit, voidCredit } from './customer-credits.ts';

const customerId = (call: CompanyCall) => pathId(call, 'Customer not found');

/**
 * For the routes with two ids in the path, where `:id` is the customer. An id that cannot be read
 * gets the same 404 as a credit that does not exist.
 */
function creditId(call: CompanyCall): number {
  const id = readId(call.params.creditId);
  if (id === null) throw notFound('Credit not found');
  return id;
}

export const creditRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/customers/:id/credits',
    handle: (call) => listOpenCredits(call.companyId, customerId(call)),
  },
  {
    method: 'GET',
    path: '/api/customers/:id/credits/:creditId/items',
    handle: (call) => listCreditItems(call.companyId, creditId(call)),
  },
  {
    method: 'GET',
    path: '/api/customer-credits/:id',
    // On this route `:id` is the credit itself, not the customer.
    handle: (call) => readCredit(call.companyId, pathId(call, 'Credit not found')),
  },
  {
    method: 'POST',
    path: '/api/customers/:id/credits',
    // The work is awaited first, so that `created` wraps the finished answer and not a promise.
    handle: async (call) =>
      created(await once(call, (client) => createCredit(client, authorOf(call), customerId(call), call.body))),
  },
  {
    method: 'POST',
    path: '/api/customers/:id/credits/:creditId/apply',
    handle: (call) =>
      once(call, (client) => applyCredit(client, authorOf(call), customerId(call), creditId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/customers/:id/credits/:creditId/void',
    handle: (call) =>
      once(call, (client) => voidCredit(client, authorOf(call), customerId(call), creditId(call), call.body)),
  },
];

/**
 * The ids of the path are spread last, so they win over body fields of the same name. They are
 * part of what postOnce compares or stores for the request, because the body of an apply or a void
 * does not say which credit it is for.
 */
function once<Answer extends object>(call: CompanyCall, work: (client: Transaction) => Promise<Answer>) {
  const asked = { ...fieldsOf(call.body), ...call.params };
  return postOnce(call.companyId, asked, work);
}

async function listOpenCredits(companyId: number, customer: number): Promise<CustomerCredit[]> {
  // IS DISTINCT FROM keeps credits whose status is null, which a plain `<>` would drop. A credit
  // that is used up has a remaining balance of 0 and leaves the list.
  const { rows } = await query<CustomerCredit>(
    `SELECT *, remaining_balance AS available_amount FROM customer_credits
     WHERE company_id = $1 AND customer_id = $2 AND remaining_balance > 0 AND status IS DISTINCT FROM 'voided'
     ORDER BY credit_date DESC, id DESC`,
    [companyId, customer],
  );
  return rows;
}

/**
 * Takes two queries, and their order matters: the second filters by credit id alone, so the first
 * must have shown that the credit belongs to the company.
 */
async function readCredit(companyId: number, id: number): Promise<CreditDetails> {
  const { rows } = await query<Omit<CreditDetails, 'applications'>>(
    `SELECT credit.*, remaining_balance AS available_amount, customer_name
     FROM customer_credits credit JOIN customers customer ON customer.id = credit.customer_id
     WHERE credit.id = $1 AND credit.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Credit not found');
  // Reversed applications stay in the table but pay nothing any more, so they are left out. Those
  // with the same time are ordered by id.
  const { rows: applications } = await query<CreditDetails['applications'][number]>(
    `SELECT invoice_id, invoice_number, currency, amount_applied, applied_at
     FROM customer_credit_applications application JOIN invoices invoice ON invoice.id = application.invoice_id
     WHERE credit_id = $1 AND NOT is_reversed ORDER BY applied_at, application.id`,
    [id],
  );
  return { ...rows[0], applications };
}

async function listCreditItems(companyId: number, credit: number): Promise<CreditItem[]> {
  // The LEFT JOIN keeps items without a product, with null for its name and sku. A credit that has
  // no items, or is not the company's, gives an empty list and no 404.
  const { rows } = await query<CreditItem>(
    `SELECT item.*, product.name AS product_name, product.sku
     FROM customer_credit_items item LEFT JOIN products product ON product.id = item.product_id
     WHERE item.company_id = $1 AND credit_id = $2 ORDER BY sort_order, item.id`,
    [companyId, credit],
  );
  return rows;
}
