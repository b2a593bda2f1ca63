// Writing, finalizing, correcting and deleting invoices.

import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { savedAnswer } from '../../../documents/server/document-saves.ts';
import {
  changeDocument,
  createDocument,
  deleteDocument,
  repostDocument,
} from '../../../documents/server/document-writer.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, requireOwn } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { WrittenBy } from '../../../ledger/server/dimensions/tags.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import type { BatchResult, SavedInvoice } from '../../common/invoices.ts';
import { releaseEstimate } from '../estimates/estimate-release.ts';
import { deleteSchedule } from '../payment-schedule.ts';
import { invoiceKind } from './invoice-kind.ts';
import { settleStatus } from './paid-state.ts';

/**
 * Saves a new invoice in the transaction of a conversion, a schedule or whatever else bills a customer. Where no form asked
 * for its class, it is written by the program, and may lack a required one until somebody edits it.
 */
export async function insertInvoice(
  client: Transaction,
  author: Author,
  body: unknown,
  by?: WrittenBy,
): Promise<SavedInvoice> {
  return savedAnswer(invoiceKind, await createDocument(client, invoiceKind, author, body, by));
}

export function changeInvoice(author: Author, id: number, body: unknown): Promise<SavedInvoice> {
  return postOnce(author.companyId, { ...fieldsOf(body), id }, async (client) => {
    const saved = await changeDocument(client, invoiceKind, author, id, body);
    await settleStatus(client, author.companyId, saved.row);
    return savedAnswer(invoiceKind, saved);
  });
}

/** Puts a draft into the books as it stands. An invoice that is there already is only brought in line. */
export function finalizeInvoice(author: Author, id: number): Promise<SavedInvoice> {
  return journalTransaction(async (client) => {
    const invoice = await holdRecord<DocumentRow>(client, 'invoices', author.companyId, id);
    const status = invoiceKind.statusAfter('sent', invoice.status);
    const saved = await repostDocument(client, invoiceKind, author, { ...invoice, status });
    await settleStatus(client, author.companyId, saved.row);
    return savedAnswer(invoiceKind, saved);
  });
}

export function removeInvoice(author: Author, id: number): Promise<ReopenedYear[]> {
  return journalTransaction(async (client) => {
    await releaseEstimate(client, author.companyId, id);
    const invoice = await holdRecord<DocumentRow>(client, 'invoices', author.companyId, id);
    await refuseIfPaid(client, invoice);
    await deleteSchedule(client, author.companyId, 'invoice', id);
    return deleteDocument(client, invoiceKind, author, invoice);
  });
}

/** Sends the posted line to another income account, too. */
export async function changeItemAccount(author: Author, itemId: number, accountId: unknown): Promise<SavedInvoice> {
  const account_id = readId(accountId);
  if (account_id === null) throw badRequest('Please select an account');
  return journalTransaction(async (client) => {
    const { rows } = await client.query<{ invoice_id: number }>(
      'SELECT invoice_id FROM invoice_items WHERE id = $1 AND company_id = $2',
      [itemId, author.companyId],
    );
    if (!rows[0]) throw notFound('Invoice line not found');
    const invoice = await holdRecord<DocumentRow>(client, 'invoices', author.companyId, rows[0].invoice_id);
    await requireOwn(client, author.companyId, { accounts: [account_id] });
    await client.query('UPDATE invoice_items SET account_id = $2 WHERE id = $1', [itemId, account_id]);
    return savedAnswer(invoiceKind, await repostDocument(client, invoiceKind, author, invoice));
  });
}

const mostCustomers = 2000;
/** Of all invoices together: the company's other invoices wait for these to get their numbers. */
const mostLines = 100_000;

/** One invoice for each customer, all of the same lines. A customer who can't be billed stops nobody else's invoice. */
export function createInvoices(author: Author, body: unknown): Promise<BatchResult> {
  const { customer_ids: customerIds, request_key, ...invoice } = fieldsOf(body);
  if (!Array.isArray(customerIds) || customerIds.length === 0) throw badRequest('Please select at least one customer');
  if (customerIds.length > mostCustomers) throw badRequest(`At most ${mostCustomers} customers can be billed at once`);
  if (Array.isArray(invoice.items) && invoice.items.length * customerIds.length > mostLines)
    throw badRequest(
      `At most ${mostLines.toLocaleString('en-US')} lines can be billed at once. Please choose fewer customers.`,
    );
  return postOnce(author.companyId, body, async (client) => {
    const result: BatchResult = { created: [], failed: [], reopenedYears: [] };
    for (const customer_id of new Set(customerIds)) {
      try {
        const saved = await client.savepoint(() => insertInvoice(client, author, { ...invoice, customer_id }));
        const { id, invoice_number, reopenedYears } = saved;
        result.created.push({ id, invoice_number, customer_id });
        if (reopenedYears.length > 0) result.reopenedYears = reopenedYears;
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        result.failed.push({ customer_id, error: error.message });
      }
    }
    return result;
  });
}

/** Money that was received must not lose what it was received for. */
async function refuseIfPaid(client: Transaction, invoice: DocumentRow): Promise<void> {
  const { rows } = await client.query<{ name: string }>(
    `SELECT kind || ' of ' || to_char(amount, 'FM999,999,999,990.00') || ' on ' || to_char(day, 'MM/DD/YYYY') AS name
     FROM (
       SELECT 'payment' AS kind, amount, payment_date AS day, id FROM invoice_payment_rows WHERE invoice_id = $1
       UNION ALL
       SELECT 'credit', amount_applied, credit_date, application.id
       FROM customer_credit_applications application JOIN customer_credits credit ON credit.id = credit_id
       WHERE application.invoice_id = $1 AND NOT is_reversed
     ) applied ORDER BY day, kind, id LIMIT 3`,
    [invoice.id],
  );
  if (rows.length === 0 && Number(invoice.amount_paid) === 0) return forgetReversed(client, invoice.id);
  const named = rows.map(({ name }) => `the ${name}`).join(', ') || `payments of ${invoice.amount_paid}`;
  throw badRequest(
    `Invoice ${invoice.invoice_number} cannot be deleted: it is paid by ${named}. Take that back first.`,
  );
}

/** What once paid the invoice and was taken back says nothing without it. */
async function forgetReversed(client: Transaction, invoiceId: number): Promise<void> {
  for (const table of ['customer_payment_applications', 'customer_credit_applications'])
    await client.query(`DELETE FROM ${table} WHERE invoice_id = $1 AND is_reversed`, [invoiceId]);
}
