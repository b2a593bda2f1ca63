// What customers and vendors are owed: open invoices and bills, and both by age. Today's are what is open by now; under a
// past date stands what was open then, so that papers of a year's end agree with its balance sheet whenever they are made.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { parseReportBillFilters, parseReportInvoiceFilters } from '../../../ledger/server/dimensions/report-filters.ts';
import { invoiceBalanceSql, invoiceDollarsSql } from '../../../parties/server/customers.ts';
import { isEntryOfNoDocumentSql, isLineOfNoDocumentSql } from '../../../parties/server/line-documents.ts';
import { unappliedVendorPaymentsAllSql } from '../../../parties/server/unapplied-payments.ts';
import { billBalanceSql } from '../../../parties/server/vendors.ts';
import { isPayableSql } from '../../../purchases/server/bills/bill-kind.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { sumAmounts } from '../../common/amounts.ts';
import {
  type AgedBill,
  type AgedInvoice,
  type Aging,
  type AgingBucket,
  agingBuckets,
  bucketOf,
  type OpenBill,
  type OpenInvoice,
  packAging,
} from '../../common/open-documents.ts';
import { openOnDaySql } from '../engine/cash-basis.ts';
import { type ReportCall, readReportDate } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';

/**
 * Lists of open documents are always those of the whole company. The handlers take the date from
 * the original call first, as it is lost here along with the filters.
 */
const withoutFilters = (call: ReportCall): ReportCall => ({ ...call, query: {}, body: undefined });
const dateOf = (call: ReportCall) => readReportDate(call, 'asOfDate') ?? todayLocal();

export async function openInvoicesHandler(call: ReportCall) {
  const asOfDate = dateOf(call);
  const invoices = await readOpenInvoices(database, withoutFilters(call), asOfDate);
  return { asOfDate, invoices, totals: totalsOf(invoices), summary: { totalInvoices: invoices.length } };
}

export async function openBillsHandler(call: ReportCall) {
  const asOfDate = dateOf(call);
  const bills = await readOpenBills(database, withoutFilters(call), asOfDate);
  return { asOfDate, bills, totals: totalsOf(bills), summary: { totalBills: bills.length } };
}

/**
 * Money that pays nothing yet stands beside the invoices, below 0, and so it does beside the bills: otherwise the sums
 * aren't what the ledger says.
 */
export function receivablesAgingHandler(call: ReportCall) {
  return answerAging(call, (client) => readReceivablesAging(client, call, dateOf(call)));
}

async function answerAging<Document extends object>(
  call: ReportCall,
  read: (client: Runner) => Promise<Aging<Document>>,
) {
  // An aging takes several statements whose sums are compared with each other, so all of them go
  // through the one client that is handed in here.
  const aging = await reportSnapshot(read);
  return call.query.packed === 'true' ? packAging(aging) : aging;
}

export async function readReceivablesAging(
  client: Runner,
  call: ReportCall,
  asOfDate: string,
): Promise<Aging<AgedInvoice>> {
  // Judged by the books and not by the calendar: with nothing dated after this day the present
  // state is the answer, even when the day is past.
  const isByNow = await isLatestDay(client, call.companyId, asOfDate);
  const source = openInvoices(isByNow);
  const found = await readInvoices<FoundInvoice>(client, call, asOfDate, source, agedColumns);
  const invoices = sortByAge(found);
  // Unused money and plain entries are left out under a filter. They are found for the company as
  // a whole, and the ledger's balance wouldn't fit a part of the invoices.
  if (parseReportInvoiceFilters(call).hasFilters) return age<AgedInvoice>(asOfDate, invoices);
  // The unused money must be in before the plain entries are looked for, since that step compares
  // the sum of `owed` with the ledger.
  const owed: AgedInvoice[] = [...invoices, ...(await readUnusedMoney(client, call.companyId, asOfDate))];
  const plain = await readPlainEntries(client, call.companyId, 'customer', asOfDate, owed);
  // Gives a ledger entry the shape of an invoice. The rest keeps `transactionId`, `daysOverdue`
  // and `amountDue`; a null `invoiceId` tells that there is no document.
  const entries = plain.map(({ partyId, partyName, number, date, ...entry }) => ({
    ...{ ...entry, invoiceId: null, customerId: partyId, customerName: partyName, invoiceNumber: number },
    ...{ invoiceDate: date, dueDate: null },
  }));
  return age<AgedInvoice>(asOfDate, [...owed, ...entries]);
}

/** For whoever shows only what they come to: invoices of one age are summed where they lie. */
export async function readReceivableTotals(
  client: Runner,
  companyId: number,
  asOfDate: string,
): Promise<Aging<Aged>['totals']> {
  // A bucket depends on `daysOverdue` alone, so one summed row for each day fills the same
  // buckets: three invoices of 10, 20 and 30 that are 45 days late come as a single row of 60.
  const invoices = await readInvoices<Aged>(
    client,
    { companyId, query: {}, body: undefined },
    asOfDate,
    openInvoices(await isLatestDay(client, companyId, asOfDate)),
    `"daysOverdue", round(sum("balanceDue"), 2)::float8 AS "amountDue"`,
    'GROUP BY "daysOverdue"',
  );
  // The same steps as in `readReceivablesAging`, with only the totals kept. Whoever adds a source
  // of money to one must add it to the other, or their sums part.
  const owed: Aged[] = [...invoices, ...(await readUnusedMoney(client, companyId, asOfDate))];
  return age(asOfDate, [...owed, ...(await readPlainEntries(client, companyId, 'customer', asOfDate, owed))]).totals;
}

/**
 * The oldest first. The database sends each invoice as soon as it is found, so they are sorted here: day by day, which takes a
 * fraction of the time that sorting all of them does.
 */
function sortByAge(found: readonly FoundInvoice[]): AgedInvoice[] {
  // In place: these may be tens of thousands.
  const invoices = found as (AgedInvoice & FoundInvoice)[];
  // Must happen before anything is added up: the amounts arrive as texts. It changes the rows that
  // were passed in, which only the caller above holds.
  for (const invoice of invoices) invoice.amountDue = Number(invoice.amountDue);
  // A few hundred days are sorted instead of all invoices, then each day's by id. Invoices not yet
  // due have days below 0 and so come last.
  const days = [...Map.groupBy(invoices, (invoice) => invoice.daysOverdue)];
  return days
    .sort(([one], [other]) => other - one)
    .flatMap(([, ofDay]) => ofDay.sort((one, other) => one.invoiceId - other.invoiceId));
}

export function payablesAgingHandler(call: ReportCall) {
  return answerAging(call, (client) => readPayablesAging(client, call, dateOf(call)));
}

export async function readPayablesAging(client: Runner, call: ReportCall, asOfDate: string): Promise<Aging<AgedBill>> {
  // Handed on to `readOpenBills` because its own default goes by today's date. The aging goes by
  // the last day in the books, so checks dated ahead are taken into account.
  const isByNow = await isLatestDay(client, call.companyId, asOfDate);
  const open = await readOpenBills(client, call, asOfDate, isByNow);
  const bills = open.map(
    ({ billId, vendorId, vendorName, billNumber, billDate, dueDate, daysOverdue, balanceDue }) => ({
      ...{ billId, transactionId: null, vendorId, vendorName, billNumber, billDate, dueDate, daysOverdue },
      amountDue: balanceDue,
    }),
  );
  // As with receivables, a filter leaves the bills alone, without payments and plain entries.
  if (parseReportBillFilters(call).hasFilters) return age<AgedBill>(asOfDate, bills);
  const owed: AgedBill[] = [...bills, ...(await readUnappliedPayments(client, call.companyId, asOfDate))];
  const plain = await readPlainEntries(client, call.companyId, 'vendor', asOfDate, owed);
  const entries = plain.map(({ partyId, partyName, number, date, ...entry }) => ({
    ...{ ...entry, billId: null, vendorId: partyId, vendorName: partyName, billNumber: number },
    ...{ billDate: date, dueDate: null },
  }));
  return age<AgedBill>(asOfDate, [...owed, ...entries]);
}

/** Nothing is dated later, so what is open by now was open then: that is read quickest. Checks may be dated ahead. */
async function isLatestDay(client: Runner, companyId: number, day: string): Promise<boolean> {
  // Selects no columns, as only the number of rows matters, and stops at the first. A check dated
  // next week makes today an earlier day of the books, which is then worked out like any past day.
  const { rowCount } = await client.query(
    'SELECT FROM transactions WHERE company_id = $1 AND transaction_date > $2 LIMIT 1',
    [companyId, day],
  );
  return rowCount === 0;
}

/**
 * Names from the inner statement of `readInvoices` and columns of the customer; they work only
 * inside that statement.
 */
const openColumns = `"invoiceId", "invoiceNumber", "invoiceDate", "dueDate", "totalAmount", "amountPaid",
  "balanceDue"::float8 AS "balanceDue", "daysOverdue", "customerId", customer_name AS "customerName"`;

/** The amount comes as a text: the database would take longer to make numbers of so many. */
type FoundInvoice = Omit<AgedInvoice, 'amountDue' | 'invoiceId'> & { invoiceId: number; amountDue: string | number };

/**
 * The balance isn't cast to a number here as it is above, so these rows must go through
 * `sortByAge` before they are summed.
 */
const agedColumns = `"invoiceId", "customerId", customer_name AS "customerName", "invoiceNumber", "invoiceDate", "dueDate",
  "daysOverdue", "balanceDue" AS "amountDue"`;

/** Today's are those that nobody has paid by now, whatever day their payment bears. */
export const readOpenInvoices = (client: Runner, call: ReportCall, asOfDate: string): Promise<OpenInvoice[]> =>
  readInvoices(
    client,
    call,
    asOfDate,
    openInvoices(asOfDate >= todayLocal()),
    `${openColumns}, email AS "customerEmail", phone AS "customerPhone"`,
    'ORDER BY "dueDate", "customerName", "invoiceId"',
  );

/**
 * Nothing checks this against the database: the columns in `readOwedInvoices` must be changed
 * along with it.
 */
export type OwedInvoice = Pick<
  OpenInvoice,
  'invoiceId' | 'invoiceNumber' | 'invoiceDate' | 'dueDate' | 'customerId' | 'customerName' | 'balanceDue'
>;

/** The same for whoever goes through all of them: tens of thousands take long to sort by name. */
export const readOwedInvoices = (client: Runner, companyId: number, asOfDate: string): Promise<OwedInvoice[]> =>
  readInvoices(
    client,
    { companyId, query: {}, body: undefined },
    asOfDate,
    openInvoices(asOfDate >= todayLocal()),
    `"invoiceId", "invoiceNumber", "invoiceDate", "dueDate", "customerId", customer_name AS "customerName",
     "balanceDue"::float8 AS "balanceDue"`,
    'ORDER BY "invoiceId"',
  );

/**
 * Invoices with the same date and due date as one row; those without a due date are grouped
 * together for each invoice date.
 */
export interface OwedOnDay {
  invoiceDate: string;
  dueDate: string | null;
  count: number;
  /**
   * The sum over all `count` invoices, in US dollars.
   */
  balanceDue: number;
}

/** For whoever needs only their sums: those of the same days as one. */
export const readOwedByDay = (client: Runner, companyId: number, asOfDate: string): Promise<OwedOnDay[]> =>
  readInvoices(
    client,
    { companyId, query: {}, body: undefined },
    asOfDate,
    openInvoices(asOfDate >= todayLocal()),
    '"invoiceDate", "dueDate", count(*)::integer AS count, sum("balanceDue")::float8 AS "balanceDue"',
    'GROUP BY "invoiceDate", "dueDate"',
  );

/** Those longest overdue, each with the number and the sum of all that are. */
export const readOverdueInvoices = (
  client: Runner,
  call: ReportCall,
  limit: number,
): Promise<(OpenInvoice & { count: number; sum: number })[]> =>
  readInvoices(
    client,
    call,
    todayLocal(),
    openInvoices(true),
    `${openColumns}, (count(*) OVER ())::integer AS count, (sum("balanceDue") OVER ())::float8 AS sum`,
    `WHERE "daysOverdue" > 0 ORDER BY "dueDate", "invoiceId" LIMIT ${Number(limit)}`,
  );

/** What customers are late with: one row for each name, beginning with the one who has been so for longest. */
export const readOverdueByCustomer = (
  client: Runner,
  call: ReportCall,
): Promise<{ customerName: string | null; count: number; balanceDue: number }[]> =>
  readInvoices(
    client,
    call,
    todayLocal(),
    openInvoices(true),
    'customer_name AS "customerName", count(*)::integer AS count, round(sum("balanceDue"), 2)::float8 AS "balanceDue"',
    'WHERE "daysOverdue" > 0 GROUP BY customer_name ORDER BY min("dueDate"), customer_name',
  );

/**
 * Where the documents that are open are found, by now or at the end of the day $2. One that was paid again after a refund of a
 * later day had got too much by then, and is told with that.
 */
interface OpenDocuments {
  /** Stands in front of the statement. */
  since: string;
  /**
   * What the documents are selected from: the table itself, or a name that `since` has to supply.
   * It gets the table's name as its alias, so that conditions can be written the same way for
   * both.
   */
  documents: string;
  /**
   * A condition on the columns of `documents`, joined to the others with AND; one with an OR
   * therefore needs its own brackets.
   */
  isOpen: string;
  /** In US dollars. */
  balance: string;
}

/**
 * By now, more than a cent must be unpaid, in the invoice's own currency: 100.00 with 99.99 paid
 * is settled. For an earlier day, what was paid since is added back: 200 with 50 paid later has a
 * balance of 150 + 50 = 200. Status "paid" excludes an invoice there only if it still has an
 * amount open; one really paid may have been open then. `abs` keeps those that had got too much,
 * with a balance below 0.
 */
const openInvoices = (isByNow: boolean): OpenDocuments =>
  isByNow
    ? {
        since: '',
        documents: 'invoices',
        isOpen: "total_amount > amount_paid AND total_amount - amount_paid > 0.01 AND status <> 'paid'",
        balance: invoiceBalanceSql,
      }
    : {
        ...openOnDaySql('invoice', '$2::date'),
        isOpen: "abs(unpaid) > 0.01 AND (status <> 'paid' OR total_amount - amount_paid <= 0.01)",
        balance: `(${invoiceBalanceSql} + paid_since)`,
      };

/**
 * Bills follow the same pattern, with `isPayableSql` deciding which kinds count. For an earlier
 * day "paid" is let in besides, because a bill that is paid now may have been open then; `unpaid`
 * decides whether it was.
 */
const openBills = (isByNow: boolean): OpenDocuments =>
  isByNow
    ? {
        since: '',
        documents: 'bills',
        isOpen: `total_amount - amount_paid > 0.01 AND ${isPayableSql()}`,
        balance: billBalanceSql,
      }
    : {
        ...openOnDaySql('bill', '$2::date'),
        isOpen: `abs(unpaid) > 0.01 AND (status = 'paid' OR ${isPayableSql()})`,
        balance: `(${billBalanceSql} + paid_since)`,
      };

/** There may be tens of thousands, and each column takes its time. */
async function readInvoices<Invoice extends object>(
  client: Runner,
  call: ReportCall,
  asOfDate: string,
  { since, documents, isOpen, balance }: OpenDocuments,
  columns: string,
  order = '',
): Promise<Invoice[]> {
  // The filter numbers its parameters from $3, as $1 is the company and $2 the day. Another
  // parameter in front would have to move this number, too.
  const filter = parseReportInvoiceFilters(call, 'invoices', 3);
  // The inner statement gives the columns the names that `columns` and `order` use. Days overdue
  // count from the due date, or from the invoice's date if it has none, and are below 0 before
  // that. What was paid is the dollar total less the balance, so the two always add up. The
  // customer is joined on the left, so that an invoice without one isn't lost. `columns` and
  // `order` become part of the statement and must never hold a caller's text.
  const { rows } = await client.query<Invoice>(
    `${since} SELECT ${columns}
     FROM (
       SELECT id AS "invoiceId", invoice_number AS "invoiceNumber", invoice_date AS "invoiceDate", due_date AS "dueDate",
         ${invoiceDollarsSql}::float8 AS "totalAmount", (${invoiceDollarsSql} - ${balance})::float8 AS "amountPaid",
         ${balance} AS "balanceDue", $2::date - COALESCE(due_date, invoice_date) AS "daysOverdue",
         customer_id AS "customerId"
       FROM ${documents} invoices
       WHERE company_id = $1 AND invoice_date <= $2 AND ${isOpen} AND ${isOwedSql()} ${filter.sql}
     ) open LEFT JOIN customers ON customers.id = open."customerId" AND customers.company_id = $1
     ${order}`,
    [call.companyId, asOfDate, ...filter.params],
  );
  return rows;
}

export async function readOpenBills(
  client: Runner,
  call: ReportCall,
  asOfDate: string,
  isByNow = asOfDate >= todayLocal(),
): Promise<OpenBill[]> {
  const filter = parseReportBillFilters(call, 'bills', 3);
  // All four pieces have to come from the same choice: the balance for an earlier day uses a
  // column that the plain table isn't asked for.
  const { since, documents, isOpen, balance } = openBills(isByNow);
  // A bill without a total in dollars is converted, with a missing rate or one of 0 taken as 1: 8
  // at a rate of 0.8 gives 10.00. What was paid is again the total less the balance.
  const { rows } = await client.query<OpenBill>(
    `${since} SELECT "billId", "billNumber", "billDate", "dueDate", total::float8 AS "totalAmount", (total - balance)::float8 AS "amountPaid",
       balance::float8 AS "balanceDue", "daysOverdue", "vendorId", vendor_name AS "vendorName", email AS "vendorEmail",
       phone AS "vendorPhone"
     FROM (
       SELECT id AS "billId", bill_number AS "billNumber", bill_date AS "billDate", due_date AS "dueDate",
         COALESCE(base_currency_total, round(total_amount / COALESCE(NULLIF(exchange_rate, 0), 1), 2)) AS total,
         ${balance} AS balance, $2::date - COALESCE(due_date, bill_date) AS "daysOverdue", vendor_id AS "vendorId"
       FROM ${documents} bills
       WHERE company_id = $1 AND bill_date <= $2 AND ${isOpen} ${filter.sql}
     ) open LEFT JOIN vendors ON vendors.id = open."vendorId" AND vendors.company_id = $1
     ORDER BY "dueDate", "vendorName", "billId"`,
    [call.companyId, asOfDate, ...filter.params],
  );
  return rows;
}

/** What customers have paid or were credited, and no invoice of that day or before has used. */
async function readUnusedMoney(client: Runner, companyId: number, asOfDate: string): Promise<AgedInvoice[]> {
  // Starts from what is unused by now and adds back what was used only later: amounts applied to
  // invoices dated after the day, and refunds after it. A payment of 100 on 30 December with 60 on
  // an invoice of January and 40 unused stands at -100 on 31 December. UNION ALL matters, as two
  // equal amounts of one payment must both count. Voided payments and credits drop out when their
  // details are looked up. With 0 days overdue all of it counts as of age 0.
  const { rows } = await client.query<AgedInvoice>(
    `WITH unused AS (
       SELECT 'payment' AS type, id, unapplied_amount AS amount FROM customer_payments
       WHERE company_id = $1 AND unapplied_amount > 0
       UNION ALL
       SELECT 'credit', id, remaining_balance FROM customer_credits WHERE company_id = $1 AND remaining_balance > 0
       UNION ALL
       SELECT 'payment', payment_id, application.base_currency_amount
       FROM customer_payment_applications application JOIN invoices invoice ON invoice.id = invoice_id
       -- Most of what is paid on later invoices was paid later, too.
       JOIN customer_payments payment ON payment.id = payment_id AND payment.company_id = $1 AND payment_date <= $2
       WHERE application.company_id = $1 AND invoice.company_id = $1 AND NOT is_reversed AND invoice_date > $2
       UNION ALL
       SELECT 'credit', credit_id, application.base_currency_amount
       FROM customer_credit_applications application JOIN invoices invoice ON invoice.id = invoice_id
       WHERE application.company_id = $1 AND invoice.company_id = $1 AND NOT is_reversed AND invoice_date > $2
       UNION ALL
       SELECT CASE WHEN credit_id IS NULL THEN 'payment' ELSE 'credit' END, COALESCE(credit_id, payment_id), refund_amount
       FROM customer_refunds WHERE company_id = $1 AND refund_date > $2
     )
     SELECT NULL AS "invoiceId", money.transaction_id AS "transactionId", customer_id AS "customerId",
       customer_name AS "customerName", number AS "invoiceNumber", date AS "invoiceDate", NULL AS "dueDate",
       0 AS "daysOverdue", -unused::float8 AS "amountDue"
     FROM (SELECT type, id, sum(amount) AS unused FROM unused GROUP BY type, id) part
     CROSS JOIN LATERAL (
       SELECT transaction_id, customer_id, 'Unapplied payment ' || payment_number AS number, payment_date AS date
       FROM customer_payments WHERE type = 'payment' AND id = part.id AND voided_at IS NULL
       UNION ALL
       SELECT transaction_id, customer_id, 'Unapplied credit ' || credit_number, credit_date
       FROM customer_credits WHERE type = 'credit' AND id = part.id AND status IS DISTINCT FROM 'voided'
     ) money LEFT JOIN customers ON customers.id = customer_id
     WHERE date <= $2 ORDER BY date, number`,
    [companyId, asOfDate],
  );
  return rows;
}

/** What vendors got, and no bill has used. */
async function readUnappliedPayments(client: Runner, companyId: number, asOfDate: string): Promise<AgedBill[]> {
  // The inner statement finds what is unapplied by the day; this one names it, turns it below 0
  // and gives it 0 days. The outer text doesn't use $1, the company, itself.
  const { rows } = await client.query<AgedBill>(
    `SELECT NULL AS "billId", transaction_id AS "transactionId", vendor_id AS "vendorId", vendor_name AS "vendorName",
       concat_ws(' ', CASE transaction_type WHEN 'Vendor Credit' THEN 'Unapplied credit' ELSE 'Unapplied payment' END,
         reference_number) AS "billNumber", transaction_date AS "billDate", NULL AS "dueDate",
       0 AS "daysOverdue", -unapplied::float8 AS "amountDue"
     FROM (${unappliedVendorPaymentsAllSql('$2::date')}) payment JOIN vendors ON vendors.id = vendor_id
     ORDER BY transaction_date, transaction_id`,
    [companyId, asOfDate],
  );
  return rows;
}

/**
 * An entry's share for one party. The amount is positive for what is owed, by a customer or to a
 * vendor, and negative for what lowers it.
 */
interface PlainEntry {
  transactionId: number;
  /**
   * null when neither the line nor the entry names a party of the kind asked for.
   */
  partyId: number | null;
  partyName: string | null;
  number: string;
  date: string;
  /**
   * 0 for amounts below 0: a credit has no age.
   */
  daysOverdue: number;
  amountDue: number;
}

/**
 * Opening balances, bad debts and corrections that people entered on receivables or payables without a document. Most books
 * have none: they are looked for where the documents don't come to what the ledger says.
 */
async function readPlainEntries(
  client: Runner,
  companyId: number,
  party: 'customer' | 'vendor',
  asOfDate: string,
  owed: readonly Aged[],
): Promise<PlainEntry[]> {
  // Turns the sign in both statements below: payables grow with credits, receivables with debits.
  const isVendor = party === 'vendor';
  // For receivables of 500 by now and an invoice of 120 dated after the day, the statement below
  // gives 380.
  const accountType = isVendor ? 'Accounts Payable' : 'Accounts Receivable';
  // What the accounts hold by now, less what has moved since: mostly little.
  const { rows: ledger } = await client.query<{ balance: number }>(
    `SELECT COALESCE(sum(balance - COALESCE((
       SELECT sum(CASE WHEN $4 THEN credit - debit ELSE debit - credit END) FROM transaction_entries
       WHERE account_id = account.id AND transaction_date > $3
     ), 0)), 0)::float8 AS balance
     FROM accounts account WHERE company_id = $1 AND account_type = $2`,
    [companyId, accountType, asOfDate, isVendor],
  );
  // Equal sums mean there is nothing to explain, which saves the longer search. Any difference
  // starts it, even the cent of an invoice that counts as paid; it may then find nothing, and the
  // difference stays.
  if (ledger[0]!.balance === sumAmounts(owed.map((each) => each.amountDue))) return [];
  // The party on the line goes before that of the entry, which counts only where the line names
  // none: a vendor's line in a customer's entry has no customer. Grouping by entry and party gives
  // an entry over two customers two rows, and lines that cancel out give none. Negative amounts of
  // a known vendor are left out, as `readUnappliedPayments` has them and they would count twice.
  const { rows } = await client.query<PlainEntry>(
    `SELECT "transactionId", "partyId", COALESCE(customer_name, vendor_name) AS "partyName", number, date,
       CASE WHEN amount > 0 THEN $3::date - date ELSE 0 END AS "daysOverdue", amount::float8 AS "amountDue"
     FROM (
       SELECT entry.id AS "transactionId", entry.transaction_date AS date, of_party.id AS "partyId",
         concat_ws(' ', COALESCE(NULLIF(transaction_type, ''), 'Entry'), reference_number) AS number,
         sum(CASE WHEN $5 THEN credit - debit ELSE debit - credit END) AS amount
       FROM accounts account JOIN transaction_entries line ON line.account_id = account.id
       JOIN transactions entry ON entry.id = line.transaction_id
       CROSS JOIN LATERAL (
         SELECT CASE $4 WHEN line.entity_type THEN line.entity_id
           WHEN entry.entity_type THEN CASE WHEN line.entity_type IS NULL THEN entry.entity_id END END AS id
       ) of_party
       WHERE account.company_id = $1 AND account_type = $2 AND line.transaction_date <= $3
         AND is_voided IS NOT TRUE
         -- An imported journal entry may pay a bill and hold other things besides.
         AND (owner_type IS NULL AND ${isEntryOfNoDocumentSql()} OR owner_type = 'bill payment' AND entry.import_batch_id IS NOT NULL)
         AND ${isLineOfNoDocumentSql()}
       GROUP BY entry.id, of_party.id
     ) entry
     LEFT JOIN customers ON customers.id = "partyId" AND NOT $5
     LEFT JOIN vendors ON vendors.id = "partyId" AND $5
     -- What a vendor got stands among the unapplied payments.
     WHERE amount > 0 OR amount < 0 AND NOT ($5 AND "partyId" IS NOT NULL)
     ORDER BY date, "transactionId"`,
    [companyId, accountType, asOfDate, party, isVendor],
  );
  return rows;
}

/**
 * All that the buckets need, so that single documents and rows summed by day can go the same way.
 */
interface Aged {
  daysOverdue: number;
  amountDue: number;
}

/**
 * Sorts rows into buckets in the order they come, so whatever order the list should have must be
 * made before.
 */
function age<Document extends Aged>(asOfDate: string, documents: readonly Document[]): Aging<Document> {
  // Made from the known keys and not from the rows, so a bucket without documents is still there,
  // as an empty list.
  const buckets = Object.fromEntries(Object.keys(agingBuckets).map((key) => [key, [] as Document[]]));
  for (const document of documents) buckets[bucketOf(document.daysOverdue)]!.push(document);
  const totals = Object.entries(buckets).map(
    ([key, list]) => [key, sumAmounts(list.map((each) => each.amountDue))] as const,
  );
  // The total is the sum of the buckets' totals, so the figures shown agree with one another.
  return {
    asOfDate,
    agingBuckets: buckets as Record<AgingBucket, Document[]>,
    totals: {
      ...(Object.fromEntries(totals) as Record<AgingBucket, number>),
      total: sumAmounts(totals.map(([, total]) => total)),
    },
  };
}

/**
 * Asks only for the three amounts, which invoices and bills have in common.
 */
function totalsOf(documents: readonly { totalAmount: number; amountPaid: number; balanceDue: number }[]) {
  return {
    totalAmount: sumAmounts(documents.map((each) => each.totalAmount)),
    totalPaid: sumAmounts(documents.map((each) => each.amountPaid)),
    totalDue: sumAmounts(documents.map((each) => each.balanceDue)),
  };
}
