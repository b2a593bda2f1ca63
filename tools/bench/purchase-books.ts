// A company that has bought for years: 5,000 vendors, 200,000 bills and 190,000 payments.
import { query } from '../../app/frame/server/database.ts';
import { settleBooks } from './settle.ts';

export interface PurchaseBooks {
  /** Has 10,000 bills, 200 of them open. */
  largeVendorId: number;
  /**
   * The 'Operating' account, which all the filled payments are made from.
   */
  bankId: number;
}

const vendorCount = 5_000;
/**
 * Dated 110 to a day up to today, so the first bill lies 1,818 days back. Open are the 200 whose
 * number divides by 1000 and the 10,000 whose number leaves 7 when divided by 20. The other
 * 189,800 are paid and get a payment each.
 */
const billCount = 200_000;

/** Fills an empty company past the document writer, with what it would have written. */
export async function fillPurchases(companyId: number): Promise<PurchaseBooks> {
  // The order of the returned ids matters: the first one becomes the large vendor. fillBills gets
  // the same list as an SQL array, which counts from 1, so its element 1 is vendorIds[0] here.
  const { rows: vendors } = await query<{ id: number }>(
    `INSERT INTO vendors (company_id, vendor_name, email)
     SELECT $1, 'Vendor ' || number, 'vendor' || number || '@example.com' FROM generate_series(1, $2::integer) number
     RETURNING id`,
    [companyId, vendorCount],
  );
  const vendorIds = vendors.map((vendor) => vendor.id);
  // Adds the bank account and looks up the other two in one statement. The subqueries see the
  // table as it was before the insert, so the payable account and an expense account must already
  // exist in the company. Of several expense accounts the one with the lowest id takes all the
  // bills.
  const { rows: accounts } = await query<{ payable: number; expense: number; bank: number }>(
    `INSERT INTO accounts (company_id, account_name, account_type) VALUES ($1, 'Operating', 'Bank')
     RETURNING id AS bank,
       (SELECT id FROM accounts WHERE company_id = $1 AND system_account_type = 'accounts_payable') AS payable,
       (SELECT min(id) FROM accounts WHERE company_id = $1 AND account_type = 'Expense') AS expense`,
    [companyId],
  );
  const { payable, expense, bank } = accounts[0]!;
  // Bills go first, because fillPayments selects its work from the bills with the status 'paid'.
  await query(fillBills, [companyId, billCount, vendorIds, payable, expense]);
  // Where a payment is 5.00 too high, the journal entry has the higher total while the row in
  // bill_payments has the bill's own. A bill of 41 then has an entry of 46 with 41 applied to it.
  await query(fillPayments, [companyId, payable, bank]);
  // An INSERT can return columns of its own table alone, so fillPayments carries the bill's id
  // through owner_id to match payment and bill. Now that they are matched, each payment entry gets
  // its own id there.
  await query("UPDATE transactions SET owner_id = id WHERE company_id = $1 AND owner_type = 'bill payment'", [
    companyId,
  ]);
  // The rows were written directly, so the balances are summed up from the lines afterwards. Debit
  // minus credit is negative for what is owed to vendors; abs stores it as a positive amount.
  // Accounts without lines keep the balance they have.
  await query(
    `WITH line AS MATERIALIZED (
       SELECT account_id, sum(debit - credit) AS total FROM transaction_entries WHERE company_id = $1 GROUP BY account_id
     )
     UPDATE accounts SET balance = abs(line.total) FROM line WHERE accounts.id = line.account_id`,
    [companyId],
  );
  // Comes after the last write, so it finds the books complete.
  await settleBooks();
  return { largeVendorId: vendorIds[0]!, bankId: bank };
}

/** Every 20th bill is the first vendor's, and of its bills every 50th is open; of the others, one in twenty. */
const fillBills = `
  WITH entry AS (
    INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount, owner_type, owner_id)
    SELECT $1, current_date - (($2::integer - number) / 110), 'V-' || number, 'Bill', 40 + number % 900, 'bill', number
    FROM generate_series(1, $2::integer) number
    RETURNING id, transaction_date, total_amount, reference_number, owner_id AS number
  ), bill AS (
    INSERT INTO bills (
      company_id, vendor_id, bill_number, bill_date, due_date, status, subtotal, total_amount, amount_paid,
      base_currency_total, transaction_id
    )
    SELECT $1, ($3::integer[])[CASE WHEN number % 20 = 0 THEN 1 ELSE 2 + number % (cardinality($3) - 1) END], reference_number,
      transaction_date, transaction_date + 30, CASE WHEN is_open THEN 'unpaid' ELSE 'paid' END, total_amount, total_amount,
      CASE WHEN is_open THEN 0 ELSE total_amount END, total_amount, id
    FROM entry CROSS JOIN LATERAL (SELECT number % 1000 = 0 OR number % 20 = 7 AS is_open) state
    RETURNING id, transaction_id, vendor_id, bill_date, total_amount
  ), item AS (
    INSERT INTO bill_items (company_id, bill_id, description, unit_price, amount, account_id)
    SELECT $1, id, 'Delivery', total_amount, total_amount, $5::integer FROM bill
  )
  INSERT INTO transaction_entries (
    company_id, transaction_id, transaction_date, account_id, debit, credit, entity_type, entity_id
  )
  SELECT $1, bill.transaction_id, bill_date, line.account_id, line.debit, line.credit, 'vendor', vendor_id
  FROM bill CROSS JOIN LATERAL (VALUES ($4::integer, 0, total_amount), ($5, total_amount, 0)) line (account_id, debit, credit)`;

/** One for each paid bill. One in a hundred paid 5.00 too much. */
const fillPayments = `
  WITH entry AS (
    INSERT INTO transactions (
      company_id, transaction_date, transaction_type, total_amount, entity_type, entity_id, owner_type, owner_id
    )
    SELECT $1, bill_date + 20, 'Bill Payment', total_amount + CASE WHEN id % 100 = 0 THEN 5 ELSE 0 END, 'vendor', vendor_id,
      'bill payment', id
    FROM bills WHERE company_id = $1 AND status = 'paid'
    RETURNING id, transaction_date, total_amount, entity_id, owner_id AS bill_id
  ), payment AS (
    INSERT INTO bill_payments (company_id, bill_id, amount, payment_date, payment_method, payment_account_id, transaction_id)
    SELECT $1, bill.id, bill.total_amount, transaction_date, 'Check', $3, entry.id
    FROM entry JOIN bills bill ON bill.id = bill_id
  )
  INSERT INTO transaction_entries (
    company_id, transaction_id, transaction_date, account_id, debit, credit, entity_type, entity_id
  )
  SELECT $1, id, transaction_date, line.account_id, line.debit, line.credit, 'vendor', entity_id
  FROM entry CROSS JOIN LATERAL (VALUES ($2::integer, total_amount, 0), ($3, 0, total_amount)) line (account_id, debit, credit)`;
