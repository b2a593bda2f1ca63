// Which documents the money of the history has paid. No export says it: a payment that comes to exactly what one document
// owes has paid that one, and all else goes to the oldest.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { givingWay } from '../../../frame/server/giving-way.ts';
import { unappliedVendorPaymentsAllSql } from '../../../parties/server/unapplied-payments.ts';
import { isPayableSql } from '../../../purchases/server/bills/bill-kind.ts';
import { adjustBillsPaid } from '../../../purchases/server/payments/paid-amounts.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { settlePaidHistory } from '../../../sales/server/invoices/paid-state.ts';
import { isMigratedSql } from './imported-lines.ts';
import { groupOf, isVendorCreditType, QB_AP_CREDIT_TXN_TYPES, qbCreditPaymentMethod } from './source-types.ts';

/**
 * Decides which imported payments and credits settle which open invoices or bills, and stores the
 * result. Open money and documents are read and locked where needed, turned into cents and passed
 * to spread, which yields uses: this money, that document, so many cents. The store functions
 * write those uses, lower what is left of the money and pass the paid amounts on. They also mark
 * the money as used, so that a later run passes it over.
 */
export interface Money {
  id: number;
  party_id: number;
  date: string;
  cents: number;
  isPayment: boolean;
}

export interface OpenDocument {
  id: number;
  party_id: number;
  date: string;
  /**
   * What is still owed. It shrinks while spread runs, so callers pass copies or rows they don't
   * need afterwards.
   */
  cents: number;
}

export interface Use<Of extends Money> {
  money: Of;
  document_id: number;
  cents: number;
}

/** Documents come with the oldest first. What they owe falls by what they get. */
export async function spread<Of extends Money>(
  money: readonly Of[],
  documents: readonly OpenDocument[],
): Promise<Use<Of>[]> {
  const uses: Use<Of>[] = [];
  // Each party has its own documents, a cursor to the oldest one that may be open, and an index by
  // the amount owed at the start.
  const open = new Map<number, { documents: OpenDocument[]; next: number; bySum: Map<number, OpenDocument[]> }>();
  for (const [party, owed] of Map.groupBy(documents, (document) => document.party_id))
    open.set(party, { documents: owed, next: 0, bySum: Map.groupBy(owed, (document) => document.cents) });
  const giveWay = givingWay();
  // Payments go before credits, so that a credit can't nibble at a document which a payment
  // matches exactly. The sort is stable and keeps the given order within both groups.
  const inOrder = money.toSorted((one, other) => Number(other.isPayment) - Number(one.isPayment));
  for (const each of inOrder) {
    await giveWay();
    const owed = open.get(each.party_id);
    // Money of a party that owes nothing yields no use and stays as it is.
    if (!owed) continue;
    let left = each.cents;
    const pay = (document: OpenDocument) => {
      const cents = Math.min(left, document.cents);
      document.cents -= cents;
      left -= cents;
      uses.push({ money: each, document_id: document.id, cents });
    };
    // The index keeps the original amounts, so the present one is checked as well: a document that
    // has been partly paid since no longer counts as an exact match.
    const exact = each.isPayment && owed.bySum.get(left)?.find((document) => document.cents === left);
    if (exact) pay(exact);
    // Takes the oldest documents in turn. With 100.00, 250.00 and 80.00 owed, a payment of 250.00
    // clears the second; one of 130.00 then clears the first, passes the second and puts 30.00 on
    // the third, which still owes 50.00.
    while (left > 0 && owed.next < owed.documents.length) {
      const document = owed.documents[owed.next]!;
      if (document.cents > 0) pay(document);
      // The cursor moves only past what is cleared, so the next money continues with a partly paid
      // document. Money beyond the last document remains unused.
      if (document.cents === 0) owed.next += 1;
    }
  }
  return uses;
}

/**
 * Payments are counted once each, but credits once for every document they went to; countUses
 * shows the difference.
 */
export interface PaidDocuments {
  payments: number;
  credits: number;
  creditCents: number;
  unusedCredits: number;
}

const none: PaidDocuments = { payments: 0, credits: 0, creditCents: 0, unusedCredits: 0 };

/** Stamps of lines within notes: what was used once is never used again by itself, whatever people did with it since. */
const stampOf = (lineId: number | null) => (lineId === null ? null : `[journal entry line ${lineId}]`);

export interface CustomerMoney extends Money {
  line_id: number | null;
}

/** The line of the history that a row `payment` of the customers' payments stands for. */
export const lineOfPaymentSql = `COALESCE(journal_line_id, (
  SELECT min(line.id) FROM transaction_entries line WHERE line.transaction_id = payment.transaction_id AND credit > 0
))`;

/** Lets imported payments and credits pay imported invoices. */
export async function payInvoices(client: Transaction, companyId: number): Promise<PaidDocuments> {
  // A payment with even one application is left out, although some of it may be unapplied. The
  // lock keeps that amount from changing before it is spent.
  const { rows: payments } = await client.query<CustomerMoney & { amount: string; method: string | null }>(
    `SELECT payment.id, customer_id AS party_id, payment_date AS date, unapplied_amount AS amount, payment_method AS method,
       ${lineOfPaymentSql} AS line_id
     FROM customer_payments payment
     WHERE company_id = $1 AND import_batch_id IS NOT NULL AND unapplied_amount > 0 AND voided_at IS NULL
       AND customer_id IS NOT NULL
       AND NOT EXISTS (SELECT FROM customer_payment_applications WHERE payment_id = payment.id)
     ORDER BY payment_date, id FOR NO KEY UPDATE`,
    [companyId],
  );
  if (payments.length === 0) return none;
  // Only invoices of customers with money to spend are locked. They are locked by id, and
  // oldestFirst sorts them by date afterwards.
  const { rows: invoices } = await client.query<OpenDocument & { amount: string }>(
    `SELECT id, customer_id AS party_id, invoice_date AS date, total_amount - amount_paid AS amount
     FROM invoices
     WHERE company_id = $1 AND import_batch_id IS NOT NULL AND total_amount > amount_paid AND ${isOwedSql()}
       AND customer_id = ANY ($2)
     ORDER BY id FOR NO KEY UPDATE`,
    [companyId, [...new Set(payments.map((payment) => payment.party_id))]],
  );
  const money = payments.map((payment) => {
    return { ...payment, cents: toCents(payment.amount)!, isPayment: !isCredit(payment.method) };
  });
  const uses = await spread(money, oldestFirst(invoices));
  await storeInvoicePayments(client, companyId, uses);
  return countUses(money, uses);
}

export async function storeInvoicePayments(
  client: Transaction,
  companyId: number,
  uses: readonly Use<CustomerMoney>[],
): Promise<void> {
  if (uses.length === 0) return;
  await client.query(
    `INSERT INTO customer_payment_applications (company_id, payment_id, invoice_id, amount_applied, base_currency_amount, notes)
     SELECT $1, payment_id, invoice_id, amount, amount, note
     FROM unnest($2::integer[], $3::integer[], $4::numeric[], $5::text[]) AS given (payment_id, invoice_id, amount, note)`,
    [
      companyId,
      uses.map((use) => use.money.id),
      uses.map((use) => use.document_id),
      uses.map((use) => centsToDecimal(use.cents)),
      uses.map((use) => stampOf(use.money.line_id)),
    ],
  );
  // Uses are summed per payment first, because an update joined to several rows for one target
  // applies only one of them. The status compares with the amount before the update: 200.00 open
  // and uses of 120.00 and 80.00 give "applied", and 120.00 alone gives "partial".
  await client.query(
    `UPDATE customer_payments SET unapplied_amount = unapplied_amount - amount, updated_at = now(),
       status = CASE WHEN unapplied_amount = amount THEN 'applied' ELSE 'partial' END
     FROM (
       SELECT payment_id, sum(amount) AS amount FROM unnest($1::integer[], $2::numeric[]) AS given (payment_id, amount)
       GROUP BY payment_id
     ) used WHERE id = payment_id`,
    [uses.map((use) => use.money.id), uses.map((use) => centsToDecimal(use.cents))],
  );
  // Each use is passed on with the date of its money, so an invoice counts as paid when the
  // payment was made and not on the day of the import.
  const paid = uses.map(({ money: { date }, document_id, cents }) => ({
    invoice_id: document_id,
    cents,
    paid_on: date,
  }));
  await settlePaidHistory(client, companyId, paid);
}

/**
 * A payment without a method is money, not a credit.
 */
export const isCredit = (method: string | null) => ['Credit Memo', 'Deposit', 'Journal Entry'].includes(method ?? '');

export interface VendorMoney extends Money {
  transaction_id: number;
  type: string;
  reference: string | null;
}

/**
 * Lets what vendors got pay imported bills. Without `payments` only credits do, whose use no list brings. The entry belongs
 * to the payment then, as it does whenever one pays bills.
 */
export async function payBills(
  client: Transaction,
  companyId: number,
  { payments }: { payments: boolean },
): Promise<PaidDocuments> {
  // The entry itself serves as the money's id. Entries that have an owner or are marked as applied
  // are left out, which are the two marks that storeBillPayments sets. "IS NOT TRUE" also lets
  // entries through that have no source row.
  const { rows } = await client.query<VendorMoney & { unapplied: string }>(
    `SELECT waiting.transaction_id AS id, waiting.transaction_id, vendor_id AS party_id, waiting.transaction_date AS date,
       unapplied, waiting.transaction_type AS type, waiting.reference_number AS reference
     FROM (${unappliedVendorPaymentsAllSql()}) waiting JOIN transactions entry ON entry.id = waiting.transaction_id
     LEFT JOIN import_source_transactions source ON source.transaction_id = entry.id
     WHERE vendor_id IS NOT NULL AND ${isMigratedSql()} AND owner_type IS NULL AND source.is_applied IS NOT TRUE
       AND ($2 OR lower(waiting.transaction_type) = ANY ($3))
     ORDER BY waiting.transaction_date, waiting.transaction_id`,
    [companyId, payments, QB_AP_CREDIT_TXN_TYPES],
  );
  if (rows.length === 0) return none;
  const { rows: bills } = await client.query<OpenDocument & { amount: string }>(
    `SELECT id, vendor_id AS party_id, bill_date AS date, total_amount - amount_paid AS amount FROM bills
     WHERE company_id = $1 AND import_batch_id IS NOT NULL AND total_amount > amount_paid AND ${isPayableSql()}
       AND vendor_id = ANY ($2)
     ORDER BY id FOR NO KEY UPDATE`,
    [companyId, [...new Set(rows.map((row) => row.party_id))]],
  );
  const money = rows.map((row) => ({
    ...row,
    cents: toCents(row.unapplied)!,
    isPayment: !isVendorCreditType(row.type),
  }));
  // The rows arrive by date and the bills are sorted by date, so older money meets older bills
  // first.
  const uses = await spread(money, oldestFirst(bills));
  if (uses.length > 0) await storeBillPayments(client, companyId, uses);
  return countUses(money, uses);
}

export async function storeBillPayments(
  client: Transaction,
  companyId: number,
  uses: readonly Use<VendorMoney>[],
): Promise<void> {
  // A credit gets a note with the stamp of its first vendor debit and no payment account, as no
  // money left one. A payment gets no note, but the account with the largest credit in its entry.
  await client.query(
    `INSERT INTO bill_payments
       (company_id, bill_id, amount, payment_date, payment_method, reference_number, notes, payment_account_id, transaction_id)
     SELECT $1, bill_id, amount, day, method, reference, CASE WHEN is_credit THEN (
         SELECT '[journal entry line ' || min(line.id) || ']' FROM transaction_entries line
         WHERE line.transaction_id = given.transaction_id AND line.entity_type = 'vendor' AND debit > 0
       ) END, (
         SELECT account_id FROM transaction_entries line
         WHERE line.transaction_id = given.transaction_id AND credit > 0 AND NOT is_credit ORDER BY credit DESC, id LIMIT 1
       ), transaction_id
     FROM unnest($2::integer[], $3::numeric[], $4::date[], $5::text[], $6::text[], $7::boolean[], $8::integer[])
       AS given (bill_id, amount, day, method, reference, is_credit, transaction_id)`,
    [
      companyId,
      uses.map((use) => use.document_id),
      uses.map((use) => centsToDecimal(use.cents)),
      uses.map((use) => use.money.date),
      uses.map(({ money }) => (money.isPayment ? methodOf(money.type) : qbCreditPaymentMethod(money.type))),
      uses.map((use) => use.money.reference),
      uses.map((use) => !use.money.isPayment),
      uses.map((use) => use.money.transaction_id),
    ],
  );
  // An entry that pays several bills occurs in several uses but is marked once.
  const entryIds = [...new Set(uses.map((use) => use.money.transaction_id))];
  await client.query("UPDATE transactions SET owner_type = 'bill payment', owner_id = id WHERE id = ANY ($1)", [
    entryIds,
  ]);
  await client.query('UPDATE import_source_transactions SET is_applied = TRUE WHERE transaction_id = ANY ($1)', [
    entryIds,
  ]);
  // Parts for the same bill are added up, so that adjustBillsPaid gets one sum per bill.
  const paid = new Map<number, number>();
  for (const { document_id, cents } of uses) paid.set(document_id, (paid.get(document_id) ?? 0) + cents);
  await adjustBillsPaid(client, companyId, paid);
}

function methodOf(type: string): string {
  // Cards are tested first, since a bill payment by card would otherwise fall under the next line
  // and be called a check.
  if (/credit card|ccard/i.test(type)) return 'Credit Card';
  return groupOf(type) === 'billPayments' || /check/i.test(type) ? 'Check' : 'Other';
}

function oldestFirst(documents: readonly (OpenDocument & { amount: string })[]): OpenDocument[] {
  // Makes copies, so spread lowers their cents and not those of the rows read. Documents of the
  // same day go by id, which keeps the result the same on each run.
  return documents
    .map((document) => ({ ...document, cents: toCents(document.amount)! }))
    .sort((one, other) => (one.date < other.date ? -1 : one.date > other.date ? 1 : one.id - other.id));
}

function countUses<Of extends Money>(money: readonly Of[], uses: readonly Use<Of>[]): PaidDocuments {
  // Compares objects, not ids; this works because spread puts the very objects it was given into
  // the uses.
  const used = new Set(uses.map((use) => use.money));
  const credits = money.filter((each) => !each.isPayment);
  // A payment over two bills adds 1 to the payments, whereas a credit of 90.00 over two bills adds
  // 2 to the credits and 9000 to their cents. A credit that is partly used doesn't count as
  // unused.
  return {
    payments: [...used].filter((each) => each.isPayment).length,
    credits: uses.filter((use) => !use.money.isPayment).length,
    creditCents: uses.filter((use) => !use.money.isPayment).reduce((sum, use) => sum + use.cents, 0),
    unusedCredits: credits.filter((each) => !used.has(each)).length,
  };
}
