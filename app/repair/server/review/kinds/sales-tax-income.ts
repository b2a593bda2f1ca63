// Sales tax that a sale credited to income, so that it looks like earnings and is missing from what is owed.
import { toCents } from '../../../../frame/common/money.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import { INCOME_TYPES_SQL } from '../../../../ledger/common/account-types.ts';
import { resolveSalesTaxCreditLines } from '../../../../tax/server/tax-split.ts';
import { customerNameSql, documentLabel, type FoundRow, isSettledSql, type RepairKind, usd } from '../kind.ts';
import { correctingPlan } from '../plans.ts';
import { refuseWhollyWrong } from '../whole-entries.ts';

/**
 * One row stands for one journal, with all its misplaced tax lines gathered in it. The ids of
 * invoice and receipt are null where no such document was found.
 */
interface TaxedSale extends FoundRow {
  date: string;
  reference: string | null;
  type: string;
  invoice_id: number | null;
  receipt_id: number | null;
  tax_code_id: number | null;
  /**
   * Amounts travel as text, so that JSON does not turn the exact decimals into floating point
   * numbers.
   */
  lines: { account_id: number; amount: string }[];
}

/**
 * Names the document that a person would open: the invoice if there is one, else the sales
 * receipt, else the bare journal.
 */
function documentOf({ id, type, reference, invoice_id, receipt_id }: TaxedSale) {
  const label = documentLabel(type, reference);
  if (invoice_id) return { type: 'invoice', id: invoice_id, label };
  return receipt_id ? { type: 'sales_receipt', id: receipt_id, label } : { type: 'transaction', id, label };
}

/**
 * The scan starts from credits to income accounts whose memo begins with "sales tax". It leaves
 * out accounts that a tax code names as its liability account, and lines that match an item of the
 * document in both account and description, because those are real sales. Invoice and receipt are
 * found by their link to the entry or by number; the ordering puts a linked one first, and LIMIT 1
 * keeps a shared number from multiplying the tax lines and so the sum.
 */
export const salesTaxIncome: RepairKind<TaxedSale> = {
  key: 'sales_tax_income',
  title: 'Sales tax booked as income',
  what: 'Sales whose sales tax was credited to an income account instead of the sales tax you owe.',
  why: 'Earlier versions posted the tax to income when no account for sales tax was set up.',
  prefix: 'tx',
  itemType: 'transaction',
  // An item may be called "Sales tax advice", and a tax may be meant to go to an account of this type.
  find: `
    WITH taxed AS MATERIALIZED (
      SELECT line.id, transaction_id, account_id, credit - debit AS amount, memo
      FROM transaction_entries line
      WHERE company_id = $1 AND credit > 0 AND memo ILIKE 'sales tax%' AND ($2::integer[] IS NULL OR transaction_id = ANY ($2))
        AND account_id IN (SELECT id FROM accounts WHERE company_id = $1 AND account_type IN ${INCOME_TYPES_SQL})
        AND account_id NOT IN (
          SELECT liability_account_id FROM tax_code_components WHERE company_id = $1 AND liability_account_id IS NOT NULL
        )
    )
    SELECT entry.id, transaction_date AS date, sum(taxed.amount) AS amount, entry.reference_number AS reference,
      transaction_type AS type, invoice.id AS invoice_id, receipt.id AS receipt_id, invoice.tax_code_id,
      COALESCE(min(NULLIF(receipt.customer_name, '')), min(${customerNameSql})) AS party, entry.id AS source_transaction_id,
      json_agg(json_build_object('account_id', taxed.account_id, 'amount', taxed.amount::text) ORDER BY taxed.id) AS lines
    FROM taxed JOIN transactions entry ON entry.id = transaction_id
    LEFT JOIN LATERAL (
      SELECT * FROM invoices
      WHERE company_id = $1 AND lower(transaction_type) = 'invoice'
        AND (invoices.transaction_id = entry.id OR invoice_number = entry.reference_number)
      ORDER BY invoices.transaction_id IS NOT DISTINCT FROM entry.id DESC LIMIT 1
    ) invoice ON TRUE
    LEFT JOIN LATERAL (
      SELECT * FROM sales_receipts
      WHERE company_id = $1 AND lower(transaction_type) = 'sales receipt'
        AND (sales_receipts.transaction_id = entry.id OR receipt_number = entry.reference_number)
      ORDER BY sales_receipts.transaction_id IS NOT DISTINCT FROM entry.id DESC LIMIT 1
    ) receipt ON TRUE
    LEFT JOIN customers customer
      ON customer.id = COALESCE(invoice.customer_id, CASE WHEN entry.entity_type = 'customer' THEN entry.entity_id END)
    WHERE lower(transaction_type) IN ('invoice', 'sales receipt') AND NOT is_voided
      AND owner_type IS DISTINCT FROM 'voided transaction' AND NOT ${isSettledSql('entry')}
      AND NOT EXISTS (
        SELECT FROM invoice_items
        WHERE invoice_id = invoice.id AND account_id = taxed.account_id AND description = taxed.memo
      )
      AND NOT EXISTS (
        SELECT FROM sales_receipt_items
        WHERE receipt_id = receipt.id AND account_id = taxed.account_id AND description = taxed.memo
      )
    GROUP BY entry.id, invoice.id, invoice.tax_code_id, receipt.id`,
  describe: (sale) => ({
    document: documentOf(sale),
    problem: `Sales tax of ${usd(sale.amount)} was credited to an income account.`,
  }),
  // The plan takes the tax out of income with one debit for each line found, and credits the same
  // total to the accounts that the tax code resolves to. The original journal stays as it is.
  async plan(client, scope, sale) {
    await refuseWhollyWrong(client, scope, sale);
    const memo = `Correction: sales tax credited to income on ${documentOf(sale).label}`;
    // Each debit goes to the very account that was credited, for the net amount of that line, so
    // that every income account loses just what it got.
    const debits = sale.lines.map(({ account_id, amount }) => ({ account_id, debit: amount, memo }));
    // Adding whole cents avoids rounding drift: lines of 7.25 and 1.10 give 725 + 110 = 835.
    const cents = sale.lines.reduce((sum, line) => sum + toCents(line.amount)!, 0);
    // The scan asks for a credit above zero but sums credit less debit, so a line with 5.00 on
    // both sides comes to 0 and leaves nothing to correct.
    if (cents <= 0) throw badRequest('Nothing to move.');
    // The tax code is read from the invoice only. For a sales receipt, or a journal without a
    // document, it is null.
    const taxes = [{ taxCodeId: sale.tax_code_id, cents }];
    const owed = await resolveSalesTaxCreditLines(client, scope.companyId, taxes);
    // If each account to be credited is also among those debited, the entry would move the tax
    // from income to income. One differing account is enough to go on. An empty list of owed lines
    // is refused here as well, because every() is true for it.
    if (owed.every((tax) => debits.some((debit) => debit.account_id === tax.account_id)))
      throw badRequest('The account for sales tax is an income account. Change its type in the Chart of Accounts.');
    // The shares come back in cents and are posted in currency units, so 835 becomes 8.35.
    const credits = owed.map((tax) => ({
      account_id: tax.account_id,
      credit: tax.cents / 100,
      memo: `${memo} (${tax.memo})`,
    }));
    // The day of the sale is passed as it is; correctingPlan moves it if that day is locked. The
    // reference uses || so that an empty number, too, falls back to the id of the journal.
    return correctingPlan(client, scope, {
      day: sale.date,
      description: `${memo} (corrects journal #${sale.id})`,
      reference: `CORR-${sale.reference || sale.id}`,
      lines: [...debits, ...credits],
    });
  },
};
