/*
 * Drives the payment desk over HTTP on a running test server and checks answers, stored state and
 * mails. The tests share the server, one registered owner and one portal that collects the mails,
 * but each test creates its own companies, so its counts and lists start empty. Requests are made,
 * read and decided through three small helpers. Within a test the steps build on each other, so
 * moving one changes what the later ones find. The database is touched directly only to backdate
 * requests and to remove a member.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { PayeePortal } from '../../../../tools/testing/payee-portal.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
/**
 * All tests mail into this one portal, so the checks look for mails by words in the subject. A new
 * test needs titles that no other test uses.
 */
const portal = new PayeePortal(await startBankCloud());
const owner = await server.register();

/**
 * Fields given by the test override the title and the amount of 50, because they are spread last.
 * The 201 is checked here, with the body as the message, so a test that fails at its setup shows
 * why.
 */
const ask = async (books: CompanySession, fields: object) => {
  const { status, body } = await books.post('/api/tamrix/requests', { title: 'Fuel', amount: 50, ...fields });
  assert.equal(status, 201, JSON.stringify(body));
  return body.request;
};
const detail = async (books: CompanySession, id: number) => (await books.get(`/api/tamrix/requests/${id}`)).body;
/**
 * Returns the answer unchecked, because many callers expect a refusal. `further` carries notes or
 * the version of the terms that was seen.
 */
const decide = (books: CompanySession, id: number, status: string, further = {}) =>
  books.patch(`/api/tamrix/requests/${id}/status`, { status, ...further });

test('requests are counted, searched, sorted and paged', async () => {
  const books = await owner.createCompany();
  const other = await owner.createCompany();
  // Stands in another company with the same owner: it must never turn up in the lists and counts
  // below.
  const foreign = await ask(other, {});
  const days: Record<string, string> = { Wood: '2024-03-30', '100% linen': '2024-03-31', Nails: '2024-04-01' };
  const ids: Record<string, number> = {};
  for (const [title, day] of Object.entries(days)) {
    // The amount follows from the length of the title: Wood is 400, Nails 500 and "100% linen"
    // 1000. Sorted as text, 1000 would come before 400, so the case for `sort_by=amount` also
    // shows that amounts are compared as numbers.
    ids[title] = (
      await ask(books, { title, amount: title.length * 100, category: title === 'Wood' ? 'Site' : null })
    ).id;
    // One minute before midnight, so `date_to=2024-03-31` finds the linen only if the whole last
    // day counts.
    await query('UPDATE tamrix_requests SET created_at = $2 WHERE id = $1', [ids[title], new Date(`${day}T23:59:00`)]);
  }
  // Puts the total before the titles. With `limit=1&offset=1` it stays 3 although one title is
  // listed, so it counts the matches and not the page.
  const titles = async (filters: string) => {
    const { requests, total } = (await books.get(`/api/tamrix/requests?${filters}`)).body;
    return [total, ...requests.map((request: any) => request.title)];
  };
  // Without filters the newest comes first. `0%25` is "0%" once decoded and must match the sign in
  // the title, and `NAIL` shows that case doesn't matter. Both ends of the range from 400 to 500
  // are included.
  for (const [filters, expected] of [
    ['', [3, 'Nails', '100% linen', 'Wood']],
    ['status=all&sort_by=amount&sort_dir=asc', [3, 'Wood', 'Nails', '100% linen']],
    ['date_to=2024-03-31', [2, '100% linen', 'Wood']],
    ['date_from=2024-03-31', [2, 'Nails', '100% linen']],
    ['search=0%25', [1, '100% linen']],
    ['search=NAIL', [1, 'Nails']],
    ['amount_min=400&amount_max=500', [2, 'Nails', 'Wood']],
    ['category=Site', [1, 'Wood']],
    ['limit=1&offset=1', [3, '100% linen']],
  ] as const)
    assert.deepEqual(await titles(filters), expected, filters);
  assert.deepEqual((await books.get('/api/tamrix/categories')).body.categories, ['Site']);

  // What belongs to others is passed over, and changes nothing there.
  const request_ids = [ids.Wood, foreign.id, ids.Nails];
  const batch = await books.post('/api/tamrix/requests/batch-status', { request_ids, status: 'cancelled' });
  assert.deepEqual([batch.body.updated, batch.body.message], [2, '2 requests updated to cancelled']);
  assert.equal((await detail(other, foreign.id)).request.status, 'pending');
  const { stats } = (await books.get('/api/tamrix/stats')).body;
  // Wood and Nails are cancelled by now: they still count in the total of 3, but the linen with
  // its 1000 is the one left pending.
  assert.partialDeepStrictEqual(stats, { pending_count: 1, total_count: 3, pending_amount: 1000, paid_amount: 0 });
});

// Follows one request through edits and the saving of its payee. Each rename decides whether the
// next save finds a vendor in its way.
test('an edit changes what it names, and a payee becomes a vendor once', async () => {
  const books = await owner.createCompany();
  const payee = { pay_to_type: 'vendor', pay_to_name: 'Oak', pay_to_zelle_phone: '555 123 4567' };
  const { id } = await ask(books, { ...payee, preferred_payment_method: 'Zelle', due_date: '2027-02-01' });
  const change = async (fields: object) => (await books.patch(`/api/tamrix/requests/${id}`, fields)).body.request;
  const emails = ['a@oak.example', '', 'b@oak.example'];
  // The empty address is dropped and the fields that weren't named stay. Nothing that approvers
  // approve has changed, so the version is still 1.
  assert.partialDeepStrictEqual(await change({ additional_notify_emails: emails }), {
    ...payee,
    preferred_payment_method: 'Zelle',
    due_date: '2027-02-01',
    additional_notify_emails: ['a@oak.example', 'b@oak.example'],
    terms_version: 1,
  });
  // Blank doesn't mean the same everywhere: an empty name keeps Oak, an empty date clears it, and
  // a payment method that isn't accepted becomes null. The amount goes from 50 to 60, which takes
  // the version from 1 to 2.
  const changed = await change({ pay_to_name: '', due_date: '', preferred_payment_method: 'Venmo', amount: 60 });
  assert.partialDeepStrictEqual(changed, {
    pay_to_name: 'Oak',
    due_date: null,
    preferred_payment_method: null,
    terms_version: 2,
  });
  assert.equal((await books.patch(`/api/tamrix/requests/${id}`, { amount: 'much' })).status, 400);

  const save = () => books.post(`/api/tamrix/requests/${id}/save-as-vendor`);
  // A vendor of the same name made elsewhere. The request isn't linked to it, so saving gets past
  // the check for a link and fails on the name, the second time as well.
  await books.post('/api/vendors', { vendorName: 'Oak' });
  assert.match((await save()).body.error, /^Failed to save as vendor: .*already exists/);
  assert.equal((await save()).status, 409);
  // No vendor is called Oak Ltd yet, so the rename leaves the request without a link and the next
  // save can create one. The save after that meets the link.
  await change({ pay_to_name: 'Oak Ltd' });
  assert.partialDeepStrictEqual((await save()).body.vendor, { vendor_name: 'Oak Ltd', zelle_phone: '555 123 4567' });
  assert.match((await save()).body.error, /already linked/);
  const { request, activity } = await detail(books, id);
  assert.deepEqual([request.vendor_name, activity[0].action], ['Oak Ltd', 'save_as_vendor']);
  // Another payee is another vendor, or none.
  const vendorOf = async (fields: object) => (await change(fields)).pay_to_vendor_id;
  const { id: oakId } = (await books.get('/api/vendors')).body.find((vendor: any) => vendor.vendor_name === 'Oak');
  // The two changes run in this order. The name Oak finds the vendor made earlier and not the one
  // just saved, and a payee of type `submitter` then removes the link.
  assert.deepEqual(
    [await vendorOf({ pay_to_name: 'Oak' }), await vendorOf({ pay_to_type: 'submitter' })],
    [oakId, null],
  );
  // Made without a payee type, which counts as a reimbursement, so there is no vendor to save.
  const reimbursement = await ask(books, {});
  assert.match(
    (await books.post(`/api/tamrix/requests/${reimbursement.id}/save-as-vendor`)).body.error,
    /reimbursement/,
  );
});

// Takes one request from the small chain to the large one and follows who still has to approve it
// after each step.
test('each amount has its approvers, and they approve what they have seen', async () => {
  const books = await owner.createCompany();
  const [manager, viewer, clerk] = await Promise.all(
    ['manager', 'viewer', 'bookkeeper'].map((role) => books.addMember(role)) as [any, any, any],
  );
  // Registered on the server but not a member of this company, so they can't be an approver in it.
  const stranger = await server.register();
  const step = (person: { userId: number }, is_required = true) => ({ approver_user_id: person.userId, is_required });
  const create = (chain: object, by = books) => by.post('/api/tamrix/approval-chains', chain);
  assert.equal((await create({ name: 'Mine', steps: [] }, clerk)).status, 403);
  // Small ends at 100 and Large begins there, so both cover exactly 100.
  await create({ name: 'Small', max_amount: 100, is_default: true, steps: [step(manager)] });
  const large = { name: 'Large', min_amount: 100, steps: [step(viewer), step(manager)] };
  const { id: largeId } = (await create(large)).body.chain;
  const chains = async () => (await books.get('/api/tamrix/approval-chains')).body.chains;
  // A bad approver leaves the chain as it was.
  const path = `/api/tamrix/approval-chains/${largeId}`;
  // The first step is valid and the second isn't. Large must still have its two steps afterwards,
  // so nothing may be replaced before all approvers are checked.
  assert.equal((await books.put(path, { steps: [step(manager), step(stranger)] })).status, 400);
  assert.deepEqual(
    (await chains()).map((chain: any) => [chain.name, chain.step_count]),
    [
      ['Small', 1],
      ['Large', 2],
    ],
  );

  // 99.99 lies below Large, so the manager is the one approver, and having a chain makes the first
  // status `awaiting_approval`.
  const { id, status } = await ask(clerk, { amount: 99.99 });
  assert.equal(status, 'awaiting_approval');
  const missing = async () => (await detail(books, id)).missing_approvals;
  await decide(manager, id, 'approved', { terms_version: 1 });
  assert.deepEqual(await missing(), []);
  // The amount where both meet belongs to the chain with the higher minimum.
  await clerk.patch(`/api/tamrix/requests/${id}`, { amount: 100 });
  // The edit to 100 raises the version to 2, so the manager's approval of version 1 no longer
  // counts, and the viewer is now needed too.
  assert.deepEqual(await missing(), [viewer.username, manager.username]);
  const late = await decide(manager, id, 'approved', { terms_version: 1 });
  assert.deepEqual([late.status, late.body.changedMeanwhile], [409, true]);
  // The same stale version as above, sent through the batch route, where it is looked up by the
  // request's id.
  const batch = { request_ids: [id], status: 'approved', terms_versions: { [id]: 1 } };
  assert.equal((await manager.post('/api/tamrix/requests/batch-status', batch)).status, 409);

  // A viewer decides on what names them, and writes nothing else.
  assert.equal((await decide(viewer, id, 'paid')).status, 403);
  // This request is over the usual 50 and so falls under Small, which doesn't name the viewer.
  assert.equal((await decide(viewer, (await ask(clerk, {})).id, 'approved')).status, 403);
  // Sent without a version, which is accepted: the comparison is made just for callers who say
  // what they saw.
  assert.equal((await decide(viewer, id, 'approved', { notes: 'Fine' })).status, 200);
  assert.deepEqual(await missing(), [manager.username]);
  await manager.post('/api/tamrix/requests/batch-status', { ...batch, terms_versions: { [id]: 2 } });
  assert.deepEqual(await missing(), []);
  // A later rejection takes back the approval given in the batch, so the manager is missing again.
  await decide(manager, id, 'rejected');
  assert.deepEqual(await missing(), [manager.username]);
  // Someone who has left the company isn't waited for any more, but their decision stays in the
  // list of approvals, as the next check shows.
  await query('DELETE FROM company_users WHERE company_id = $1 AND user_id = $2', [books.companyId, manager.userId]);
  assert.deepEqual(await missing(), []);
  const { approvals } = await detail(books, id);
  assert.deepEqual(
    approvals.map((each: any) => [each.approver_name, each.status, each.notes]),
    [
      [viewer.username, 'approved', 'Fine'],
      [manager.username, 'rejected', null],
    ],
  );
  // The mail about the amount of $100.00 goes to both approvers of Large, although the request
  // began under Small.
  assert.deepEqual(await portal.mailedTo('awaiting approval — $100.00', 2), [
    `${manager.username}@example.com`,
    `${viewer.username}@example.com`,
  ]);
});

test('whoever a request concerns gets an e-mail, each address once', async () => {
  const books = await owner.createCompany();
  const vendor = { pay_to_type: 'vendor', pay_to_name: 'Elm', pay_to_zelle_email: 'elm@example.com' };
  // ELM differs from the payee's address only in case, so the two must get one mail between them.
  // `nobody` isn't an address and gets none.
  const additional_notify_emails = ['ELM@example.com', 'nobody', 'chief@example.com'];
  const { id } = await ask(books, { ...vendor, title: '<b>Planks</b>', additional_notify_emails });
  const submitter = `${owner.username}@example.com`;
  // The lists are compared in sorted order, where capitals come first. Here Elm's address has the
  // spelling from the extra addresses, and in the mail about the payment it has the payee's own.
  assert.deepEqual(
    await portal.mailedTo('Received: <b>Planks', 3),
    ['ELM@example.com', 'chief@example.com', submitter].sort(),
  );
  // The subject keeps the title as typed, while the HTML of the mail has to escape it, or the
  // title would become markup.
  assert.match(portal.mails.find((mail) => mail.subject.includes('Planks'))!.html, /&lt;b&gt;Planks/);
  await decide(books, id, 'paid');
  assert.deepEqual(
    await portal.mailedTo('Paid: <b>Planks', 3),
    ['chief@example.com', 'elm@example.com', submitter].sort(),
  );
  // With the payee's notice switched off, Elm is missing from the mail about Quiet. That request
  // has no extra addresses either, so the submitter alone is left.
  await books.put('/api/tamrix/settings', { default_notify_payee_on_paid: false, zelle_send_enabled: 'yes' });
  const quiet = await ask(books, { ...vendor, title: 'Quiet' });
  await decide(books, quiet.id, 'paid');
  await decide(books, quiet.id, 'needs_info', { notes: 'Which wood?' });
  assert.deepEqual(await portal.mailedTo('Needed: Quiet', 1), [submitter]);
  assert.deepEqual(await portal.mailedTo('Paid: Quiet', 1), [submitter]);
});

test('messages and files belong to their request', async () => {
  const books = await owner.createCompany();
  const other = await owner.createCompany();
  const { id } = await ask(books, {});
  // A space is kept as a message and an empty text is refused, so the message isn't trimmed before
  // the check.
  const say = (message: string) => books.post(`/api/tamrix/requests/${id}/messages`, { message });
  assert.equal((await say('')).status, 400);
  assert.partialDeepStrictEqual((await say(' ')).body.message, { message: ' ', is_internal: false });
  // `<script>` has 8 characters, and `file_size` must be 8, the size after decoding and not the 12
  // characters of Base64. The name tests quotes and umlauts in the header of the download.
  const page = { file_name: 'größe "1".html', file_type: 'text/html', file_data: btoa('<script>') };
  const upload = (file: object, into = books) => into.post(`/api/tamrix/requests/${id}/attachments`, file);
  assert.equal((await upload({ file_name: 'x' })).status, 400);
  // The request's id is right but the company is not, and that is answered like a request that
  // doesn't exist.
  assert.equal((await upload(page, other)).status, 404);
  const { attachment } = (await upload(page)).body;
  assert.equal(attachment.file_size, 8);
  // Exactly 10 MB once decoded, which makes 13,981,014 characters. It fails if the route's limit
  // for bodies falls below what Base64 needs.
  const large = { file_name: 'scan.pdf', file_data: 'A'.repeat(Math.ceil((10 * 1024 * 1024 * 4) / 3)) };
  assert.equal((await upload(large)).status, 200);
  const path = `/api/tamrix/attachments/${attachment.id}`;
  const served = await books.get(`${path}/download`);
  // Uploaded as text/html but served as plain bytes and as an attachment, so that a browser saves
  // the page instead of running its script. The name arrives percent-encoded, ö as %C3%B6 and ß as
  // %C3%9F.
  assert.equal(served.headers.get('content-type'), 'application/octet-stream');
  assert.match(served.headers.get('content-disposition')!, /^attachment; .*gr%C3%B6%C3%9Fe/);
  assert.deepEqual([(await other.get(`${path}/download`)).status, (await other.delete(path)).status], [404, 404]);
  // That this still succeeds shows that the other company's attempt removed nothing.
  assert.equal((await books.delete(path)).status, 200);
  const { messages, attachments } = await detail(books, id);
  // What is left is the message with the space and the large scan: refused messages and uploads
  // have stored nothing.
  assert.deepEqual([messages.length, attachments.length], [1, 1]);
  await books.delete(`/api/tamrix/requests/${id}`);
  assert.equal((await books.get(`/api/tamrix/requests/${id}`)).status, 404);
});

test('quick links lead to the web and nowhere else', async () => {
  const books = await owner.createCompany();
  const create = (link: object) => books.post('/api/tamrix/quick-links', { label: 'Bank', ...link });
  // One case for each rule: an address that would run a script, a colour that would smuggle in
  // further CSS, and no address at all.
  for (const link of [{ url: 'javascript:alert(1)' }, { url: 'https://bank.example', color: 'red;x' }, {}])
    assert.equal((await create(link)).status, 400);
  const { quick_link: link } = (await create({ url: 'https://bank.example' })).body;
  assert.partialDeepStrictEqual(link, { icon: 'external-link', color: '#1a73e8', display_order: 0, is_active: true });
  const changed = await books.put(`/api/tamrix/quick-links/${link.id}`, { is_active: false });
  // Comparing with the whole earlier link shows that switching it off touches no other field.
  assert.deepEqual(changed.body.quick_link, { ...link, is_active: false });
  assert.equal((await (await owner.createCompany()).delete(`/api/tamrix/quick-links/${link.id}`)).status, 404);
});
