// How soon people can work in the screens of the ledger, in a company with 2,000 accounts and 1,000,000 journal lines.
import { type Browser, chromium, type Page } from 'playwright-core';
import { closeDatabase } from '../../app/frame/server/database.ts';
import { buildPages } from '../build.ts';
import { findBrowser } from '../testing/find-browser.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { openPage } from './pages.ts';
import { startProcess } from './processes.ts';
import { median, report } from './report.ts';

const runs = 9;

export async function run(): Promise<void> {
  const executablePath = await findBrowser();
  if (!executablePath) {
    console.log("– The ledger's pages are not measured: there is no browser.");
    return;
  }
  await buildPages();
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const browser = await chromium.launch({ executablePath, chromiumSandbox: false });
  try {
    const company = await (await register(addresses.url)).createCompany();
    await fillBooks(company.companyId);
    await measureChart(browser, addresses.url, company);
  } finally {
    await browser.close();
    await closeDatabase();
    await stop();
  }
}

/** From the click in the navigation, in a page that has read nothing of the company yet. */
async function measureChart(browser: Browser, url: string, company: CompanySession): Promise<void> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const page = await openPage(browser, `${url}/?view=settings`, company);
    times.push(
      await timeClick(page, '.sidebar-item[data-section="accounts"]', '#accountTreeContainer [data-account-id]'),
    );
    await page.context().close();
  }
  report({ what: 'From the click to a usable chart of 2,000 accounts', value: median(times), unit: 'ms', atMost: 300 });
}

/** The milliseconds from a click until the page shows what it leads to. */
export function timeClick(page: Page, pressed: string, awaited: string): Promise<number> {
  return page.evaluate(
    async ([pressed, awaited]) => {
      const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      const startedAt = performance.now();
      document.querySelector<HTMLElement>(pressed)!.click();
      while (!document.querySelector(awaited)) await nextFrame();
      await nextFrame();
      return performance.now() - startedAt;
    },
    [pressed, awaited] as const,
  );
}
