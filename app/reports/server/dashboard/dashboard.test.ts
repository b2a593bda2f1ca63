/*
 * Follows one small firm from its bookings to the figures and notices of its dashboard. The test
 * writes entries through the journal, and invoices, bills, subscriptions and templates straight
 * into the tables, then asks the routes for the result. Dates are counted from today, so the ages
 * and months come out the same whenever it runs. The steps share one company and depend on their
 * order: the figures are checked first, then more rows are added for the notices, and at last the
 * subscriptions end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import type { Dashboard, Insight } from '../../common/dashboard.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany('Lovelace Bakery');
const { companyId, accounts } = await openBooks(books.companyId);
const today = todayLocal();
/**
 * Counting months from the first day avoids months that lack a 30th or 31st.
 */
const thisMonth = `${today.slice(0, 8)}01`;
/**
 * Books one amount on both sides, so an entry always balances; the account named first is debited.
 */
const book = (date: string, debit: AccountName, credit: AccountName, amount: number) =>
  createTransaction(companyId, null, { transaction_date: date }, [
    { account_id: accounts[debit], debit: amount },
    { account_id: accounts[credit], credit: amount },
  ]);

test('the dashboard says how the firm stands, and what needs somebody', async () => {
  // Checking ends at 10,000 - 3 × 300 - 2400 + 600 = 7300. Travel costs 300 in three months and
  // 2400 in the last one, which is the jump that the notices must find.
  await book(addMonths(thisMonth, -6), 'Checking', 'Equity', 10_000);
  for (const back of [4, 3, 2]) await book(addMonths(thisMonth, -back), 'Travel', 'Checking', 300);
  await book(addMonths(thisMonth, -1), 'Travel', 'Checking', 2400);
  await book(addMonths(thisMonth, -1), 'Checking', 'Sales', 600);
  const { rows } = await query(
    "INSERT INTO customers (company_id, customer_name) VALUES ($1, 'Harbour Hotel') RETURNING id",
    [companyId],
  );
  // The invoice of 80 fell due 40 days ago and belongs to the days 31 to 60; the one of 20 is due
  // in five days and counts as current.
  await query(
    `INSERT INTO invoices (company_id, customer_id, invoice_number, invoice_date, due_date, status, total_amount)
     VALUES ($1, $2, '1', $3, $3, 'sent', 80), ($1, $2, '2', $3, $4, 'sent', 20)`,
    [companyId, rows[0].id, addDays(today, -40), addDays(today, 5)],
  );
  // Due today and without a vendor, hence `vendorName: null` below. It is written to its table
  // alone, so cash stays as it is.
  await query(
    `INSERT INTO bills (company_id, bill_number, bill_date, due_date, status, total_amount) VALUES ($1, 'B1', $2, $2, 'unpaid', 50000)`,
    [companyId, today],
  );
  // A yearly price counts with a twelfth per month: 120 makes 10.
  await query(
    `INSERT INTO subscription_plans (company_id, plan_name, amount, billing_interval) VALUES ($1, 'Bread', 120, 'yearly')`,
    [companyId],
  );
  // Three active subscriptions give 30 a month and 360 a year. One of four was canceled just now,
  // which makes a churn of 25%.
  await query(
    `INSERT INTO customer_subscriptions (company_id, customer_id, subscription_plan_id, status, canceled_at, current_period_end)
     SELECT $1, $2, plan.id, status, CASE status WHEN 'canceled' THEN now() END, '2027-01-31'
     FROM subscription_plans plan, unnest(ARRAY['active', 'active', 'active', 'canceled']) AS status WHERE plan.company_id = $1`,
    [companyId, rows[0].id],
  );
  const { status, body } = await books.get('/api/dashboard');
  assert.equal(status, 200);
  const { cashHistory, months, bankAccounts, ...figures } = body as Dashboard;
  // The monthly figures are averages of the three full months before this one: 600 / 3 = 200 and
  // (300 + 300 + 2400) / 3 = 1000. The 300 of four months ago stays out. Cash then lasts 7300 /
  // 800 = 9.1 months. The bill's id is taken from the answer, as the test doesn't know it.
  assert.deepEqual(figures, {
    totalCash: 7300,
    undepositedFunds: 0,
    accountsReceivable: 100,
    receivablesByAge: { current: 20, days1_30: 0, days31_60: 80, days61_90: 0, days90Plus: 0 },
    accountsPayable: 50_000,
    nextBills: [{ billId: figures.nextBills[0]!.billId, vendorName: null, dueDate: today, balanceDue: 50_000 }],
    furtherBills: { count: 0, balanceDue: 0 },
    monthlyRevenue: 200,
    monthlyBurn: 1000,
    netBurn: -800,
    runway: 9.1,
    hasSaasData: true,
    mrr: 30,
    arr: 360,
    activeSubscriptions: 3,
    churnRate: 25,
  });
  assert.deepEqual(bankAccounts, [{ id: accounts.Checking, accountName: 'Checking', balance: 7300 }]);
  // The list of months ends with the current one, so the 2400 of last month stands second to last.
  assert.deepEqual([months.length, months.at(-2)!.expenses, cashHistory.at(-1)!.balance], [6, 2400, 7300]);

  // Only Rent may be reported. Phone is due today without a failure, and "By hand" is overdue but
  // isn't created automatically.
  await query(
    `INSERT INTO memorized_transactions (company_id, transaction_type, template_name, frequency, next_date, template_data,
       auto_create, last_failure)
     VALUES ($1, 'bill', 'Rent', 'monthly', $2, '{}', TRUE, 'The vendor Acme is inactive'),
       ($1, 'bill', 'Phone', 'monthly', $3, '{}', TRUE, NULL), ($1, 'bill', 'By hand', 'monthly', $2, '{}', FALSE, NULL)`,
    [companyId, addDays(today, -3), today],
  );
  // The highest id belongs to the sale of 600, the last entry booked above.
  await query(
    `UPDATE transactions SET approval_status = 'pending'
     WHERE id = (SELECT max(id) FROM transactions WHERE company_id = $1)`,
    [companyId],
  );
  await query(
    `INSERT INTO pending_transactions (company_id, source_type, source_date, source_description, source_amount)
     VALUES ($1, 'csv', $2, 'COFFEE', -4.50)`,
    [companyId, today],
  );
  const { insights } = (await books.get('/api/dashboard/ai-insights')).body as { insights: Insight[] };
  // The order counts too: alerts come first, then warnings, then plain information. The day in the
  // bill's title is copied from the answer, so its format isn't checked here.
  assert.deepEqual(
    insights.map((insight) => `${insight.type}: ${insight.title}`),
    [
      'alert: 1 invoice is overdue',
      `alert: 1 bill is due by ${insights[1]!.title.split(' by ')[1]}`,
      'alert: Rent was not created',
      'warning: Travel cost more than usual',
      'info: 1 journal entry waits for approval',
      'info: 1 bank line waits for you',
      'info: Checking was never reconciled',
    ],
  );

  // Now all four are canceled: nothing recurring is left and churn reaches 100%.
  await query("UPDATE customer_subscriptions SET status = 'canceled', canceled_at = now() WHERE company_id = $1", [
    companyId,
  ]);
  const later = (await books.get('/api/dashboard')).body as Dashboard;
  // Cash is still 7300, so the sale that waits for approval counts in it.
  assert.deepEqual([later.totalCash, later.mrr, later.activeSubscriptions, later.churnRate], [7300, 0, 0, 100]);
});
