// How soon the customers of a company that has 20,000 of them can be found, and one with 10,000 invoices be seen.
import { type Browser, chromium, type Page } from 'playwright-core';
import { closeDatabase } from '../../app/frame/server/database.ts';
import { buildPages, compressPages } from '../build.ts';
import { findBrowser } from '../testing/find-browser.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { openPage, timeFilter } from './pages.ts';
import { startProcess } from './processes.ts';
import { median, medianMs, report } from './report.ts';
import { fillSales, type SalesBooks } from './sales-books.ts';

/**
 * Times the customer routes over HTTP first and then, if a browser is found, the same company's
 * search and detail view on screen. The routes are reported before the browser is looked for, so
 * their figures appear in either case. The page functions take their times inside the browser and
 * tidy up after each run, which lets one page serve all runs.
 */
const runs = 9;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  // Whatever fails from here on, the database connection and the server process are still ended,
  // as they are on the early return without a browser.
  try {
    const { company, books } = await filledCompany(await register(addresses.url), fillSales);
    await measureRoutes(company, books);
    const executablePath = await findBrowser();
    if (!executablePath) {
      console.log("– The customers' pages are not measured: there is no browser.");
      return;
    }
    // The pages are built only once a browser is there to show them, and compressed after that,
    // since compressing needs the built files.
    await buildPages();
    await compressPages();
    const browser = await chromium.launch({ executablePath, chromiumSandbox: false });
    try {
      await measurePages(browser, addresses.url, company, books);
    } finally {
      // Closes the browser before the outer block stops the server it talks to.
      await browser.close();
    }
  } finally {
    await closeDatabase();
    await stop();
  }
}

/**
 * Reports these three without a limit, unlike the two measurements in the browser.
 */
async function measureRoutes(company: CompanySession, { largeCustomerId }: SalesBooks): Promise<void> {
  const paths = {
    'A page of 20,000 customers with their sums': '/api/customers/summary?page=1&limit=100',
    'The figures of a customer with 10,000 invoices': `/api/customers/${largeCustomerId}/balance`,
    'A page of their history': `/api/customers/${largeCustomerId}/history?page=1&limit=100`,
  };
  for (const [what, path] of Object.entries(paths)) {
    const read = async () => {
      const { status, body } = await company.get(path);
      if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    };
    report({ what, value: await medianMs(runs, read), unit: 'ms' });
  }
}

async function measurePages(
  browser: Browser,
  url: string,
  company: CompanySession,
  { largeCustomerId }: SalesBooks,
): Promise<void> {
  const page = await openPage(browser, `${url}/?view=customers`, company);
  // Waits for the first rows, so that loading the list does not run into the first search.
  await page.locator('#customersContent tr[data-id]').first().waitFor();
  const search = () => timeSearch(page, 'customer 199');
  report({
    what: 'From the last key of a search to its customers',
    value: await repeat(search),
    unit: 'ms',
    atMost: 300,
  });
  const open = () => timeOpening(page, largeCustomerId);
  const what = 'From the click on a customer with 10,000 invoices to figures and history';
  report({ what, value: await repeat(open), unit: 'ms', atMost: 300 });
  await page.context().close();
}

/**
 * Collects the time that each call returns, not the time the call takes, so the tidying within it
 * stays out. The runs follow one another because they share the page.
 */
async function repeat(measure: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await measure());
  return median(times);
}

async function timeSearch(page: Page, text: string): Promise<number> {
  const search = (typed: string) =>
    timeFilter(page, 'customerSearchInput', typed, '#customersContent .table-foot > [role="status"]');
  const time = await search(text);
  // Changes the field back without using the time, so that the next run does not type a text that
  // is already there.
  await search('');
  return time;
}

async function timeOpening(page: Page, customerId: number): Promise<number> {
  const time = await page.evaluate(async (id) => {
    const { viewCustomerDetail } = window as unknown as { viewCustomerDetail(id: number): Promise<void> };
    const startedAt = performance.now();
    await viewCustomerDetail(id);
    // The rows in sight come first.
    do {
      // Ends the wait after ten seconds, as a history that never reaches 100 rows would keep the
      // loop going forever.
      if (performance.now() - startedAt > 10_000) throw new Error('The history is not there');
      // Comes before the first count, so at least one frame is always included, even if the rows
      // are there at once.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    } while (document.querySelectorAll('#customerHistory tr[data-id]').length < 100);
    return performance.now() - startedAt;
  }, customerId);
  // Closes the customer after the time is taken, so that every run opens the view afresh.
  await page.evaluate(() => (window as unknown as { closeCustomerDetail(): Promise<void> }).closeCustomerDetail());
  return time;
}
