// From what accounts held and did to the key figures. Covenants are judged by the same formulas, to the cent.
import { addDays } from '../../../frame/common/dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import type { KpiState } from '../../common/kpis/kpis.ts';
import { type AccountFigures, monthsBack, type Period, type WantedFigures } from '../account-figures.ts';
import { type KpiKey, TYPES } from './kpi-definitions.ts';

/** Beyond these, a few dollars of revenue beside large balances would give figures that tell nothing. */
const MAX_DAYS = 999;
/**
 * In percent and for both directions: a loss of 2,000 on revenue of 100 is −2000 % and is
 * withheld, while exactly 999 still passes.
 */
const MAX_MARGIN_PCT = 999;

/** Amounts in cents, each with the sign that people expect: what is owed is above 0. */
export interface Components {
  date: string;
  cash: number;
  ar: number;
  inventory: number;
  otherCurrentAssets: number;
  /**
   * Cash, receivables, inventory and the other current assets together.
   */
  currentAssets: number;
  totalAssets: number;
  ap: number;
  currentLiabilities: number;
  totalLiabilities: number;
  /** Assets less liabilities, so that the result of the open year is in it. */
  equity: number;
  /** The day before the trailing twelve months begin. */
  ttmFrom: string;
  /**
   * Both ends count, so a full trailing year has 365 or 366 days and books that began today have
   * 1.
   */
  periodDays: number;
  revenue: number;
  otherIncome: number;
  cogs: number;
  opex: number;
  otherExpense: number;
  netIncome: number;
  cash3mAgo: number;
  /** Above 0 when cash falls. */
  monthlyBurn: number;
}

/** Books that began less than a year ago are measured over their own life, their first day included. */
export function trailingYear(date: string, firstActivity: string | null): Period {
  // The same day a year ago belongs to the year before, hence the day added below. Without it the
  // period would be a day too long. A null first activity means a full year.
  const yearAgo = monthsBack(date, 12);
  const from = firstActivity && firstActivity > yearAgo ? firstActivity : addDays(yearAgo, 1);
  return { from, to: date };
}

/** What `componentsAt` reads for each of these days. */
export function figuresForComponents(dates: readonly string[], firstActivity: string | null): Required<WantedFigures> {
  // Has to match what componentsAt looks up: the balance on the day itself and three months
  // earlier, and the flows of the trailing year. A figure added there must be requested here too.
  return {
    balances: dates.flatMap((date) => [date, monthsBack(date, 3)]),
    flows: dates.map((date) => trailingYear(date, firstActivity)),
    byStatement: true,
  };
}

export function componentsAt(figures: AccountFigures, date: string, firstActivity: string | null): Components {
  // Balances and flows come with debits above 0, so assets and costs can be used as they are,
  // while liabilities and income have to be turned round.
  const balance = (group: keyof typeof TYPES) => figures.balance(figures.idsOfTypes(TYPES[group]), date);
  const year = trailingYear(date, firstActivity);
  const flow = (group: keyof typeof TYPES) => figures.flow(figures.idsOfTypes(TYPES[group]), year);
  const [cash, ar, inventory] = [balance('cash'), balance('ar'), balance('inventory')];
  const otherCurrentAssets = balance('otherCurrentAsset');
  const currentAssets = cash + ar + inventory + otherCurrentAssets;
  const totalAssets = currentAssets + balance('fixedAsset') + balance('otherAsset');
  // Taken from 0 rather than negated, because negating 0 would give −0 in JavaScript. With
  // payables of −300 and other current liabilities of −200, ap is 300 and the next line makes 300
  // − (−200) = 500.
  const ap = 0 - balance('ap');
  const currentLiabilities = ap - balance('otherCurrentLiability');
  const totalLiabilities = currentLiabilities - balance('longTermLiability');
  const [revenue, otherIncome] = [0 - flow('income'), 0 - flow('otherIncome')];
  const [cogs, opex, otherExpense] = [flow('cogs'), flow('opex'), flow('otherExpense')];
  const cash3mAgo = figures.balance(figures.idsOfTypes(TYPES.cash), monthsBack(date, 3));
  // A first activity after the date would make the number of days negative, so it stops at 0,
  // which the day figures treat as having no value. Cash that fell from 90,000 to 60,000 gives a
  // burn of 10,000 a month, and the third of a cent amount may be a fraction.
  return {
    date,
    ...{ cash, ar, inventory, otherCurrentAssets, currentAssets, totalAssets },
    ...{ ap, currentLiabilities, totalLiabilities, equity: totalAssets - totalLiabilities },
    ttmFrom: addDays(year.from, -1),
    periodDays: Math.max(0, daysBetween(year.from, date) + 1),
    ...{ revenue, otherIncome, cogs, opex, otherExpense },
    netIncome: revenue + otherIncome - cogs - opex - otherExpense,
    cash3mAgo,
    monthlyBurn: (cash3mAgo - cash) / 3,
  };
}

export interface KpiValues {
  /** Amounts are no cents here but what people read. */
  values: Record<KpiKey, number | null>;
  /**
   * Has an entry exactly where the value is null, and says why.
   */
  notes: Partial<Record<KpiKey, KpiState>>;
}

export function kpisFrom(components: Components, inventoryApplicable: boolean): KpiValues {
  const { cash, ar, inventory, currentAssets, currentLiabilities, totalLiabilities, equity } = components;
  const { revenue, cogs, opex, netIncome, ap, periodDays, monthlyBurn } = components;
  const notes: KpiValues['notes'] = {};
  // Notes the state and returns null in one go, so that no figure can lose its value without a
  // reason.
  const none = (key: KpiKey, state: KpiState) => {
    notes[key] = state;
    return null;
  };
  const within = (key: KpiKey, value: number, limit: number) =>
    Math.abs(value) > limit ? none(key, 'not_meaningful') : value;
  // Receivables of 50,000 on revenue of 365,000 over 365 days make 50 days. A base of 0 or less is
  // refused before dividing.
  const days = (key: KpiKey, amount: number, ofYear: number, without: KpiState) =>
    ofYear <= 0 || periodDays === 0 ? none(key, without) : within(key, (amount / ofYear) * periodDays, MAX_DAYS);
  const coverage = (key: KpiKey, assets: number) =>
    currentLiabilities <= 0 ? none(key, 'no_current_liabilities') : assets / currentLiabilities;
  const margin = (key: KpiKey, result: number) =>
    revenue <= 0 ? none(key, 'no_revenue') : within(key, (result / revenue) * 100, MAX_MARGIN_PCT);
  const runway = () => {
    // Comes before the look at cash: a company that is overdrawn but not burning gets the note,
    // and one that is overdrawn and burning gets 0 months. Otherwise 60,000 at 10,000 a month
    // lasts 6.
    if (monthlyBurn <= 0) return none('runway', 'not_burning');
    return cash <= 0 ? 0 : cash / monthlyBurn;
  };

  const dso = days('dso', ar, revenue, 'no_revenue');
  const dpo = days('dpo', ap, cogs + opex, 'no_costs');
  const dio = inventoryApplicable ? days('dio', inventory, cogs, 'no_cogs') : none('dio', 'not_applicable');
  // Without inventory the cycle still has a value, with 0 days for that part. Where inventory
  // applies but its days are unknown, the cycle is unknown too.
  const isCycleKnown = dso !== null && dpo !== null && (dio !== null || !inventoryApplicable);
  // Only the burn that is shown is rounded to a cent. Runway divides by the unrounded one.
  const values = {
    cash: centsToNumber(cash),
    runway: runway(),
    monthly_burn: centsToNumber(Math.round(monthlyBurn)),
    current_ratio: coverage('current_ratio', currentAssets),
    quick_ratio: coverage('quick_ratio', cash + ar),
    working_capital: centsToNumber(currentAssets - currentLiabilities),
    dso,
    dpo,
    dio,
    ccc: isCycleKnown ? dso + (dio ?? 0) - dpo : none('ccc', 'incomplete'),
    gross_margin: margin('gross_margin', revenue - cogs),
    net_margin: margin('net_margin', netIncome),
    debt_to_equity:
      equity <= 0
        ? none('debt_to_equity', totalLiabilities > 0 ? 'negative_equity' : 'no_equity')
        : totalLiabilities / equity,
  };
  return { values, notes };
}

/**
 * Below 0 when the second day is the earlier one. Temporal counts in days unless told otherwise;
 * with months as the largest unit, the days would be only the remainder.
 */
function daysBetween(from: string, to: string): number {
  return Temporal.PlainDate.from(from).until(to).days;
}
