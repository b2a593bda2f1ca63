// Writes what the lists by customer and by vendor have brought, and leaves out what is here already.
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { adjustBillsPaid } from '../../../purchases/server/payments/paid-amounts.ts';
import { leafOf } from '../../common/master-lists.ts';
import { readHistoryStart } from '../batches/migration-date.ts';
import { readAccountFinder } from '../finders/accounts.ts';
import { isControlType } from '../finders/control-accounts.ts';
import { readPartyFinder } from '../finders/parties.ts';
import { insertBills, insertInvoices, insertPayments, type NewDocument, type NewPayment } from './document-rows.ts';
import type { DocumentItem } from './entry-documents.ts';
import { isLooseSql } from './listed-documents.ts';
import { groupListedRows, type ListedRole, type ListedRow, roleOf } from './listed-rows.ts';
import { type OpenDocument, spread } from './paying.ts';
import { qbCreditPaymentMethod } from './source-types.ts';

/**
 * Stores the documents and payments of uploaded lists that the company doesn't have yet, and
 * reports what was written, skipped or left without a product. Rows are grouped into documents,
 * given a party and a role, and checked against counts of what is stored. Invoices, bills and
 * customer payments are inserted without an entry or line, so that the history can claim them
 * later. Bill payments come last, because they are spread over open bills that may just have been
 * inserted.
 */
const namedAtMost = 50;

/** One document, or one payment, with the rows that tell of it. */
interface Listed {
  first: ListedRow;
  rows: readonly ListedRow[];
  partyId: number;
  /**
   * The size of the whole document in cents, without a sign; writeListed lets no zero through.
   */
  cents: number;
}

/**
 * Each call makes new arrays, so the fresh and the skipped documents never share a list.
 */
const byRole = <Each>(): Record<ListedRole, Each[]> => ({ invoice: [], bill: [], payment: [], billPayment: [] });

export async function writeListed(
  client: Transaction,
  companyId: number,
  batchId: number,
  given: readonly ListedRow[],
) {
  const parties = await readPartyFinder(client, companyId);
  const known = await readKnownDocuments(client, companyId);
  const fresh = byRole<Listed>();
  const skipped = byRole<object>();
  for (const rows of groupListedRows(given)) {
    const first = rows[0]!;
    const role = roleOf(first);
    // Rows without a role are dropped silently and don't appear among the skipped ones.
    if (role === null) continue;
    // The sign goes only after adding up: rows of 100.00, 50.00 and -30.00 make 120.00, and a
    // payment listed as -80.00 becomes 80.00.
    const cents = Math.abs(rows.reduce((sum, row) => sum + row.cents, 0));
    const partyId = parties.find(first.kind, first.name);
    // The order of the checks matters, as take uses up one stored match; it must not run for a
    // document that is skipped for its party or amount anyway.
    if (partyId !== null && cents !== 0 && !known.take(role, partyId, first, cents))
      fresh[role].push({ first, rows, partyId, cents });
    else {
      const { date, num: reference, name } = first;
      const amount = centsToNumber(cents);
      skipped[role].push({ customer: name, date, amount, reference, ...(role === 'billPayment' && { vendor: name }) });
    }
  }
  const items = await itemReader(client, companyId);
  const documentOf = (listed: Listed, number: string): NewDocument => ({
    ...commonOf(listed, batchId),
    ...{ partyId: listed.partyId, number, due: null, taxCents: 0, taxRate: null, notes: null },
    items: items.read(listed),
  });
  // Numbers are given out before anything is inserted, so freeNumber has to remember those of this
  // run itself.
  const invoices = fresh.invoice.map((listed) => documentOf(listed, known.freeNumber(listed.first.num)));
  const bills = fresh.bill.map((listed) => {
    const { num, date, name } = listed.first;
    // A bill without a number is named by its date and vendor, cut to 50 characters.
    return documentOf(listed, num || `${date} ${name}`.slice(0, 50));
  });
  await insertInvoices(client, companyId, invoices);
  await insertBills(client, companyId, bills);
  await insertPayments(
    client,
    companyId,
    fresh.payment.map((listed) => paymentOf(listed, batchId)),
  );
  // Needs the bills inserted above, since it reads the open ones from the database.
  const paid = await payListedBills(client, companyId, fresh.billPayment);
  // The counts cover everything, while the lists of names stop at the limit. For bill payments it
  // counts those that reached at least one bill.
  return {
    count: invoices.length + bills.length + fresh.payment.length + paid,
    invoicesCreated: invoices.length,
    invoicePaymentsCreated: fresh.payment.length,
    billsCreated: bills.length,
    billPaymentsCreated: paid,
    invoicesSkipped: skipped.invoice.length,
    invoicePaymentsSkipped: skipped.payment.length,
    billsSkipped: skipped.bill.length,
    billPaymentsSkipped: skipped.billPayment.length,
    skippedInvoices: skipped.invoice.slice(0, namedAtMost),
    skippedInvoicePayments: skipped.payment.slice(0, namedAtMost),
    skippedBillPayments: skipped.billPayment.slice(0, namedAtMost),
    lineItemsMatched: items.matched,
    lineItemsUnmatched: items.unmatched.length,
    unmatchedItemNames: [...new Set(items.unmatched)].slice(0, namedAtMost),
  };
}

/**
 * Neither entry nor line is set, which together with the batch makes the row fit isLooseSql.
 */
const commonOf = ({ first: { date }, cents }: Listed, batchId: number) => ({
  ...{ date, cents, batchId, transactionId: null, lineId: null },
});

/**
 * Only a credit memo gets a method. Other payments keep null, which isCredit later reads as real
 * money rather than a credit.
 */
function paymentOf(listed: Listed, batchId: number): NewPayment {
  const { type, num, memo } = listed.first;
  return {
    ...commonOf(listed, batchId),
    customerId: listed.partyId,
    number: null,
    method: /credit memo/i.test(type) ? qbCreditPaymentMethod(type) : null,
    reference: num || null,
    memo: memo || null,
    depositId: null,
  };
}

/** Lines of documents with their products and accounts. It counts how many products were found. */
async function itemReader(client: Transaction, companyId: number) {
  const accounts = await readAccountFinder(client, companyId);
  const products = await readProducts(client, companyId);
  // The counters grow as documents are read, so they are complete only once both invoices and
  // bills have been built.
  const reader = {
    matched: 0,
    unmatched: [] as string[],
    // A lone row takes the unsigned total, so a row of -75.00 becomes an item of 75.00 that equals
    // its document. Several rows keep their signs, so a discount still lowers the sum.
    read: ({ rows, cents }: Listed) => rows.map((row) => itemOf(row, rows.length === 1 ? cents : row.cents)),
  };
  function itemOf(row: ListedRow, cents: number): DocumentItem & { product_id: number | null } {
    const product_id = products.get(leafOf(row.item).toLowerCase()) ?? null;
    // A row without an item counts neither as matched nor as unmatched.
    if (product_id !== null) reader.matched += 1;
    else if (row.item !== '') reader.unmatched.push(row.item);
    const account = accounts.find(row.account, row.accountNumber);
    // A control account is not accepted for an item, and neither is an unknown one; the item then
    // has no account.
    const account_id = account && !isControlType(account.account_type) ? account.id : null;
    return { account_id, description: row.memo || row.item || null, cents, product_id };
  }
  return reader;
}

async function readProducts(client: Transaction, companyId: number): Promise<Map<string, number>> {
  const { rows } = await client.query<{ id: number; name: string }>(
    'SELECT id, lower(btrim(name)) AS name FROM products WHERE company_id = $1 ORDER BY id DESC',
    [companyId],
  );
  // Later pairs replace earlier ones in a map, and the ids come in descending order. Of products 9
  // and 4 with the same name, 4 remains.
  return new Map(rows.map((row) => [row.name, row.id]));
}

/** What an earlier list or the history has brought already is passed over, as often as it is there. */
async function readKnownDocuments(client: Transaction, companyId: number) {
  // Invoices and bills count however they came here, but customer payments only if they were
  // imported.
  const { rows } = await client.query<{
    role: ListedRole;
    party_id: number;
    number: string | null;
    date: string;
    amount: string;
  }>(
    `SELECT 'invoice' AS role, customer_id AS party_id, invoice_number AS number, invoice_date AS date, total_amount AS amount
     FROM invoices WHERE company_id = $1
     UNION ALL
     SELECT 'bill', vendor_id, bill_number, bill_date, total_amount FROM bills WHERE company_id = $1
     UNION ALL
     SELECT 'payment', customer_id, reference_number, payment_date, payment_amount
     FROM customer_payments WHERE company_id = $1 AND import_batch_id IS NOT NULL`,
    [companyId],
  );
  // The number is left out, so a document with the same party, date and amount counts as known
  // even if it is numbered differently.
  const keyOf = (role: ListedRole, partyId: number, date: string, cents: number) =>
    `${role} ${partyId} ${date} ${cents}`;
  const counts = new Map<string, number>();
  for (const { role, party_id, date, amount } of rows) {
    const key = keyOf(role, party_id, date, toCents(amount)!);
    // Counting instead of just noting a key keeps true repeats: with two equal invoices stored and
    // three listed, two are skipped and the third is written.
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  const numbers = new Set(rows.filter((row) => row.role === 'invoice').map((row) => row.number));
  return {
    take(role: ListedRole, partyId: number, { date }: ListedRow, cents: number): boolean {
      const key = keyOf(role, partyId, date, cents);
      const count = counts.get(key) ?? 0;
      if (count > 0) counts.set(key, count - 1);
      return count > 0;
    },
    freeNumber(wanted: string): string {
      // If 1001 is taken, the next is "1001 (2)", then "1001 (3)". Invoices without a number
      // become "QB (1)", "QB (2)" and so on.
      const base = wanted || 'QB';
      let number = wanted || 'QB (1)';
      for (let count = 2; numbers.has(number); count++) number = `${base} (${count})`;
      // Without this, two new invoices with the same number in one list would both keep it.
      numbers.add(number);
      return number;
    },
  };
}

/** Payments from before the migration have no entry here. They only tell which older bills were paid by then. */
async function payListedBills(client: Transaction, companyId: number, listed: readonly Listed[]): Promise<number> {
  // Without a start of the history no payment passes the filter, and nothing is paid. Dates are
  // compared as text, and a payment on the day itself still counts.
  const day = await readHistoryStart(client, companyId);
  const payments = listed
    .filter(({ first }) => day !== null && first.date <= day)
    .map(({ first: { date, num }, partyId, cents }, id) => ({
      ...{ id, party_id: partyId, date, cents, isPayment: true, reference: num || null },
    }));
  if (payments.length === 0) return 0;
  // Only loose bills up to that day are open to these payments. They come oldest first, as spread
  // requires, and stay locked so that no other transaction changes what is owed meanwhile.
  const { rows } = await client.query<OpenDocument & { amount: string }>(
    `SELECT id, vendor_id AS party_id, bill_date AS date, total_amount - amount_paid AS amount FROM bills
     WHERE company_id = $1 AND ${isLooseSql}
       AND bill_date <= $2 AND total_amount > amount_paid
     ORDER BY bill_date, id FOR NO KEY UPDATE`,
    [companyId, day],
  );
  const uses = await spread(
    payments,
    rows.map((row) => ({ ...row, cents: toCents(row.amount)! })),
  );
  await client.query(
    `INSERT INTO bill_payments (company_id, bill_id, amount, payment_date, reference_number)
     SELECT $1, bill_id, amount, day, reference
     FROM unnest($2::integer[], $3::numeric[], $4::date[], $5::text[]) AS given (bill_id, amount, day, reference)`,
    [
      companyId,
      uses.map((use) => use.document_id),
      uses.map((use) => centsToDecimal(use.cents)),
      uses.map((use) => use.money.date),
      uses.map((use) => use.money.reference),
    ],
  );
  // Several payments can share a bill, so their parts are added up before its paid amount is
  // adjusted once.
  const paid = new Map<number, number>();
  for (const { document_id, cents } of uses) paid.set(document_id, (paid.get(document_id) ?? 0) + cents);
  if (paid.size > 0) await adjustBillsPaid(client, companyId, paid);
  // Counts payments, not parts: one of 500.00 spread over three bills is one.
  return new Set(uses.map((use) => use.money)).size;
}
