// What members have promised to give to a fund. How far they are is read from their gifts.
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, shareCents, toCents } from '../../../frame/common/money.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, updateRow } from '../../../frame/server/rows.ts';
import { frequencies, type Pledge, type PledgeProgress } from '../../common/commitments.ts';

/**
 * Gifts carry no link to a pledge here. Progress is the sum of the donor's gifts to the same fund,
 * dated from the start to the end date with both days included, leaving out voided ones. One gift
 * therefore counts towards each pledge of that donor and fund whose dates cover it. A missing or
 * empty status becomes null, which switches the filter off.
 */
export async function readPledges(companyId: number, status: string | undefined): Promise<PledgeProgress[]> {
  const { rows } = await database.query<Pledge & { donor_name: string; fund_name: string; given_to_date: string }>(
    `SELECT pledge.*, donor_name, fund.name AS fund_name, (
       SELECT COALESCE(sum(amount), 0.00) FROM contribution_details gift
       WHERE gift.donor_id = pledge.donor_id AND contribution_date BETWEEN start_date AND end_date
         AND church_fund_id = fund_id AND gift.company_id = $1 AND NOT is_voided
     ) AS given_to_date
     FROM ch_pledges pledge JOIN donors donor ON donor.id = donor_id JOIN ch_funds fund ON fund.id = fund_id
     WHERE pledge.company_id = $1 AND ($2::text IS NULL OR status = $2)
     ORDER BY campaign_name NULLS LAST, donor_name, pledge.id`,
    [companyId, status || null],
  );
  // Read once, so that the whole list is measured against the same day even if midnight passes
  // meanwhile.
  const today = todayLocal();
  return rows.map((pledge) => ({ ...pledge, ...progressOf(pledge, today) }));
}

/**
 * Works in whole cents and takes the day from its caller. With 1,200.00 promised and 300.00 given,
 * 900 remains and percent is 25. With 1,500.00 given, remaining stops at 0 while percent goes on
 * to 125. The promised amount must not be zero, since percent divides by it.
 */
export function progressOf(
  pledge: Pick<Pledge, 'pledge_amount' | 'start_date' | 'end_date'> & { given_to_date: string },
  today: string,
): Pick<PledgeProgress, 'remaining' | 'percent' | 'expected_to_date' | 'on_track'> {
  const [promised, given] = [toCents(pledge.pledge_amount)!, toCents(pledge.given_to_date)!];
  const expected = expectedCents(promised, pledge, today);
  return {
    remaining: centsToNumber(Math.max(promised - given, 0)),
    percent: Math.round((given / promised) * 10_000) / 100,
    expected_to_date: centsToNumber(expected),
    on_track: given >= expected,
  };
}

/** Nothing on the first day, all of it on the last one; a pledge for one day is due after it. */
function expectedCents(
  promised: number,
  { start_date: start, end_date: end }: Pick<Pledge, 'start_date' | 'end_date'>,
  today: string,
): number {
  // Dates in the form 2026-05-01 sort as text in calendar order, so plain comparison will do.
  // These two checks leave only days strictly between start and end for the last line, which keeps
  // its divisor above zero even for a pledge of one day.
  if (today <= start) return 0;
  if (today >= end) return promised;
  // Grows evenly by the day: of 1,000.00 promised from 2026-01-01 to 2026-01-11, 5 of 10 days have
  // passed on 2026-01-06, so 500.00 is expected.
  return shareCents(promised, daysBetween(start, today), daysBetween(start, end));
}

/**
 * Counts calendar days without a time of day, so a change of the clocks can't make a day longer or
 * shorter.
 */
const daysBetween = (from: string, to: string): number =>
  Temporal.PlainDate.from(from).until(Temporal.PlainDate.from(to)).total('days');

export function addPledge(companyId: number, body: unknown): Promise<Pledge> {
  const fields = fieldsOf(body);
  const [donorId, fundId] = [readId(fields.donor_id), readId(fields.fund_id)];
  const cents = readAmount(fields.pledge_amount);
  const [start, end] = [readDate(fields.start_date), readDate(fields.end_date)];
  // An amount of zero is refused along with a missing one, because 0 is falsy too.
  if (!donorId || !fundId || !cents || !start || !end)
    throw badRequest('Member, fund, amount, start and end dates are required');
  // Equal dates pass and make a pledge for a single day.
  if (end < start) throw badRequest('End date must be after start date');
  // An unknown or missing frequency falls back to monthly instead of being refused.
  const frequency = frequencies.find((known) => known === fields.frequency) ?? 'monthly';
  return saveOnce(companyId, body, async (client) => {
    // Selecting the ids from donors and funds is the ownership check: if either belongs to another
    // company, the select is empty, nothing is inserted and no row comes back. Both are pinned by
    // id, so at most one pledge results.
    const { rows } = await client.query<Pledge>(
      `INSERT INTO ch_pledges (company_id, donor_id, fund_id, campaign_name, pledge_amount, start_date, end_date, frequency, notes)
       SELECT $1, donor.id, fund.id, $4, $5, $6, $7, $8, $9 FROM donors donor, ch_funds fund
       WHERE donor.id = $2 AND donor.company_id = $1 AND fund.id = $3 AND fund.company_id = $1
       RETURNING *`,
      [
        companyId,
        donorId,
        fundId,
        readText(fields.campaign_name),
        centsToDecimal(cents),
        start,
        end,
        frequency,
        readText(fields.notes),
      ],
    );
    if (!rows[0]) throw notFound('Member or fund not found');
    return rows[0];
  });
}

/**
 * The columns a change may touch, each with the function that reads it. Donor and fund are absent,
 * so a pledge can't be moved to another member or fund; fields that aren't listed are ignored.
 */
const readers: Record<string, (value: unknown) => unknown> = {
  campaign_name: readText,
  notes: readText,
  pledge_amount: (value) => {
    const cents = readAmount(value);
    return cents === null ? null : centsToDecimal(cents);
  },
  start_date: readDate,
  end_date: readDate,
  frequency: readText,
  status: readText,
};
/**
 * For these null is a valid value that clears the column. For the others it means the input
 * couldn't be read.
 */
const mayBeEmpty = ['campaign_name', 'notes'];

export async function changePledge(companyId: number, id: number, body: unknown): Promise<Pledge> {
  const fields = fieldsOf(body);
  const columns: Columns = {};
  for (const [column, read] of Object.entries(readers)) {
    // A field left out keeps its stored value, while one sent as null is read and may clear the
    // column.
    if (!(column in fields)) continue;
    columns[column] = read(fields[column]);
    if (columns[column] === null && !mayBeEmpty.includes(column)) throw badRequest('Invalid value');
  }
  if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
  // A change may bring only one of the two dates, so their order can't be judged from the body;
  // the table compares it with the stored one. 23514 is PostgreSQL's code for a failed check
  // constraint, and other errors pass through unchanged.
  const pledge = await updateRow<Pledge>(database, 'ch_pledges', companyId, id, columns).catch((error) => {
    // What the table itself refuses: another status, or an end before the start.
    throw error.code === '23514' ? badRequest('Invalid value') : error;
  });
  if (!pledge) throw notFound('Pledge not found');
  return pledge;
}

export async function deletePledge(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query('DELETE FROM ch_pledges WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  // A pledge of another company gets the same answer as one that doesn't exist.
  if (rowCount === 0) throw notFound('Pledge not found');
}
