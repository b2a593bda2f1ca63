// Brings the documents of the history in line with its entries: after the history, after the lists of documents, and when
// somebody asks for bills and invoices. Either may come first, and each may come again: nothing happens twice.
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { givingWay } from '../../../frame/server/giving-way.ts';
import { getSystemArAccountId } from '../../../ledger/server/accounts/posting-accounts.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { alignControlAccounts, controlAccounts } from '../finders/control-accounts.ts';
import { findSalesTaxAccount } from '../finders/sales-tax.ts';
import type { BalancesBefore } from './debts-before.ts';
import {
  chargeNumber,
  giveEntries,
  insertBills,
  insertInvoices,
  insertPayments,
  type NewDocument,
  type NewPayment,
} from './document-rows.ts';
import { type DocumentAccounts, depositOf, type ToldDocument, toldBill, toldInvoice } from './entry-documents.ts';
import {
  type ControlLine,
  type EntryPart,
  nameParties,
  readControlLines,
  readEntryParts,
  type TiedLine,
} from './imported-lines.ts';
import { type ListedDocuments, readListedDocuments, tieListed } from './listed-documents.ts';
import { openOlderDebts } from './older-debts.ts';
import { type PaidDocuments, payBills, payInvoices } from './paying.ts';
import { groupOf, isCustomerCreditType, isJournalType, qbCreditPaymentMethod } from './source-types.ts';
import { settleUndeposited } from './undeposited.ts';

/**
 * Left out, payments follows builds. With payments alone, typed invoices and bills that no list
 * brought are still not built, but debts of types in no document group are.
 */
export interface SettleOptions {
  /** Builds the documents that no list has brought. */
  builds?: boolean;
  /** Lets payments pay documents, whose own list has come or whose documents are built. */
  payments?: boolean;
  /** What complete lists say of the time before the migration. */
  before?: BalancesBefore | null;
}

/**
 * The counts cover rows written by this run, so documents that were merely tied to a list are not
 * in invoices or bills. The errors come from opening older debts.
 */
export interface SettledDocuments {
  invoices: number;
  invoiceItems: number;
  invoicePayments: number;
  bills: number;
  billItems: number;
  olderInvoices: number;
  olderBills: number;
  onInvoices: PaidDocuments;
  onBills: PaidDocuments;
  errors: { message: string }[];
}

export async function settleDocuments(
  client: Transaction,
  author: Author,
  { builds = false, payments = builds, before = null }: SettleOptions = {},
): Promise<SettledDocuments> {
  const { companyId } = author;
  // This comes before the control accounts are read, so that the ids below reflect the aligned
  // accounts.
  await alignControlAccounts(client, companyId);
  const accountIds = {
    customer: await controlAccounts(client, companyId, 'customer'),
    vendor: await controlAccounts(client, companyId, 'vendor'),
  };
  // Documents take their party from the line, so parties are named before the lines are read.
  await nameParties(client, companyId, accountIds);
  const lines = await readControlLines(client, companyId, accountIds);
  const listed = await readListedDocuments(client, companyId);
  const plan = await planDocuments(lines, listed, { builds, payments });
  const accounts: DocumentAccounts = {
    control: new Set([...accountIds.customer, ...accountIds.vendor]),
    receivable: await getSystemArAccountId(companyId, client),
    payable: accountIds.vendor[0] ?? null,
    salesTax: await findSalesTaxAccount(client, companyId),
  };
  // An entry may have several control lines, and the set keeps it from being asked for more than
  // once.
  const parts = await readEntryParts(client, [...new Set(plan.told.map((line) => line.transaction_id))]);
  const written = await writeDocuments(client, companyId, plan, parts, accounts);
  await tieListed(client, companyId, plan.tied, parts, accounts);
  // Paying receives no list of new documents and works from what is stored, so writing and tying
  // must be finished first. Invoices are paid on every run, whereas payBills is told whether
  // payments are allowed.
  const onInvoices = await payInvoices(client, companyId);
  const onBills = await payBills(client, companyId, { payments });
  const older = payments
    ? await openOlderDebts(client, author, accountIds, before)
    : { invoices: 0, bills: 0, errors: [] };
  await settleUndeposited(client, companyId);
  // This comes last, so that no report cached during the steps above outlives their changes.
  await invalidateReportCache(companyId, client);
  const { errors } = older;
  return { ...written, olderInvoices: older.invoices, olderBills: older.bills, onInvoices, onBills, errors };
}

/**
 * A line lands in at most one of invoices, bills, payments and tied. The told list overlaps with
 * them: it repeats the lines that are not from journals.
 */
interface Plan {
  invoices: ControlLine[];
  bills: ControlLine[];
  payments: ControlLine[];
  /** Lines whose document a list has brought. */
  tied: TiedLine[];
  /** Those of them whose whole entry has to be read. */
  told: ControlLine[];
}

/** What vendors were paid has no document of its own: the entry itself is the payment. */
async function planDocuments(
  lines: readonly ControlLine[],
  listed: ListedDocuments,
  { builds, payments }: { builds: boolean; payments: boolean },
): Promise<Plan> {
  const plan: Plan = { invoices: [], bills: [], payments: [], tied: [], told: [] };
  const giveWay = givingWay();
  for (const line of lines) {
    await giveWay();
    const isCustomer = line.party_type === 'customer';
    // Receivables grow with positive cents and payables with negative ones. A customer line of 500
    // and a vendor line of -500 are debts; a customer line of -500 lowers a debt, and a vendor
    // line of 500 is skipped below.
    const isDebt = isCustomer === line.cents > 0;
    if (!isCustomer && !isDebt) continue;
    const isJournal = isJournalType(line.type);
    // Journal lines never ask the lists. For the rest a listed document wins over building one,
    // which keeps a document from being made twice. An unlisted 'Invoice' line without builds is
    // passed over, while a 'Credit Memo' that lowers a receivable becomes a payment even without
    // payments.
    const documentId = isJournal ? null : listed.take(line);
    if (documentId !== null) plan.tied.push({ line, documentId });
    // Refunds and the like are in no list of documents.
    else if (isDebt && (isJournal || builds || (payments && groupOf(line.type) === null)))
      plan[isCustomer ? 'invoices' : 'bills'].push(line);
    else if (!isDebt && (payments || isCustomerCreditType(line.type))) plan.payments.push(line);
    else continue;
    // Journal lines are left out because each becomes a document from the line alone, without
    // items from its entry.
    if (!isJournal) plan.told.push(line);
  }
  return plan;
}

async function writeDocuments(
  client: Transaction,
  companyId: number,
  plan: Plan,
  parts: ReadonlyMap<number, readonly EntryPart[]>,
  accounts: DocumentAccounts,
) {
  // Numbers already used are read for invoices and payments. Bills have no such set, so two bills
  // may carry the same number.
  const numbers = await readTakenNumbers(client, companyId, 'invoices', 'invoice_number');
  const paymentNumbers = await readTakenNumbers(client, companyId, 'customer_payments', 'payment_number');
  const partsOf = (line: ControlLine) => parts.get(line.transaction_id) ?? [];
  const invoices = plan.invoices.map((line) => {
    const told = groupOf(line.type) === 'invoices' ? toldInvoice(line, partsOf(line), accounts) : null;
    // An empty number counts as missing: an invoice of entry 812 without one asks for "QB-812".
    // Where the entry could not be told as an invoice, the number is made from the line instead.
    const wanted = told ? line.number || `QB-${line.transaction_id}` : chargeNumber(line.id);
    const number = freeNumber(numbers, wanted);
    // Null stands for the system receivable account; any other account is kept on the invoice.
    const receivableId = line.account_id === accounts.receivable ? null : line.account_id;
    return { line, document: { ...documentOf(line, told, number), receivableId } };
  });
  // The ids are matched to the documents by position from here on, so they must come back in the
  // order the documents were given. The same holds for bills and payments.
  const invoiceIds = await insertInvoices(client, companyId, documentsOf(invoices));
  const bills = plan.bills.map((line) => {
    const told = groupOf(line.type) === 'bills' ? toldBill(line, partsOf(line), accounts) : null;
    // The type decides here, not whether the entry could be told, so a bill keeps its own number
    // even when told is null.
    const number = groupOf(line.type) === 'bills' ? line.number || `QB-${line.transaction_id}` : chargeNumber(line.id);
    return { line, document: documentOf(line, told, number) };
  });
  const billIds = await insertBills(client, companyId, documentsOf(bills));
  const payments = plan.payments.map((line) =>
    paymentOf(line, partsOf(line), accounts, freeNumber(paymentNumbers, `QBP-${line.id}`)),
  );
  const paymentIds = await insertPayments(client, companyId, payments);

  // Entries can be handed over only now, since the ids of their documents did not exist before the
  // inserts.
  await giveEntries(client, 'invoice', [...ownedBy(invoices, invoiceIds), ...costsOf(invoices, invoiceIds)]);
  await giveEntries(client, 'bill', ownedBy(bills, billIds));
  await giveEntries(
    client,
    'payment',
    payments.flatMap(({ transactionId }, place) =>
      transactionId === null ? [] : [{ transactionId, id: paymentIds[place]!, number: null }],
    ),
  );
  await renameEntries(client, invoices);
  const itemsOf = (written: readonly { document: NewDocument }[]) =>
    written.reduce((sum, { document }) => sum + document.items.length, 0);
  return {
    invoices: invoices.length,
    invoiceItems: itemsOf(invoices),
    invoicePayments: payments.length,
    bills: bills.length,
    billItems: itemsOf(bills),
  };
}

interface Written {
  line: ControlLine;
  document: NewDocument;
}

const documentsOf = (written: readonly Written[]) => written.map(({ document }) => document);

export function chargeNotes(memo: string | null, lineId: number): string {
  const told = memo?.trim() ? `${memo.trim()} ` : '';
  return `${told}Journal entry imported from QuickBooks [journal entry line ${lineId}]`;
}

/**
 * Exactly one of transactionId and lineId is set: a told document owns its whole entry, any other
 * hangs on its single line and explains itself in its notes. Bill lines are negative, so -12000 is
 * stored as 12000.
 */
function documentOf(line: ControlLine, told: ToldDocument | null, number: string): NewDocument {
  return {
    partyId: line.party_id,
    number,
    date: line.date,
    due: line.due,
    cents: Math.abs(line.cents),
    taxCents: told?.taxCents ?? 0,
    taxRate: told?.taxRate ?? null,
    notes: told ? null : chargeNotes(line.memo, line.id),
    items: told?.items ?? [],
    batchId: line.batch_id,
    transactionId: told ? line.transaction_id : null,
    lineId: told ? null : line.id,
  };
}

function paymentOf(
  line: ControlLine,
  parts: readonly EntryPart[],
  accounts: DocumentAccounts,
  number: string,
): NewPayment {
  // Credits are written as payments too, and their method says what kind they were. Ordinary
  // payments get no method.
  const isCredit = isCustomerCreditType(line.type);
  const deposit = depositOf(line, parts, accounts);
  // Lines planned as payments are not positive, so the sign is turned: -5000 becomes 5000. As with
  // documents, either the entry or the line is named, here depending on isAlike.
  return {
    customerId: line.party_id,
    number,
    date: line.date,
    cents: -line.cents,
    method: isCredit ? qbCreditPaymentMethod(line.type ?? '') : null,
    reference: line.number,
    memo: line.memo || line.description,
    depositId: deposit.accountId,
    batchId: line.batch_id,
    transactionId: deposit.isAlike ? line.transaction_id : null,
    lineId: deposit.isAlike ? null : line.id,
  };
}

/**
 * The place counts skipped documents too, which keeps ids aligned: with ids 4, 5 and 6 and no
 * entry on the second document, the pairs use 4 and 6.
 */
const ownedBy = (written: readonly Written[], ids: readonly number[]) =>
  written.flatMap(({ document: { transactionId, number } }, place) =>
    transactionId === null ? [] : [{ transactionId, id: ids[place]!, number }],
  );

/** What the goods of an invoice cost stands in an entry beside its own, and goes with it. */
const costsOf = (written: readonly Written[], ids: readonly number[]) =>
  written.flatMap(({ line: { cost_transaction_id: transactionId }, document }, place) =>
    transactionId === null || document.transactionId === null ? [] : [{ transactionId, id: ids[place]!, number: null }],
  );

/** The number of an invoice is unique here; its entry is found by it. */
async function renameEntries(client: Transaction, invoices: readonly Written[]): Promise<void> {
  // These are invoice entries that could not be told and whose document therefore hangs on a line.
  // They are not among those ownedBy hands over with a number, so the new number is written to
  // them here.
  const renamed = invoices.filter(
    ({ line, document }) =>
      document.lineId !== null && groupOf(line.type) === 'invoices' && document.number !== line.number,
  );
  await client.query(
    `UPDATE transactions SET reference_number = left(given.number, 100)
     FROM unnest($1::integer[], $2::text[]) AS given (id, number) WHERE transactions.id = given.id`,
    [renamed.map(({ line }) => line.transaction_id), renamed.map(({ document }) => document.number)],
  );
}

async function readTakenNumbers(
  client: Transaction,
  companyId: number,
  table: 'invoices' | 'customer_payments',
  column: 'invoice_number' | 'payment_number',
): Promise<Set<string>> {
  // All numbers of the company are read, not just imported ones, because new numbers must not meet
  // those either.
  const { rows } = await client.query<{ number: string }>(
    `SELECT ${column} AS number FROM ${table} WHERE company_id = $1`,
    [companyId],
  );
  return new Set(rows.map((row) => row.number));
}

/**
 * The other product lets numbers repeat: the second 1001 becomes "1001 (2)". Numbers that name a line may be taken too, where the
 * books have moved since and their lines have other ids.
 */
function freeNumber(taken: Set<string>, wanted: string): string {
  // The count goes up until a number is free: with "1001" and "1001 (2)" taken, the result is
  // "1001 (3)".
  let number = wanted;
  for (let count = 2; taken.has(number); count++) number = `${wanted} (${count})`;
  // The set is changed in place, so the next document of the same run sees this number as taken
  // before anything is inserted.
  taken.add(number);
  return number;
}
