// Recording what a trip has cost: one entry from the account that pays for it.
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import { EXPENSE_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { missingTrip, type TripRow } from './mileage.ts';

/**
 * What the browser gets back once the entry stands. It is built inside the transaction, after the
 * entry is posted and linked to the trip.
 */
export interface TripExpense {
  /** The entry's. */
  id: number;
  expense_account_id: number;
  /**
   * The trip's deductible_amount as it was read, still text, not the number that was posted.
   */
  amount: string;
  description: string;
  reopenedYears: ReopenedYear[];
}

/** Posts the trip's deduction as an expense, once for each trip: again only when that entry was deleted or voided. */
export function recordTripExpense(author: Author, id: number, body: unknown): Promise<TripExpense> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  // Read early but refused late: a missing account is reported after an unknown trip, a trip
  // already recorded and a missing travel account.
  const payingId = readId(fields.payment_account_id);
  const day = isEmptyField(fields.payment_date) ? todayLocal() : fields.payment_date;
  if (!validateDate(day, todayLocal())) throw badRequest('A valid date is required');
  return journalTransaction((client) =>
    answerOnce(client, keyedRequest(companyId, { ...fields, id }), async () => {
      // The trip comes first because the check below follows its expense_transaction_id.
      const trip = await holdRecord<TripRow>(client, 'mileage_logs', companyId, id, undefined, missingTrip);
      if (await isRecorded(client, trip)) throw badRequest('Expense already created for this mileage log');
      const expense_account_id = await findTravelAccount(client, companyId);
      if (payingId === null) throw badRequest('Choose the account that the expense is paid from');
      if (payingId === expense_account_id) throw badRequest('The expense needs another account to be paid from');
      // The column arrives as text: '65.50' becomes 65.5 and goes on, while '0.00' becomes 0 and
      // is refused below.
      const amount = Number(trip.deductible_amount);
      if (amount <= 0) throw badRequest('This trip has no deduction to record');
      const description = describeTrip(trip);
      // Keeps the day alone: '2024-03-05T09:00' is posted as 2024-03-05.
      const header = { transaction_date: String(day).slice(0, 10), description, transaction_type: 'Expense' };
      // One amount on both sides keeps the entry balanced: for 65.5, the travel account is debited
      // 65.5 and the paying account credited 65.5.
      const { id: entryId, reopenedYears } = await postEntry(client, {
        companyId,
        userId,
        header,
        lines: [
          { account_id: expense_account_id, debit: amount, credit: 0, memo: description },
          { account_id: payingId, debit: 0, credit: amount, memo: description },
        ],
      });
      // This link is what isRecorded looks up next time. It is written with the same client as the
      // entry, so that the two stand or fall together.
      await client.query('UPDATE mileage_logs SET expense_transaction_id = $2, updated_at = now() WHERE id = $1', [
        id,
        entryId,
      ]);
      const summary = `Expense of ${formatMoney(toCents(amount)!)} recorded: ${description}`;
      auditChange(client, companyId, actor, 'mileage_log', id, 'create_expense', summary);
      return { id: entryId, expense_account_id, amount: trip.deductible_amount, description, reopenedYears };
    }),
  );
}

/**
 * A trip never recorded has a null id, which equals no row in SQL, so the answer is false. A
 * deleted entry has no row either, and a voided one is filtered out. A null is_voided counts as
 * not voided.
 */
async function isRecorded(client: Runner, { expense_transaction_id: id }: TripRow): Promise<boolean> {
  const { rowCount } = await client.query('SELECT FROM transactions WHERE id = $1 AND is_voided IS NOT TRUE', [id]);
  return rowCount > 0;
}

/** The expense account whose name fits best. */
async function findTravelAccount(client: Runner, companyId: number): Promise<number> {
  // The order of the words decides before the id does: with 'Auto Repairs' (id 3) and 'Vehicle
  // Costs' (id 9), account 9 wins, as 'vehicle' stands before 'auto'. Between accounts that match
  // the same word, the lowest id wins.
  const { rows } = await client.query<{ id: number }>(
    `SELECT account.id FROM accounts account, unnest(ARRAY['mileage', 'vehicle', 'auto', 'travel']) WITH ORDINALITY word (text, place)
     WHERE company_id = $1 AND account_type IN ${EXPENSE_TYPES_SQL} AND is_active IS NOT FALSE
       AND position(word.text IN lower(account_name)) > 0
     ORDER BY place, account.id LIMIT 1`,
    [companyId],
  );
  if (rows[0]) return rows[0].id;
  throw badRequest('No vehicle/travel expense account found. Please create one in your Chart of Accounts first.');
}

/**
 * Gives, for example, 'Mileage: Office to Bank (12.5 km) - Business travel'. Number drops the
 * trailing zero of '12.50'. A missing place leaves a gap, and a null purpose gets the general
 * wording.
 */
function describeTrip(trip: TripRow): string {
  const { start_location: start, end_location: end, distance, distance_unit: unit, purpose } = trip;
  const way = `${start ?? ''} to ${end ?? ''} (${Number(distance)} ${unit})`;
  return `Mileage: ${way} - ${purpose ?? 'Business travel'}`;
}
