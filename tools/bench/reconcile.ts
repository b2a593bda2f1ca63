// How soon an account with 500,000 lines, 10,000 of them open, can be reconciled, in a company with 1,000,000 lines.
import type { Browser, Page } from 'playwright-core';
import { query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { filledCompany } from './filled-company.ts';
import { timeClick } from './ledger-pages.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, medianMs, report } from './report.ts';

const runs = 9;
/**
 * How many lines reconcileMost leaves open; the labels of the figures quote it too.
 */
const openLineCount = 10_000;

/**
 * The account has to be a bank account with most of its lines reconciled before the session is
 * started and anything is timed. The session is started once, through the API, and the pages
 * opened later find it on the server.
 */
export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const { company, books } = await filledCompany(await register(url), fillBooks);
    const { bankAccountId } = books;
    await reconcileMost(bankAccountId);
    const statement = { accountId: bankAccountId, statementDate: '2030-01-01', statementBalance: 0 };
    const { status, body } = await company.post('/api/reconciliation/start', statement);
    if (status !== 200) throw new Error(`No session: ${JSON.stringify(body)}`);

    const read = (path: string) => medianMs(runs, () => company.get(path));
    const accountsMs = await read('/api/bank-accounts');
    report({ what: 'The accounts with statements and their open lines', value: accountsMs, unit: 'ms' });
    const linesMs = await read(`/api/bank-accounts/${bankAccountId}/unreconciled-transactions`);
    report({ what: `${openLineCount} open lines of an account with 500,000`, value: linesMs, unit: 'ms' });
    await measureWorkspace(browser, url, company);
  });
}

async function reconcileMost(accountId: number): Promise<void> {
  await query("UPDATE accounts SET account_type = 'Bank', is_bank_account = TRUE WHERE id = $1", [accountId]);
  await query(
    `UPDATE transaction_entries SET is_reconciled = 2, reconciled_date = transaction_date, reconciliation_batch_id = '1'
     WHERE account_id = $1 AND id NOT IN (
       SELECT id FROM transaction_entries WHERE account_id = $1 ORDER BY transaction_date DESC, id DESC LIMIT $2)`,
    [accountId, openLineCount],
  );
  // The update left an old version of each of those rows. VACUUM clears them away and ANALYZE
  // renews the statistics that the planner goes by.
  await query('VACUUM ANALYZE transaction_entries');
  // Writes the changed pages to disk now, so that this work does not fall into the measurements.
  await query('CHECKPOINT');
}

/** From the click on the account, in a page that has opened no session yet; then from a tick to the new difference. */
async function measureWorkspace(browser: Browser, url: string, company: CompanySession): Promise<void> {
  const opening: number[] = [];
  const ticking: number[] = [];
  for (let run = 0; run < runs; run++) {
    const page = await openPage(browser, `${url}/?view=reconciliation`, company, false);
    await page.locator('.bank-account-card .status-partial').waitFor();
    // The click comes once the card is there and the network is quiet, so the loading of the page
    // itself is not counted.
    await page.waitForLoadState('networkidle');
    opening.push(await timeClick(page, '.bank-account-card:has(.status-partial)', '.transaction-item'));
    // Each tick takes another line, since a second click on the same box would untick it. Nine
    // pages with three ticks give 27 times for the median.
    for (let line = 1; line <= 3; line++) ticking.push(await timeTick(page, line));
    // The next run gets a new context and so starts with nothing that this page kept.
    await page.context().close();
  }
  const what = `From the click to a usable workspace of ${openLineCount} lines`;
  report({ what, value: median(opening), unit: 'ms', atMost: 500 });
  report({ what: 'From a tick to the new difference', value: median(ticking), unit: 'ms', atMost: 100 });
}

/**
 * Runs wholly inside the page, so the way between this process and the browser is not in the time.
 * The position counts from 0 among the checkboxes.
 */
function timeTick(page: Page, position: number): Promise<number> {
  return page.evaluate(async (position) => {
    const difference = document.getElementById('balanceDifference')!;
    const before = difference.textContent;
    const startedAt = performance.now();
    document.querySelectorAll<HTMLElement>('.transaction-checkbox')[position]!.click();
    // The end is recognised by a changed text, so the ticked line must have an amount that alters
    // the difference. If the text stays the same for 10 seconds, the run fails.
    while (difference.textContent === before) {
      if (performance.now() - startedAt > 10_000) throw new Error('The difference does not follow the tick');
      // The frame callback runs just before the browser paints; the timeout inside it lets that
      // happen before the text is looked at again.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    }
    return performance.now() - startedAt;
  }, position);
}
