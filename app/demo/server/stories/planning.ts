// What a firm owns and owes over years, and what it plans.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { idOf } from './people-and-things.ts';
import { dayOf, type Teller } from './teller.ts';

/**
 * The day is month and day, and yearsAgo counts back from the year of the teller's today. Without
 * a method, the request carries an undefined depreciation_method.
 */
interface Asset {
  number: string;
  name: string;
  category: string;
  yearsAgo: number;
  day: string;
  cost: number;
  salvage: number;
  life: number;
  method?: 'declining-balance';
}

const assets: Asset[] = [
  {
    ...{ number: 'FA-001', name: 'Office server', category: 'Computer Equipment', yearsAgo: 2, day: '03-15' },
    ...{ cost: 8500, salvage: 500, life: 5 },
  },
  {
    ...{ number: 'FA-002', name: 'Office chairs, set of 8', category: 'Furniture', yearsAgo: 1, day: '06-01' },
    ...{ cost: 9600, salvage: 1200, life: 7 },
  },
  {
    ...{ number: 'FA-003', name: 'Company car', category: 'Vehicles', yearsAgo: 1, day: '01-10' },
    ...{ cost: 28_500, salvage: 8000, life: 5, method: 'declining-balance' },
  },
  {
    ...{ number: 'FA-004', name: 'Office printer', category: 'Office Equipment', yearsAgo: 0, day: '01-20' },
    ...{ cost: 4200, salvage: 300, life: 5 },
  },
  {
    ...{ number: 'FA-005', name: 'Laptops, 5', category: 'Computer Equipment', yearsAgo: 0, day: '02-01' },
    ...{ cost: 14_500, salvage: 2000, life: 4 },
  },
];

/** The owner has paid for them. What was bought in a part of the year that hasn't come yet was bought the year before. */
export async function buyAssets(teller: Teller): Promise<void> {
  const year = Number(teller.today.slice(0, 4));
  for (const { number, name, category, yearsAgo, day, cost, salvage, life, method } of assets) {
    const planned = `${year - yearsAgo}-${day}`;
    // Dates are ISO text, so comparing strings compares days. On 2025-01-25 the printer stays at
    // 2025-01-20, while the laptops, planned for 2025-02-01, move to 2024-02-01. Assets with
    // yearsAgo of 1 or more lie in a past year and keep their date.
    const purchase_date = planned <= teller.today ? planned : `${year - 1}-${day}`;
    // The credit goes to 3000 and not to the bank account 1000, so these purchases take nothing
    // from the bank balance.
    await teller.post('transactions', {
      transaction_date: purchase_date,
      description: name,
      entries: [
        { account_id: teller.account('1500'), debit: cost },
        { account_id: teller.account('3000'), credit: cost },
      ],
    });
    const { asset } = await teller.post('accountant/fixed-assets', {
      ...{ asset_number: number, asset_name: name, category, purchase_date, purchase_cost: cost },
      ...{ salvage_value: salvage, useful_life_years: life, depreciation_method: method },
    });
    // The schedule has to be generated before it can be read, and posting depreciation needs the
    // ids of its periods.
    await teller.post(`fixed-assets/${asset.id}/generate-schedule`);
    const schedule: { id: number; period_date: string }[] = await teller.get(`fixed-assets/${asset.id}/schedule`);
    // A period dated today counts as due; later ones stay in the schedule unposted.
    const due = schedule.filter((period) => period.period_date <= teller.today);
    if (due.length > 0)
      await teller.post(`fixed-assets/${asset.id}/post-depreciation`, { schedule_ids: due.map(({ id }) => id) });
  }
}

/** A loan of the first day, which is paid every month, and insurance that was paid for a year. */
export async function borrowAndInsure(teller: Teller): Promise<void> {
  // These functions close over their own state and don't use this, so they work when taken out of
  // the teller.
  const { post, account, today } = teller;
  const start_date = teller.months[0]!;
  await post('transactions', {
    transaction_date: start_date,
    description: 'Loan of the savings bank',
    entries: [
      { account_id: account('1000'), debit: 40_000 },
      { account_id: account('2700'), credit: 40_000 },
    ],
  });
  // The loan names the same account 2700 that the entry above credited, so the debt and the loan's
  // record meet in one account.
  const loan = await post('loans', {
    ...{ loan_name: 'Equipment loan', lender_name: 'First Savings Bank', original_amount: 40_000 },
    ...{ annual_interest_rate: 6.5, term_months: 48, start_date, first_payment_date: addMonths(start_date, 1) },
    ...{ liability_account_id: account('2700'), interest_expense_account_id: account('7000') },
    payment_account_id: account('1000'),
  });
  // The first month is left out, so payment 1 falls on first_payment_date. A story of 12 months
  // has 11 payments, one of a single month has none. The months end with the present one, whose
  // first day is never after today.
  for (const [index, payment_date] of teller.months.slice(1).entries())
    await post(`loans/${idOf(loan)}/payment`, { payment_date, payment_number: index + 1 });
  const premium = 4800;
  await post('transactions', {
    transaction_date: dayOf(start_date, 4),
    description: 'Insurance for a year',
    entries: [
      { account_id: account('1400'), debit: premium },
      { account_id: account('1000'), credit: premium },
    ],
  });
  // The premium waits in 1400 and moves to 6400 over 12 periods: 4800 / 12 is 400 for each.
  await post('accrual-schedules', {
    ...{ schedule_name: 'Business insurance', schedule_type: 'prepaid_expense', total_amount: premium, periods: 12 },
    ...{ source_account_id: account('1400'), target_account_id: account('6400') },
    start_date: dayOf(start_date, 28),
  });
  // This matters when the story has a single month: on the 10th, the 28th is still ahead and
  // nothing is posted yet.
  if (dayOf(start_date, 28) <= today) await post('accrual-schedules/post');
}

export async function plan(teller: Teller): Promise<void> {
  await planBudgets(teller);
  const { post } = teller;
  await post('forecasts', { name: 'Cash for the next quarter', payment_lag_mode: 'due_date', is_default: true });
  await post('cfo/covenants', { lender: 'First Savings Bank', metric: 'min_cash', threshold: 10_000 });
  // The const assertion keeps each pair a tuple, so the name stays a string and the day a number.
  for (const [task_name, schedule_day] of [
    ['Reconcile the bank account', 3],
    ['Send customer statements', 15],
  ] as const)
    await post('scheduled-tasks', { task_name, task_type: 'custom', schedule_type: 'monthly', schedule_day });
}

/** Also of the year before, which most of the story is about when a year has just begun. */
async function planBudgets(teller: Teller): Promise<void> {
  // A story from April 2024 to March 2025 gives two budgets. When both dates lie in one year, the
  // set holds it once and one budget is made.
  const years = new Set([teller.months[0]!.slice(0, 4), teller.today.slice(0, 4)]);
  for (const year of years) await planBudget(teller, year);
}

async function planBudget(teller: Teller, year: string): Promise<void> {
  const budget = await teller.post('budgets', {
    ...{ name: `${year} Annual Budget`, fiscal_year: Number(year), period_type: 'monthly', status: 'active' },
    ...{ start_date: `${year}-01-01`, end_date: `${year}-12-31` },
    notes: `Annual operating budget for ${teller.template.name}`,
  });
  const months = Array.from({ length: 12 }, (_, index) => addMonths(`${year}-01-01`, index));
  const { monthly, purchases = [] } = teller.template;
  // Numbers are compared as text, which works while they have four digits. It keeps accounts below
  // 4000 out of the budget, such as 3000, from which the owners take money.
  const planned = Object.entries(monthly).filter(([number]) => number >= '4000');
  // Keyed by id and not by number, because a template may map two numbers to one account. Amounts
  // for the same account are added: 300 in monthly and a purchase of 200 become 500.
  const amounts = new Map<number, number>();
  for (const [number, amount] of [...planned, ...purchases.map((bill) => [bill.account, bill.amount] as const)])
    amounts.set(teller.account(number), (amounts.get(teller.account(number)) ?? 0) + amount);
  // Each account gets twelve lines, one a month, with the same amount. The end is the day before
  // the next month starts, so 2024-02-01 ends on 2024-02-29 without a table of month lengths.
  const lines = [...amounts].flatMap(([account_id, amount]) =>
    months.map((period_start) => ({
      account_id,
      ...{ period_start, period_end: addDays(addMonths(period_start, 1), -1), amount },
    })),
  );
  await teller.post(`budgets/${idOf(budget)}/lines`, { lines });
}
