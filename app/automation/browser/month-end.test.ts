import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

test('a journal entry waits until a reviewer has seen it', async () => {
  const owner = await (await server.register()).createCompany();
  const { accounts } = await openBooks(owner.companyId);
  await signIn(owner, '/?view=je-approvals');
  await page.getByRole('button', { name: 'Settings', exact: true }).last().click();
  await page.getByLabel('Journal entries wait for approval').check();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Approval settings saved');
  await screenshot('approvals-empty');

  const bookkeeper = await owner.addMember('bookkeeper');
  for (const [description, amount] of [
    ['Rent of March', 1250],
    ['Correction of the travel expenses of the northern sales region, second quarter', 1_234_567.89],
    ['Wrong account', 40],
  ] as const) {
    const entries = [
      { accountId: accounts.Rent, debitAmount: amount, memo: 'Hall 4' },
      { accountId: accounts.Equity, creditAmount: amount },
    ];
    const { status } = await bookkeeper.post('/api/transactions', {
      transactionDate: '2026-03-04',
      description,
      entries,
    });
    assert.equal(status, 201);
  }

  await page.reload();
  await page.getByRole('button', { name: 'Approve Rent of March' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Approve', exact: true }).click();
  await notice('Journal entry approved');
  await page.getByRole('button', { name: 'Reject Wrong account' }).click();
  await page.getByLabel('Reason for rejection (required):').fill('This belongs to travel');
  await page.getByRole('dialog').getByRole('button', { name: 'Reject', exact: true }).click();
  await notice('Journal entry rejected');
  await page.getByText('A rejected entry still counts').waitFor();
  assert.equal(await page.locator('#approvalHistoryArea tbody tr').count(), 2);
  await screenshot('approvals');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('approvals-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.getByRole('button', { name: 'Wrong account', exact: true }).click();
  await page.getByRole('dialog').waitFor();
});
