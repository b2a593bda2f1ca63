/*
 * Drives the check screens in a real browser against a test server, and compares what they show
 * with what the books hold afterwards. The tests share one owner and one page, but each creates
 * its own company, so balances and check numbers start afresh. Data is prepared through the API,
 * then entered or changed by keyboard and mouse, and read back through balances, the print queue
 * or the screen. Printed sheets are turned into a PDF and measured in inches. The last test leaves
 * the shared page dark, phone-sized and with a faked desktop bridge, so a test added after it
 * would inherit that.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { Page } from 'playwright-core';
import { type AccountName, openBooks, readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { DEFAULT_CHECK_POSITIONS } from '../common/print-settings.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;
// The dialog of the browser would wait for somebody.
await page.context().addInitScript('window.print = () => {}');

const dialog = (id: string) => page.locator(`#${id}`);
/**
 * Waits until the dialog is visible and no longer marked busy, so that typing doesn't start while
 * it is still loading.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
/**
 * The exact name matters: Save would otherwise also match Save and New or Save and Print.
 */
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

interface PlacedText {
  text: string;
  /** Inches from the left and from the top of the sheet to the text's box. */
  left: number;
  top: number;
}

/** Where the words of each sheet stand, as a printer would put them there. */
async function readPrint(paper: Page): Promise<PlacedText[][]> {
  // The browser makes no PDF of a window that a page has opened.
  const copy = await page.context().newPage();
  // The copy belongs to the same context, so the print function is silenced there too.
  await copy.setContent(await paper.content());
  // The sheet size comes from the page's own styles rather than from the default paper. The bytes
  // are copied because pdf.js wants a plain Uint8Array, not a Node Buffer.
  const task = getDocument({ data: new Uint8Array(await copy.pdf({ preferCSSPageSize: true })), verbosity: 0 });
  await copy.close();
  const printed = await task.promise;
  const sheets = await Promise.all(
    Array.from({ length: printed.numPages }, async (_, index) => {
      // PDF pages count from 1, the array from 0.
      const sheet = await printed.getPage(index + 1);
      const { items, styles } = await sheet.getTextContent();
      const [, , , height] = sheet.view as [number, number, number, number];
      return items.flatMap((item) => {
        // The items also include marks without text, and blanks, which have no place worth
        // comparing.
        if (!('str' in item) || !item.str.trim()) return [];
        // For upright text the fourth number is the font size, and the last two are the start of
        // the baseline in points, measured from the bottom left corner.
        const [, , , size, x, baseline] = item.transform as [number, number, number, number, number, number];
        // Both are fractions of the font size, with descent negative. For 0.9 and -0.2 at size 12,
        // the baseline lies (1 + 0.9 - 0.2) / 2 × 12 = 10.2 points below the top of the line.
        const { ascent, descent } = styles[item.fontName]!;
        // The lines are as high as the letters are large, so what is above and below the font's box is cut evenly.
        const toBaseline = ((1 + ascent + descent) / 2) * size;
        // PDF measures upwards, so the height is turned round, and 72 points make an inch. On a
        // sheet 792 points high, a baseline at 700 with 10.2 above it gives a top of 81.8 / 72,
        // about 1.14 inches.
        return [{ text: item.str.trim(), left: x / 72, top: (height - baseline - toBaseline) / 72 }];
      });
    }),
  );
  await task.destroy();
  return sheets;
}

/** Answers the question about the slot, and hands over the window that would be printed. */
async function printFrom(slot: 'Top' | 'Middle' | 'Bottom'): Promise<Page> {
  // The wait for the window must begin before the click, or a window that opens quickly would be
  // missed.
  const [paper] = await Promise.all([page.waitForEvent('popup'), press(slot)]);
  await paper.locator('.check-page').first().waitFor();
  return paper;
}

test('checks are written by keyboard, printed onto a used sheet, and numbered once they came out right', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  await books.post('/api/vendors', { vendor_name: 'Harbour Supply', address: '18 Commercial Wharf', city: 'Portland' });
  // The three slots and the margin of 0.25 inches return below, where the place of a printed check
  // is calculated.
  await books.put('/api/check-print-settings', { checks_per_page: 3, top_margin: 0.25, print_payee_address: true });
  await signIn(books);

  // Whoever types at once is ahead of the names.
  const names = Promise.withResolvers<void>();
  // Holds back a single request for vendors until the promise is resolved, so the letters are
  // typed before any name can be offered.
  await page.route('**/api/vendors?*', (route) => names.promise.then(() => route.continue()), { times: 1 });
  await press('New');
  await page.locator('#quickActionMenu').getByText('Check', { exact: true }).click();
  await opened('writeCheckModal');
  // Nothing is clicked first: this also proves that the payee has the focus when the form opens.
  await keyboard.type('harb');
  names.resolve();
  await page.getByRole('option', { name: 'Harbour Supply' }).waitFor();
  await keyboard.press('Enter');
  assert.match(await page.locator('#checkPayeeAddress').inputValue(), /^18 Commercial Wharf\nPortland$/);
  await page.getByRole('combobox', { name: 'Paid from' }).fill('Checking');
  await keyboard.press('Enter');
  await page.waitForFunction(() => (document.getElementById('checkNumber') as HTMLInputElement).value === '1001');
  await page.getByLabel('Print Later').check();
  // The field takes a sum and works it out when it is left: 100+25 becomes 125.
  await page.locator('#checkAmount').fill('100+25');
  await keyboard.press('Tab');
  assert.equal(await page.locator('#checkAmountWords').innerText(), 'One Hundred Twenty Five dollars and 00/100');
  // The only line follows the amount until it gets one of its own; the next one offers the rest.
  const line = (index: number) => page.locator('.check-split-row').nth(index);
  assert.equal(await line(0).locator('.check-split-amount').inputValue(), '125.00');
  await line(0).getByRole('combobox').fill('Rent');
  await keyboard.press('Enter');
  // Once this line has its own amount, the next one is offered what is left, 125 - 100 = 25.
  await line(0).locator('.check-split-amount').fill('100');
  await line(0).locator('.check-split-memo').fill('March');
  await keyboard.press('Tab');
  assert.equal(await line(1).locator('.check-split-amount').inputValue(), '25.00');
  await screenshot('check-form');
  // Tab has moved on to the account of the second line, so these keys choose it without a click.
  await keyboard.type('travel');
  await keyboard.press('Enter');
  await press('Save and New');
  await notice('Check saved. It waits to be printed.');
  await opened('writeCheckModal');
  assert.equal(await page.locator('#checkAmount').inputValue(), '');
  // The list of payees closes first.
  for (const _ of [1, 2]) await keyboard.press('Escape');
  // Debits count as positive and credits as negative, so the bank's -125 balances the two lines.
  assert.deepEqual(await readBalances(books.companyId), { Checking: -125, Rent: 100, Travel: 25 });

  // These five join the check written above, which makes the queue of six.
  for (const [index, payee] of ['Ada', 'Ben', 'Cleo', 'Dan', 'Eve'].entries())
    await books.post('/api/transactions', {
      transactionDate: '2030-01-01',
      transactionType: 'Check',
      description: `For ${payee}`,
      printLater: true,
      payeeAddress: `${index + 1} Elm St\nReno`,
      entries: [
        { accountId: accounts.Rent, debitAmount: 10.5, creditAmount: 0, entityName: payee },
        { accountId: accounts.Checking, debitAmount: 0, creditAmount: 10.5, entityName: payee },
      ],
    });
  await press('New');
  await page.locator('#quickActionMenu').getByText('Print checks', { exact: true }).click();
  await opened('checksToPrintModal');
  await page.getByText('6 checks queued').waitFor();
  // Somebody else has taken a number meanwhile.
  await books.post('/api/transactions', {
    transactionDate: '2030-01-01',
    transactionType: 'Check',
    reference: '6999',
    entries: [
      { accountId: accounts.Rent, debitAmount: 1, creditAmount: 0 },
      { accountId: accounts.Checking, debitAmount: 0, creditAmount: 1 },
    ],
  });
  // Six numbers from 6997 reach 7002 and so run over 6999, which was taken after the dialog had
  // opened.
  await page.locator('#ctpStartingCheck').fill('6997');
  // The first claim never reaches the server; the route then expires, and the second press gets a
  // real answer.
  await page.route('**/claim-numbers', (route) => route.abort(), { times: 1 });
  await dialog('checksToPrintModal').getByRole('button', { name: 'Print', exact: true }).click();
  await notice('so nothing was saved');
  await dialog('checksToPrintModal').getByRole('button', { name: 'Print', exact: true }).click();
  await page.getByText('Check number 6999 of this account is in your books already.').waitFor();
  await screenshot('check-number-taken');
  await dialog('confirmModal').getByRole('button', { name: 'Take another' }).click();
  // The run crosses from 99 to 100 on purpose: the prefix and the four digits must survive, so the
  // sixth check is CHK0104.
  await page.locator('#ctpStartingCheck').fill('CHK0099');
  await screenshot('checks-to-print');
  // Used for both print runs. As it waits for CHK0104 each time, the second run also proves that
  // the cancelled one used up no numbers.
  const beginPrint = async () => {
    await dialog('checksToPrintModal').getByRole('button', { name: 'Print', exact: true }).click();
    await dialog('confirmModal').getByText('• CHK0104').waitFor();
    await dialog('confirmModal').getByRole('button', { name: 'OK' }).click();
    return printFrom('Middle');
  };
  const paper = await beginPrint();
  const sheets = await readPrint(paper);
  await paper.screenshot({ path: 'dist/screenshots/check-print.png', fullPage: true });
  // Each check has one text that begins with a dollar sign. Starting in the middle slot leaves two
  // places on the first sheet, then come three, then the last one.
  assert.deepEqual(
    sheets.map((sheet) => sheet.filter(({ text }) => /^\$/.test(text)).length),
    [2, 3, 1],
  );
  // The second check lies at the bottom of the first sheet.
  const slotTop = 0.25 + 2 * 3.5;
  // The third slot begins at 0.25 + 2 × 3.5 = 7.25 inches. Only the beginnings of the texts are
  // given, because a PDF may split a line into several pieces.
  const expected = {
    date: '1/1/2030',
    payee: 'Ada',
    // The name leads the address.
    payee_address: 'Ada',
    amount_numeric: '$10.50',
    amount_words: 'Ten',
    memo: 'For',
  } as const;
  for (const [name, text] of Object.entries(expected)) {
    const { x, y } = DEFAULT_CHECK_POSITIONS[name as keyof typeof expected];
    // The positions are inches within a slot, so the slot's top is added. A fiftieth of an inch is
    // allowed for rounding.
    const isNear = ({ left, top }: PlacedText) => Math.abs(left - x) < 0.02 && Math.abs(top - slotTop - y) < 0.02;
    const found = sheets[0]!.filter((placed) => placed.text.startsWith(text));
    // The same words may stand in several places, as Ada does for payee and address, so one match
    // near the expected spot is enough.
    assert.ok(found.some(isNear), `${name} at ${x}, ${slotTop + y}: ${JSON.stringify(found)}`);
  }

  const finish = async (sheet: Page, answer: 'OK' | 'Cancel') => {
    // The window closes at once.
    await sheet.evaluate(() => void setTimeout(() => dispatchEvent(new Event('afterprint'))));
    await dialog('confirmModal').getByText('Did your 6 checks print correctly?').waitFor();
    await dialog('confirmModal').getByRole('button', { name: answer }).click();
  };
  await finish(paper, 'Cancel');
  await notice('Checks left in the print queue');
  // Cancelling must leave every check in the queue, on the server as well as on the screen.
  assert.equal((await books.get('/api/checks/print-queue')).body.checks.length, 6);
  await finish(await beginPrint(), 'OK');
  await notice('Assigned 6 check numbers and marked as printed.');
  await page.getByText('No checks queued for printing.').waitFor();
  await keyboard.press('Escape');

  // Each account goes on with its own numbers.
  for (const from of ['Checking', 'Savings'] as const)
    await books.post('/api/transactions', {
      transactionDate: '2030-01-02',
      transactionType: 'Check',
      printLater: true,
      entries: [
        { accountId: accounts.Rent, debitAmount: 20, creditAmount: 0, entityName: `From ${from}` },
        { accountId: accounts[from], debitAmount: 0, creditAmount: 20, entityName: `From ${from}` },
      ],
    });
  await page.evaluate(() => (window as any).openChecksToPrintQueue());
  await page.getByText('2 checks queued, printed for one bank account at a time').waitFor();
  // The value is handed over as an argument because the function runs in the browser and can't see
  // variables of the test.
  const number = (value: string) =>
    page.waitForFunction(
      (value) => (document.getElementById('ctpStartingCheck') as HTMLInputElement).value === value,
      value,
    );
  // Checking goes on after the plain number 6999, not after the CHK numbers, although those were
  // assigned later.
  await number('7000');
  await page.getByLabel('Check to From Savings').check();
  await number('1001');
  // Choosing a check of Savings drops the one of Checking, since a run draws on one bank account.
  assert.equal(await page.getByLabel('Check to From Checking').isChecked(), false);
  await keyboard.press('Escape');

  await page.evaluate((id) => (window as any).openAccountRegister(id, 'Checking'), accounts.Checking as number);
  for (const number of ['CHK0099', 'CHK0104']) await page.getByText(number).first().waitFor();
  await screenshot('register-with-checks');
});

test('a taxed check opens again as it was posted, and changes without being taxed twice', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const components = [{ name: 'HST', rate: 13 }];
  const { body: code } = await books.post('/api/tax-codes', { code: 'HST', name: 'HST', components });
  // The answer is the message of the assertion, so a refused tax code shows its reason.
  assert.ok(code.id, JSON.stringify(code));
  await signIn(books, '/?view=transactions');
  await page.getByRole('button', { name: 'New', exact: true }).waitFor();
  await page.evaluate(() => (window as any).openWriteCheckModal());
  await keyboard.type('Lee');
  await page.getByRole('combobox', { name: 'Paid from' }).fill('Checking');
  await keyboard.press('Enter');
  // Adds a line through the page's own function instead of the picker. The values travel as an
  // argument, since the callback runs in the browser.
  const add = (account: AccountName, amount: string) =>
    page.evaluate(([id, cents]) => (window as any).addCheckSplitLine(id, cents, ''), [
      accounts[account],
      amount,
    ] as const);
  await add('Rent', '40');
  await add('Travel', '60');
  // The first line is the empty one that the form opened with; the added ones stand behind it.
  // Forcing skips Playwright's checks that the button is visible and can be reached.
  await page.locator('.check-split-remove').first().click({ force: true });
  await page.locator('#checkTaxCode').selectOption(String(code.id));
  // No total was typed: it comes from the lines, 40 + 60 = 100, plus 13% tax.
  assert.deepEqual(
    [await page.locator('#checkAmount').inputValue(), await page.locator('#checkTaxSummary').innerText()],
    ['113.00', 'Base $100.00 + HST 13% $13.00 = $113.00'],
  );
  await screenshot('check-form-taxed');
  const [paper] = await Promise.all([page.waitForEvent('popup'), press('Save and Print')]);
  await paper.getByText('One Hundred Thirteen dollars and 00/100').waitFor();
  assert.match(await paper.title(), /#1001$/);
  await paper.close();
  // The tax is posted as an amount of its own, so Rent and Travel keep their net 40 and 60, and
  // 113 leaves the bank.
  const { 'Sales Tax Expense': tax, ...others } = await readBalances(books.companyId);
  assert.deepEqual([tax, others], [13, { Checking: -113, Rent: 40, Travel: 60 }]);

  await page.getByRole('row', { name: /Lee/ }).first().dblclick();
  await opened('writeCheckModal');
  // The tax comes back as a third line and the tax code is empty. Were the code still selected,
  // saving again would add tax to the tax.
  assert.deepEqual(
    [
      await page.locator('#checkPayeeName').inputValue(),
      await page.locator('.check-split-row').count(),
      await page.locator('#checkTaxCode').inputValue(),
      await page.locator('#checkNumber').inputValue(),
    ],
    ['Lee', 3, '', '1001'],
  );
  // The lines stand as they were written, not by amount.
  assert.equal(await page.locator('.check-split-amount').first().inputValue(), '40.00');
  // The lines now make 50 + 60 + 13 = 123 against an amount of 113, so saving must be refused and
  // the amount marked invalid.
  await page.locator('.check-split-amount').first().fill('50');
  await press('Save');
  await page.waitForFunction(() => !(document.getElementById('checkAmount') as HTMLInputElement).validity.valid);
  await page.locator('#checkAmount').fill('123');
  await press('Save');
  await dialog('writeCheckModal').waitFor({ state: 'hidden' });
  // The change replaces the first posting; if it were added to it, the balance would be -236.
  assert.equal((await readBalances(books.companyId)).Checking, -123);

  await page.evaluate(() => (window as any).showContent('settings', 'check-printing'));
  await page.getByRole('button', { name: 'Save Settings' }).waitFor();
  await page.locator('#checkFontSize').fill('30');
  await press('Save Settings');
  await notice('Check print settings saved!');
  // A size of 30 is above what is allowed, and the form shows the 24 that was kept.
  await page.waitForFunction(() => (document.getElementById('checkFontSize') as HTMLInputElement).value === '24');
  await screenshot('check-settings');
});

test('names that are not on file lead to their transactions; the screens fit a phone, and the dark', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  // The long name and the amount in the millions strain the layout in the screenshots that follow.
  const longName = 'The Worshipful Company of Harbour Pilots and Lighthouse Keepers of Greater Portland';
  // The names stand only on the entries and no vendor is created, which is what makes them other
  // payees.
  for (const [payee, amount] of [
    ['Lee', 20],
    [longName, 1_234_567.89],
  ] as const)
    await books.post('/api/transactions', {
      transactionDate: '2026-03-04',
      transactionType: 'Check',
      description: 'Pilotage',
      printLater: true,
      entries: [
        { accountId: accounts.Rent, debitAmount: amount, creditAmount: 0, entityName: payee },
        { accountId: accounts.Checking, debitAmount: 0, creditAmount: amount, entityName: payee },
      ],
    });
  await signIn(books, '/?view=transactions');
  await press('Other payees');
  await opened('otherPayeesModal');
  // The letters are found in the middle of the name, not just at its start.
  await page.getByLabel('Search names').fill('harb');
  await screenshot('other-payees');
  await press(longName);
  // One row left means the list was narrowed to this payee; the check to Lee is gone from it.
  await page.waitForFunction(() => document.querySelectorAll('#transactionsTableBody tr[data-id]').length === 1);

  // The theme is set on the root element, and the steps below go on without reloading, so it holds
  // for the remaining screenshots.
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await page.getByRole('row', { name: /Harbour Pilots/ }).dblclick();
  await opened('writeCheckModal');
  assert.equal(await page.locator('#checkPayeeName').inputValue(), longName);
  await page.locator('#checkMemo').focus();
  await screenshot('check-form-dark');
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('check-form-phone');
  await page.locator('.check-options').scrollIntoViewIfNeeded();
  await screenshot('check-form-phone-end');
  await keyboard.press('Escape');
  await page.evaluate(() => (window as any).openChecksToPrintQueue());
  await page.getByText('2 checks queued').waitFor();
  await screenshot('checks-to-print-phone');
  await keyboard.press('Escape');
  await page.evaluate(() => (window as any).showContent('settings', 'check-printing'));
  await page.locator('#checkFontSize').waitFor();
  await page.getByText('Sheet Format').scrollIntoViewIfNeeded();
  await screenshot('check-settings-phone');

  // The desktop program has a printer for checks, until that is switched off.
  await page.evaluate(() => {
    // Inside this callback, page is the window of the browser, not the Playwright page outside.
    const page = window as any;
    const printers = [{ name: 'tray-2', displayName: 'Check tray', isDefault: false }];
    page.jobs = [];
    page.desktopBridge = {
      getPrinters: async () => ({ success: true, printers }),
      // Pushing returns the new length, so the first job gives 1 < 2 and succeeds, while the
      // second gives 2 < 2 and fails.
      silentPrint: async (job: { html: string }) => ({ success: page.jobs.push(job) < 2 }),
    };
    // The settings are drawn again because the bridge wasn't there when they were first shown.
    return page.showContent('settings', 'check-printing');
  });
  await page.getByLabel('Printer for checks').selectOption({ label: 'Check tray' });
  await press('Save printers');
  await notice('Printer routing saved');
  // A window can't be handed out of the browser, so only whether there was one is returned. False
  // means the check went to the printer silently.
  const print = () =>
    page.evaluate(async () => {
      const check = { date: '2026-03-04', payee: 'Ada', amount: 5, checkNumber: '9' };
      return (await (window as any).buildCheckPrintWindow(check)) !== null;
    });
  assert.equal(await print(), false);
  // The second job fails by design, and the check must then open in a window, with a notice that
  // names the printer.
  const [fallback, isInWindow] = await Promise.all([page.waitForEvent('popup'), print()]);
  await notice('Could not print to "tray-2"');
  assert.ok(isInWindow && (await fallback.title()).endsWith('#9'));
  const jobs = await page.evaluate(() => (window as any).jobs);
  // Both attempts reached the chosen printer, the failed one included, and each carried the check
  // itself.
  assert.deepEqual(
    jobs.map(({ deviceName, silent, html }: any) => [deviceName, silent, html.includes('Ada')]),
    [1, 2].map(() => ['tray-2', true, true]),
  );
});
