/*
 * Drives the general journal form in a browser and checks both what the page shows and what
 * reaches the books. One server, owner and page serve all tests, while each test gets a new
 * company, is signed in to it and starts with an empty form open. Some tests work with keys and
 * clicks; others fill the lines by script and call the functions that the form publishes on the
 * window. A test therefore has to leave the page in a state from which the next sign-in can start.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();
const { keyboard } = page;

const text = (id: string) => page.locator(`#${id}`).innerText();
const message = () => text('journalMessage');
/**
 * Lines count from 1, as in the form's own messages, while nth counts from 0.
 */
const line = (number: number) => page.locator('.journal-line').nth(number - 1);
/**
 * The page function takes a single argument, so name and arguments travel as one pair. A promise
 * from the called function is awaited, which is how a test gets the true or false of a save.
 */
const call = (name: string, ...args: unknown[]) =>
  page.evaluate(([name, args]) => (window as any)[name](...args), [name, args] as const);

let books: CompanySession;
let accounts: Record<string, number>;

beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await call('openGeneralJournalModal');
});

type Line = [account: string, debit: string, credit: string, memo?: string];

/** Fills the lines as other screens and the assistant do: by their classes, without a key. */
async function fillLines(lines: Line[]): Promise<void> {
  // An account name that is not in the books, such as the empty one, turns into '' and leaves the
  // line without an account.
  const filled = lines.map(([account, ...rest]) => [String(accounts[account] ?? ''), ...rest]);
  await page.evaluate((lines) => {
    const page = window as any;
    const container = document.getElementById('journalEntriesContainer')!;
    container.replaceChildren();
    // The lines were just taken out of the container behind the table's back, so its count is set
    // back through the published property.
    page.journalLineCount = 0;
    for (const [account, debit, credit, memo = ''] of lines) {
      page.addJournalLine();
      const field = (name: string) => container.lastElementChild!.querySelector<HTMLInputElement>(`.journal-${name}`)!;
      field('account').value = account!;
      field('debit').value = debit!;
      field('credit').value = credit!;
      field('memo').value = memo;
    }
    // Values set by script fire no input event, so the totals have to be asked for.
    page.updateJournalTotals();
  }, filled);
}

test('twelve lines are written, balanced and saved without the mouse', async () => {
  const type = async (...texts: string[]) => {
    for (const text of texts) {
      await keyboard.type(text);
      await keyboard.press('Tab');
    }
  };
  await keyboard.type('03152026');
  await type('', 'JE-7', 'Month end', '');
  // Four Tabs take a line from account to debit, credit and memo and on to the next account. The
  // sum is worked out when its field is left, so '100+3' counts as 103.
  for (let number = 1; number <= 11; number++)
    await type(number % 2 ? 'rent' : 'trav', `100+${number}`, '', `Share ${number}`);
  await type('check');
  assert.equal(await text('journalBalanceStatus'), '✓ Balanced', 'the last line offered what was missing');
  await keyboard.press('Enter');
  await notice('Journal entry saved');
  assert.deepEqual(await readBalances(books.companyId), { Checking: -1166, Rent: 636, Travel: 530 });
});

test('a fresh line offers the missing amount until the user decides otherwise', async () => {
  await fillLines([
    ['Rent', '100.00', ''],
    ['Checking', '', '40.00'],
    ['', '', ''],
  ]);
  const amounts = async (number: number) => [
    await line(number).locator('.journal-debit').inputValue(),
    await line(number).locator('.journal-credit').inputValue(),
    await line(number).locator('[data-auto-balance]').count(),
  ];
  await line(3).locator('.journal-debit').focus();
  // Debits of 100 against credits of 40 leave 60 missing on the credit side. The offer lands there
  // although the debit field has the focus.
  assert.deepEqual(await amounts(3), ['', '60.00', 1]);
  await page.locator('#journalReference').focus();
  assert.deepEqual(await amounts(3), ['', '', 0], 'withdrawn when the line is left without an account');
  await line(3).locator('.journal-debit').focus();
  await keyboard.type('25');
  assert.deepEqual(await amounts(3), ['25', '', 0], 'an amount of the user takes its place');
  assert.equal(await page.locator('.journal-line').count(), 4, 'one line waits below');
  await line(4).locator('.journal-credit').focus();
  await keyboard.press('Tab');
  await page.locator('#journalReference').focus();
  // Debits are now 100 + 25 = 125 against credits of 40, hence 85.00. The count of 0 shows that
  // the amount has lost its mark as a suggestion and so outlives the change of focus.
  assert.deepEqual(await amounts(4), ['', '85.00', 0], 'going on from the amount accepts it');
  assert.equal(await text('journalBalanceStatus'), '✓ Balanced');
});

test('a missing account is added from the line, and one account is copied to all empty lines', async () => {
  await line(1).getByRole('combobox').click();
  await keyboard.type('Bee keeping');
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  await page.locator('#newAccountModal:not([aria-busy])').waitFor();
  assert.equal(await page.locator('#accountName').inputValue(), 'Bee keeping');
  await page.locator('#accountType').selectOption('Expense');
  await page.getByRole('button', { name: 'Create Account' }).click();
  // The new account reaches the line some time after the button is pressed, and copying it before
  // that would find nothing to copy.
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('.journal-line .cs-combo')!.value !== '');
  await line(2).getByTitle('Copy this account to all empty lines').click();
  await notice('Select an account first');
  await line(1).getByTitle('Copy this account to all empty lines').click();
  await notice('Copied account to 1 empty line(s)');
  const chosen = () =>
    page
      .locator('.journal-line .cs-combo')
      .evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value));
  assert.deepEqual(await chosen(), ['Bee keeping', 'Bee keeping']);
  await line(2).getByTitle('Remove line').click();
  assert.equal(await page.locator('.journal-line').count(), 1);
});

test('a stored entry is changed or deleted, and what was typed is never dropped unasked', async () => {
  // The landlord is a bare name without an id, and the form's lines have no field for it. The
  // comparison after the edit shows that it survives all the same.
  const { body } = await books.post('/api/transactions', {
    transactionDate: '2026-01-10',
    entries: [
      { accountId: accounts.Rent, debitAmount: 70, entityName: 'The landlord' },
      { accountId: accounts.Checking, creditAmount: 70 },
    ],
  });
  const { body: stored } = await books.get(`/api/transactions/${body.id}`);
  await call('openGeneralJournalModal', stored);
  await line(2).locator('.journal-debit').focus();
  for (const field of ['debit', 'credit', 'memo']) {
    assert.equal(
      await line(2)
        .locator(`.journal-${field}`)
        .evaluate((element) => element === document.activeElement),
      true,
    );
    await keyboard.press('Tab');
  }
  // The stored entry has two lines, so the third one reached here is a fresh line that the form
  // put below them.
  assert.equal(
    await line(3)
      .getByRole('combobox')
      .evaluate((element) => element === document.activeElement),
    true,
  );
  // True means that the modal closed without a question. Walking through the fields and onto the
  // fresh line must not count as an edit.
  assert.equal(await call('closeModal', 'generalJournalModal'), true, 'looking at an entry is no change');

  await call('openGeneralJournalModal', stored);
  await page.locator('#journalDescription').fill('January');
  // Not awaited, because the call waits for the answer to its question, which is given in the next
  // step.
  void call('openGeneralJournalModal');
  await page.getByRole('button', { name: 'Keep editing' }).click();
  assert.equal(await page.locator('#journalDescription').inputValue(), 'January');
  await keyboard.press('Control+Enter');
  await notice('Journal entry updated');
  const { body: changed } = await books.get(`/api/transactions/${body.id}`);
  // The save itself moves updated_at, so it is blanked on both sides. Everything else, line ids
  // included, has to come back as it was.
  assert.deepEqual({ ...changed, updated_at: null }, { ...stored, description: 'January', updated_at: null });

  await call('openGeneralJournalModal', changed);
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByRole('dialog', { name: 'Delete transaction' }).getByRole('button', { name: 'Delete' }).click();
  await notice('Transaction deleted successfully!');
  await page.locator('#generalJournalModal').waitFor({ state: 'hidden' });
  assert.deepEqual(await readBalances(books.companyId), {});
});

test('an amount field works out sums and keeps what it cannot use', async () => {
  // Each pair is what is typed and what the field holds after it is left. A plain number loses its
  // commas, dollar sign and spaces but keeps its decimals; a sum is written anew, so 10/3 gives
  // 333 cents and '3.33'. A result below 0, such as 5-10, leaves the typed text in place, and so
  // does text that can't be read.
  const cases = [
    ['1,250.00', '1250.00'],
    ['$ 75', '75'],
    ['1250.00', '1250.00'],
    ['10/3', '3.33'],
    ['(100+50)*2', '300'],
    ['5 - 5', '0'],
    ['5-10', '5-10'],
    ['5/0', '5/0'],
    ['2(3)', '2(3)'],
    ['50%', '50%'],
  ] as const;
  const debit = line(1).locator('.journal-debit');
  for (const [typed, left] of cases) {
    await debit.fill(typed);
    await debit.blur();
    assert.equal(await debit.inputValue(), left, typed);
  }
});

test('whatever would get lost stops the save and is named', async () => {
  const rent: Line = ['Rent', '100', ''];
  // The first four cases would pass a check of the totals alone: 100 + 5 in debits equals 105 in
  // credits, and 100 - 100 equals 0. They show that the lines are looked at before the balance is.
  const cases: [lines: Line[], sentence: string][] = [
    [[rent, ['', '', '100']], 'Line 2 has an amount but no account. Choose an account for it.'],
    [[rent, ['Sales', '5', '105']], 'Line 2 has both a debit and a credit. Use a line for each.'],
    [[rent, ['Sales', '-100', '']], 'Line 2 has an amount below 0. Enter it on the other side, without the minus.'],
    [
      [rent, ['Sales', '', '100'], ['', '', '', 'Ask Ada']],
      'Line 3 has a text but no amount. Enter an amount, or clear the line.',
    ],
    [[rent, ['Sales', '', '99.99']], 'Transaction not balanced. Debits: $100.00, Credits: $99.99'],
    [[['Rent', '', '']], 'Transaction must have at least 2 entries'],
  ];
  for (const [lines, sentence] of cases) {
    await fillLines(lines);
    assert.equal(await call('saveJournalEntry'), false);
    assert.equal(await message(), sentence);
  }
  await fillLines([rent, ['Sales', '', '100 or so']]);
  assert.equal(await call('saveJournalEntry'), false);
  await notice('"100 or so" can\'t be read as an amount. Nothing was saved.');
  // None of the refused saves above may have posted a part of its lines.
  assert.deepEqual(await readBalances(books.companyId), {});

  // The sum is set by script and its field is never left, so the save has to work out 1000 / 10 =
  // 100 by itself. The Travel line has an account but neither amount nor text and is passed over.
  await fillLines([rent, ['Sales', '', '$1,000.00 / 10'], ['Travel', '', '']]);
  assert.equal(await call('saveJournalEntry'), true);
  assert.deepEqual(await readBalances(books.companyId), { Sales: 100, Rent: 100 });
});
