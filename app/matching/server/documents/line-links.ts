// Which invoices or bills a line pays once it is accepted. Amounts are checked when they are stored, and once more under the
// documents' locks when the line is accepted.
import { readAmount } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { handledElsewhere, readPendingLine } from '../accepting/lines-in-hand.ts';
import { type DocumentType, readOpenDocuments } from './open-documents.ts';

/**
 * One part of a payment. The cents are positive for bills too, although the line that pays them is
 * negative.
 */
export interface Link {
  document_id: number;
  cents: number;
}

/** The list `allocations` of a body. */
export function readLinks(value: unknown, type: DocumentType): Link[] {
  // Anything but a list ends up as an empty one and is refused below, so callers get at least one
  // link.
  const links = (Array.isArray(value) ? value : []).map(fieldsOf).map((fields) => {
    // The key follows the type: `invoice_id` for invoices, `bill_id` for bills.
    const [document_id, cents] = [readId(fields[`${type}_id`]), readAmount(fields.amount)];
    if (document_id === null) throw notFound(type === 'invoice' ? 'Invoice not found' : 'Bill not found');
    if (cents === null) throw badRequest('The amount of an allocation must be above 0');
    return { document_id, cents };
  });
  if (links.length === 0) throw badRequest('No amounts allocated');
  // `requireFitting` compares each part with the document on its own. Two parts of 60 for a bill
  // that owes 100 would both pass there, so a document may be named only once.
  if (new Set(links.map((link) => link.document_id)).size < links.length)
    throw badRequest(`The same ${type} is named twice`);
  return links;
}

/**
 * Reads, checks and stores in one transaction, so a refusal at any step leaves the earlier links
 * as they were. The version read here is what `storeLinks` compares when it updates the line.
 */
export function linkLine(companyId: number, lineId: number, type: DocumentType, links: readonly Link[]): Promise<void> {
  return journalTransaction(async (client) => {
    const line = await readPendingLine(client, companyId, lineId);
    if (line.match_stage === 'matches_existing')
      throw handledElsewhere('This bank line may be in your books already. Please confirm or reject that first.');
    await requireFitting(client, companyId, line.cents, type, links);
    await storeLinks(client, companyId, type, [{ line, links, isByHand: true }]);
  });
}

/** Keeps documents from being deleted meanwhile, and answers which are there. They are locked before the lines. */
async function holdDocuments(
  client: Transaction,
  companyId: number,
  type: DocumentType,
  links: readonly Link[],
): Promise<Set<number>> {
  // A key share lock holds off deletion but lets ordinary changes, such as a new balance, go on.
  // Locking in the order of the ids keeps two runs that share documents from waiting for each
  // other in a circle.
  const { rows } = await client.query<{ id: number }>(
    type === 'invoice'
      ? 'SELECT id FROM invoices WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR KEY SHARE'
      : 'SELECT id FROM bills WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR KEY SHARE',
    [companyId, links.map((link) => link.document_id)],
  );
  return new Set(rows.map((document) => document.id));
}

/**
 * A deposit must be used up by the invoices of one customer: 100 may be split into 60 and 40, but
 * 60 and 30 are refused. A withdrawal of 100 may pay 60 and 30 to one vendor and keep 10 over;
 * with two vendors nothing may be left.
 */
async function requireFitting(
  client: Transaction,
  companyId: number,
  cents: number,
  type: DocumentType,
  links: readonly Link[],
): Promise<void> {
  // A line of 0 pays neither kind.
  if (type === 'invoice' ? cents <= 0 : cents >= 0)
    throw badRequest(type === 'invoice' ? 'Only deposits pay invoices' : 'Only withdrawals pay bills');
  const ids = links.map((link) => link.document_id);
  // Reads just the named documents that are still open, so one that is missing from the map can't
  // be paid.
  const documents = await readOpenDocuments(client, companyId, type, { ids });
  const open = new Map(documents.map((document) => [document.id, document]));
  const partyIds = links.map(({ document_id, cents: part }) => {
    const document = open.get(document_id);
    if (!document) throw notFound(`This ${type} does not exist, is not in US dollars or owes nothing any more`);
    if (part > document.openCents)
      throw badRequest(`${document.number} owes ${formatMoney(document.openCents)} only, not ${formatMoney(part)}`);
    return document.party_id;
  });
  const total = links.reduce((sum, link) => sum + link.cents, 0);
  const amount = Math.abs(cents);
  const parties = new Set(partyIds).size;
  if (type === 'invoice' && parties > 1) throw badRequest('Cannot link across multiple customers');
  if (type === 'invoice' && total !== amount) throw badRequest('Deposit must be fully allocated');
  // Only bills get this far with a total that differs, as invoices had to match exactly above.
  if (total > amount)
    throw badRequest(`${formatMoney(total)} are allocated, more than the ${formatMoney(amount)} paid`);
  if (parties > 1 && total < amount) throw badRequest('A payment to several vendors must be used up by their bills');
}

/**
 * A line with the version the caller read and the documents it shall pay. `storeLinks` takes many
 * at once but reads `isByHand` strictly: a single one makes the whole call all or nothing.
 */
export interface LinkedLine {
  line: { id: number; version: string };
  links: readonly Link[];
  /** Otherwise a run has found them. */
  isByHand: boolean;
  /**
   * May be left out, and the line then keeps the confidence it had.
   */
  confidence?: number;
}

/** Replaces what the lines were linked to. Answers which of them were still as the caller had read them. */
export async function storeLinks(
  client: Transaction,
  companyId: number,
  type: DocumentType,
  lines: readonly LinkedLine[],
): Promise<number[]> {
  const present = await holdDocuments(
    client,
    companyId,
    type,
    lines.flatMap(({ links }) => links),
  );
  // A line is dropped as a whole if even one of its documents is gone, as the remaining parts
  // would no longer add up to what was checked.
  const linked = lines.filter(({ links }) => links.every((link) => present.has(link.document_id)));
  // Only lines that are still pending and unchanged since they were read are updated. The line
  // itself names just the first document; the full list goes into the allocations below. Links by
  // hand keep the stage and match type, while those of a run get `auto_matched` from 0.9 on and
  // `suggested` below that or without a confidence.
  const { rows } = await client.query<{ id: number }>(
    `UPDATE pending_transactions line SET link_type = $2, updated_at = now(),
       linked_invoice_id = CASE WHEN $2 = 'invoice' THEN document_id END,
       linked_bill_id = CASE WHEN $2 = 'bill' THEN document_id END,
       is_assigned_by_hand = is_assigned_by_hand OR is_by_hand,
       match_type = CASE WHEN is_by_hand THEN match_type ELSE $2 END,
       match_confidence = COALESCE(confidence, match_confidence),
       match_stage = CASE WHEN is_by_hand THEN match_stage WHEN confidence >= 0.9 THEN 'auto_matched' ELSE 'suggested' END
     FROM unnest($3::integer[], $4::text[], $5::integer[], $6::boolean[], $7::numeric[])
       AS linked (id, version, document_id, is_by_hand, confidence)
     WHERE line.id = linked.id AND line.company_id = $1 AND status = 'pending' AND line.xmin::text = version
     RETURNING line.id`,
    [
      companyId,
      type,
      linked.map(({ line }) => line.id),
      linked.map(({ line }) => line.version),
      linked.map(({ links }) => links[0]!.document_id),
      linked.map(({ isByHand }) => isByHand),
      linked.map(({ confidence }) => confidence ?? null),
    ],
  );
  const ids = rows.map((line) => line.id);
  // A person has to learn that the link wasn't stored, so the error undoes the transaction. A run
  // just goes on without the lines that have changed.
  if (ids.length < lines.length && lines.some((each) => each.isByHand)) throw handledElsewhere();
  // Lines that the update passed over get no allocations, or these would belong to a link that was
  // never made.
  const parts = linked
    .filter(({ line }) => ids.includes(line.id))
    .flatMap(({ line, links }) => links.map((link) => ({ ...link, lineId: line.id })));
  // Old parts go first, since the new list replaces them and isn't added to them. Lines that
  // weren't updated keep theirs.
  await client.query('DELETE FROM pending_transaction_allocations WHERE pending_transaction_id = ANY ($1)', [ids]);
  // One row for each part, with either the invoice or the bill filled in. Cents become decimals
  // here: 8000 is stored as 80.00.
  await client.query(
    `INSERT INTO pending_transaction_allocations (company_id, pending_transaction_id, invoice_id, bill_id, amount)
     SELECT $1, line_id, CASE WHEN $2 = 'invoice' THEN document_id END, CASE WHEN $2 = 'bill' THEN document_id END, amount
     FROM unnest($3::integer[], $4::integer[], $5::numeric[]) AS part (line_id, document_id, amount)`,
    [
      companyId,
      type,
      parts.map((part) => part.lineId),
      parts.map((part) => part.document_id),
      parts.map((part) => centsToDecimal(part.cents)),
    ],
  );
  return ids;
}
