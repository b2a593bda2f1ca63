/*
 * Drives the practice workspace in a browser against a test server, the way an accountant would
 * click through it. Server, accountant and page are made once at the top and shared, so the tests
 * must run in order: the second has no sign-in of its own and goes on in the page the first left
 * open. Success is mostly read from the notices and drawn sections, and for the applied template
 * from the balances in the books. Screenshots are taken along the way.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';

const accountant = await (await startTestServer()).register();
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

/**
 * The name must match in full; otherwise 'Save' would also match 'Save Note', and a click on more
 * than one match fails.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Goes through the list at the side. The text is matched as a part and without regard to case, so
 * a title given here has to fit one entry only.
 */
const section = (title: string) => page.locator('.accountant-tab', { hasText: title }).click();
/**
 * Waits until the element is there and no longer marked busy, so that the next step does not fill
 * a form that is still loading.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

test('a Monday: one accrual for several clients, a note, a task, and the entries of a bookkeeper', async () => {
  // These names are used again below as option labels, in the expected notices and in a button's
  // name.
  const names = ['Harbour Hotel and Conference Center of the Northern Islands', 'Birch Bakery', 'Cedar Cycles'];
  const clients = [];
  for (const name of names) {
    const books = await accountant.createCompany(name);
    await openBooks(books.companyId);
    clients.push(books);
  }
  // The loop has pushed three clients, so the first two exist; the cast tells the compiler so.
  const [hotel, bakery] = clients as [(typeof clients)[0], (typeof clients)[0]];
  // The rent is posted in the bookkeeper's session, so the accountant later approves an entry made
  // by someone else.
  const bookkeeper = await bakery.addMember('bookkeeper');
  const { body: accounts } = await bookkeeper.get('/api/accounts');
  // Throws when no account has the name, which ends the test here and not at a later, less telling
  // step.
  const idOf = (name: string) => accounts.find((each: { account_name: string }) => each.account_name === name).id;
  // Debit and credit carry the same amount, so the entry balances.
  const entries = [
    { accountId: idOf('Rent'), debitAmount: 1_185_828.89 },
    { accountId: idOf('Checking'), creditAmount: 1_185_828.89 },
  ];
  await bookkeeper.post('/api/transactions', { transactionDate: todayLocal(), description: 'Rent of hall 4', entries });

  await signIn(hotel, '/?view=practice');
  // Typed in capitals to show that the search ignores case: 'BIRCH' has to find 'Birch Bakery' and
  // nothing else.
  await page.getByPlaceholder('Search clients...').fill('BIRCH');
  // `count` does not wait, so the list must already be filtered when `fill` returns.
  assert.equal(await page.locator('.client-row').count(), 1);
  await page.getByPlaceholder('Search clients...').fill('');
  await screenshot('practice-clients');

  await section('Entry templates');
  await button('Create Template').click();
  await opened('templateModal');
  await page.locator('#templateName').fill('Accrued travel');
  await page.locator('#templateCategory').selectOption('accruals');
  // The loop below fills rows 0 and 1, so two rows have to be there.
  await button('Add line').click();
  for (const [index, account, side] of [
    [0, 'Travel', 'Debit'],
    [1, 'Card', 'Credit'],
  ] as const) {
    const line = page.locator('#templateEntries > tr').nth(index);
    // The account is picked by keyboard: the input right after the select takes the name, and
    // Enter chooses it.
    await line.locator('select + input').focus();
    await page.keyboard.type(account);
    await page.keyboard.press('Enter');
    // Both rows hold the same name in braces. `extractTemplateVariables` returns it once, so one
    // amount serves debit and credit.
    await line.getByLabel(side).fill('{Amount of the month}');
  }
  await screenshot('practice-template');
  await button('Save').click();
  await notice('Template created successfully');
  await button('Apply Accrued travel to a company').click();
  await opened('applyTemplateModal');
  for (const [index, name] of names.entries()) {
    await page.locator('#applyTemplateCompany').selectOption({ label: name });
    // The amounts are 100, 200 and 300, different for each client, so that a posting in the wrong
    // books would show in the balances.
    await page.getByLabel('Amount of the month').fill(String(100 * (index + 1)));
    if (index === 0) await screenshot('practice-apply');
    // The first two rounds keep the form open for the next company; the last one uses the other
    // button.
    await button(index < 2 ? 'Create and Next Company' : 'Create Transaction').click();
    // The notice names the company, so each round waits for its own posting and not for the one
    // before.
    await notice(`Transaction created in ${name}`);
  }
  // Round 0 posted 100 here and round 2 posted 300 in the third client's books. Nothing from the
  // other rounds may have been added.
  assert.deepEqual(await readBalances(hotel.companyId), { Card: 100, Travel: 100 });
  assert.deepEqual(await readBalances(clients[2]!.companyId), { Card: 300, Travel: 300 });
  await screenshot('practice-templates');

  await section('Notes');
  await button('Add Note').click();
  await opened('noteModal');
  await page.locator('#noteModal textarea').fill('The lease ends in June.\nAsk for the new one.');
  // The piece between the two commas is blank, and the note must still be saved.
  await page.getByLabel('Tags (comma-separated)').fill('lease, , 2027');
  await button('Save Note').click();
  await notice('Note created successfully');
  await screenshot('practice-notes');
  await button('Mark Resolved').click();
  await notice('Note marked as resolved');

  await section('Tasks');
  await button('Create Task').click();
  await opened('taskModal');
  await page.getByLabel('Task', { exact: true }).fill('Close the month');
  await page.getByLabel('Due date').fill('2026-12-31');
  await button('Add item').click();
  await page.getByLabel('Checklist item').fill('Reconcile the card');
  await screenshot('practice-task');
  await button('Save').click();
  await notice('Task created successfully');
  await screenshot('practice-tasks');

  await section('Journal entries');
  // The queue may offer this button more than once for a client, hence the first. It opens the
  // bakery, where the rent was posted.
  await button(`Open ${names[1]}`).first().click();
  await button('Approve Rent of hall 4').click();
  await notice('Journal entry approved');
  await screenshot('practice-queue');
});

test('every section stands, on a phone too', async () => {
  // The keys are the ids of the section elements, the values the titles clicked in the list.
  for (const [id, title] of Object.entries({
    'at-je-approvals': 'Approvals',
    'bank-rec-review': 'Reconciliations',
    'trial-balance': 'Trial balance',
    'statement-review': 'Income and ratios',
    'audit-trail': 'Sign-ins',
    'fixed-assets': 'Fixed assets',
    'tax-planning': 'Tax planning',
    'working-papers': 'Working papers',
    'communication-hub': 'Messages',
    'time-billing': 'Time and billing',
    'vpn-connect': 'Remote access',
  })) {
    await section(title);
    // A section counts as standing once its title is drawn inside it; one that draws none fails by
    // timeout.
    await page.locator(`#${id} .card-title`).first().waitFor();
    await screenshot(`practice-${id}`);
  }
  await section('Messages');
  await button('New message').click();
  await opened('messageModal');
  await page.getByLabel('Subject').fill('Receipts');
  await page.locator('#messageModal textarea').fill('Please send those of December.');
  await button('Send').click();
  await notice('Message sent');
  await page.locator('.message-head').click();
  await button('Answer').waitFor();
  await section('Time and billing');
  await button('Record time').click();
  await opened('accountantTimeModal');
  await page.getByLabel('Hours', { exact: true }).fill('1.5');
  await page.getByLabel('Hourly rate').fill('90');
  await button('Save').click();
  // 1.5 hours at 90 make 135. The amount can stand in several places, so the first is enough.
  await page.getByText('$135').first().waitFor();
  await screenshot('practice-time');

  // In a client's books on another computer, the firm's own records stay at home.
  const open = (isRemote: boolean) =>
    page.evaluate((isOn) => {
      // The mode is set before the view is shown, because `onShow` decides then which sections are
      // offered.
      (window as any).remoteClientMode = isOn;
      return (window as any).showContent('practice');
    }, isRemote);
  await open(true);
  const groups = await page.locator('.side-list-group:visible').allInnerTexts();
  // A group is hidden when none of its sections is about the books, so these two must be all that
  // is left.
  assert.deepEqual(groups, ['Review', 'Planning']);
  // The section open before was 'time-billing', which is not offered now, so the view has to fall
  // back to this one.
  await page.locator('#je-review-queue .card-title').waitFor();
  // Switched off again, since the phone part opens tasks and hours too.
  await open(false);

  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  for (const id of ['client-dashboard', 'tasks', 'je-review-queue', 'statement-review', 'time-billing']) {
    // At this width the sections are chosen from the jump list, which leads to
    // `showAccountantSection` like the side list.
    await page.getByLabel('Section', { exact: true }).selectOption(id);
    await page.locator(`#${id} :is(.card-title, .figures)`).first().waitFor();
    await screenshot(`practice-phone-${id}`);
  }
});
