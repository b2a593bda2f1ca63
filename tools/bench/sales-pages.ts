// How soon people can find and write invoices on screen, in a company with 20,000 customers, 200,000 invoices and 2,000
// products.
import type { Browser, Page } from 'playwright-core';
import { query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { timeClick } from './ledger-pages.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, report } from './report.ts';
import { fillSales } from './sales-books.ts';

/**
 * Drives the real pages in a browser and reports medians of repeated runs. The company is filled
 * and given products first, then the list of invoices is measured and after it the form. The
 * form's part saves invoices of its own, so it comes second and leaves the list's figures
 * untouched. Some times are taken here and include the way to the browser and back; those of the
 * form are taken inside the page.
 */
const runs = 9;
/**
 * Matches rows only while the table is not marked as busy, so rows still standing during a load
 * don't end a wait.
 */
const listed = '#invoicesTableBody:not([aria-busy]) tr[data-id]';

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    const { company } = await filledCompany(await register(url), fillSales);
    await query(
      `INSERT INTO products (company_id, name, unit_price) SELECT $1, 'Part ' || number, 12.5 FROM generate_series(1, 2000) number`,
      [company.companyId],
    );
    await measureList(browser, url, company);
    await measureForm(browser, url, company);
  });
}

async function measureList(browser: Browser, url: string, company: CompanySession): Promise<void> {
  const times = { opening: [] as number[], paging: [] as number[], filtering: [] as number[] };
  for (let run = 0; run < runs; run++) {
    // Every run starts in a new page on another view, so that the click really has to bring up the
    // list. Paging and filtering then go on from where the step before left the page.
    const page = await openPage(browser, `${url}/?view=settings`, company);
    times.opening.push(await timeClick(page, '.sidebar-item[data-section="invoices"]', listed));
    times.paging.push(
      await timeChange(page, () => document.querySelector<HTMLElement>('.pager > :nth-child(3)')!.click()),
    );
    times.filtering.push(
      await timeChange(page, () => {
        // Setting the value by script fires no event, so the change is dispatched by hand. One
        // invoice in ten has this status.
        const status = document.querySelector<HTMLSelectElement>('#invoiceFilterStatus')!;
        status.value = 'sent';
        status.dispatchEvent(new Event('change', { bubbles: true }));
      }),
    );
    await page.context().close();
  }
  report({
    what: 'From the click to the list of 200,000 invoices',
    value: median(times.opening),
    unit: 'ms',
    atMost: 300,
  });
  report({ what: 'To its next page', value: median(times.paging), unit: 'ms', atMost: 300 });
  report({ what: 'To what a filter leaves', value: median(times.filtering), unit: 'ms', atMost: 300 });
}

/** Until the list shows other rows. */
async function timeChange(page: Page, change: () => void): Promise<number> {
  // Has to be read before the change, as the wait compares with it. A change that leaves the same
  // row on top would never count as done and would run into the timeout.
  const first = await page.locator(listed).first().getAttribute('data-id');
  const startedAt = performance.now();
  await page.evaluate(change);
  // The function runs in the browser and can't see variables of this module, so the selector and
  // the id are handed over.
  await page.waitForFunction(
    ([listed, first]) => {
      const row = document.querySelector<HTMLElement>(listed!);
      return row && row.dataset.id !== first;
    },
    [listed, first] as const,
  );
  return performance.now() - startedAt;
}

async function measureForm(browser: Browser, url: string, company: CompanySession): Promise<void> {
  const page = await openPage(browser, `${url}/?view=settings`, company);
  const { rows } = await query<{ id: number }>('SELECT id FROM products WHERE company_id = $1 ORDER BY id LIMIT 100', [
    company.companyId,
  ]);
  const lines = rows.map(({ id }, index) => ({
    product_id: id,
    description: `Part ${index}`,
    quantity: 2,
    unit_price: 12.5,
  }));
  const { rows: customers } = await query<{ id: number }>('SELECT id FROM customers WHERE company_id = $1 LIMIT 1', [
    company.companyId,
  ]);
  const invoice = {
    customer_id: customers[0]!.id,
    invoice_date: new Date().toISOString().slice(0, 10),
    status: 'draft',
  };
  // Both are drafts: the one of 100 lines is for typing, the one of 20 is copied for each save.
  const { body: long } = await company.post('/api/invoices', { ...invoice, items: lines });
  const { body: usual } = await company.post('/api/invoices', { ...invoice, items: lines.slice(0, 20) });

  const opening = await page.evaluate(async (runs) => {
    const page = window as any;
    const times: number[] = [];
    // The first opening also loads the form's module and the lists.
    for (let run = 0; run <= runs; run++) {
      const startedAt = performance.now();
      await page.openNewInvoiceModal();
      // The timeout set within the frame callback fires after that frame is drawn, so the time
      // includes showing the form.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      times.push(performance.now() - startedAt);
      await page.closeModal('newInvoiceModal');
    }
    return times;
  }, runs);
  // Takes the first opening out of the list, so that the median below covers the other nine. It
  // has no target.
  report({ what: 'To the first new invoice', value: opening.shift()!, unit: 'ms' });
  report({ what: 'To a new invoice that is ready to type in', value: median(opening), unit: 'ms', atMost: 200 });

  const keys = await page.evaluate(
    async ([id, runs]) => {
      const page = window as any;
      await page.editInvoice(id);
      // A line in the middle of the invoice, the 51st.
      const field = document.querySelectorAll<HTMLInputElement>('#invoiceItemsBody .item-quantity')[50]!;
      field.focus();
      const times: number[] = [];
      for (let run = 0; run < runs * 5; run++) {
        // Each key starts with a new frame, so that work left from the one before isn't counted
        // with it.
        await new Promise(requestAnimationFrame);
        const startedAt = performance.now();
        field.value = String(run + 1);
        field.dispatchEvent(new InputEvent('input', { bubbles: true }));
        // Asking for a position forces the browser to lay out the page at once, which puts that
        // work inside the measured time.
        document.body.getBoundingClientRect();
        times.push(performance.now() - startedAt);
      }
      return times;
    },
    [long.id, runs] as const,
  );
  report({ what: 'A key in a line of an invoice of 100 lines', value: median(keys), unit: 'ms', atMost: 16 });
  await page.context().close();

  const saving: number[] = [];
  const saved = await openPage(browser, `${url}/?view=settings`, company);
  for (let run = 0; run < runs; run++) saving.push(await timeSaving(saved, usual.id));
  report({
    what: 'From the click to the notice that an invoice of 20 lines is finalized',
    value: median(saving),
    unit: 'ms',
    atMost: 300,
  });
  await saved.context().close();
}

/** A copy of this invoice, from the click on. */
function timeSaving(page: Page, id: number): Promise<number> {
  return page.evaluate(async (id) => {
    const page = window as any;
    // Gives the page a turn between two looks; a loop without it would block the very work it
    // waits for.
    const wait = () => new Promise((resolve) => setTimeout(resolve));
    await page.copyInvoice(id);
    // A notice left from an earlier save would otherwise end the wait before this one is done.
    for (const notice of document.querySelectorAll('.notice')) notice.remove();
    const buttons = [...document.querySelectorAll<HTMLElement>('#invoiceSaveButtons button')];
    const startedAt = performance.now();
    buttons.find((button) => button.textContent === 'Save and finalize')!.click();
    while (!document.querySelector('.notice-success')) await wait();
    const elapsedMs = performance.now() - startedAt;
    // The details open after saving. They are awaited and closed outside the measured time, so
    // that the next copy doesn't start beneath them.
    while (document.getElementById('invoiceDetailModal')?.style.display !== 'flex') await wait();
    await page.closeModal('invoiceDetailModal');
    return elapsedMs;
  }, id);
}
