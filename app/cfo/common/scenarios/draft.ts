// A scenario while it is being built: fields may still be empty, and what lacks a detail isn't counted yet.
import { addDays } from '../../../frame/common/dates.ts';
import { type AdjustmentType, TYPES, type WhatIfScenario } from './scenarios.ts';

export type DraftValue = string | number | boolean | null;

/**
 * The named fields are those that changes of every type have. What belongs to one type goes
 * through the index signature, where the compiler checks neither its name nor its presence, so
 * missingDetail looks at the values at run time.
 */
export interface DraftChange {
  id: string;
  type: AdjustmentType;
  label: string;
  start_date: string;
  end_date: string | null;
  /** Of a one-off amount, which is typed without a sign. */
  direction?: 'in' | 'out';
  [field: string]: DraftValue | undefined;
}

/**
 * The id and updated_at stay with the draft: toPayload leaves both out of what it sends.
 */
export interface Draft extends Pick<WhatIfScenario, 'name' | 'description' | 'base_forecast_id' | 'horizon_weeks'> {
  /** Null until it is saved. */
  id: number | null;
  updated_at: string | null;
  adjustments: DraftChange[];
}

/**
 * An empty string marks what the user has to enter. missingDetail asks for it, except for a loan's
 * monthly repayment, which may stay empty and is sent as 0.
 */
const freshFields: Record<AdjustmentType, Record<string, DraftValue>> = {
  hire: { headcount: 1, monthly_cost_per_head: '' },
  price_change: { percent: 5 },
  lose_customer: { customer_id: '', keep_open_invoices: false },
  new_revenue: { amount_per_month: '', collection_days: 30 },
  expense_change: { category: 'all_expenses', account_id: null, mode: 'percent', value: -10 },
  loan: { amount: '', annual_rate: 8, monthly_repayment: '', first_repayment_date: null },
  delay_payment: { vendor_id: null, account_id: null, weeks: 2 },
  one_off: { amount: '', affects_profit: false, direction: 'out' },
};

/** `firstDay` is that of the forecast. A single payment usually takes a while. */
export const newChange = (type: AdjustmentType, id: string, firstDay: string): DraftChange => ({
  ...{ id, type, label: '', start_date: type === 'one_off' ? addDays(firstDay, 14) : firstDay, end_date: null },
  ...freshFields[type],
});

/**
 * Inputs may hold numbers as text, so '1200' counts as filled and 'abc' doesn't. 0 is filled too;
 * where it makes no sense, the caller has to refuse it.
 */
const isFilled = (value: unknown) =>
  value !== '' && value !== null && value !== undefined && !Number.isNaN(Number(value));

/** What the change still needs, in words that follow "Fill in", or null. */
export function missingDetail(change: DraftChange): string | null {
  const isAbove = (value: unknown) => isFilled(value) && Number(value) > 0;
  if (!change.start_date) return 'a start date';
  // Each type returns from its own case and there is no default, so under strict null checks a
  // type added without a case doesn't compile.
  switch (change.type) {
    case 'hire':
      if (!isAbove(change.headcount)) return 'how many people';
      return isFilled(change.monthly_cost_per_head) ? null : 'the monthly cost per person';
    case 'price_change':
      return isFilled(change.percent) ? null : 'the percentage';
    case 'lose_customer':
      return change.customer_id ? null : 'which customer';
    case 'new_revenue':
      return isFilled(change.amount_per_month) ? null : 'the amount per month';
    case 'expense_change':
      if (isFilled(change.value)) return null;
      return change.mode === 'amount' ? 'the amount per month' : 'the percentage';
    case 'loan':
      return isAbove(change.amount) ? null : 'the loan amount';
    case 'delay_payment':
      return isFilled(change.weeks) && Number(change.weeks) >= 1 ? null : 'how many weeks';
    case 'one_off':
      // A minus sign is accepted here, since toPayload takes the absolute value and sets the sign
      // by the direction.
      return isFilled(change.amount) && Number(change.amount) !== 0 ? null : 'the amount';
  }
}

/**
 * The fields to turn from text into numbers. A numeric field that isn't listed is sent just as the
 * input left it; ids are left out on purpose of this conversion and pass unchanged.
 */
const numbers = [
  ...['headcount', 'monthly_cost_per_head', 'percent', 'amount_per_month', 'collection_days', 'value'],
  ...['annual_rate', 'monthly_repayment', 'weeks', 'amount'],
];

/** As the server takes it; for a preview without what lacks a detail. */
export function toPayload(draft: Draft, { completeOnly = false } = {}) {
  const { name, description, base_forecast_id, horizon_weeks, adjustments } = draft;
  // Without completeOnly unfinished changes are sent as well, so that a draft can be handed over
  // before every field is filled.
  const sent = completeOnly ? adjustments.filter((change) => missingDetail(change) === null) : adjustments;
  return {
    ...{ name: name || 'Untitled scenario', description, base_forecast_id, horizon_weeks },
    adjustments: sent.map(({ direction, ...change }) => {
      const read = Object.entries(change).map(([key, value]) => {
        if (!numbers.includes(key)) return [key, value];
        if (isFilled(value)) return [key, Number(value)];
        // For these two, empty has a meaning of its own: no interest, and no agreed repayment.
        // Other empty fields keep their value, so that they still read as missing.
        return [key, key === 'annual_rate' || key === 'monthly_repayment' ? 0 : value];
      });
      const fields = Object.fromEntries(read);
      // Joins the unsigned amount and the direction into one signed number: 50 with 'out' becomes
      // −50. A missing direction counts as 'out'. The direction itself was taken out above and
      // isn't sent.
      if (change.type === 'one_off') fields.amount = Math.abs(Number(fields.amount)) * (direction === 'in' ? 1 : -1);
      // A cleared date field holds an empty string, while the effects compare the end date with
      // null to see whether a change is open-ended.
      return { ...fields, end_date: change.end_date || null };
    }),
  };
}

/** What is stored, as the fields show it. */
export function draftOf(scenario: WhatIfScenario): Draft {
  const { id, name, description, base_forecast_id, horizon_weeks, updated_at } = scenario;
  const adjustments = scenario.adjustments.map((change): DraftChange => {
    // Only one-off amounts are split into size and direction; the copy keeps edits of the draft
    // away from the stored change's own fields.
    if (change.type !== 'one_off') return { ...change } as DraftChange;
    const { amount } = change;
    // The reverse of what toPayload does: −50 is shown as 50 and 'out', and is sent as −50 again.
    return { ...change, amount: Math.abs(amount), direction: amount >= 0 ? 'in' : 'out' } as DraftChange;
  });
  return { id, name, description, base_forecast_id, horizon_weeks, updated_at, adjustments };
}

export const titleOf = (type: AdjustmentType): string => TYPES[type].title;
