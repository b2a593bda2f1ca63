// When contract revenue is earned: the periods of a contract, and the one planner that spreads an obligation's amount over
// them. Whatever changes a contract plans anew what isn't recognized yet.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { shareCents } from '../../../frame/common/money.ts';
import { type Frequency, measuredMethods, type ObligationMethod } from './contracts.ts';

/** The first day of a period, counted from 0. Each follows from the start date, so the day of the month doesn't drift. */
export function unitStart(startDate: string, frequency: Frequency, period: number): string {
  if (frequency === 'weekly') return addDays(startDate, 7 * period);
  return addMonths(startDate, period * { monthly: 1, quarterly: 3, annually: 12 }[frequency]);
}

/**
 * The last day of each period of a term. What is left at the end of it is a period of its own, or belongs to the one before
 * if it is shorter than half: a year that ends on the day on which it began has twelve months.
 */
export function periodEnds(startDate: string, endDate: string, frequency: Frequency): string[] {
  const ends: string[] = [];
  let start = startDate;
  let next = unitStart(startDate, frequency, 1);
  while (next <= endDate) {
    ends.push(addDays(next, -1));
    start = next;
    next = unitStart(startDate, frequency, ends.length + 1);
  }
  const isShort = 2 * daysBetween(start, addDays(endDate, 1)) < daysBetween(start, next);
  if (isShort && ends.length > 0) ends.pop();
  return [...ends, endDate];
}

/** Shares an amount by weights, in cents: each is rounded, and the last one takes the rest. */
export function spreadCents(cents: number, weights: readonly number[]): number[] {
  const whole = weights.reduce((sum, weight) => sum + weight, 0);
  let left = cents;
  return weights.map((weight, index) => {
    const share = whole > 0 ? shareCents(cents, weight, whole) : shareCents(cents, 1, weights.length);
    // Rounded up again and again, a few cents are used up before the last period.
    const taken = index === weights.length - 1 || Math.abs(share) > Math.abs(left) ? left : share;
    left -= taken;
    return taken;
  });
}

/** Something by which a part of an obligation is fulfilled: a period, a milestone, the delivery. */
export interface Step {
  /** Null until it is known. */
  date: string | null;
  weight: number;
  /** A milestone's. */
  name: string | null;
}

/** An entry that stays as it is: recognized, earned by reported progress, or due before the change. */
export interface SettledEntry {
  cents: number;
  date: string | null;
  name: string | null;
  isPlanned: boolean;
}

export interface PlannedEntry {
  cents: number;
  date: string | null;
  name: string | null;
  /** False for a correction of what was recognized before, which no later plan replaces. */
  isPlanned: boolean;
}

export interface ObligationPlan {
  method: ObligationMethod;
  allocatedCents: number;
  /** Before the change that asks for this plan. */
  formerCents: number;
  steps: readonly Step[];
  settled: readonly SettledEntry[];
  /** The day of the change. */
  date: string;
  /**
   * 'anew' plans whatever isn't recognized. After a modification, steps before its day have had their turn: what it adds to
   * the price is spread over those that are left, or caught up with at once.
   */
  treatment: 'anew' | 'prospective' | 'cumulative_catchup';
}

/** The entries beside the settled ones; together they come to the allocated amount, as far as a plan knows it. */
export function planObligation(plan: ObligationPlan): PlannedEntry[] {
  const { allocatedCents, settled, date } = plan;
  const settledCents = settled.reduce((sum, entry) => sum + entry.cents, 0);
  const isOver = stepsOver(plan);
  const left = plan.steps.filter((step) => !isOver(step));
  const entries: PlannedEntry[] = [];
  const moved = movedDelivery(plan);
  if (moved) entries.push(...takeBack(plan, settledCents), entryOf({ step: moved, cents: allocatedCents }));
  else if (settledCents > allocatedCents && plan.treatment !== 'cumulative_catchup')
    entries.push(...takeBack(plan, settledCents - allocatedCents));
  else if (measuredMethods.includes(plan.method))
    entries.push(correction(date, earnedCents(plan, settledCents) - settledCents));
  else if (plan.treatment === 'cumulative_catchup') {
    const shares = spreadOver(allocatedCents, plan.steps);
    const dueCents = shares.reduce((sum, { step, cents }) => sum + (isOver(step) ? cents : 0), 0);
    entries.push(correction(date, dueCents - settledCents));
    entries.push(...shares.filter(({ step }) => !isOver(step)).map(entryOf));
  } else if (left.length > 0) entries.push(...spreadOver(allocatedCents - settledCents, left).map(entryOf));
  else entries.push({ cents: allocatedCents - settledCents, date, name: null, isPlanned: true });
  return entries.filter((entry) => entry.cents !== 0);
}

function stepsOver({ method, settled, treatment, date }: ObligationPlan): (step: Step) => boolean {
  const planned = settled.filter((entry) => entry.isPlanned);
  const days = daysWithRevenue(planned).map(([day]) => day);
  return (step) => {
    if (treatment !== 'anew' && step.date !== null && step.date < date) return true;
    if (method === 'milestone') return planned.some((entry) => entry.name === step.name);
    return method === 'point_in_time' ? days.length > 0 : step.date !== null && step.date <= (days[0] ?? '');
  };
}

/** The latest first. */
function daysWithRevenue(settled: readonly SettledEntry[]): [day: string, cents: number][] {
  const sums = new Map<string, number>();
  for (const { date, cents } of settled) sums.set(date ?? '', (sums.get(date ?? '') ?? 0) + cents);
  return [...sums].filter(([, cents]) => cents !== 0).sort(([day], [other]) => other.localeCompare(day));
}

/**
 * Revenue beyond the allocated amount can't wait for the periods to come. A modification takes it back on its own day. Without
 * one the contract was entered step by step, and other obligations get the same revenue on the same days: so it goes from
 * there, the latest first.
 */
function takeBack({ method, settled, treatment, date }: ObligationPlan, surplusCents: number): PlannedEntry[] {
  if (treatment !== 'anew') return [correction(date, -surplusCents)];
  let left = surplusCents;
  return daysWithRevenue(settled).map(([day, earned]) => {
    const cents = Math.min(Math.max(earned, 0), left);
    left -= cents;
    return { ...correction(day || date, -cents), isPlanned: !measuredMethods.includes(method) };
  });
}

/** The delivery, if it turns out to be on another day than those that got its revenue. */
function movedDelivery({ method, treatment, steps, settled }: ObligationPlan): Step | null {
  if (method !== 'point_in_time' || treatment !== 'anew' || !steps[0]?.date) return null;
  const days = daysWithRevenue(settled).map(([day]) => day);
  return days.length > 0 && !days.includes(steps[0].date) ? steps[0] : null;
}

/** A new price leaves the progress as it was. Without catching up, the next report of progress brings the difference. */
function earnedCents({ allocatedCents, formerCents, treatment }: ObligationPlan, settledCents: number): number {
  if (treatment === 'cumulative_catchup' && formerCents > 0)
    return shareCents(allocatedCents, settledCents, formerCents);
  return Math.min(settledCents, allocatedCents);
}

function spreadOver(cents: number, steps: readonly Step[]): { step: Step; cents: number }[] {
  const shares = spreadCents(
    cents,
    steps.map((step) => step.weight),
  );
  return steps.map((step, index) => ({ step, cents: shares[index]! }));
}

const entryOf = ({ step, cents }: { step: Step; cents: number }): PlannedEntry => ({
  cents,
  date: step.date,
  name: step.name,
  isPlanned: true,
});

const correction = (date: string, cents: number): PlannedEntry => ({ cents, date, name: null, isPlanned: false });

/** About how many months a term has, for forms that show beforehand what a month brings. */
export function countMonths(startDate: string, endDate: string): number {
  return Math.max(Math.round(daysBetween(startDate, endDate) / 30.44), 1);
}

function daysBetween(from: string, to: string): number {
  return (Date.parse(to) - Date.parse(from)) / 86_400_000;
}
