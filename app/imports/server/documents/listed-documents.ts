// Documents that lists of the other product have brought, and the entries of the history that they belong to.
import { toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { giveEntries, insertItems } from './document-rows.ts';
import { type DocumentAccounts, type DocumentItem, depositOf, toldBill, toldInvoice } from './entry-documents.ts';
import type { ControlLine, EntryPart, TiedLine } from './imported-lines.ts';

/**
 * Matches documents that were imported from lists to lines of the journal, then ties them
 * together. Loose documents are read once and grouped by kind, party, date and cents; each line
 * that takes one removes it from that shared pool. The resulting pairs go to tieListed, which
 * compares each with the parts of its entry. Where the entry tells the same document, the document
 * gets the entry and its items are rebuilt from it; otherwise it keeps its listed items and gets
 * the journal line alone.
 */
type ListedKind = 'invoice' | 'bill' | 'payment';

/**
 * One shape for three tables, so that a single query and a single map serve them all; the amount
 * is decimal text until it is turned into cents.
 */
interface ListedDocument {
  kind: ListedKind;
  id: number;
  party_id: number;
  number: string | null;
  date: string;
  amount: string;
}

export interface ListedDocuments {
  /** The document of a line, which no other line gets then. */
  take(line: ControlLine): number | null;
}

/** Of those that have neither an entry nor a line yet. */
export const isLooseSql = 'import_batch_id IS NOT NULL AND transaction_id IS NULL AND journal_line_id IS NULL';

/**
 * Reads the pool once. Later takes change only the map in memory, so a document stays loose in the
 * database until tieListed writes its tie.
 */
export async function readListedDocuments(client: Transaction, companyId: number): Promise<ListedDocuments> {
  const { rows } = await client.query<ListedDocument>(
    `SELECT 'invoice' AS kind, id, customer_id AS party_id, invoice_number AS number, invoice_date AS date, total_amount AS amount
     FROM invoices WHERE company_id = $1 AND ${isLooseSql}
     UNION ALL
     SELECT 'bill', id, vendor_id, bill_number, bill_date, total_amount FROM bills WHERE company_id = $1 AND ${isLooseSql}
     UNION ALL
     SELECT 'payment', id, customer_id, reference_number, payment_date, payment_amount
     FROM customer_payments WHERE company_id = $1 AND ${isLooseSql} AND voided_at IS NULL
     ORDER BY id`,
    [companyId],
  );
  // Cents within the key make 120.5 and 120.50 meet as 12050. The rows come by id, so each group
  // has its lowest id first.
  const known = Map.groupBy(rows, ({ kind, party_id, date, amount }) => keyOf(kind, party_id, date, toCents(amount)!));
  return {
    take(line) {
      const kind = kindOf(line);
      const documents = known.get(keyOf(kind, line.party_id, line.date, Math.abs(line.cents)));
      if (!documents?.length) return null;
      // Two invoices of one day and one amount have numbers of their own.
      const sameNumber = documents.findIndex(({ number }) => isSameNumber(number, line.number));
      const place = sameNumber >= 0 ? sameNumber : documents.findIndex(({ number }) => !number || !line.number);
      // Taking it out of the group lets a second line with the same key get the next document
      // instead of this one.
      return place < 0 ? null : documents.splice(place, 1)[0]!.id;
    },
  };
}

/**
 * Drops a counter such as the one freeNumber adds to repeated invoice numbers: a listed "1001 (2)"
 * equals a written "1001". Two missing numbers are not the same number.
 */
function isSameNumber(listed: string | null, written: string | null): boolean {
  return listed !== null && written !== null && listed.replace(/ \(\d+\)$/, '') === written;
}

/**
 * The sign matters for customers only: 50.00 charged is an invoice and -50.00 a payment. That is
 * why take looks amounts up without their sign.
 */
function kindOf({ party_type, cents }: ControlLine): ListedKind {
  if (party_type === 'vendor') return 'bill';
  return cents > 0 ? 'invoice' : 'payment';
}

const keyOf = (kind: ListedKind, partyId: number, date: string, cents: number) => `${kind} ${partyId} ${date} ${cents}`;

/** Ties each document to its entry, or where the form would post another one, to its line. */
export async function tieListed(
  client: Transaction,
  companyId: number,
  tied: readonly TiedLine[],
  parts: ReadonlyMap<number, readonly EntryPart[]>,
  accounts: DocumentAccounts,
): Promise<void> {
  for (const [kind, ofKind] of Map.groupBy(tied, ({ line }) => kindOf(line))) {
    const documents = ofKind.map(({ line, documentId: id }) => {
      // An entry without parts is compared as an empty one instead of failing.
      const ofEntry = parts.get(line.transaction_id) ?? [];
      if (kind === 'payment') {
        const { accountId, isAlike } = depositOf(line, ofEntry, accounts);
        return { line, id, told: isAlike, accountId, items: [], taxCents: 0, taxRate: null };
      }
      const told = kind === 'invoice' ? toldInvoice(line, ofEntry, accounts) : toldBill(line, ofEntry, accounts);
      // Spreading null adds nothing, so a document that its entry doesn't tell keeps these empty
      // defaults.
      return { line, id, told: told !== null, accountId: null, items: [], taxCents: 0, taxRate: null, ...told };
    });
    // Only these lose their listed items below; for the others the list remains the source of the
    // lines.
    const own = documents.filter((document) => document.told);
    const table = { invoice: 'invoices', bill: 'bills', payment: 'customer_payments' }[kind];
    // Each row gets either the entry or the line and null for the other, and with that it no
    // longer counts as loose.
    await client.query(
      `UPDATE ${table} SET transaction_id = given.entry_id, journal_line_id = given.line_id, updated_at = now()
       FROM unnest($1::integer[], $2::integer[], $3::integer[]) AS given (id, entry_id, line_id) WHERE ${table}.id = given.id`,
      [
        documents.map((each) => each.id),
        documents.map((each) => (each.told ? each.line.transaction_id : null)),
        documents.map((each) => (each.told ? null : each.line.id)),
      ],
    );
    if (kind === 'payment')
      await client.query(
        `UPDATE customer_payments SET deposit_to_account_id = account_id
         FROM unnest($1::integer[], $2::integer[]) AS given (id, account_id) WHERE customer_payments.id = given.id`,
        [documents.map((each) => each.id), documents.map((each) => each.accountId)],
      );
    else await replaceItems(client, companyId, kind, own);
    await giveEntries(
      client,
      kind,
      own.map(({ id, line }) => ({ id, transactionId: line.transaction_id, number: null })),
    );
    // Has to follow the update above, since it finds the entries through the invoices' new
    // transaction_id.
    if (kind === 'invoice') await followNumbers(client, own);
  }
}

/** The entry says which accounts the lines went to; the list knows the products. */
async function replaceItems(
  client: Transaction,
  companyId: number,
  kind: 'invoice' | 'bill',
  documents: readonly { id: number; items: readonly DocumentItem[]; taxCents: number; taxRate: string | null }[],
): Promise<void> {
  // Deleting and reading in one statement keeps the product and description of the old rows at
  // hand for the new ones.
  const { rows } = await client.query<{
    id: number;
    product_id: number | null;
    amount: string;
    description: string | null;
  }>(
    `DELETE FROM ${kind}_items WHERE ${kind}_id = ANY ($1) RETURNING ${kind}_id AS id, product_id, amount, description`,
    [documents.map((document) => document.id)],
  );
  const former = Map.groupBy(rows, (row) => row.id);
  const items = documents.map(({ id, items }) => {
    const listed = former.get(id) ?? [];
    return {
      id,
      items: items.map((item) => {
        // Rows are paired by amount, and each is used once. With two listed rows of 50.00, the
        // first item of 5000 cents takes one product and the second takes the other; an item
        // without an equal amount gets no product.
        const place = listed.findIndex((each) => toCents(each.amount) === item.cents);
        const [same] = place < 0 ? [] : listed.splice(place, 1);
        return {
          ...item,
          description: item.description ?? same?.description ?? null,
          product_id: same?.product_id ?? null,
        };
      }),
    };
  });
  await insertItems(client, companyId, kind, items);
  // The total stays as listed and the tax is split off from it: 800 cents of tax in a total of
  // 108.00 leave a subtotal of 100.00.
  if (kind === 'invoice')
    await client.query(
      `UPDATE invoices SET tax_amount = tax, tax_rate = rate, subtotal = total_amount - tax
       FROM unnest($1::integer[], $2::bigint[], $3::numeric[]) AS given (id, cents, rate)
         CROSS JOIN LATERAL (SELECT round(cents / 100.0, 2) AS tax) amount
       WHERE invoices.id = given.id`,
      [
        documents.map((document) => document.id),
        documents.map((document) => document.taxCents),
        documents.map((document) => document.taxRate),
      ],
    );
}

async function followNumbers(
  client: Transaction,
  documents: readonly { id: number; line: ControlLine }[],
): Promise<void> {
  // The invoice's number may carry a counter, so the entry takes it over, cut to 100 characters.
  await client.query(
    `UPDATE transactions SET reference_number = left(invoice_number, 100)
     FROM invoices WHERE invoices.id = ANY ($1) AND transactions.id = invoices.transaction_id`,
    [documents.map((document) => document.id)],
  );
  // Where the cost of the goods was posted as an entry of its own, that entry is given to the same
  // invoice.
  const costs = documents.filter(({ line }) => line.cost_transaction_id !== null);
  await giveEntries(
    client,
    'invoice',
    costs.map(({ id, line }) => ({ id, transactionId: line.cost_transaction_id!, number: null })),
  );
}
