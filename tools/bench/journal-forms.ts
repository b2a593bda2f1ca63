// The form for journal entries with 50 lines, in a company with a large chart.
import type { Browser, Page } from 'playwright-core';
import type { CompanySession } from '../testing/session.ts';
import { openPage } from './pages.ts';
import { median, report } from './report.ts';

/**
 * Posts one entry through the API, then times in a browser page how long its edit form takes to
 * open and to be saved. Both measurements share the page and the stored entry: the openings reuse
 * one reading of it, the saves read it before each run. The clocks run inside the page, so the
 * trip between Node and the browser is not counted.
 */
const runs = 15;
const lineCount = 50;

export async function measureJournalForms(browser: Browser, url: string, company: CompanySession): Promise<void> {
  const { body: accounts } = await company.get('/api/accounts');
  const entries = Array.from({ length: lineCount }, (_, number) => ({
    accountId: accounts[number * 7].id,
    ...(number % 2 ? { creditAmount: 12.5 } : { debitAmount: 12.5 }),
    description: `Share ${number}`,
  }));
  const today = new Date().toISOString().slice(0, 10);
  const { body: posted } = await company.post('/api/transactions', { transactionDate: today, entries });
  const readEntry = async () => (await company.get(`/api/transactions/${posted.id}`)).body;
  const page = await openPage(browser, `${url}/?view=settings`, company);
  report({
    what: 'Opening an entry of 50 lines',
    value: median(await timeOpening(page, await readEntry())),
    unit: 'ms',
    atMost: 60,
  });
  report({
    what: 'From the click to the notice that an entry of 50 lines is saved',
    value: median(await timeSaving(page, readEntry)),
    unit: 'ms',
    atMost: 200,
  });
  await page.context().close();
}

function timeOpening(page: Page, entry: unknown): Promise<number[]> {
  return page.evaluate(
    async ([entry, runs]) => {
      const page = window as any;
      const times: number[] = [];
      // The first opening also loads the form's module.
      for (let run = 0; run <= runs; run++) {
        const startedAt = performance.now();
        await page.openEditTransactionModal(entry);
        // A timeout set in the frame's callback runs after that callback, which gives the browser
        // the chance to draw the form before the clock is read.
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
        if (run > 0) times.push(performance.now() - startedAt);
        await page.closeModal('enhancedTransactionModal');
      }
      return times;
    },
    [entry, runs] as const,
  );
}

/** Each time the entry is read anew: the form asks before it replaces one that was changed since. */
async function timeSaving(page: Page, readEntry: () => Promise<unknown>): Promise<number[]> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await timeSave(page, await readEntry()));
  return times;
}

function timeSave(page: Page, entry: unknown): Promise<number> {
  return page.evaluate(async (entry) => {
    const page = window as any;
    await page.openEditTransactionModal(entry);
    // A success notice left by the previous save would end the wait below at once.
    for (const notice of document.querySelectorAll('.notice')) notice.remove();
    const startedAt = performance.now();
    document.getElementById('saveEnhancedTransactionBtn')!.click();
    while (!document.querySelector('.notice-success')) await new Promise((resolve) => setTimeout(resolve));
    const elapsedMs = performance.now() - startedAt;
    // Closing is waited for but not counted, so that the next run does not open the form while
    // this one is still going away.
    while (document.getElementById('enhancedTransactionModal')!.style.display !== 'none')
      await new Promise((resolve) => setTimeout(resolve));
    return elapsedMs;
  }, entry);
}
