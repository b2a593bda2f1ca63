/*
 * Types one long journal entry into the page by keyboard alone, then compares the balances in the
 * company's books with what those keys should have posted. The server, its owner and the browser
 * page are started once; before the test a new company gets its accounts and is signed in, so the
 * balances come from this entry.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn } = await openBrowser();
const notice = (text: string) => page.locator('.notice-text', { hasText: text }).waitFor();
const text = (id: string) => page.locator(`#${id}`).innerText();

let books: CompanySession;
let accounts: Record<string, number>;

beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
});

test('twelve lines are written, balanced and saved without the mouse', async () => {
  const { keyboard } = page;
  const type = async (...keys: string[]) => {
    for (const key of keys) {
      if (key !== '') await keyboard.type(key);
      await keyboard.press('Tab');
    }
  };
  await page.evaluate(() => (window as any).openGeneralJournalModal());
  await keyboard.type('03152026');
  // The date's calendar button is a stop of its own.
  await type('', '');
  await type('JE-7', 'Month end', '');
  // Odd lines go to Rent, even ones to Travel: 6 × 100 + 36 = 636 and 5 × 100 + 30 = 530. The last
  // line gets no typed amount, so its credit of 1166 has to come from the balance suggestion.
  for (let line = 1; line <= 11; line++) await type(line % 2 ? 'rent' : 'trav', `100+${line}`, '', `Share ${line}`);
  await type('check');
  assert.equal(await text('journalBalanceStatus'), '✓ Balanced');
  await keyboard.press('Enter');
  await notice('Journal entry saved');
  assert.deepEqual(await readBalances(books.companyId), { Checking: -1166, Rent: 636, Travel: 530 });
});
