// What must always hold of the money that customers owe and pay, for tests of whatever moves it.
import assert from 'node:assert/strict';
import { query } from '../../app/frame/server/database.ts';
import { readBalances } from './books.ts';
import { runReport } from './reports.ts';
import { checkReview } from './review.ts';

/** Fails unless the aging of each day on which something was booked comes to what the ledger said then. */
export async function checkAgings(companyId: number, name: 'ar-aging' | 'ap-aging'): Promise<void> {
  // One row for each date that has a transaction, with the balance of that account type up to and
  // including the day, so entries booked later don't count. The day comes as text, so it can go
  // into the report as `asOfDate` unchanged. A company without transactions gives no rows, and the
  // check passes.
  const { rows: days } = await query<{ day: string; owed: number }>(
    `SELECT day::text, (
       SELECT COALESCE(sum(debit - credit), 0)::float8
       FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
       WHERE account.company_id = $1 AND account_type = $2 AND transaction_date <= day
     ) AS owed
     FROM (SELECT DISTINCT transaction_date AS day FROM transactions WHERE company_id = $1) booked`,
    [companyId, name === 'ar-aging' ? 'Accounts Receivable' : 'Accounts Payable'],
  );
  // A cent that is left of a document counts as paid. One may have been left on an earlier day, and be paid since.
  const { rows: centsLeft } = await query(
    `SELECT FROM ${name === 'ar-aging' ? 'invoices' : 'bills'} WHERE company_id = $1 AND total_amount - amount_paid = 0.01`,
    [companyId],
  );
  // The rows have no columns; only their number matters. None or one gives 0.011, three give
  // 0.031. The extra 0.001 is for float rounding, as the comparison below is strict and a
  // difference of exactly the cents left has to pass.
  const tolerance = Math.max(1, centsLeft.length) / 100 + 0.001;
  for (const { day, owed } of days) {
    const { totals } = await runReport(companyId, name, { asOfDate: day });
    // Payables stand on the credit side, so debit less credit is negative there: bills of 250 give
    // -250 in the ledger, and the report shows 250.
    const inLedger = name === 'ar-aging' ? owed : 0 - owed;
    assert.ok(Math.abs(totals.total - inLedger) < tolerance, `${name} of ${day}: ${totals.total}, not ${inLedger}`);
  }
}

/**
 * Fails unless every invoice counts what is applied to it and was not refunded, each customer's receivable is what their invoices are open by
 * less the money that they have not used, and Undeposited Funds holds the payments and sales receipts that wait there, and what an
 * import brought.
 */
export async function checkReceivables(companyId: number): Promise<void> {
  await readBalances(companyId);
  // Returns only the invoices that disagree. A refund counts against what was applied: 100 applied
  // and 30 refunded must leave `amount_paid` at 70, and a refund without a transaction doesn't
  // count yet. `UNION ALL` matters, since a plain `UNION` would merge two payments of 50 into one.
  // The condition compares the amounts before they are cast to float, so it needs no tolerance.
  const { rows: invoices } = await query(
    `SELECT invoice_number, amount_paid::float AS says, applied::float
     FROM invoices CROSS JOIN LATERAL (
       SELECT COALESCE(sum(amount_applied), 0) AS applied FROM (
         SELECT amount_applied FROM customer_payment_applications WHERE invoice_id = invoices.id AND NOT is_reversed
         UNION ALL
         SELECT amount_applied FROM customer_credit_applications WHERE invoice_id = invoices.id AND NOT is_reversed
         UNION ALL
         SELECT -refund_amount FROM payment_refunds WHERE invoice_id = invoices.id AND transaction_id IS NOT NULL
       ) application
     ) counted
     WHERE company_id = $1 AND amount_paid <> applied`,
    [companyId],
  );
  assert.deepEqual(invoices, [], 'Invoices count what is applied to them');
  // Payments and credits come in the same columns, named by the first `SELECT`. The sums have no
  // `COALESCE`, so they are null for money that was never applied or paid back; the subtraction
  // below takes null as 0.
  const { rows: payers } = await query(
    `SELECT payment_number AS number, base_currency_amount::float AS amount, unapplied_amount::float AS unapplied, (
       SELECT sum(base_currency_amount)::float FROM customer_payment_applications WHERE payment_id = payment.id AND NOT is_reversed
     ) AS applied, (SELECT sum(refund_amount)::float FROM customer_refunds WHERE payment_id = payment.id) AS paid_back
     FROM customer_payments payment WHERE company_id = $1 AND voided_at IS NULL
     UNION ALL
     SELECT credit_number, credit_amount::float, remaining_balance::float, (
       SELECT sum(base_currency_amount)::float FROM customer_credit_applications WHERE credit_id = credit.id AND NOT is_reversed
     ), (SELECT sum(refund_amount)::float FROM customer_refunds WHERE credit_id = credit.id)
     FROM customer_credits credit WHERE company_id = $1 AND status <> 'voided'`,
    [companyId],
  );
  // A payment of 100 with 60 applied, 10 paid back and 30 unapplied comes to 0 and is right. Had
  // the 30 stayed at 40 after an application, it would come to -10 and be listed.
  const wrong = payers.filter(
    ({ amount, unapplied, applied, paid_back }) => Math.abs(amount - unapplied - applied - paid_back) > 0.001,
  );
  assert.deepEqual(wrong, [], 'Payments and credits are applied, paid back or left, to the cent');
  await checkCustomers(companyId);
  await checkAgings(companyId, 'ar-aging');
  // Money that the books refused for a reason waits there rightly.
  await checkReview(companyId, ['portal_payment_unbooked']);
}

/**
 * Works from the stored `amount_paid`, `unapplied_amount` and `remaining_balance`.
 * `checkReceivables` calls it after it has held these against the applications, so a failure here
 * points to the ledger or the base currency amounts instead.
 */
async function checkCustomers(companyId: number): Promise<void> {
  // An invoice of 500 with 200 paid is open by 300; with 50 of the customer's money unused, the
  // ledger must say 250. An invoice in another currency is counted in base currency, from its base
  // total less the base amounts applied, because its own total and paid amount can't be added to
  // dollars. Drafts and voided or cancelled invoices are left out. Each sum falls back to 0, so a
  // customer without any entries passes.
  const { rows: customers } = await query(
    `SELECT customer_name, owed::float, open::float - unused::float AS open
     FROM customers customer CROSS JOIN LATERAL (
       SELECT COALESCE(sum(debit - credit), 0) AS owed
       FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
       WHERE line.entity_type = 'customer' AND line.entity_id = customer.id AND account_type = 'Accounts Receivable'
     ) ledger CROSS JOIN LATERAL (
       SELECT COALESCE(sum(CASE WHEN currency <> 'USD' THEN base_currency_total - (
         SELECT COALESCE(sum(base_currency_amount), 0) FROM (
           SELECT base_currency_amount FROM customer_payment_applications WHERE invoice_id = invoices.id AND NOT is_reversed
           UNION ALL
           SELECT base_currency_amount FROM customer_credit_applications WHERE invoice_id = invoices.id AND NOT is_reversed
           UNION ALL
           SELECT -base_currency_amount FROM payment_refunds WHERE invoice_id = invoices.id AND transaction_id IS NOT NULL
         ) application
       ) ELSE total_amount - amount_paid END), 0) AS open FROM invoices
       WHERE customer_id = customer.id AND lower(status) NOT IN ('draft', 'void', 'voided', 'cancelled')
     ) invoice CROSS JOIN LATERAL (
       SELECT COALESCE(sum(amount), 0) AS unused FROM (
         SELECT unapplied_amount AS amount FROM customer_payments WHERE customer_id = customer.id AND voided_at IS NULL
         UNION ALL
         SELECT remaining_balance FROM customer_credits WHERE customer_id = customer.id AND status <> 'voided'
       ) money
     ) unused
     WHERE company_id = $1`,
    [companyId],
  );
  // `open` already has the unused money taken off by the query. A tenth of a cent covers float
  // rounding, while a whole cent still fails.
  const wrong = customers.filter((customer) => Math.abs(customer.owed - customer.open) > 0.001);
  assert.deepEqual(wrong, [], 'Customers owe what their invoices are open by, less what they have not used');
  // Holds the stored balance of the account against what should lie in it. A payment waits until
  // it has a bank deposit, and so does a sales receipt, which counts less its gateway fee: 100
  // with a fee of 3 waits as 97.
  const { rows: funds } = await query(
    `SELECT balance::float, (
       SELECT COALESCE(sum(deposited_amount), 0)::float FROM customer_payments
       WHERE deposit_to_account_id = account.id AND bank_deposit_id IS NULL AND voided_at IS NULL AND journal_line_id IS NULL
     ) + (
       -- What another product had there belongs to no payment, and its deposits take it to the bank.
       SELECT COALESCE(sum(debit - credit), 0)::float FROM transaction_entries line JOIN transactions entry ON entry.id = transaction_id
       WHERE account_id = account.id AND import_batch_id IS NOT NULL AND owner_type IS NULL
     ) + (
       SELECT COALESCE(sum(COALESCE(base_currency_total, total_amount) - gateway_fee), 0)::float FROM sales_receipts
       WHERE deposit_account_id = account.id AND bank_deposit_id IS NULL
     ) AS waiting
     FROM accounts account WHERE company_id = $1 AND system_account_type = 'undeposited_funds'`,
    [companyId],
  );
  for (const { balance, waiting } of funds)
    assert.ok(Math.abs(balance - waiting) < 0.001, `What waits lies in Undeposited Funds: ${waiting}, not ${balance}`);
}
