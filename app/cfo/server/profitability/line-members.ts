// Whose is a line of income or expenses? Profitability, the concentration of customers and the reliance on vendors all ask
// here, so that they agree with each other and with the income statement.
import type { Dimension } from '../../common/profitability/profitability.ts';

export type LineMember = Dimension | 'vendor';

/**
 * Rows of `entry_id`, `account_id`, `member` and `amount`, credits less debits, not rounded. Each line counts in full: what
 * belongs to nobody has no member. Parameters are the company, its account types, and the first and the last day.
 *
 * A member is the id of its record. For projects it is a value of the dimension, or below 0 a project of time tracking.
 */
export function memberLinesSql(member: LineMember): string {
  if (member === 'product' || member === 'project') return spreadLinesSql(member);
  return `SELECT entry.id AS entry_id, line.account_id, ${memberSql[member]} AS member, line.credit - line.debit AS amount
    ${linesSql} ${joinsSql[member]} WHERE ${isCountedSql}`;
}

// Closings only carry a year's result into equity.
const isCountedSql = `account.company_id = $1 AND account.account_type = ANY ($2::text[])
  AND line.transaction_date BETWEEN $3 AND $4 AND entry.transaction_type IS DISTINCT FROM 'Year-End Close'`;

/**
 * A document may own several entries: what its goods cost stands in one of its own, which names no customer. An entry that
 * takes another one back belongs to the same document. Older entries have no owner; their document names them.
 */
const linesSql = `
  FROM accounts account
  JOIN transaction_entries line ON line.account_id = account.id
  JOIN transactions entry ON entry.id = line.transaction_id AND entry.company_id = $1
    AND entry.transaction_date BETWEEN $3 AND $4
  CROSS JOIN LATERAL (
    SELECT CASE
        WHEN owner_type = 'voided transaction' THEN (SELECT owner_type FROM transactions WHERE id = entry.owner_id)
        WHEN owner_type IS NOT NULL THEN owner_type
        WHEN transaction_type = 'Invoice' THEN 'invoice'
        WHEN transaction_type = 'Bill' THEN 'bill'
      END AS type,
      CASE
        WHEN owner_type = 'voided transaction' THEN (SELECT owner_id FROM transactions WHERE id = entry.owner_id)
        WHEN owner_type IS NOT NULL THEN owner_id
        WHEN transaction_type = 'Invoice' THEN (SELECT min(id) FROM invoices WHERE transaction_id = entry.id)
        WHEN transaction_type = 'Bill' THEN (SELECT min(id) FROM bills WHERE transaction_id = entry.id)
      END AS id
  ) document`;

const partySql = (type: 'customer' | 'vendor') => `
  CASE WHEN line.entity_type = '${type}' THEN line.entity_id WHEN entry.entity_type = '${type}' THEN entry.entity_id END`;

const memberSql = {
  class: 'COALESCE(line.class_id, entry.class_id)',
  location: 'COALESCE(line.location_id, entry.location_id)',
  customer: `COALESCE(invoice.customer_id, receipt.customer_id, credit.customer_id, ${partySql('customer')})`,
  vendor: `COALESCE(bill.vendor_id, credit.vendor_id, ${partySql('vendor')})`,
};

const joinsSql = {
  class: '',
  location: '',
  customer: `
    LEFT JOIN invoices invoice ON document.type = 'invoice' AND invoice.id = document.id AND invoice.company_id = $1
    LEFT JOIN sales_receipts receipt ON document.type = 'sales receipt' AND receipt.id = document.id
    LEFT JOIN customer_credits credit ON document.type = 'credit' AND credit.id = document.id`,
  vendor: `
    LEFT JOIN bills bill ON document.type = 'bill' AND bill.id = document.id AND bill.company_id = $1
    LEFT JOIN vendor_credits credit ON document.type = 'vendor credit' AND credit.id = document.id`,
};

/** The company's own dimension for projects, as far as it has one. */
export const projectDimensionsSql = `
  SELECT id FROM tracking_dimensions WHERE company_id = $1 AND dimension_key = 'project'`;

/**
 * A document's line is spread over the items on its account; the cost of goods over what the items cost; anything else, such
 * as a discount on all of them, over all items by their amounts. A project that somebody has chosen gets whole lines.
 */
function spreadLinesSql(member: 'product' | 'project'): string {
  const [chosenSql, chosenJoins] =
    member === 'product' ? ['NULL::integer', ''] : ['COALESCE(of_entry.value_id, of_document.value_id)', projectJoins];
  return `
    SELECT entry_id, account_id, COALESCE(chosen, CASE WHEN all_weights > 0.005 THEN member END) AS member,
      amount * CASE WHEN abs(sum_of_weights) > 0.005 THEN weight / sum_of_weights
        WHEN all_weights > 0.005 THEN abs(weight) / all_weights ELSE 1.0 / items END AS amount
    FROM (
      SELECT *, sum(weight) OVER spread AS sum_of_weights, sum(abs(weight)) OVER spread AS all_weights,
        count(*) OVER spread AS items
      FROM (
        SELECT line.*, item.member, CASE
            WHEN bool_or(item.account_id = line.account_id) OVER spread
              THEN CASE WHEN item.account_id = line.account_id THEN item.amount ELSE 0 END
            WHEN bool_or(${isCostedSql}) OVER spread THEN CASE WHEN ${isCostedSql} THEN item.cost ELSE 0 END
            ELSE COALESCE(item.amount, 0)
          END::float8 AS weight
        FROM (
          SELECT entry.id AS entry_id, line.account_id, account_type, document.type, document.id, ${chosenSql} AS chosen,
            sum(line.credit - line.debit)::float8 AS amount
          ${linesSql} ${chosenJoins} WHERE ${isCountedSql}
          GROUP BY 1, 2, 3, 4, 5, 6
        ) line LEFT JOIN LATERAL (SELECT ${itemsSql[member]}) item ON TRUE
        WINDOW spread AS (PARTITION BY line.entry_id, line.account_id)
      ) weighed WINDOW spread AS (PARTITION BY entry_id, account_id)
    ) spread`;
}

const isCostedSql = `(account_type = 'Cost of Goods Sold' AND line.type IN ('invoice', 'sales receipt', 'credit')
  AND item.member IS NOT NULL AND item.cost > 0 AND COALESCE(item.cost_account_id, line.account_id) = line.account_id)`;

const projectJoins = `
  LEFT JOIN tracking_assignments of_entry ON of_entry.dimension_id IN (${projectDimensionsSql})
    AND of_entry.entity_type = 'transaction' AND of_entry.entity_id = entry.id
  LEFT JOIN tracking_assignments of_document ON of_document.dimension_id IN (${projectDimensionsSql})
    AND of_document.entity_type = document.type AND of_document.entity_id = document.id`;

/** Of the document of `line`. Headings and subtotals have no amount; goods that were given away cost something all the same. */
const isCountedItemSql = '(amount <> 0 OR track_inventory)';

const itemsOf = (type: string, table: string, owner: string, columns: { account?: string; amount?: string } = {}) => `
  SELECT ${columns.account ?? 'account_id'} AS account_id, ${columns.amount ?? 'amount'} AS amount, product_id, quantity
  FROM ${table} WHERE line.type = '${type}' AND ${owner} = line.id`;

/** Only goods from stock cost something when they are sold: that of a service is posted with the bill for it. */
const costSql = `cogs_account_id AS cost_account_id,
  CASE WHEN track_inventory THEN COALESCE(current_cost, cost) * COALESCE(NULLIF(quantity, 0), 1) END AS cost`;

/** What is selected of the items of `line`. */
const itemsSql = {
  product: `account_id, amount, product_id AS member, ${costSql}
    FROM (
      ${itemsOf('invoice', 'invoice_items', 'invoice_id')}
      UNION ALL ${itemsOf('sales receipt', 'sales_receipt_items', 'receipt_id')}
      UNION ALL ${itemsOf('credit', 'customer_credit_items', 'credit_id', { account: 'NULL' })}
      UNION ALL ${itemsOf('bill', 'bill_items', 'bill_id')}
      UNION ALL ${itemsOf('vendor credit', 'vendor_credit_items', 'credit_id', { account: 'NULL', amount: 'quantity * unit_cost' })}
    ) item LEFT JOIN products product ON product.id = product_id
    WHERE ${isCountedItemSql}`,
  project: `account_id, amount, -project_id AS member, ${costSql}
    FROM invoice_items item
    LEFT JOIN time_entries hours ON hours.id = time_entry_id
    LEFT JOIN products product ON product.id = product_id
    WHERE line.type = 'invoice' AND item.invoice_id = line.id AND ${isCountedItemSql}`,
};
