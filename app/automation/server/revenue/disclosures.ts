// What the notes to the statements say of all revenue contracts: earned and to come, billed and not.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { type ReportCall, readPeriod, readReportDate } from '../../../reports/server/engine/report-scope.ts';
import {
  _bucketDate,
  _bucketLabel,
  type ContractPositionRollforward,
  type DeferredRevenueRollforward,
  type PositionChange,
  type RemainingObligations,
  type RevenueWaterfall,
  readGrouping,
} from '../../common/revenue/disclosures.ts';
import { priceSql } from './planning.ts';

/**
 * Adds up entries by day in SQL and by bucket here. An entry counts on the day it was recognized,
 * or else at the end of its period; cancelled entries and those of cancelled contracts are left
 * out.
 */
export async function revenueWaterfallHandler(call: ReportCall): Promise<RevenueWaterfall> {
  const grouping = readGrouping(call.query.grouping);
  const { rows } = await query<DaySum & { is_recognized: boolean }>(
    `SELECT COALESCE(recognized_date, period_end) AS day, status = 'recognized' AS is_recognized,
       sum(recognition_amount) AS amount
     FROM revenue_recognition_entries
     WHERE company_id = $1 AND status <> 'cancelled' AND COALESCE(recognized_date, period_end) IS NOT NULL
       AND contract_id NOT IN (SELECT id FROM revenue_contracts WHERE company_id = $1 AND status = 'cancelled')
     GROUP BY 1, 2`,
    [call.companyId],
  );
  const sums = new Map<string, { recognized: number; future: number }>();
  const totals = { recognized: 0, future: 0 };
  // One day can come as two rows, recognized and not, and several days share a bucket, so amounts
  // are added to what the map already holds.
  for (const { day, is_recognized, amount } of rows) {
    const bucket = _bucketDate(day, grouping)!;
    const sum = sums.get(bucket) ?? { recognized: 0, future: 0 };
    const part = is_recognized ? 'recognized' : 'future';
    sum[part] += toCents(amount)!;
    totals[part] += toCents(amount)!;
    sums.set(bucket, sum);
  }
  let cumulative = 0;
  // The running total needs the buckets in time order. The default sort compares the pairs as
  // text, which begins with the unique bucket date, so ISO dates sort correctly: 900 followed by
  // 300 gives 900 and then 1200.
  const buckets = [...sums].sort().map(([bucket, { recognized, future }]) => {
    cumulative += recognized + future;
    return {
      bucket,
      label: _bucketLabel(bucket, grouping),
      recognized: centsToNumber(recognized),
      future: centsToNumber(future),
      total: centsToNumber(recognized + future),
      cumulative: centsToNumber(cumulative),
    };
  });
  return {
    grouping,
    as_of: readReportDate(call, 'asOf') ?? todayLocal(),
    total_recognized: centsToNumber(totals.recognized),
    total_future: centsToNumber(totals.future),
    total_contracted: centsToNumber(totals.recognized + totals.future),
    buckets,
  };
}

/**
 * The amount is decimal text from the database and goes through toCents before adding. Rows of
 * different origin may share a day, so readers must sum and not overwrite.
 */
interface DaySum {
  day: string;
  amount: string;
}

/** Contracts that were modified after the day, with the terms that they had on it. */
const laterModified = `
  SELECT DISTINCT ON (contract_id) contract_id, after_snapshot->'terms_before' AS terms
  FROM contract_modifications modification JOIN revenue_contracts contract ON contract.id = contract_id
  WHERE modification.company_id = $1 AND modification_date > $2 AND after_snapshot->'terms_before' IS NOT NULL
    AND LEAST(start_date, contract.created_at::date) <= $2
  ORDER BY contract_id, modification_date, modification.id`;

/**
 * Contracts that are agreed and not cancelled. One that is completed has nothing left; on an earlier day it still had what has
 * become revenue since.
 */
const agreedContracts = `
  SELECT id, contract_name, customer_id, recognized_amount,
    CASE WHEN terms IS NOT NULL THEN (terms->>'price')::numeric(15,2)
      WHEN status = 'completed' THEN recognized_amount ELSE ${priceSql()} END AS agreed
  FROM revenue_contracts contract LEFT JOIN modified ON modified.contract_id = contract.id
  WHERE company_id = $1 AND (status NOT IN ('draft', 'cancelled') OR terms IS NOT NULL)
    AND LEAST(start_date, created_at::date) <= $2`;

/**
 * Gets the remainder per contract and the expected days from two separate queries, which run side
 * by side for the same day, and then reconciles them through unscheduled.
 */
export async function remainingObligationsHandler(call: ReportCall): Promise<RemainingObligations> {
  const asOf = readReportDate(call, 'asOf') ?? todayLocal();
  const [contracts, days] = await Promise.all([
    readRemaining(call.companyId, asOf),
    readExpected(call.companyId, asOf),
  ]);
  const [inYear, inTwoYears] = [addMonths(asOf, 12), addMonths(asOf, 24)];
  // Days are ISO text, so plain comparison orders them by date.
  const sumOf = (isIn: (day: string) => boolean) =>
    days.reduce((sum, { day, amount }) => (isIn(day) ? sum + toCents(amount)! : sum), 0);
  const remaining = contracts.reduce((sum, contract) => sum + toCents(contract.remaining)!, 0);
  // The ranges don't overlap: a day exactly twelve months ahead belongs to the first only. The
  // first has no lower bound, so entries that are overdue but still pending fall into it.
  const [first, second, later] = [
    sumOf((day) => day <= inYear),
    sumOf((day) => day > inYear && day <= inTwoYears),
    sumOf((day) => day > inTwoYears),
  ];
  // within_24_months holds the second year alone, without the first. Whatever no dated entry
  // covers ends up in unscheduled: 900 left with 600, 200 and 0 scheduled leaves 100.
  return {
    as_of: asOf,
    total_remaining: centsToNumber(remaining),
    within_12_months: centsToNumber(first),
    within_24_months: centsToNumber(second),
    later: centsToNumber(later),
    unscheduled: centsToNumber(remaining - first - second - later),
    contracts: contracts.map((contract) => ({
      ...contract,
      allocated: Number(contract.allocated),
      recognized: Number(contract.recognized),
      remaining: Number(contract.remaining),
    })),
  };
}

/**
 * Amounts arrive as decimal text and become numbers in the handler. The customer name is null when
 * the join finds no customer.
 */
interface RemainingRow {
  contract_id: number;
  contract_name: string;
  customer_name: string | null;
  allocated: string;
  recognized: string;
  remaining: string;
}

/**
 * Winds the contracts back to the day: what was recognized after it is taken off the current
 * total. With 900 agreed and 500 recognized by now, 200 of it later than the day, recognized is
 * 300 and remaining 600.
 */
async function readRemaining(companyId: number, asOf: string): Promise<RemainingRow[]> {
  // The shared fragments expect the company as $1 and the day as $2, and agreed reads from
  // modified, so these names and positions must stay.
  const { rows } = await query<RemainingRow>(
    `WITH modified AS (${laterModified}), agreed AS (${agreedContracts}), later AS (
       SELECT contract_id, sum(recognition_amount) AS amount FROM revenue_recognition_entries
       WHERE company_id = $1 AND status = 'recognized' AND recognized_date > $2 GROUP BY contract_id
     )
     SELECT agreed.id AS contract_id, contract_name, customer_name, agreed AS allocated,
       recognized_amount - COALESCE(later.amount, 0) AS recognized,
       agreed - recognized_amount + COALESCE(later.amount, 0) AS remaining
     FROM agreed LEFT JOIN later ON later.contract_id = agreed.id LEFT JOIN customers customer ON customer.id = customer_id
     WHERE agreed - recognized_amount + COALESCE(later.amount, 0) <> 0
     ORDER BY remaining DESC, agreed.id`,
    [companyId, asOf],
  );
  return rows;
}

/** When what is left becomes revenue, or has become it since. Few contracts don't count, so those are left out. */
async function readExpected(companyId: number, asOf: string): Promise<DaySum[]> {
  // Joins three sources: pending entries by period end, entries recognized after the day, and the
  // old schedule of contracts modified since. The modified ones are kept out of the first two, or
  // they would count twice. A contract that is completed and also modified has two rows in
  // uncounted, and the second still excludes it. UNION ALL matters, since UNION would drop one of
  // two equal rows of day and amount.
  const { rows } = await query<DaySum>(
    `WITH modified AS (${laterModified}), uncounted AS (
       SELECT id, status FROM revenue_contracts
       WHERE company_id = $1 AND (status IN ('draft', 'cancelled', 'completed') OR LEAST(start_date, created_at::date) > $2)
       UNION ALL SELECT contract_id, 'modified' FROM modified
     )
     SELECT period_end AS day, sum(recognition_amount) AS amount FROM revenue_recognition_entries
     WHERE company_id = $1 AND status = 'pending' AND period_end IS NOT NULL
       AND contract_id NOT IN (SELECT id FROM uncounted)
     GROUP BY period_end
     UNION ALL
     SELECT recognized_date, sum(recognition_amount) FROM revenue_recognition_entries
     WHERE company_id = $1 AND status = 'recognized' AND recognized_date > $2
       AND contract_id NOT IN (SELECT id FROM uncounted WHERE status <> 'completed')
     GROUP BY recognized_date
     UNION ALL
     SELECT date, amount FROM modified, jsonb_to_recordset(terms->'schedule') AS entry (date date, amount numeric(15,2))
     WHERE date > $2`,
    [companyId, asOf],
  );
  return rows;
}

/** Of one contract, in cents, at both ends of a period. */
interface Position {
  /**
   * First the state at the close of the day before the period, then at the close of its last day;
   * both are totals to date, not movements.
   */
  billed: [number, number];
  recognized: [number, number];
}

/** Contracts know what they have recognized to date, so only later entries are read. */
async function readPositions(companyId: number, from: string, to: string): Promise<Position[]> {
  // $2 is the day before the period and $3 its last day. A contract with 800 recognized by now,
  // 400 of it after February and 200 after March, gets 400 and 600 for March. Bills and entries
  // are each summed per contract before joining, so that they don't multiply each other, and
  // COALESCE covers contracts without either.
  const { rows } = await query<Record<'billed_before' | 'billed' | 'recognized_before' | 'recognized', string>>(
    `SELECT COALESCE(billed_before, 0) AS billed_before, COALESCE(billed, 0) AS billed,
       recognized_amount - COALESCE(since_beginning, 0) AS recognized_before,
       recognized_amount - COALESCE(since_end, 0) AS recognized
     FROM revenue_contracts contract LEFT JOIN (
       SELECT contract_id, sum(amount) AS billed, sum(amount) FILTER (WHERE invoice_date <= $2) AS billed_before
       FROM contract_invoice_links link JOIN invoices invoice ON invoice.id = invoice_id
       WHERE company_id = $1 AND invoice_date <= $3 GROUP BY contract_id
     ) billing ON billing.contract_id = contract.id LEFT JOIN (
       SELECT contract_id, sum(recognition_amount) AS since_beginning,
         sum(recognition_amount) FILTER (WHERE recognized_date > $3) AS since_end
       FROM revenue_recognition_entries
       WHERE company_id = $1 AND status = 'recognized' AND recognized_date > $2 GROUP BY contract_id
     ) later ON later.contract_id = contract.id
     WHERE contract.company_id = $1`,
    [companyId, addDays(from, -1), to],
  );
  return rows.map((row) => ({
    billed: [toCents(row.billed_before)!, toCents(row.billed)!],
    recognized: [toCents(row.recognized_before)!, toCents(row.recognized)!],
  }));
}

const periodNames = ['periodStart', 'periodEnd'] as const;

/**
 * Compares recognized with billed at both ends of the period. Recognized above billed is an asset,
 * the reverse a liability, so one contract is never both at the same moment.
 */
export async function contractPositionHandler(call: ReportCall): Promise<ContractPositionRollforward> {
  const { from, to } = readPeriod(call, periodNames);
  const positions = await readPositions(call.companyId, from, to);
  // Each contract nets by itself: what one customer still owes for doesn't make up for what another one has paid ahead.
  const sumAt = (end: 0 | 1, sign: 1 | -1) =>
    positions.reduce((sum, { billed, recognized }) => sum + Math.max(sign * (recognized[end] - billed[end]), 0), 0);
  const change = (sign: 1 | -1): PositionChange => {
    const [beginning, ending] = [sumAt(0, sign), sumAt(1, sign)];
    return {
      beginning: centsToNumber(beginning),
      net_change: centsToNumber(ending - beginning),
      ending: centsToNumber(ending),
    };
  };
  return {
    period_start: from,
    period_end: to,
    contract_asset: change(1),
    contract_liability: change(-1),
    note: 'Net change = ending − beginning. Additions and releases are not separately tracked in v1; this matches the underlying billed-vs-recognized snapshots.',
  };
}

/**
 * Splits the movement of each contract so that beginning + additions - releases = ending holds for
 * it, and therefore for the sums as well.
 */
export async function deferredRevenueHandler(call: ReportCall): Promise<DeferredRevenueRollforward> {
  const { from, to } = readPeriod(call, periodNames);
  const sums = { beginning: 0, additions: 0, releases: 0, ending: 0 };
  for (const { billed, recognized } of await readPositions(call.companyId, from, to)) {
    // Revenue earned beyond the bills at either end. With recognized going from 400 to 600 and
    // billed from 100 to 1000 this is 300 and then 0; of the 900 billed, 300 settles, 600 is added
    // and 200 released.
    const [unbilledBefore, unbilled] = [0, 1].map((end) => Math.max(recognized[end]! - billed[end]!, 0)) as [
      number,
      number,
    ];
    const billings = billed[1] - billed[0];
    // Bills for what was earned ahead of them settle that first, and what is earned ahead releases nothing.
    const settling = Math.min(unbilledBefore, billings);
    // What was earned in the period without a bill: the growth of the unbilled part plus what
    // bills took off it. Unbilled going from 300 to 350 with 50 settled means 100 earned ahead, so
    // 100 of revenue releases nothing.
    const ahead = unbilled - unbilledBefore + settling;
    sums.beginning += Math.max(billed[0] - recognized[0], 0);
    sums.additions += billings - settling;
    sums.releases += recognized[1] - recognized[0] - ahead;
    // Taken from the balances and not from the movements above.
    sums.ending += Math.max(billed[1] - recognized[1], 0);
  }
  return {
    period_start: from,
    period_end: to,
    beginning: centsToNumber(sums.beginning),
    additions: centsToNumber(sums.additions),
    releases: centsToNumber(sums.releases),
    ending: centsToNumber(sums.ending),
  };
}
