/*
 * Drives the register in a real browser page against a started test server, mostly by keyboard,
 * and compares what the page shows with what the database holds afterwards. One server, one owner
 * and one page serve the whole run, while a new company with its accounts, vendors and customers
 * is set up and signed in before each test. A test then opens a register through a function on the
 * page's window, types into whatever has the focus, and reads lines and balances back. Routes that
 * delay or answer requests stay on the shared page until they are taken off.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();
const { page, signIn, notice } = await openBrowser();

/**
 * Filled anew before each test, so an id taken from them holds for that one test and its company.
 */
let books: Awaited<ReturnType<typeof owner.createCompany>>;
let vendorIds: number[];
let accounts: Awaited<ReturnType<typeof openBooks>>['accounts'];

/**
 * Locators search the page again at each use, so these constants stay valid although the rows are
 * redrawn and the company changes.
 */
const body = page.locator('#registerTableBody');
const lines = body.locator('.register-line');
const entryRow = body.locator('.register-entry-row');
/**
 * Keys go to the element that has the focus, so a test that types on without clicking also checks
 * where the register has put the focus.
 */
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/** Types into one field after the other; an empty text leaves a field as it is. */
const typeRow = async (...texts: string[]) => {
  // Tab comes before each text but the first, so typing starts in the focused field and ends with
  // the focus in the last one. From the payee, ('', '103', '', '', '40', '', 'tra') presses Tab
  // six times and fills the reference, the payment and the account.
  for (const [index, text] of texts.entries()) {
    if (index > 0) await press('Tab');
    if (text) await page.keyboard.type(text);
  }
};
/**
 * Runs of white space become one space, so that a pattern can span several cells and line breaks
 * of a row.
 */
const texts = () =>
  lines.evaluateAll((rows) => rows.map((row) => (row as HTMLElement).textContent.replace(/\s+/g, ' ')));

async function openRegister(name: keyof typeof accounts): Promise<void> {
  // The function runs inside the page and sees nothing of this module, so id and name go in as an
  // argument. `as const` keeps them a pair with two types.
  await page.evaluate(([id, name]) => (window as any).openAccountRegister(id, name), [accounts[name], name] as const);
}

/** Takes the notice away once it has come, so that it isn't mistaken for the next one. */
async function noticeAndDrop(text: string): Promise<void> {
  await notice(text);
  // Removes whatever notices are there, not just the awaited one. Where the same text is expected
  // twice, the first notice would otherwise satisfy the second wait.
  await page.locator('.notice').evaluateAll((notices) => {
    for (const each of notices) each.remove();
  });
}

/** Rows as date, reference, payment or deposit, and balance. */
const figures = () =>
  lines.evaluateAll((rows) =>
    rows.map((row) => {
      // Columns 5 and 6 hold payment and deposit, and a payment gets a plain hyphen here. The
      // minus of the balance is the longer sign that the page itself draws, hence '-125.50
      // −125.50'. An empty reference leaves two spaces in a row.
      const cells = [...(row as HTMLTableRowElement).cells].map((cell) => cell.textContent.trim());
      return [cells[0], cells[2], cells[5] ? `-${cells[5]}` : cells[6], cells[8]].join(' ');
    }),
  );

beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  // "Acme" is a vendor here and a customer below, so the name alone does not settle whom an entry
  // concerns; the first test relies on that.
  const vendors = await query<{ id: number }>(
    `INSERT INTO vendors (company_id, vendor_name) VALUES ($1, 'Acme'), ($1, 'City Power') RETURNING id`,
    [books.companyId],
  );
  vendorIds = vendors.rows.map(({ id }) => id);
  await query(`INSERT INTO customers (company_id, customer_name) VALUES ($1, 'Acme'), ($1, 'Baker')`, [
    books.companyId,
  ]);
  // Signing in comes after the inserts, so that the names are on file before the page asks for
  // them.
  await signIn(books);
  // The first row of the account tree shows that the page has started, before a test calls
  // functions on its window.
  await page.locator('#accountTreeContainer tr').first().waitFor();
});

test('entries follow each other by keyboard alone, also while the server is slow', async () => {
  // Holds each save back for 300 ms, which leaves time to type the next entry before the answer to
  // the last one.
  await page.route('**/api/transactions?*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    await route.continue();
  });
  await openRegister('Checking');
  await entryRow.locator('.excel-edit-date').fill('2026-03-02');
  // Filling the date leaves the focus there, while typeRow counts its fields from the payee.
  await entryRow.locator('.excel-edit-payee').focus();
  // Beginnings are enough for names: "ci" becomes City Power and "ren" becomes Rent. The payment
  // is calculated, 100 + 25.50 = 125.50.
  await typeRow('ci', '101', '', 'Light', '100+25.50', '', 'ren');
  await press('Enter');
  // The next entry is typed while the first one is on its way.
  await typeRow('acme', '102', '', 'Deposit', '', '2,000', 'sal');
  await press('Enter');
  // No date is typed again, yet the lines below expect 03/02/2026: a new entry row takes over the
  // date of the entry before it. Payee and memo stay empty and have to be stored as null.
  await typeRow('', '103', '', '', '40', '', 'tra');
  await press('Enter');
  await lines.nth(2).waitFor();
  // The lines may show the last entry before the answer to it has come.
  await entryRow.nth(1).waitFor({ state: 'detached' });
  await page.unrouteAll();
  // The balance runs from zero: −125.50, then +2,000 gives 1,874.50, then −40 gives 1,834.50.
  assert.deepEqual(await figures(), [
    '03/02/2026 101 -125.50 −125.50',
    '03/02/2026 102 2,000.00 1,874.50',
    '03/02/2026 103 -40.00 1,834.50',
  ]);
  // Sales was credited and still reads 2000, so income counts as positive here, just as the
  // debited expenses do.
  assert.deepEqual(await readBalances(books.companyId), { Checking: 1834.5, Sales: 2000, Rent: 125.5, Travel: 40 });
  const { rows } = await query(
    'SELECT entity_type, description FROM transactions WHERE company_id = $1 ORDER BY reference_number',
    [books.companyId],
  );
  assert.deepEqual(rows, [
    { entity_type: 'vendor', description: 'Light' },
    // A deposit from a name that a vendor bears too comes from the customer.
    { entity_type: 'customer', description: 'Deposit' },
    { entity_type: null, description: null },
  ]);
  assert.equal(await entryRow.count(), 1);
});

test('a refused entry comes back with the reason, and what was typed meanwhile stays', async () => {
  // The lock date refuses the entry of 2 March and lets the corrected one of 1 April pass.
  await books.put('/api/settings/lock-date', { lock_date: '2026-03-31' });
  await openRegister('Checking');
  // Lets the test decide when the save goes out: it is held until "city" has been typed into the
  // next row, so the refusal is sure to arrive in the middle of typing.
  const next = Promise.withResolvers<void>();
  await page.route('**/api/transactions?*', async (route) => {
    await next.promise;
    await route.continue();
  });
  await entryRow.locator('.excel-edit-date').fill('2026-03-02');
  await entryRow.locator('.excel-edit-payee').focus();
  await typeRow('acme', '7', '', 'Paint', '55', '', 'rent');
  await press('Enter');
  await page.keyboard.type('city');
  next.resolve();
  const message = body.locator('.register-row-message');
  await message.waitFor();
  await page.unrouteAll();
  assert.match(await message.innerText(), /^Cannot create transactions on or before the lock date \(2026-03-31\)/);
  // Completion appends the rest of "City Power" to what was typed and keeps the typed small
  // letter. The focus must still be in this field, not in the refused row that came back.
  assert.equal(await page.evaluate(() => (document.activeElement as HTMLInputElement).value), 'city Power');
  // The refused row stands before the one begun meanwhile, so `first()` below means the refused
  // one.
  assert.deepEqual(
    await entryRow.locator('.excel-edit-payee').evaluateAll((fields) => fields.map((field) => (field as any).value)),
    ['acme', 'city Power'],
  );

  await entryRow.first().locator('.excel-edit-date').fill('2026-04-01');
  // Enter saves from the memo as well as from the last field, and the corrected row is the one
  // that is sent.
  await entryRow.first().locator('.excel-edit-memo').press('Enter');
  await lines.first().waitFor();
  assert.deepEqual(await figures(), ['04/01/2026 7 -55.00 −55.00']);
  // The row that is left is the one with "city"; the refused row and its message go once it is
  // saved.
  assert.equal(await entryRow.count(), 1);
  assert.equal(await message.count(), 0);
});

test('keys that follow a late refusal stay in the next entry', async () => {
  await openRegister('Checking');
  await page.route('**/api/transactions?*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    // The route answers by itself, so the server never sees the entry and the reason is known word
    // for word.
    await route.fulfill({ status: 400, json: { error: 'The books say no' } });
  });
  // Nothing is focused beforehand, because opening the register puts the focus into the payee of
  // the entry row.
  await typeRow('acme', '7', '', '', '55', '', 'rent');
  await press('Enter');
  // Typing starts after the refusal is on screen, unlike in the test before, where it came first.
  // The returning row must not have pulled the focus to itself.
  await page.getByText('The books say no').waitFor();
  await page.keyboard.type('city');
  await page.unrouteAll();
  assert.deepEqual(
    await entryRow.locator('.excel-edit-payee').evaluateAll((fields) => fields.map((field) => (field as any).value)),
    ['acme', 'city Power'],
  );
});

test('a refusal also reaches somebody who has left the register', async () => {
  await books.put('/api/settings/lock-date', { lock_date: '2026-03-31' });
  await openRegister('Checking');
  await page.route('**/api/transactions?*', async (route) => {
    // The save is held until the other view shows its heading, so the refusal can't arrive while
    // the register is still on screen.
    await page.getByRole('heading', { name: 'Transactions' }).waitFor();
    await route.continue();
  });
  await entryRow.locator('.excel-edit-date').fill('2026-03-02');
  await entryRow.locator('.excel-edit-payee').focus();
  await typeRow('', '', '', '', '55', '', 'rent');
  await press('Enter');
  await page.evaluate(() => (window as any).showContent('transactions'));
  await page.getByText('The entry in the register was not saved: Cannot create transactions').waitFor();
  await page.unrouteAll();
  // Coming back must show the refused row with its payment, since the notice alone would leave the
  // user to type everything again.
  await page.evaluate(() => (window as any).showContent('register'));
  assert.equal(await entryRow.first().locator('.excel-edit-payment').inputValue(), '55');
});

test('what is missing is named at its field, and nothing is sent', async () => {
  await openRegister('Checking');
  // Reads the label and the message of the focused field, so a complaint set on the right field
  // without moving the focus there would fail too.
  const complaint = () =>
    page.evaluate(() => {
      const field = document.activeElement as HTMLInputElement;
      return `${field.getAttribute('aria-label')}: ${field.validationMessage}`;
    });
  // Texts stand in the order of typeRow, from payee to account. "5-10" can be read, but it comes
  // to −5, and that gets another complaint than "12 apples", which is no amount at all.
  const cases: [texts: string[], complaint: string][] = [
    [['', '', '', '', '', '', 'rent'], 'Payment: Enter a payment or a deposit'],
    [['', '', '', '', '12 apples', '', 'rent'], "Payment: This can't be read as an amount"],
    [
      ['', '', '', '', '5-10', '', 'rent'],
      'Payment: Enter the amount in the other column instead of with a minus sign',
    ],
    [['', '', '', '', '5', '', ''], 'Account: Choose the other account'],
    [['', '', '', '', '5', '', 'zoo'], 'Account: There is no account "zoo", or more than one'],
    [
      ['Zoe', '', '', '', '5', '', 'rent'],
      'Payee: "Zoe" is not on file. Choose a name from the list, or add it there.',
    ],
  ];
  for (const [typed, expected] of cases) {
    await typeRow(...typed);
    await press('Enter');
    assert.equal(await complaint(), expected);
    // Drops the faulty row and begins an empty one, so that no text of one case is left for the
    // next.
    await page.evaluate(() => {
      const row = document.querySelector('.register-entry-row')!;
      (window as any).cancelExcelRegisterRow(row.querySelector('button'));
      (window as any).addExcelStyleRegisterRow();
    });
  }
  // Accounts without a balance are missing from the result, so an empty object means that none of
  // the cases was posted.
  assert.deepEqual(await readBalances(books.companyId), {});
});

test('a payment is split across accounts without leaving the register', async () => {
  await openRegister('Checking');
  // Five texts end in the payment, so 100 is the amount to be divided when the split opens.
  await typeRow('acme', '', '', 'Trip', '100');
  await entryRow.getByRole('button', { name: 'Split' }).click();
  const remaining = entryRow.locator('.register-split-remaining');
  const parts = body.locator('.register-split-row');
  assert.equal(await parts.count(), 2);
  // The split has put the focus into the amount of the first part: 100 − 60 leaves 40.
  await page.keyboard.type('60');
  assert.equal(await remaining.innerText(), '$40.00 left');
  await press('Tab');
  await page.keyboard.type('rent');
  // The first Tab leaves the account for one more stop in the same part, the second reaches the
  // next part, whose fields are then filled as text, amount and account.
  await press('Tab', 'Tab');
  await typeRow('Hotel', '50', 'travel');
  // 60 + 50 = 110 is 10 more than the payment, and Enter must post nothing as long as the parts
  // don't add up.
  assert.equal(await remaining.innerText(), '$10.00 over');
  await press('Enter');
  assert.deepEqual(await readBalances(books.companyId), {});
  // Parts are rounded to cents before they are added: 39.996 counts as 40.00, and 60 + 40 makes
  // exactly 100.
  await parts.nth(1).locator('.register-split-amount').fill('39.996');
  assert.equal(await remaining.innerText(), 'fully allocated');
  await press('Enter');
  await lines.first().waitFor();
  assert.deepEqual(await readBalances(books.companyId), { Checking: -100, Rent: 60, Travel: 40 });
  assert.equal(await parts.count(), 0);
  assert.match((await texts())[0]!, /Multiple/);

  // A copy of it begins with the same parts; without its last part the row goes back to one account.
  await lines.first().getByTitle('Copy Transaction').click();
  await parts.nth(1).waitFor();
  assert.equal(await remaining.innerText(), 'fully allocated');
  // The count is read again in every round, because removing a part can make the others go too.
  while ((await parts.count()) > 0) await parts.first().getByRole('button').click();
  assert.equal(await entryRow.locator('.excel-edit-account').isEnabled(), true);
  assert.equal(await remaining.isVisible(), false);
});

/** Posts entries of the checking account: what it is debited with, against which account, and fields of the body. */
async function post(...entries: [amount: number, other: keyof typeof accounts, fields?: object][]): Promise<number[]> {
  const ids: number[] = [];
  // Entries are posted one after the other, so the returned ids stand in the order of the
  // arguments.
  for (const [amount, other, fields] of entries) {
    // A positive amount debits checking, a negative one credits it: −80 gives debit 0 and credit
    // 80. The other account gets the two swapped, which keeps the entry balanced.
    const [debit, credit] = [Math.max(amount, 0), Math.max(-amount, 0)];
    // `fields` are spread last and so replace the default date or lines where they name them.
    const answer = await books.post('/api/transactions', {
      transactionDate: '2026-05-01',
      entries: [
        { accountId: accounts.Checking, debitAmount: debit, creditAmount: credit, description: 'own text' },
        { accountId: accounts[other], debitAmount: credit, creditAmount: debit, description: 'other text' },
      ],
      ...fields,
    });
    assert.equal(answer.status, 201, JSON.stringify(answer.body));
    ids.push(answer.body.id);
  }
  return ids;
}

test('a line is corrected in its place, and everything that the row does not show stays', async () => {
  const party = { entityType: 'vendor', entityId: vendorIds[0] };
  // The description has a second line that the row leaves out. Correcting the row must not cut it
  // down to "May".
  const [id] = await post([-80, 'Rent', { description: 'May\nFlat 2', reference: 'A1', ...party }]);
  const read = async () => (await books.get(`/api/transactions/${id}`)).body;
  // The mark belongs to the checking line and not to the whole entry, so that line's own id has to
  // be found first.
  const marked = (await read()).entries.find((line: any) => line.account_id === accounts.Checking).id;
  await books.post(`/api/transaction-entries/${marked}/reconciliation-status`, { status: 1 });
  await openRegister('Checking');

  // The entry row for new entries has the edit class too and must be left out, or the fields below
  // would match twice.
  const edit = body.locator('.excel-register-edit-row:not(.register-entry-row)');
  await lines.first().focus();
  await press('Enter');
  await edit.locator('.excel-edit-memo').fill('given up');
  await press('Escape');
  // Waits until the line itself has the focus. The next Enter is pressed without a click and would
  // reach nothing if Escape had lost the place.
  await lines.first().and(page.locator(':focus')).waitFor();
  assert.match((await texts())[0]!, / May /);

  await press('Enter');
  await edit.locator('.excel-edit-payment').fill('90');
  await edit.locator('.excel-edit-account').fill('Travel');
  await press('Enter');
  await lines.first().and(page.locator(':focus')).waitFor();
  assert.deepEqual(await figures(), ['05/01/2026 A1 -90.00 −90.00']);
  const { description, entity_type, entries } = await read();
  // The row was saved with amount and account changed, so party and full description have to come
  // through untouched.
  assert.deepEqual([description, entity_type], ['May\nFlat 2', 'vendor']);
  // The two lines keep their own texts and the checking line its mark, although both amounts and
  // one account are new.
  assert.deepEqual(
    entries.map((line: any) => [line.account_name, line.debit, line.credit, line.memo, line.is_reconciled]),
    [
      ['Travel', '90.00', '0.00', 'other text', 0],
      ['Checking', '0.00', '90.00', 'own text', 1],
    ],
  );
});

test('an entry that a document without a screen owns is not opened but explained', async () => {
  const [id] = await post([-80, 'Rent', { reference: 'INV-7' }]);
  // The owner is written straight into the database, which makes the entry one of a paycheck
  // without creating any.
  await query("UPDATE transactions SET owner_type = 'paycheck', owner_id = 7 WHERE id = $1", [id]);
  await openRegister('Checking');
  for (const button of ['Edit Transaction', 'Delete Transaction']) {
    await lines.first().getByTitle(button).click();
    // Both buttons give the same text, so the first notice has to go before the second click is
    // judged.
    await noticeAndDrop('This transaction belongs to paycheck INV-7.');
  }
  assert.equal(await lines.count(), 1);
  // The promise isn't awaited here but handed to `assert.rejects`; evaluate passes on the error of
  // the page's function with its message.
  const opened = page.evaluate((id) => (window as any).openTransactionByType('Check', id), id);
  await assert.rejects(opened, /This transaction belongs to paycheck INV-7/);
});

test('balances stay those of all lines under search, filter and order, and the newest answer wins', async () => {
  const ids = await post(
    [1000, 'Sales', { description: 'First', transactionDate: '2026-01-05' }],
    [-300, 'Rent', { description: 'Second', transactionDate: '2026-02-05' }],
    [-50, 'Travel', { description: 'Third', transactionDate: '2026-03-05' }],
  );
  await openRegister('Checking');
  const balances = async () => (await figures()).map((line) => line.split(' ').at(-1));
  assert.deepEqual(await balances(), ['1,000.00', '700.00', '650.00']);

  // The answer to "Sec" arrives after the one to "Third".
  const third = page.waitForResponse(/search=Third&/);
  await page.route('**/api/register-transactions?*search=Sec&*', async (route) => {
    await (await third).finished();
    await route.continue();
  });
  // Both listeners stand before the text is filled in, for the same reason.
  const late = page.waitForResponse(/search=Sec&/);
  const sent = page.waitForRequest(/search=Sec&/);
  const search = page.getByRole('searchbox', { name: 'Search this register' });
  await search.fill('Sec');
  // The request for "Sec" must be out before the text changes; otherwise both texts could end in a
  // single request and there would be no late answer.
  await sent;
  await search.fill('Third');
  await lines.nth(1).waitFor({ state: 'detached' });
  // Only now has the outdated answer arrived in full, and the line of "Third" must still be there.
  await (await late).finished();
  // 650 counts the two lines that the search hides: 1,000 − 300 − 50.
  assert.deepEqual(await figures(), ['03/05/2026  -50.00 650.00']);

  await search.fill('nothing like it');
  await page.getByRole('button', { name: 'Show all lines' }).click();
  await lines.nth(2).waitFor();
  await page.getByLabel('Order', { exact: true }).selectOption('newest');
  // Turning the order round moves the lines but does not recalculate: the balance stays the one by
  // date.
  assert.deepEqual(await balances(), ['650.00', '700.00', '1,000.00']);

  // The second entry credits checking, so its line with a credit is the one shown in this
  // register.
  const line = (await books.get(`/api/transactions/${ids[1]}`)).body.entries.find((line: any) => line.credit > 0).id;
  const status = body.locator(`[data-line-id="${line}"]`).getByRole('button').first();
  // Each click moves the mark one step on. Waiting for the new title keeps the second click from
  // hitting the button before it is redrawn.
  for (const title of ['Pending', 'Reconciled']) {
    await status.click();
    await body.locator(`[data-line-id="${line}"]`).getByTitle(title).waitFor();
  }
  await page.getByLabel('Hide reconciled').check();
  await lines.nth(2).waitFor({ state: 'detached' });
  assert.deepEqual(await balances(), ['650.00', '1,000.00']);
});

test('the menu of a line inserts below it with its date, and deletes it', async () => {
  await post([1000, 'Sales', { transactionDate: '2026-01-05' }], [-300, 'Rent', { transactionDate: '2026-02-05' }]);
  await openRegister('Checking');
  const menu = page.locator('#registerContextMenu');
  const choose = async (row: typeof lines, label: string) => {
    await row.click({ button: 'right' });
    await menu.getByRole('menuitem', { name: label }).click();
  };
  // Clicks near the corner of the row, since its middle may lie on an input field.
  await entryRow.click({ button: 'right', position: { x: 5, y: 5 } });
  assert.equal(await menu.getByRole('menuitem').count(), 2);
  await page.keyboard.press('Escape');
  assert.equal(await menu.isVisible(), false);

  await choose(lines.first(), 'Insert transaction line below');
  // The last class of each row tells its kind, so the list shows the entry row moved from the end
  // to right below the first line.
  assert.deepEqual(
    await body.locator('tr').evaluateAll((rows) => rows.map((row) => row.className.trim().split(' ').at(-1))),
    ['register-account-header-row', 'register-line', 'register-entry-row', 'register-line'],
  );
  assert.equal(await entryRow.locator('.excel-edit-date').inputValue(), '2026-01-05');

  // The last line is the payment of 300; without it checking is back at 1,000.
  await choose(lines.last(), 'Delete this transaction');
  await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
  await lines.nth(1).waitFor({ state: 'detached' });
  assert.deepEqual(await readBalances(books.companyId), { Checking: 1000, Sales: 1000 });
});

test('a long register opens at its newest page and lines, and keeps its place when lines change', async () => {
  // Writes 230 entries in one statement, as posting them singly would be slow. Number 1 falls on 2
  // January and number 230 on 19 August, each with 10 in checking against sales.
  await query(
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date, reference_number)
       SELECT $1, date '2026-01-01' + number, number FROM generate_series(1, 230) number
       RETURNING id, transaction_date
     )
     INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
     SELECT $1, id, transaction_date, line.account_id, line.debit, line.credit
     FROM entry CROSS JOIN (VALUES ($2::integer, 10, 0), ($3::integer, 0, 10)) line (account_id, debit, credit)`,
    [books.companyId, accounts.Checking, accounts.Sales],
  );
  // The insert writes entries only, so the balances of the two accounts are set to their sum, 230
  // × 10 = 2,300.
  await query(`UPDATE accounts SET balance = 2300 WHERE id = ANY ($1)`, [[accounts.Checking, accounts.Sales]]);
  await openRegister('Checking');
  await entryRow.waitFor();
  // A page holds 100 lines, so 230 make three pages. Page 1 is the newest, with numbers 131 to
  // 230.
  assert.equal(await lines.count(), 100);
  assert.equal((await figures()).at(-1), '08/19/2026 230 10.00 2,300.00');
  assert.equal(await lines.last().evaluate((row) => row.getBoundingClientRect().bottom < innerHeight), true);
  assert.equal(await page.locator('#registerPageInfo').innerText(), 'Page 1 of 3');
  assert.equal(await page.getByRole('button', { name: 'Newer lines' }).isDisabled(), true);

  // 20 May lies near the upper end of this page, far from the entry row at the bottom, so the
  // saved line would be out of sight without scrolling.
  await entryRow.locator('.excel-edit-date').fill('2026-05-20');
  await entryRow.locator('.excel-edit-payee').focus();
  await typeRow('', '', '', '', '1', '', 'rent');
  await press('Enter');
  // The line is found by Rent, as the others stand against Sales. `elementFromPoint` gives null
  // outside the window and another element under the table head, so both count as covered.
  const isCovered = await lines.filter({ hasText: 'Rent' }).evaluate((row) => {
    const { left, top } = row.getBoundingClientRect();
    return !row.contains(document.elementFromPoint(left + 5, top + 5));
  });
  assert.equal(isCovered, false, 'a new entry is in sight wherever its date belongs');

  await page.getByRole('button', { name: 'Oldest lines' }).click();
  await page.getByText('Page 3 of 3').waitFor();
  assert.deepEqual((await figures()).slice(0, 1), ['01/02/2026 1 10.00 10.00']);
  assert.equal(await page.getByRole('button', { name: 'Older lines' }).isDisabled(), true);
  await page.getByRole('button', { name: 'Newer lines' }).click();
  await page.getByText('Page 2 of 3').waitFor();

  const scroll = page.locator('#registerScroll');
  await scroll.evaluate((element) => element.scrollTo(0, 1000));
  // Changing the mark redraws the line, and the scroll position must survive that.
  await lines.nth(40).getByTitle('Not reconciled').click();
  await lines.nth(40).getByTitle('Pending').waitFor();
  assert.equal(await scroll.evaluate((element) => element.scrollTop), 1000);

  await page.getByLabel('Order', { exact: true }).selectOption('newest');
  // The order chosen for one register holds for the next one, where the newest line is on top and
  // the place to open at is therefore 0.
  await openRegister('Sales');
  await entryRow.waitFor();
  assert.match((await figures())[0]!, /^08\/19\/2026 230 /);
  assert.equal(await scroll.evaluate((element) => element.scrollTop), 0, 'the newest line is in sight');
});

test('a payee and an account that are not on file yet are created from the row', async () => {
  await openRegister('Checking');
  await page.keyboard.type('Zeta Ltd');
  // The unknown name leaves an offer to create it in the list; ArrowDown and Enter pick that.
  await press('ArrowDown', 'Enter');
  await page.locator('#quickCreateModal').getByRole('button', { name: 'Create' }).click();
  // The focus has to be back in the payee, or the Tabs that follow would start elsewhere.
  await page.waitForFunction(() => document.activeElement?.matches('.excel-edit-payee'));
  await typeRow('', '', '', '', '75', '', 'Tools');
  await press('ArrowDown', 'Enter');
  const form = page.locator('#newAccountModal');
  await form.locator('#accountType').selectOption('Expense');
  await form.getByRole('button', { name: 'Create Account' }).click();
  // Waits until the account field has both the focus and the id of the new account. Enter before
  // that would find no account to post to.
  await page.waitForFunction(() =>
    document.activeElement?.matches('.excel-edit-account[data-account-id]:not([data-account-id=""])'),
  );
  await press('Enter');
  await lines.first().waitFor();
  assert.deepEqual(await readBalances(books.companyId), { Checking: -75, Tools: 75 });
  // The join goes through the party of the entry, so it proves that the entry refers to the new
  // vendor and not merely that one exists.
  const { rows } = await query(
    `SELECT vendor_name FROM vendors JOIN transactions entry ON entry.entity_id = vendors.id AND entity_type = 'vendor'
     WHERE entry.company_id = $1`,
    [books.companyId],
  );
  assert.deepEqual(rows, [{ vendor_name: 'Zeta Ltd' }]);
});

test('a half typed entry moves into the form for transactions, and is asked for before it gets lost', async () => {
  await openRegister('Checking');
  await typeRow('baker', '9', '', 'Order', '', '300', 'sales');
  // Both ways out, the link to the accounts and the change of company, must ask first, and "Keep
  // editing" must leave the row as it was.
  await page.locator('#registerContent').getByRole('link', { name: 'Chart of Accounts' }).click();
  await page.getByRole('button', { name: 'Keep editing' }).click();
  await page.getByRole('button', { name: 'Switch company' }).click();
  await page.locator('.company-item').first().click();
  await page.getByRole('button', { name: 'Keep editing' }).click();
  await page.keyboard.press('Escape');
  await entryRow.getByRole('button', { name: 'Advanced (Multi-account)' }).click();
  const form = page.locator('#enhancedTransactionModal');
  // The form has to open with both sides filled from the row: 300 into checking and 300 out of
  // sales.
  await form.getByText('Transaction Balanced ✓').waitFor();
  await form.getByRole('button', { name: 'Save Transaction' }).click();
  await lines.first().waitFor();
  assert.deepEqual(await readBalances(books.companyId), { Checking: 300, Sales: 300 });
  assert.match((await texts())[0]!, /Baker 9 .*Order/);
});

test('the register is printed with all lines that its filters leave', async () => {
  await post(
    [1000, 'Sales', { description: 'Sale', transactionDate: '2025-12-31' }],
    [-300.5, 'Rent', { description: 'Office', transactionDate: '2026-01-05' }],
    [20, 'Sales', { description: 'Tip', transactionDate: '2026-01-06' }],
  );
  await openRegister('Checking');
  await page.getByLabel('From').fill('2026-01-01');
  await lines.nth(2).waitFor({ state: 'detached' });
  // The popup is awaited together with the click, since it could open before a wait that starts
  // afterwards.
  const [paper] = await Promise.all([
    page.waitForEvent('popup'),
    page.getByRole('button', { name: 'Print', exact: true }).click(),
  ]);
  await paper.locator('tfoot').waitFor();
  // The sale of 2025 lies before the range and is printed as opening balance: 1,000 − 300.50 + 20
  // = 719.50. The last row adds up decreases and increases of the printed lines only.
  assert.deepEqual(await paper.locator('tr').allInnerTexts(), [
    'Date\tNum\tType\tPayee\tMemo\tDecrease\tIncrease\tBalance',
    'Opening balance\t\t\t$1,000.00',
    '01/05/2026\t\tGeneral Journal\t\tOffice\t$300.50\t\t$699.50',
    '01/06/2026\t\tGeneral Journal\t\tTip\t\t$20.00\t$719.50',
    'Total\t$300.50\t$20.00\t$719.50',
  ]);
  await paper.close();
});

test('the dates chosen last are those of the next register too', async () => {
  // The line lies in 2019, so "this-year" hides it in both registers.
  await post([10, 'Sales', { transactionDate: '2019-05-05', description: 'Tip' }]);
  await openRegister('Checking');
  assert.equal(await lines.count(), 1);
  await page.getByLabel('Dates').selectOption('this-year');
  await page.getByText('No line matches these filters.').waitFor();
  await openRegister('Sales');
  await entryRow.waitFor();
  assert.equal(await page.getByLabel('Dates').inputValue(), 'this-year');
  assert.equal(await lines.count(), 0);
  // The entry is saved, but its date falls outside the chosen range, so a hint has to stand in for
  // the line that doesn't appear.
  await entryRow.locator('.excel-edit-date').fill('2019-05-06');
  await entryRow.locator('.excel-edit-payee').focus();
  await typeRow('', '', '', '', '5', '', 'Checking');
  await press('Enter');
  const hint = 'Saved. The entry is on another page, or hidden by the filters.';
  await noticeAndDrop(hint);

  await page.getByRole('searchbox', { name: 'Search this register' }).fill('Tip');
  await page.getByLabel('Dates').selectOption('all');
  await lines.first().press('Enter');
  // With the memo changed to "Gift" the line no longer matches the search for "Tip", so a
  // correction can hide a line as well and must give the same hint.
  await body.locator('tr:not(.register-entry-row) .excel-edit-memo').fill('Gift');
  await press('Enter');
  await notice(hint);
});

test('a viewer reads the register and is offered nothing to write', async () => {
  await post([10, 'Sales']);
  await signIn(await books.addMember('viewer'));
  await page.locator('#accountTreeContainer tr').first().waitFor();
  await openRegister('Checking');
  await lines.first().waitFor();
  assert.equal(await entryRow.count(), 0);
  // `getByRole` passes over hidden elements, so a button that is merely hidden from viewers, such
  // as "New entry", does not count.
  assert.equal(
    await page
      .locator('#registerContent')
      .getByRole('button', { name: /New entry|Edit|Delete|Copy/ })
      .count(),
    0,
  );
});
