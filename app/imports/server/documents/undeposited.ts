// Payments of the history that went to the bank with a later deposit. They don't wait in Undeposited Funds again.
import { toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { findUndepositedFunds } from '../../../receivables/server/deposits/undeposited-funds.ts';
import { isMigratedSql } from './imported-lines.ts';

interface Received {
  id: number;
  party_id: number | null;
  day: string;
  amount: string;
  /** The account of the payment is still this one. */
  waits: boolean;
  line_id: number;
  transaction_id: number | null;
}

interface Taken {
  party_id: number | null;
  day: string;
  amount: string;
  bank_id: number | null;
}

/** Works out anew which payments wait, since a deposit may have come, or gone with its import. */
export async function settleUndeposited(client: Transaction, companyId: number): Promise<void> {
  const fundsId = await findUndepositedFunds(client, companyId);
  if (fundsId === null) return;
  const { rows: received } = await client.query<Received>(
    `SELECT payment.id, customer_id AS party_id, payment_date AS day, payment_amount AS amount, payment.transaction_id,
       deposit_to_account_id IS NOT DISTINCT FROM $2 AS waits, COALESCE(journal_line_id, own.id) AS line_id
     FROM customer_payments payment
     LEFT JOIN transaction_entries stood ON stood.id = journal_line_id
     LEFT JOIN LATERAL (
       SELECT id FROM transaction_entries line
       WHERE line.transaction_id = payment.transaction_id AND line.entity_type = 'customer' AND credit > 0 LIMIT 1
     ) own ON true
     WHERE payment.company_id = $1 AND import_batch_id IS NOT NULL AND bank_deposit_id IS NULL AND voided_at IS NULL
       AND EXISTS (
         SELECT FROM transaction_entries line
         WHERE line.transaction_id = COALESCE(payment.transaction_id, stood.transaction_id) AND line.account_id = $2 AND debit > 0
       )
     ORDER BY payment_date, payment.id`,
    [companyId, fundsId],
  );
  if (received.length === 0) return;
  const { rows: taken } = await client.query<Taken>(
    `SELECT line.entity_id AS party_id, line.transaction_date AS day, credit AS amount, (
       SELECT account_id FROM transaction_entries bank
       WHERE bank.transaction_id = line.transaction_id AND debit > 0 ORDER BY debit DESC, id LIMIT 1
     ) AS bank_id
     FROM transaction_entries line JOIN transactions entry ON entry.id = line.transaction_id
     WHERE line.account_id = $2 AND credit > 0 AND entry.company_id = $1 AND ${isMigratedSql()} AND NOT is_voided
     ORDER BY line.transaction_date, line.id`,
    [companyId, fundsId],
  );
  const { rows: others } = await client.query<{ amount: string }>(
    `SELECT COALESCE(sum(debit), 0) AS amount FROM transaction_entries line JOIN transactions entry ON entry.id = transaction_id
     WHERE line.account_id = $2 AND entry.company_id = $1 AND ${isMigratedSql()} AND NOT is_voided`,
    [companyId, fundsId],
  );
  const ofPayments = received.reduce((sum, payment) => sum + toCents(payment.amount)!, 0);
  const banks = matchDeposits(received, taken, toCents(others[0]!.amount)! - ofPayments);
  const gone = received.filter((payment) => banks.has(payment) && payment.waits);
  const back = received.filter((payment) => !banks.has(payment) && !payment.waits);
  await client.query(
    `UPDATE transactions SET owner_type = NULL, owner_id = NULL WHERE id = ANY ($1) AND owner_type = 'payment'`,
    [gone.map((payment) => payment.transaction_id)],
  );
  await client.query(
    `UPDATE customer_payments SET deposit_to_account_id = account_id, transaction_id = NULL, journal_line_id = line_id
     FROM unnest($1::integer[], $2::integer[], $3::integer[]) AS given (id, account_id, line_id)
     WHERE customer_payments.id = given.id`,
    [
      [...gone, ...back].map((payment) => payment.id),
      [...gone.map((payment) => banks.get(payment) ?? null), ...back.map(() => fundsId)],
      [...gone, ...back].map((payment) => payment.line_id),
    ],
  );
}

/**
 * Which payments were taken to the bank, and to which. What a deposit holds besides comes from the opening balance and from
 * sales that were paid at once; only what these can't have covered was made of payments, the oldest first.
 */
function matchDeposits(
  received: readonly Received[],
  taken: readonly Taken[],
  otherCents: number,
): Map<Received, number | null> {
  const banks = new Map<Received, number | null>();
  const waiting = Map.groupBy(received, (payment) => toCents(payment.amount)!);
  let rest = -otherCents;
  let bank: number | null = null;
  for (const deposit of taken) {
    const cents = toCents(deposit.amount)!;
    const candidates = waiting.get(cents) ?? [];
    // Among very many of one amount the oldest few will do.
    const likely = candidates.slice(0, 200).filter((each) => each.day <= deposit.day);
    const payment = likely.find((each) => each.party_id === deposit.party_id) ?? likely[0];
    if (payment) {
      candidates.splice(candidates.indexOf(payment), 1);
      banks.set(payment, deposit.bank_id);
    } else {
      rest += cents;
      bank = deposit.bank_id;
    }
  }
  for (const payment of received) {
    const cents = toCents(payment.amount)!;
    if (rest <= 0) break;
    if (banks.has(payment) || cents > rest) continue;
    banks.set(payment, bank);
    rest -= cents;
  }
  return banks;
}
