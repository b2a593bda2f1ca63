/*
 * Runs the screens for members, companies and accounts in a real browser against a test server,
 * and checks the outcome through notices, rows and direct API calls. The server, its database and
 * the page are shared by all four tests, which therefore depend on their order. The first leaves
 * charles as a member and grace with an account but no membership, the second opens the list with
 * charles in it, and the third deletes grace and renames charles to babbage before the role passes
 * to him. The last starts by taking the role from everybody.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
/**
 * Ada must be registered before anybody else: the last test relies on her being the first user of
 * the installation, and the two before it on her being its primary administrator.
 */
const owner = await server.register('Ada');
const books = await owner.createCompany('Lovelace Bakery');
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

/**
 * The exact name matters, as 'Remove' would otherwise also match 'Remove grace', and 'Invite' also
 * 'Invite a user'.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * Looks only in the last visible modal that isn't marked busy, so filling a field waits until the
 * form has finished opening, and a form lying below another one is not touched.
 */
const field = (name: string) =>
  page.locator('.modal:not([aria-busy]):visible').last().getByLabel(name, { exact: true });
/**
 * Matches the name anywhere in the text of a visible row, the e-mail address included.
 */
const row = (name: string) => page.locator('tr:visible').filter({ hasText: name });
/**
 * Maps user names to role names as the server stores them, so that a check doesn't rest on what
 * the screen shows.
 */
const peopleOf = async (companyId: number) => {
  const { body } = await owner.get(`/api/companies/${companyId}/users`);
  return Object.fromEntries(
    body.map(({ username, role_name }: { username: string; role_name: string }) => [username, role_name]),
  );
};

/**
 * showContent is called only after the page has recorded its 'usable' entry, since before that the
 * application may not have started.
 */
async function openUsersOfCompany(): Promise<void> {
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await page.evaluate(() => (window as any).showContent('settings', 'users'));
}

test('an owner lets people in, with a new account or their own, and corrects a role', async () => {
  // Grace gets an account but no membership, which is what leads to the offer to add an existing
  // user further down.
  await server.register('grace');
  await signIn(books);
  await openUsersOfCompany();
  await button('Invite a user').click();
  await field('User name').fill('charles');
  await field('E-mail address').fill('charles@bakery.example');
  await field('First password').fill('engine');
  await field('Role').selectOption('Accountant');
  await page.getByText('Posts, corrects, reconciles and closes').waitFor();
  await screenshot('invite-user');
  await button('Invite').click();
  await notice('User invited successfully');
  await button('Change the role of charles').click();
  await field('Role').selectOption('Bookkeeper');
  await screenshot('change-role');
  await button('Save').click();
  await notice('Role updated for charles');

  await button('Invite a user').click();
  await field('User name').fill('grace');
  // The address differs from the one grace registered with, so the clash comes from the user name,
  // and the message shows the address of the account that exists.
  await field('E-mail address').fill('someone@bakery.example');
  await field('First password').fill('compiler');
  await field('Role').selectOption('Viewer');
  await button('Invite').click();
  await page.getByText('grace (grace@example.com) has an account already.').waitFor();
  await button('Add Existing User').last().click();
  await screenshot('add-existing-user');
  await button('Add').click();
  await notice('User added to company successfully');
  await row('grace').waitFor();
  await screenshot('company-members');
  // Charles was invited as Accountant, so 'bookkeeper' proves that the correction was stored.
  assert.deepEqual(await peopleOf(books.companyId), { Ada: 'admin', charles: 'bookkeeper', grace: 'viewer' });
  // This ends only the membership. The account remains, and the third test needs it.
  await button('Remove grace').click();
  await button('Remove').click();
  await notice('User removed from company successfully');
});

test('the primary administrator closes an old company in which somebody is still signed in', async () => {
  const old = await owner.createCompany('Old Bakery');
  const baker = await old.addMember('bookkeeper');
  // Moves the baker's session into the old company directly in the database, so that closing it
  // meets somebody who is still signed in.
  await query('UPDATE active_sessions SET company_id = $1 WHERE user_id = $2', [old.companyId, baker.userId]);
  await signIn(books, '/?view=systemadmin&tab=allcompanies');
  await row('Old Bakery').waitFor();
  await screenshot('all-companies');
  await button('Deactivate Old Bakery').click();
  await button('Deactivate').click();
  await page.getByText(`"Old Bakery" still has an active session for: ${baker.username}.`).waitFor();
  await screenshot('company-still-in-use');
  // The first attempt was refused with the name of the user; only this second, explicit step
  // closes the company.
  await button('Force deactivate').click();
  await notice('Company deactivated successfully');
  await row('Old Bakery').getByText('Deactivated').waitFor();
  // Status 401 shows that the baker's session ended with the company.
  assert.equal((await baker.get('/api/accounts')).status, 401);

  await button('Manage Users Lovelace Bakery').click();
  await button('Change the role of charles').waitFor();
  await screenshot('manage-company-users');
  await page.setViewportSize({ width: 390, height: 800 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('manage-company-users-phone');
  await button('Done').click();
  await screenshot('all-companies-phone');
  await openUsersOfCompany();
  await button('Change the role of charles').waitFor();
  await screenshot('company-members-phone');
  // The page is shared, so the width of a desktop is restored for what follows.
  await page.setViewportSize({ width: 1280, height: 900 });

  // Whoever closes the company that is open goes on in another one.
  await signIn(await owner.createCompany('Last Bakery'), '/?view=systemadmin&tab=allcompanies');
  await button('Deactivate Last Bakery').click();
  await button('Deactivate').click();
  await page.locator('#companiesList').getByText('Lovelace Bakery').click();
  await page.locator('#currentCompanyName', { hasText: 'Lovelace Bakery' }).waitFor();
});

test('the primary administrator looks after accounts, and hands the role on', async () => {
  await signIn(books, '/?view=systemadmin');
  await page.getByText('Ada (ada@example.com)').waitFor();
  await screenshot('all-users');
  // Opens the menu of a row and picks an entry. The confirmation that may follow is left to the
  // caller; its button can bear the same name, but the entry is found by its role of menuitem.
  const choose = async (name: string, action: string) => {
    await button(`More for ${name}`).click();
    await page.getByRole('menuitem', { name: action }).click();
  };
  await choose('grace', 'Reset password');
  // Five characters, one fewer than the least that is accepted.
  await page.locator('#appPromptInput').fill('short');
  await button('OK').click();
  await notice('Password must be at least 6 characters long');
  await choose('grace', 'Deactivate');
  await button('Deactivate').click();
  await notice('User deactivated successfully');
  await row('grace').getByText('Inactive').waitFor();
  await choose('grace', 'Delete permanently');
  await button('Delete permanently').click();
  await notice('User "grace" deleted permanently');
  await row('grace').waitFor({ state: 'detached' });

  await choose('charles', 'Edit');
  await field('User name').fill('Ada');
  await button('Save').click();
  await page.getByText('This username or email address is already in use.').waitFor();
  // The refused form stays open with its fields, so the name can be corrected without opening it
  // again.
  await field('User name').fill('babbage');
  await button('Save').click();
  await row('babbage').waitFor();

  await button('Hand on').click();
  // The label is what withAddress makes: the new name with the address from the invitation, which
  // the renaming left alone.
  await page.locator('#newPrimaryAdmin').selectOption('babbage (charles@bakery.example)');
  await screenshot('hand-on-role');
  // Three buttons are called 'Hand on': the one on the page, the one that saves the form and the
  // one that confirms. Hence last here and the search within the confirmation below.
  await button('Hand on').last().click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Hand on' }).click();
  await notice('Primary admin role transferred to babbage.');
  await button('Sign out').waitFor();
  // The former holder is refused at once, though still signed in.
  assert.equal((await owner.get('/api/admin/users')).status, 403);
});

test('where nobody administers the installation, its first user may take the role', async () => {
  // Nobody holds the role after this, which is the condition for the button that claims it.
  await query('UPDATE users SET is_primary_admin = false');
  await signIn(books);
  await openUsersOfCompany();
  await button('Become primary administrator').waitFor();
  await screenshot('claim-primary-admin');
  await button('Become primary administrator').click();
  await notice('Primary admin assigned to Ada.');
  await button('Become primary administrator').waitFor({ state: 'detached' });
  // The same request was answered with 403 at the end of the previous test.
  assert.equal((await owner.get('/api/admin/users')).status, 200);
});
