// A company that has sold for years: 20,000 customers, 200,000 invoices with a line each and 1,000,000 journal lines.
import { query } from '../../app/frame/server/database.ts';
import { settleBooks } from './settle.ts';

/**
 * Fills a company with invoices through one SQL statement, in which each transaction leads to its
 * invoice and that to an item and five journal lines. Customers are inserted first, while the
 * receivable and income accounts must already exist. Balances are summed once the lines are there.
 * The caller gets the customer ids, with the one that has far more invoices than the others
 * singled out.
 */
export interface SalesBooks {
  /** Has 10,000 invoices. */
  largeCustomerId: number;
  /**
   * The large customer comes first. Those at index 20, 40 and so on have no invoices, because the
   * numbers that would lead to them are multiples of 20 and go to the first; the others have ten
   * each.
   */
  customerIds: number[];
}

const customerCount = 20_000;
/**
 * With one debit and four credits per invoice this makes 1,000,000 journal lines. The last credit
 * is the total less 30, at least 10, as totals start at 40.
 */
const invoiceCount = 200_000;

/** Fills an empty company past the document writer, with what it would have written. */
export async function fillSales(companyId: number): Promise<SalesBooks> {
  const { rows: customers } = await query<{ id: number }>(
    `INSERT INTO customers (company_id, customer_name, email)
     SELECT $1, 'Customer ' || number, 'customer' || number || '@example.com' FROM generate_series(1, $2::integer) number
     RETURNING id`,
    [companyId, customerCount],
  );
  const customerIds = customers.map((customer) => customer.id);
  // A SELECT without FROM gives exactly one row, even where an account is not found. Of the income
  // accounts, the statement uses the one with the lowest id.
  const { rows: accounts } = await query<{ receivable: number; income: number[] }>(
    `SELECT (SELECT id FROM accounts WHERE company_id = $1 AND system_account_type = 'accounts_receivable') AS receivable,
       ARRAY(SELECT id FROM accounts WHERE company_id = $1 AND account_type = 'Income' ORDER BY id) AS income`,
    [companyId],
  );
  const { receivable, income } = accounts[0]!;
  await query(fillStatement, [companyId, invoiceCount, customerIds, receivable, income]);
  // Accounts with journal lines get the absolute difference of debit and credit, so receivable and
  // income both come out positive.
  await query(
    `WITH line AS MATERIALIZED (
       SELECT account_id, sum(debit - credit) AS total FROM transaction_entries WHERE company_id = $1 GROUP BY account_id
     )
     UPDATE accounts SET balance = abs(line.total) FROM line WHERE accounts.id = line.account_id`,
    [companyId],
  );
  await settleBooks();
  // Index 0 here is element 1 in the statement, since SQL arrays count from one.
  return { largeCustomerId: customerIds[0]!, customerIds };
}

/** Every 20th invoice is the first customer's; nine of ten are paid. */
const fillStatement = `
  WITH entry AS (
    INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount, owner_type, owner_id)
    SELECT $1, current_date - (($2::integer - number) / 110), 'INV-' || number, 'Invoice', 40 + number % 900, 'invoice', number
    FROM generate_series(1, $2::integer) number
    RETURNING id, transaction_date, total_amount, reference_number, owner_id AS number
  ), invoice AS (
    INSERT INTO invoices (
      company_id, customer_id, invoice_number, invoice_date, due_date, status, subtotal, total_amount, amount_paid,
      base_currency_total, transaction_id
    )
    SELECT $1, ($3::integer[])[CASE WHEN number % 20 = 0 THEN 1 ELSE 1 + number % cardinality($3) END], reference_number,
      transaction_date, transaction_date + 30, CASE WHEN number % 10 = 0 THEN 'sent' ELSE 'paid' END, total_amount, total_amount,
      CASE WHEN number % 10 = 0 THEN 0 ELSE total_amount END, total_amount, id
    FROM entry
    RETURNING id, transaction_id, customer_id, invoice_date, total_amount
  ), item AS (
    INSERT INTO invoice_items (company_id, invoice_id, description, unit_price, amount, account_id)
    SELECT $1, id, 'Delivery', total_amount, total_amount, ($5::integer[])[1] FROM invoice
  )
  INSERT INTO transaction_entries (
    company_id, transaction_id, transaction_date, account_id, debit, credit, entity_type, entity_id
  )
  SELECT $1, invoice.transaction_id, invoice_date, line.account_id, line.debit, line.credit, 'customer', customer_id
  FROM invoice CROSS JOIN LATERAL (VALUES
    ($4::integer, total_amount, 0),
    (($5::integer[])[1], 0, 10), (($5::integer[])[1], 0, 10), (($5::integer[])[1], 0, 10),
    (($5::integer[])[1], 0, total_amount - 30)
  ) line (account_id, debit, credit)`;
