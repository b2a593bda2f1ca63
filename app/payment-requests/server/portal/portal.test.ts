/*
 * Drives the portal through the server's HTTP routes, against a test cloud and a test portal that
 * payees submit to. The tests share one server, cloud, portal and owner, and each creates
 * companies of its own so that submissions don't mix. Failures are queued in cloud.planned by
 * path, before the request that is to meet them. Since changes are told to the portal in the
 * background, a test pulls, checks or calls tellPortal before it looks at what the portal knows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { PayeePortal } from '../../../../tools/testing/payee-portal.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { tellPortal } from './portal-sync.ts';

const server = await startTestServer();
const cloud = await startBankCloud();
const portal = new PayeePortal(cloud);
const owner = await server.register();

/**
 * Answers how many submissions became new requests. Like check below, it first makes the server
 * tell the portal what is missing, and several tests use it for that alone.
 */
const pull = async (books: CompanySession) => (await books.post('/api/tamrix/sync/pull')).body.imported;
const check = async (books: CompanySession) => (await books.get('/api/tamrix/sync/check')).body.pending_count;
const list = async (books: CompanySession) => (await books.get('/api/tamrix/requests')).body.requests;
/**
 * The default name comes back further down, in the list of what is still open.
 */
const createLink = async (books: CompanySession, name = 'Workshop') =>
  (await books.post('/api/tamrix/portal-profiles', { name, access_mode: 'link' })).body.profile;

test('a submission becomes one request, with its receipt, however often it is pulled', async () => {
  const books = await owner.createCompany('Harbour');
  const profile = await createLink(books);
  assert.match(profile.share_url, /\/tamrix\?t=[0-9a-f]{48}$/);
  const filled = {
    title: 'Fuel',
    amount: '$1,250.50',
    submitted_by_name: 'Ann',
    submitted_by_email: 'ann@example.com',
  };
  // Fields that are not for a payee to set. The request below must come out pending, without
  // vendor and without extra addresses.
  const sly = { status: 'approved', vendor_id: 1, transaction_id: 1, additional_notify_emails: ['x@example.com'] };
  const receipt = { 'receipt.png': Buffer.from('picture') };
  portal.submit('Harbour', { share_token: profile.share_token, ...filled, ...sly }, receipt);
  assert.equal(await check(books), 1);
  // The answer to the acknowledgement is lost, then two windows pull at once.
  cloud.planned.push({ path: '/acknowledge', status: 0 }, { path: '/acknowledge', status: 0 });
  // The import counts although its acknowledgement got no answer.
  assert.equal(await pull(books), 1);
  // The portal still hands out the unacknowledged submission, so both pulls meet it again, at the
  // same time, and neither may import it twice.
  assert.deepEqual(await Promise.all([pull(books), pull(books)]), [0, 0]);
  const [request] = await list(books);
  assert.partialDeepStrictEqual(request, {
    title: 'Fuel',
    amount: '1250.50',
    status: 'pending',
    submitted_by_name: 'Ann',
    portal_profile_id: profile.id,
    additional_notify_emails: null,
    vendor_id: null,
    attachment_count: 1,
  });
  // One receipt mail, although the submission was pulled three times.
  assert.deepEqual(await portal.mailedTo('Received: Fuel', 1), ['ann@example.com']);

  // Deleted here, it stays deleted, although the portal hands it out again.
  const waiting = { id: 'submission-1', submitted_at: new Date().toISOString(), ...filled };
  await books.delete(`/api/tamrix/requests/${request.id}`);
  // Puts the submission back under the id it had at first; under another id it would count as new
  // and be imported.
  portal.waiting.set('Harbour', [waiting]);
  assert.deepEqual([await pull(books), await list(books), await check(books)], [0, [], 0]);
});

test('what a payee sent is kept, also where it can hardly be read', async () => {
  const books = await owner.createCompany('Quay');
  // Text, a negative number and no amount at all: each is imported with 0.00 and needs_info
  // instead of being refused.
  for (const amount of ['about fifty', -5, undefined]) portal.submit('Quay', { description: 'Nails', amount });
  const id = portal.submit('Quay', { title: 'Rope', amount: 5 }, { 'lost.png': Buffer.from('x') });
  // The submission still names its file, but the portal can no longer deliver it. The request has
  // to arrive anyway, with a message that names what is lost.
  portal.files.delete(`${id}-0`);
  assert.equal(await pull(books), 4);
  const requests = (await list(books)).sort((a: any, b: any) => a.id - b.id);
  const read = requests.map((each: any) => [each.title, each.amount, each.status]);
  assert.equal(read.filter(([, amount, status]: any) => amount === '0.00' && status === 'needs_info').length, 3);
  const described = requests.map((each: any) => each.description);
  // The amount column can't hold such text, so it is kept below the description.
  assert.ok(described.includes('Nails\n\nAmount as submitted: about fifty'));
  const rope = requests.find((each: any) => each.title === 'Rope');
  const { messages } = (await books.get(`/api/tamrix/requests/${rope.id}`)).body;
  assert.match(messages[0].message, /lost.png/);

  // What can't be told apart waits there, and holds up nobody.
  portal.waiting.set('Quay', [{ title: 'Nameless' }, { title: 'Nameless too' }]);
  // Comes after the set above, which replaces the whole waiting list. Only this one has an id: it
  // is imported, and the two nameless ones remain pending.
  portal.submit('Quay', { title: 'Tar', amount: 5 });
  assert.deepEqual([await pull(books), await check(books)], [1, 2]);
});

test('each company has its own submissions, whatever it is called later', async () => {
  const books = await owner.createCompany('Oak');
  const namesake = await owner.createCompany('Oak');
  // Nobody is asked before there is anything to ask for.
  const calls = cloud.calls.length;
  // The array is evaluated from left to right, so the second value is the number of calls after
  // the check: it must not have grown.
  assert.deepEqual([await check(books), cloud.calls.length], [0, calls]);
  // The order matters: the first company gets the identifier Oak, and the second, finding it
  // taken, gets its id as text.
  await createLink(books);
  await createLink(namesake);
  // The identifier was chosen before the new name, so submissions to Oak must still reach this
  // company.
  await query("UPDATE companies SET name = 'Elm' WHERE id = $1", [books.companyId]);
  portal.submit('Oak', { title: 'Of the first', amount: 1 });
  portal.submit(String(namesake.companyId), { title: 'Of the second', amount: 1 });
  assert.deepEqual([await pull(books), await pull(namesake)], [1, 1]);
  assert.deepEqual([(await list(books))[0].title, (await list(namesake))[0].title], ['Of the first', 'Of the second']);
});

test('ended access ends at the portal, and what came through it afterwards is left out', async () => {
  const books = await owner.createCompany('Pier');
  const profile = await createLink(books);
  const path = `/api/tamrix/portal-profiles/${profile.id}`;
  // The default time is taken anew at each call. The profile id goes along with every token, so it
  // can't tell the old link from the new one.
  const submit = (share_token: string, title: string, submitted_at = new Date().toISOString()) =>
    portal.submit('Pier', { share_token, desktop_profile_id: profile.id, title, amount: 1, submitted_at });
  submit(profile.share_token, 'In time');
  // The service misses that the old link has ended, so it goes on accepting submissions through it
  // until the next exchange.
  cloud.planned.push({ path: '/portal-profiles', status: 503 });
  const replaced = (await books.post(`${path}/rotate-token`)).body.profile;
  assert.notEqual(replaced.share_token, profile.share_token);
  // The name comes from the ended-access record, as the profile itself is still active, only
  // outdated.
  const { still_open, profiles } = (await books.get('/api/tamrix/portal-profiles')).body;
  assert.deepEqual([still_open, profiles[0].is_outdated], [['Workshop'], true]);
  // One second ahead, so that it surely falls after the moment the link ended.
  submit(profile.share_token, 'Too late', new Date(Date.now() + 1000).toISOString());
  submit(replaced.share_token, 'By the new link', new Date(Date.now() + 1000).toISOString());
  // What came by the old link before it was replaced still counts, as does the new link; only the
  // late one is left out.
  assert.equal(await pull(books), 2);
  assert.deepEqual((await list(books)).map((each: any) => each.title).sort(), ['By the new link', 'In time']);
  // The pull has told the end of the old link first and then the profile with its new one.
  assert.deepEqual([portal.links.has(profile.share_token), portal.links.has(replaced.share_token)], [false, true]);
  assert.deepEqual((await books.get('/api/tamrix/portal-profiles')).body.still_open, []);

  cloud.planned.push({ path: '/portal-profiles', status: 503 });
  await books.put(path, { name: 'Workshop', access_mode: 'login' });
  // The portal hasn't heard that the profile now asks for a login and takes this, but the pull
  // leaves it out.
  submit(replaced.share_token, 'Not invited', new Date(Date.now() + 1000).toISOString());
  assert.equal(await pull(books), 0);
  // Opens the link again, so that deleting the profile has something to end.
  await books.put(path, { name: 'Workshop', access_mode: 'link' });

  await books.delete(path);
  await check(books);
  assert.equal(portal.links.has(replaced.share_token), false);
  submit(replaced.share_token, 'After all', new Date(Date.now() + 1000).toISOString());
  // The two requests are those from before; nothing is imported and nothing stays pending.
  assert.deepEqual([await pull(books), await check(books), (await list(books)).length], [0, 0, 2]);
});

test('nobody sends requests to a company while it is archived', async () => {
  const books = await owner.createCompany('Mole');
  const { share_token } = await createLink(books);
  for (const [change, isOpen] of [
    ['archive', false],
    ['unarchive', true],
  ] as const) {
    assert.equal((await books.put(`/api/companies/${books.companyId}/${change}`, {})).status, 200);
    // The exchange that the change itself starts is not awaited by anyone. This one queues behind
    // it, so both are over when the links are looked at.
    await tellPortal(books.companyId);
    assert.equal(portal.links.has(share_token), isOpen);
  }
});

test('an invitation reaches its payee, though portal and mail fail at first', async () => {
  const books = await owner.createCompany('Dock');
  const link = await createLink(books);
  const invite = (fields: object) =>
    books.post('/api/tamrix/portal-users', { email: 'Bob@example.com', name: 'Bob', ...fields });
  assert.match((await invite({ portal_profile_id: link.id })).body.error, /shared-link portal/);
  // Queued before the invitation, because its mail goes out right after the commit. The portal's
  // refusal carries its own error text, which push-invite has to pass on.
  cloud.planned.push(
    { path: '/email-relay', status: 503 },
    { path: '/portal-users', status: 422, body: { error: 'Full' } },
  );
  const { portal_user: bob } = (await invite({})).body;
  assert.match(bob.invite_token, /^[0-9a-f]{64}$/);
  const pushed = await books.post('/api/tamrix/sync/push-invite', { portal_user_id: bob.id });
  assert.partialDeepStrictEqual(pushed.body, { success: false, error: 'Full' });
  // The address differs in case only, and still counts as the same person.
  assert.match((await invite({ email: 'bob@EXAMPLE.com' })).body.error, /already exists/);
  const shown = async () => (await books.get('/api/tamrix/portal-users')).body.portal_users[0];
  // The refused push has left cloud_state at 'telling', which the list shows as waiting for the
  // portal.
  assert.equal((await shown()).waits_for, 'portal');
  // Tells the portal again and then sends the mail that failed, so nothing is waited for
  // afterwards.
  await check(books);
  assert.deepEqual([(await shown()).waits_for, 'invite_token' in (await shown())], [null, false]);
  assert.deepEqual(await portal.mailedTo('invited to Tamrix — Dock', 1), ['Bob@example.com']);
  assert.equal(portal.users.get('Dock: Bob@example.com')!.is_active, true);

  portal.submit('Dock', { portal_user_email: 'bob@example.com', title: 'Chain', amount: 1 });
  await pull(books);
  assert.equal((await shown()).request_count, 1);
  assert.equal((await books.patch(`/api/tamrix/portal-users/${bob.id}/toggle`)).body.is_active, false);
  await check(books);
  assert.equal(portal.users.get('Dock: Bob@example.com')!.is_active, false);
  await books.delete(`/api/tamrix/portal-users/${bob.id}`);
  // The request outlives the user who sent it.
  assert.equal((await list(books)).length, 1);
});

test('a profile takes what it is sent as far as it makes sense', async () => {
  const books = await owner.createCompany();
  const save = async (fields: object) => (await books.post('/api/tamrix/portal-profiles', fields)).body;
  // Both complaints come in one answer, so the form needn't be sent twice to learn of them.
  const error = 'Profile name is required. Pick a payment method to show, or turn that option off';
  assert.equal((await save({ show_payment_method: true })).error, error);
  // Zero, text and a missing value fall back to 50, 5000 is cut to the maximum of 1000, and 12.9
  // loses its fraction.
  for (const [given, kept] of [
    [0, 50],
    ['abc', 50],
    [undefined, 50],
    [5000, 1000],
    [12.9, 12],
  ] as const)
    assert.equal((await save({ name: 'P', max_submissions_per_day: given })).profile.max_submissions_per_day, kept);
  const { profile } = await save({
    name: 'Staff',
    access_mode: 'sms',
    receipt_policy: 'x',
    share_token_expires_at: '2027-05-01',
  });
  // Unknown choices fall back instead of being refused: 'sms' to login and 'x' to off. The expiry
  // date isn't kept either, as a login profile has no link to expire.
  assert.partialDeepStrictEqual(profile, {
    access_mode: 'login',
    receipt_policy: 'off',
    zelle_field_mode: 'optional',
    share_token_expires_at: null,
    share_url: null,
  });
  const path = `/api/tamrix/portal-profiles/${profile.id}`;
  assert.match((await books.post(`${path}/rotate-token`)).body.error, /Only shared-link/);
  assert.match((await books.get(`${path}/qr?format=pdf`)).body.error, /no share link/);
  const opened = (await books.put(path, { name: 'Staff', access_mode: 'link' })).body.profile;
  // Going to login and back must give the same address, so that links and QR codes already handed
  // out work again.
  await books.put(path, { name: 'Staff', access_mode: 'login' });
  assert.equal(
    (await books.put(path, { name: 'Staff', access_mode: 'link' })).body.profile.share_url,
    opened.share_url,
  );
  for (const [format, start] of [
    ['png', 'PNG'],
    ['pdf', '%PDF'],
  ] as const)
    assert.ok((await books.get(`${path}/qr?format=${format}`)).body.slice(0, 8).includes(start));
});
