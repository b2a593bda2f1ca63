// Lists of what customers and vendors were billed and have paid: they know the true days of documents, and their products.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { findDecimalSign, parseWrittenAmount } from '../../../frame/common/written-amounts.ts';
import { findDateFormat, parseCSVDate } from '../../../frame/common/written-dates.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { adjustBillsPaid } from '../../../purchases/server/payments/paid-amounts.ts';
import { textOf } from '../../common/master-lists.ts';
import { readHistoryStart } from '../batches/migration-date.ts';
import { holdImports, insertBatch } from '../batches/runs.ts';
import { type AccountFinder, readAccountFinder } from '../finders/accounts.ts';
import { type PartyType, readPartyFinder } from '../finders/parties.ts';
import { insertBills, insertInvoices, insertPayments, type NewDocument, type NewPayment } from './document-rows.ts';
import type { DocumentItem } from './entry-documents.ts';
import type { BalancesBefore } from './older-debts.ts';
import { type OpenDocument, spread } from './paying.ts';
import { settleDocuments } from './settling.ts';
import { documentTypes, qbCreditPaymentMethod } from './source-types.ts';

const namedAtMost = 50;

export async function importDetailedLists(author: Author, body: unknown) {
  const fields = fieldsOf(body);
  const { batchId: given, isLast } = fieldsOf(fields.chunkInfo);
  let begun = readId(given);
  try {
    const rows = [
      ...readRows(fields.customerTransactions, 'customer'),
      ...readRows(fields.vendorTransactions, 'vendor'),
    ];
    const batchId = begun ?? (await beginBatch(author));
    begun = batchId;
    return await journalTransaction(async (client) => {
      await holdImports(client, author.companyId);
      await holdBatch(client, author.companyId, batchId);
      const brought = await writeListed(client, author.companyId, batchId, groupRows(rows));
      // Only the last part knows all that belongs together.
      const before = await addBalances(client, author.companyId, batchId, rows);
      const settled = isLast === false ? null : await settleDocuments(client, author, { payments: true, before });
      await client.query('UPDATE import_runs SET worked_on_at = now(), outcome = $2 WHERE batch_id = $1', [
        batchId,
        settled ? null : JSON.stringify(before),
      ]);
      await client.query(
        `UPDATE qb_import_batches SET records_imported = COALESCE(records_imported, 0) + $2,
           status = CASE WHEN $3 THEN 'completed' ELSE status END
         WHERE id = $1`,
        [batchId, brought.count, settled !== null],
      );
      const [onInvoices, onBills] = [settled?.onInvoices, settled?.onBills];
      const { count: _count, ...counts } = brought;
      return {
        ...{ success: true as const, batchId, ...counts },
        billPaymentsCreated: brought.billPaymentsCreated + (onBills?.payments ?? 0),
        journalCreditsAppliedToInvoices: onInvoices?.credits ?? 0,
        journalCreditsAppliedToBills: onBills?.credits ?? 0,
        journalCreditsAmountApplied: centsToNumber((onInvoices?.creditCents ?? 0) + (onBills?.creditCents ?? 0)),
        journalCreditsUnapplied: (onInvoices?.unusedCredits ?? 0) + (onBills?.unusedCredits ?? 0),
      };
    });
  } catch (error) {
    // What earlier parts have brought stays in the batch, which can be taken back.
    await database
      .query(
        "UPDATE qb_import_batches SET status = 'failed' WHERE id = $1 AND company_id = $2 AND status = 'processing'",
        [begun, author.companyId],
      )
      .catch((failure) => console.error('The batch could not be marked as failed:', failure));
    throw error;
  }
}

function beginBatch(author: Author): Promise<number> {
  return transaction(async (client) => {
    await holdImports(client, author.companyId);
    return insertBatch(client, author, { name: 'Bills and invoices', platform: null, phase: 4 }, 'processing');
  });
}

async function holdBatch(client: Transaction, companyId: number, batchId: number): Promise<void> {
  const { rows } = await client.query<{ status: string }>(
    'SELECT status FROM qb_import_batches WHERE id = $1 AND company_id = $2 AND import_phase = 4 FOR NO KEY UPDATE',
    [batchId, companyId],
  );
  if (!rows[0]) throw notFound('This import is no longer there');
  if (rows[0].status !== 'processing') throw badRequest('This import has ended already. Please begin a new one.');
}

/** Adds up what everybody owed before the history begins, over all parts of the lists. */
async function addBalances(
  client: Transaction,
  companyId: number,
  batchId: number,
  rows: readonly ListedRow[],
): Promise<BalancesBefore | null> {
  const day = await readHistoryStart(client, companyId);
  if (day === null) return null;
  const { rows: runs } = await client.query<{ outcome: BalancesBefore | null }>(
    'SELECT outcome FROM import_runs WHERE batch_id = $1',
    [batchId],
  );
  const before = runs[0]?.outcome ?? { batchId, customer: {}, vendor: {} };
  const parties = await readPartyFinder(client, companyId);
  const accounts = await readAccountFinder(client, companyId);
  for (const row of rows) {
    const id = row.date <= day ? parties.find(row.kind, row.name) : null;
    if (id !== null) before[row.kind][id] = (before[row.kind][id] ?? 0) + owedBy(row, accounts);
  }
  return before;
}

/** The amount stands on the receivable or payable, or else on the account that it came from or went to. */
function owedBy(row: ListedRow, accounts: AccountFinder): number {
  const role = roleOf(row);
  if (role === 'invoice' || role === 'bill') return Math.abs(row.cents);
  if (role !== null) return -Math.abs(row.cents);
  const type = accounts.find(row.account, row.accountNumber)?.account_type;
  const isOther = type !== undefined && !['Accounts Receivable', 'Accounts Payable'].includes(type);
  return (row.kind === 'customer') === isOther ? -row.cents : row.cents;
}

interface ListedRow {
  kind: PartyType;
  type: string;
  date: string;
  num: string;
  name: string;
  item: string;
  account: string;
  accountNumber: string;
  memo: string;
  cents: number;
}

function readRows(given: unknown, kind: PartyType): ListedRow[] {
  if (given === undefined || given === null) return [];
  if (!Array.isArray(given)) throw badRequest(`${kind}Transactions must be a list`);
  const rows = given.map(fieldsOf);
  const format = findDateFormat(rows.map((row) => textOf(row.date)));
  const sign = findDecimalSign(rows.map((row) => textOf(row.amount)));
  return rows.map((row) => {
    const text = (name: string) => textOf(row[name]);
    const date = parseCSVDate(text('date'), /^\d{4}\D/.test(text('date')) ? 'YYYY-MM-DD' : format);
    if (!date) throw badRequest(`The date "${text('date')}" of ${text('name') || 'a row'} can't be read`);
    const cents =
      typeof row.amount === 'number' ? toCents(row.amount) : parseWrittenAmount(text('amount') || '0', sign);
    if (cents === null) throw badRequest(`The amount "${text('amount')}" of ${text('name') || 'a row'} can't be read`);
    const [type, num, name, item, account, accountNumber, memo] = (
      ['type', 'num', 'name', 'item', 'account', 'accountNumber', 'memo'] as const
    ).map(text) as [string, string, string, string, string, string, string];
    return { kind, date, cents, type, num, name, item, account, accountNumber, memo };
  });
}

/** A document has a row for each of its lines, or one for its total. */
const groupRows = (rows: readonly ListedRow[]): ListedRow[][] => [
  ...Map.groupBy(rows, ({ kind, type, date, num, name }) => JSON.stringify([kind, type, date, num, name])).values(),
];

async function writeListed(
  client: Transaction,
  companyId: number,
  batchId: number,
  groups: readonly (readonly ListedRow[])[],
) {
  const parties = await readPartyFinder(client, companyId);
  const accounts = await readAccountFinder(client, companyId);
  const products = await readProducts(client, companyId);
  const known = await readKnownDocuments(client, companyId);
  const day = await readHistoryStart(client, companyId);
  const [invoices, bills, payments, billPayments] = [
    [] as NewDocument[],
    [] as NewDocument[],
    [] as NewPayment[],
    [] as VendorPayment[],
  ];
  const skipped = { invoices: [] as object[], invoicePayments: [] as object[], bills: 0, billPayments: [] as object[] };
  const lines = { matched: 0, unmatched: new Set<string>(), count: 0 };
  for (const group of groups) {
    const [first] = group as [ListedRow];
    const role = roleOf(first);
    if (role === null) continue;
    const cents = Math.abs(group.reduce((sum, row) => sum + row.cents, 0));
    const partyId = parties.find(first.kind, first.name);
    const told = { customer: first.name, date: first.date, amount: centsToNumber(cents), reference: first.num };
    if (partyId === null || cents === 0 || known.take(role, partyId, first, cents)) {
      if (role === 'invoice') skipped.invoices.push(told);
      else if (role === 'bill') skipped.bills += 1;
      else if (role === 'payment') skipped.invoicePayments.push(told);
      else skipped.billPayments.push({ ...told, vendor: first.name });
      continue;
    }
    const common = { date: first.date, cents, batchId, transactionId: null, lineId: null };
    if (role === 'payment') {
      const isCredit = /credit memo/i.test(first.type);
      const method = isCredit ? qbCreditPaymentMethod(first.type) : null;
      const reference = first.num || null;
      payments.push({
        ...common,
        customerId: partyId,
        number: null,
        method,
        reference,
        memo: first.memo || null,
        depositId: null,
      });
    } else if (role === 'billPayment') {
      if (day !== null && first.date <= day)
        billPayments.push({
          id: billPayments.length,
          party_id: partyId,
          date: first.date,
          cents,
          isPayment: true,
          reference: first.num || null,
        });
    } else {
      const items = group.map((row) => itemOf(row, cents, group.length, accounts, products, lines));
      const number = role === 'invoice' ? known.freeNumber(first.num) : first.num || null;
      const document = { ...common, partyId, due: null, taxCents: 0, taxRate: null, notes: null, items };
      (role === 'invoice' ? invoices : bills).push({
        ...document,
        number: number ?? `${first.date} ${first.name}`.slice(0, 50),
      });
    }
  }
  await insertInvoices(client, companyId, invoices);
  await insertBills(client, companyId, bills);
  await insertPayments(client, companyId, payments);
  const paid = await payListedBills(client, companyId, billPayments, day);
  return {
    count: invoices.length + bills.length + payments.length + paid,
    invoicesCreated: invoices.length,
    invoicePaymentsCreated: payments.length,
    billsCreated: bills.length,
    billPaymentsCreated: paid,
    invoicesSkipped: skipped.invoices.length,
    invoicePaymentsSkipped: skipped.invoicePayments.length,
    billsSkipped: skipped.bills,
    billPaymentsSkipped: skipped.billPayments.length,
    skippedInvoices: skipped.invoices.slice(0, namedAtMost),
    skippedInvoicePayments: skipped.invoicePayments.slice(0, namedAtMost),
    skippedBillPayments: skipped.billPayments.slice(0, namedAtMost),
    lineItemsMatched: lines.matched,
    lineItemsUnmatched: lines.count,
    unmatchedItemNames: [...lines.unmatched].slice(0, namedAtMost),
  };
}

type Role = 'invoice' | 'bill' | 'payment' | 'billPayment';

/** Everything else in the lists, such as journal entries, comes with the history alone. */
function roleOf({ kind, type }: ListedRow): Role | null {
  const isOneOf = (types: readonly string[]) => types.some((each) => each.toLowerCase() === type.toLowerCase());
  if (kind === 'vendor')
    return isOneOf(documentTypes.bills) ? 'bill' : isOneOf(documentTypes.billPayments) ? 'billPayment' : null;
  if (isOneOf([...documentTypes.invoices, 'Statement Charge'])) return 'invoice';
  return isOneOf([...documentTypes.invoicePayments, 'Credit Memo']) ? 'payment' : null;
}

function itemOf(
  row: ListedRow,
  totalCents: number,
  count: number,
  accounts: AccountFinder,
  products: ReadonlyMap<string, number>,
  lines: { matched: number; unmatched: Set<string>; count: number },
): DocumentItem & { product_id: number | null } {
  const leaf = row.item
    .slice(row.item.lastIndexOf(':') + 1)
    .trim()
    .toLowerCase();
  const product_id = products.get(leaf) ?? null;
  if (product_id !== null) lines.matched += 1;
  else if (row.item !== '') {
    lines.count += 1;
    lines.unmatched.add(row.item);
  }
  const account = accounts.find(row.account, row.accountNumber);
  const isOwn = account !== null && !['Accounts Receivable', 'Accounts Payable'].includes(account.account_type);
  const cents = count === 1 ? totalCents : row.cents;
  return { account_id: isOwn ? account.id : null, description: row.memo || row.item || null, cents, product_id };
}

async function readProducts(client: Transaction, companyId: number): Promise<Map<string, number>> {
  const { rows } = await client.query<{ id: number; name: string }>(
    'SELECT id, lower(btrim(name)) AS name FROM products WHERE company_id = $1 ORDER BY id DESC',
    [companyId],
  );
  return new Map(rows.map((row) => [row.name, row.id]));
}

/** What an earlier list or the history has brought already is passed over, as often as it is there. */
async function readKnownDocuments(client: Transaction, companyId: number) {
  const { rows } = await client.query<{
    role: Role;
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
  const keyOf = (role: Role, partyId: number, date: string, cents: number) => `${role} ${partyId} ${date} ${cents}`;
  const counts = new Map<string, number>();
  for (const { role, party_id, date, amount } of rows) {
    const key = keyOf(role, party_id, date, toCents(amount)!);
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  const numbers = new Set(rows.filter((row) => row.role === 'invoice').map((row) => row.number));
  return {
    take(role: Role, partyId: number, { date }: ListedRow, cents: number): boolean {
      const key = keyOf(role, partyId, date, cents);
      const count = counts.get(key) ?? 0;
      if (count > 0) counts.set(key, count - 1);
      return count > 0;
    },
    freeNumber(wanted: string): string {
      const base = wanted || 'QB';
      let number = wanted || 'QB (1)';
      for (let count = 2; numbers.has(number); count++) number = `${base} (${count})`;
      numbers.add(number);
      return number;
    },
  };
}

interface VendorPayment {
  id: number;
  party_id: number;
  date: string;
  cents: number;
  isPayment: boolean;
  reference: string | null;
}

/** Payments from before the migration have no entry here. They only tell which older bills were paid by then. */
async function payListedBills(
  client: Transaction,
  companyId: number,
  payments: readonly VendorPayment[],
  day: string | null,
): Promise<number> {
  if (payments.length === 0) return 0;
  const { rows } = await client.query<OpenDocument & { amount: string }>(
    `SELECT id, vendor_id AS party_id, bill_date AS date, total_amount - amount_paid AS amount FROM bills
     WHERE company_id = $1 AND import_batch_id IS NOT NULL AND transaction_id IS NULL AND journal_line_id IS NULL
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
  const paid = new Map<number, number>();
  for (const { document_id, cents } of uses) paid.set(document_id, (paid.get(document_id) ?? 0) + cents);
  if (paid.size > 0) await adjustBillsPaid(client, companyId, paid);
  return new Set(uses.map((use) => use.money)).size;
}
