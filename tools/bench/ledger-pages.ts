// How soon people can work in the screens of the ledger, in a company with 2,000 accounts and 1,000,000 journal lines.
import type { Browser, Page } from 'playwright-core';
import { type CompanySession, register } from '../testing/session.ts';
import { fillBooks, type LargeBooks } from './books.ts';
import { filledCompany } from './filled-company.ts';
import { measureJournalForms } from './journal-forms.ts';
import { measureInBrowser, openPage, timeFilter } from './pages.ts';
import { median, report } from './report.ts';
import { measureTransactionsHub } from './transactions-hub.ts';

const runs = 9;

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const { company, books } = await filledCompany(await register(url), fillBooks);
    await measureChart(browser, url, company);
    await measureRegister(browser, url, company, books);
    await measureTransactionsHub(browser, url, company, books);
    await measureJournalForms(browser, url, company);
  });
}

/** From the click in the navigation, in a page that has read nothing of the company yet. */
async function measureChart(browser: Browser, url: string, company: CompanySession): Promise<void> {
  const timeTo = async (awaited: string) => {
    const times: number[] = [];
    for (let run = 0; run < runs; run++) {
      const page = await openPage(browser, `${url}/?view=settings`, company);
      times.push(await timeClick(page, '.sidebar-item[data-section="accounts"]', `#accountTreeContainer ${awaited}`));
      await page.context().close();
    }
    return median(times);
  };
  const what = 'From the click to a usable chart of 2,000 accounts';
  report({ what, value: await timeTo('[data-account-id]'), unit: 'ms', atMost: 300 });
  report({ what: 'From the click to its last account', value: await timeTo('tbody:nth-of-type(40)'), unit: 'ms' });
}

/** From the click in the chart, in a page that has opened no register yet; then from the last key of a search. */
async function measureRegister(
  browser: Browser,
  url: string,
  company: CompanySession,
  { clearingAccountId, rareText }: LargeBooks,
): Promise<void> {
  const account = `#accountTreeContainer [data-account-id="${clearingAccountId}"]`;
  const opening: number[] = [];
  const searching: number[] = [];
  for (let run = 0; run < runs; run++) {
    const page = await openPage(browser, `${url}/?view=accounts`, company);
    await page.locator(account).first().waitFor({ state: 'attached' });
    opening.push(await timeClick(page, account, '#registerTableBody .register-entry-row'));
    const newest = '.register-line';
    searching.push(await timeFilter(page, 'registerSearch', rareText, newest));
    if (!(await page.locator(newest).first().textContent())?.includes(rareText))
      throw new Error('Something else was found');
    await page.context().close();
  }
  report({
    what: 'From the click to a usable register of 20,000 lines',
    value: median(opening),
    unit: 'ms',
    atMost: 300,
  });
  report({
    what: 'From the last key to what a register search finds',
    value: median(searching),
    unit: 'ms',
    atMost: 400,
  });
}

/** The milliseconds from a click until the page shows what it leads to. */
export function timeClick(page: Page, pressed: string, awaited: string): Promise<number> {
  return page.evaluate(
    async ([pressed, awaited]) => {
      const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      const startedAt = performance.now();
      document.querySelector<HTMLElement>(pressed)!.click();
      while (!document.querySelector(awaited)) {
        if (performance.now() - startedAt > 30_000) throw new Error(`${pressed} does not lead to ${awaited}`);
        await nextFrame();
      }
      await nextFrame();
      return performance.now() - startedAt;
    },
    [pressed, awaited] as const,
  );
}
