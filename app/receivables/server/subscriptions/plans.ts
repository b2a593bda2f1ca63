/*
 * Lists, creates, changes and deletes the subscription plans of a company. Bodies arrive unchecked
 * and go through readPlan, which gives null for a field that was left out; createPlan insists on
 * name, price and interval, while changePlan drops the nulls and writes the rest. The checks that
 * need the database run in the same transaction as the write. Creating, changing and deleting are
 * not async functions: what they refuse before the transaction starts is thrown at once, not as a
 * rejected promise.
 */
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { billingIntervals, type SubscriptionPlan } from '../../common/subscriptions.ts';

/**
 * Deactivated plans are listed too. The LEFT JOIN keeps plans that have no income account.
 */
export async function listPlans(companyId: number): Promise<SubscriptionPlan[]> {
  const { rows } = await query<SubscriptionPlan>(
    `SELECT plan.*, account_name AS income_account_name
     FROM subscription_plans plan LEFT JOIN accounts account ON account.id = income_account_id
     WHERE plan.company_id = $1 ORDER BY plan_name`,
    [companyId],
  );
  return rows;
}

export function createPlan(companyId: number, body: unknown): Promise<SubscriptionPlan> {
  const fields = fieldsOf(body);
  const plan_name = readText(fields.plan_name);
  // The text '0.00' is truthy, hence the second test on the amount. Text that is no number gives
  // NaN, passes here and is left to readPrice.
  if (!plan_name || isEmptyField(fields.billing_interval) || !fields.amount || Number(fields.amount) === 0)
    throw badRequest('Missing required fields: plan_name, amount, billing_interval');
  if (!isInterval(fields.billing_interval))
    throw badRequest('Invalid billing_interval. Must be: daily, weekly, monthly, quarterly, or yearly');
  const plan = readPlan(fields);
  // Null means that the body had no trial at all. The column refuses null, so it becomes 0 here.
  const trial_period_days = plan.trial_period_days ?? 0;
  // plan_name stands after the spread because readPlan types it as possibly null. Only a plain
  // false creates a plan that is not active.
  const columns = { ...plan, plan_name, trial_period_days, is_active: fields.is_active !== false };
  return transaction(async (client) => {
    // Ids start at 1, so 0 leaves no plan out of the comparison.
    await refuseTakenName(client, companyId, plan_name, 0);
    // The foreign key alone would take an account of any company, hence this check together with
    // the company's id.
    await requireOwn(client, companyId, { accounts: [plan.income_account_id] });
    return insertRow<SubscriptionPlan>(client, 'subscription_plans', companyId, columns);
  });
}

/** What the body leaves out or empty keeps its value. */
export function changePlan(companyId: number, id: number, body: unknown): Promise<SubscriptionPlan> {
  const fields = fieldsOf(body);
  if (!isEmptyField(fields.billing_interval) && !isInterval(fields.billing_interval))
    throw badRequest('Invalid billing_interval');
  // Dropping the nulls is what makes this a partial update: a body with nothing but an amount
  // changes the amount and updated_at, and no other column.
  const given = Object.fromEntries(Object.entries(readPlan(fields)).filter(([, value]) => value !== null));
  // An empty description is a change, which clears the text. It is put back here because empty
  // text read as null does not get through the filter.
  if (fields.description === '') given.description = '';
  if (typeof fields.is_active === 'boolean') given.is_active = fields.is_active;
  return transaction(async (client) => {
    // The plan's own id is left out of the comparison, so that saving it under its present name is
    // not refused.
    if (typeof given.plan_name === 'string') await refuseTakenName(client, companyId, given.plan_name, id);
    await requireOwn(client, companyId, { accounts: [given.income_account_id] });
    const changes = { ...given, updated_at: new Date() };
    const plan = await updateRow<SubscriptionPlan>(client, 'subscription_plans', companyId, id, changes);
    // The update looks for the id within the company, so the plan of another company is answered
    // like one that does not exist.
    if (!plan) throw notFound('Subscription plan not found');
    return plan;
  });
}

function readPlan(fields: Record<string, unknown>): Columns {
  // An empty trial is 0 days, while one that is left out gives null further down. So changePlan
  // sets the trial to 0 for an empty field and keeps it for a missing one.
  const days = isEmptyField(fields.trial_period_days) ? 0 : Number(fields.trial_period_days);
  // Text that is no number becomes NaN and fails the first test, as 1.5 does. Up to 3650 days are
  // taken.
  if (!Number.isInteger(days) || days < 0 || days > 3650) throw badRequest('The trial is a whole number of days');
  return {
    plan_name: readText(fields.plan_name),
    description: readText(fields.description),
    amount: isEmptyField(fields.amount) ? null : readPrice(fields.amount),
    billing_interval: readText(fields.billing_interval),
    trial_period_days: fields.trial_period_days === undefined ? null : days,
    income_account_id: readId(fields.income_account_id),
    gateway_provider: readText(fields.gateway_provider),
  };
}

/**
 * Goes through whole cents, so that the column gets a decimal text and no rounding error of a
 * float. Zero passes here; createPlan refuses it before.
 */
function readPrice(value: unknown): string {
  const cents = readCents(value);
  if (cents === null || cents < 0) throw badRequest('The amount is not a price');
  return centsToDecimal(cents);
}

/**
 * Compared exactly: 'Monthly' or a value with a space around it is not an interval.
 */
const isInterval = (value: unknown): boolean => billingIntervals.some((interval) => interval === value);

/**
 * Gives a readable refusal in the usual case. When two requests bring the same name at once, the
 * UNIQUE constraint on company and name decides.
 */
async function refuseTakenName(client: Transaction, companyId: number, name: string, id: number): Promise<void> {
  const { rowCount } = await client.query(
    'SELECT FROM subscription_plans WHERE company_id = $1 AND plan_name = $2 AND id <> $3',
    [companyId, name, id],
  );
  if (rowCount > 0) throw badRequest('A plan with this name already exists');
}

/** Subscriptions that are over or paused lose their plan, and are billed no more. */
export function deletePlan(companyId: number, id: number): Promise<void> {
  return transaction(async (client) => {
    // The lock holds until the plan is gone. A new subscription needs a key lock on its plan for
    // the foreign key and has to wait, so none can come in between the count below and the
    // deletion.
    const { rowCount } = await client.query(
      'SELECT FROM subscription_plans WHERE company_id = $1 AND id = $2 FOR UPDATE',
      [companyId, id],
    );
    if (rowCount === 0) throw notFound('Subscription plan not found');
    const used = await client.query(
      `SELECT FROM customer_subscriptions
       WHERE subscription_plan_id = $1 AND status IN ('active', 'trialing', 'past_due') LIMIT 1`,
      [id],
    );
    if (used.rowCount > 0)
      throw badRequest('Cannot delete plan with active subscriptions. Deactivate the plan instead.');
    // What still points here is paused or canceled, and the foreign key sets its plan to null. The
    // inner join on plans in billedSql then leaves such subscriptions out of billing.
    await client.query('DELETE FROM subscription_plans WHERE id = $1', [id]);
  });
}
