/*
 * Takes one tax code through its life in a real browser against a started test server: refused
 * while empty, created with two taxes, made the default, edited, deactivated. Then it adds the
 * Canadian codes beside it. It is one long test because each step works on what the one before has
 * stored. The notices serve as waiting points, since they appear only after the server has
 * answered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { page, signIn, notice } = await openBrowser({ width: 1280 });

/** Waits until the list has this row. */
const row = (text: RegExp) => page.locator('#taxCodesList tr', { hasText: text }).waitFor();

test('a company keeps its tax codes in the settings', async () => {
  await signIn(books, '/?view=settings');
  await page.locator('.side-list').getByText('Sales Tax Codes').click();
  await page.getByRole('button', { name: 'Add tax code' }).click();
  // Saving the empty form must leave it open, or the fields filled next would not be there.
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByRole('textbox', { name: 'Code' }).fill('wa');
  await page.getByRole('textbox', { name: 'Name' }).fill('Seattle');
  // The first two lines are filled without adding any, so a new form has to offer at least two.
  const line = (number: number) => page.locator('.tax-component-row').nth(number);
  const fillLine = async (number: number, name: string, rate: string) => {
    await line(number).getByLabel('Tax', { exact: true }).fill(name);
    await line(number).getByLabel('Rate in percent').fill(rate);
  };
  await fillLine(0, 'State', '6.5');
  await fillLine(1, 'City', '3.85');
  await line(1).getByLabel('Payable account').fill('Sales Tax Payable');
  // 6.5 and 3.85 make 10.35, counted while typing and before anything is saved.
  assert.equal(await page.locator('#taxCodeCombinedRate').innerText(), '10.35%');
  await page.keyboard.press('Enter');
  await notice('Tax code created');
  // The code was typed as 'wa'; the form stores it in capitals.
  await row(/WA\s*Seattle\s*State 6.5%, City 3.85%\s*10.35%/);

  await page.getByRole('button', { name: 'Make default: WA' }).click();
  await notice('Default tax code set');
  await page.getByRole('button', { name: 'Edit: WA' }).click();
  // No account was typed for this tax, so it received one named after itself.
  assert.equal(await line(0).getByLabel('Payable account').inputValue(), 'State Payable');
  await line(0).getByLabel('Rate in percent').fill('7');
  await line(1).getByRole('button', { name: 'Remove line' }).click();
  await page.getByRole('button', { name: 'Save' }).click();
  await notice('Tax code updated');
  await page.getByRole('button', { name: 'Deactivate: WA' }).click();
  // Needs the exact name, since 'Deactivate' alone would also match the button 'Deactivate: WA' in
  // the row.
  await page.getByRole('button', { name: 'Deactivate', exact: true }).click();
  await notice('Tax code deactivated');
  await row(/WA\s*Seattle\s*State 7%\s*7%\s*Inactive/);

  await page.getByRole('button', { name: 'Add Canadian codes' }).click();
  await notice('Added 9 Canadian tax codes');
  await row(/QC\s*Quebec/);
});
