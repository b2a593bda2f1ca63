// The sales tax of a period with what was sold, which returns ask for beside it.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { INCOME_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { isTaxLineSql, readSalesTaxReport } from '../../../tax/server/sales-tax-report.ts';
import type { ReportCall } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';

export function salesTaxHandler({ companyId, query }: ReportCall) {
  return reportSnapshot(async (client) => {
    const report = await readSalesTaxReport(client, companyId, query);
    return { ...report, sales: await sumSales(client, companyId, report.from_date, report.to_date) };
  });
}

const notSold = "'subtotal', 'info', 'group_header', 'discount_percent'";

/**
 * Sales that are entries without a document: those of shops, invoices from other programs, and what people enter in a
 * register with its tax. What a tax was charged on follows from its rate; a rest too small to bring a cent or two of tax comes
 * from rounding.
 */
const plainSales = `
  taxed AS (
    SELECT id, bool_or(rate IS NULL) AS is_unknown, max(rate) AS rate, max(abs(tax) * 100 / rate) AS amount
    FROM (
      SELECT transaction_id AS id, NULLIF(substring(memo FROM ' ([0-9]+(?:[.][0-9]+)?)%$')::numeric, 0) AS rate, sum(credit - debit) AS tax
      FROM transaction_entries
      WHERE company_id = $1 AND transaction_date BETWEEN $2 AND $3 AND ${isTaxLineSql} AND memo LIKE 'Sales tax - %'
      GROUP BY 1, 2
    ) tax GROUP BY id
  ), entry AS MATERIALIZED (
    SELECT entry.id, taxed.id IS NOT NULL AS is_taxed, is_unknown, rate, amount AS taxed_amount
    FROM transactions entry LEFT JOIN taxed USING (id)
    WHERE entry.company_id = $1 AND transaction_date BETWEEN $2 AND $3 AND NOT is_voided
      AND COALESCE(owner_type, '') NOT IN ('invoice', 'sales receipt', 'credit')
      AND (taxed.id IS NOT NULL OR transaction_type IN ('Sale', 'Refund')
        OR entry.id IN (SELECT transaction_id FROM outside_invoices WHERE company_id = $1))
  ), plain_sale AS (
    SELECT sold.amount, CASE
      WHEN NOT is_taxed THEN 0
      WHEN is_unknown OR (abs(sold.amount) - taxed_amount) * rate < 2 THEN sold.amount
      ELSE sign(sold.amount) * round(taxed_amount, 2) END AS taxable
    FROM entry JOIN (
      SELECT transaction_id AS id, sum(credit - debit) AS amount
      FROM accounts account JOIN transaction_entries line ON account_id = account.id
      WHERE account.company_id = $1 AND account_type IN ${INCOME_TYPES_SQL} AND transaction_date BETWEEN $2 AND $3
        AND transaction_id IN (SELECT id FROM entry)
      GROUP BY transaction_id
    ) sold USING (id)
  )`;

/**
 * In US dollars and before tax: what invoices, sales receipts and shops have sold, less credits. Discounts don't lower the tax
 * that a document charges, and so they lower nothing here either: taxable sales come to what was collected.
 */
async function sumSales(client: Runner, companyId: number, from: string, to: string) {
  const { rows } = await client.query<{ taxable: string; exempt: string }>(
    `WITH ${plainSales}, sale AS (
       SELECT line.amount / COALESCE(NULLIF(exchange_rate, 0), 1) AS amount,
         COALESCE(line.tax_rate, invoice.tax_rate, 0) <> 0 AND line_type <> 'other_charge_percent' AS is_taxed
       FROM invoices invoice JOIN invoice_items line ON line.invoice_id = invoice.id
       WHERE invoice.company_id = $1 AND invoice_date BETWEEN $2 AND $3 AND ${isOwedSql('invoice')}
         AND line_type NOT IN (${notSold})
       UNION ALL
       SELECT line.amount / COALESCE(NULLIF(exchange_rate, 0), 1),
         COALESCE(line.tax_rate, receipt.tax_rate, 0) <> 0 AND line_type <> 'other_charge_percent'
       FROM sales_receipts receipt JOIN sales_receipt_items line ON line.receipt_id = receipt.id
       WHERE receipt.company_id = $1 AND receipt_date BETWEEN $2 AND $3
         AND line_type NOT IN (${notSold})
       UNION ALL
       SELECT -subtotal, tax_amount <> 0 FROM customer_credits
       WHERE company_id = $1 AND credit_date BETWEEN $2 AND $3 AND voided_at IS NULL
       UNION ALL
       SELECT taxable, TRUE FROM plain_sale
       UNION ALL
       SELECT amount - taxable, FALSE FROM plain_sale
     )
     SELECT COALESCE(sum(amount) FILTER (WHERE is_taxed), 0)::numeric(18,2) AS taxable,
       COALESCE(sum(amount) FILTER (WHERE NOT is_taxed), 0)::numeric(18,2) AS exempt
     FROM sale`,
    [companyId, from, to],
  );
  const { taxable, exempt } = rows[0]!;
  return { taxable: centsToNumber(toCents(taxable)!), exempt: centsToNumber(toCents(exempt)!) };
}
