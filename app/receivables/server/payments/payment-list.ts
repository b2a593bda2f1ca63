/*
 * Answers the paged list of a company's payments together with totals over everything that the
 * filters let through, not just over the page shown. One condition text and one array of values
 * serve both queries, so count, sums and rows follow the same filters. Both run in one snapshot,
 * which keeps a payment saved in between from making them disagree.
 */
import type { Pagination } from '../../../frame/common/pagination.ts';
import { readSnapshot } from '../../../frame/server/database.ts';
import { type Paging, paginationOf } from '../../../frame/server/paging.ts';
import { readReference } from '../../../frame/server/routes.ts';
import type { CustomerPayment, PaymentSummary } from '../../common/payments.ts';

type Query = Record<string, string | undefined>;

/** Deleted payments stay on record, but not in the way. */
const matches = `payment.company_id = $1 AND voided_at IS NULL AND ($2::integer IS NULL OR payment.customer_id = $2)
  AND ($3::text IS NULL OR payment.status = $3) AND ($4::date IS NULL OR payment_date >= $4)
  AND ($5::date IS NULL OR payment_date <= $5)
  AND ($6::text IS NULL OR strpos(lower(concat_ws(' ', payment_number, customer_name, payment_method, reference_number, memo,
    payment_amount)), lower($6)) > 0)`;

export function listPayments(
  companyId: number,
  query: Query,
  paging: Paging,
): Promise<{ payments: CustomerPayment[]; pagination: Pagination; summary: PaymentSummary }> {
  // The order is that of $1 to $6 in the condition. An empty filter becomes null, and null
  // switches its test off. The search text is looked for literally, so % and _ have no special
  // meaning.
  const values = [
    companyId,
    readReference(query.customer_id),
    query.status || null,
    query.from_date || null,
    query.to_date || null,
    query.search?.trim() || null,
  ];
  return readSnapshot(async (client) => {
    const { rows: sums } = await client.query<PaymentSummary>(
      `SELECT count(*)::integer AS count, COALESCE(sum(base_currency_amount), 0)::float8 AS received,
         COALESCE(sum(unapplied_amount), 0)::float8 AS unapplied
       FROM customer_payments payment LEFT JOIN customers customer ON customer.id = payment.customer_id WHERE ${matches}`,
      values,
    );
    // The page adds $7 and $8: page 3 with 20 rows skips 40. The id settles the order within a
    // day, so that rows do not wander between pages.
    const { rows: payments } = await client.query<CustomerPayment>(
      `SELECT payment.*, customer_name, account_name AS deposit_account_name
       FROM customer_payments payment LEFT JOIN customers customer ON customer.id = payment.customer_id
         LEFT JOIN accounts account ON account.id = payment.deposit_to_account_id
       WHERE ${matches} ORDER BY payment_date DESC, payment.id DESC LIMIT $7 OFFSET $8`,
      [...values, paging.pageSize, (paging.page - 1) * paging.pageSize],
    );
    // An aggregate without GROUP BY gives one row even when nothing matches, with a count of 0 and
    // sums of 0.
    const summary = sums[0]!;
    return { payments, pagination: paginationOf(paging, summary.count), summary };
  });
}
