/*
 * Drives a browser through the export dialog of a new company and compares the downloaded files
 * with the expected kinds, in order. The server, the owner and the page are opened once for the
 * file, before the test runs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });

test('all data leave in a file for each kind of record', async () => {
  const books = await owner.createCompany();
  await openBooks(books.companyId);
  await signIn(books, '/?view=reports');
  await page.getByRole('button', { name: 'Export data' }).click();
  const files: string[] = [];
  // Cuts the name at the first underscore before a digit: `trial_balance_2024-05-17.csv` becomes
  // `trial_balance`, whatever the day. It listens before the click, so that the first file counts
  // too.
  page.on('download', (file) => files.push(file.suggestedFilename().replace(/_\d.*/, '')));
  await page.getByRole('button', { name: 'Export all data' }).click();
  await notice('All data exported!');
  await screenshot('data-export');
  const kinds = ['accounts', 'customers', 'vendors', 'employees', 'invoices', 'bills', 'trial_balance', 'transactions'];
  // The page has sent them all; the browser may still tell of the last ones.
  while (files.length < kinds.length) await page.waitForEvent('download');
  assert.deepEqual(files, kinds);
});
