// What customers owed and vendors were owed before the history begins. A trial balance tells the sum alone, so it stands with
// nobody; lists of documents and later payments tell whose it was. One entry on the migration date moves it to them: without
// it, somebody who owed 300.00 and has paid 200.00 since would get a statement over -200.00.
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { openingBalanceType, readHistoryStart } from '../batches/migration-date.ts';
import type { PartyType } from '../finders/parties.ts';
import { type BalancesBefore, findOlderDebts, type OlderDebt } from './debts-before.ts';
import { chargeNumber, insertBills, insertInvoices, insertPayments, type NewDocument } from './document-rows.ts';
import { type CustomerMoney, storeBillPayments, storeInvoicePayments, type Use, type VendorMoney } from './paying.ts';

/**
 * Moves debts from before the history to the customers and vendors they belong to, and gives them
 * documents. For each kind and import batch one balanced entry is posted on the start day, and
 * each debt is then paired with its line. Debts that a listed document explains are tied to that
 * document; the others get a new invoice, bill or customer credit, and the money known to have
 * paid them is applied at once. The entry has to come first, since everything after it refers to
 * the ids of its lines.
 */
export interface OpenedDebts {
  invoices: number;
  bills: number;
  errors: { message: string }[];
}

export async function openOlderDebts(
  client: Transaction,
  author: Author,
  accountIds: Readonly<Record<PartyType, readonly number[]>>,
  before: BalancesBefore | null,
): Promise<OpenedDebts> {
  const { companyId } = author;
  const opened: OpenedDebts = { invoices: 0, bills: 0, errors: [] };
  const day = await readHistoryStart(client, companyId);
  // Without a start of the history there is no day to post on, so nothing is opened.
  if (day === null) return opened;
  for (const kind of ['customer', 'vendor'] as const) {
    const found = await findOlderDebts(client, companyId, kind, accountIds[kind], day, before);
    if (!found) continue;
    // An entry carries a single import batch, so each batch gets its own.
    for (const [batchId, ofBatch] of Map.groupBy(found.debts, (debt) => debt.batchId)) {
      const refusal = await openDebts(client, author, { kind, day, batchId, accountId: found.accountId }, ofBatch);
      // Debts that a listed document already stands for are moved too, but create nothing that
      // would be counted.
      const made = ofBatch.filter((debt) => debt.listed === null).length;
      // A refusal is reported and the loop goes on, so one refused batch doesn't stop the others.
      if (refusal) opened.errors.push({ message: refusal.message });
      else opened[kind === 'customer' ? 'invoices' : 'bills'] += made;
    }
  }
  return opened;
}

interface Opening {
  kind: PartyType;
  day: string;
  batchId: number;
  accountId: number;
}

async function openDebts(
  client: Transaction,
  { companyId, userId }: Author,
  { kind, day, batchId, accountId }: Opening,
  debts: readonly OlderDebt[],
): Promise<Refusal | null> {
  // A customer's debt is a debit and a vendor's a credit. The sign turns both into one rule, in
  // which positive cents are debited.
  const side = kind === 'customer' ? 1 : -1;
  const lineOf = (cents: number, party: Partial<EntryLine>): EntryLine => ({
    account_id: accountId,
    debit: centsToDecimal(Math.max(cents, 0)),
    credit: centsToDecimal(Math.max(-cents, 0)),
    ...party,
  });
  const total = debts.reduce((sum, debt) => sum + debt.cents, 0);
  const lines = debts.map((debt) => lineOf(side * debt.cents, { entity_type: kind, entity_id: debt.partyId }));
  // Takes the sum back from nobody on the same account, whose balance therefore stays the same.
  // Customers at 300.00 and -50.00 need a credit of 250.00 here; debts that cancel out already
  // balance.
  if (total !== 0) lines.push(lineOf(-side * total, {}));
  const description = `Opening balance by ${kind}`;
  const header = { transaction_date: day, transaction_type: openingBalanceType, description, import_batch_id: batchId };
  const posting = { companyId, userId, header, lines, takesInactiveAccounts: true, isHistory: true };
  const [entry] = await postEntries(client, [posting]);
  // Returns before any document is tied or made, as there are no lines to refer to.
  if (entry instanceof Refusal) return entry;
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM transaction_entries WHERE transaction_id = $1 AND entity_id IS NOT NULL ORDER BY id',
    [entry!.id],
  );
  // Pairs by position: the query leaves out the line without a party, and the order of ids must
  // follow the order in which the debts were posted.
  const placed = debts.map((debt, place) => ({ debt, lineId: rows[place]!.id }));
  await tieListedDebts(client, placed);
  await makeDocuments(
    client,
    companyId,
    kind,
    day,
    placed.filter(({ debt }) => debt.listed === null),
  );
  return null;
}

interface PlacedDebt {
  debt: OlderDebt;
  lineId: number;
}

async function tieListedDebts(client: Transaction, placed: readonly PlacedDebt[]): Promise<void> {
  for (const table of ['invoices', 'bills', 'customer_payments'] as const) {
    // Debts without a listed document match none of the tables and are left to makeDocuments.
    const ofTable = placed.filter(({ debt }) => debt.listed?.table === table);
    if (ofTable.length === 0) continue;
    // Sets the line only. That is enough to end the document's being loose, so no later line of
    // the history can take it.
    await client.query(
      `UPDATE ${table} SET journal_line_id = given.line_id
       FROM unnest($1::integer[], $2::integer[]) AS given (id, line_id) WHERE ${table}.id = given.id`,
      [ofTable.map(({ debt }) => debt.listed!.id), ofTable.map(({ lineId }) => lineId)],
    );
  }
}

async function makeDocuments(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  day: string,
  placed: readonly PlacedDebt[],
): Promise<void> {
  const owed = placed.filter(({ debt }) => debt.cents > 0);
  // A customer's negative debt becomes a payment that can still be used. A vendor's gets no
  // document and stands in the entry alone.
  const credits = kind === 'customer' ? placed.filter(({ debt }) => debt.cents < 0) : [];
  // The amount is turned positive, and the method "Journal Entry" makes isCredit treat it as a
  // credit, not as money received.
  await insertPayments(
    client,
    companyId,
    credits.map(({ debt, lineId }) => ({
      ...{ customerId: debt.partyId, number: null, date: day, cents: -debt.cents, method: 'Journal Entry' },
      ...{ reference: null, memo: 'Left over from before the migration', depositId: null },
      ...{ batchId: debt.batchId, transactionId: null, lineId },
    })),
  );
  const documents = owed.map(
    ({ debt, lineId }): NewDocument => ({
      partyId: debt.partyId,
      number: chargeNumber(lineId),
      date: day,
      due: null,
      cents: debt.cents,
      taxCents: 0,
      taxRate: null,
      notes: `Owed before the migration, as later payments show [journal entry line ${lineId}]`,
      items: [],
      batchId: debt.batchId,
      transactionId: null,
      lineId,
    }),
  );
  const ids = await (kind === 'customer' ? insertInvoices : insertBills)(client, companyId, documents);
  // Relies on the ids coming back in the order of the documents. Each payment found for a debt is
  // applied to the new document with the cents noted for it.
  const uses = owed.flatMap(({ debt }, place) =>
    debt.paidBy.map((money) => ({ money, document_id: ids[place]!, cents: money.cents })),
  );
  // The invoice side returns by itself when there are no uses; the bill side has no such check,
  // hence the condition.
  if (kind === 'customer') await storeInvoicePayments(client, companyId, uses as Use<CustomerMoney>[]);
  else if (uses.length > 0) await storeBillPayments(client, companyId, uses as Use<VendorMoney>[]);
}
