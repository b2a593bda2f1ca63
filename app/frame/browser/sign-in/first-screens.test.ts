/*
 * Walks through what people meet before they can work: registering, signing in, choosing or
 * creating a company, and replacing a password. The tests share one server and one page and run in
 * order. The first needs an installation without users, and later ones may begin with somebody
 * still signed in, whom they sign out by forceLogout or replace by signIn. Where the interface
 * offers no way to a situation, a query changes the database directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../server/database.ts';
import { configureMail } from '../../server/mail.ts';

const server = await startTestServer();
const { page, signIn, notice } = await openBrowser();

const company = page.locator('#currentCompanyName');
const selector = page.locator('#companyModal');
const subtitle = selector.locator('.modal-subtitle');
/**
 * A company counts as open when the header names it and the selector is gone. Checking the name
 * alone could let a test go on while the dialog still covers the page.
 */
const isOpen = async (name: string) => {
  await page.getByRole('button', { name: 'Switch company' }).filter({ hasText: name }).waitFor();
  await selector.waitFor({ state: 'hidden' });
};

async function signInAs(username: string, password = 'correct horse'): Promise<void> {
  await page.locator('#loginUsername').fill(username);
  await page.locator('#loginPassword').fill(password);
  await page.keyboard.press('Enter');
}

/**
 * Waits for the username field at the end, so that signInAs can follow directly.
 */
async function signOut(): Promise<void> {
  await page.getByRole('button', { name: 'Your account' }).click();
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.locator('#confirmModal .btn-primary').click();
  await page.locator('#loginUsername').waitFor();
}

test('the first user registers, creates a company and finds it again after signing out', async () => {
  await page.goto('/');
  await page.getByText('this account will administer the installation').waitFor();
  await page.locator('#regUsername').fill('ada');
  await page.locator('#regEmail').fill('ada@example.com');
  await page.locator('#regPassword').fill('correct horse');
  // One letter is missing on purpose. Afterwards only this field is filled again, which shows that
  // the refusal left the other entries in place.
  await page.locator('#regConfirmPassword').fill('correct hose');
  await page.keyboard.press('Enter');
  assert.equal(await page.locator('#registerMessage').innerText(), 'Passwords do not match');
  await page.locator('#regConfirmPassword').fill('correct horse');
  await page.keyboard.press('Enter');

  await page.getByText('To get started, please create your first company below.').waitFor();
  // Without a company the dialog refuses to close, and the text typed next, without a click, shows
  // that the name field still has the focus.
  await page.keyboard.press('Escape');
  await notice('You must create a company to continue');
  await page.keyboard.type('Quill');
  assert.equal(await page.locator('#newCompanyName').inputValue(), 'Quill');
  // On a new computer the companies may be in a backup.
  await page.getByRole('button', { name: 'Restore a backup' }).click();
  await page.getByText('No backups yet').waitFor();
  // What needs a company asks for one.
  await page.locator('.sidebar-item[data-section="reports"]').click();
  await selector.waitFor();
  await page.keyboard.press('Escape');
  await selector.waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Switch company' }).click();
  // The tags and the apostrophe must appear as plain text wherever the name is shown: in the
  // header, in the list and in the page's title.
  await page.locator('#newCompanyName').fill("Quill <b>& Daughter's</b>");
  await page.keyboard.press('Enter');
  await isOpen("Quill <b>& Daughter's</b>");
  assert.equal(await page.locator('#roleBadgeHeader').isVisible(), false);
  await page.getByRole('button', { name: 'Not now' }).click();

  await signOut();
  await signInAs('ada', 'wrong');
  await page.getByText('The username or password is not correct.').waitFor();
  assert.equal(await page.locator('#loginUsername').inputValue(), 'ada');
  // Drops one sign-in request only, so the same entries succeed at the next attempt. They spell
  // the name with a capital although it was registered as 'ada', so case must not matter.
  await page.route('/api/login', (route) => route.abort(), { times: 1 });
  await signInAs('Ada');
  await page.getByText("Corvanta Pro isn't running on this computer.").waitFor();
  await signInAs('Ada');
  // The focus is on the company in the list, so Enter alone opens it further down. Even a single
  // company isn't opened by itself after signing in.
  await page.locator('.company-item:focus').waitFor();
  assert.equal(await company.innerText(), 'Select Business');
  await page.keyboard.press('Escape');
  await notice('You must select or create a company to continue');
  await page.keyboard.press('Enter');
  await isOpen("Quill <b>& Daughter's</b>");
  // After a reload the company comes back without a question, unlike after signing out.
  await page.reload();
  await isOpen("Quill <b>& Daughter's</b>");
  await page.waitForFunction(() => (window as any).APP_VERSION !== '');
  assert.equal(await page.title(), "Quill <b>& Daughter's</b> - Corvanta Pro");
});

test('a server that fails for a moment keeps nobody out of their books', async () => {
  const books = await (await server.register()).createCompany('Corner Shop');
  // The pattern fits every address that contains this path, so listing the companies fails as well
  // as opening one, until unroute.
  const companies = /\/api\/companies/;
  await page.route(companies, (route) => route.fulfill({ status: 500, json: { error: 'Something went wrong' } }));
  await signIn(books);
  await selector.locator('button:focus', { hasText: 'Try again' }).waitFor();
  await page.unroute(companies);
  // Enter reaches the button because it has the focus, so the user can go on without the mouse.
  await page.keyboard.press('Enter');
  await page.locator('.company-item:focus').waitFor();
  await page.keyboard.press('Enter');
  await isOpen('Corner Shop');

  // Here only the opening fails, and only once. The company has been created by then, so it stands
  // in the list and can be opened from there.
  await page.route('/api/companies/open', (route) => route.fulfill({ status: 500, json: {} }), { times: 1 });
  await page.getByRole('button', { name: 'Switch company' }).click();
  await selector.getByRole('button', { name: 'New company' }).click();
  await page.locator('#newCompanyName').fill('Second Shop');
  await page.keyboard.press('Enter');
  await selector.locator('.company-item', { hasText: 'Second Shop' }).click();
  await isOpen('Second Shop');
});

test('a company is found by its name among many', async () => {
  const owner = await server.register();
  // Twelve names make the search meaningful: 'ch 12' occurs inside 'Branch 12' but not in 'Branch
  // 1' or 'Branch 2', so a match need not start at the beginning of the name.
  for (let number = 1; number <= 12; number += 1) await owner.createCompany(`Branch ${number}`);
  await page.evaluate(() => (window as any).forceLogout());
  await signInAs(owner.username);
  await page.locator('.company-item:focus').waitFor();
  // Typed while a company has the focus, not the search field, and still narrows the list. Enter
  // then opens the one that is left.
  await page.keyboard.type('ch 12');
  assert.deepEqual(await page.locator('.company-name').allInnerTexts(), ['Branch 12']);
  await page.keyboard.press('Enter');
  await isOpen('Branch 12');
});

test('everybody begins with the screen of their choice, after signing in and with another company', async () => {
  const keeper = await server.register('keeper');
  const books = await keeper.createCompany('Harbour Books');
  const other = await keeper.createCompany('Hill Books');
  // A second user of the same company, who chooses nothing. Beginning with the dashboard, the
  // guest shows that the choice belongs to the user and not to the books.
  const guest = await books.addMember('viewer');
  const begin = async (username: string, view: string) => {
    await page.evaluate(() => (window as any).forceLogout());
    await signInAs(username);
    await page.locator('.company-item', { hasText: 'Harbour Books' }).click();
    await page.locator(`.content-section[data-view=${view}]:not(.hidden)`).waitFor();
  };
  await signIn(books, '/?view=settings');
  await page.getByLabel('Jump to').selectOption('my-preferences');
  await page.getByLabel('Begin with').selectOption({ label: 'Invoices' });
  await notice('You begin with Invoices from now on');
  await begin(guest.username, 'dashboard');
  await begin('keeper', 'invoices');
  // Leaves the invoices first. Otherwise the wait after the switch would be met by the view that
  // was already open, whether or not the switch led there.
  await page.evaluate(() => (window as any).showContent('customers'));
  await page.evaluate((id) => (window as any).selectCompany(id, 'Hill Books'), other.companyId);
  await page.locator('.content-section[data-view=invoices]:not(.hidden)').waitFor();
});

test('a switch of the company waits for what is not saved, and shows the role there', async () => {
  const owner = await server.register('owner');
  const first = await owner.createCompany('First Books');
  const second = await (await (await server.register()).createCompany('Second Books')).addMember('viewer');
  // Hands the viewer's membership to the owner of the first company, who then has a different role
  // in each of the two.
  await query('UPDATE company_users SET user_id = $1 WHERE user_id = $2', [owner.userId, second.userId]);
  await signIn(first);
  await isOpen('First Books');
  const switchToSecond = async () => {
    // The void lets evaluate return while selectCompany is still waiting for the answer to the
    // question about unsaved changes.
    await page.evaluate((id) => void (window as any).selectCompany(id, 'Second Books'), second.companyId);
    await page.locator('#unsavedChangesModal').waitFor();
  };
  await page.evaluate(() => {
    const { openModal, unsavedChanges } = window as any;
    // Returning the promise makes evaluate wait until the dialog is open and marked, so the switch
    // can't start before there is something unsaved.
    return openModal('contactSupportModal').then(() => unsavedChanges.markDirty('contactSupportModal'));
  });
  await switchToSecond();
  await page.locator('#unsavedChangesCancel').click();
  // Cancelling keeps both the company and the open dialog. Discarding, further down, gives up
  // both.
  assert.equal(await company.innerText(), 'First Books');
  assert.equal(await page.locator('#contactSupportModal').isVisible(), true);
  await switchToSecond();
  await page.locator('#unsavedChangesDiscard').click();
  await isOpen('Second Books');
  assert.equal(await page.locator('#contactSupportModal').isVisible(), false);
  assert.equal(await page.locator('#roleBadgeHeader').innerText(), 'Viewer');
});

test('whoever loses the company is led to another one, or can bring it back', async () => {
  const owner = await server.register();
  const closed = await owner.createCompany('Closed Shop');
  const open = await owner.createCompany('Open Shop');
  const setActive = (id: number, isActive: boolean) =>
    query('UPDATE companies SET is_active = $2 WHERE id = $1', [id, isActive]);
  // Closed before the sign-in, so the page starts with a company that can no longer be opened and
  // has to offer the others.
  await setActive(closed.companyId, false);
  await signIn(closed);
  await notice('Please select a company to continue');
  assert.equal(await subtitle.innerText(), 'You must select a company to continue');
  // Reading all the texts doesn't wait for the list, so the first entry has to be there before.
  await page.locator('.company-name').first().waitFor();
  assert.deepEqual(await page.locator('.company-name').allInnerTexts(), ['Open Shop']);

  // Now no active company is left, and the reload leads to a dialog of its own instead of the
  // selector.
  await setActive(open.companyId, false);
  await page.reload();
  await page.locator('#noActiveCompanyModal').waitFor();
  await page.getByRole('button', { name: 'Create New Company' }).click();
  await selector.locator('#newCompanyName').waitFor();
  // The button in the entry of a closed company brings it back and opens it, without another step.
  await selector.locator('.company-inactive', { hasText: 'Closed Shop' }).getByRole('button').click();
  await isOpen('Closed Shop');
});

test('a user whose password was set by somebody else must choose a new one first', async () => {
  const books = await (await server.register('grace')).createCompany('Harbour Books');
  await query('UPDATE users SET password_reset_required = true WHERE id = $1', [books.userId]);
  await page.evaluate(() => (window as any).forceLogout());
  await signInAs('grace');
  // The confirmation equals the new password unless a test gives another. The enabled button at
  // the end shows that the attempt is over, so the message can be read.
  const change = async (current: string, next: string, confirmation = next) => {
    await page.locator('#screenChangeCurrentPassword').fill(current);
    await page.locator('#screenChangeNewPassword').fill(next);
    await page.locator('#screenChangeConfirmPassword').fill(confirmation);
    await page.keyboard.press('Enter');
    await page.locator('#passwordChangeScreen button[type=submit]:enabled').waitFor();
  };
  const message = page.locator('#passwordChangeScreenMessage');
  await change('correct horse', 'battery staple', 'battery');
  assert.equal(await message.innerText(), 'New passwords do not match');
  await change('wrong', 'battery staple');
  assert.equal(await message.innerText(), 'Current password is incorrect');
  // The new password and its confirmation are still in their fields from the refused attempt, so
  // only the current one is filled. The helper isn't used, because it would wait for a button on a
  // screen that success closes.
  await page.locator('#screenChangeCurrentPassword').fill('correct horse');
  await page.keyboard.press('Enter');
  await notice('Password changed successfully! Please select a company to continue.');
  await page.locator('.company-item', { hasText: 'Harbour Books' }).click();
  await isOpen('Harbour Books');
});

test('a forgotten password is reset with the code, whose faults are named one at a time', async () => {
  await server.register('forgetful');
  // The code is read from the database; no mail service has to take it.
  const mail = { MAILGUN_API_KEY: 'key', MAILGUN_DOMAIN: 'example.com', MAILGUN_API_URL: 'http://127.0.0.1:9' };
  Object.assign(process.env, mail);
  configureMail();
  await page.evaluate(() => (window as any).forceLogout());
  await page.getByRole('button', { name: 'Forgot your password?' }).click();
  await page.getByRole('button', { name: 'Send Reset Code' }).click();
  await page.getByText('Please enter your email address').waitFor();
  await page.locator('#forgotPasswordEmail').fill('forgetful@example.com');
  await page.keyboard.press('Enter');
  await page.getByText('a reset code is on its way').waitFor();

  const code = page.locator('#resetCode');
  await code.waitFor();
  const message = page.locator('#resetPasswordMessage');
  // Reads the message straight after the click, which suits faults that the page finds by itself.
  // The successful attempt below is sent with Enter and waits for its notice instead.
  const submit = async () => {
    await page.getByRole('button', { name: 'Reset Password' }).click();
    return message.innerText();
  };
  assert.equal(await submit(), 'Please enter the reset code from your email');
  const { rows } = await query('SELECT token FROM password_reset_tokens ORDER BY id DESC LIMIT 1');
  // The newest token belongs to the request just made. Its first eight characters serve as the
  // code, and they are entered in lower case.
  await code.fill(rows[0].token.slice(0, 8).toLowerCase());
  // Five characters, one below the minimum of six. The next attempt has exactly six and fails only
  // because the confirmation is still empty.
  await page.locator('#newPasswordReset').fill('12345');
  assert.equal(await submit(), 'Password must be at least 6 characters');
  await page.locator('#newPasswordReset').fill('123456');
  assert.equal(await submit(), 'Passwords do not match');
  await page.locator('#confirmPasswordReset').fill('123456');
  await page.keyboard.press('Enter');
  await notice('Password reset successful! Please log in with your new password.');
  await signInAs('forgetful', '123456');
  // Signing in worked with the new password. This user has no company, so the form for the first
  // one follows.
  await page.getByText('To get started, please create your first company below.').waitFor();
});
