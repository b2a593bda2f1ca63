/*
 * Serves the screen on which a person ties bank lines to the invoices or bills they pay. For a
 * single line it suggests open documents with a rating, then stores the chosen allocations; for
 * many charges it previews pairs with bills and applies those sent back. Invoices and bills share
 * the two helpers at the end, which are told the type, and the routes only rename the general
 * fields to what the page expects.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import type { BillSuggestion, InvoiceSuggestion } from '../../common/bank-review.ts';
import { readPendingLine } from '../accepting/lines-in-hand.ts';
import { linkBillMatches, previewBillMatches } from './bill-matches.ts';
import { linkLine, readLinks } from './line-links.ts';
import { type DocumentType, documentRating, readOpenDocuments } from './open-documents.ts';

export const documentRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/transaction-matching/invoice-suggestions/:id',
    failure: 'Failed to load invoices',
    // Dates, balance and confidence pass through `rest` unchanged; only the id, number and party
    // get names of their own.
    handle: async (call): Promise<InvoiceSuggestion[]> =>
      (await suggestDocuments(call, 'invoice', call.query.customer_id)).map(
        ({ id, number, party_id, party_name, ...rest }) => ({
          invoice_id: id,
          invoice_number: number,
          customer_id: party_id,
          customer_name: party_name,
          ...rest,
        }),
      ),
  },
  {
    method: 'GET',
    path: '/api/transaction-matching/bill-suggestions/:id',
    failure: 'Failed to load bills',
    handle: async (call): Promise<BillSuggestion[]> =>
      (await suggestDocuments(call, 'bill', call.query.vendor_id)).map(
        ({ id, number, party_id, party_name, ...rest }) => ({
          bill_id: id,
          bill_number: number,
          vendor_id: party_id,
          vendor_name: party_name,
          ...rest,
        }),
      ),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/link-invoices',
    failure: 'Failed to link invoices',
    handle: (call) => link(call, 'invoice'),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/link-bills',
    failure: 'Failed to link bills',
    handle: (call) => link(call, 'bill'),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/bulk-bill-preview',
    writes: 'viewersToo',
    failure: 'Failed to build preview',
    // Gives the pairs to look over; linking them is left to the next route.
    handle: async ({ companyId }) => ({ matches: await previewBillMatches(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/bulk-bill-apply',
    failure: 'Failed to link bills',
    // The list is passed on unchecked, because `linkBillMatches` reads each entry itself.
    handle: ({ companyId, body }) => linkBillMatches(companyId, fieldsOf(body).matches),
  },
];

/** The open documents, the likeliest first. */
async function suggestDocuments(call: CompanyCall, type: DocumentType, party: string | undefined) {
  // Comes first, so that an unknown or settled line is refused before any documents are read.
  const line = await readPendingLine(database, call.companyId, pathId(call, 'Transaction not found'));
  // A party that can't be read as an id becomes 0, not null: null means that no party was asked
  // for, and a garbled id must not be taken for that.
  const documents = await readOpenDocuments(database, call.companyId, type, {
    partyId: party ? (readId(party) ?? 0) : null,
  });
  // The rating is prepared once from the whole list, then applied to each document together with
  // the line.
  const rate = documentRating(type, documents);
  const rated = documents.map((document) => ({ ...document, confidence: rate(line, document) }));
  // The sort is stable, so equally likely documents keep the order in which they were read.
  // `openCents` is for reckoning here and isn't sent to the page.
  return rated
    .sort((one, other) => other.confidence - one.confidence)
    .map(({ openCents: _, ...suggestion }) => suggestion);
}

async function link({ companyId, body }: CompanyCall, type: DocumentType) {
  const { pending_transaction_id, allocations } = fieldsOf(body);
  const lineId = readId(pending_transaction_id);
  // An id that can't be read is answered like a line that doesn't exist.
  if (lineId === null) throw notFound('Transaction not found');
  // `readLinks` refuses malformed allocations before a transaction is opened; whether they fit the
  // line is checked inside it.
  await linkLine(companyId, lineId, type, readLinks(allocations, type));
  return { success: true };
}
