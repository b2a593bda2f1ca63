// How soon newcomers see their first screen and their accounts, and how long the proof of a large migration takes.
import type { Browser } from 'playwright-core';
import { query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { measureInBrowser } from './pages.ts';
import { median, medianMs, report } from './report.ts';
import { fillReportBooks } from './report-books.ts';

/**
 * The big books come last: the other two measurements run before that company and its million
 * entries are in the database.
 */
export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    await measureFirstView(browser, url);
    const owner = await register(url);
    await measurePastedChart(owner);
    await measureTieout(await owner.createCompany());
  });
}

async function measureFirstView(browser: Browser, url: string): Promise<void> {
  const times: number[] = [];
  // Each of the nine runs takes a new user in a browser context of its own, so no company and no
  // stored setting is left over from the run before.
  for (let run = 1; run <= 9; run += 1) {
    const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
    const { token, userId } = await register(url);
    // This has to happen before the page opens, as the page may otherwise start with the old
    // value.
    await query('UPDATE user_app_settings SET home_prompt_dismissed_at = NULL WHERE user_id = $1', [userId]);
    // An init script runs before the page's own scripts, so the token is already there when they
    // look for it.
    await page.addInitScript((token) => localStorage.setItem('token', token), token);
    await page.goto(url);
    await page.locator('#newCompanyName').fill('Stone & Joint');
    times.push(
      await page.evaluate(async () => {
        // The clock runs inside the page, so the messages between this process and the browser are
        // not counted.
        const startedAt = performance.now();
        document.querySelector<HTMLButtonElement>('#createCompanyForm [type=submit]')!.click();
        // Looks once per frame, so the figure is accurate to about a frame. As long as the element
        // does not exist, the optional call gives undefined and the loop goes on.
        while (!document.getElementById('ezChooser')?.checkVisibility()) await new Promise(requestAnimationFrame);
        return performance.now() - startedAt;
      }),
    );
    await page.context().close();
  }
  report({ what: 'From "Create company" to the first question', value: median(times), unit: 'ms', atMost: 400 });
}

async function measurePastedChart(owner: Pick<CompanySession, 'createCompany'>): Promise<void> {
  const accounts = Array.from({ length: 500 }, (_, index) => ({
    ...{ number: String(20_000 + index), name: `Pasted account ${index}`, type: index % 2 ? 'Expenses' : 'Revenue' },
  }));
  // Made beforehand, so that creating them is not timed. Every run uses up one company, because
  // the same account numbers would already exist there the second time: five measured runs and the
  // warm-up make six. With more runs this number has to grow too, or `pop` gives undefined and the
  // run throws.
  const companies = await Promise.all(Array.from({ length: 6 }, () => owner.createCompany()));
  // The first run warms up.
  const value = await medianMs(5, async () => {
    const { body } = await companies.pop()!.post('/api/accounts/bulk-create', { accounts });
    // A refused or partial creation would be quick and look like a good figure.
    if (body.summary.created !== 500) throw new Error(JSON.stringify(body));
  });
  report({ what: '500 pasted accounts', value, unit: 'ms', atMost: 300 });
}

/** All that the old reports would say, taken from these very books: the comparison reads as much as ever. */
async function measureTieout(books: CompanySession): Promise<void> {
  const { companyId } = books;
  await fillReportBooks(companyId);
  const day = `${new Date().getFullYear() - 1}-12-31`;
  const intake = { platform: 'quickbooks-desktop', cutoverDate: day, recordDetail: 'full' };
  await books.post('/api/white-glove/job', intake);
  // Each account gives two lines and each customer one: 100 accounts and 50 customers would make
  // 250. The amounts are all 0, so the lines count here as a quantity to compare, not for their
  // agreement.
  const { rows } = await query<{ checkKind: string; lineKey: string; amount: number }>(
    `SELECT kind AS "checkKind", account_name AS "lineKey", 0 AS amount
     FROM accounts CROSS JOIN unnest(ARRAY['trial-balance', 'trial-balance-final']) kind WHERE company_id = $1
     UNION ALL SELECT 'ar-aging', customer_name, 0 FROM customers WHERE company_id = $1`,
    [companyId],
  );
  const recorded = await books.put('/api/white-glove/job/baseline', { lines: rows });
  // The lines must be stored before the first comparison, which sends none itself.
  if (recorded.status !== 200) throw new Error(JSON.stringify(recorded.body));
  const value = await medianMs(5, async () => {
    const { status } = await books.post('/api/white-glove/job/tieout');
    if (status !== 200) throw new Error(String(status));
  });
  const what = `Proof of ${rows.length.toLocaleString('en')} lines in books with 1,000,000`;
  report({ what, value: value / 1000, unit: 's', atMost: 2 });
}
