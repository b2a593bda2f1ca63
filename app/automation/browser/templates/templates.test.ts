import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { ListedTemplate } from '../../common/templates.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const books = await owner.createCompany();
const { accounts } = await openBooks(books.companyId);

const path = '/api/memorized-transactions';
const templates = async (): Promise<ListedTemplate[]> => (await books.get(path)).body;
const names = async () => (await templates()).map(({ template_name: name }) => name);
const row = (name: string) => page.locator('#memorizedTransactionsTableBody tr').filter({ hasText: name });
const choose = async (name: string, command: string) => {
  await row(name).getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: command, exact: true }).click();
};

const today = todayLocal();
const memorize = (body: object) =>
  books.post(path, { frequency: 'monthly', auto_create: true, start_date: today, ...body });

test('the rent, three retainers and a check stand in the books once', async () => {
  const customers = [];
  for (const customer_name of ['Harbour Hotel', 'Northern Lights Property Management and Holdings', 'Quay Bakery'])
    customers.push((await books.post('/api/customers', { customer_name })).body.id);
  for (const [index, entity_id] of customers.entries())
    await memorize({
      transaction_type: 'invoice',
      entity_type: 'customer',
      entity_id,
      template_name: `Retainer ${index + 1}`,
      start_date: addDays(today, index === 2 ? -100 : -2),
      template_data: { items: [{ description: 'Retainer', quantity: 1, unit_price: 500, account_id: accounts.Sales }] },
    });
  await memorize({
    transaction_type: 'transaction',
    template_name: 'Check - Rent',
    template_data: {
      original_type: 'Check',
      description: 'Rent',
      entries: [
        { account_id: accounts.Rent, debit: 900, credit: 0, memo: 'Rent' },
        { account_id: accounts.Checking, debit: 0, credit: 900, memo: 'Rent' },
      ],
    },
  });
  await query('UPDATE customers SET is_active = FALSE WHERE id = $1', [customers[1]]);
  await signIn(books, '/?view=memorized-transactions');
  await row('Retainer 3').waitFor();
  await page.getByRole('button', { name: 'Create what is due' }).click();
  await notice('Not created: Retainer 2');
  await screenshot('memorized-list');
  assert.deepEqual(await names(), ['Retainer 3', 'Retainer 2', 'Retainer 1', 'Check - Rent']);
  await choose('Retainer 1', 'Move up');
  const saved = page.waitForResponse(/reorder/);
  await row('Retainer 3').dragTo(row('Check - Rent'), { targetPosition: { x: 20, y: 25 } });
  await saved;
  assert.deepEqual(await names(), ['Retainer 1', 'Retainer 2', 'Check - Rent', 'Retainer 3']);
});
