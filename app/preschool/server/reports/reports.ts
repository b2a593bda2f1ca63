// Who is in care, who waits, and what is still owed for it. Tuition invoices are those that a tuition run has written.
import { readDate } from '../../../frame/common/body-columns.ts';
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { sumCents } from '../../../frame/common/money.ts';
import { query, readSnapshot } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import {
  type Aged,
  type AgingReport,
  agingBuckets,
  type EnrollmentReport,
  type Family,
  type ListedChild,
  type RoomReport,
} from '../../common/preschool.ts';
import { CHILD_SELECT } from '../records/children.ts';

/**
 * Reads how full a company's classrooms are, which families it serves and how late its tuition
 * invoices are. The open amounts in listFamilies and readAging start from ps_billed_invoices and
 * pass the same isOwedSql test, so an ordinary sale to a family counts in neither. listFamilies
 * starts from the grouped children: a customer without a child isn't listed, while a family that
 * owes nothing stays, with a balance of 0. readEnrollment and readAging leave the figures of each
 * row to the database and add up the totals here, money in cents.
 */
export async function listFamilies(companyId: number): Promise<Family[]> {
  const { rows } = await query<Family>(
    `SELECT family.id AS customer_id, customer_name, email, phone, children, COALESCE(open_balance, 0)::float8 AS open_balance
     FROM (
       SELECT family_customer_id, json_agg(
         json_build_object('id', id, 'name', first_name || ' ' || last_name, 'status', status) ORDER BY first_name, id
       ) AS children
       FROM ps_children WHERE company_id = $1 GROUP BY family_customer_id
     ) child JOIN customers family ON family.id = family_customer_id
       LEFT JOIN (
         SELECT customer_id, sum(total_amount - amount_paid) AS open_balance
         FROM ps_billed_invoices JOIN invoices ON invoices.id = invoice_id
         WHERE ps_billed_invoices.company_id = $1 AND ${isOwedSql()} GROUP BY customer_id
       ) owed ON owed.customer_id = family.id
     ORDER BY customer_name, family.id`,
    [companyId],
  );
  return rows;
}

export function readEnrollment(companyId: number): Promise<EnrollmentReport> {
  // The three queries go through the client of one snapshot, so that a child who is given a room
  // or leaves the waitlist meanwhile isn't counted twice or missed between them. A query sent past
  // this client would lose that.
  return readSnapshot(async (client) => {
    // A room for 20 with 22 enrolled and a ratio of 10 has 0 open seats, a utilization of 110 and
    // needs ceil(2.2) = 3 staff. Without the cast to numeric, 22 / 10 would be 2 and one person
    // short. A capacity of 0 gives a utilization of null instead of a division by zero. A
    // tuition_override goes before the amount of the plan, and a child with neither adds nothing.
    const { rows: rooms } = await client.query<RoomReport>(
      `SELECT room.*, enrolled, waitlist, monthly_tuition, GREATEST(capacity - enrolled, 0) AS open_seats,
         round(enrolled * 100.0 / NULLIF(capacity, 0), 2)::float8 AS utilization, staff_required,
         staff_assigned >= staff_required AS ratio_ok, enrolled > capacity AS over_capacity
       FROM ps_classrooms room
         CROSS JOIN LATERAL (
           SELECT count(*) FILTER (WHERE status = 'enrolled')::integer AS enrolled,
             count(*) FILTER (WHERE status = 'waitlist')::integer AS waitlist,
             COALESCE(sum(COALESCE(tuition_override, monthly_amount)) FILTER (WHERE status = 'enrolled'), 0)::float8 AS monthly_tuition
           FROM ps_children LEFT JOIN ps_tuition_plans plan ON plan.id = tuition_plan_id WHERE classroom_id = room.id
         ) child
         CROSS JOIN LATERAL (SELECT ceil(enrolled::numeric / ratio_children_per_staff)::integer AS staff_required) staff
       WHERE company_id = $1 AND is_active ORDER BY name`,
      [companyId],
    );
    // Children without a waitlist date come after those with one, and the id settles equal dates.
    const { rows: waitlist } = await client.query<ListedChild>(
      `${CHILD_SELECT} WHERE child.company_id = $1 AND status = 'waitlist' ORDER BY waitlist_date NULLS LAST, child.id`,
      [companyId],
    );
    // Enrolled children without a room appear in none of the rooms above, so they are counted
    // apart. A count without GROUP BY gives one row even where nothing matches, which is why the
    // first row is read below without a check.
    const { rows: unassigned } = await client.query<{ count: number }>(
      `SELECT count(*)::integer AS count FROM ps_children
       WHERE company_id = $1 AND status = 'enrolled' AND classroom_id IS NULL`,
      [companyId],
    );
    const sum = (part: 'capacity' | 'enrolled') => rooms.reduce((total, room) => total + room[part], 0);
    // The amounts arrive as floats, so they are added as whole cents and divided once at the end.
    // Added as they are, 0.1 and 0.2 would make 0.30000000000000004.
    const monthly_tuition = sumCents(rooms.map((room) => room.monthly_tuition)) / 100;
    const totals = { capacity: sum('capacity'), enrolled: sum('enrolled'), monthly_tuition };
    return { rooms, waitlist, unassigned: unassigned[0]!.count, totals };
  });
}

export async function readAging(companyId: number, asOf: string | undefined): Promise<AgingReport> {
  // An empty day means today. A day that was given but can't be read becomes null and is refused,
  // rather than quietly replaced by today.
  const day = isEmptyField(asOf) ? todayLocal() : readDate(asOf);
  if (day === null) throw badRequest('as_of must be a day such as 2027-03-31');
  // Lateness is counted in whole days from the due date, or from the invoice date where there is
  // none. As of 2027-03-31, an invoice due on 2027-03-01 is 30 days late and falls in d1_30, and
  // one due on 2027-02-28 is 31 days late and falls in d31_60. The ranges meet without a gap, so
  // the five columns add up to the total. A customer who is both family and agency gets a row for
  // each kind.
  const { rows } = await query<AgingReport['rows'][number]>(
    `SELECT customer_id, customer_name, kind,
       COALESCE(sum(open) FILTER (WHERE late <= 0), 0)::float8 AS current,
       COALESCE(sum(open) FILTER (WHERE late BETWEEN 1 AND 30), 0)::float8 AS d1_30,
       COALESCE(sum(open) FILTER (WHERE late BETWEEN 31 AND 60), 0)::float8 AS d31_60,
       COALESCE(sum(open) FILTER (WHERE late BETWEEN 61 AND 90), 0)::float8 AS d61_90,
       COALESCE(sum(open) FILTER (WHERE late > 90), 0)::float8 AS d90_plus, sum(open)::float8 AS total
     FROM (
       SELECT customer_id, kind, total_amount - amount_paid AS open, $2::date - COALESCE(due_date, invoice_date) AS late
       FROM ps_billed_invoices JOIN invoices ON invoices.id = invoice_id
       WHERE ps_billed_invoices.company_id = $1 AND ${isOwedSql()} AND invoice_date <= $2 AND total_amount > amount_paid
     ) invoice JOIN customers customer ON customer.id = customer_id
     GROUP BY customer_id, customer_name, kind ORDER BY total DESC, customer_name`,
    [companyId, day],
  );
  // The names in agingBuckets are looked up as columns of the rows, so they have to match the
  // aliases in the query above.
  const totals = Object.fromEntries(
    agingBuckets.map((bucket) => [bucket, sumCents(rows.map((row) => row[bucket])) / 100]),
  );
  return { as_of: day, rows, totals: totals as Aged };
}
