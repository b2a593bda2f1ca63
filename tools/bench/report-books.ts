// Books as reports find them after years: 2,000 accounts of all types, 200,000 invoices with their payments, bills,
// expenses and dimension values, and 1,000,000 journal lines in all.
import { query } from '../../app/frame/server/database.ts';
import { settleBooks } from './settle.ts';

/**
 * Writes a company's whole bookkeeping straight into the tables with a few set-based SQL
 * statements, generating numbers, dates and amounts from a running number or an id. Accounts,
 * customers and vendors come first, because the statements after them pick from their ids.
 * Invoices and bills must be there before their payments, which are derived from the rows marked
 * as paid. Dimension values are then assigned to invoices and expenses, the account balances are
 * summed from the finished journal lines, and the ids of the dimension and its values go back to
 * the caller.
 */
export interface ReportBooks {
  dimensionId: number;
  /** Ten values; a twentieth of all invoices and expenses carries each. */
  valueIds: number[];
}

/**
 * Every transaction gets two journal lines. 200,000 invoices, 180,000 payments of them, 20,000
 * bills, 18,000 payments of those and 82,000 expenses are 500,000 transactions, so 1,000,000
 * lines. Whoever changes one count has to adjust another to keep that sum.
 */
const invoiceCount = 200_000;
const billCount = 20_000;
const expenseCount = 82_000;

/**
 * The keys are stored as account types, and the counts add up to 1,950. Receivable and payable
 * accounts are left out because the company must already have one of each: fillReportBooks takes
 * the first it finds.
 */
const accountCounts = {
  Bank: 10,
  'Other Current Asset': 150,
  'Fixed Asset': 150,
  'Credit Card': 20,
  'Other Current Liability': 150,
  'Long-Term Liability': 50,
  Equity: 20,
  Income: 200,
  'Other Income': 50,
  'Cost of Goods Sold': 100,
  Expense: 1000,
  'Other Expense': 50,
};

/** Fills an empty company past the posting core, with what it would have written. */
export async function fillReportBooks(companyId: number): Promise<ReportBooks> {
  // The two arrays are unnested side by side, so each type meets its own count and yields that
  // many rows: 'Bank 1' to 'Bank 10', for example. The numbers run on across the types, from 10001
  // to 11950.
  await query(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type)
     SELECT $1, (10000 + row_number() OVER ())::text, type || ' ' || number, type
     FROM unnest($2::text[], $3::integer[]) AS kind (type, count), generate_series(1, count) number`,
    [companyId, Object.keys(accountCounts), Object.values(accountCounts)],
  );
  const { rows } = await query<{ id: number }>(
    `INSERT INTO customers (company_id, customer_name) SELECT $1, 'Customer ' || number FROM generate_series(1, 5000) number
     RETURNING id`,
    [companyId],
  );
  // No ids are returned, since billStatement counts up from the lowest vendor id. That needs the
  // 500 ids to be consecutive, and the 500 here has to match the one there.
  await query(
    "INSERT INTO vendors (company_id, vendor_name) SELECT $1, 'Vendor ' || number FROM generate_series(1, 500) number",
    [companyId],
  );
  const accounts = await idsByType(companyId);
  // The bank entry stays a list, over which payments and expenses are spread; the other two are
  // single ids.
  const [bank, receivable, payable] = [
    accounts.Bank,
    accounts['Accounts Receivable']![0],
    accounts['Accounts Payable']![0],
  ];
  const customers = rows.map((customer) => customer.id);
  // The running number decides everything about an invoice. Number 7 is over 47 (40 + 7), goes to
  // the eighth customer and is paid; number 10 stays open. Dates go back a day for every 110
  // invoices, from today to 1,818 days ago. The statement reads the number back out of 'INV-7',
  // because RETURNING sees just the columns of the inserted row.
  await query(invoiceStatement, [companyId, invoiceCount, customers, receivable, accounts.Income]);
  // Also makes each invoice the owner of its transaction, which invoiceStatement can't do: rows
  // inserted by one part of a statement are invisible to an UPDATE in another. The payment's
  // reference number holds the invoice id as text and so carries it on to the payment and its
  // application.
  await query(paymentStatement, [companyId, bank, receivable]);
  await query(billStatement, [companyId, billCount, payable, accounts.Expense]);
  await query(billPaymentStatement, [companyId, bank, payable]);
  await query(expenseStatement, [
    companyId,
    expenseCount,
    bank,
    [...accounts.Expense!, ...accounts['Cost of Goods Sold']!],
  ]);
  const dimension = await tagEntries(companyId);
  // Needs all journal lines in place. The sum is stored without its sign, so an account with 500
  // more credit than debit gets 500. Accounts without lines keep the balance they had.
  await query(
    `WITH line AS MATERIALIZED (
       SELECT account_id, sum(debit - credit) AS total FROM transaction_entries WHERE company_id = $1 GROUP BY account_id
     )
     UPDATE accounts SET balance = abs(line.total) FROM line WHERE accounts.id = line.account_id`,
    [companyId],
  );
  await settleBooks();
  return dimension;
}

/**
 * Includes the accounts the company had before the filling. A type without accounts has no key at
 * all, so a lookup gives undefined and not an empty list.
 */
async function idsByType(companyId: number): Promise<Record<string, number[]>> {
  const { rows } = await query<{ account_type: string; ids: number[] }>(
    'SELECT account_type, array_agg(id ORDER BY id) AS ids FROM accounts WHERE company_id = $1 GROUP BY account_type',
    [companyId],
  );
  return Object.fromEntries(rows.map((type) => [type.account_type, type.ids]));
}

async function tagEntries(companyId: number): Promise<ReportBooks> {
  const { rows } = await query<{ id: number }>(
    `INSERT INTO tracking_dimensions (company_id, dimension_key, label_singular, label_plural)
     VALUES ($1, 'region', 'Region', 'Regions') RETURNING id`,
    [companyId],
  );
  const dimensionId = rows[0]!.id;
  const { rows: values } = await query<{ id: number }>(
    `INSERT INTO tracking_dimension_values (company_id, dimension_id, name)
     SELECT $1, $2, 'Region ' || number FROM generate_series(1, 10) number RETURNING id`,
    [companyId, dimensionId],
  );
  const valueIds = values.map((value) => value.id);
  // The remainder by 20 picks half of the rows, the remainder by 10 the value. Id 43 leaves 3 and
  // gets the fourth value; id 57 leaves 17 and gets none. So each value falls to one id in twenty.
  // Expenses are assigned by their transaction, invoices by their own id.
  await query(
    `INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
     SELECT $1::integer, $2::integer, ($3::integer[])[1 + id % 10], 'invoice', id FROM invoices WHERE company_id = $1 AND id % 20 < 10
     UNION ALL
     SELECT $1::integer, $2::integer, ($3::integer[])[1 + id % 10], 'transaction', id FROM transactions
     WHERE company_id = $1 AND transaction_type = 'Expense' AND id % 20 < 10`,
    [companyId, dimensionId, valueIds],
  );
  return { dimensionId, valueIds };
}

/**
 * Ends a statement by writing the journal lines of each row in the named WITH part, which must
 * offer id and transaction_date. Each line is an account, a debit and a credit, and LATERAL lets
 * it use that row's amount and number. $1 has to be the company. This constant must stay above the
 * statements, which call it while the module loads.
 */
const linesOf = (entry: string, lines: string) => `
  INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
  SELECT $1, entry.id, entry.transaction_date, line.account_id, line.debit, line.credit
  FROM ${entry} CROSS JOIN LATERAL (VALUES ${lines}) line (account_id, debit, credit)`;

/** Nine of ten are paid. */
const invoiceStatement = `
  WITH entry AS (
    INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount)
    SELECT $1, current_date - (($2::integer - number) / 110), 'INV-' || number, 'Invoice', 40 + number % 900
    FROM generate_series(1, $2::integer) number
    RETURNING id, transaction_date, total_amount, reference_number, substr(reference_number, 5)::integer AS number
  ), invoice AS (
    INSERT INTO invoices (
      company_id, customer_id, invoice_number, invoice_date, due_date, status, subtotal, total_amount, amount_paid,
      base_currency_total, transaction_id
    )
    SELECT $1, ($3::integer[])[1 + number % cardinality($3)], reference_number, transaction_date, transaction_date + 30,
      CASE WHEN number % 10 = 0 THEN 'sent' ELSE 'paid' END, total_amount, total_amount,
      CASE WHEN number % 10 = 0 THEN 0 ELSE total_amount END, total_amount, id
    FROM entry
  )
  ${linesOf('entry', '($4::integer, total_amount, 0), (($5::integer[])[1 + number % cardinality($5)], 0, total_amount)')}`;

/** Twenty days after the invoice, those of the last days included: somebody has dated them ahead. */
const paymentStatement = `
  WITH owned AS (
    UPDATE transactions SET owner_type = 'invoice', owner_id = invoices.id
    FROM invoices WHERE invoices.transaction_id = transactions.id AND transactions.company_id = $1
  ), entry AS (
    INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount)
    SELECT $1, invoice_date + 20, id::text, 'Payment', total_amount
    FROM invoices WHERE company_id = $1 AND amount_paid > 0
    RETURNING id, transaction_date, total_amount, reference_number
  ), payment AS (
    INSERT INTO customer_payments (
      company_id, customer_id, payment_number, payment_date, payment_amount, base_currency_amount, deposited_amount,
      status, transaction_id, reference_number
    )
    SELECT $1, invoice.customer_id, 'PMT-' || entry.id, transaction_date, entry.total_amount, entry.total_amount,
      entry.total_amount, 'applied', entry.id, entry.reference_number
    FROM entry JOIN invoices invoice ON invoice.id = entry.reference_number::integer
    RETURNING id, payment_amount, reference_number
  ), application AS (
    INSERT INTO customer_payment_applications (company_id, payment_id, invoice_id, amount_applied, base_currency_amount)
    SELECT $1, id, reference_number::integer, payment_amount, payment_amount FROM payment
  )
  ${linesOf('entry', '(($2::integer[])[1 + entry.id % cardinality($2)], total_amount, 0), ($3::integer, 0, total_amount)')}`;

/**
 * Works like the invoices with the sides swapped: an expense account is debited and the payable
 * account credited. Number 7 is over 107 and goes to the vendor seven ids after the lowest. Every
 * tenth bill stays unpaid, and eleven bills share a day, so they cover the same 1,818 days as the
 * invoices.
 */
const billStatement = `
  WITH entry AS (
    INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount)
    SELECT $1, current_date - (($2::integer - number) / 11), 'B' || number, 'Bill', 100 + number % 900
    FROM generate_series(1, $2::integer) number
    RETURNING id, transaction_date, total_amount, substr(reference_number, 2)::integer AS number
  ), bill AS (
    INSERT INTO bills (
      company_id, vendor_id, bill_number, bill_date, due_date, status, subtotal, total_amount, amount_paid,
      base_currency_total, transaction_id
    )
    SELECT $1, (SELECT min(id) FROM vendors WHERE company_id = $1) + number % 500, 'B' || number, transaction_date,
      transaction_date + 30, CASE WHEN number % 10 = 0 THEN 'unpaid' ELSE 'paid' END, total_amount, total_amount,
      CASE WHEN number % 10 = 0 THEN 0 ELSE total_amount END, total_amount, id
    FROM entry
  )
  ${linesOf('entry', '($3::integer, 0, total_amount), (($4::integer[])[1 + number % cardinality($4)], total_amount, 0)')}`;

/**
 * Pays the bills with an amount paid, 25 days after their date, and makes each bill the owner of
 * its transaction. The bill's id travels as text in the reference number and is cast back for the
 * payment.
 */
const billPaymentStatement = `
  WITH owned AS (
    UPDATE transactions SET owner_type = 'bill', owner_id = bills.id
    FROM bills WHERE bills.transaction_id = transactions.id AND transactions.company_id = $1
  ), entry AS (
    INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount)
    SELECT $1, bill_date + 25, id::text, 'Bill Payment', total_amount FROM bills WHERE company_id = $1 AND amount_paid > 0
    RETURNING id, transaction_date, total_amount, reference_number
  ), payment AS (
    INSERT INTO bill_payments (company_id, bill_id, amount, payment_date, transaction_id)
    SELECT $1, reference_number::integer, total_amount, transaction_date, id FROM entry
  )
  ${linesOf('entry', '(($2::integer[])[1 + entry.id % cardinality($2)], 0, total_amount), ($3::integer, total_amount, 0)')}`;

/**
 * Expenses have no document, just a transaction with its two lines. The days repeat after 1,825,
 * so number 1,830 is dated five days ago, like number 5. The transaction's id picks both the bank
 * account and the cost account.
 */
const expenseStatement = `
  WITH entry AS (
    INSERT INTO transactions (company_id, transaction_date, description, transaction_type, total_amount)
    SELECT $1, current_date - (number % 1825)::integer, 'Delivery ' || number, 'Expense', 10 + number % 90
    FROM generate_series(1, $2::integer) number
    RETURNING id, transaction_date, total_amount
  )
  ${linesOf('entry', '(($3::integer[])[1 + entry.id % cardinality($3)], 0, total_amount), (($4::integer[])[1 + entry.id % cardinality($4)], total_amount, 0)')}`;
