// Whose is a line of income or expenses? Profitability, the concentration of customers and the reliance on vendors all ask
// here, so that they agree with each other and with the income statement.
import type { Dimension } from '../../common/profitability/profitability.ts';

export type LineMember = Dimension | 'vendor';

/**
 * Rows of `entry_id`, `account_id`, `member` and `amount`, credits less debits, not rounded. Each line counts in full: what
 * belongs to nobody has no member. Parameters are the company, its account types, and the first and the last day; a further
 * condition on `account` leaves out other lines before anything is looked up for them.
 *
 * A member is the id of its record. For projects it is a value of the dimension, or below 0 a project of time tracking.
 */
export function memberLinesSql(member: LineMember, condition = 'TRUE'): string {
  if (member === 'product' || member === 'project') return spreadLinesSql(member, condition);
  return `SELECT entry.id AS entry_id, line.account_id, ${memberSql[member]} AS member, line.credit - line.debit AS amount
    ${linesSql} CROSS JOIN ${documentSql} ${joinsSql[member]} WHERE ${isCountedSql} AND ${condition}`;
}

// Closings only carry a year's result into equity.
const isCountedSql = `account.company_id = $1 AND account.account_type = ANY ($2::text[])
  AND line.transaction_date BETWEEN $3 AND $4 AND entry.transaction_type IS DISTINCT FROM 'Year-End Close'`;

const linesSql = `
  FROM accounts account
  JOIN transaction_entries line ON line.account_id = account.id
  JOIN transactions entry ON entry.id = line.transaction_id AND entry.company_id = $1
    AND entry.transaction_date BETWEEN $3 AND $4`;

/**
 * Of `entry`. A document may own several entries: what its goods cost stands in one of its own, which names no customer. An
 * entry that takes another one back belongs to the same document. Older entries have no owner; their document names them.
 */
const documentSql = `LATERAL (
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
function spreadLinesSql(member: 'product' | 'project', condition: string): string {
  const [chosenSql, chosenJoins] =
    member === 'product' ? ['NULL::integer', ''] : ['COALESCE(of_entry.value_id, of_document.value_id)', projectJoins];
  const kinds = itemKinds[member];
  return `
    WITH line AS MATERIALIZED (
      SELECT entry.id AS entry_id, account_id, account_type, document.type, document.id, ${chosenSql} AS chosen, amount
      FROM (
        SELECT entry.id, owner_type, owner_id, transaction_type, account.id AS account_id, account_type,
          sum(line.credit - line.debit)::float8 AS amount
        ${linesSql} WHERE ${isCountedSql} AND ${condition} GROUP BY entry.id, account.id
      ) entry CROSS JOIN ${documentSql} ${chosenJoins}
    )
    SELECT entry_id, account_id, chosen AS member, amount FROM line
    WHERE COALESCE(type, '') NOT IN (${kinds.map(({ type }) => `'${type}'`).join(', ')})
    UNION ALL
    SELECT entry_id, account_id, COALESCE(chosen, CASE WHEN all_weights > 0.005 THEN member END),
      amount * CASE WHEN abs(sum_of_weights) > 0.005 THEN weight / sum_of_weights
        WHEN all_weights > 0.005 THEN abs(weight) / all_weights ELSE 1.0 / items END
    FROM (
      SELECT *, sum(weight) OVER spread AS sum_of_weights, sum(abs(weight)) OVER spread AS all_weights,
        count(*) OVER spread AS items
      FROM (
        SELECT entry_id, account_id, chosen, member, amount, CASE
            WHEN bool_or(is_on_account) OVER spread THEN CASE WHEN is_on_account THEN item_amount ELSE 0 END
            WHEN bool_or(is_costed) OVER spread THEN CASE WHEN is_costed THEN goods_cost ELSE 0 END
            ELSE item_amount
          END AS weight
        FROM (${kinds.map(itemsOf).join(' UNION ALL ')}) item
        LEFT JOIN products product ON product.id = product_id AND product.company_id = $1
        CROSS JOIN LATERAL (SELECT ${costSql}::float8 AS goods_cost) costs
        CROSS JOIN LATERAL (
          SELECT item_account_id = account_id AND (item_amount <> 0 OR track_inventory) AS is_on_account,
            account_type = 'Cost of Goods Sold' AND is_sale AND member IS NOT NULL AND goods_cost > 0
              AND COALESCE(cogs_account_id, account_id) = account_id AS is_costed
        ) place
        WINDOW spread AS (PARTITION BY entry_id, account_id)
      ) weighed WINDOW spread AS (PARTITION BY entry_id, account_id)
    ) spread`;
}

/** Only goods from stock cost something when they are sold: that of a service is posted with the bill for it. */
const costSql = `(CASE WHEN track_inventory
  THEN COALESCE(current_cost, product.cost) * COALESCE(NULLIF(quantity, 0), 1) END)`;

const projectJoins = `
  LEFT JOIN tracking_assignments of_entry ON of_entry.dimension_id IN (${projectDimensionsSql})
    AND of_entry.entity_type = 'transaction' AND of_entry.entity_id = entry.id
  LEFT JOIN tracking_assignments of_document ON of_document.dimension_id IN (${projectDimensionsSql})
    AND of_document.entity_type = document.type AND of_document.entity_id = document.id`;

interface ItemKind {
  /** Of the document. */
  type: string;
  table: string;
  owner: string;
  isSale?: true;
  account?: string;
  amount?: string;
  member?: string;
  join?: string;
}

const itemKinds: Record<'product' | 'project', ItemKind[]> = {
  product: [
    { type: 'invoice', table: 'invoice_items', owner: 'invoice_id', isSale: true },
    { type: 'sales receipt', table: 'sales_receipt_items', owner: 'receipt_id', isSale: true },
    { type: 'credit', table: 'customer_credit_items', owner: 'credit_id', isSale: true, account: 'NULL::integer' },
    { type: 'bill', table: 'bill_items', owner: 'bill_id' },
    {
      ...{ type: 'vendor credit', table: 'vendor_credit_items', owner: 'credit_id', account: 'NULL::integer' },
      amount: 'item.quantity * item.unit_cost',
    },
  ],
  project: [
    {
      ...{ type: 'invoice', table: 'invoice_items', owner: 'invoice_id', isSale: true, member: '-project_id' },
      join: 'LEFT JOIN time_entries hours ON hours.id = item.time_entry_id',
    },
  ],
};

/** A document without items keeps its line. */
const itemsOf = ({ type, table, owner, isSale, account, amount, member, join }: ItemKind): string => `
  SELECT line.entry_id, line.account_id, line.account_type, line.chosen, line.amount, ${isSale === true} AS is_sale,
    ${account ?? 'item.account_id'} AS item_account_id, COALESCE(${amount ?? 'item.amount'}, 0)::float8 AS item_amount,
    item.product_id, ${member ?? 'item.product_id'} AS member, item.quantity
  FROM line LEFT JOIN ${table} item ON item.${owner} = line.id ${join ?? ''} WHERE line.type = '${type}'`;
