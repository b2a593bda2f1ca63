// Documents that stand for single lines of imported entries, and what becomes of them when somebody changes such an entry.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { EntriesThatGo } from '../../../ledger/server/journal/entries-that-go.ts';
import type { StoredEntry } from '../../../ledger/server/journal/stored-entries.ts';
import { controlAccounts } from '../finders/control-accounts.ts';
import { type NamedLine, type PartyType, qbResolveJournalEntity } from '../finders/parties.ts';
import { chargeNumber, insertBills, insertInvoices } from './document-rows.ts';
import { chargeNotes } from './settling.ts';
import { isJournalType } from './source-types.ts';

/**
 * Keeps invoices, bills and customer payments in step with the journal lines they stand for, tied
 * by `journal_line_id`. A line that charges somebody gets an open document, and documents of
 * imported entries are deleted with their entry. An edit takes two steps: `followEditedEntry`
 * locks and detaches the documents while the old lines are still there, and the function it
 * returns, to be run once the new lines are stored, attaches, changes or deletes them. A document
 * that has been used may be attached again unchanged, but changing or deleting it is refused.
 */
export interface ChargeLine extends NamedLine {
  id: number;
  memo: string | null;
  date: string;
  cents: number;
  batchId: number;
}

/**
 * Makes the open invoice or bill of a line that charges somebody. Answers false when there is one, and null when the line
 * names nobody who is known.
 */
export async function qbCreateJournalCharge(
  client: Transaction,
  kind: PartyType,
  companyId: number,
  line: ChargeLine,
): Promise<boolean | null> {
  const [table, column] = kind === 'customer' ? ['invoices', 'invoice_number'] : ['bills', 'bill_number'];
  // Derived from the line's id alone, so a second call for the same line finds the first document
  // and makes no other.
  const number = chargeNumber(line.id);
  const { rowCount } = await client.query(`SELECT FROM ${table} WHERE company_id = $1 AND ${column} = $2`, [
    companyId,
    number,
  ]);
  if (rowCount > 0) return false;
  const partyId = await qbResolveJournalEntity(client, kind, companyId, line);
  if (partyId === null) return null;
  const { id: lineId, memo, date, cents, batchId } = line;
  const charge = { partyId, number, date, due: date, cents, notes: chargeNotes(memo, lineId), batchId, lineId };
  // An open document without tax or items, due on its own day. It has no transaction of its own,
  // since the line it stands for is in the ledger already.
  const document = { ...charge, taxCents: 0, taxRate: null, items: [], transactionId: null };
  await (kind === 'customer' ? insertInvoices : insertBills)(client, companyId, [document]);
  return true;
}

/**
 * A document as it was when it was locked. `line_id` keeps the old line's id even after the link
 * in the table is cleared, which is how an edited line is matched later. Amounts are decimal
 * strings until `toCents` reads them.
 */
interface LineDocument {
  kind: 'invoice' | 'bill' | 'payment';
  id: number;
  number: string;
  line_id: number;
  transaction_id: number;
  date: string;
  party_id: number;
  amount: string;
  /** Of the line: an older document may be larger than what was left of it. */
  line_amount: string;
  used: string;
}

/**
 * These names go into the SQL text itself, where parameters cannot stand, so they come from
 * constants and never from input.
 */
const tables = {
  invoice: { table: 'invoices', date: 'invoice_date', party: 'customer_id' },
  bill: { table: 'bills', date: 'bill_date', party: 'vendor_id' },
  payment: { table: 'customer_payments', date: 'payment_date', party: 'customer_id' },
} as const;

/** Locks the documents of these entries' lines, in the order of all who hold several. */
async function holdLineDocuments(client: Transaction, entryIds: readonly number[]): Promise<LineDocument[]> {
  const documents: LineDocument[] = [];
  // What counts as used differs by kind. A payment of 100.00 with 30.00 unapplied has 70.00 used;
  // for invoices and bills it is the amount paid.
  const columns = {
    payment: 'payment_number AS number, payment_amount AS amount, payment_amount - unapplied_amount AS used',
    invoice: 'invoice_number AS number, total_amount AS amount, amount_paid AS used',
    bill: 'bill_number AS number, total_amount AS amount, amount_paid AS used',
  };
  // Keep this order, and the order by id within each kind. Transactions that lock the same
  // documents in different orders can block each other until the database aborts one.
  for (const kind of ['payment', 'invoice', 'bill'] as const) {
    const { table, date, party } = tables[kind];
    const { rows } = await client.query<LineDocument>(
      `SELECT '${kind}' AS kind, document.id, ${columns[kind]}, ${date} AS date, ${party} AS party_id,
         line.id AS line_id, line.transaction_id, abs(debit - credit) AS line_amount
       FROM transaction_entries line JOIN ${table} document ON journal_line_id = line.id
       WHERE line.transaction_id = ANY ($1) ORDER BY document.id FOR NO KEY UPDATE OF document`,
      [entryIds],
    );
    documents.push(...rows);
  }
  return documents;
}

function refuseUsed(document: LineDocument): void {
  if (toCents(document.used) === 0) return;
  const word = { invoice: 'Invoice', bill: 'Bill', payment: 'Payment' }[document.kind];
  const use = document.kind === 'payment' ? 'pays invoices' : 'was paid already';
  throw badRequest(
    `${word} ${document.number} stands for a line of this entry and ${use}. Leave that unapplied first.`,
  );
}

async function removeLineDocuments(client: Transaction, documents: readonly LineDocument[]): Promise<void> {
  // All documents are checked before the first is deleted, so a refusal comes before any change
  // here.
  for (const document of documents) refuseUsed(document);
  for (const [kind, ofKind] of Map.groupBy(documents, (document) => document.kind)) {
    const ids = ofKind.map((document) => document.id);
    // What was applied once and taken back stays on record otherwise.
    if (kind !== 'bill')
      await client.query(`DELETE FROM customer_payment_applications WHERE ${kind}_id = ANY ($1) AND is_reversed`, [
        ids,
      ]);
    // The applications go first, as they refer to the document by its id. After the check above,
    // only reversed ones are expected.
    await client.query(`DELETE FROM ${tables[kind].table} WHERE id = ANY ($1)`, [ids]);
  }
}

/** They go with their entry, unless somebody has paid them. */
export async function takeLineDocumentsAlong(client: Transaction, { entryIds }: EntriesThatGo): Promise<[]> {
  const { rowCount } = await client.query(
    'SELECT FROM transactions WHERE id = ANY ($1) AND import_batch_id IS NOT NULL LIMIT 1',
    [entryIds],
  );
  // Entries of which none came from an import end here, without any lock.
  if (rowCount === 0) return [];
  await removeLineDocuments(client, await holdLineDocuments(client, entryIds));
  return [];
}

/** They follow the lines of an entry that somebody edits. New lines that charge a customer or a vendor get theirs. */
export async function followEditedEntry(client: Transaction, entry: StoredEntry): Promise<() => Promise<void>> {
  // Must run before the lines change, because the documents are found by joining them to the old
  // lines.
  const documents = await holdLineDocuments(client, [entry.id]);
  // Only journal entries without an owner get new documents for new lines. For other entries,
  // documents that exist are still followed.
  const isJournal = isJournalType(entry.transaction_type) && entry.owner_type === null;
  if (documents.length === 0 && !isJournal) return async () => {};
  // Clears the links so that none points to an old line while the lines are replaced. Until the
  // returned function has run, these documents stand for nothing, so it has to run in the same
  // transaction.
  for (const [kind, ofKind] of Map.groupBy(documents, (document) => document.kind))
    await client.query(`UPDATE ${tables[kind].table} SET journal_line_id = NULL WHERE id = ANY ($1)`, [
      ofKind.map((document) => document.id),
    ]);
  return async () => {
    const companyId = entry.company_id;
    const accounts = {
      customer: new Set(await controlAccounts(client, companyId, 'customer')),
      vendor: new Set(await controlAccounts(client, companyId, 'vendor')),
    };
    const lines = await readEditedLines(client, entry.id);
    const gone: LineDocument[] = [];
    for (const document of documents) {
      // Matched by id only. A line that was deleted and written again under a new id counts as
      // gone, and its document goes too.
      const line = lines.find((each) => each.id === document.line_id);
      const kind: PartyType = document.kind === 'bill' ? 'vendor' : 'customer';
      // Line cents are debit minus credit, so an invoice needs a debit and a bill or payment a
      // credit. An invoice whose line became a credit of 50.00 gives 1 * -5000, which is below 0,
      // and is removed.
      const side = document.kind === 'invoice' ? 1 : -1;
      const stands = line && accounts[kind].has(line.account_id) && line.entity_type === kind && side * line.cents > 0;
      if (stands) await followLine(client, document, line, entry.transaction_date);
      else gone.push(document);
    }
    await removeLineDocuments(client, gone);
    if (!isJournal) return;
    const known = new Set(documents.map((document) => document.line_id));
    for (const line of lines) {
      if (known.has(line.id)) continue;
      const charge = { ...line, batchId: entry.import_batch_id!, cents: Math.abs(line.cents) };
      // A debit of 120.00 on a customer control account gives an invoice of 12000 cents. A credit
      // there gives nothing, and for vendors the sides are the other way round.
      if (line.cents > 0 && accounts.customer.has(line.account_id) && line.entity_type === 'customer')
        await qbCreateJournalCharge(client, 'customer', companyId, charge);
      if (line.cents < 0 && accounts.vendor.has(line.account_id) && line.entity_type === 'vendor')
        await qbCreateJournalCharge(client, 'vendor', companyId, charge);
    }
  };
}

interface EditedLine extends NamedLine {
  id: number;
  account_id: number;
  memo: string | null;
  date: string;
  cents: number;
}

async function readEditedLines(client: Transaction, entryId: number): Promise<EditedLine[]> {
  const { rows } = await client.query<Omit<EditedLine, 'cents'> & { amount: string }>(
    `SELECT id, account_id, memo, transaction_date AS date, entity_type, entity_id, entity_name, debit - credit AS amount
     FROM transaction_entries WHERE transaction_id = $1 ORDER BY id`,
    [entryId],
  );
  // Signed: a credit of 50.00 becomes -5000. The sign tells later whether the line charges or
  // pays.
  return rows.map(({ amount, ...line }) => ({ ...line, cents: toCents(amount)! }));
}

async function followLine(
  client: Transaction,
  document: LineDocument,
  line: EditedLine,
  formerDay: string,
): Promise<void> {
  const { table, date, party } = tables[document.kind];
  const cents = Math.abs(line.cents);
  // An older debt has its own day, and may have been paid in part before.
  const day = document.date === formerDay ? line.date : document.date;
  // The document moves by the difference and is not set to the line's amount. With a document of
  // 150.00, a former line of 100.00 and a new one of 120.00, the change is 2000 cents and the
  // document becomes 170.00.
  const change = cents - toCents(document.line_amount)!;
  const isSame = change === 0 && line.entity_id === document.party_id && day === document.date;
  // A used document passes when amount, party and day are all unchanged, since then only its link
  // is written.
  if (!isSame) refuseUsed(document);
  const amount = centsToDecimal(toCents(document.amount)! + change);
  // The whole payment can be set as unapplied because the check above has refused any that was
  // applied.
  const sums =
    document.kind === 'payment'
      ? 'payment_amount = $5, base_currency_amount = $5, deposited_amount = $5, unapplied_amount = $5'
      : 'subtotal = $5, total_amount = $5, base_currency_total = $5';
  await client.query(
    isSame
      ? `UPDATE ${table} SET journal_line_id = $2 WHERE id = $1`
      : `UPDATE ${table} SET journal_line_id = $2, ${date} = $3, ${party} = $4, ${sums}, updated_at = now() WHERE id = $1`,
    isSame ? [document.id, line.id] : [document.id, line.id, day, line.entity_id, amount],
  );
}
