// What a change does to the cash and the profit of a forecast: functions of the forecast's run and of what its lines belong to.
// Amounts are dollars, and nothing is rounded before the end.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import type { LineSource } from '../forecast/forecast.ts';
import { type AdjustmentType, EXPENSE_CATEGORIES, type WhatIf } from './scenarios.ts';

/**
 * 30.4375 days. With an average month, equal periods get equal amounts whichever calendar month
 * they lie in.
 */
export const daysPerMonth = 365.25 / 12;
/**
 * Half a cent: anything smaller would be shown as 0.00, so it is treated as nothing. This also
 * absorbs the remainders of floating-point sums.
 */
export const negligible = 0.005;
/**
 * Fifty years of monthly steps. It bounds the loop for a loan whose balance never falls.
 */
const mostRepayments = 600;

export interface BaseLine {
  /** The period in which it counts. */
  period: number;
  source: LineSource;
  /** Below 0 it is paid. */
  amount: number;
  date: string;
  committed: boolean;
  /** Of an invoice, or of a template that makes invoices. */
  customer?: number | null;
  /** Of a bill. */
  vendor?: number | null;
  /** Which part of a bill is on which account. */
  accounts?: Record<number, number>;
}

export interface BasePeriod {
  label: string;
  period_start: string;
  period_end: string;
}

export interface RunContext {
  lines: readonly BaseLine[];
  names: { customers: Record<number, string>; vendors: Record<number, string>; accounts: Record<number, string> };
  /** What each customer was invoiced in a month on average, without sales tax, and all of them together. */
  sales: { total: number; byCustomer: Record<number, number> };
  /** What is spent on an account in a month, with the account's type. */
  spending: Record<number, { type: string; amount: number }>;
}

/**
 * Differences from the base forecast, not totals, with one entry per period. Outflow is positive
 * for money paid, unlike the amount of a line. Entries can be below 0: a lost receipt lowers
 * inflow, and a bill moved away lowers outflow.
 */
export interface Effect {
  inflow: number[];
  outflow: number[];
  profit: number;
  details: string[];
  warnings: string[];
}

export interface Window {
  start: string;
  end: string;
  /** Where something that is owed counts: now, if it is overdue. −1 behind the last period. */
  bucket(date: string): number;
  /** Where an event counts. What lies before the forecast has happened, and is in the bank balance. */
  bucketStrict(date: string): number;
}

/**
 * Needs at least one period, in ascending order and without gaps. Dates are compared as text,
 * which works because YYYY-MM-DD sorts by time.
 */
export function makeWindow(periods: readonly BasePeriod[]): Window {
  const [start, end] = [periods[0]!.period_start, periods.at(-1)!.period_end];
  // The first period that ends on or after the date is taken, so everything overdue lands in
  // period 0, and the last day of a period still belongs to it.
  const bucket = (date: string) => periods.findIndex(({ period_end }) => date <= period_end);
  return { start, end, bucket, bucketStrict: (date) => (date < start ? -1 : bucket(date)) };
}

interface Base extends RunContext {
  periods: readonly BasePeriod[];
  window: Window;
}

type Apply<Type extends AdjustmentType> = (change: WhatIf<Type>, base: Base) => Effect;

/**
 * Makes new arrays on each call, because the functions below write into them.
 */
const noEffect = ({ periods }: Base): Effect => ({
  inflow: periods.map(() => 0),
  outflow: periods.map(() => 0),
  profit: 0,
  details: [],
  warnings: [],
});

/**
 * Rounds to whole cents for display only. Adding 0 keeps a tiny negative amount from appearing as
 * −0.
 */
const money = (amount: number) => formatMoney(Math.round(amount * 100) + 0, '');
const plural = (count: number) => (count === 1 ? '' : 's');
/**
 * Counts both ends: Monday to Sunday is 7 days, and a day to itself is 1. A span that ends before
 * it begins has 0, which is how parts that don't overlap drop out.
 */
const daysBetween = (from: string, to: string) => (from > to ? 0 : Temporal.PlainDate.from(from).until(to).days + 1);
const later = (one: string, other: string) => (one > other ? one : other);
const earlier = (one: string, other: string) => (one < other ? one : other);

/**
 * May lie beyond the window; windowDays and spreadMonthly cut it off there.
 */
const endOf = ({ end_date }: WhatIf, { window }: Base) => end_date ?? window.end;

/** Of the days that lie in the forecast. */
const windowDays = (from: string, to: string, { window }: Base) =>
  daysBetween(later(from, window.start), earlier(to, window.end));

const monthsIn = (from: string, to: string, base: Base) => windowDays(from, to, base) / daysPerMonth;

/** Each day gets its share. Below 0 it goes the other way. */
function spreadMonthly(effect: Effect, base: Base, monthly: number, from: string, to: string, sign: 1 | -1): void {
  // The span is cut to each period in turn. 3043.75 a month is 100 a day, so a full week gets 700
  // and a week in which the change starts on the Friday gets 300.
  base.periods.forEach(({ period_start, period_end }, index) => {
    const days = daysBetween(later(from, period_start), earlier(to, period_end));
    const amount = (monthly / daysPerMonth) * days * sign;
    // The sign of the result picks the side, so a cut in expenses, a negative monthly amount with
    // sign −1, shows up as inflow rather than as less outflow.
    if (amount >= 0) effect.inflow[index]! += amount;
    else effect.outflow[index]! -= amount;
  });
}

/** What is overdue is due now. */
function linesInSpan({ start_date, end_date }: WhatIf, { lines, window }: Base): BaseLine[] {
  return lines.filter((line) => {
    // An overdue line is treated as dated on the first day of the forecast, so a change that
    // starts on that day reaches it and one that starts a day later doesn't.
    const date = later(line.date, window.start);
    return start_date <= date && (end_date === null || date <= end_date);
  });
}

const applyHire: Apply<'hire'> = (change, base) => {
  const effect = noEffect(base);
  const { headcount, monthly_cost_per_head: cost, start_date: start } = change;
  const monthly = headcount * cost;
  spreadMonthly(effect, base, monthly, start, endOf(change, base), -1);
  // Taken from the days in the window, as the cash is, so both agree. Subtracting from 0 avoids −0
  // when the cost is 0.
  effect.profit = 0 - monthly * monthsIn(start, endOf(change, base), base);
  const from = start > base.window.start ? start : 'the start of the forecast';
  effect.details.push(`${headcount} × ${money(cost)} a month = ${money(monthly)} a month, spread evenly from ${from}.`);
  return effect;
};

const applyPriceChange: Apply<'price_change'> = (change, base) => {
  const effect = noEffect(base);
  const { percent } = change;
  let projected = 0;
  for (const { period, amount, committed } of linesInSpan(change, base)) {
    // Open invoices were issued at the old price, and lines of 0 or less aren't receipts.
    if (committed || amount <= 0) continue;
    projected += amount;
    // Lower prices are booked as outflow and leave inflow alone: −10% on 1200 of projected
    // receipts gives 120 of outflow and a profit of −120.
    const difference = (amount * percent) / 100;
    if (difference >= 0) effect.inflow[period]! += difference;
    else effect.outflow[period]! -= difference;
  }
  effect.profit = (projected * percent) / 100;
  if (projected < negligible)
    effect.warnings.push(
      'The base forecast has no projected sales in this window — only open invoices, which are already priced. Add recurring invoices or a budget to the forecast, or model the extra sales with "New revenue".',
    );
  else
    effect.details.push(
      `${percent > 0 ? '+' : ''}${percent}% on ${money(projected)} of projected receipts (recurring invoices, budgeted revenue, projected entries). Open invoices are already priced and are not changed.`,
    );
  return effect;
};

const applyLoseCustomer: Apply<'lose_customer'> = (change, base) => {
  const effect = noEffect(base);
  const { customer_id: id, keep_open_invoices: isKept, start_date } = change;
  const name = base.names.customers[id] ?? `Customer #${id}`;
  const monthly = base.sales.byCustomer[id] ?? 0;
  // The part of budgeted revenue that is put down to this customer, as budget lines name nobody:
  // 1000 of 4000 a month is 0.25, so a budget line of 1000 loses 250. Without sales it is 0, which
  // avoids dividing by zero.
  const share = base.sales.total > negligible ? monthly / base.sales.total : 0;
  const removed = { invoices: 0, recurring: 0, budget: 0 };
  for (const { period, source, amount, customer } of linesInSpan(change, base)) {
    if (amount <= 0) continue;
    const take = (kind: keyof typeof removed, part: number) => {
      removed[kind] += part;
      effect.inflow[period]! -= part;
    };
    // Invoices and recurring lines go whole, but only those of this customer; the budget loses a
    // share. Receipts from other sources stay.
    if (source === 'invoice' && customer === id && !isKept) take('invoices', amount);
    else if (source === 'recurring' && customer === id) take('recurring', amount);
    else if (source === 'budget' && share > 0) take('budget', amount * share);
  }
  // Follows the average invoiced per month rather than the receipts removed above, so profit is
  // the same whether open invoices are kept or not.
  effect.profit = 0 - monthly * monthsIn(start_date, endOf(change, base), base);
  // Amounts of 0 are falsy and get filtered out, so the sentence names only what was really
  // removed.
  const parts = [
    removed.invoices && `${money(removed.invoices)} of open invoices`,
    removed.recurring && `${money(removed.recurring)} of recurring invoices`,
    removed.budget &&
      `${money(removed.budget)} of budgeted revenue (${(share * 100).toFixed(1)}%, their share of sales)`,
  ].filter(Boolean);
  const none = isKept ? ' other than open invoices, which are kept' : '';
  effect.details.push(
    parts.length > 0
      ? `Receipts removed from ${name}: ${parts.join(', ')}.`
      : `${name} has no receipts in the forecast window${none}.`,
    monthly > negligible
      ? `Run-rate revenue lost: ${money(monthly)} a month (invoiced in the last 12 months, excluding sales tax).`
      : `${name} has no invoiced revenue in the last 12 months, so profit is unchanged.`,
  );
  return effect;
};

const applyNewRevenue: Apply<'new_revenue'> = (change, base) => {
  const effect = noEffect(base);
  const { amount_per_month: monthly, start_date, end_date } = change;
  const lag = Math.round(change.collection_days || 0);
  // The money keeps arriving for the length of the lag after the revenue ends: earned until March
  // 31 and collected after 30 days, it comes in until April 30.
  const end = end_date === null ? base.window.end : earlier(addDays(end_date, lag), base.window.end);
  // Cash is shifted by the lag while profit below counts from the day of earning. With 7 days' lag
  // in a window of 14 days, cash covers 7 days and profit all 14.
  spreadMonthly(effect, base, monthly, addDays(start_date, lag), end, 1);
  effect.profit = monthly * monthsIn(start_date, endOf(change, base), base);
  effect.details.push(
    `${money(monthly)} a month earned from ${start_date}; cash arrives ${lag} day${plural(lag)} later.`,
  );
  return effect;
};

const applyExpenseChange: Apply<'expense_change'> = (change, base) => {
  const effect = noEffect(base);
  const { mode, value, account_id: accountId, start_date } = change;
  const { label, types } = EXPENSE_CATEGORIES[change.category];
  const what = accountId === null ? label.toLowerCase() : (base.names.accounts[accountId] ?? `Account #${accountId}`);
  // Dollars a month in the mode 'amount'. In percent mode this is replaced below by the share of
  // what is spent.
  let monthly = value;
  if (mode === 'amount') {
    effect.details.push(`${value >= 0 ? 'Extra' : 'Less'} ${money(Math.abs(value))} a month on ${what}.`);
  } else {
    // A chosen account takes precedence over the category. One without spending counts as 0, which
    // leads to the warning and leaves cash and profit unchanged.
    const spent =
      accountId === null
        ? Object.values(base.spending).filter(({ type }) => (types as readonly string[]).includes(type))
        : [base.spending[accountId] ?? { amount: 0 }];
    const rate = spent.reduce((sum, { amount }) => sum + amount, 0);
    monthly = (rate * value) / 100;
    if (Math.abs(rate) < negligible)
      effect.warnings.push(
        `No spending on ${what} in the last 12 months, so a percentage change has nothing to apply to. Use a fixed amount instead.`,
      );
    else
      effect.details.push(
        `${value > 0 ? '+' : ''}${value}% of the ${money(rate)} monthly run-rate on ${what} = ${money(monthly)} a month.`,
      );
  }
  // More spending becomes outflow and less becomes inflow: −10% of 1000 is −100 a month, which
  // adds about 23 to the inflow of a full week.
  spreadMonthly(effect, base, monthly, start_date, endOf(change, base), -1);
  effect.profit = 0 - monthly * monthsIn(start_date, endOf(change, base), base);
  return effect;
};

const applyLoan: Apply<'loan'> = (change, base) => {
  const effect = noEffect(base);
  const { amount, annual_rate: rate, monthly_repayment: repayment, start_date: start, end_date } = change;
  const { window } = base;
  // Gives −1 on either side of the window, so the start date is compared again below to tell a
  // loan already received from one that comes too late.
  const received = window.bucketStrict(start);
  if (received >= 0) effect.inflow[received]! += amount;
  else if (start < window.start)
    effect.details.push(
      'The loan was received before the forecast starts, so it is already in the bank balance; only its repayments are shown.',
    );
  else effect.warnings.push('The loan is received after the forecast window ends.');

  const monthlyRate = rate / 100 / 12;
  const first = change.first_repayment_date ?? addMonths(start, 1);
  // A repayment equal to the interest is caught too, since the balance stays where it is. At 12% a
  // year 1000 costs 10 a month, so both 5 and 10 warn. The schedule is still worked out.
  if (repayment > negligible && repayment <= amount * monthlyRate + negligible)
    effect.warnings.push(
      `The monthly repayment of ${money(repayment)} does not cover the interest (${money(amount * monthlyRate)} a month), so the loan never reduces.`,
    );
  let balance = amount;
  const counted = { payments: 0, paid: 0, interest: 0 };
  for (let month = 0; month < mostRepayments && balance > negligible; month++) {
    // Counted from the first repayment each time and not from the previous one, so an adjustment
    // for a short month doesn't carry over into later dates.
    const date = addMonths(first, month);
    if (date > window.end || (end_date !== null && date > end_date)) break;
    const interest = balance * monthlyRate;
    // Without a repayment amount only the interest is paid and the balance stays. The last payment
    // is capped at what is owed: 1200 at 1% a month with 612 leaves 600 after the first payment,
    // then 600 + 6 = 606 is paid and the loop ends.
    const payment = Math.min(repayment > negligible ? repayment : interest, balance + interest);
    balance += interest - payment;
    const period = window.bucketStrict(date);
    // Comes after the balance is updated: repayments made before the forecast reduce the loan, and
    // so later interest, but their cash has already left the bank. Dates past the window have
    // ended the loop above.
    if (period < 0) continue;
    effect.outflow[period]! += payment;
    counted.payments += 1;
    counted.paid += payment;
    counted.interest += interest;
  }
  // Neither the loan received nor the principal repaid is income or expense.
  effect.profit = 0 - counted.interest;
  const terms = rate ? ` at ${rate}% a year` : ', interest-free';
  effect.details.push(
    `${money(amount)} received ${start}${terms}. ${counted.payments} repayment${plural(counted.payments)} in the window totalling ${money(counted.paid)}, of which ${money(counted.interest)} is interest (the only part that is an expense).`,
  );
  if (repayment <= negligible && rate > 0)
    effect.details.push('No repayment amount was entered, so it is treated as interest-only.');
  return effect;
};

const applyDelayPayment: Apply<'delay_payment'> = (change, base) => {
  const effect = noEffect(base);
  const { weeks, vendor_id: vendorId, account_id: accountId, start_date, end_date } = change;
  const { window, names } = base;
  const moved = { count: 0, amount: 0, beyond: 0 };
  for (const line of base.lines) {
    if (line.source !== 'bill' || line.amount >= 0) continue;
    // An overdue bill counts as due on the first day, so its delay runs from there and not from
    // its original date.
    const due = later(line.date, window.start);
    if (due < start_date || (end_date !== null && due > end_date)) continue;
    if (vendorId !== null && line.vendor !== vendorId) continue;
    // The account matters only if no vendor is chosen. Then just the part of the bill on that
    // account moves: a bill of 400 with 0.25 on it moves 100, and a bill without it is skipped.
    const share = vendorId === null && accountId !== null ? (line.accounts?.[accountId] ?? 0) : 1;
    if (share === 0) continue;
    const amount = 0 - line.amount * share;
    const period = window.bucket(addDays(due, weeks * 7));
    // Taken out of the period in which the forecast counts the line and added where the new date
    // falls. If both are the same period the two cancel out; past the last period only the removal
    // remains.
    effect.outflow[line.period]! -= amount;
    if (period >= 0) effect.outflow[period]! += amount;
    else moved.beyond += amount;
    moved.count += 1;
    moved.amount += amount;
  }
  const subject =
    vendorId !== null
      ? (names.vendors[vendorId] ?? `Vendor #${vendorId}`)
      : accountId !== null
        ? `bills coded to ${names.accounts[accountId] ?? `account #${accountId}`}`
        : 'all open bills';
  // Returns before the details, which would otherwise report 0 payments as moved.
  if (moved.count === 0) {
    const whose = vendorId !== null || accountId !== null ? ` for ${subject}` : '';
    const since = start_date > window.start ? ` on or after ${start_date}` : '';
    effect.warnings.push(`No open bills${whose} fall due in the forecast window${since}.`);
    return effect;
  }
  effect.details.push(
    `${moved.count} bill payment${plural(moved.count)} (${money(moved.amount)}) for ${subject} moved ${weeks} week${plural(weeks)} later. Timing only: profit is unchanged.`,
  );
  if (moved.beyond > negligible)
    effect.details.push(
      `${money(moved.beyond)} now falls after the forecast ends, so it leaves the window — it is still owed.`,
    );
  return effect;
};

const applyOneOff: Apply<'one_off'> = (change, base) => {
  const effect = noEffect(base);
  const { amount, affects_profit: isProfit, start_date: date } = change;
  // Uses the strict bucket because a one-off isn't owed: before the forecast it has already
  // happened and must not be moved into the first period.
  const period = base.window.bucketStrict(date);
  if (period < 0) {
    effect.warnings.push(
      date < base.window.start
        ? 'The date is before the forecast starts, so it is already reflected in the bank balance and is ignored.'
        : 'The date is after the forecast window ends.',
    );
    return effect;
  }
  const isReceipt = amount > 0;
  if (isReceipt) effect.inflow[period]! += amount;
  else effect.outflow[period]! -= amount;
  // The amount carries its sign, so −50 lowers profit by 50. Otherwise profit stays 0 and only
  // cash moves.
  if (isProfit) effect.profit = amount;
  const meaning = isProfit ? `, counted as ${isReceipt ? 'income' : 'an expense'}` : '; cash only, no effect on profit';
  effect.details.push(`Cash ${isReceipt ? 'in' : 'out'} of ${money(Math.abs(amount))} on ${date}${meaning}.`);
  return effect;
};

/**
 * The mapped type demands an entry for each type of change and checks that the function takes that
 * very type.
 */
const effects: { [Type in AdjustmentType]: Apply<Type> } = {
  hire: applyHire,
  price_change: applyPriceChange,
  lose_customer: applyLoseCustomer,
  new_revenue: applyNewRevenue,
  expense_change: applyExpenseChange,
  loan: applyLoan,
  delay_payment: applyDelayPayment,
  one_off: applyOneOff,
};

export function effectOf<Type extends AdjustmentType>(
  change: WhatIf<Type>,
  periods: readonly BasePeriod[],
  context: RunContext,
): Effect {
  // The lookup yields a union of all the functions; the cast restores the link between the change
  // and its own function, which the table's type guarantees.
  const apply = effects[change.type] as Apply<Type>;
  return apply(change, { ...context, periods, window: makeWindow(periods) });
}

/** What a change is called that has no name of its own. */
export function defaultLabel(change: WhatIf, { names }: Pick<RunContext, 'names'>): string {
  switch (change.type) {
    case 'hire':
      return `Hire ${change.headcount} ${change.headcount === 1 ? 'person' : 'people'}`;
    case 'price_change':
      return `Prices ${change.percent >= 0 ? 'up' : 'down'} ${Math.abs(change.percent)}%`;
    case 'lose_customer':
      return `Lose ${names.customers[change.customer_id] ?? 'a customer'}`;
    case 'new_revenue':
      return `New revenue ${money(change.amount_per_month)}/month`;
    case 'expense_change':
      // A negative percentage brings its own minus sign, while the amount is formatted without one
      // and gets it here: −100 reads as −100.00/month.
      return change.mode === 'percent'
        ? `Expenses ${change.value >= 0 ? '+' : ''}${change.value}%`
        : `Expenses ${change.value >= 0 ? '+' : '−'}${money(Math.abs(change.value))}/month`;
    case 'loan':
      return `Loan of ${money(change.amount)}`;
    case 'delay_payment':
      return `Pay bills ${change.weeks} week${plural(change.weeks)} later`;
    case 'one_off':
      return `One-off cash ${change.amount > 0 ? 'in' : 'out'}`;
  }
}
