// How much the pages send and how soon people can work in them, each with an empty cache as on the first visit.
import { type Browser, chromium, type Page } from 'playwright-core';
import { closeDatabase } from '../../app/frame/server/database.ts';
import { buildPages, compressPages } from '../build.ts';
import { findBrowser } from '../testing/find-browser.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { showComponent } from '../testing/show-component.ts';
import { startProcess } from './processes.ts';
import { median, report } from './report.ts';

const runs = 15;

interface FirstLoad {
  usableMs: number;
  sentBytes: number;
}

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const books = await (await register(url)).createCompany();
    await measureFirstLoads(browser, url, books);
    await measureSwitching(browser, url, books);
    await measurePicker(browser, url);
  });
}

/** Opens a browser on a server of its own with the pages as they are now; without a browser it says so. */
export async function measureInBrowser(measure: (browser: Browser, url: string) => Promise<void>): Promise<void> {
  const executablePath = await findBrowser();
  if (!executablePath) {
    console.log('– The pages are not measured: there is no browser.');
    return;
  }
  await buildPages();
  await compressPages();
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const browser = await chromium.launch({ executablePath, chromiumSandbox: false });
  try {
    await measure(browser, addresses.url);
  } finally {
    await browser.close();
    await closeDatabase();
    await stop();
  }
}

async function measureFirstLoads(browser: Browser, url: string, books: CompanySession): Promise<void> {
  const signIn = await firstLoads(browser, url, null);
  report({ what: 'To a usable sign-in screen', value: signIn.usableMs, unit: 'ms', atMost: 500 });
  report({ what: 'Sent for the sign-in screen', value: signIn.sentBytes / 1024, unit: 'KB', atMost: 150 });
  const main = await firstLoads(browser, url, books);
  report({ what: 'To a usable main page', value: main.usableMs, unit: 'ms' });
  report({ what: 'Sent for the main page', value: main.sentBytes / 1024, unit: 'KB', atMost: 300 });
}

async function measureSwitching(browser: Browser, url: string, books: CompanySession): Promise<void> {
  const page = await openPage(browser, url, books);
  const switchMs = await page.evaluate(async (count) => {
    const { showContent } = window as unknown as { showContent(view: string): Promise<void> };
    const views = [...document.querySelectorAll<HTMLElement>('.content-section')].map(({ dataset }) => dataset.view!);
    const pair = views.slice(0, 2);
    if (pair.length < 2) throw new Error('The main page has no two views to switch between');
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    for (const view of pair) await showContent(view);
    const times: number[] = [];
    for (let run = 0; run < count; run++) {
      const startedAt = performance.now();
      // The view is there before its data is.
      void showContent(pair[run % 2]!);
      await nextFrame();
      times.push(performance.now() - startedAt);
    }
    return times;
  }, runs);
  report({ what: 'Switching between two loaded views', value: median(switchMs), unit: 'ms', atMost: 50 });
  await page.context().close();
}

/** What a keystroke in a long list costs: handler, style and layout. */
async function measurePicker(browser: Browser, url: string): Promise<void> {
  const page = await browser.newPage({ baseURL: url, viewport: { width: 1440, height: 900 } });
  await showComponent(
    page,
    `import { customerList } from './app/frame/browser/lists.ts';
     import { customerPicker } from './app/frame/browser/picker.ts';
     document.body.innerHTML = '<select id="customer" aria-label="Customer"></select>';
     customerList.replace(Array.from({ length: 10_000 }, (_, id) => ({ id: id + 1, customer_name: 'Customer ' + (id + 1) })));
     customerPicker(document.getElementById('customer'));`,
  );
  await page.getByRole('combobox').focus();
  const keystrokesMs = await page.evaluate(async (count) => {
    const field = document.activeElement as HTMLInputElement;
    const typed = ['c', 'cu', 'cus', 'custo', 'customer 9', '9', '99', '999', 'mer 1', ''];
    const times: number[] = [];
    for (let run = 0; run < count * typed.length; run++) {
      await new Promise(requestAnimationFrame);
      const startedAt = performance.now();
      field.value = typed[run % typed.length]!;
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
      document.body.getBoundingClientRect();
      times.push(performance.now() - startedAt);
    }
    return times;
  }, runs);
  report({ what: 'A keystroke in a list of 10,000', value: median(keystrokesMs), unit: 'ms', atMost: 16 });
  await page.close();
}

async function firstLoads(browser: Browser, url: string, books: CompanySession | null): Promise<FirstLoad> {
  const loads: FirstLoad[] = [];
  for (let run = 0; run < runs; run++) {
    const page = await openPage(browser, url, books);
    loads.push(await page.evaluate(measureLoad));
    await page.context().close();
  }
  return {
    usableMs: median(loads.map((load) => load.usableMs)),
    sentBytes: median(loads.map((load) => load.sentBytes)),
  };
}

/**
 * Opens the page in a browser profile of its own and waits until the first field can be used. On a first visit the page then
 * gets its copy for when the server is away, which keeps both busy; `isFirstVisit` false does without.
 */
export async function openPage(
  browser: Browser,
  url: string,
  books: CompanySession | null,
  isFirstVisit = true,
): Promise<Page> {
  const serviceWorkers = isFirstVisit ? 'allow' : 'block';
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, serviceWorkers });
  if (books) {
    await context.addInitScript(({ token, companyId }) => {
      localStorage.setItem('token', token);
      localStorage.setItem('currentCompanyId', String(companyId));
    }, books);
  }
  const page = await context.newPage();
  await page.goto(url);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  return page;
}

/**
 * The milliseconds from a filter's change until the page shows another text at the selector, the wait for further keys included.
 * The page looks itself: from outside it would be asked every tenth of a second.
 */
export function timeFilter(page: Page, field: string, value: string, shown: string): Promise<number> {
  return page.evaluate(
    async ([field, value, shown]) => {
      const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      const textBefore = document.querySelector(shown)!.textContent;
      // While the page draws anew, nothing may stand there.
      const isSame = () => (document.querySelector(shown)?.textContent ?? textBefore) === textBefore;
      const control = document.getElementById(field) as HTMLInputElement;
      const startedAt = performance.now();
      control.value = value;
      control.dispatchEvent(new Event('input', { bubbles: true }));
      while (isSame()) {
        if (performance.now() - startedAt > 30_000) throw new Error(`${field} changes nothing at ${shown}`);
        await nextFrame();
      }
      return performance.now() - startedAt;
    },
    [field, value, shown] as const,
  );
}

export function measureLoad(): FirstLoad {
  const usableMs = performance.getEntriesByName('usable')[0]!.startTime;
  const files = [...performance.getEntriesByType('navigation'), ...performance.getEntriesByType('resource')];
  const sentBytes = (files as PerformanceResourceTiming[])
    .filter((file) => file.responseEnd <= usableMs)
    .reduce((sum, file) => sum + file.transferSize, 0);
  return { usableMs, sentBytes };
}
