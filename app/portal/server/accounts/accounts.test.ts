/*
 * Runs the customer portal's accounts against a real test server, from registration through
 * sign-in, changes of profile, address and password, to revocation and deletion. One server and
 * one owner are shared by the tests, while each test creates its own company, so that customers
 * and mail of one do not disturb another. Companies begin without a way to send mail, which the
 * tests use to check failed sending before catchMail starts to collect messages. E-mail addresses
 * of accounts are unique across companies, so each test uses its own.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { callerWith } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';

// Has to be set before the server starts: the last test passes made-up client addresses in
// X-Forwarded-For, and they count only if the local connection is accepted as a proxy.
process.env.TRUSTED_PROXIES = 'loopback';
const server = await startTestServer();
const owner = await server.register();
const stranger = callerWith(server.url);

/**
 * A fresh company with a helper that adds customers and answers their ids. The address may be
 * null, for customers who could not register by themselves.
 */
async function shop() {
  const books = await owner.createCompany();
  const customer = async (customer_name: string, email: string | null) =>
    (await books.post('/api/customers', { customer_name, email, phone: '555-0100' })).body.id as number;
  return { books, customer };
}

/**
 * Takes the first group of the pattern from the plain-text part, which is the token. A mail
 * without such a link makes the test throw here.
 */
const linkIn = (mail: { part(type: string): Buffer }, pattern: RegExp) =>
  pattern.exec(mail.part('text/plain').toString())![1]!;

/** Signs in and answers who calls with that session. */
async function signIn(email: string, password: string) {
  // The assertion shows the whole answer when there is no token, so a refused login explains
  // itself instead of failing at a later request.
  const { body } = await stranger.post('/api/portal/login', { email, password });
  assert.ok(body.token, JSON.stringify(body));
  return callerWith(server.url, { Authorization: `Bearer ${body.token}` });
}

// Follows one account through the open path: refused input, unsent mail, replaced registration,
// proof of the address, and the choice of a password that makes the first one worthless.
test('a customer registers with the address on file, and chooses the password behind the link', async () => {
  const { books, customer } = await shop();
  // Stored with a capital O and registered in small letters below: the lookup compares both in
  // lower case.
  const id = await customer('Harbour Hotel', 'Office@hotel.example');
  // Fields given by a test override the valid defaults, so each refusal has one cause. Five of
  // these calls get as far as the lookup of the customer, which is just what the limit of five per
  // customer admits; another one would need a different customer.
  const register = (fields: object = {}) =>
    stranger.post('/api/portal/register', {
      email: 'office@hotel.example',
      password: 'not hers',
      customerId: id,
      ...fields,
    });
  // The refusals follow the order of the checks in register: empty fields, form of the address,
  // length of the password ('7 signs' has seven characters), then the customer.
  await expectRefusal(register({ password: '' }), 400, 'Email, password, and customer ID are required');
  await expectRefusal(register({ email: 'office@hotel' }), 400, 'Invalid email format');
  await expectRefusal(register({ password: '7 signs' }), 400, 'Password must be at least 8 characters');
  await expectRefusal(register({ email: 'thief@example.org' }), 404, 'Customer not found');
  // Without mail the account is taken back, so the same registration can succeed further down.
  const unsent = await register();
  assert.deepEqual(
    [unsent.status, unsent.body.error, unsent.body.details],
    [500, 'Registration failed', 'This company cannot send e-mail yet'],
  );

  const mails = await catchMail(books);
  assert.equal((await register()).body.user.emailVerified, false);
  await expectRefusal(
    stranger.post('/api/portal/login', { email: 'office@hotel.example', password: 'not hers' }),
    403,
    'Email not verified',
  );
  // Whoever registered first waits in vain: the next registration replaces theirs, and the link asks for a password.
  assert.equal((await register()).status, 200);
  // The mails are in the order of the registrations. The second one deleted the unproved row of
  // the first, and with it the token that the first link needs.
  const [first, second] = mails.map((mail) => linkIn(mail, /verify-email\/(\w+)/));
  await expectRefusal(stranger.get(`/api/portal/verify-email/${first}`), 400, 'Invalid verification token');
  // Only the first value mentions text/html; the other two are redirected because they are not
  // exactly application/json. Opening the link uses nothing up, so the same token serves three
  // visits and the choice of a password afterwards.
  for (const Accept of ['text/html', '*/*', 'application/json, text/plain, */*']) {
    const link = `${server.url}/api/portal/verify-email/${second}`;
    // With redirect set to manual, fetch hands over the redirect itself, and its location can be
    // read.
    const page = await fetch(link, { headers: { Accept }, redirect: 'manual' });
    assert.equal(
      page.headers.get('location'),
      `/customer-portal.html#choose=${second}`,
      'Also for scanners of e-mails',
    );
  }
  await expectRefusal(
    stranger.post('/api/portal/login', { email: 'office@hotel.example', password: 'not hers' }),
    403,
    'Email not verified',
  );
  // The token of the verification link is accepted as if it were one for a reset. Using it proves
  // the address, replaces the password and clears the token, hence the refusal of the second
  // attempt.
  const chosen = { token: second, newPassword: 'her own password' };
  assert.equal((await stranger.post('/api/portal/reset-password', chosen)).status, 200);
  await expectRefusal(stranger.post('/api/portal/reset-password', chosen), 400, 'Invalid or expired reset token');
  await expectRefusal(
    stranger.post('/api/portal/login', { email: 'office@hotel.example', password: 'not hers' }),
    401,
    'Invalid email or password',
  );
  const visitor = await signIn('office@hotel.example', 'her own password');
  assert.equal((await visitor.get('/api/portal/dashboard')).body.customer.customer_name, 'Harbour Hotel');
  // A verified account is not cleared away by a new registration, unlike the unproved ones before.
  await expectRefusal(register(), 409, 'Email already registered');
  const { rows } = await query('SELECT token FROM customer_portal_sessions');
  assert.ok(rows.every(({ token }) => /^[0-9a-f]{64}$/.test(token)));
});

// Members skip the proof by mail, but are bound to customers of their own company and to a role
// that may write.
test('members give access and take it back, each in their own company', async () => {
  const { books, customer } = await shop();
  const id = await customer('Harbour Hotel', null);
  // The customer has no address on file; for members that does not matter, since they are looked
  // up by company instead.
  const account = { email: 'ann@hotel.example', password: 'for the start', customerId: id };
  const other = await shop();
  await expectRefusal(other.books.post('/api/portal/register', account), 404, 'Customer not found');
  const viewer = await books.addMember('viewer');
  assert.equal((await viewer.post('/api/portal/register', account)).status, 403);
  assert.equal((await books.post('/api/portal/register', account)).body.user.emailVerified, true);
  // Two different conflicts: here the customer has an account already under another address, below
  // the address is in use in another company.
  const second = { ...account, email: 'bob@hotel.example' };
  await expectRefusal(books.post('/api/portal/register', second), 409, 'Customer already has portal account');
  const taken = { ...account, customerId: await other.customer('Inn', null) };
  await expectRefusal(other.books.post('/api/portal/register', taken), 409, 'Email already registered');

  const visitor = await signIn(account.email, account.password);
  const { statistics, accounts, activity, portal_url } = (await books.get('/api/portal/admin/accounts')).body;
  assert.deepEqual(statistics, { total: 1, active_this_month: 1, pending: 0 });
  assert.deepEqual([accounts[0].customer_id, activity[0].action_type], [id, 'login']);
  assert.match(portal_url, /\/customer-portal\.html$/);
  assert.deepEqual((await other.books.get('/api/portal/admin/accounts')).body.accounts, []);
  // Has to come before the real revocation: the account still exists, and the refusal shows that
  // the company is compared as well.
  await expectRefusal(other.books.delete(`/api/portal/admin/revoke/${id}`), 404, 'This customer has no portal account');
  assert.equal((await books.delete(`/api/portal/admin/revoke/${id}`)).status, 200);
  await expectRefusal(visitor.get('/api/portal/dashboard'), 401, 'Invalid or expired session');
  await expectRefusal(stranger.get('/api/portal/dashboard'), 401, 'Authentication required');
});

// One customer goes through all the settings in turn, and each step builds on the address,
// password or session that the one before has left.
test('customers keep their own details, address and password', async () => {
  const { books, customer } = await shop();
  // Takes the name that the other customer will ask for, so that the change below ends in 'Inn 2'.
  await customer('Inn', null);
  const id = await customer('Harbour Hotel', 'office@harbour.example');
  const contact = { contact_name: 'Ann', email: 'office@harbour.example', phone: '555-0100' };
  await books.post(`/api/customers/${id}/contacts`, contact);
  await books.post('/api/portal/register', {
    email: 'office@harbour.example',
    password: 'first password',
    customerId: id,
  });
  const visitor = await signIn('office@harbour.example', 'first password');

  // An empty city is stored as null, and the blank name in the next request leaves 'Inn 2' as it
  // was.
  await visitor.patch('/api/portal/account/profile', { name: 'Inn', phone: '555-0199', city: '', zip: '10001' });
  await visitor.patch('/api/portal/account/profile', { name: ' ' });
  const { profile } = (await visitor.get('/api/portal/account/profile')).body;
  assert.deepEqual(
    [profile.name, profile.phone, profile.address.city, profile.address.zip],
    ['Inn 2', '555-0199', null, '10001'],
  );
  const [primary] = (await books.get(`/api/customers/${id}/contacts`)).body.contacts as { phone: string }[];
  assert.equal(primary!.phone, '555-0199', 'Or the next change of the contact would bring the old one back');

  const change = { newEmail: 'new@harbour.example', password: 'first password' };
  await expectRefusal(
    visitor.post('/api/portal/account/change-email', { ...change, password: 'x' }),
    401,
    'Invalid password',
  );
  // No mail can leave yet. The address must stay the old one, and the same change is repeated once
  // mails are caught.
  assert.equal((await visitor.post('/api/portal/account/change-email', change)).status, 500, 'Nothing changes unsent');
  const mails = await catchMail(books);
  assert.equal((await visitor.post('/api/portal/account/change-email', change)).body.newEmail, 'new@harbour.example');
  // The running session outlives the change of address, but a new login has to wait for the proof.
  assert.equal((await visitor.get('/api/portal/account/profile')).body.profile.email, 'new@harbour.example');
  const credentials = { email: 'new@harbour.example', password: 'first password' };
  await expectRefusal(stranger.post('/api/portal/login', credentials), 403, 'Email not verified');
  const path = `/api/portal/verify-email/${linkIn(mails.at(-1)!, /verify-email\/(\w+)/)}`;
  // This account has signed in before, so the link verifies at once, even for a browser, and asks
  // for no new password.
  const page = await fetch(server.url + path, { headers: { Accept: 'text/html' }, redirect: 'manual' });
  assert.equal(page.headers.get('location'), '/customer-portal.html#verified', 'The password is theirs already');

  const passwords = { currentPassword: 'first password', newPassword: 'second password' };
  await expectRefusal(
    visitor.post('/api/portal/account/change-password', { ...passwords, newPassword: 'short' }),
    400,
    /at least 8 characters long/,
  );
  assert.equal((await visitor.post('/api/portal/account/change-password', passwords)).status, 200);
  await expectRefusal(visitor.get('/api/portal/dashboard'), 401, 'Invalid or expired session');

  assert.equal((await stranger.post('/api/portal/forgot-password', { email: 'nobody@example.org' })).status, 200);
  assert.equal((await stranger.post('/api/portal/forgot-password', { email: 'new@harbour.example' })).status, 200);
  // The reset mail is sent without being waited for, so it may arrive after the answer. The word
  // tells it from the verification mail, whose subject does not contain it.
  while (!mails.at(-1)!.subject.includes('password')) await new Promise((resolve) => setTimeout(resolve, 5));
  const token = linkIn(mails.at(-1)!, /#reset=(\w+)/);
  assert.equal(
    (await stranger.post('/api/portal/reset-password', { token, newPassword: 'third password' })).status,
    200,
  );

  // A new login is needed, as the change of password ended the earlier session.
  const again = await signIn('new@harbour.example', 'third password');
  const choices = { emailInvoices: true, emailReceipts: true, emailSubscriptions: true, emailMarketing: false };
  assert.deepEqual((await again.get('/api/portal/account/notifications')).body, { notifications: choices });
  await again.patch('/api/portal/account/notifications', { emailInvoices: false });
  assert.equal((await again.get('/api/portal/account/notifications')).body.notifications.emailInvoices, false);
  const log = (await again.get('/api/portal/account/activity?limit=2')).body;
  assert.deepEqual([log.activity.length, log.pagination.limit, log.pagination.totalPages > 1], [2, 2, true]);

  // The text is right but for its capitals, which count.
  const end = { password: 'third password', confirmationText: 'delete my account' };
  await expectRefusal(again.delete('/api/portal/account', end), 400, 'Incorrect confirmation text');
  assert.equal(
    (await again.delete('/api/portal/account', { ...end, confirmationText: 'DELETE MY ACCOUNT' })).status,
    200,
  );
  assert.equal((await books.get(`/api/customers/${id}`)).body.is_active, false);
});

test('what customers can do in the company’s name has limits', async () => {
  const { books, customer } = await shop();
  const account = { email: 'loud@example.org', password: 'first password' };
  const customerId = await customer('Hotel', account.email);
  await books.post('/api/portal/register', { ...account, customerId });
  const visitor = await signIn(account.email, account.password);
  // 101 characters, one more than allowed.
  await expectRefusal(
    visitor.patch('/api/portal/account/profile', { name: 'x'.repeat(101) }),
    400,
    'Customer name must be between 2 and 100 characters',
  );
  // The second change sends a British postcode without its country, and has to be judged by the
  // country stored with the first.
  assert.equal((await visitor.patch('/api/portal/account/profile', { zip: 'SW1A 1AA', country: 'UK' })).status, 200);
  assert.equal((await visitor.patch('/api/portal/account/profile', { zip: 'SW1A 2AA' })).status, 200);

  const mails = await catchMail(books);
  const writeTo = (newEmail: string) =>
    visitor.post('/api/portal/account/change-email', { newEmail, password: account.password });
  for (const name of ['a', 'b', 'c', 'd', 'e']) await writeTo(`${name}@elsewhere.example`);
  assert.equal(mails.length, 3, 'Nobody sends e-mails to the world through the company');

  // Archiving the company ends running sessions and refuses new ones, even with the right
  // password.
  await books.put(`/api/companies/${books.companyId}/archive`, {});
  await expectRefusal(visitor.get('/api/portal/dashboard'), 401, 'Invalid or expired session');
  await expectRefusal(
    stranger.post('/api/portal/login', { ...account, email: 'c@elsewhere.example' }),
    403,
    'Account is disabled',
  );
});

test('guessing a password ends after ten wrong ones, and locks nobody out at home', async () => {
  const { books, customer } = await shop();
  const account = {
    email: 'guessed@example.org',
    password: 'hard to guess',
    customerId: await customer('Hotel', null),
  };
  await books.post('/api/portal/register', account);
  // Hides the signIn of the module: this one sets the client's address and answers the raw
  // response, since refusals are expected.
  const signIn = (ip: string, password: string) =>
    callerWith(server.url, { 'X-Forwarded-For': ip }).post('/api/portal/login', { email: account.email, password });
  assert.equal((await signIn('203.0.113.5', account.password)).status, 200);
  for (let wrong = 0; wrong < 10; wrong += 1) await signIn('198.51.100.7', 'wrong');
  // Even the right password is refused, from an address that has made no mistake: the ten wrong
  // ones count against the account, not only against their sender.
  assert.equal((await signIn('198.51.100.8', account.password)).status, 429);
  assert.equal((await signIn('203.0.113.5', account.password)).status, 200);
});
