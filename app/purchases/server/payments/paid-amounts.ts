// What is paid on bills. Payments and vendor credits are recorded in rows of their own; each bill keeps their sum and the
// status that follows from it, and `adjustBillPaid` is the only one to move them.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { reachedByIdSql } from '../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import type { ChangedBill } from '../../common/bill-payments.ts';
import type { AppliedMoney } from '../../common/bills.ts';

/** Moves the paid amount of a bill by so many cents. Null when the company has no such bill. */
export async function adjustBillPaid(
  client: Transaction,
  companyId: number,
  billId: number,
  deltaCents: number,
): Promise<ChangedBill | null> {
  return (await adjustBillsPaid(client, companyId, new Map([[billId, deltaCents]])))[0] ?? null;
}

/** The same for many bills, which the caller has locked. */
export async function adjustBillsPaid(
  client: Transaction,
  companyId: number,
  deltas: ReadonlyMap<number, number>,
): Promise<ChangedBill[]> {
  const { rows } = await client.query<ChangedBill>(
    `UPDATE bills SET amount_paid = GREATEST(amount_paid + delta, 0), updated_at = now(),
       status = CASE
         WHEN GREATEST(amount_paid + delta, 0) >= total_amount THEN 'paid'
         WHEN amount_paid + delta > 0 THEN 'partial'
         ELSE 'unpaid'
       END
     FROM (SELECT id, cents / 100.0 AS delta FROM unnest($2::integer[], $3::bigint[]) AS given (id, cents)) change
     WHERE bills.id = change.id AND ${reachedByIdSql('bills')}
     RETURNING bills.id, amount_paid, status`,
    [companyId, [...deltas.keys()], [...deltas.values()]],
  );
  await invalidateReportCache(companyId, client);
  return rows;
}

/** What payments and credits really come to on a bill, in cents. Older `amount_paid` may say something else. */
export async function billAppliedFromSources(client: Runner, companyId: number, billId: number): Promise<number> {
  return (await readApplied(client, companyId, [billId])).get(billId)?.cents ?? 0;
}

export interface Applied {
  cents: number;
  /** The same in US dollars, as it was booked. */
  dollarCents: number;
}

/** By bill; one without payments is missing. */
export async function readApplied(
  client: Runner,
  companyId: number,
  billIds: readonly number[],
): Promise<Map<number, Applied>> {
  const { rows } = await client.query<{ bill_id: number; amount: string; dollars: string }>(
    `SELECT bill_id, sum(amount) AS amount, sum(dollars) AS dollars
     FROM (
       SELECT bill_id, amount, COALESCE(base_amount, amount) AS dollars
       FROM bill_payments WHERE company_id = $1 AND bill_id = ANY ($2)
       UNION ALL
       SELECT bill_id, amount, amount FROM vendor_credit_applications WHERE company_id = $1 AND bill_id = ANY ($2)
     ) applied
     GROUP BY bill_id`,
    [companyId, billIds],
  );
  return new Map(rows.map((row) => [row.bill_id, { cents: toCents(row.amount)!, dollarCents: toCents(row.dollars)! }]));
}

/** What pays a bill, for people who want to change it. */
export async function listApplied(client: Runner, billId: number): Promise<AppliedMoney[]> {
  const { rows } = await client.query<AppliedMoney>(
    `SELECT 'payment' AS type, id, NULL::integer AS credit_id, payment_date AS date, amount
     FROM bill_payments WHERE bill_id = $1
     UNION ALL
     SELECT 'credit', application.id, credit_id, credit_date, application.amount
     FROM vendor_credit_applications application JOIN vendor_credits credit ON credit.id = credit_id
     WHERE bill_id = $1
     ORDER BY date, id`,
    [billId],
  );
  return rows;
}
