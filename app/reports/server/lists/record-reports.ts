// Reports that list records instead of summing accounts: the chart of accounts, and what happened with customers and vendors.

import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import { parseReportBillFilters, parseReportInvoiceFilters } from '../../../ledger/server/dimensions/report-filters.ts';
import { customerKind, type PartyKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import { invoiceBalanceSql, invoiceDollarsSql } from '../../../parties/server/customers.ts';
import { findParty } from '../../../parties/server/parties.ts';
import { billBalanceSql } from '../../../parties/server/vendors.ts';
import { isPayableSql } from '../../../purchases/server/bills/bill-kind.ts';
import { readVendorBalance } from '../../../purchases/server/vendor-history.ts';
import { readCustomerBalance } from '../../../receivables/server/customer-history.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { sumAmounts } from '../../common/amounts.ts';
import { type ReportCall, readPeriod } from '../engine/report-scope.ts';

/**
 * Names just the fields that the code below reads; the index signature lets the other columns of
 * the query through.
 */
interface ChartAccount {
  accountId: number;
  accountType: string;
  isActive: boolean;
  [column: string]: unknown;
}

/** Balances come from the lines, not from the accounts. */
export async function chartReportHandler({ companyId }: ReportCall) {
  // The sum has no GROUP BY, so it yields a row even for an account without entries, which stays
  // listed with 0. The CASE turns the sign by type: 500 credited to an account outside the debit
  // types sums to -500 and shows as 500. An account whose is_active is null counts as active.
  const { rows: accounts } = await database.query<ChartAccount>(
    `SELECT id AS "accountId", account_number AS "accountNumber", account_name AS "accountName", account_type AS "accountType",
       account_subtype AS "accountSubtype", description, COALESCE(is_bank_account, FALSE) AS "isBankAccount",
       is_active IS NOT FALSE AS "isActive", parent_account_id AS "parentAccountId",
       (CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN amount ELSE -amount END)::float8 AS "currentBalance"
     FROM accounts CROSS JOIN LATERAL (
       SELECT COALESCE(sum(debit - credit), 0) AS amount FROM transaction_entries WHERE account_id = accounts.id
     ) line
     WHERE company_id = $1 ORDER BY account_number NULLS LAST, account_name, id`,
    [companyId],
  );
  const activeAccounts = accounts.filter((account) => account.isActive).length;
  // The groups hold the same objects in the same order as the list; a type without accounts has no
  // key.
  return {
    accounts,
    accountsByType: Object.groupBy(accounts, (account) => account.accountType),
    summary: { totalAccounts: accounts.length, activeAccounts, inactiveAccounts: accounts.length - activeAccounts },
  };
}

/**
 * Starts with a comma because it is appended to the column list in listTransactions, whose outer
 * table must keep the alias entry. With max the subquery gives one value even if several invoices
 * share a transaction.
 */
const invoiceNotes = ', (SELECT max(notes) FROM invoices WHERE transaction_id = entry.id) AS notes';

export const customerTransactionsHandler = (call: ReportCall) =>
  listTransactions(call, customerKind, readCustomerBalance, invoiceNotes);
/**
 * Passes no notes, so vendor rows come without that column.
 */
export const vendorTransactionsHandler = (call: ReportCall) => listTransactions(call, vendorKind, readVendorBalance);

/** The entries that carry the party, and what is owed by now. */
async function listTransactions(
  call: ReportCall,
  kind: PartyKind,
  readBalance: (companyId: number, id: number) => Promise<{ outstanding: number }>,
  notes = '',
) {
  // The notes argument becomes part of the SQL text, not a parameter, so it must be constant text
  // from this module and never a value from the call.
  const { companyId, query } = call;
  const { entityType, word } = kind;
  // The parameter's name is built from the kind, and it is checked before anything is read from
  // the database.
  if (!query[`${entityType}Id`]) throw badRequest(`${word} ID is required`);
  const { from, to } = readPeriod(call);
  const id = readId(query[`${entityType}Id`]) ?? 0;
  const party = await findParty(database, kind, companyId, id);
  // Takes no period: the balance is the present one, whatever dates were asked for, and need not
  // agree with the transactions listed.
  const { outstanding: balance } = await readBalance(companyId, id);
  // DISTINCT names an account once even if several lines of the entry use it. Both ends of the
  // period are included, and the newest entry comes first.
  const { rows } = await database.query<{ total_amount: number }>(
    `SELECT id, transaction_date, description, reference_number AS reference, transaction_type, total_amount::float8 AS total_amount,
       (SELECT string_agg(DISTINCT account_name, ', ') FROM transaction_entries line JOIN accounts ON accounts.id = account_id
        WHERE line.transaction_id = entry.id) AS accounts_involved ${notes}
     FROM transactions entry
     WHERE company_id = $1 AND entity_type = $2 AND entity_id = $3 AND transaction_date BETWEEN $4 AND $5
     ORDER BY transaction_date DESC, id DESC`,
    [companyId, entityType, id, from, to],
  );
  // A plain sum of the listed amounts, not what is owed; that is the balance above.
  const totalAmount = sumAmounts(rows.map((row) => row.total_amount));
  // The party stands under its own kind's name. The balance follows the spread, so it replaces a
  // field of that name in the party.
  return {
    [entityType]: { ...party, balance },
    dateFrom: from,
    dateTo: to,
    transactions: rows,
    summary: { transactionCount: rows.length, totalAmount },
  };
}

/**
 * The columns that are added up below; names and contact details go through from the query as they
 * are.
 */
interface CustomerSales {
  totalSales: number;
  totalPaid: number;
  totalOutstanding: number;
  invoiceCount: number;
}

/** In US dollars. Drafts and void invoices are no sales. */
export async function salesByCustomerHandler(call: ReportCall) {
  const { from, to } = readPeriod(call);
  // The filter's placeholders begin at $4, because company, from and to take the first three.
  // Another parameter before them means raising this number too.
  const filter = parseReportInvoiceFilters(call, 'invoices', 4);
  // Invoices are summed per customer before the join, so customers without a counted invoice in
  // the period do not appear. The inner join also drops inactive customers and invoices without a
  // customer, from the totals as well. Paid is whatever is no longer open: 1000 sold with a
  // balance of 300 gives 700.
  const { rows: customers } = await database.query<CustomerSales>(
    `SELECT customer.id AS "customerId", customer_name AS "customerName", email, phone, city, state,
       count::integer AS "invoiceCount", total::float8 AS "totalSales", (total - balance)::float8 AS "totalPaid",
       balance::float8 AS "totalOutstanding"
     FROM (
       SELECT customer_id, count(*) AS count, sum(${invoiceDollarsSql}) AS total, sum(${invoiceBalanceSql}) AS balance
       FROM invoices
       WHERE company_id = $1 AND invoice_date BETWEEN $2 AND $3 AND ${isOwedSql()} ${filter.sql} GROUP BY customer_id
     ) sold JOIN customers customer ON customer.id = customer_id AND customer.is_active IS NOT FALSE
     ORDER BY total DESC, customer_name`,
    [call.companyId, from, to, ...filter.params],
  );
  // Plain addition works because the SQL casts the count to integer; PostgreSQL counts in bigint,
  // which node-postgres returns as text by default, and + would then join strings.
  const invoiceCount = customers.reduce((sum, customer) => sum + customer.invoiceCount, 0);
  // All totals are added from the listed rows, so they cover just the customers shown.
  return {
    dateFrom: from,
    dateTo: to,
    customers,
    totals: {
      totalSales: sumAmounts(customers.map((customer) => customer.totalSales)),
      totalPaid: sumAmounts(customers.map((customer) => customer.totalPaid)),
      totalOutstanding: sumAmounts(customers.map((customer) => customer.totalOutstanding)),
      invoiceCount,
    },
    summary: { totalCustomers: customers.length, totalInvoices: invoiceCount },
  };
}

interface VendorExpenses {
  totalExpenses: number;
  totalPaid: number;
  totalOutstanding: number;
  billCount: number;
}

/** The same for bills. */
export async function expensesByVendorHandler(call: ReportCall) {
  const { from, to } = readPeriod(call);
  // Starts at $4 for the same reason as with invoices: its params follow the three fixed ones.
  const filter = parseReportBillFilters(call, 'bills', 4);
  // Paid bills are admitted by status beside the payable ones. The parentheses matter: AND binds
  // tighter than OR, so without them payable bills of other companies and periods would get in. A
  // bill without a base currency total counts with its total_amount. Inactive vendors drop out in
  // the join.
  const { rows: vendors } = await database.query<VendorExpenses>(
    `SELECT vendor.id AS "vendorId", vendor_name AS "vendorName", email, phone, city, state,
       count::integer AS "billCount", total::float8 AS "totalExpenses", (total - balance)::float8 AS "totalPaid",
       balance::float8 AS "totalOutstanding"
     FROM (
       SELECT vendor_id, count(*) AS count, sum(COALESCE(base_currency_total, total_amount)) AS total,
         sum(${billBalanceSql}) AS balance
       FROM bills
       WHERE company_id = $1 AND bill_date BETWEEN $2 AND $3 AND (status = 'paid' OR ${isPayableSql()}) ${filter.sql}
       GROUP BY vendor_id
     ) bought JOIN vendors vendor ON vendor.id = vendor_id AND vendor.is_active IS NOT FALSE
     ORDER BY total DESC, vendor_name`,
    [call.companyId, from, to, ...filter.params],
  );
  const billCount = vendors.reduce((sum, vendor) => sum + vendor.billCount, 0);
  // As with customers, the totals cover the listed vendors and nothing else.
  return {
    dateFrom: from,
    dateTo: to,
    vendors,
    totals: {
      totalExpenses: sumAmounts(vendors.map((vendor) => vendor.totalExpenses)),
      totalPaid: sumAmounts(vendors.map((vendor) => vendor.totalPaid)),
      totalOutstanding: sumAmounts(vendors.map((vendor) => vendor.totalOutstanding)),
      billCount,
    },
    summary: { totalVendors: vendors.length, totalBills: billCount },
  };
}
