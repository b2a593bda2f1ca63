// Which open invoices or bills a bank line may pay: the amount, the party's name and the document's number tell.
import { toCents } from '../../../frame/common/money.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { givingWay } from '../../../frame/server/giving-way.ts';
import { isPayableSql } from '../../../purchases/server/bills/bill-kind.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { type PartyFinder, partyFinder } from './party-finder.ts';

export type DocumentType = 'invoice' | 'bill';

export interface OpenDocument {
  id: number;
  number: string;
  party_id: number;
  party_name: string;
  document_date: string;
  due_date: string | null;
  total_amount: string;
  balance_due: string;
  openCents: number;
}

/** All of them, or only a party's or these. */
export interface OpenDocumentFilter {
  partyId?: number | null;
  ids?: readonly number[];
}

/** In US dollars only: a line is booked as it stands, which the payment of a document in another currency is not. */
export async function readOpenDocuments(
  client: Runner,
  companyId: number,
  type: DocumentType,
  { partyId, ids }: OpenDocumentFilter = {},
): Promise<OpenDocument[]> {
  const { rows } = await client.query(type === 'invoice' ? openInvoices : openBills, [
    companyId,
    partyId ?? null,
    ids ?? null,
  ]);
  return rows.map((row) => ({ ...row, openCents: toCents(row.balance_due)! }));
}

const openInvoices = `
  SELECT invoices.id, invoice_number AS number, customer_id AS party_id, customer_name AS party_name,
    invoice_date AS document_date, due_date, total_amount, total_amount - amount_paid AS balance_due
  FROM invoices JOIN customers customer ON customer.id = customer_id
  WHERE invoices.company_id = $1 AND ($2::integer IS NULL OR customer_id = $2)
    AND ($3::integer[] IS NULL OR invoices.id = ANY ($3)) AND ${isOwedSql()}
    AND total_amount > amount_paid AND COALESCE(invoices.currency, 'USD') = 'USD'
  ORDER BY COALESCE(due_date, invoice_date), invoices.id`;

const openBills = `
  SELECT bills.id, bill_number AS number, vendor_id AS party_id, vendor_name AS party_name,
    bill_date AS document_date, due_date, total_amount, total_amount - amount_paid AS balance_due
  FROM bills JOIN vendors vendor ON vendor.id = vendor_id
  WHERE bills.company_id = $1 AND ($2::integer IS NULL OR vendor_id = $2)
    AND ($3::integer[] IS NULL OR bills.id = ANY ($3)) AND ${isPayableSql()}
    AND total_amount > amount_paid AND COALESCE(bills.currency, 'USD') = 'USD'
  ORDER BY COALESCE(due_date, bill_date), bills.id`;

/** Those of them that no waiting line is to pay yet. */
export async function readUnlinkedDocuments(companyId: number, type: DocumentType): Promise<OpenDocument[]> {
  const { rows } = await database.query<{ id: number }>(
    `SELECT CASE WHEN $2 = 'invoice' THEN invoice_id ELSE bill_id END AS id
     FROM pending_transaction_allocations part JOIN pending_transactions line ON line.id = pending_transaction_id
     WHERE part.company_id = $1 AND status = 'pending'`,
    [companyId, type],
  );
  const linked = new Set(rows.map((part) => part.id));
  return (await readOpenDocuments(database, companyId, type)).filter(({ id }) => !linked.has(id));
}

export interface PayingLine {
  cents: number;
  description: string;
  assigned_vendor_id?: number | null;
  assigned_customer_id?: number | null;
}

/** Rates documents for lines from 0, where nothing speaks for one, to 1. */
export function documentRating(
  type: DocumentType,
  documents: readonly OpenDocument[],
): (line: PayingLine, document: OpenDocument) => number {
  const findParties = partyFinder(documents.map(({ party_id, party_name }) => ({ id: party_id, name: party_name })));
  return (line, document) => rateDocument(line, type, document, findParties);
}

function rateDocument(line: PayingLine, type: DocumentType, document: OpenDocument, findParties: PartyFinder): number {
  const isWhole = Math.abs(line.cents) === document.openCents;
  if (namesNumber(line.description, document.number)) return isWhole ? 0.98 : 0.8;
  const assignedId = type === 'invoice' ? line.assigned_customer_id : line.assigned_vendor_id;
  if (assignedId === document.party_id || findParties(line.description).has(document.party_id))
    return isWhole ? 0.95 : 0.6;
  return isWhole ? amountAlone : 0;
}

/** Where nothing but the amount speaks for a document. */
export const amountAlone = 0.7;

/** Short numbers stand in every description by chance. */
function namesNumber(description: string, number: string): boolean {
  const sought = number.toLowerCase();
  if (sought.length < 4 || !/\d/.test(sought)) return false;
  const text = description.toLowerCase();
  for (let at = text.indexOf(sought); at >= 0; at = text.indexOf(sought, at + 1))
    if (!isWordPart(text[at - 1]) && !isWordPart(text[at + sought.length])) return true;
  return false;
}

const isWordPart = (character: string | undefined) => character !== undefined && /[a-z\d]/.test(character);

/** A line that would pay one document in full. */
export interface DocumentPair<Line> {
  line: Line;
  document: OpenDocument;
  confidence: number;
}

/**
 * Pairs lines with documents that owe exactly their amount, each document once. Where only the amount speaks for a pair, no
 * other open document may have the same.
 */
export async function pairWithDocuments<Line extends PayingLine>(
  lines: readonly Line[],
  type: DocumentType,
  documents: readonly OpenDocument[],
): Promise<DocumentPair<Line>[]> {
  const rate = documentRating(type, documents);
  const byAmount = Map.groupBy(documents, (document) => document.openCents);
  const candidates: DocumentPair<Line>[] = [];
  const giveWay = givingWay();
  for (const line of lines) {
    await giveWay();
    const sameAmount = byAmount.get(Math.abs(line.cents)) ?? [];
    for (const document of sameAmount) {
      const confidence = rate(line, document);
      if (confidence > amountAlone || sameAmount.length === 1) candidates.push({ line, document, confidence });
    }
  }
  candidates.sort((one, other) => other.confidence - one.confidence);
  const paired = new Set<unknown>();
  return candidates.flatMap(({ line, document, confidence }) => {
    if (paired.has(line) || paired.has(document)) return [];
    paired.add(line).add(document);
    return [{ line, document, confidence }];
  });
}
