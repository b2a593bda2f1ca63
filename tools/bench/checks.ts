// How soon people can write checks, in a company with 2,000 accounts, 25,000 payees and 1,000,000 journal lines.
import type { Page } from 'playwright-core';
import { query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { filledCompany } from './filled-company.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, medianMs, report } from './report.ts';

/**
 * Times the search for the next check number over HTTP and then the check form in a browser, both
 * on the same filled company. The payees are added before the page opens, as the form loads their
 * names. The number is measured in stages that turn more and more transactions into checks, and
 * the form comes last, on the books these stages leave behind.
 */
const runs = 9;

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const { company, books } = await filledCompany(await register(url), fillBooks);
    const { bankAccountId, clearingAccountId } = books;
    await fillPayees(company.companyId);
    // fillBooks makes its accounts expenses, so the two have to become bank accounts before they
    // serve as checkbooks.
    await query("UPDATE accounts SET account_type = 'Bank' WHERE id = ANY ($1)", [[bankAccountId, clearingAccountId]]);
    await measureNumbers(company, bankAccountId, clearingAccountId);
    const page = await openPage(browser, `${url}/?view=settings`, company);
    await measureForm(page);
    await page.context().close();
  });
}

async function fillPayees(companyId: number): Promise<void> {
  await query(
    `INSERT INTO customers (company_id, customer_name, address, city)
     SELECT $1, 'Customer ' || number, number || ' Main St', 'Reno' FROM generate_series(1, 15000) number`,
    [companyId],
  );
  await query(
    `INSERT INTO vendors (company_id, vendor_name, address, city)
     SELECT $1, 'Vendor ' || number, number || ' Elm St', 'Reno' FROM generate_series(1, 10000) number`,
    [companyId],
  );
}

/** Of a checkbook in daily use, of one that has been idle for four years, and of an account that has none. */
async function measureNumbers(company: CompanySession, bankAccountId: number, otherId: number): Promise<void> {
  const path = (id: number) => `/api/checks/next-number?bankAccountId=${id}`;
  const measure = async (what: string, id: number) =>
    report({ what, value: await medianMs(runs, () => company.get(path(id))), unit: 'ms', atMost: 20 });
  await measure('The next number of an account with 500,000 lines and no check', bankAccountId);
  // The stages only ever add checks, so they must run from none to many. The condition becomes
  // part of the SQL text and has to be a fixed expression, as in the two calls below.
  const write = async (condition: string) => {
    await query(`UPDATE transactions SET transaction_type = 'Check' WHERE company_id = $1 AND ${condition}`, [
      company.companyId,
    ]);
    // The update leaves old row versions behind and changes how common checks are, so both
    // cleaning and new statistics are due before the next measurement.
    await query('VACUUM ANALYZE transactions');
  };
  // Entries are spread over 1,825 days, so this reaches the oldest 364 of them, about a fifth.
  await write('transaction_date < current_date - 1460');
  await measure('The same with its last check four years ago', bankAccountId);
  await write('id % 2 = 0');
  await measure('The same with 250,000 checks', bankAccountId);
  // Many entries of this account are checks by now, but its line in them is the debit; the credit
  // belongs to the first account.
  await measure('Of an account without checks beside it', otherId);
}

async function measureForm(page: Page): Promise<void> {
  const { opening, keys } = await page.evaluate(async (runs) => {
    const page = window as any;
    const opening: number[] = [];
    // The first opening also loads the form's module, and the names behind its back.
    for (let run = 0; run <= runs; run++) {
      // Later openings must find the names loaded, so the second one waits for both lists before
      // its clock starts.
      while (run === 1 && !(page.allVendors.length && page.allCustomers.length))
        await new Promise(requestAnimationFrame);
      const startedAt = performance.now();
      await page.openWriteCheckModal();
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      opening.push(performance.now() - startedAt);
      await page.closeModal('writeCheckModal');
    }
    await page.openWriteCheckModal();
    const field = document.getElementById('checkPayeeName') as HTMLInputElement;
    field.focus();
    const typed = ['c', 'cu', 'custo', 'customer 9', '99', 'v', 'vendor 77', 'or 1', 'nobody', ''];
    const keys: number[] = [];
    // Goes through the ten texts nine times, 90 keys in all.
    for (let run = 0; run < runs * typed.length; run++) {
      await new Promise(requestAnimationFrame);
      const startedAt = performance.now();
      field.value = typed[run % typed.length]!;
      // Setting the value from a script fires no event, so the form would not notice the key.
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
      // Asking for a size forces the layout at once, which brings it into the time of this key.
      document.body.getBoundingClientRect();
      keys.push(performance.now() - startedAt);
    }
    return { opening, keys };
  }, runs);
  // Taking out the first opening here leaves the nine warm ones for the median on the next line,
  // so the order matters.
  report({ what: 'To the first check', value: opening.shift()!, unit: 'ms' });
  report({ what: 'To a check that is ready to type in', value: median(opening), unit: 'ms', atMost: 200 });
  report({ what: 'A key in the payee field, with 25,000 payees', value: median(keys), unit: 'ms', atMost: 16 });
}
