// What customers owed and vendors were owed before the history begins. A trial balance tells the sum alone, so it stands with
// nobody; lists of documents and later payments tell whose it was. One entry on the migration date moves it to them: without
// it, somebody who owed 300.00 and has paid 200.00 since would get a statement over -200.00.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { unappliedVendorPaymentsAllSql } from '../../../parties/server/unapplied-payments.ts';
import { openingBalanceType, readHistoryStart } from '../batches/migration-date.ts';
import type { PartyType } from '../finders/parties.ts';
import { chargeNumber, insertBills, insertInvoices, insertPayments, type NewDocument } from './document-rows.ts';
import { isMigratedSql } from './imported-lines.ts';
import { isLooseSql } from './listed-documents.ts';
import {
  type CustomerMoney,
  isCredit,
  type Money,
  storeBillPayments,
  storeInvoicePayments,
  type VendorMoney,
} from './paying.ts';
import { isVendorCreditType } from './source-types.ts';

interface OlderDebt {
  kind: PartyType;
  partyId: number;
  batchId: number;
  /** More owed above 0, less below. */
  cents: number;
  /** The document that a list has brought; without one it is made for the money that paid it. */
  listed: { table: 'invoices' | 'bills' | 'customer_payments'; id: number } | null;
  paidBy: readonly Money[];
}

/** What each customer owed and each vendor was owed on the migration date, in cents by id, and the import that tells it. */
export interface BalancesBefore extends Record<PartyType, Record<string, number>> {
  batchId: number;
}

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
  if (day === null) return opened;
  for (const kind of ['customer', 'vendor'] as const) {
    const place = await findUnassigned(client, companyId, kind, accountIds[kind]);
    if (!place) continue;
    const listed = await readListedDebts(client, companyId, kind, day);
    const money = await readUnusedMoney(client, companyId, kind, day);
    const rest = before && (await restOf(client, companyId, kind, place, listed, money, before));
    const known = listed.reduce((sum, debt) => sum + debt.cents, 0);
    const debts = [...listed, ...(rest ?? debtsBehind(kind, money, Math.max(place.cents - known, 0)))];
    for (const [batchId, ofBatch] of Map.groupBy(debts, (debt) => debt.batchId)) {
      const refusal = await openDebts(client, author, { kind, day, batchId, accountId: place.accountId }, ofBatch);
      const made = ofBatch.filter((debt) => debt.listed === null).length;
      if (refusal) opened.errors.push({ message: refusal.message });
      else opened[kind === 'customer' ? 'invoices' : 'bills'] += made;
    }
  }
  return opened;
}

/** The account whose opening balance names nobody, and how much of it is left. */
async function findUnassigned(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  accountIds: readonly number[],
): Promise<{ accountId: number; cents: number } | null> {
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT account_id, sum(CASE WHEN $4 = 'customer' THEN debit - credit ELSE credit - debit END) AS amount
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
     WHERE entry.company_id = $1 AND ${isMigratedSql()} AND transaction_type = $2 AND account_id = ANY ($3)
       AND line.entity_id IS NULL AND NOT is_voided
     GROUP BY account_id ORDER BY amount DESC LIMIT 1`,
    [companyId, openingBalanceType, accountIds, kind],
  );
  return rows[0] ? { accountId: rows[0].account_id, cents: toCents(rows[0].amount)! } : null;
}

/** What was open on the migration date, of the documents that were written until then. */
async function readListedDebts(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  day: string,
): Promise<OlderDebt[]> {
  const ofCustomers = `
    SELECT 'invoices' AS "table", id, customer_id AS party_id, import_batch_id AS batch_id, total_amount - (
      SELECT COALESCE(sum(amount_applied), 0) FROM customer_payment_applications application
      JOIN customer_payments payment ON payment.id = payment_id
      WHERE invoice_id = invoices.id AND NOT is_reversed AND payment.payment_date <= $2
    ) AS amount
    FROM invoices WHERE company_id = $1 AND invoice_date <= $2 AND ${isLooseSql}
    UNION ALL
    SELECT 'customer_payments', id, customer_id, import_batch_id, (
      SELECT COALESCE(sum(amount_applied), 0) FROM customer_payment_applications application
      JOIN invoices invoice ON invoice.id = invoice_id
      WHERE payment_id = payment.id AND NOT is_reversed AND invoice_date <= $2
    ) - payment_amount
    FROM customer_payments payment WHERE company_id = $1 AND payment_date <= $2 AND ${isLooseSql} AND voided_at IS NULL`;
  const ofVendors = `
    SELECT 'bills' AS "table", id, vendor_id AS party_id, import_batch_id AS batch_id, total_amount - (
      SELECT COALESCE(sum(amount), 0) FROM bill_payments WHERE bill_id = bills.id AND transaction_id IS NULL
    ) AS amount
    FROM bills WHERE company_id = $1 AND bill_date <= $2 AND ${isLooseSql}`;
  const { rows } = await client.query(
    `SELECT * FROM (${kind === 'customer' ? ofCustomers : ofVendors}) debt WHERE amount <> 0 ORDER BY "table", id`,
    [companyId, day],
  );
  return rows.map(({ table, id, party_id, batch_id, amount }) => ({
    ...{ kind, partyId: party_id, batchId: batch_id, cents: toCents(amount)! },
    ...{ listed: { table, id }, paidBy: [] },
  }));
}

type UnusedMoney = (CustomerMoney | VendorMoney) & { batch_id: number };

/** Payments of the history that no document of the history has taken. */
async function readUnusedMoney(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  day: string,
): Promise<UnusedMoney[]> {
  const { rows } =
    kind === 'customer'
      ? await client.query(
          `SELECT payment.id, customer_id AS party_id, payment_date AS date, unapplied_amount AS amount,
             payment_method AS method, import_batch_id AS batch_id, COALESCE(journal_line_id, (
               SELECT min(line.id) FROM transaction_entries line
               WHERE line.transaction_id = payment.transaction_id AND credit > 0
             )) AS line_id
           FROM customer_payments payment
           WHERE company_id = $1 AND import_batch_id IS NOT NULL AND unapplied_amount > 0 AND payment_date > $2
             AND voided_at IS NULL AND customer_id IS NOT NULL
             AND NOT EXISTS (SELECT FROM customer_payment_applications WHERE payment_id = payment.id AND is_reversed)
           ORDER BY payment_date, payment.id`,
          [companyId, day],
        )
      : await client.query(
          `SELECT waiting.transaction_id AS id, waiting.transaction_id, vendor_id AS party_id, entry.transaction_date AS date,
             unapplied AS amount, entry.transaction_type AS type, entry.reference_number AS reference,
             import_batch_id AS batch_id
           FROM (${unappliedVendorPaymentsAllSql()}) waiting JOIN transactions entry ON entry.id = waiting.transaction_id
           WHERE vendor_id IS NOT NULL AND ${isMigratedSql()} AND entry.transaction_date > $2
           ORDER BY entry.transaction_date, entry.id`,
          [companyId, day],
        );
  const isPayment = (row: { method?: string | null; type?: string | null }) =>
    kind === 'customer' ? !isCredit(row.method ?? null) : !isVendorCreditType(row.type ?? null);
  return rows.filter(isPayment).map((row) => ({ ...row, cents: toCents(row.amount)!, isPayment: true }));
}

/** Whoever has paid more than the history bills has paid an older debt, as far as the opening balance holds one. */
function debtsBehind(kind: PartyType, money: readonly UnusedMoney[], available: number): OlderDebt[] {
  const debts: OlderDebt[] = [];
  let left = available;
  for (const ofParty of Map.groupBy(money, (each) => `${each.party_id} ${each.batch_id}`).values()) {
    const paidBy = ofParty.flatMap((each) => {
      const cents = Math.min(each.cents, left);
      left -= cents;
      return cents > 0 ? [{ ...each, cents }] : [];
    });
    const { party_id: partyId, batch_id: batchId } = ofParty[0]!;
    const cents = paidBy.reduce((sum, each) => sum + each.cents, 0);
    if (cents > 0) debts.push({ kind, partyId, batchId, cents, listed: null, paidBy });
  }
  return debts;
}

/**
 * Lists that add up to the opening balance know whose each cent of it was, also of what was no invoice or bill. Null when they
 * begin too late for that.
 */
async function restOf(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  { accountId, cents: unassigned }: { accountId: number; cents: number },
  listed: readonly OlderDebt[],
  money: readonly UnusedMoney[],
  before: BalancesBefore,
): Promise<OlderDebt[] | null> {
  const { rows } = await client.query<{ party_id: number; amount: string }>(
    `SELECT line.entity_id AS party_id, sum(CASE WHEN $4 = 'customer' THEN debit - credit ELSE credit - debit END) AS amount
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
     WHERE entry.company_id = $1 AND ${isMigratedSql()} AND transaction_type = $2 AND account_id = $3
       AND line.entity_id IS NOT NULL AND NOT is_voided
     GROUP BY line.entity_id`,
    [companyId, openingBalanceType, accountId, kind],
  );
  const left = new Map(Object.entries(before[kind]).map(([id, cents]) => [Number(id), cents]));
  const take = (partyId: number, cents: number) => left.set(partyId, (left.get(partyId) ?? 0) - cents);
  for (const { party_id, amount } of rows) take(party_id, toCents(amount)!);
  const sum = [...left.values()].reduce((total, cents) => total + cents, 0);
  if (sum !== unassigned) return null;
  for (const debt of listed) take(debt.partyId, debt.cents);
  return [...left]
    .filter(([, cents]) => cents !== 0)
    .map(([partyId, cents]) => {
      const own = money.filter((each) => each.party_id === partyId);
      const [paid] = debtsBehind(kind, own, Math.max(cents, 0));
      const paidBy = paid?.paidBy ?? [];
      return { kind, partyId, batchId: before.batchId, cents, listed: null, paidBy };
    });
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
  const side = kind === 'customer' ? 1 : -1;
  const lineOf = (cents: number, party: Partial<EntryLine>): EntryLine => ({
    account_id: accountId,
    debit: centsToDecimal(Math.max(cents, 0)),
    credit: centsToDecimal(Math.max(-cents, 0)),
    ...party,
  });
  const total = debts.reduce((sum, debt) => sum + debt.cents, 0);
  const lines = debts.map((debt) => lineOf(side * debt.cents, { entity_type: kind, entity_id: debt.partyId }));
  if (total !== 0) lines.push(lineOf(-side * total, {}));
  const description = `Opening balance by ${kind}`;
  const header = { transaction_date: day, transaction_type: openingBalanceType, description, import_batch_id: batchId };
  const posting = { companyId, userId, header, lines, takesInactiveAccounts: true, isHistory: true };
  const [entry] = await postEntries(client, [posting]);
  if (entry instanceof Refusal) return entry;
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM transaction_entries WHERE transaction_id = $1 AND entity_id IS NOT NULL ORDER BY id',
    [entry!.id],
  );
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
    const ofTable = placed.filter(({ debt }) => debt.listed?.table === table);
    if (ofTable.length === 0) continue;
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
  const credits = kind === 'customer' ? placed.filter(({ debt }) => debt.cents < 0) : [];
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
  const uses = owed.flatMap(({ debt }, place) =>
    debt.paidBy.map((money) => ({ money, document_id: ids[place]!, cents: money.cents })),
  );
  if (kind === 'customer') await storeInvoicePayments(client, companyId, uses as never);
  else if (uses.length > 0) await storeBillPayments(client, companyId, uses as never);
}
