// How fast a company with 1,000,000 journal lines learns its key figures, how its budget goes, when cash runs short, where it
// makes money and what endangers it, and how soon somebody can type a budget.
import type { Browser } from 'playwright-core';
import { todayLocal } from '../../app/frame/common/local-dates.ts';
import { query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, medianMs, report } from './report.ts';
import { fillReportBooks } from './report-books.ts';

/**
 * Times the key figures, budget, forecast, covenants, risk review and what-if of one large company
 * over HTTP, and the budget grid of a second, small company in a browser. The requests share one
 * helper that raises the data version before each read, so that an answer kept from an earlier run
 * does not count. The steps build on each other: the budget and the forecast are created just
 * before they are read, and the what-if comes after the forecast has run.
 */
const runs = 9;
const year = new Date().getFullYear() - 1;

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    await measureServer(url, (await filledCompany(await register(url), fillReportBooks)).company);
    await measureGrid(browser, url, await (await register(url)).createCompany());
  });
}

/**
 * Expects a company that fillReportBooks has filled, and adds a budget, a forecast, products and
 * covenants to it on the way.
 */
async function measureServer(url: string, company: CompanySession): Promise<void> {
  // What a page does with the answer is its own time.
  const read = async (path: string) => {
    const headers = { Authorization: `Bearer ${company.token}`, 'X-Company-ID': String(company.companyId) };
    const answer = await fetch(url + path, { headers });
    if (answer.status !== 200) throw new Error(await answer.text());
    // Reading the body to its end keeps the transfer in the time, while leaving out the parsing of
    // the JSON.
    await answer.arrayBuffer();
  };
  const measure = async (what: string, path: string, atMost: number) => {
    const value = await medianMs(runs, async () => {
      // Without this, runs after the first could be answered from the cache. It touches every
      // company, and its own short time is part of the value.
      await query('UPDATE companies SET data_version = data_version + 1');
      await read(path);
    });
    report({ what, value, unit: 'ms', atMost });
  };
  await measure('Key figures with their trends', '/api/cfo/overview', 300);
  // No version is raised here, and the measurement just before has asked for the same path, so its
  // answer can be reused.
  const kept = await medianMs(runs, () => read('/api/cfo/overview'));
  report({ what: 'The same from the cache', value: kept, unit: 'ms', atMost: 15 });
  const budgetId = await addBudget(company, 'Expense');
  await measure(
    'Budget against actual, 1,000 accounts over a year',
    `/api/cfo/budget-vs-actual?budgetId=${budgetId}`,
    150,
  );
  const forecast = (await company.post('/api/forecasts', { name: 'Cash' })).body;
  await measure('A run of the forecast', `/api/forecasts/${forecast.id}/run`, 600);
  await measureQuestions(company, measure);
}

type Measure = (what: string, path: string, atMost: number) => Promise<void>;

/**
 * Takes the helper of measureServer as an argument, so these reads raise the data version in the
 * same way.
 */
async function measureQuestions(company: CompanySession, measure: Measure): Promise<void> {
  // Splits each invoice into two items that add up to its total exactly, because the second is the
  // total less the rounded first: 10.01 becomes 6.01 and 4.00. The product follows from the
  // invoice id: invoice 500 takes places 501 and 201 (1 + 500 * 2 % 800). An invoice whose
  // transaction has no credit line gets no items.
  await query(itemStatement, [company.companyId]);
  await query('VACUUM ANALYZE invoice_items, products');
  const span = `from=${year}-01-01&to=${year}-12-31`;
  for (const dimension of ['customer', 'product'])
    await measure(
      `Profitability of a year by ${dimension}`,
      `/api/cfo/profitability?dimension=${dimension}&${span}`,
      700,
    );
  for (const metric of covenantMetrics) {
    const { status, body } = await company.post('/api/cfo/covenants', { lender: 'Bank', metric, threshold: 1.2 });
    if (status >= 300) throw new Error(body.error);
  }
  await measure('Ten covenants with their trends', '/api/cfo/covenants/status', 400);
  await measure('The risk review over 90 days', '/api/cfo/risk?windowDays=90', 1200);
  let cost = 0;
  const value = await medianMs(runs, async () => {
    // The cost rises by one with each run, so no two previews ask the same question. The data
    // version stays as it is, since only the adjustment is meant to change.
    cost += 1;
    const change = { id: '1', type: 'hire', start_date: todayLocal(), headcount: 1, monthly_cost_per_head: cost };
    const { status, body } = await company.post('/api/cfo/scenarios/preview', { name: 'Hire', adjustments: [change] });
    if (status !== 200) throw new Error(body.error);
  });
  report({ what: 'A changed what-if over a forecast that was run', value, unit: 'ms', atMost: 250 });
}

/**
 * Ten entries to match the measurement's name; dscr stands in it twice.
 */
const covenantMetrics = [
  ...['dscr', 'fixed_charge_coverage', 'max_debt_to_ebitda', 'current_ratio', 'quick_ratio'],
  ...['working_capital', 'min_cash', 'tangible_net_worth', 'debt_to_equity', 'dscr'],
];

/** Two products on each invoice, of 800. */
const itemStatement = `
  WITH product AS (
    INSERT INTO products (company_id, name, unit_price, cost, product_type)
    SELECT $1, 'Product ' || number, 10, 4, 'service' FROM generate_series(1, 800) number RETURNING id
  ), listed AS (SELECT array_agg(id) AS ids FROM product)
  INSERT INTO invoice_items (company_id, invoice_id, description, quantity, unit_price, amount, product_id, account_id)
  SELECT $1, invoice.id, 'Work', 1, 1, CASE part WHEN 1 THEN first ELSE total_amount - first END,
    ids[1 + invoice.id * part % 800], account_id
  FROM listed, generate_series(1, 2) part, invoices invoice
    CROSS JOIN LATERAL (SELECT round(total_amount * 0.6, 2) AS first) share
    CROSS JOIN LATERAL (
      SELECT account_id FROM transaction_entries WHERE transaction_id = invoice.transaction_id AND credit > 0 LIMIT 1
    ) line
  WHERE invoice.company_id = $1`;

async function measureGrid(browser: Browser, url: string, company: CompanySession): Promise<void> {
  await query(
    `INSERT INTO accounts (company_id, account_name, account_type)
     SELECT $1, 'Cost center ' || number, 'Other Expense' FROM generate_series(1, 300) number`,
    [company.companyId],
  );
  const budgetId = await addBudget(company, 'Other Expense');
  const page = await openPage(browser, `${url}/?view=budgets`, company);
  // A locator that waits accepts only one match, which holds because this new company has just
  // been given its one budget.
  await page.locator('tr[data-id]').waitFor();
  const times: number[] = [];
  // Runs ten times and keeps nine.
  for (let run = 0; run <= runs; run++) {
    const timeMs = await page.evaluate(async (id) => {
      const { openBudgetDetail, closeModal } = window as unknown as Record<string, (id: unknown) => Promise<unknown>>;
      const startedAt = performance.now();
      await openBudgetDetail!(id);
      // The timeout set within the frame callback resumes after that frame, so layout and drawing
      // count as well.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      const elapsedMs = performance.now() - startedAt;
      // Closing comes after the time is taken and leaves the next run a fresh opening.
      await closeModal!('budgetDetailModal');
      return elapsedMs;
    }, budgetId);
    // The first one also loads the module.
    if (run > 0) times.push(timeMs);
  }
  report({ what: 'The grid of a budget with 300 accounts', value: median(times), unit: 'ms', atMost: 400 });
}

/** A year with an amount for each month of all accounts of the type. */
async function addBudget(company: CompanySession, accountType: string): Promise<number> {
  // Only the budget itself goes through the API; its lines are written directly, twelve for each
  // account. A period ends one day before the next month begins, so leap years need no care.
  // Amounts run from 100 to 999, depending on the account id.
  const { body } = await company.post('/api/budgets', { name: 'Plan', fiscal_year: year });
  await query(
    `INSERT INTO budget_lines (budget_id, account_id, period_start, period_end, amount)
     SELECT $1, accounts.id, day, day + interval '1 month' - interval '1 day', 100 + accounts.id % 900
     FROM accounts, generate_series(make_date($3, 1, 1), make_date($3, 12, 1), interval '1 month') day
     WHERE company_id = $2 AND account_type = $4`,
    [body.id, company.companyId, year, accountType],
  );
  return body.id;
}
