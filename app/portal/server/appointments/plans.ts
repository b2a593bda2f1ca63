// Plans with so many bookings a month, and the customers who have one. They share their tables with subscriptions, which are
// billed; these are not.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { type Enrolment, monthsOfCycle, type ServicePlan } from '../../common/appointments.ts';

/**
 * Nothing is filtered but the company, so deactivated plans are in the list as well.
 */
export async function listServicePlans(companyId: number): Promise<ServicePlan[]> {
  const { rows } = await database.query<ServicePlan>(
    'SELECT * FROM subscription_plans WHERE company_id = $1 ORDER BY plan_name',
    [companyId],
  );
  return rows;
}

function readPlan(body: unknown): Columns {
  const fields = fieldsOf(body);
  const [plan_name, cents] = [readText(fields.plan_name), readCents(fields.price)];
  // A price of 0 is allowed, so a plan may be free; a missing, unreadable or negative one is
  // refused.
  if (!plan_name || cents === null || cents < 0) throw badRequest('Plan name and price are required');
  // parseInt takes leading digits, so "12 a month" counts as 12. Zero, negative and unreadable
  // values end as null below, and 250000 is cut to 100000.
  const most = Number.parseInt(String(fields.max_bookings_per_month), 10);
  const included = fields.included_services;
  // Used for creating and for changing, so a change replaces all of these columns, and fields left
  // out fall back to null or their default. An unknown billing cycle becomes "monthly".
  return {
    plan_name,
    description: readText(fields.description),
    price: centsToDecimal(cents),
    currency_code: readText(fields.currency_code)?.slice(0, 3) ?? 'USD',
    max_bookings_per_month: most > 0 ? Math.min(most, 100_000) : null,
    included_services: included === undefined || included === null ? null : JSON.stringify(included),
    billing_cycle: Object.keys(monthsOfCycle).find((cycle) => cycle === fields.billing_cycle) ?? 'monthly',
  };
}

/** Subscriptions have their plans in the same list. */
const nameIsTaken = badRequest('A plan with this name already exists, here or among the subscriptions');

export function createServicePlan({ companyId }: Author, body: unknown): Promise<ServicePlan> {
  const columns = readPlan(body);
  // The wrapper stands outside saveOnce so that a name clash raised by the insert comes out as the
  // refusal above.
  return refuseDuplicate(nameIsTaken, () =>
    saveOnce(companyId, body, (client) => insertRow<ServicePlan>(client, 'subscription_plans', companyId, columns)),
  );
}

export async function changeServicePlan({ companyId }: Author, id: number, body: unknown): Promise<ServicePlan> {
  // Only an explicit false switches the plan off. A change that doesn't mention is_active saves
  // the plan as active, even if it was deactivated before.
  const is_active = fieldsOf(body).is_active !== false;
  const columns = { ...readPlan(body), is_active, updated_at: new Date() };
  const plan = await refuseDuplicate(nameIsTaken, () =>
    updateRow<ServicePlan>(database, 'subscription_plans', companyId, id, columns),
  );
  if (!plan) throw notFound('Plan not found');
  return plan;
}

export async function deactivateServicePlan({ companyId }: Author, id: number): Promise<void> {
  // The row stays, because enrolments point to it and their list joins it for name, price and
  // limit. Existing enrolments go on; enrolCustomer accepts no new ones.
  const changes = { is_active: false, updated_at: new Date() };
  if (!(await updateRow(database, 'subscription_plans', companyId, id, changes))) throw notFound('Plan not found');
}

/** The day on which so many cycles have passed. A shorter month takes its last day. */
const afterCycles = (start: string, cycle: string | null, count: number): string =>
  addMonths(start, (monthsOfCycle[cycle as keyof typeof monthsOfCycle] ?? 1) * count);

export async function enrolCustomer({ companyId, actor }: Author, planId: number, body: unknown): Promise<object> {
  const fields = fieldsOf(body);
  const [customer_id, start_date] = [readId(fields.customer_id), readDate(fields.start_date)];
  if (!customer_id || !start_date) throw badRequest('Customer and start date are required');
  return saveOnce(companyId, { ...fields, planId }, async (client) => {
    // FOR KEY SHARE keeps the plan from being deleted until the enrolment is committed, without
    // blocking ordinary changes to it.
    const { rows } = await client.query<{ plan_name: string; billing_cycle: string | null }>(
      'SELECT plan_name, billing_cycle FROM subscription_plans WHERE id = $1 AND company_id = $2 AND is_active FOR KEY SHARE',
      [planId, companyId],
    );
    const [plan] = rows;
    if (!plan) throw notFound('Plan not found or inactive');
    await requireOwn(client, companyId, { customers: [customer_id] });
    // The last day belongs to the period. A monthly plan started on 2024-01-31 has its first
    // period end on 2024-02-29.
    const period_end = afterCycles(start_date, plan.billing_cycle, 1);
    // current_period_end isn't set here. The list and the renewal below take only rows where it is
    // null, which is how they keep apart from the billed subscriptions in this table.
    const enrolment = await insertRow<{ id: number }>(client, 'customer_subscriptions', companyId, {
      ...{ customer_id, subscription_plan_id: planId, status: 'active', start_date, period_start: start_date },
      ...{ period_end, next_billing_date: period_end, bookings_used_this_period: 0 },
    });
    const summary = `Customer enrolled in ${plan.plan_name}`;
    auditChange(client, companyId, actor, 'subscription', enrolment.id, 'create', summary);
    return enrolment;
  });
}

/** With the bookings of the period, whatever their service. */
export async function listEnrolments(
  companyId: number,
  { customer_id, status }: Record<string, string | undefined>,
): Promise<Enrolment[]> {
  // Bookings are counted afresh from the appointments, with both ends of the period included; a
  // row without period dates falls back to one month from its start. A customer_id that can't be
  // read is passed as 0 and not as null, since null would lift the filter and list all customers.
  const { rows } = await database.query<Enrolment>(
    `SELECT subscription.*, plan_name, price, max_bookings_per_month, billing_cycle, customer_name,
       customer.email AS customer_email, (
         SELECT count(*)::integer FROM appointments
         WHERE company_id = $1 AND customer_id = subscription.customer_id AND appointments.status NOT IN ('cancelled', 'no_show')
           AND appointment_date BETWEEN COALESCE(period_start, start_date)
             AND COALESCE(period_end, (start_date + interval '1 month')::date)
       ) AS actual_bookings_used
     FROM customer_subscriptions subscription
       JOIN subscription_plans plan ON plan.id = subscription_plan_id
       JOIN customers customer ON customer.id = customer_id
     WHERE subscription.company_id = $1 AND current_period_end IS NULL
       AND ($2::integer IS NULL OR subscription.customer_id = $2) AND ($3::text IS NULL OR subscription.status = $3)
     ORDER BY subscription.created_at DESC, subscription.id DESC`,
    [companyId, customer_id ? (readId(customer_id) ?? 0) : null, status || null],
  );
  return rows;
}

/** Otherwise the bookings of the first period would be shown for ever. */
export async function renewEnrolments(): Promise<void> {
  // The same day serves the query and the loop, so both agree on which periods are over. One that
  // ends today is still running.
  const today = todayLocal();
  const { rows } = await database.query<{
    id: number;
    start_date: string;
    period_end: string;
    billing_cycle: string | null;
  }>(
    `SELECT subscription.id, start_date, period_end, billing_cycle
     FROM customer_subscriptions subscription JOIN subscription_plans plan ON plan.id = subscription_plan_id
     WHERE subscription.status = 'active' AND period_end < $1 AND current_period_end IS NULL AND start_date IS NOT NULL`,
    [today],
  );
  for (const { id, start_date, period_end: former, billing_cycle } of rows) {
    // Counted from the start date and not from the former end, so that a short month doesn't move
    // the later ones: from 01-31 the ends are 02-29 and then 03-31, not 03-29. Periods missed in
    // between are skipped in one go.
    let count = 1;
    while (afterCycles(start_date, billing_cycle, count) < today) count += 1;
    // Started on 2024-01-31, monthly, with today at 2024-03-15: one cycle ends on 02-29, which is
    // over, and two end on 03-31. The new period runs from 03-01 to 03-31.
    const period_end = afterCycles(start_date, billing_cycle, count);
    // The day on which the last period ended belongs to it.
    const period_start = addDays(afterCycles(start_date, billing_cycle, count - 1), 1);
    // The former end in the condition makes this write count only for the row as it was read. If
    // the enrolment was renewed, changed or stopped meanwhile, nothing happens.
    await database.query(
      `UPDATE customer_subscriptions SET period_start = $3, period_end = $4, next_billing_date = $4,
         bookings_used_this_period = 0, updated_at = now()
       WHERE id = $1 AND period_end = $2 AND status = 'active'`,
      [id, former, period_start, period_end],
    );
  }
}

/**
 * Runs daily at ten past midnight, soon after a period can have run out. A missed night does no
 * lasting harm, since the next run moves each enrolment straight to the period that contains its
 * day.
 */
export const enrolmentJob: Job = {
  name: 'Move enrolments into their next period',
  schedule: '10 0 * * *',
  run: renewEnrolments,
};
