import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { accounts } = await openBooks(books.companyId);
const { page, signIn } = await openBrowser();

const row = page.locator('.register-entry-row');
const [payment, tax, preview] = ['.excel-edit-payment', '.register-tax-amount', '.register-tax-preview'].map((field) =>
  row.locator(field),
) as [typeof row, typeof row, typeof row];

/** Stands in for the tax screens: one code of 7 %, whose tax on purchases is claimed back on the account. */
async function offerTaxCode(accountId: number): Promise<void> {
  await page.evaluate((account) => {
    const code = { id: 5, code: 'GST' };
    let loaded: unknown[] = [];
    const cents = (amount: number) => Math.round(amount * 100) / 100;
    Object.assign(window, {
      loadTaxCodes: async () => {
        loaded = [code];
      },
      getActiveTaxCodes: () => loaded,
      registerTaxCodeOptions: () => [new Option('No tax', ''), ...loaded.map(() => new Option('GST (7%)', '5'))],
      splitAmountByTaxCode(amount: number, id: string, isInclusive: boolean) {
        if (id !== '5' || !amount) return null;
        const net = isInclusive ? cents(amount / 1.07) : amount;
        const totalTax = isInclusive ? cents(amount - net) : cents(net * 0.07);
        const accounts = { liability_account_id: account, itc_account_id: account, recoverable: true };
        return { net, totalTax, components: [{ name: 'GST', rate: 7, amount: totalTax, ...accounts }] };
      },
    });
  }, accountId);
}

test('the register suggests the tax of an entry and posts it on its own account', async () => {
  await signIn(books);
  await page.locator('#accountTreeContainer tr').first().waitFor();
  const open = (name: keyof typeof accounts) =>
    page.evaluate(([id, name]) => (window as any).openAccountRegister(id, name), [accounts[name], name] as const);
  await open('Checking');
  assert.equal(await tax.isVisible(), false);
  await offerTaxCode(accounts.Card);
  await open('Rent');
  assert.equal(await tax.isVisible(), false);
  await open('Checking');
  await tax.waitFor();

  await payment.fill('107');
  await row.getByLabel('Tax code').selectOption('5');
  assert.equal(await tax.inputValue(), '7.00');
  assert.equal(await preview.innerText(), 'net $100.00 + tax $7.00 = $107.00');
  await row.getByRole('checkbox').uncheck();
  assert.equal(await preview.innerText(), 'net $107.00 + tax $7.49 = $114.49');
  await tax.fill('5');
  await payment.fill('200');
  assert.equal(await tax.inputValue(), '5');
  await tax.fill('');
  assert.equal(await tax.inputValue(), '14.00');

  await row.locator('.excel-edit-account').fill('Rent');
  await page.keyboard.press('Enter');
  await page.locator('.register-line').waitFor();
  assert.deepEqual(await readBalances(books.companyId), { Checking: -214, Card: -14, Rent: 200 });
});
