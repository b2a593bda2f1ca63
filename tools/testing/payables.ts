// What must always hold of what a company owes, for tests of whatever pays bills.
import assert from 'node:assert/strict';
import { query } from '../../app/frame/server/database.ts';
import { unappliedVendorPaymentsAllSql } from '../../app/parties/server/unapplied-payments.ts';
import { readBalances } from './books.ts';
import { checkAgings } from './receivables.ts';

/**
 * What each vendor is owed, by name. Fails unless every bill's paid amount is the sum of its payments and credits, no entry
 * pays more on bills than it took off the payable, no credit is spent twice, and the ledger owes each vendor the open bills
 * less unapplied payments.
 */
export async function readPayables(companyId: number): Promise<Record<string, number>> {
  await readBalances(companyId);
  // Selects the bills that break the rule, so that a failure shows them. Of a bill over 100 with
  // payments of 30 and credits of 20, `amount_paid` must be 50 and the status 'partial'. A sum
  // over no rows is null, and a comparison with null would let the bill pass, hence COALESCE.
  const { rows: drifted } = await query(
    `SELECT bill_number, amount_paid, status, total_amount FROM bills
     WHERE company_id = $1 AND (
       amount_paid <> COALESCE((SELECT sum(amount) FROM bill_payments WHERE bill_id = bills.id), 0)
         + COALESCE((SELECT sum(amount) FROM vendor_credit_applications WHERE bill_id = bills.id), 0)
       OR amount_paid > total_amount
       OR status <> CASE WHEN amount_paid = 0 THEN 'unpaid' WHEN amount_paid < total_amount THEN 'partial' ELSE 'paid' END)`,
    [companyId],
  );
  assert.deepEqual(drifted, [], 'Bills know what was paid on them');
  // One entry may pay several bills, so its payments are added up first: 60 and 50 on bills fail
  // if the entry took only 100 off the payable. Less than 100 is fine, as the rest may be
  // unapplied. An entry without a payable line counts as 0. Payments that belong to no entry are
  // passed over.
  const { rows: overdrawn } = await query(
    `SELECT transaction_id, sum(COALESCE(base_amount, amount)) AS allocated FROM bill_payments payment
     WHERE company_id = $1 AND transaction_id IS NOT NULL GROUP BY transaction_id
     HAVING sum(COALESCE(base_amount, amount)) > (
       SELECT COALESCE(sum(debit - credit), 0) FROM transaction_entries line JOIN accounts account ON account.id = account_id
       WHERE line.transaction_id = payment.transaction_id AND system_account_type = 'accounts_payable'
         -- Another line of an imported entry may charge a vendor, and has a bill of its own.
         AND NOT EXISTS (SELECT FROM bills WHERE journal_line_id = line.id))`,
    [companyId],
  );
  assert.deepEqual(overdrawn, [], 'No payment pays more on bills than it took off the payable');
  // A credit of 100 with 60 applied and 10 refunded must have 30 left. Below 0 is checked by
  // itself, since an overspent credit still adds up: 110 applied and -10 left make 100.
  const { rows: overspent } = await query(
    `SELECT id, amount, remaining_amount FROM vendor_credits credit
     WHERE company_id = $1 AND (remaining_amount < 0 OR amount <> remaining_amount
       + COALESCE((SELECT sum(amount) FROM vendor_credit_applications WHERE credit_id = credit.id), 0)
       + COALESCE((SELECT sum(amount) FROM vendor_credit_refunds WHERE credit_id = credit.id), 0))`,
    [companyId],
  );
  assert.deepEqual(overspent, [], 'Credits know what is left of them');
  // Works out each vendor's balance twice, from the documents and from the payable lines of the
  // ledger. A bill of 500 with 200 paid on it and another 50 unapplied must leave 250 in both. The
  // casts come after the sums and make them JavaScript numbers, which `assert.equal` can compare.
  const { rows } = await query<{ vendor_name: string; owed: number; ledger: number }>(
    `SELECT vendor_name,
       (COALESCE((SELECT sum(COALESCE(base_currency_total, total_amount)) FROM bills WHERE vendor_id = vendor.id), 0)
        - COALESCE((SELECT sum(COALESCE(base_amount, payment.amount)) FROM bill_payments payment
            JOIN bills ON bills.id = bill_id WHERE vendor_id = vendor.id), 0)
        - COALESCE((SELECT sum(application.amount) FROM vendor_credit_applications application
            JOIN bills ON bills.id = bill_id WHERE vendor_id = vendor.id), 0)
        - COALESCE((SELECT sum(unapplied) FROM (${unappliedVendorPaymentsAllSql()}) payment
            WHERE payment.vendor_id = vendor.id), 0))::float8 AS owed,
       COALESCE((SELECT sum(credit - debit) FROM transaction_entries line JOIN accounts account ON account.id = account_id
         WHERE system_account_type = 'accounts_payable' AND line.entity_type = 'vendor' AND line.entity_id = vendor.id), 0
       )::float8 AS ledger
     FROM vendors vendor WHERE company_id = $1 ORDER BY vendor_name`,
    [companyId],
  );
  // Vendors who are owed nothing are compared too, which finds a ledger balance that no document
  // explains.
  for (const { vendor_name: name, owed, ledger } of rows)
    assert.equal(owed, ledger, `The ledger owes ${name} the same`);
  await checkAgings(companyId, 'ap-aging');
  // Settled vendors are left out, so a company that owes nothing gives an empty object; a vendor
  // paid too much stays, below 0. The names are the keys, so a test needs a different one for each
  // vendor.
  return Object.fromEntries(
    rows.filter((vendor) => vendor.owed !== 0).map((vendor) => [vendor.vendor_name, vendor.owed]),
  );
}
