// What a client holds in a trust account, and how much of it can leave on a day. Money lies in places: at each matter, and
// at client level. No place may go below zero on any day, whatever is posted later or dated back.
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';

/** Money of one client in one trust account. */
export interface ClientMoney {
  trustAccountId: number;
  customerId: number;
}

/** Cents that lie at a matter, or at client level. */
export interface TrustPart {
  matter_id: number | null;
  cents: number;
}

/**
 * All that the client holds in the account, or what a matter of theirs holds. Whoever decides by it asks on the client of a
 * posting, which holds the posting lock.
 */
export async function getTrustClientBalance(
  companyId: number,
  trustAccountId: number,
  customerId: number,
  matterId: number | null = null,
  client: Runner = database,
): Promise<number> {
  const { rows } = await client.query<{ balance: string }>(
    `SELECT COALESCE(sum(signed_amount), 0) AS balance FROM trust_ledger_entries
     WHERE company_id = $1 AND trust_account_id = $2 AND customer_id = $3 AND ($4::integer IS NULL OR matter_id = $4)`,
    [companyId, trustAccountId, customerId, matterId],
  );
  return centsToNumber(toCents(rows[0]!.balance)!);
}

/** Where money can be taken from: from one matter alone, or from wherever it lies, beginning with a matter. */
export type TrustSource = { only: number } | { first: number | null };

/** What can leave on the day, by place, in the order in which it is taken. So many of the client's cents stay there. */
export async function readAvailable(
  client: Transaction,
  money: ClientMoney,
  day: string,
  source: TrustSource,
  staying = 0,
): Promise<TrustPart[]> {
  const places = (await readLowest(client, money, day)).filter((place) => place.cents > 0);
  let left = places.reduce((sum, place) => sum + place.cents, 0) - staying;
  const first = 'only' in source ? source.only : source.first;
  const rank = ({ matter_id }: TrustPart) => (matter_id === first ? 0 : matter_id === null ? 1 : 2);
  return places
    .filter(({ matter_id }) => !('only' in source) || matter_id === source.only)
    .toSorted((one, other) => rank(one) - rank(other) || (one.matter_id ?? 0) - (other.matter_id ?? 0))
    .map(({ matter_id, cents }) => {
      const free = Math.max(Math.min(cents, left), 0);
      left -= free;
      return { matter_id, cents: free };
    });
}

/** Parts the amount by the places that it leaves. */
export function takeFrom(
  available: readonly TrustPart[],
  cents: number,
  refuse: (held: string) => string,
): TrustPart[] {
  const held = available.reduce((sum, place) => sum + place.cents, 0);
  if (cents > held) throw new Refusal(422, refuse(`$${centsToDecimal(held)}`));
  let left = cents;
  return available
    .map(({ matter_id, cents }) => {
      const taken = Math.min(cents, left);
      left -= taken;
      return { matter_id, cents: taken };
    })
    .filter((part) => part.cents > 0);
}

/** What each place holds at least from the day on: more can't leave then without taking what was paid out later. */
export async function readLowest(client: Transaction, money: ClientMoney, day: string): Promise<TrustPart[]> {
  const { rows } = await client.query<{ matter_id: number | null; lowest: string }>(
    `SELECT matter_id, LEAST(min(balance), COALESCE(sum(amount) FILTER (WHERE day = $3), 0)) AS lowest
     FROM (
       SELECT matter_id, day, amount, sum(amount) OVER (PARTITION BY matter_id ORDER BY day) AS balance
       FROM (
         SELECT matter_id, GREATEST(entry_date, $3::date) AS day, sum(signed_amount) AS amount
         FROM trust_ledger_entries WHERE trust_account_id = $1 AND customer_id = $2 GROUP BY 1, 2
       ) moved
     ) held GROUP BY matter_id`,
    [money.trustAccountId, money.customerId, day],
  );
  return rows.map(({ matter_id, lowest }) => ({ matter_id, cents: toCents(lowest)! }));
}

/**
 * Adjustments tell whose the money is that the account held already when it became a trust account. What they come to
 * beyond that is nobody's: paid out, it would be other clients' money. A client with adjustments leaves that much there,
 * at most all of their own.
 */
export async function readUncovered(client: Transaction, { trustAccountId, customerId }: ClientMoney): Promise<number> {
  const { rows } = await client.query<{ uncovered: string }>(
    `SELECT GREATEST(LEAST(
       COALESCE(sum(signed_amount), 0) - (SELECT COALESCE(trust_opening_balance, 0) FROM accounts WHERE id = $1),
       COALESCE(sum(signed_amount) FILTER (WHERE customer_id = $2), 0)
     ), 0) AS uncovered
     FROM trust_ledger_entries WHERE trust_account_id = $1 AND entry_type = 'adjustment'`,
    [trustAccountId, customerId],
  );
  return toCents(rows[0]!.uncovered)!;
}
