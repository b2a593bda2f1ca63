/*
 * Drives the review of bank lines in a browser against a test server and compares the resulting
 * balances and line states with expected figures. One owner and one page are created at load and
 * shared by the tests, while each test gets its own books from openReview. A test seeds documents
 * through the API, brings in bank lines, signs in at the matching view and then works with keys
 * and clicks. Waits on focused rows, finished dialogs and notices keep the script in step with the
 * page, so no action may move ahead of the wait before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openReview } from '../../../tools/testing/bank-review.ts';
import { readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
/**
 * The page outlives a single test: a window size set in one is still in force in the next.
 */
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;

/**
 * Asks for the cursor class and the real focus together, because keys reach a line only when its
 * row holds the focus. It fails by timeout if either is missing.
 */
const active = (description: string) => page.locator('tr.cursor:focus', { hasText: description }).waitFor();
/**
 * A dialog counts as open only once aria-busy is gone, so that keys are not sent into one that is
 * still loading.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

/**
 * Sends the keys strictly one after another but does not wait for what they cause; callers that
 * need the result wait for it themselves.
 */
async function press(...keys: string[]) {
  for (const key of keys) await keyboard.press(key);
}

/**
 * Works on the active line, so a row must have the focus first. The wait for a matching list item
 * comes before Enter, which could otherwise confirm a list that is not yet narrowed to the name.
 * With several matches, first() keeps the locator from failing as ambiguous.
 */
async function choose(kind: 'a' | 'p', name: string) {
  await press(kind);
  await keyboard.type(name);
  await page.locator('.cs-list-item', { hasText: name }).first().waitFor();
  await press('Enter');
}

test('a month of bank lines is cleared without the mouse', async () => {
  const { books, companyId, accounts, bring, states } = await openReview(owner);
  const { customerId: customer_id } = (await books.post('/api/customers', { customerName: 'Harbour Hotel' })).body;
  const { vendorId: vendor_id } = (await books.post('/api/vendors', { vendorName: 'Portland Mill' })).body;
  const items = (unit_price: number, account_id: number) => [
    { description: 'Goods', quantity: 1, unit_price, account_id },
  ];
  // The two invoices add up to 700, the amount of the later deposit, so one bank line has to
  // settle both.
  for (const price of [300, 400])
    await books.post('/api/invoices', {
      customer_id,
      invoice_date: '2026-12-01',
      status: 'sent',
      items: items(price, accounts.Sales),
    });
  // 200 + 300 + 450 = 950, the amount of the ACH debit, so that one charge pays all three bills.
  for (const price of [200, 300, 450])
    await books.post('/api/bills', {
      vendor_id,
      bill_date: '2026-12-01',
      bill_number: `PM-${price}`,
      items: items(price, accounts.Travel),
    });
  // The rent is already in the books before its bank line arrives. The reference 1042 and the
  // amount 2450 are what the check line below has in common with it.
  const written = await books.post('/api/transactions', {
    transaction_date: '2026-12-02',
    reference_number: '1042',
    description: 'Rent of December',
    entries: [
      { account_id: accounts.Rent, debit: 2450, credit: 0 },
      { account_id: accounts.Checking, debit: 0, credit: 2450 },
    ],
  });
  assert.equal(written.status, 201);
  await bring('Savings', [['2026-12-28', 300, 'Transfer from checking']]);
  // The dates fall from top to bottom, and the test meets the lines in that same order, newest
  // first. A changed date would change which line is active at each step.
  await bring('Checking', [
    ['2026-12-28', -300, 'Transfer to savings'],
    ['2026-12-20', -950, 'ACH DEBIT PORTLAND MILL'],
    ['2026-12-15', 700, 'DEPOSIT 2 CHECKS'],
    ['2026-12-10', -4.5, 'COFFEE CORNER 17 SEATTLE'],
    ['2026-12-10', -4.5, 'COFFEE CORNER 17 SEATTLE'],
    ['2026-12-05', -2450, 'CHECK 1042', '1042'],
  ]);

  await signIn(books, '/?view=matching');
  await active('Transfer to savings');
  await screenshot('matching');
  // A transfer: its other side is found in the books.
  await choose('a', 'Savings');
  // The row must have the focus back from the account picker before Enter is pressed, or the key
  // would not accept the line.
  await active('Transfer to savings');
  await press('Enter');
  await notice('Accepted “Transfer to savings”');
  await active('Transfer from checking');
  await page.getByText('In your books already?').waitFor();
  await screenshot('matching-existing');
  // Accepting here ties the line to the transfer that the other side has just written. Were it
  // booked again, Savings would end at 600 and not at 300.
  await press('Enter');

  await active('PORTLAND MILL');
  // The menu opens with its first entry ready, so Enter alone takes the link to an invoice or
  // bill. A charge leads to the bills, and the deposit further down leads to the invoices.
  await press('m', 'Enter');
  await opened('billLinkingModal');
  // Space ticks a bill and two Tabs lead to the next tick box, so three bills are ticked. Another
  // focusable control in these rows would break the count.
  await press('Space', 'Tab', 'Tab', 'Space', 'Tab', 'Tab', 'Space');
  await page.locator('#billAllocStatus', { hasText: '$950.00 allocated' }).waitFor();
  await screenshot('matching-bills');
  await press('Enter');
  await notice('Bills linked and payment recorded!');

  await active('DEPOSIT 2 CHECKS');
  await press('m', 'Enter');
  await opened('invoiceLinkingModal');
  await press('Space', 'Tab', 'Tab', 'Space');
  await page.locator('#invoiceAllocStatus', { hasText: 'fully allocated' }).waitFor();
  await screenshot('matching-invoices');
  await press('Enter');
  await notice('Invoices linked and payment recorded!');

  // Two equal coffees are two.
  await active('COFFEE');
  await choose('a', 'Travel');
  await page.getByText('to 1 other line like “COFFEE CORNER”').waitFor();
  await screenshot('matching-similar');
  // Six Tabs lead from the row to the button of the offer for similar lines; the number depends on
  // the controls that lie between them.
  await press('Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter');
  await notice('Applied to 1 line');
  await active('COFFEE');
  // Accepts one coffee and takes it back at once. The wait for COFFEE afterwards shows that the
  // cursor returns to the restored line.
  await press('Enter', 'u');
  await notice('Undone');
  await active('COFFEE');
  // Whoever is faster than the server goes on: both coffees, then the check that was written before.
  await press('Enter', 'Enter', 'Enter');
  await page.getByText('No bank lines are waiting').waitFor();
  await screenshot('matching-done');

  // The set folds equal states together, so a single line in another state would add a second
  // member and fail the comparison.
  assert.deepEqual(new Set(Object.values(await states())), new Set(['imported']));
  // Checking is -300 - 950 + 700 - 4.50 - 4.50 - 2450 = -3009. Travel is 950 from the bills plus 9
  // from the coffees, which proves that both coffees were booked. Rent stays at 2450 because the
  // check was matched to the existing entry and not written twice.
  assert.deepEqual(await readBalances(companyId), {
    Checking: -3009,
    Savings: 300,
    Sales: 700,
    Rent: 2450,
    Travel: 959,
  });
  await checkReceivables(companyId);
  await readPayables(companyId);
});

test('ticked lines are categorized with a rule, a line is split as a journal entry, and accepted ones come back', async () => {
  const { books, companyId, bring, states } = await openReview(owner);
  const longName = 'WIRE FROM HARBOUR HOTEL AND CONFERENCE CENTRE PORTLAND WATERFRONT HOLDINGS REF 0029938812';
  await bring('Checking', [
    ['2026-12-28', 1_250_000.55, longName],
    ['2026-12-20', -120, 'WHARF PROPERTIES STORAGE 12'],
    ['2026-12-19', -130, 'WHARF PROPERTIES STORAGE 11'],
    ['2026-12-18', -100, 'OFFICE AND TRAVEL'],
  ]);
  await signIn(books, '/?view=matching');
  await active('WIRE FROM');
  // Moves from the wire to the first WHARF line and ticks it, then does the same one line further
  // down. ArrowDown and j both move the cursor, so both keys are exercised.
  await press('ArrowDown', 'Space', 'j', 'Space');
  await page.locator('#selectedMatchingCount', { hasText: '2' }).waitFor();
  await screenshot('matching-ticked');
  await page.locator('#btnBatchCategorize').click();
  await opened('batchCategorizeModal');
  // Names match by substring unless exact is set, so this keeps out other fields whose label
  // merely contains “Account”.
  await page.getByRole('combobox', { name: 'Account', exact: true }).fill('Rent');
  await press('Enter');
  await page.locator('#batchCreateRule').check();
  await screenshot('matching-categorize');
  await page.locator('#batchCategorizeModal').getByRole('button', { name: 'Apply' }).click();
  await notice('2 transactions categorized and 1 rule created');

  await page.getByRole('button', { name: 'Rules', exact: true }).click();
  await opened('manageRulesModal');
  await page.locator('#toggleTemplatesBtn').click();
  await page.getByRole('button', { name: 'Edit Rule: WHARF PROPERTIES' }).click();
  await opened('createRuleModal');
  // The open parenthesis is never closed, which makes the pattern invalid; the message has to
  // appear before the pattern is replaced by a valid one.
  await page.locator('#newRuleRegex').fill('wharf (');
  await page.getByText('Invalid regex:').waitFor();
  await page.locator('#newRuleRegex').fill('wharf');
  await page.locator('#newRuleBankAccountFilter').selectOption('Checking');
  await page.locator('#newRuleEnableSplit').check();
  // The const assertion keeps each entry a tuple, so index stays a number while name and share
  // stay strings. The shares 60 and 40 give the total of 100.0% that is awaited below.
  for (const [index, name, share] of [
    [0, 'Rent', '60'],
    [1, 'Travel', '40'],
  ] as const) {
    const row = page.locator('.split-row').nth(index);
    await row.getByRole('combobox').fill(name);
    await press('Enter');
    await row.getByLabel('Percentage').fill(share);
  }
  await page.getByText('Total: 100.0%').waitFor();
  await screenshot('matching-rule');
  await page.locator('#createRuleModal').getByRole('button', { name: 'Save rule' }).click();
  await notice('Rule saved');
  await page.getByRole('cell', { name: '“WHARF PROPERTIES”, wharf, Checking' }).waitFor();
  await screenshot('matching-rules');
  await page.getByRole('button', { name: 'Apply all rules' }).click();
  await notice('Applied rules:');

  // A locator is looked up anew at each use, so this one constant finds the line in the review,
  // then among the accepted ones, and again after the undo.
  const row = page.locator('.matching-tx-row', { hasText: 'OFFICE AND TRAVEL' });
  await row.locator('.line-title').click();
  // One ArrowDown leads to the second menu entry, the split as a journal entry.
  await press('m', 'ArrowDown', 'Enter');
  await notice('Seeded from Checking');
  // nth counts from zero, so this is the second line of the entry, the one that balances the
  // Checking side.
  const line = page.locator('#generalJournalModal .journal-line').nth(1);
  await line.getByRole('combobox').first().fill('Travel');
  await press('Enter');
  await line.locator('.journal-debit').fill('100');
  await press('Tab');
  await screenshot('matching-journal');
  await page.getByRole('button', { name: 'Save Entry' }).click();
  await row.waitFor({ state: 'detached' });
  // Only the journal entry has reached the books. The WHARF lines have an account by now but were
  // not accepted, so their 120 and 130 do not show.
  assert.deepEqual(await readBalances(companyId), { Checking: -100, Travel: 100 });

  await page.getByRole('tab', { name: 'Accepted' }).click();
  await row.waitFor();
  await row.getByRole('button', { name: 'Undo' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Undo' }).click();
  await notice('Transaction undone');
  // Undoing must do both: send the line back to review and leave no balance behind.
  assert.deepEqual([(await states())['OFFICE AND TRAVEL'], await readBalances(companyId)], ['needs_review', {}]);

  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await page.getByRole('tab', { name: 'To review' }).click();
  await row.waitFor();
  await screenshot('matching-dark');
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('matching-phone');
});

test('habits become rules, and charges pay the bills that they name', async () => {
  // The test before this one leaves the shared page at phone width.
  await page.setViewportSize({ width: 1280, height: 900 });
  const { books, companyId, accounts, bring, assign, confirm } = await openReview(owner);
  const tickets = ['METRO TICKETS 001', 'METRO TICKETS 002', 'METRO TICKETS 003'];
  await bring(
    'Checking',
    tickets.map((ticket) => ['2026-12-01', -10, ticket]),
  );
  // Three accepted lines with the same beginning and the same account are the habit from which a
  // rule is suggested later.
  for (const ticket of tickets) await assign(ticket, 'Travel');
  await confirm('accept', tickets);
  const { vendorId: vendor_id } = (await books.post('/api/vendors', { vendorName: 'Paper Mill' })).body;
  const items = [{ description: 'Paper', quantity: 1, unit_price: 80, account_id: accounts.Rent }];
  await books.post('/api/bills', { vendor_id, bill_date: '2026-12-01', bill_number: 'PM-2291', items });
  // One charge names the number of the open bill, and the other continues the ticket series, so
  // each of the two features has exactly one line to find.
  await bring('Checking', [
    ['2026-12-11', -80, 'ACH DEBIT PM-2291'],
    ['2026-12-10', -10, 'METRO TICKETS 004'],
  ]);

  await signIn(books, '/?view=matching');
  await active('PM-2291');
  await page.locator('.content-header').getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Detect Patterns' }).click();
  await page.getByRole('button', { name: '1 rule suggestions' }).click();
  await screenshot('matching-suggestions');
  await page.getByRole('button', { name: 'Approve' }).click();
  await notice('1 rules');
  await press('Escape');

  await page.getByRole('button', { name: 'Match bills' }).click();
  await opened('bulkBillMatchModal');
  await page.getByText('1 charge(s) selected').waitFor();
  await screenshot('matching-bulk-bills');
  await page.locator('#bulkBillMatchApplyBtn').click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Apply' }).click();
  await notice('1 charge(s) applied to bills.');
  await page.locator('.matching-tx-row', { hasText: 'METRO TICKETS 004' }).getByText('Rule').waitFor();
  // Checking is three tickets of 10 plus the bill of 80. Ticket 004 got its account from the new
  // rule but is not accepted, so Travel is 30 and not 40.
  assert.deepEqual(await readBalances(companyId), { Checking: -110, Rent: 80, Travel: 30 });
  await readPayables(companyId);
});
