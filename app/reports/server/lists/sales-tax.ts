// The sales tax of a period with what was sold, which returns ask for beside it.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import { readSalesTaxReport } from '../../../tax/server/sales-tax-report.ts';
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
 * In US dollars and before tax: what invoices and sales receipts have sold, less credits. Discounts don't lower the tax that a
 * document charges, and so they lower nothing here either: taxable sales come to what was collected.
 */
async function sumSales(client: Runner, companyId: number, from: string, to: string) {
  const { rows } = await client.query<{ taxable: string; exempt: string }>(
    `WITH sale AS (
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
     )
     SELECT COALESCE(sum(amount) FILTER (WHERE is_taxed), 0)::numeric(18,2) AS taxable,
       COALESCE(sum(amount) FILTER (WHERE NOT is_taxed), 0)::numeric(18,2) AS exempt
     FROM sale`,
    [companyId, from, to],
  );
  const { taxable, exempt } = rows[0]!;
  return { taxable: centsToNumber(toCents(taxable)!), exempt: centsToNumber(toCents(exempt)!) };
}
