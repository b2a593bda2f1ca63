// How soon 5,000 waiting bank lines can be worked on, and how long one of them takes, in a company with 1,000,000 lines.
import type { Page } from 'playwright-core';
import { stageBankLines } from '../../app/banking/server/staging/stage-lines.ts';
import { query, transaction } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { filledCompany } from './filled-company.ts';
import { timeClick } from './ledger-pages.ts';
import { lineCount, makeLine } from './matching.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, report } from './report.ts';

/**
 * Fills a company, stages waiting bank lines in it and then works through them in a browser as a
 * person would, with a click and the Enter key. Every run opens a fresh page, times the way to the
 * matching list, and accepts five lines there. Accepted lines stay accepted, so the list shrinks a
 * little from run to run: 30 are gone before the seventh opening, out of 5,000.
 */
const runs = 7;

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const { company, books } = await filledCompany(await register(url), fillBooks);
    const { companyId } = company;
    const { bankAccountId: ledgerAccountId, clearingAccountId } = books;
    await transaction((client) =>
      stageBankLines(client, companyId, { type: 'csv', ledgerAccountId }, Array.from({ length: lineCount }, makeLine)),
    );
    // No rules are set up here, so each line is given its account directly.
    await query('UPDATE pending_transactions SET assigned_account_id = $1 WHERE company_id = $2', [
      clearingAccountId,
      companyId,
    ]);
    // The table has just been filled and rewritten; fresh statistics let the planner work with its
    // real size.
    await query('ANALYZE pending_transactions');
    await company.post('/api/transaction-matching/detect-existing', {});
    const opening: number[] = [];
    const accepting: number[] = [];
    for (let run = 0; run < runs; run++) {
      const page = await openPage(browser, `${url}/?view=bankimport`, company, false);
      // Requests from loading the page would otherwise compete with the click that is timed next.
      await page.waitForLoadState('networkidle');
      opening.push(await timeClick(page, '.sidebar-item[data-section="matching"]', 'tr.cursor:focus'));
      await page.waitForLoadState('networkidle');
      for (let line = 0; line < 5; line++) accepting.push(await timeEnter(page));
      await page.context().close();
    }
    report({
      what: `From the click to ${lineCount} usable bank lines`,
      value: median(opening),
      unit: 'ms',
      atMost: 500,
    });
    report({ what: 'From Enter to the next bank line', value: median(accepting), unit: 'ms', atMost: 100 });
  });
}

function timeEnter(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const row = document.querySelector<HTMLElement>('tr.cursor:focus')!;
    const startedAt = performance.now();
    row.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
    // Both conditions are needed. The old row matches the selector itself until it is removed, so
    // the selector alone would end the wait at once; and without it the time would stop before
    // another line has the focus.
    while (row.isConnected || !document.querySelector('tr.cursor:focus')) {
      if (performance.now() - startedAt > 10_000) throw new Error('The line is not accepted');
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    }
    return performance.now() - startedAt;
  });
}
