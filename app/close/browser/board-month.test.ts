/*
 * Drives the month-end checklist and the board packs in a real browser, against a test server and
 * a sharing relay. Both tests use one company, whose few entries are dated on the last day of the
 * default month. They depend on their order: the first leaves the month locked, and the second
 * needs it so when it generates a pack and then tries to post a late bill. Steps that aren't
 * themselves under test go through the API, and screenshots are taken along the way.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { startSharingRelay } from '../../../tools/testing/sharing-relay.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';
import { monthLabel } from '../common/month-end.ts';
import { defaultMonth } from '../server/month-end/months.ts';
import { inOrder } from '../server/sharing/publishing.ts';

const server = await startTestServer();
const owner = await server.register();
await startSharingRelay();
const { page, signIn, notice, screenshot } = await openBrowser();
const books = await owner.createCompany('Harbour Road Bakery');
const { accounts } = await openBooks(books.companyId);
page.setDefaultTimeout(20_000);
/**
 * Entries, page labels and API paths all take their month from here, so that they agree whatever
 * day the test runs.
 */
const month = defaultMonth();
const label = monthLabel(month.key);

/**
 * An account with this name gives the suspense check something to find.
 */
const { id: suspense } = (
  await books.post('/api/accounts', { accountName: 'Suspense', accountType: 'Other Current Asset' })
).body;
// Sales of 18,500 and rent of 2,400 give the pack its figures. The 40 left in Suspense makes that
// check fail, which the override needs.
for (const [debit, credit, amount] of [
  [accounts.Checking, accounts.Sales, 18_500],
  [accounts.Rent, accounts.Card, 2400],
  [suspense, accounts.Card, 40],
] as const)
  await createTransaction(books.companyId, null, { transaction_date: month.end }, [
    { account_id: debit, debit: amount },
    { account_id: credit, credit: amount },
  ]);

const task = (title: string) => page.locator('.close-task', { hasText: title });
/**
 * Doesn't match while the dialog is marked busy, so a step on it waits until it is ready.
 */
const dialog = (id: string) => page.locator(`#${id}:not([aria-busy])`);

test('a bookkeeper ticks the month off, explains what is odd, locks it, and reopens it', async () => {
  await signIn(books, '/?view=cfo-center&tab=close');
  await page.getByRole('heading', { name: label }).waitFor();
  await task('Reconcile bank').getByText('Card (never reconciled)').waitFor();
  await screenshot('close-open');
  // The check fails, so the tick opens the override dialog instead of signing the task off.
  await task('Clear suspense').getByRole('checkbox').click();
  await dialog('closeOverrideModal').getByLabel('Why is this acceptable?').fill('A fee that the bank takes back');
  await screenshot('close-override');
  await dialog('closeOverrideModal').getByRole('button', { name: 'Sign off with note' }).click();
  await notice('Signed off with an override: Clear suspense and uncategorized accounts');
  await task('Book accruals').getByRole('combobox').selectOption({ label: owner.username });
  await notice('Owner updated');
  await task('Book accruals').getByRole('button', { name: 'Add note' }).click();
  await page.getByLabel('Note for Book accruals').fill('The auditor’s bill is still to come');
  await page.getByRole('button', { name: 'Save note' }).click();
  await notice('Note saved');
  await screenshot('close-progress');
  await page.getByRole('button', { name: 'Edit checklist' }).click();
  await dialog('closeTemplateModal').getByRole('button', { name: 'Add task' }).click();
  await screenshot('close-template');
  await dialog('closeTemplateModal').getByRole('button', { name: 'Done' }).click();

  const { tasks } = (await books.get('/api/cfo/close')).body;
  // Signs off what remains so that the month can be locked. The task checked by period_locked is
  // left out, since the lock itself has to come first.
  for (const { id, done_at, complete, auto_check_key } of tasks)
    if (!done_at && !complete && auto_check_key !== 'period_locked')
      await books.put(`/api/cfo/close/tasks/${id}`, { done: true, note: 'Seen' });
  // The page doesn't know yet of the tasks ticked through the API.
  await page.getByRole('button', { name: 'Refresh' }).click();
  await page.getByRole('button', { name: `Lock ${label}` }).click();
  await screenshot('close-lock');
  // The page has a button of the same name, so the search is kept within the dialog.
  await dialog('closeLockModal')
    .getByRole('button', { name: `Lock ${label}` })
    .click();
  await page.getByText('Locked by').waitFor();
  await screenshot('close-locked');
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('close-phone');
  await page.setViewportSize({ width: 1280, height: 800 });
  // Stays in force for the screenshots that follow in this test, until a page is loaded afresh.
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await page.getByRole('button', { name: `Reopen ${label}` }).click();
  await screenshot('close-reopen-dark');
  await dialog('closeReopenModal').getByLabel('Reason for reopening').fill('A bill came late');
  await dialog('closeReopenModal')
    .getByRole('button', { name: `Reopen ${label}` })
    .click();
  await notice(`${label} reopened`);
  await screenshot('close-reopened-dark');
  // Locks the month behind the page's back. The page still shows it as open, so the tick below is
  // refused, and the page then has to show the lock.
  await books.post(`/api/cfo/close/${month.key}/lock`);
  await task('Book accruals').getByRole('checkbox').click();
  await notice('This month is locked. Reopen it to change the checklist.');
  await page.getByText('Locked by').waitFor();
});

// Starts from the locked month that the test above leaves behind.
test('the bank’s pack warns that closed books changed, and its link shows the refreshed one', async () => {
  await signIn(books, '/?view=cfo-center&tab=packs');
  await page.getByText('Create your first pack').waitFor();
  await screenshot('packs-empty');
  await page.getByRole('button', { name: /Lender Package/ }).click();
  const editor = dialog('packEditorModal');
  await editor.getByLabel('Each edition covers').selectOption('month');
  await editor.getByLabel('At the foot of every page').fill('Confidential');
  await screenshot('packs-editor');
  await editor.getByRole('button', { name: 'Save' }).click();
  // Saving a new pack leads to a question whether to generate it, and yes leads on to the dialog
  // for that.
  await page.locator('#confirmModal').getByRole('button', { name: 'Generate now' }).click();
  await dialog('packGenerateModal').getByRole('button', { name: 'Generate now' }).click();
  await dialog('packResultModal').getByText('Edition ready').waitFor();
  await screenshot('packs-result');
  await dialog('packResultModal').getByRole('button', { name: 'Display' }).click();
  const presentation = dialog('packPresentation');
  await presentation.getByText(/1 of \d+ · Cover/).waitFor();
  await screenshot('packs-cover');
  // Keys reach the presentation from within its pages.
  await page.frameLocator('#packPresentation iframe').locator('#bp-cover').click();
  // Two different keys, one page each: from the cover, page 1, to the balance sheet, page 3.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('PageDown');
  await presentation.getByText(/3 of \d+ · Balance sheet/).waitFor();
  await screenshot('packs-sheet');
  await presentation.getByRole('button', { name: 'Share' }).click();
  await dialog('packShareModal').getByLabel('Who is it for?').fill('Savings bank');
  await dialog('packShareModal').getByLabel('PIN (optional)').fill('2468');
  await dialog('packShareModal').getByRole('button', { name: 'Create link' }).click();
  await dialog('packLinkModal').getByText('PIN required.').waitFor();
  await screenshot('packs-link');
  // Read while the dialog is still open, as the link is needed for the phone below.
  const url = await dialog('packLinkModal').getByLabel(/^Link/).inputValue();
  await dialog('packLinkModal').getByRole('button', { name: 'Done' }).click();
  await page.keyboard.press('Escape');

  // A page made from the browser, not from the context, gets a context of its own. It has no
  // session of the owner, so it sees what the bank would see.
  const phone = await page
    .context()
    .browser()!
    .newPage({ viewport: { width: 390, height: 800 } });
  await phone.goto(url);
  await phone.fill('input', '2468');
  await phone.getByRole('button').click();
  await phone.getByRole('heading', { name: 'Lender Package' }).waitFor();

  // Sales less rent came to 16,100; this travel bill brings that down to 15,500, so the pack's
  // figures no longer match the books.
  const bill = {
    transaction_date: month.end,
    lines: [
      { account_id: accounts.Travel, debit: 600 },
      { account_id: accounts.Card, credit: 600 },
    ],
  };
  // Refused under the lock, accepted after reopening. Locking again succeeds without a new round
  // of sign-offs, which leaves closed books that differ from the pack.
  assert.equal((await books.post('/api/transactions', bill)).status, 403);
  await books.post(`/api/cfo/close/${month.key}/reopen`, { reason: 'A late bill' });
  assert.equal((await books.post('/api/transactions', bill)).status, 201);
  assert.equal((await books.post(`/api/cfo/close/${month.key}/lock`)).status, 200);
  await signIn(books, '/?view=cfo-center&tab=packs');
  const row = page.locator('tr', { hasText: 'Lender Package' });
  await row.getByText('Closed books changed').waitFor();
  await screenshot('packs-list');
  await row.getByRole('button', { name: /^More/ }).click();
  await screenshot('packs-menu');
  await page.getByRole('menuitem', { name: 'Refresh' }).click();
  await dialog('packRefreshModal').getByRole('button', { name: 'Create Revision 2' }).click();
  await dialog('packResultModal')
    .getByText(/headline figures moved since Revision 1/)
    .waitFor();
  await screenshot('packs-changes');
  await dialog('packResultModal').getByRole('button', { name: 'Done' }).click();
  await row.getByText('Up to date').waitFor();
  // An empty job takes its turn after the publishing already queued for the company. Once it is
  // through, the link can be expected to show the new revision.
  await inOrder(books.companyId, async () => {});
  // The same link now shows the new revision, and the PIN isn't entered a second time.
  await phone.reload();
  await phone.getByText('Revision 2,').waitFor();
  await phone.screenshot({ path: 'dist/screenshots/packs-phone-link.png' });
  await phone.close();

  const { packs } = (await books.get('/api/boardroom/packs')).body;
  const { editions } = (await books.get(`/api/boardroom/packs/${packs[0].id}/editions`)).body;
  // Both revisions can still be printed, and just the second one carries '(Revision 2)'.
  for (const { id, revision_no } of editions[0].revisions) {
    const { status, body } = await books.get(`/api/boardroom/revisions/${id}/print`);
    assert.deepEqual([status, body.includes('(Revision 2)')], [200, revision_no === 2]);
  }
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('packs-phone');
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await page
    .locator('tr', { hasText: 'Lender Package' })
    .getByRole('button', { name: 'Lender Package', exact: true })
    .click();
  await presentation.getByText(/1 of \d+ · Cover/).waitFor();
  await screenshot('packs-phone-dark');
});
