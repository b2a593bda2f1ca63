import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { html } from './app/frame/browser/draw.ts';
  import { RecordList } from './app/frame/browser/record-list.ts';
  import { RequestError } from './app/frame/browser/request.ts';

  window.start = () => {
    const done = (name) => (row) => void window.done.push(name + ' ' + [row].flat().map(({ id }) => id).join(' '));
    Object.assign(window, { stored: 250, held: null, refuses: false, asked: [], done: [] });
    const list = new RecordList(document.querySelector('main'), {
      records: 'invoices',
      columns: [
        { title: 'Number', className: 'col-number', show: ({ id }) => 'INV-' + id },
        { title: 'Due', className: 'col-date', show: () => '2027-06-14' },
        { title: 'Balance', className: 'col-amount', leads: true, show: ({ balance }) => balance },
      ],
      nameOf: ({ id }) => 'INV-' + id,
      amountOf: ({ balance }) => balance,
      figures: [{ title: 'Billed', amount: (summary) => summary.billed }],
      search: {},
      filters: html\`<select name="status" aria-label="Status"><option value="">All</option><option>paid</option></select>\`,
      async read(query) {
        window.asked.push(query.toString());
        if (window.refuses) throw new RequestError(500, 'Failed to fetch invoices');
        // An answer that is held arrives after the ones that were asked for later.
        const search = query.get('search') ?? '';
        if (search === 'slow') await new Promise((resolve) => { window.held = resolve; });
        const page = Number(query.get('page'));
        const matches = Array.from({ length: window.stored }, (_, index) => ({ id: index + 1, balance: index + '.10' }))
          .filter(({ id }) => ('INV-' + id).includes(search === 'slow' ? '' : search));
        return {
          rows: matches.slice((page - 1) * 100, page * 100),
          pagination: { page, pageSize: 100, totalCount: matches.length, totalPages: Math.ceil(matches.length / 100) },
          summary: { billed: '184320.50' },
        };
      },
      open: done('open'),
      rowActions: [{ text: 'Delete', icon: 'delete', run: (row) => { done('delete')(row); window.stored -= 1; return true; } }],
      bulkActions: [{ text: 'Print', icon: 'print', run: done('print') }, { text: 'Void', icon: 'void', run: async (rows) => { done('void')(rows); return true; } }],
      empty: { icon: 'invoice', title: 'No invoices yet', text: 'Write the first one here.' },
      create: { text: 'New invoice', icon: 'add', run: () => {} },
    });
    window.list = list;
    return list.load();
  };
`);

const rows = page.locator('tbody > [data-id]');
const place = page.locator('.table-foot > [role="status"]');
const search = page.getByLabel('Search invoices');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const done = () => page.evaluate(() => (window as any).done.splice(0));
const set = (values: object) => page.evaluate((values) => void Object.assign(window, values), values);
const reload = () => page.evaluate(() => (window as any).list.load());

beforeEach(() => page.evaluate(() => (window as any).start()));

test('the newest answer wins, and a last page that is gone gives way to the one before', async () => {
  assert.deepEqual(await rows.first().locator('td').allInnerTexts(), ['', 'INV-1', '06/14/2027', '0.10', '']);
  assert.equal(await page.locator('.figures').innerText(), 'Billed\n$184,320.50');
  await search.fill('slow');
  await page.waitForFunction(() => (window as any).held);
  await search.fill('INV-24');
  await place.getByText('1–11 of 11').waitFor();
  await page.evaluate(() => (window as any).held());
  await page.waitForTimeout(50);
  assert.equal(await place.innerText(), '1–11 of 11');

  await button('Clear').click();
  await button('Last page').click();
  await place.getByText('201–250 of 250').waitFor();
  await set({ stored: 150 });
  await reload();
  assert.equal(await place.innerText(), '101–150 of 150');
});

test('rows are worked with by keys, by their buttons, and many at once', async () => {
  await rows.first().focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.keyboard.press(' ');
  await page.keyboard.press('End');
  await page.keyboard.press('Delete');
  await page.waitForFunction(() => (window as any).done.length === 2);
  assert.deepEqual(await done(), ['open 2', 'delete 100']);
  await rows.nth(8).focus();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => (window as any).done.length === 1);
  assert.deepEqual(await done(), ['delete 9']);
  await page.keyboard.press('Tab');
  assert.equal(await page.locator('tbody :focus').count(), 0, 'Tab passes the buttons of other rows');
  await rows.nth(4).getByText('06/14/2027').click();
  assert.deepEqual(await done(), ['open 5']);
  await rows.nth(3).getByRole('checkbox').check();
  const selected = page.locator('.bulk-bar');
  assert.match(await selected.innerText(), /^2 selected\s+\$4\.20/);

  await button('Print').click();
  assert.equal(await rows.getByRole('checkbox', { checked: true }).count(), 2);
  await button('Void').click();
  await selected.waitFor({ state: 'hidden' });
  assert.deepEqual(await done(), ['print 2 4', 'void 2 4']);
  assert.equal(
    await page.locator('tbody tr:focus').count(),
    1,
    'The keyboard goes on in the list when its button is gone',
  );
  await page.getByLabel('Select all on this page').check();
  assert.match(await selected.innerText(), /^100 selected/);
  await button('Next page').click();
  await selected.waitFor({ state: 'hidden' });
});

test('a list says when it is empty, when nothing matches and when it could not be read', async () => {
  await search.fill('nothing like this');
  await page.getByText('No invoices match').waitFor();
  await button('Clear the filters').click();
  await rows.first().waitFor();

  await set({ refuses: true });
  await reload();
  await page.getByText('Failed to load invoices').waitFor();
  await page.evaluate(() => (window as any).list.reset());
  await reload();
  assert.doesNotMatch(await page.locator('main').innerText(), /184|250/, 'nothing is left of the books before');
  await set({ refuses: false, stored: 0 });
  await button('Try again').click();
  await page.getByText('No invoices yet').waitFor();
  assert.equal(await page.locator('table').isVisible(), false);
  await button('New invoice').click();
  await set({ stored: 1 });
  await reload();
  assert.equal(await place.innerText(), '1–1 of 1');
  assert.equal(
    await page.locator(':focus').getAttribute('data-id'),
    '1',
    'The first record takes the place of the button',
  );
});
