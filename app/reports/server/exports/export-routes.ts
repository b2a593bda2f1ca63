// Lists and journal lines as rows, which the page writes into CSV files.

import { centsToDecimal } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import { partyNameSql } from '../../../ledger/server/transactions/journal-read.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { readReportDate, readScope } from '../engine/report-scope.ts';

/**
 * A key is both the last part of the path and the name under which the rows are answered, so
 * renaming one changes the address and the answer at once. The texts take the company as their
 * only parameter, $1. LEFT JOIN keeps invoices without a customer and bills without a vendor in
 * the list, with null for the name.
 */
const lists = {
  accounts: `SELECT account_number, account_name, account_type, description, balance, is_bank_account
    FROM accounts WHERE company_id = $1 ORDER BY account_number NULLS LAST, account_name`,
  customers: `SELECT customer_name, first_name, last_name, email, phone, address, city, state, zip, country, notes, is_active
    FROM customers WHERE company_id = $1 ORDER BY NULLIF(last_name, '') NULLS LAST, customer_name`,
  vendors: `SELECT vendor_name, email, phone, address, city, state, zip, country, notes, is_active
    FROM vendors WHERE company_id = $1 ORDER BY vendor_name`,
  employees: `SELECT employee_number, first_name, last_name, email, phone, job_title, department, employment_type, pay_type,
      pay_rate, hire_date, is_active
    FROM employees WHERE company_id = $1 ORDER BY last_name, first_name`,
  invoices: `SELECT invoice_number, invoice_date, due_date, customer_name, status, subtotal, tax_rate, tax_amount,
      discount_amount, total_amount, amount_paid, payment_terms, invoice.notes
    FROM invoices invoice LEFT JOIN customers customer ON customer.id = invoice.customer_id
    WHERE invoice.company_id = $1 ORDER BY invoice_date DESC, invoice_number`,
  bills: `SELECT bill_number, bill_date, due_date, vendor_name, status, subtotal, tax_rate, tax_amount, discount_amount,
      total_amount, amount_paid, bill.payment_terms, bill.notes
    FROM bills bill LEFT JOIN vendors vendor ON vendor.id = bill.vendor_id
    WHERE bill.company_id = $1 ORDER BY bill_date DESC, bill_number`,
};

export const exportRoutes: Route[] = [
  ...Object.entries(lists).map(
    ([name, text]): Route => ({
      method: 'GET',
      path: `/api/export/${name}`,
      // Employees come with their pay.
      ...(name === 'employees' ? { roles: ['manager', 'accountant'] } : {}),
      // The key `vendors`, for example, answers `{ success: true, vendors: [...] }`.
      handle: async ({ companyId }) => ({ success: true, [name]: (await database.query(text, [companyId])).rows }),
    }),
  ),
  { method: 'GET', path: '/api/export/transactions', handle: exportTransactions },
  { method: 'GET', path: '/api/export/trial-balance', handle: exportTrialBalance },
];

async function exportTransactions(call: CompanyCall) {
  const [from, to] = [readReportDate(call, 'startDate'), readReportDate(call, 'endDate')];
  // Both days are needed, as BETWEEN with a null finds nothing; the two days themselves belong to
  // the export.
  if (!from || !to)
    throw badRequest('Start and end dates required', { success: false, message: 'Start and end dates required' });
  // The role decides what stands for entries and lines in the query, so the text must not name
  // their tables directly.
  const journal = journalFor(call.userRole);
  // Parts of the journal view are written into the text, while company and dates go in as
  // parameters. A name on the line wins over the party of its entry. The ids behind the date keep
  // the lines of one entry together when a day has several entries.
  const { rows } = await database.query(
    `SELECT entry.transaction_date, transaction_type, entry.description, account_name, debit, credit,
       COALESCE(line.entity_name, ${partyNameSql}) AS entity_name
     FROM ${journal.entries} entry JOIN ${journal.lines} line ON line.transaction_id = entry.id
     JOIN accounts account ON account.id = line.account_id
     WHERE entry.company_id = $1 AND entry.transaction_date BETWEEN $2 AND $3
     ORDER BY entry.transaction_date, entry.id, line.id`,
    [call.companyId, from, to],
  );
  return { success: true, transactions: rows };
}

async function exportTrialBalance(call: CompanyCall) {
  const { companyId, query } = call;
  // Without a date the sums run to a day so far off that entries dated ahead count too.
  const to = readReportDate(call, 'asOfDate') ?? '9999-12-30';
  // Only the company is handed on, with an empty query, so filter parameters of the call don't
  // narrow the sums.
  const scope = readScope({ companyId, query: {}, body: undefined }, 'accrual');
  const sums = await sumAccounts(database, scope, { spans: [{ from: null, to }], accounts: 'all' });
  const accounts = await readReportAccounts(database, companyId);
  const trialBalance = accounts.flatMap(({ id, accountNumber, accountName, accountType }) => {
    // One span was asked for, so its sum is at index 0. An account without a sum counts as 0 and
    // is left out, like one whose debits and credits have evened out.
    const cents = sums.get(id)?.[0] ?? 0;
    if (cents === 0) return [];
    const amount = centsToDecimal(Math.abs(cents));
    const names = { account_number: accountNumber, account_name: accountName, account_type: accountType };
    // The sign picks the column: 12345 cents are a debit of 123.45, and -12345 cents a credit of
    // 123.45, with the other column left empty.
    return [{ ...names, debit: cents > 0 ? amount : '', credit: cents > 0 ? '' : amount }];
  });
  // The date goes back as it was asked for, not as the far day used for the sums; when it was
  // absent, it drops out of the JSON.
  return { success: true, trialBalance, asOfDate: query.asOfDate };
}
