// How soon the list of transactions shows what a filter leaves of 500,000 entries.
import type { Browser } from 'playwright-core';
import type { CompanySession } from '../testing/session.ts';
import type { LargeBooks } from './books.ts';
import { openPage, timeFilter } from './pages.ts';
import { median, report } from './report.ts';

const runs = 9;
/** Every filter changes how many entries the list counts. */
const count = '#transactionsContent .table-foot > [role="status"]';

/** From the last change of a filter, the wait for further keys included. */
export async function measureTransactionsHub(
  browser: Browser,
  url: string,
  company: CompanySession,
  { rareText, clearingAccountId }: LargeBooks,
): Promise<void> {
  const filters = [
    { what: 'a text that few entries hold', field: 'transactionSearch', value: rareText },
    { what: 'a text that nearly all hold', field: 'transactionSearch', value: 'delivery' },
    { what: 'an account with 20,000 lines', field: 'transactionAccountFilter', value: String(clearingAccountId) },
    { what: 'an exact amount', field: 'amountExact', value: '55' },
  ];
  const page = await openPage(browser, `${url}/?view=transactions`, company);
  await page.locator('#transactionsTableBody > [data-id]').first().waitFor();
  for (const { what, field, value } of filters) {
    const times: number[] = [];
    for (let run = 0; run < runs; run++) {
      times.push(await timeFilter(page, field, value, count));
      await timeFilter(page, field, '', count);
    }
    report({ what: `The list of transactions filtered by ${what}`, value: median(times), unit: 'ms', atMost: 500 });
  }
  await page.context().close();
}
