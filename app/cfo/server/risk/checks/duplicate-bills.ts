/*
 * Looks for pairs of bills that may be one bill entered twice and turns each pair into a flag. A
 * single query does the pairing and decides closeness in days and sameness of number; the mapping
 * after it only sets the severity and the wording. The database sorts and cuts the list, so what
 * comes back is already in its final order.
 */
import { toCents } from '../../../../frame/common/money.ts';
import type { RiskFlag } from '../../../common/risk/risk.ts';
import { type Check, written } from './check.ts';

/**
 * Applied after sorting by amount, so where there are more pairs the smallest amounts fall away.
 */
const mostPairs = 200;

/**
 * The columns without a prefix belong to the bill with the higher id, which is the one the flag
 * points at.
 */
interface Pair {
  first_id: number;
  first_number: string | null;
  first_date: string;
  first_entry: number | null;
  id: number;
  number: string | null;
  date: string;
  entry: number | null;
  amount: string;
  vendor_id: number;
  vendor_name: string | null;
  days: number;
  has_same_number: boolean;
}

/** Two bills of a vendor over the same amount, a few days apart or with the same number. */
export const duplicateBills: Check = async ({ client, companyId, window, materiality }) => {
  // `second.id > first.id` keeps a bill from matching itself and gives a pair once; three equal
  // bills still make three pairs. The later date must lie in the window, so the earlier bill may
  // be older than it. A missing or blank number never counts as the same: 7 days is the limit
  // then, 120 with equal numbers.
  const { rows } = await client.query<Pair>(
    `SELECT first.id AS first_id, first.bill_number AS first_number, first.bill_date AS first_date,
       first.transaction_id AS first_entry, second.id, second.bill_number AS number, second.bill_date AS date,
       second.transaction_id AS entry, second.total_amount AS amount, vendor.id AS vendor_id,
       COALESCE(NULLIF(vendor_name, ''), NULLIF(company_name, '')) AS vendor_name, days, has_same_number
     FROM bills first
     JOIN bills second ON second.vendor_id = first.vendor_id AND second.total_amount = first.total_amount
       AND second.id > first.id AND second.company_id = $1
     JOIN vendors vendor ON vendor.id = first.vendor_id
     CROSS JOIN LATERAL (
       SELECT abs(second.bill_date - first.bill_date) AS days,
         COALESCE(btrim(first.bill_number) = btrim(second.bill_number) AND btrim(first.bill_number) <> '', FALSE)
           AS has_same_number
     ) pair
     WHERE first.company_id = $1 AND first.total_amount > 0
       AND GREATEST(first.bill_date, second.bill_date) BETWEEN $2 AND $3
       AND (days <= 7 OR has_same_number AND days <= 120)
       AND COALESCE(first.status, '') NOT IN ('void', 'voided') AND COALESCE(second.status, '') NOT IN ('void', 'voided')
     ORDER BY second.total_amount DESC, first.id, second.id LIMIT ${mostPairs}`,
    [companyId, window.from, window.to],
  );
  return rows.map((pair): RiskFlag => {
    const { first_date, date, number, amount, vendor_name: name, days, has_same_number: isSame } = pair;
    const apart = days === 0 ? 'the same day' : `${days} ${days === 1 ? 'day' : 'days'} apart`;
    // Both ids are in the key, so dismissing one pair leaves other pairs of the same bill
    // standing. Severity compares cents with cents: at a materiality of 2,500 a bill of 2,500.00
    // is high even without a shared number.
    return {
      key: `dup_bill:${pair.first_id}:${pair.id}`,
      check: 'duplicate_bill',
      severity: isSame || toCents(amount)! >= materiality * 100 ? 'high' : 'medium',
      title: `Possible duplicate bill from ${name ?? 'a vendor'}`,
      explanation: `Two bills from ${name ?? 'the same vendor'} for ${written(amount)}${
        isSame ? ` carry the same bill number (${number!.trim()}),` : ''
      } dated ${first_date} and ${date} (${apart}). If both were paid, the vendor was paid twice.`,
      amount: Number(amount),
      date,
      transaction_id: pair.entry,
      transaction_type: 'Bill',
      document: { type: 'bill', id: pair.id, number },
      related: [
        {
          transaction_id: pair.first_entry,
          document: { type: 'bill', id: pair.first_id, number: pair.first_number },
          date: first_date,
        },
      ],
      vendor: { id: pair.vendor_id, name },
    };
  });
};
