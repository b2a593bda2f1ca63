// Statements of account. The usual one goes through the customer's lines on receivable accounts, so that it ends on what the
// ledger says.
import { readDate } from '../../../frame/common/body-columns.ts';
import { localDateStr, todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { query, type Runner, readSnapshot } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { invoiceBalanceSql } from '../../../parties/server/customers.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import type {
  CustomerStatement,
  OpenItem,
  OwingCustomer,
  OwingCustomers,
  StatementEntry,
  StatementParty,
} from '../../common/statements.ts';

/**
 * Finds out who owes a company money and draws up the statement of one customer. An activity
 * statement adds up the ledger's receivable lines from the beginning, while an open one starts
 * from the present balances of invoices, payments and credits and undoes what happened after the
 * last day. Both should end on the same sum, so a change to what counts in one usually needs its
 * counterpart in the other. Dates missing from the request are filled in before either is read.
 */
type Query = Record<string, string | undefined>;

/** The period of a request; without one, the year up to today. */
function readPeriod({ start_date, end_date }: Query) {
  const today = todayLocal();
  const [year, month, day] = today.split('-').map(Number) as [number, number, number];
  // Date counts months from 0, hence the month less one. A day that last year lacks rolls over: 29
  // February 2024 gives 1 March 2023.
  const yearAgo = localDateStr(new Date(year - 1, month - 1, day));
  return { start_date: readDate(start_date) ?? yearAgo, end_date: readDate(end_date) ?? today };
}

/** Everybody who owes something now, the largest sum first. */
export async function listOwingCustomers(companyId: number, asked: Query): Promise<OwingCustomers> {
  // Invoices and unused money are each summed per customer before they are joined; joined row by
  // row, three invoices and two payments would make six rows and inflate both sums. Unused money
  // is shown beside the debt and not subtracted from it.
  const { rows } = await query<OwingCustomer>(
    `SELECT customer.id, customer_name AS name, email, company_name AS customer_company, outstanding_balance, open_invoices,
       COALESCE(unused, 0)::float8 AS unused_money
     FROM (
       SELECT customer_id, sum(${invoiceBalanceSql})::float8 AS outstanding_balance, count(*)::integer AS open_invoices
       FROM invoices WHERE company_id = $1 AND total_amount <> amount_paid AND ${isOwedSql()}
       GROUP BY customer_id HAVING sum(${invoiceBalanceSql}) > 0.01
     ) owed JOIN customers customer ON customer.id = customer_id
       LEFT JOIN (
         SELECT customer_id, sum(amount) AS unused FROM (
           SELECT customer_id, unapplied_amount AS amount FROM customer_payments
           WHERE company_id = $1 AND unapplied_amount > 0 AND voided_at IS NULL
           UNION ALL
           SELECT customer_id, remaining_balance FROM customer_credits
           WHERE company_id = $1 AND remaining_balance > 0 AND status IS DISTINCT FROM 'voided'
         ) money GROUP BY customer_id
       ) paid USING (customer_id)
     ORDER BY outstanding_balance DESC, customer_name`,
    [companyId],
  );
  const total = rows.reduce((sum, customer) => sum + toCents(customer.outstanding_balance)!, 0);
  // The period is only handed back; the sums above are those of now, whatever dates were asked
  // for.
  return { customers: rows, date_range: readPeriod(asked), total_outstanding: centsToNumber(total) };
}

export function readStatement(companyId: number, customerId: number, asked: Query): Promise<CustomerStatement> {
  const { start_date, end_date } = readPeriod(asked);
  // All queries go through this client and see the same state, so a payment booked meanwhile
  // cannot show up in one and be absent from another.
  return readSnapshot(async (client) => {
    const parties = await readParties(client, companyId, customerId);
    const common = { ...parties, start_date, end_date };
    if (asked.statement_type === 'open') {
      // Refunds after the last day are undone too: an invoice of 100, paid on 5 March and refunded
      // by 40 on 12 March, has 40 open now but had 0 on 10 March.
      const items = await readOpenItems(client, companyId, customerId, end_date);
      const balance = sumOf(items);
      return { ...common, statement_type: 'open', opening_balance: 0, entries: [], items, balance };
    }
    // Reads from the first entry on and not from start_date, because the running balance needs
    // everything before the period.
    const entries = await readEntries(client, companyId, customerId, end_date);
    // Entries come in order of date, so the earlier ones are the front of the list and their
    // number is where the period begins. With +100 on 2 March, -40 on 12 March and a start on 10
    // March, the statement opens at 100, shows one entry and ends at 60.
    const earlier = entries.filter((entry) => entry.date < start_date);
    return {
      ...common,
      statement_type: 'activity',
      opening_balance: earlier.at(-1)?.balance ?? 0,
      entries: entries.slice(earlier.length),
      items: [],
      balance: entries.at(-1)?.balance ?? 0,
    };
  });
}

/**
 * Payments and credits come as negative amounts, so adding up gives what is owed after them.
 * Counting in cents avoids drift from fractions.
 */
const sumOf = (items: readonly OpenItem[]) =>
  centsToNumber(items.reduce((sum, item) => sum + toCents(item.amount)!, 0));

async function readParties(client: Runner, companyId: number, customerId: number) {
  const columns = 'address, city, state, zip, country, email, phone';
  const { rows: customers } = await client.query<StatementParty>(
    `SELECT customer_name AS name, company_name, ${columns} FROM customers WHERE id = $1 AND company_id = $2`,
    [customerId, companyId],
  );
  // The query also asks for the company, so a customer of another company is reported as not
  // found.
  if (!customers[0]) throw notFound('Customer not found');
  const { rows: companies } = await client.query<StatementParty>(
    `SELECT name, NULL AS company_name, ${columns} FROM companies WHERE id = $1`,
    [companyId],
  );
  return { customer: customers[0], company: companies[0]! };
}

/** What changed the customer's balance until that day. A voided entry and its reversal say nothing to a customer. */
async function readEntries(
  client: Runner,
  companyId: number,
  customerId: number,
  end: string,
): Promise<StatementEntry[]> {
  // Lines are summed per entry, so one that debits and credits the customer by the same amount
  // comes to 0 and is left out. The id in the window's order matters: by date alone, entries of
  // the same day would all show the balance at the end of that day.
  const { rows } = await client.query<StatementEntry>(
    `SELECT entry.transaction_date AS date, entry.transaction_type AS type, reference_number AS reference, description,
       amount::float8 AS amount, (sum(amount) OVER (ORDER BY transaction_date, id))::float8 AS balance
     FROM (
       SELECT entry.id, entry.transaction_date, transaction_type, reference_number, entry.description, sum(debit - credit) AS amount
       FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id
         JOIN accounts account ON account.id = line.account_id
       WHERE line.entity_id = $2 AND line.entity_type = 'customer' AND entry.company_id = $1
         AND account_type = 'Accounts Receivable' AND NOT is_voided AND entry.transaction_date <= $3
       GROUP BY entry.id
     ) entry WHERE amount <> 0 ORDER BY transaction_date, id`,
    [companyId, customerId, end],
  );
  return rows;
}

/** Parts of invoices that the customer's payments and credits pay, in dollars, with both days. */
const applicationsSql = `
  SELECT application.invoice_id, payment_id, NULL::integer AS credit_id, application.base_currency_amount AS amount,
    payment_date AS paid_on, invoice_date AS billed_on
  FROM customer_payments payment JOIN customer_payment_applications application ON payment_id = payment.id
    JOIN invoices invoice ON invoice.id = application.invoice_id
  WHERE payment.company_id = $1 AND payment.customer_id = $2 AND NOT is_reversed
  UNION ALL
  SELECT application.invoice_id, NULL, credit_id, application.base_currency_amount, credit_date, invoice_date
  FROM customer_credits credit JOIN customer_credit_applications application ON credit_id = credit.id
    JOIN invoices invoice ON invoice.id = application.invoice_id
  WHERE credit.company_id = $1 AND credit.customer_id = $2 AND NOT is_reversed`;

/** Money that was paid back after the last day of the statement. */
const refundsSql = `
  SELECT invoice_id, NULL::integer AS payment_id, NULL::integer AS credit_id, -base_currency_amount AS amount
  FROM payment_refunds refund JOIN transactions entry ON entry.id = refund.transaction_id
  WHERE invoice_id IN (SELECT id FROM invoices WHERE company_id = $1 AND customer_id = $2) AND transaction_date > $3
  UNION ALL
  SELECT NULL, payment_id, credit_id, -refund_amount FROM customer_refunds
  WHERE company_id = $1 AND customer_id = $2 AND refund_date > $3`;

/**
 * What was open on the last day, so that both kinds of statement end on the same sum: what was paid, used or paid back
 * later is taken out again.
 */
async function readOpenItems(client: Runner, companyId: number, customerId: number, end: string): Promise<OpenItem[]> {
  // Only applications with exactly one of their two days after the end need undoing. An invoice of
  // 100 from 5 March, paid by 40 on 12 March, has 60 open now; for 10 March the 40 is added back.
  // A payment of 40 from 5 March, used on an invoice of 12 March, has nothing unused now but
  // counts as -40 for 10 March. The IN lists let in items that are settled today but were open
  // then. Days overdue run up to today, not to the end of the statement.
  const { rows } = await client.query<OpenItem>(
    `WITH later AS MATERIALIZED (
       SELECT CASE WHEN paid_on > $3 THEN invoice_id END AS invoice_id, CASE WHEN paid_on <= $3 THEN payment_id END AS payment_id,
         CASE WHEN paid_on <= $3 THEN credit_id END AS credit_id, CASE WHEN paid_on > $3 THEN amount ELSE -amount END AS amount
       FROM (${applicationsSql}) application WHERE (paid_on > $3) <> (billed_on > $3)
       UNION ALL
       ${refundsSql}
     )
     SELECT type, date, due_date, reference, amount::float8 AS amount, GREATEST($4::date - due_date, 0) AS days_overdue
     FROM (
       SELECT 'invoice' AS type, id, invoice_date AS date, due_date, invoice_number AS reference,
         ${invoiceBalanceSql} + COALESCE((SELECT sum(amount) FROM later WHERE invoice_id = invoices.id), 0) AS amount
       FROM invoices WHERE company_id = $1 AND customer_id = $2 AND ${isOwedSql()}
         AND (total_amount <> amount_paid OR id IN (SELECT invoice_id FROM later))
       UNION ALL
       SELECT 'payment', id, payment_date, NULL, payment_number,
         -unapplied_amount + COALESCE((SELECT sum(amount) FROM later WHERE payment_id = payment.id), 0)
       FROM customer_payments payment WHERE company_id = $1 AND customer_id = $2 AND voided_at IS NULL
         AND (unapplied_amount > 0 OR id IN (SELECT payment_id FROM later))
       UNION ALL
       SELECT 'credit', id, credit_date, NULL, credit_number,
         -remaining_balance + COALESCE((SELECT sum(amount) FROM later WHERE credit_id = credit.id), 0)
       FROM customer_credits credit WHERE company_id = $1 AND customer_id = $2 AND status IS DISTINCT FROM 'voided'
         AND (remaining_balance > 0 OR id IN (SELECT credit_id FROM later))
     ) item WHERE date <= $3 AND amount <> 0 ORDER BY date, type, id`,
    [companyId, customerId, end, todayLocal()],
  );
  // Payments and credits have no due date, so they carry 0 days overdue.
  return rows.map((item) => ({ ...item, days_overdue: item.days_overdue ?? 0 }));
}
