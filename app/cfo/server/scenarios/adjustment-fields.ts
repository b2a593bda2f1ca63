// Reads the changes of a scenario as they were sent.
import { randomUUID } from 'node:crypto';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import {
  type AdjustmentFields,
  type AdjustmentType,
  adjustmentTypes,
  EXPENSE_CATEGORIES,
  type ExpenseCategory,
  mostAdjustments,
  type WhatIf,
} from '../../common/scenarios/scenarios.ts';

/**
 * No changes at all is a valid scenario and gives an empty list. A single change that cannot be
 * read refuses the whole request, so nothing is ever taken over in part.
 */
export function sanitizeAdjustments(value: unknown): WhatIf[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw badRequest('adjustments must be an array');
  if (value.length > mostAdjustments) throw badRequest(`A scenario can hold at most ${mostAdjustments} adjustments`);
  const seen = new Set<string>();
  return value.map((each, index) => {
    const adjustment = readAdjustment(fieldsOf(each));
    const id = seen.has(adjustment.id) ? `${adjustment.id}_${index}` : adjustment.id;
    seen.add(id);
    return { ...adjustment, id };
  });
}

type Fields = Record<string, unknown>;

function readAdjustment(fields: Fields): WhatIf {
  // The value returned is the one from the list, so from here on the type is known to have a
  // reader.
  const type = adjustmentTypes.find((each) => each === fields.type);
  if (!type) throw badRequest(`type must be one of: ${adjustmentTypes.join(', ')}`);
  const start_date = readDay(fields.start_date, 'The start date');
  if (!start_date) throw badRequest('The start date is required');
  // An id or label that is too long is cut, not refused. A change without an id gets a random one,
  // so that it can be told apart from the others.
  const common = {
    id: readText(fields.id)?.slice(0, 60) ?? randomUUID(),
    label: readText(fields.label)?.slice(0, 200) ?? '',
    start_date,
    end_date: readDay(fields.end_date, 'The end date'),
  };
  // Dates written as YYYY-MM-DD sort as text in the order of the calendar. Starting and ending on
  // the same day is allowed, and null stands for no end given.
  if (common.end_date !== null && common.end_date < start_date)
    throw badRequest('An adjustment must not end before it starts');
  // Only the common fields and those its reader returns are kept; whatever else was sent is
  // dropped. The cast is needed because TypeScript cannot tie the chosen reader to the type.
  return { ...common, type, ...readers[type](fields) } as WhatIf;
}

/**
 * One reader for each type of change. The mapped type makes a new type of change fail to compile
 * until it has a reader here that returns its fields.
 */
const readers: { [Type in AdjustmentType]: (fields: Fields) => AdjustmentFields[Type] } = {
  hire: (fields) => ({
    headcount: finite(fields.headcount, 'How many people', { min: 0, max: 100_000 }),
    monthly_cost_per_head: finite(fields.monthly_cost_per_head, 'The monthly cost per person', { min: 0 }),
  }),
  // Prices can fall by 100% at most, which leaves nothing, but can rise up to elevenfold.
  price_change: (fields) => ({ percent: finite(fields.percent, 'The percentage', { min: -100, max: 1000 }) }),
  lose_customer: (fields) => {
    const customer_id = readId(fields.customer_id);
    if (customer_id === null) throw badRequest('Choose which customer is lost');
    // Only a real true counts; the text "true" is read as false.
    return { customer_id, keep_open_invoices: fields.keep_open_invoices === true };
  },
  new_revenue: (fields) => ({
    amount_per_month: finite(fields.amount_per_month, 'The amount per month'),
    collection_days: finite(fields.collection_days ?? 0, 'The days until customers pay', { min: 0, max: 3650 }),
  }),
  expense_change: (fields) => {
    const { mode } = fields;
    if (mode !== 'amount' && mode !== 'percent') throw badRequest("mode must be 'amount' or 'percent'");
    const account_id = readId(fields.account_id);
    // Own keys only, so that an inherited name such as "toString" does not pass for a category.
    const isKnown = Object.hasOwn(EXPENSE_CATEGORIES, String(fields.category));
    if (account_id === null && !isKnown) throw badRequest('Choose which expenses change');
    // With an account but no known category, the category becomes all expenses; the account is
    // still handed on beside it.
    const category = isKnown ? (fields.category as ExpenseCategory) : 'all_expenses';
    // A percentage has limits of its own, while an amount falls back on the general ones and may
    // be negative.
    const bounds = mode === 'percent' ? { min: -100, max: 10_000 } : {};
    return { mode, value: finite(fields.value, 'The change', bounds), account_id, category };
  },
  loan: (fields) => ({
    amount: finite(fields.amount, 'The loan amount', { min: 0 }),
    annual_rate: finite(fields.annual_rate ?? 0, 'The interest rate', { min: 0, max: 1000 }),
    monthly_repayment: finite(fields.monthly_repayment ?? 0, 'The monthly repayment', { min: 0 }),
    first_repayment_date: readDay(fields.first_repayment_date, 'The first repayment date'),
  }),
  delay_payment: (fields) => ({
    weeks: Math.round(finite(fields.weeks, 'How many weeks', { min: 0, max: 104 })),
    vendor_id: readId(fields.vendor_id),
    account_id: readId(fields.account_id),
  }),
  one_off: (fields) => ({
    amount: finite(fields.amount, 'The amount'),
    affects_profit: fields.affects_profit === true,
  }),
};

const mostAmount = 1_000_000_000_000;

/** With four decimals at most. */
function finite(value: unknown, label: string, { min = -mostAmount, max = mostAmount } = {}): number {
  // Has to come first, because Number('') is 0 and an empty field would pass for a zero.
  if (isEmptyField(value)) throw badRequest(`${label} is required`);
  // Other kinds of values are turned away, since Number would make 1 of true and 5 of [5].
  const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
  if (!Number.isFinite(number)) throw badRequest(`${label} must be a number`);
  if (number < min || number > max) throw badRequest(`${label} must be between ${min} and ${max}`);
  // For instance, 12.345678 becomes 12.3457.
  return Math.round(number * 10_000) / 10_000;
}

/**
 * Keeps a missing date apart from a wrong one: the first gives null, and the caller decides
 * whether that is allowed, while the second is refused.
 */
function readDay(value: unknown, label: string): string | null {
  if (isEmptyField(value)) return null;
  const date = readDate(value);
  if (!date) throw badRequest(`${label} must be written as YYYY-MM-DD`);
  return date;
}
