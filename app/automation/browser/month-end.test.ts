/*
 * Drives the running application through a real browser in three stories: approving journal
 * entries, spreading a prepaid cost and paying a loan. The tests share one server and one page, so
 * a changed window size carries over to the next test. Each registers its own owner and company,
 * and so its balances start from nothing. Most steps wait for a notice or a text before going on,
 * and the accrual and loan tests then compare the balances in the books with exact amounts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const server = await startTestServer();
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

/**
 * Playwright matches names by substring unless told otherwise, so without exact 'Post' would also
 * find 'Post All Entries'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Limited to the confirmation dialog, since the page behind it can have a button with the same
 * name.
 */
const agree = (answer: string) => page.locator('#confirmModal').getByRole('button', { name: answer }).click();

/**
 * The picker's text input directly follows the select with the given id. Typing narrows the
 * accounts and Enter takes the match, so the typed text has to lead to the intended account.
 */
async function pickAccount(id: string, typed: string): Promise<void> {
  await page.locator(`#${id} + input`).focus();
  await page.keyboard.type(typed);
  await page.keyboard.press('Enter');
}

test('a journal entry waits until a reviewer has seen it', async () => {
  const owner = await (await server.register()).createCompany();
  const { accounts } = await openBooks(owner.companyId);
  await signIn(owner, '/?view=je-approvals');
  await page.locator('[data-view="je-approvals"]').getByRole('button', { name: 'Settings' }).click();
  await page.getByLabel('Journal entries wait for approval').check();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Approval settings saved');
  await screenshot('approvals-empty');

  // The entries are posted by a second member over the API, not through the page, once approval is
  // switched on.
  const bookkeeper = await owner.addMember('bookkeeper');
  // One entry to approve, one with a long text and a large amount that stays undecided, and one to
  // reject.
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

  // The page was opened before the entries existed and has to be loaded again to list them.
  await page.reload();
  await page.getByRole('button', { name: 'Approve Rent of March' }).click();
  // Escape must close the dialog without approving. That the same Approve button can be clicked
  // again afterwards shows that the entry is still waiting.
  await page.getByRole('dialog').getByLabel('Optional approval notes:').press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Approve Rent of March' }).click();
  await page.getByLabel('Optional approval notes:').fill('Seen on the invoice');
  await page.getByRole('dialog').getByRole('button', { name: 'Approve', exact: true }).click();
  await notice('Journal entry approved');
  await page.locator('#approvalHistoryArea').getByText('Seen on the invoice').waitFor();
  await page.getByRole('button', { name: 'Reject Wrong account' }).click();
  await page.getByLabel('Reason for rejection (required):').fill('This belongs to travel');
  await page.getByRole('dialog').getByRole('button', { name: 'Reject', exact: true }).click();
  await notice('Journal entry rejected');
  await page.getByText('A rejected entry still counts').waitFor();
  // One approval and one rejection make two rows; the undecided entry has none.
  assert.equal(await page.locator('#approvalHistoryArea tbody tr').count(), 2);
  await screenshot('approvals');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('approvals-phone');
  // Back to the wide window, as the next test uses the same page.
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.getByRole('button', { name: 'Wrong account', exact: true }).click();
  await page.getByRole('dialog').waitFor();
});

test('a year of insurance is spread over its months', async () => {
  const owner = await (await server.register()).createCompany();
  await openBooks(owner.companyId);
  await signIn(owner, '/?view=accrual-schedules');
  await button('Create First Schedule').click();
  // The form is still being prepared while it is marked busy, and anything typed before that ends
  // could be overwritten.
  await page.locator('#accrualScheduleModal:not([aria-busy])').waitFor();
  await page.locator('#accrualName').fill('Insurance of the bakery, the van and the warehouse at the harbour');
  await page.locator('#accrualType').selectOption('prepaid_expense');
  await pickAccount('accrualSourceAccount', 'Receivable');
  await pickAccount('accrualTargetAccount', 'Rent');
  await page.locator('#accrualTotalAmount').fill('1,000');
  await page.locator('#accrualStartDate').fill('2026-01-31');
  // 1,000 over 12 months is 83.33 when rounded to cents. The number of months is not entered, so
  // this also checks the preset of twelve.
  assert.equal(await page.locator('#perPeriodAmount').innerText(), '$83.33');
  await screenshot('accrual-form');
  await button('Create schedule').click();
  await notice('Accrual schedule created successfully');

  const refuse = { status: 400, json: { error: 'Not today' } };
  // Answers a single request in the server's place with a refusal; times: 1 lets the following
  // ones through to the real server.
  await page.route(/accrual-schedules\/\d+$/, (route) => route.fulfill(refuse), { times: 1 });
  const byItself = page.locator('.accrual-card .switch');
  await byItself.click();
  await notice('Not today');
  assert.ok(await byItself.isChecked(), 'A refused switch shows what still holds');

  // The delay holds the mouse button down for 150 ms in each click, so the second click comes
  // while the first may still be at work. Still just one entry may be posted, which the notice and
  // '1 of 12' confirm.
  await button('Post').dblclick({ delay: 150 });
  await notice('1 entry posted');
  await page.getByText('1 of 12').waitFor();
  await screenshot('accruals');
  await page.getByRole('tab', { name: 'Pending' }).click();
  await page.getByText('2 of 12', { exact: true }).waitFor();
  await screenshot('accruals-pending');
  await button('Post All Entries').click();
  await page.getByText('Nothing is due').waitFor();
  // Twelve entries of 83.33 make 999.96. The source account goes down by as much as the target
  // account goes up.
  assert.deepEqual(await readBalances(owner.companyId), { Receivable: -999.96, Rent: 999.96 });

  await page.getByRole('tab', { name: 'Schedules' }).click();
  await button('History').click();
  await page.getByText('12 entries posted').waitFor();
  await button('Reverse latest').click();
  await agree('Reverse');
  await page.getByText('Reversed', { exact: true }).waitFor();
  // Reversing the latest entry takes back one month: 999.96 less 83.33 is 916.63.
  assert.deepEqual(await readBalances(owner.companyId), { Receivable: -916.63, Rent: 916.63 });
  await screenshot('accruals-history');
});

test('a loan is entered and paid, and its last payment taken back', async () => {
  const owner = await (await server.register()).createCompany();
  await openBooks(owner.companyId);
  await signIn(owner, '/?view=loans');
  // An empty list can offer the button twice, and Playwright refuses to click when a name matches
  // several elements, so one is chosen.
  await button('New Loan').last().click();
  // The form empties the account selects once the accounts are loaded, so accounts picked before
  // then would be lost.
  await page.locator('#loanModal:not([aria-busy])').waitFor();
  await page.locator('#loanName').fill('Refrigerated delivery van of the northern branch');
  await page.locator('#loanLender').fill('Harbour Savings and Loan Association');
  await page.locator('#loanAmount').fill('1,250,000');
  await page.locator('#loanRate').fill('6');
  await page.locator('#loanTerm').fill('60');
  // The form presets the start date but not this one, which is required.
  await page.locator('#loanFirstPayment').fill('2026-02-01');
  await pickAccount('loanLiabilityAccount', 'Card');
  await pickAccount('loanInterestExpenseAccount', 'Rent');
  await pickAccount('loanPaymentAccount', 'Checking');
  await screenshot('loan-form');
  await button('Save').click();
  await notice('Loan created with amortization schedule');

  await page.locator('#loansTableBody .row-link').click();
  await button('Record payment #1').click();
  await page.locator('#loanExtraPrincipal').fill('100,000');
  await screenshot('loan-payment');
  await button('Record payment').click();
  // A month's interest on 1,250,000 at 6% a year is 6,250. The principal of 117,916 is the 17,916
  // planned plus the 100,000 extra.
  await notice('Payment #1 recorded — Principal: $117,916.00, Interest: $6,250.00');
  await screenshot('loan');
  // Checking pays principal and interest together, 117,916 + 6,250 = 124,166. Card, used as the
  // debt account, falls below zero because creating the loan posted nothing to it.
  assert.deepEqual(await readBalances(owner.companyId), { Checking: -124_166, Card: -117_916, Rent: 6250 });
  await button('Take back #1').click();
  await agree('Take back');
  await notice('Payment taken back');
  // Taking the payment back removes its journal entry altogether, so no account has a balance
  // left.
  assert.deepEqual(await readBalances(owner.companyId), {});
  await page.locator('#loanDetailModal').getByRole('button', { name: 'Close' }).last().click();
  await page.locator('#loansTableBody', { hasText: '1,250,000.00' }).waitFor();
  await screenshot('loans');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('loans-phone');
  await page.locator('#loansTableBody .row-link').click();
  // Payment #1 is offered again, so the schedule counts it as unpaid once more.
  await button('Record payment #1').waitFor();
  await screenshot('loan-phone');
});
