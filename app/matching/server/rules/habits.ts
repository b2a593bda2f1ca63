// What the company usually does with the lines of a merchant, learnt from those that it has accepted.
import type { Runner } from '../../../frame/server/database.ts';
import { merchantKey, ruleText } from '../../common/merchants.ts';

export interface Habit {
  account_id: number;
  vendor_id: number | null;
  customer_id: number | null;
  /** The text by which a rule would know the merchant. */
  pattern: string;
  /** How many lines were treated like this, and their share of all lines of the merchant. */
  count: number;
  share: number;
}

interface AcceptedLine {
  source_description: string;
  is_money_in: boolean;
  account_id: number;
  vendor_id: number | null;
  customer_id: number | null;
}

const mostLines = 20_000;

/** By merchant; money in and money out have habits of their own. */
export async function readHabits(client: Runner, companyId: number): Promise<Map<string, Habit>> {
  const { rows } = await client.query<AcceptedLine>(
    `SELECT source_description, source_amount > 0 AS is_money_in, assigned_account_id AS account_id,
       assigned_vendor_id AS vendor_id, assigned_customer_id AS customer_id
     FROM pending_transactions
     WHERE company_id = $1 AND status IN ('imported', 'archived') AND assigned_account_id IS NOT NULL
       AND assigned_split_allocations IS NULL AND link_type IS NULL
     ORDER BY source_date DESC, id DESC LIMIT $2`,
    [companyId, mostLines],
  );
  const habits = new Map<string, Habit>();
  for (const [key, lines] of Map.groupBy(rows, (line) => habitKey(line, line.is_money_in)))
    if (key) habits.set(key, findHabit(lines));
  return habits;
}

/** Empty for lines that name no merchant. */
export function habitKey(line: { source_description: string }, isMoneyIn: boolean): string {
  const key = merchantKey(line);
  return key && `${isMoneyIn ? 'in' : 'out'} ${key}`;
}

function findHabit(lines: readonly AcceptedLine[]): Habit {
  const ways = Map.groupBy(lines, (line) => line.account_id);
  const usual = [...ways.values()].reduce((most, way) => (way.length > most.length ? way : most));
  const named = usual.find((line) => line.vendor_id || line.customer_id);
  return {
    account_id: usual[0]!.account_id,
    vendor_id: named?.vendor_id ?? null,
    customer_id: named?.customer_id ?? null,
    pattern: ruleText(usual[0]!.source_description),
    count: usual.length,
    share: usual.length / lines.length,
  };
}
