// Hours recorded by hand. Once they are billed, or when they come from the time clock, they no longer change here.
import { readDate, readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, priceLine } from '../../../frame/common/money.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, decimalColumn, readId, readReference } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import type { TimeEntry } from '../../common/time-entries.ts';

/**
 * One sentence for both cases, an entry that is not there and one already billed, so the caller is
 * not told which it was.
 */
export const missingOpenEntry = 'Time entry not found or already invoiced';

const rateColumn = { digits: 15, decimals: 4 };
export const readRate = decimalColumn('The hourly rate', rateColumn);

/** Who records hours. `seesOwnOnly`: contractors change nobody else's. */
export interface Timekeeper {
  companyId: number;
  userId: number | null;
  seesOwnOnly: boolean;
}

/**
 * Only the role `contractor` limits somebody to their own entries. The user can be null, and
 * entries are then stored without one.
 */
export function timekeeperOf({ companyId, localUserId, userRole }: CompanyCall): Timekeeper {
  return { companyId, userId: localUserId, seesOwnOnly: userRole === 'contractor' };
}

export function createEntry({ companyId, userId }: Timekeeper, body: unknown): Promise<TimeEntry> {
  const fields = fieldsOf(body);
  const entry_date = readDate(fields.entry_date);
  // Zero is caught here with the missing fields; negative or too many hours are left to
  // `readHours`, which has its own sentence.
  if (!entry_date || isEmptyField(fields.hours) || Number(fields.hours) === 0)
    throw badRequest('Entry date and hours are required');
  const hours = readHours(fields.hours);
  return saveOnce(companyId, body, async (client) => {
    const typedRate = readRate(fields.hourly_rate);
    const matter = isEmptyField(fields.matter_id)
      ? null
      : await readMatter(client, companyId, readId(fields.matter_id), userId, entry_date);
    // `??` passes over null only, so a typed rate of 0 stays and makes the amount 0.00. The
    // matter's rate steps in only where nothing was typed.
    const hourly_rate = typedRate ?? matter?.rate ?? null;
    const references = await readReferences(client, companyId, fields);
    // The matter is spread after the references so that its customer replaces the one in the body.
    // The other way round, an entry could name one customer and a matter of another.
    return insertRow<TimeEntry>(client, 'time_entries', companyId, {
      ...references,
      ...(matter && { customer_id: matter.customer_id, matter_id: matter.id }),
      user_id: userId,
      entry_date,
      hours,
      description: readText(fields.description),
      billable: readBillable(fields.billable),
      hourly_rate,
      total_amount: amountOf(hours, hourly_rate),
    });
  });
}

/**
 * The body replaces the entry: customer, project, description and rate become empty where it
 * leaves them out. Date, hours and the billable mark keep their stored values.
 */
export function changeEntry(timekeeper: Timekeeper, id: number, body: unknown): Promise<TimeEntry> {
  const fields = fieldsOf(body);
  const entry_date = readDate(fields.entry_date);
  const hours = isEmptyField(fields.hours) ? null : readHours(fields.hours);
  const rate = readRate(fields.hourly_rate);
  // Unlike in `createEntry`, a rate of 0 means none here, and the amount becomes null instead of
  // 0.00.
  const hourly_rate = Number(rate) === 0 ? null : rate;
  return transaction(async (client) => {
    const stored = await holdOpenEntry(client, timekeeper, id, fields.updated_at);
    const isRunning = stored.timer_start !== null && stored.timer_end === null;
    // Stopping a timer writes the elapsed time over the hours, so a correction typed while it runs
    // would be lost.
    if (isRunning && hours !== null)
      throw new Refusal(409, 'This timer is still running. Stop it to correct its hours.');
    const references = await readReferences(client, timekeeper.companyId, fields);
    const changed = await updateRow<TimeEntry>(client, 'time_entries', timekeeper.companyId, id, {
      ...references,
      entry_date: entry_date ?? stored.entry_date,
      hours: hours ?? stored.hours,
      description: readText(fields.description),
      billable: readBillable(fields.billable, stored.billable),
      hourly_rate,
      total_amount: amountOf(hours ?? stored.hours, hourly_rate),
      updated_at: new Date(),
    });
    return changed!;
  });
}

export function removeEntry(timekeeper: Timekeeper, id: number): Promise<void> {
  return transaction(async (client) => {
    // Has to come first: the delete itself names nothing but the id and leaves every condition to
    // this check.
    await holdOpenEntry(client, timekeeper, id);
    await client.query('DELETE FROM time_entries WHERE id = $1', [id]);
  });
}

type HeldEntry = Omit<TimeEntry, 'updated_at'> & { updated_at: Date };

/**
 * The shared gate for changing and deleting. Billed entries are refused before the owner is looked
 * at, so a contractor asking for a colleague's billed entry gets the 404, not the 403. Only a
 * change passes `updatedAt`; a delete goes ahead whatever the caller last saw.
 */
async function holdOpenEntry(
  client: Transaction,
  timekeeper: Timekeeper,
  id: number,
  updatedAt?: unknown,
): Promise<HeldEntry> {
  const { companyId } = timekeeper;
  const entry = await holdRecord<HeldEntry>(client, 'time_entries', companyId, id, updatedAt, missingOpenEntry);
  if (entry.invoiced) throw notFound(missingOpenEntry);
  refuseOthers(timekeeper, entry);
  if (entry.punch_id)
    throw new Refusal(409, 'These hours come from the time clock. Correct or reject the punch there instead.');
  return entry;
}

export function refuseOthers({ seesOwnOnly, userId }: Timekeeper, entry: Pick<TimeEntry, 'user_id'>): void {
  if (seesOwnOnly && entry.user_id !== userId) throw forbidden('These hours were recorded by somebody else.');
}

/** What the hours cost, or null without a rate. */
export function amountOf(hours: string, rate: string | null): string | null {
  // No rate gives null, a rate of 0 gives 0.00. The two must stay apart, because billing asks
  // about entries without a rate.
  const cents = rate === null ? null : priceLine(hours, rate);
  return cents === null ? null : centsToDecimal(cents);
}

function readHours(value: unknown): string {
  const typed = Number(value);
  // Written as a negation so that text fails too: it becomes NaN, for which every comparison is
  // false.
  if (!(typed > 0 && typed <= 24)) throw badRequest('Hours must be between 0 and 24');
  // A value that does not fit as typed is rounded to four decimals, so a third of an hour sent as
  // 0.3333333 is kept as 0.3333.
  const hours =
    readDecimal(value, { digits: 6, decimals: 4 }) ?? readDecimal(typed.toFixed(4), { digits: 6, decimals: 4 });
  // Catches what rounding brought down to nothing: 0.00001 is above 0 but becomes 0.0000.
  if (!hours || Number(hours) === 0) throw badRequest('Hours must be between 0 and 24');
  return hours;
}

/**
 * Takes real booleans only. Anything else, even the text "false", falls back to `otherwise`: true
 * for new entries, the stored value in a change.
 */
export function readBillable(value: unknown, otherwise = true): boolean {
  return typeof value === 'boolean' ? value : otherwise;
}

export async function readReferences(client: Runner, companyId: number, fields: Record<string, unknown>) {
  const [customer_id, project_id] = [readReference(fields.customer_id), readReference(fields.project_id)];
  await requireOwn(client, companyId, { customers: [customer_id], projects: [project_id] });
  return { customer_id, project_id };
}

interface MatterTerms {
  id: number;
  customer_id: number;
  /** The matter's own, else the timekeeper's on that day. */
  rate: string | null;
}

async function readMatter(
  client: Runner,
  companyId: number,
  id: number | null,
  userId: number | null,
  date: string,
): Promise<MatterTerms> {
  // Both ends of a period count. Where periods overlap, the one that began last wins, then the
  // higher id: with one rate from 1 January and another from 1 March, both open, 5 March takes the
  // second. Without a user no billing rate matches, which leaves the matter's own rate or null.
  const { rows } = await client.query<MatterTerms>(
    `SELECT id, customer_id, COALESCE(hourly_rate_override, (
       SELECT hourly_rate FROM billing_rates
       WHERE company_id = $2 AND user_id = $3 AND effective_from <= $4 AND (effective_to IS NULL OR effective_to >= $4)
       ORDER BY effective_from DESC, id DESC LIMIT 1
     )) AS rate FROM matters WHERE id = $1 AND company_id = $2`,
    [id, companyId, userId, date],
  );
  // An id that could not be read arrives as null, equals no row in SQL and ends here as well.
  if (!rows[0]) throw notFound('Matter not found');
  return rows[0];
}
