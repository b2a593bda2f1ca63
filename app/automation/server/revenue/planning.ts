// Plans the recognition entries of a contract. Creation, allocation, changed obligations and modifications all come here, with
// the contract locked: whoever posts its entries locks it, too.
import { addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import {
  type Milestone,
  measuredMethods,
  type Obligation,
  type RevenueContract,
} from '../../common/revenue/contracts.ts';
import {
  type ObligationPlan,
  type PlannedEntry,
  periodEnds,
  planObligation,
  type Step,
  spreadCents,
} from '../../common/revenue/schedule.ts';

export type ContractRow = Omit<RevenueContract, 'updated_at'> & { updated_at: Date };

export const noContract = 'Contract not found';

/** Nothing of the contract changes until the transaction ends: neither its obligations nor its entries. */
export function holdContract(
  client: Transaction,
  companyId: number,
  id: number,
  updatedAt?: unknown,
): Promise<ContractRow> {
  return holdRecord<ContractRow>(client, 'revenue_contracts', companyId, id, updatedAt, noContract);
}

/** Longer than any agreement, and short enough for a schedule by weeks. */
const longestTermMonths = 12 * 50;

/** Refuses a term that ends before it begins, or that no schedule could hold. */
export function checkTerm(start: string | null, end: string | null): void {
  if (start === null || end === null) return;
  if (end < start) throw badRequest('The end date lies before the start date');
  if (end > addMonths(start, longestTermMonths)) throw badRequest('A contract can run for 50 years at most');
}

export interface PlanChange extends Partial<Pick<ObligationPlan, 'date' | 'treatment'>> {
  /** What the obligations were allocated before, by id, where that has changed. */
  formerCents?: ReadonlyMap<number, number>;
}

/**
 * Replaces what is planned for these obligations, and for the contract's own if the others leave it another part of the price.
 * Refuses when they leave less than nothing.
 */
export async function planContract(
  client: Transaction,
  contractId: number,
  obligationIds: readonly number[],
  { date = todayLocal(), treatment = 'anew', formerCents = new Map() }: PlanChange = {},
): Promise<void> {
  const hadEnded = await hasEnded(client, contractId);
  const changedIds = [...obligationIds, ...(await settleRest(client, contractId))];
  await dropPlanned(client, changedIds, treatment === 'anew' ? null : date);
  for (const obligation of await readPlannable(client, changedIds)) {
    const allocatedCents = toCents(obligation.allocated_amount)!;
    const planned = planObligation({
      method: obligation.recognition_method,
      allocatedCents,
      formerCents: formerCents.get(obligation.id) ?? allocatedCents,
      steps: stepsOf(obligation),
      settled: obligation.settled.map((entry) => ({ ...entry, cents: toCents(entry.amount)! })),
      date,
      treatment,
    });
    if (treatment === 'cumulative_catchup') await scaleMilestones(client, obligation.milestones, allocatedCents);
    await storePlanned(client, obligation, planned);
  }
  await numberEntries(client, contractId);
  if (hadEnded) await reopenContract(client, contractId);
}

/** The price of a contract: the transaction price of its latest allocation, else its value. */
export const priceSql = (contract = 'contract') =>
  `COALESCE(NULLIF(${contract}.transaction_price, 0), ${contract}.contract_value)`;

export const isLiveSql = (obligation = 'obligation') => `COALESCE(${obligation}.status, '') <> 'cancelled'`;

/** Everything that was promised is revenue: no obligation has anything left. */
export const isFulfilledSql = `NOT EXISTS (
  SELECT FROM performance_obligations obligation
  WHERE obligation.contract_id = contract.id AND ${isLiveSql()} AND allocated_amount <> recognized_amount
)`;

/** Its last entry has completed it. Somebody who completes a contract earlier leaves entries behind, which stay unposted. */
export async function hasEnded(client: Transaction, contractId: number): Promise<boolean> {
  const { rowCount } = await client.query(
    `SELECT FROM revenue_contracts contract WHERE id = $1 AND status = 'completed' AND NOT EXISTS (
       SELECT FROM revenue_recognition_entries WHERE contract_id = contract.id AND status = 'pending'
     )`,
    [contractId],
  );
  return rowCount > 0;
}

/** A contract that was completed by its last entry goes on when it gets further ones. */
export async function reopenContract(client: Transaction, contractId: number): Promise<void> {
  await client.query(
    `UPDATE revenue_contracts contract SET status = 'active', updated_at = now() WHERE id = $1 AND (
       NOT ${isFulfilledSql} OR EXISTS (
         SELECT FROM revenue_recognition_entries WHERE contract_id = contract.id AND status = 'pending'
       )
     )`,
    [contractId],
  );
}

interface OwnObligation extends Record<'name' | 'allocated_amount' | 'price' | 'rest', string> {
  id: number;
  is_live: boolean;
}

/** Gives the contract's own obligation what the others leave of the price. Answers it if that has changed. */
async function settleRest(client: Transaction, contractId: number): Promise<number[]> {
  const { rows } = await client.query<OwnObligation>(
    `SELECT own.id, name, ${isLiveSql('own')} AS is_live, own.allocated_amount, ${priceSql()} AS price, ${priceSql()} - (
       SELECT COALESCE(sum(allocated_amount), 0) FROM performance_obligations other
       WHERE other.contract_id = contract.id AND other.id <> own.id
     ) AS rest
     FROM revenue_contracts contract JOIN performance_obligations own ON own.contract_id = contract.id AND own.holds_rest
     WHERE contract.id = $1`,
    [contractId],
  );
  const [own] = rows;
  if (!own || own.rest === own.allocated_amount) return [];
  const price = formatMoney(toCents(own.price)!);
  // A cancelled one keeps what it has earned.
  const surplusCents = (own.is_live ? 0 : toCents(own.allocated_amount)!) - toCents(own.rest)!;
  if (surplusCents > 0)
    throw badRequest(`The obligations come to ${formatMoney(surplusCents)} more than the contract's price of ${price}`);
  if (!own.is_live)
    throw badRequest(
      `The obligations have to come to the contract's price of ${price}, since "${own.name}" is cancelled and takes no rest. Record a modification of the price instead.`,
    );
  await client.query('UPDATE performance_obligations SET allocated_amount = $2, updated_at = now() WHERE id = $1', [
    own.id,
    own.rest,
  ]);
  return [own.id];
}

/** What was planned before the day of a modification stays due. Nobody can have reported the progress of days to come. */
async function dropPlanned(client: Transaction, obligationIds: readonly number[], from: string | null): Promise<void> {
  await client.query(
    `DELETE FROM revenue_recognition_entries entry USING performance_obligations obligation
     WHERE obligation.id = obligation_id AND obligation_id = ANY ($1) AND entry.status = 'pending' AND (
       is_planned AND ($2::date IS NULL OR period_end IS NULL OR period_end >= $2)
       OR recognition_method = ANY ($3) AND period_end > $4
     )`,
    [obligationIds, from, measuredMethods, todayLocal()],
  );
}

/** Takes out of the contract what obligations have not earned yet. Their entries are kept on record. */
export async function dropUnrecognized(
  client: Transaction,
  contractId: number,
  obligationIds: readonly number[],
): Promise<number> {
  await cancelPending(client, obligationIds);
  const { rows } = await client.query<{ dropped: string }>(
    `SELECT COALESCE(sum(allocated_amount - recognized_amount), 0) AS dropped FROM performance_obligations
     WHERE id = ANY ($1)`,
    [obligationIds],
  );
  await client.query(
    'UPDATE performance_obligations SET allocated_amount = recognized_amount, updated_at = now() WHERE id = ANY ($1)',
    [obligationIds],
  );
  const droppedCents = toCents(rows[0]!.dropped)!;
  await changePrice(client, contractId, -droppedCents);
  await client.query(
    `UPDATE revenue_contracts contract SET status = 'completed' WHERE id = $1 AND status = 'active' AND ${isFulfilledSql}`,
    [contractId],
  );
  return droppedCents;
}

export async function cancelPending(client: Transaction, obligationIds: readonly number[]): Promise<void> {
  await client.query(
    "UPDATE revenue_recognition_entries SET status = 'cancelled' WHERE obligation_id = ANY ($1) AND status = 'pending'",
    [obligationIds],
  );
}

/** The allocated amounts of all obligations, cancelled ones too, always come to the price. */
export async function changePrice(client: Transaction, contractId: number, cents: number): Promise<void> {
  await client.query(
    `UPDATE revenue_contracts contract SET transaction_price = NULLIF(transaction_price, 0) + $2, updated_at = now(),
       contract_value = CASE WHEN ${priceSql()} + $2 = 0 THEN 0 ELSE GREATEST(contract_value + $2, 0) END
     WHERE id = $1`,
    [contractId, centsToDecimal(cents)],
  );
}

type Plannable = Obligation & {
  frequency: RevenueContract['frequency'];
  contract_start: string;
  contract_end: string | null;
  milestones: Milestone[];
  settled: { amount: string; date: string | null; name: string | null; isPlanned: boolean }[];
};

async function readPlannable(client: Transaction, obligationIds: readonly number[]): Promise<Plannable[]> {
  const { rows } = await client.query<Plannable>(
    `SELECT obligation.*, frequency, contract.start_date AS contract_start, contract.end_date AS contract_end
     FROM performance_obligations obligation JOIN revenue_contracts contract ON contract.id = obligation.contract_id
     WHERE obligation.id = ANY ($1) AND ${isLiveSql()} ORDER BY obligation.display_order, obligation.id`,
    [obligationIds],
  );
  const { rows: entries } = await client.query<Plannable['settled'][number] & { obligation_id: number }>(
    `SELECT obligation_id, recognition_amount AS amount, period_end AS date, notes AS name, is_planned AS "isPlanned"
     FROM revenue_recognition_entries WHERE obligation_id = ANY ($1) AND status <> 'cancelled'`,
    [obligationIds],
  );
  const milestones = await readMilestones(client, rows);
  for (const obligation of rows) {
    obligation.settled = entries.filter((entry) => entry.obligation_id === obligation.id);
    obligation.milestones = milestones.filter((milestone) => milestone.obligation_id === obligation.id);
  }
  return rows;
}

/** An obligation by milestones that names none is one milestone itself; others keep none that are still open. */
async function readMilestones(client: Transaction, obligations: readonly Obligation[]): Promise<Milestone[]> {
  const ids = obligations.map((obligation) => obligation.id);
  await client.query(
    `WITH dropped AS (
       DELETE FROM revenue_milestones milestone USING performance_obligations obligation
       WHERE obligation.id = milestone.obligation_id AND obligation.id = ANY ($1) AND recognition_method <> 'milestone'
         AND NOT is_completed
     )
     INSERT INTO revenue_milestones (contract_id, obligation_id, milestone_name, amount, target_date, display_order)
     SELECT contract_id, id, name, allocated_amount, end_date, display_order FROM performance_obligations obligation
     WHERE id = ANY ($1) AND recognition_method = 'milestone'
       AND NOT EXISTS (SELECT FROM revenue_milestones WHERE obligation_id = obligation.id)`,
    [ids],
  );
  const { rows } = await client.query<Milestone>(
    'SELECT * FROM revenue_milestones WHERE obligation_id = ANY ($1) ORDER BY display_order, id',
    [ids],
  );
  return rows;
}

function stepsOf(obligation: Plannable): Step[] {
  const { recognition_method: method, delivery_date } = obligation;
  if (method === 'point_in_time') return [{ date: delivery_date, weight: 1, name: null }];
  if (method === 'milestone')
    return obligation.milestones.map(({ milestone_name: name, amount, completed_date: date }) => ({
      date,
      weight: toCents(amount)!,
      name,
    }));
  const [start, end] = [
    obligation.start_date ?? obligation.contract_start,
    obligation.end_date ?? obligation.contract_end,
  ];
  if (method !== 'ratable') return [];
  if (end === null) return [{ date: null, weight: 1, name: null }];
  // An obligation may have only one of the two days itself, and the other one from its contract.
  checkTerm(start, end);
  return periodEnds(start, end, obligation.frequency).map((date) => ({ date, weight: 1, name: null }));
}

/** Those that are over, too: the next catch-up goes by what each of them counts. */
async function scaleMilestones(client: Transaction, milestones: readonly Milestone[], cents: number): Promise<void> {
  const shares = spreadCents(
    cents,
    milestones.map(({ amount }) => toCents(amount)!),
  );
  await client.query(
    `UPDATE revenue_milestones milestone SET amount = scaled.amount
     FROM unnest($1::integer[], $2::numeric[]) AS scaled (id, amount) WHERE milestone.id = scaled.id`,
    [milestones.map(({ id }) => id), shares.map(centsToDecimal)],
  );
}

async function storePlanned(
  client: Transaction,
  { id, contract_id, company_id }: Obligation,
  planned: readonly PlannedEntry[],
): Promise<void> {
  await client.query(
    `WITH planned AS (
       SELECT * FROM json_to_recordset($4) AS planned (position integer, amount numeric, date date, name text, is_planned boolean)
     ), milestone AS (
       UPDATE revenue_milestones milestone SET amount = planned.amount FROM planned
       WHERE milestone.obligation_id = $1 AND milestone.milestone_name = planned.name
     )
     INSERT INTO revenue_recognition_entries
       (obligation_id, contract_id, company_id, period_number, period_end, recognition_amount, notes, is_planned)
     SELECT $1, $2, $3, 0, date, amount, name, is_planned FROM planned ORDER BY position`,
    [
      id,
      contract_id,
      company_id,
      JSON.stringify(
        planned.map(({ cents, date, name, isPlanned }, position) => ({
          position,
          amount: centsToDecimal(cents),
          date,
          name,
          is_planned: isPlanned,
        })),
      ),
    ],
  );
}

/** Pending entries follow those that have had their turn, in the order in which they fall due. */
export async function numberEntries(client: Transaction, contractId: number): Promise<void> {
  await client.query(
    `UPDATE revenue_recognition_entries entry SET period_number = numbered.position
     FROM (
       SELECT entry.id, row_number() OVER (ORDER BY period_end, display_order, obligation.id, entry.id) + (
         SELECT COALESCE(max(period_number), 0) FROM revenue_recognition_entries
         WHERE contract_id = $1 AND status <> 'pending'
       ) AS position
       FROM revenue_recognition_entries entry JOIN performance_obligations obligation ON obligation.id = obligation_id
       WHERE entry.contract_id = $1 AND entry.status = 'pending'
     ) numbered
     WHERE entry.id = numbered.id AND period_number <> numbered.position`,
    [contractId],
  );
}
