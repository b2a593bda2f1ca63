// What scenarios are laid over: a run of the forecast, with whose each of its lines is. It is kept, so that a changed scenario
// costs no more than its effects.
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { expenseTypes } from '../../../ledger/common/account-types.ts';
import { cachedReport } from '../../../reports/server/engine/report-cache.ts';
import type { Forecast, ForecastLine, ForecastRun } from '../../common/forecast/forecast.ts';
import { buildPeriods } from '../../common/forecast/forecast-periods.ts';
import type { BaseLine, BasePeriod, RunContext } from '../../common/scenarios/effects.ts';
import { type Period, readAccountFigures, wholeScope } from '../account-figures.ts';
import { prepareForecast } from '../forecast/run.ts';

/**
 * Everything the effects of a scenario work with except the names. Each period also carries the
 * closing balance of the plain forecast, against which a scenario can be compared.
 */
export interface ScenarioBase extends Omit<RunContext, 'names'> {
  forecast: Forecast;
  openingCash: number;
  periods: (BasePeriod & { closing: number })[];
}

/**
 * The forecast is only prepared at first, which yields its key. The costly run, and the reading of
 * customers, vendors and averages after it, happen when the cache asks for them. Building on the
 * forecast's own key means that whatever gives the forecast a new key renews this base too.
 */
export async function readScenarioBase(companyId: number, forecast: Forecast, weeks: number): Promise<ScenarioBase> {
  const options = { horizonPeriods: periodsFor(forecast, weeks) };
  return cachedReport(companyId, 'cfo-scenario-base', async (client) => {
    const { key, compute } = await prepareForecast(client, companyId, forecast.id, options);
    return { key: `scen1_${key}`, compute: async () => condense(client, companyId, await compute()) };
  });
}

/** The horizon is the scenario's own. Months are as many as cover it. */
function periodsFor({ start_date, horizon_type }: Forecast, weeks: number): number {
  // Weekly periods match the scenario's weeks one to one, so there is nothing to search for.
  if (horizon_type === 'weekly') return weeks;
  const today = todayLocal();
  // Today is the first day, hence the 1 taken off: 13 weeks are 91 days and end 90 days from now.
  const end = addDays(today, 7 * weeks - 1);
  // Finds the first period that reaches the last day, and adds 1 to turn its position into a
  // number of periods. With calendar months, 13 weeks from 1 January 2026 end on 1 April, so four
  // months are needed.
  return buildPeriods(start_date, horizon_type, 26, today).findIndex(({ period_end }) => end <= period_end) + 1;
}

async function condense(client: Runner, companyId: number, { periods, meta }: ForecastRun): Promise<ScenarioBase> {
  // All lines go into one flat list, each with the index of its period, so that every lookup below
  // needs a single query for the whole horizon.
  const all = periods.flatMap(({ index, lines }) => lines.map((line) => ({ ...line, index })));
  // The same document can appear in several lines, so its id is passed on once.
  const idsOf = (source: ForecastLine['source']) => [
    ...new Set(all.filter((line) => line.source === source).map((line) => line.source_id)),
  ];
  const customers = await readCustomers(client, companyId, idsOf('invoice'));
  const parties = await readTemplateCustomers(client, companyId, idsOf('recurring'));
  const bills = await readBills(client, companyId, idsOf('bill'));
  // An id means something only together with its source: invoice 5 and bill 5 are different
  // things, so each source has its own map. An invoice or recurring line whose customer is not
  // found gets null, and a bill that is not found simply adds no vendor or accounts.
  const lines = all.map(({ index, source, source_id: id, amount, expected_date: date, committed }): BaseLine => {
    const line = { period: index, source, amount, date, committed };
    if (source === 'invoice') return { ...line, customer: customers.get(id) ?? null };
    if (source === 'recurring') return { ...line, customer: parties.get(id) ?? null };
    return source === 'bill' ? { ...line, ...bills.get(id) } : line;
  });
  // Taken once, so that sales and spending cover the same days. Going back 364 days and counting
  // today makes 365.
  const year = lastYear();
  // There has to be at least one period, since the cash at the start is the opening balance of the
  // first.
  return {
    forecast: meta.forecast,
    openingCash: periods[0]!.opening_balance,
    periods: periods.map(({ label, period_start, period_end, projected_closing: closing }) => {
      return { label, period_start, period_end, closing };
    }),
    lines,
    sales: await readSales(client, companyId, year),
    spending: await readSpending(client, companyId, year),
  };
}

/** The last twelve whole months would leave out what has just begun. */
const lastYear = (): Period => ({ from: addDays(todayLocal(), -364), to: todayLocal() });

/**
 * The company is part of the condition, so an id from other books finds nothing. An invoice may be
 * found and still have no customer.
 */
async function readCustomers(client: Runner, companyId: number, ids: readonly number[]) {
  const { rows } = await client.query<{ id: number; customer_id: number | null }>(
    'SELECT id, customer_id FROM invoices WHERE company_id = $1 AND id = ANY ($2::integer[])',
    [companyId, ids],
  );
  return new Map(rows.map(({ id, customer_id }) => [id, customer_id]));
}

/**
 * Templates for vendors and others are left out by the query, so their lines end up with null as
 * the customer.
 */
async function readTemplateCustomers(client: Runner, companyId: number, ids: readonly number[]) {
  const { rows } = await client.query<{ id: number; entity_id: number }>(
    `SELECT id, entity_id FROM memorized_transactions
     WHERE company_id = $1 AND id = ANY ($2::integer[]) AND entity_type = 'customer'`,
    [companyId, ids],
  );
  return new Map(rows.map(({ id, entity_id }) => [id, entity_id]));
}

/** A bill's lines share what is open on it by their amounts, taxes included. */
async function readBills(client: Runner, companyId: number, ids: readonly number[]) {
  // Gives one row for each account of a bill, with its part of the bill's items. Items of 60 and
  // 40 on two accounts give 0.6 and 0.4. Items without an account count neither above nor below
  // the line, and a total of zero gives null instead of a division error. The left join keeps
  // bills that have no such items.
  const { rows } = await client.query<{
    id: number;
    vendor_id: number | null;
    account_id: number | null;
    part: number;
  }>(
    `SELECT bill.id, vendor_id, account_id, part
     FROM bills bill
     LEFT JOIN LATERAL (
       SELECT account_id, (sum(amount) / NULLIF(sum(sum(amount)) OVER (), 0))::float8 AS part
       FROM bill_items WHERE bill_id = bill.id AND account_id IS NOT NULL GROUP BY account_id
     ) items ON TRUE
     WHERE company_id = $1 AND bill.id = ANY ($2::integer[])`,
    [companyId, ids],
  );
  const bills = new Map<number, Pick<BaseLine, 'vendor' | 'accounts'>>();
  // The rows of one bill are gathered into one entry. The vendor is the same in each row, so the
  // first sets it. A bill without usable parts keeps its vendor and an empty set of accounts.
  for (const { id, vendor_id: vendor, account_id: account, part } of rows) {
    const bill = bills.get(id) ?? { vendor, accounts: {} };
    if (account !== null && part !== null) bill.accounts![account] = part;
    bills.set(id, bill);
  }
  return bills;
}

/** Invoiced without sales tax, in US dollars. */
async function readSales(client: Runner, companyId: number, { from, to }: Period): Promise<RunContext['sales']> {
  // A year's sum divided by 12 gives the average month: invoices of 13,200 with 1,200 tax in US
  // dollars make 1,000. A rate that is missing or zero counts as 1. Only invoices with a ledger
  // transaction are included.
  const { rows } = await client.query<{ customer_id: number | null; monthly: number }>(
    `SELECT customer_id, (sum((total_amount - tax_amount) / COALESCE(NULLIF(exchange_rate, 0), 1)) / 12)::float8 AS monthly
     FROM invoices WHERE company_id = $1 AND invoice_date BETWEEN $2 AND $3 AND transaction_id IS NOT NULL
     GROUP BY customer_id`,
    [companyId, from, to],
  );
  // Invoices without a customer are part of the total but belong to nobody, so the customers
  // together may come to less than the total.
  return {
    total: rows.reduce((sum, { monthly }) => sum + monthly, 0),
    byCustomer: Object.fromEntries(
      rows.flatMap(({ customer_id: id, monthly }) => (id === null ? [] : [[id, monthly] as const])),
    ),
  };
}

/**
 * The average month for each expense account, worked out from a year's movement in cents:
 * 1,200,000 cents are 12,000, or 1,000 a month.
 */
async function readSpending(client: Runner, companyId: number, year: Period): Promise<RunContext['spending']> {
  const figures = await readAccountFigures(client, wholeScope(companyId), { flows: [year] });
  return Object.fromEntries(
    figures.accounts.flatMap(({ id, accountType: type }) => {
      // Accounts of other types are given 0 and so fall out together with expense accounts that
      // had no net movement. A negative balance, as after large refunds, is kept.
      const cents = expenseTypes.includes(type) ? figures.flow([id], year) : 0;
      return cents === 0 ? [] : [[id, { type, amount: cents / 100 / 12 }] as const];
    }),
  );
}
