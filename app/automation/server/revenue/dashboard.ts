// The figures of all revenue contracts of a company at a glance.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, shareCents, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { RevenueDashboard } from '../../common/revenue/contracts.ts';

/**
 * Runs four queries one after the other on the given client and works out the totals here, in
 * cents.
 */
export async function readDashboard(client: Runner, companyId: number): Promise<RevenueDashboard> {
  // One row per status, whatever the status, so the totals below can exceed the sum of byMethod,
  // which takes only active and completed contracts.
  const { rows: statuses } = await client.query<{ status: string; count: number; value: string; recognized: string }>(
    `SELECT status, count(*), sum(contract_value) AS value, sum(recognized_amount) AS recognized
     FROM revenue_contracts WHERE company_id = $1 GROUP BY status`,
    [companyId],
  );
  // Without GROUP BY the aggregate gives exactly one row even when nothing is due, so due[0]
  // exists, and COALESCE turns the null sum of no entries into 0.
  const { rows: due } = await client.query<{ count: number; amount: string }>(
    `SELECT count(*), COALESCE(sum(recognition_amount), 0) AS amount FROM revenue_recognition_entries
     WHERE company_id = $1 AND status = 'pending' AND period_end <= $2`,
    [companyId, todayLocal()],
  );
  const { rows: byMethod } = await client.query<RevenueDashboard['byMethod'][number]>(
    `SELECT recognition_method, count(*)::integer, sum(contract_value)::float AS total_value,
       sum(recognized_amount)::float AS recognized
     FROM revenue_contracts WHERE company_id = $1 AND status IN ('active', 'completed')
     GROUP BY recognition_method ORDER BY sum(contract_value) DESC, recognition_method`,
    [companyId],
  );
  // No lower bound on the date: overdue pending entries come first, and the entry id keeps the
  // order stable within a day.
  const { rows: upcoming } = await client.query<RevenueDashboard['upcoming'][number]>(
    `SELECT period_end, recognition_amount, contract_name
     FROM revenue_recognition_entries entry JOIN revenue_contracts contract ON contract.id = contract_id
     WHERE entry.company_id = $1 AND entry.status = 'pending' ORDER BY period_end, entry.id LIMIT 10`,
    [companyId],
  );
  const sumOf = (part: 'value' | 'recognized') => statuses.reduce((sum, row) => sum + toCents(row[part])!, 0);
  // A status that no contract has is missing from the rows and counts as 0.
  const countOf = (status: string) => Number(statuses.find((row) => row.status === status)?.count ?? 0);
  // Both stay in cents until the end, so the deferred rest is an exact difference; the rate is 0
  // without a positive value, which avoids dividing by zero.
  const [value, recognized] = [sumOf('value'), sumOf('recognized')];
  return {
    totalContractValue: centsToNumber(value),
    totalRecognized: centsToNumber(recognized),
    totalDeferred: centsToNumber(value - recognized),
    recognitionRate: value > 0 ? shareCents(100, recognized, value) : 0,
    activeContracts: countOf('active'),
    completedContracts: countOf('completed'),
    pendingEntries: Number(due[0]!.count),
    pendingAmount: centsToNumber(toCents(due[0]!.amount)!),
    byMethod,
    upcoming,
  };
}
