import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import test from 'node:test';
import { startBankCloud } from '../../../tools/testing/bank-cloud.ts';
import { makeTestFolder } from '../../../tools/testing/folder.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { type Answer, type CompanySession, callerWith } from '../../../tools/testing/session.ts';
import { exportCompanyData } from '../../backup/server/company/company-export.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';

const gateways = await startGateways();
const cloud = await startBankCloud();
const mails: { to: string; subject: string; html: string; fromName: string }[] = [];
// The relay accepts whatever it gets, so each mail that reaches it counts as sent and can be
// looked at in mails.
cloud.services.set('email-relay', ({ body }) => {
  mails.push(body as (typeof mails)[number]);
  return { status: 200, body: { success: true } };
});
// Has to be set before the server starts. The callers here connect from loopback, and only with
// this does their X-Forwarded-For count as the address they come from, which the test about
// guessing needs.
process.env.TRUSTED_PROXIES = 'loopback';
const server = await startTestServer();
const owner = await server.register();
/**
 * Carries no Authorization, as people do who open an invitation or sign in.
 */
const visitor = callerWith(server.url);
const portal = '/api/firm-portal';
const outcome = ({ status, body }: Answer) => [status, body.error];

/**
 * The given settings are spread last, so they may override is_portal_enabled too. A refused save
 * fails here and not in some later step.
 */
async function openPortal(name?: string, settings: object = {}): Promise<CompanySession> {
  const books = await owner.createCompany(name);
  const answer = await books.put(`${portal}/settings/${books.companyId}`, { is_portal_enabled: true, ...settings });
  assert.equal(answer.status, 200);
  return books;
}

/**
 * Gives back the whole answer, since several tests expect a refusal.
 */
const invite = (books: CompanySession, email: string, clientName?: string) =>
  books.post(`${portal}/invitations`, { companyId: books.companyId, email, clientName });

/**
 * Goes the way a real client goes, so the portal must be on and the address must have no pending
 * invitation in this company. The token is returned beside the caller because a download can also
 * take it in its address.
 */
async function letIn(books: CompanySession, email: string, password = 'long enough') {
  const { invitation } = (await invite(books, email)).body;
  const { token, user } = (await visitor.post(`${portal}/invite/${invitation.invitation_code}/register`, { password }))
    .body;
  return { ...callerWith(server.url, { Authorization: `Bearer ${token}` }), token, id: user.id as number };
}

// The steps build on each other: settings, invitation, mail, registration, sign-in and removal all
// concern the same client, and the activity at the end counts what happened on the way.
test('a client is invited by mail, registers once, and is out as soon as the firm says so', async () => {
  const books = await owner.createCompany('Harbour <b>Hotel</b>');
  const { companyId } = books;
  const off = 'Portal is not enabled for this company. Enable it in Portal Settings first.';
  // No settings have been saved yet, and a company starts with its portal off.
  assert.deepEqual(outcome(await invite(books, 'ann@example.org')), [400, off]);
  const saved = await books.put(`${portal}/settings/${companyId}`, {
    is_portal_enabled: true,
    firm_name: 'Miller & Partners',
    primary_color: 'red;background:url(//evil)',
    secondary_color: '#112233',
  });
  // The first colour is more than a colour and would carry further styles into a page, so the
  // answer holds the usual one instead. The second is a plain hex value and stays. show_documents
  // was not sent and comes back as true.
  const { primary_color, secondary_color, show_documents } = saved.body.settings;
  assert.deepEqual([primary_color, secondary_color, show_documents], ['#667eea', '#112233', true]);

  const { invitation, portalUrl } = (await invite(books, 'ann@example.org', 'Ann <i>')).body;
  const code = invitation.invitation_code as string;
  assert.equal(portalUrl, `/firm-portal.html?invite=${code}`);
  // Differs from the first address in its capitals only, and counts as the same one.
  const again = await invite(books, 'Ann@Example.org');
  assert.deepEqual(outcome(again), [400, 'A pending invitation already exists for this email']);
  const notify = { companyId, email: 'somebody@else.example', clientName: 'Ann <i>', invitationCode: code };
  assert.equal((await books.post(`${portal}/notify/invitation`, notify)).body.emailSent, true);
  const unknown = await books.post(`${portal}/notify/invitation`, { ...notify, invitationCode: 'other' });
  assert.equal(unknown.body.emailSent, false);
  // Three mails may go to one address of a company. One has left, so two of these pass and the
  // third gets 429; the unknown code before them used up nothing. They run at once and may finish
  // in any order, hence the sort.
  const more = [1, 2, 3].map(() => books.post(`${portal}/notify/invitation`, notify));
  assert.deepEqual((await Promise.all(more)).map(({ status }) => status).sort(), [200, 200, 429]);
  const [mail] = mails.splice(0);
  assert.deepEqual(
    [mail!.to, mail!.fromName, mail!.subject],
    ['ann@example.org', 'Miller & Partners', "Miller & Partners — You're invited to your client portal"],
  );
  // [^] also matches line breaks, which a dot does not, so the greeting and the link may stand on
  // different lines.
  assert.match(mail!.html, new RegExp(`Hi Ann &lt;i&gt;,[^]+/firm-portal\\.html\\?invite=${code}`));

  const shown = (await visitor.get(`${portal}/invite/${code}`)).body.invitation;
  assert.deepEqual([shown.email, shown.firmName], ['ann@example.org', 'Miller & Partners']);
  const register = (password: string) => visitor.post(`${portal}/invite/${code}/register`, { password });
  // This password has 7 characters and the next one 8, the least that is allowed. The refusal must
  // leave the invitation open, or the registrations that follow could not succeed.
  assert.deepEqual(outcome(await register('seven 7')), [400, 'Password must be at least 8 characters']);
  // Both requests hold the same open code at the same moment, and just one of them may turn it
  // into an account.
  const answers = await Promise.all([register('eight  8'), register('eight  8')]);
  assert.deepEqual(answers.map(({ status }) => status).sort(), [200, 400]);
  assert.deepEqual(outcome(await register('eight  8')), [400, 'Invalid, expired, or already used invitation']);
  assert.deepEqual(outcome(await visitor.get(`${portal}/invite/${code}`)), [400, 'This invitation has been accepted']);

  const wrong = [401, 'Invalid email or password'];
  const signIn = (email: string, password: string) => visitor.post(`${portal}/login`, { email, password });
  // A wrong password and an unknown address get the same answer, so nobody learns from it who has
  // an account.
  assert.deepEqual(outcome(await signIn('ann@example.org', 'wrong')), wrong);
  assert.deepEqual(outcome(await signIn('nobody@example.org', 'eight  8')), wrong);
  const { token } = (await signIn('ann@example.org', 'eight  8')).body;
  const client = callerWith(server.url, { Authorization: `Bearer ${token}` });
  const { branding, features } = (await client.get(`${portal}/me`)).body;
  assert.deepEqual([branding.firmName, features.showFinancials], ['Miller & Partners', true]);
  // The token that the client holds must not stand in the table as it is: whoever reads the table
  // could otherwise use the sessions.
  const { rows } = await query('SELECT token FROM firm_portal_sessions');
  assert.ok(!rows.some((row) => row.token === token));

  const [{ id }] = (await books.get(`${portal}/users/${companyId}`)).body.users;
  // The stranger has a company of their own, so these refusals come from access and not from a
  // missing sign-in. A row named by its id looks missing, while a company named in the path is
  // refused openly.
  const stranger = await (await server.register()).createCompany();
  assert.deepEqual(outcome(await stranger.delete(`${portal}/users/${id}`)), [404, 'Portal user not found']);
  assert.deepEqual(outcome(await stranger.get(`${portal}/users/${companyId}`)), [403, 'Access denied to this company']);
  assert.equal((await books.delete(`${portal}/users/${id}`)).status, 200);
  // The session was opened before the removal and nobody signed out, so removing the person has to
  // end it.
  assert.deepEqual(outcome(await client.get(`${portal}/me`)), [401, 'Invalid or expired session']);
  assert.equal((await invite(books, 'ann@example.org')).status, 200);
  // A limit that is no number must not break the list. The newest entry comes first, and the
  // failed sign-ins and the refused registrations have left none.
  const { activities, total } = (await books.get(`${portal}/activity/${companyId}?limit=abc`)).body;
  assert.deepEqual([activities.map(({ action }: { action: string }) => action), total], [['login', 'register'], 2]);
});

test('invitations end by time and by the firm, and one address opens several companies by its passwords', async () => {
  const [first, second] = [await openPortal('First'), await openPortal('Second')];
  const { invitation } = (await invite(first, 'bob@example.org')).body;
  const address = `${portal}/invite/${invitation.invitation_code}`;
  // Moves the end into the past, since the test cannot wait for it. The status of the row remains
  // pending.
  await query(`UPDATE firm_portal_invitations SET expires_at = now() - interval '1 minute' WHERE id = $1`, [
    invitation.id,
  ]);
  assert.deepEqual(outcome(await visitor.get(address)), [400, 'This invitation has expired']);
  // Invites the same address again in the same company, which works because the pending invitation
  // there has run out.
  await letIn(first, 'bob@example.org', 'first password');
  await letIn(second, 'bob@example.org', 'second password');
  // The row stays, and being revoked now counts before having expired.
  await first.delete(`${portal}/invitations/${invitation.id}`);
  assert.deepEqual(outcome(await visitor.get(address)), [400, 'This invitation has been revoked']);
  // One address has an account in each company, and the password alone decides which one opens. A
  // refusal has no user, so the result is then undefined.
  const companyOf = async (password: string) =>
    (await visitor.post(`${portal}/login`, { email: 'Bob@example.org', password })).body.user?.companyName;
  assert.deepEqual([await companyOf('first password'), await companyOf('second password')], ['First', 'Second']);

  const client = await letIn(first, 'carl@example.org');
  // Archiving has to close both ways in: the session that is already open and a new sign-in with
  // the right password.
  await first.put(`/api/companies/${first.companyId}/archive`);
  assert.equal((await client.get(`${portal}/me`)).status, 401);
  assert.equal(await companyOf('first password'), undefined);
});

test('strangers who guess lock no client out at home', async () => {
  await letIn(await openPortal(), 'gina@example.org');
  // Each call names the address it claims to come from, so one test can play the client at home
  // and strangers elsewhere.
  const signIn = (ip: string, password: string) =>
    callerWith(server.url, { 'X-Forwarded-For': ip }).post(`${portal}/login`, { email: 'gina@example.org', password });
  // Must come before the wrong tries: home is an address from which this account has been opened
  // already.
  assert.equal((await signIn('203.0.113.5', 'long enough')).status, 200);
  for (let wrong = 0; wrong < 10; wrong += 1) await signIn('198.51.100.7', 'wrong');
  // Even the right password is refused here, as nobody has signed in from this address before. The
  // next line shows that home still gets in.
  assert.equal((await signIn('198.51.100.8', 'long enough')).status, 429);
  assert.equal((await signIn('203.0.113.5', 'long enough')).status, 200);

  // Anybody can open a portal and let somebody else's address into it.
  await letIn(await openPortal(), 'gina@example.org', 'the password of a stranger');
  // The ten wrong tries above would still count, and the sign-in on the next line would get 429
  // instead of 200.
  await query('DELETE FROM attempt_counters');
  assert.equal((await signIn('192.0.2.7', 'the password of a stranger')).status, 200);
  for (let wrong = 0; wrong < 10; wrong += 1) await signIn('198.51.100.7', 'wrong');
  assert.equal((await signIn('192.0.2.7', 'long enough')).status, 429);
});

test('in the copy of a company the portal is off, and nobody has an account', async () => {
  const books = await openPortal();
  // One registered client and one open invitation, so that the empty lists of the copy below mean
  // something.
  await letIn(books, 'fay@example.org');
  await invite(books, 'gus@example.org');
  await books.post(`${portal}/messages`, { companyId: books.companyId, message: 'Welcome' });
  const path = join(makeTestFolder(), 'copy.json');
  const { file_path } = await exportCompanyData(books.companyId, owner.userId, path);
  const copy = await owner.createCompany();
  const form = new FormData();
  form.append('file', new Blob([readFileSync(file_path)]), 'copy.json');
  assert.equal((await copy.post(`/api/companies/${copy.companyId}/backup/import-data`, form)).status, 200);
  // The last word of the path is also the name of the field in the answer.
  const read = async (what: string) => (await copy.get(`${portal}/${what}/${copy.companyId}`)).body[what];
  assert.equal((await read('settings')).is_portal_enabled, false);
  assert.deepEqual([await read('users'), await read('invitations')], [[], []]);
  // The thread is part of the company's data and comes along, unlike the people who wrote in it.
  assert.equal((await read('messages')).length, 1);
});

test('roles of the firm: accountants let people in, bookkeepers write, viewers read', async () => {
  const books = await openPortal();
  const { companyId } = books;
  // Inviting needs 'manage', sending 'write' and reading 'read', so the three states show how far
  // a role reaches. The address contains the role, since a second invitation to the same one would
  // be refused for another reason.
  const attempts = async (role: string) => {
    const member = await books.addMember(role);
    const answers = [
      await invite(member, `${role}@example.org`),
      await member.post(`${portal}/messages`, { companyId, message: 'Hello' }),
      await member.get(`${portal}/messages/${companyId}`),
    ];
    return answers.map(({ status }) => status);
  };
  // Each row is a role in the order above. The contractor sees nothing of these books and fails
  // even at reading.
  assert.deepEqual(
    [
      await attempts('accountant'),
      await attempts('bookkeeper'),
      await attempts('viewer'),
      await attempts('contractor'),
    ],
    [
      [200, 200, 200],
      [403, 200, 200],
      [403, 403, 200],
      [403, 403, 403],
    ],
  );
});

test('files and messages go both ways, as far as the firm has switched them on', async () => {
  const books = await openPortal('Quay', { firm_name: 'Miller' });
  const { companyId } = books;
  const client = await letIn(books, 'dora@example.org');
  // The same address in another company is another account, used below to ask for a document that
  // is not its own.
  const other = await letIn(await openPortal(), 'dora@example.org');
  // The file name has a letter outside ASCII and a quotation mark, for the check of the download
  // header.
  const send = (bytes: number, fields: object = {}) =>
    client.post(`${portal}/client/documents`, {
      fileName: 'räceipt".pdf',
      fileType: 'application/pdf',
      fileData: Buffer.alloc(bytes, 'r').toString('base64'),
      ...fields,
    });
  // The limit holds for the decoded bytes: 10,485,760 of them travel as 13,981,016 characters of
  // base64, so the body is about a third larger.
  const largest = 10 * 1024 * 1024;
  const { document } = (await send(largest)).body;
  assert.equal(document.file_size, largest);
  assert.deepEqual(outcome(await send(largest + 1)), [400, 'File too large. Max 10 MB.']);
  assert.equal((await send(5, { fileType: 'text/html\r\nX-Evil: 1', fileSize: 7 })).body.document.file_size, 7);
  assert.deepEqual(outcome(await send(5, { fileName: 'n'.repeat(256) })), [400, 'This file name is too long.']);
  const download = `${portal}/client/documents/download/${document.id}`;
  // A plain link cannot send an Authorization header, so the token stands in the address. fetch is
  // used directly because the bytes and headers are wanted.
  const file = await fetch(`${server.url}${download}?token=${client.token}`);
  assert.equal((await file.arrayBuffer()).byteLength, largest);
  // A quotation mark would end the name within the header, so it and the ä become underscores.
  assert.match(file.headers.get('content-disposition')!, /^attachment; filename="r_ceipt_.pdf"/);
  assert.deepEqual(outcome(await other.get(download)), [404, 'Document not found']);
  // While files are read, nobody else has these connections to the database.
  const many = await Promise.all(Array.from({ length: 20 }, () => client.get(download)));
  // How many get through depends on timing, so the test asks only for some of each.
  assert.ok(many.some(({ status }) => status === 200) && many.some(({ status }) => status === 429));
  assert.equal((await books.get(`${portal}/documents/${companyId}/download/${document.id}`)).status, 200);

  assert.deepEqual(outcome(await client.post(`${portal}/client/messages`, { message: ' ' })), [
    400,
    'Message is required',
  ]);
  assert.deepEqual(outcome(await client.post(`${portal}/client/messages`, { message: 'm'.repeat(10_001) })), [
    400,
    'This message is too long. Please send the text as a document.',
  ]);
  // The first answer may have got lost.
  const question = { message: ' Is this deductible? ', request_key: 'the same key' };
  // The same request_key twice must store one message. The unread count of 1 and the thread with
  // two messages prove it below.
  for (let time = 0; time < 2; time += 1) await client.post(`${portal}/client/messages`, question);
  await books.post(`${portal}/messages`, { companyId, message: 'Yes' });
  const notice = await books.post(`${portal}/notify/message`, { companyId, messagePreview: '<b>Yes</b>' });
  // Dora is the only active client of this company; the account with her address in the other one
  // gets nothing.
  assert.equal(notice.body.emailsSent, 1);
  const nobody = { companyId, messagePreview: 'Buy now', recipientEmail: 'victim@else.example' };
  assert.equal((await books.post(`${portal}/notify/message`, nobody)).body.emailsSent, 0);
  assert.match(mails.splice(0)[0]!.html, /&lt;b&gt;Yes/);
  // First what the firm has not read, then what the client has not.
  const unread = async () => [
    (await books.get(`${portal}/messages/${companyId}/unread-count`)).body.unreadCount,
    (await client.get(`${portal}/client/messages/unread-count`)).body.unreadCount,
  ];
  assert.deepEqual(await unread(), [1, 1]);
  // This reading marks the question as read, yet the answer still shows it as unread, so the firm
  // sees what is new. Blanks around the text are gone.
  const { messages } = (await books.get(`${portal}/messages/${companyId}`)).body;
  assert.deepEqual(
    messages.map(({ message, is_read }: { message: string; is_read: boolean }) => [message, is_read]),
    [
      ['Is this deductible?', false],
      ['Yes', false],
    ],
  );
  // Only the client's message counts as read now. The firm's own 'Yes' waits until the client
  // opens the thread.
  assert.deepEqual(await unread(), [0, 1]);

  // Switches off the portal together with its parts. Each part then refuses with its own text,
  // while the session still answers at /me and visitors get no branding.
  const all = { is_portal_enabled: false, show_financials: false, show_documents: false, show_messages: false };
  await books.put(`${portal}/settings/${companyId}`, all);
  const refusals = [
    await client.get(`${portal}/client/documents`),
    await send(5),
    await client.get(`${portal}/client/messages`),
    await client.get(`${portal}/reports/income-statement`),
  ];
  assert.deepEqual(refusals.map(outcome), [
    [403, 'Document sharing is not enabled for this portal'],
    [403, 'Document sharing is not enabled'],
    [403, 'Messaging is not enabled for this portal'],
    [403, 'Financial reports are not enabled for this portal'],
  ]);
  assert.equal((await client.get(`${portal}/me`)).status, 200);
  assert.equal((await visitor.get(`${portal}/branding/${companyId}`)).body.branding, null);
  // Two messages, because the repeated question was stored once. Two documents, because the
  // uploads that were too large, too long in name or made after switching off left nothing. Dora
  // registered but never used the login, and is not counted as active.
  const { analytics } = (await books.get(`${portal}/analytics/${companyId}`)).body;
  assert.deepEqual(analytics, {
    users: { total: 1, active30d: 0 },
    messages: { total: 2, fromClients: 1, fromAccountant: 1 },
    documents: { total: 2, fromClients: 2 },
    recentActivity: 3,
    invitations: { pending: 0, accepted: 1, revoked: 0 },
  });
  assert.equal((await books.delete(`${portal}/documents/${document.id}`)).status, 200);
  assert.equal((await client.get(download)).status, 404);
});

test('clients read the books of their company and pay its invoices, each once', async () => {
  const books = await openPortal();
  await addGateways(books);
  const client = await letIn(books, 'emil@example.org');
  const customer_id = (await books.post('/api/customers', { customer_name: 'Ferry' })).body.id;
  const today = todayLocal();
  const bill = async (unit_price: number, fields: object = {}) => {
    const invoice = { customer_id, invoice_date: '2026-03-05', items: [{ unit_price }], internal_notes: 'Pays late' };
    return (await books.post('/api/invoices', { ...invoice, ...fields })).body.id as number;
  };
  // The dates matter for the summary below: this invoice is the overdue one, while the next is due
  // today and not yet late.
  const late = await bill(100, { due_date: '2026-04-01' });
  await bill(50, { currency: 'EUR', exchange_rate: 0.5, due_date: today });
  await bill(7, { status: 'draft' });
  const balances = async (status: string) =>
    (await client.get(`${portal}/client/invoices?status=${status}`)).body.invoices.map(
      (invoice: any) => `${invoice.currency_code} ${invoice.balance_due}`,
    );
  // The newest invoice comes first. The draft of 7 is listed but owes 0.00, so it is missing among
  // the unpaid ones.
  assert.deepEqual(await balances('all'), ['USD 0.00', 'EUR 50.00', 'USD 100.00']);
  assert.deepEqual([await balances('unpaid'), await balances('draft')], [['EUR 50.00', 'USD 100.00'], ['USD 0.00']]);
  const shown = (await client.get(`${portal}/client/invoices/${late}`)).body;
  // internal_notes are for the firm alone and must appear nowhere in what a client gets.
  assert.ok(!JSON.stringify(shown).includes('Pays late'));
  assert.equal(typeof shown.items[0].account_name, 'string');

  gateways.cards = { pm_asks: 'confirm', pm_bad: 'declined' };
  // The attempts share one request_key unless a test gives another, as a page does that repeats
  // the same payment.
  const pay = (fields: object) =>
    client.post(`${portal}/client/invoices/${late}/pay`, { amount: '60.00', request_key: 'the same key', ...fields });
  // A declined card must not use up the key: the next attempt has the same one and goes on to the
  // bank's question.
  assert.equal((await pay({ payment_method_id: 'pm_bad' })).body.declined, true);
  const asked = await pay({ payment_method_id: 'pm_asks' });
  assert.equal(asked.status, 402);
  // Plays the client who confirms the payment at the bank; the same request then goes through.
  gateways.answerBank(asked.body.client_secret);
  const paid = { success: true, amount_paid: '60.00', new_balance: '40.00' };
  assert.deepEqual((await pay({ payment_method_id: 'pm_asks' })).body, paid);
  // Repeating the paid request gives the same answer and takes nothing more: 100.00 less 60.00
  // leaves 40.00, not a negative balance.
  assert.deepEqual((await pay({ payment_method_id: 'pm_asks' })).body, paid);
  // Another amount after a lost answer: the money that was taken is what counts.
  assert.deepEqual((await pay({ payment_method_id: 'pm_asks', amount: '30.00' })).body, paid);
  // With a new key this is a payment of its own, one cent above the 40.00 that are left.
  const surplus = await pay({ payment_method_id: 'pm_good', request_key: 'another key', amount: '40.01' });
  assert.deepEqual(outcome(surplus), [400, 'Payment amount exceeds balance due']);
  // In the currency of the books, 50 EUR at a rate of 0.5 are 100, so 100 and 100 make 200.00
  // billed, and less the 60.00 paid 140.00 are outstanding. The draft counts among the 3 invoices
  // but adds no money.
  assert.deepEqual((await client.get(`${portal}/client/invoice-summary`)).body.summary, {
    total_invoices: '3',
    total_billed: '200.00',
    total_paid: '60.00',
    total_outstanding: '140.00',
    open_invoices: '2',
    overdue_invoices: '1',
  });

  const period = 'dateFrom=2026-01-01&dateTo=2026-12-31';
  const statement = (await client.get(`${portal}/reports/income-statement?${period}`)).body;
  // Income follows the invoices and not the payments: it is 200 although only 60 has been paid.
  assert.deepEqual(
    [statement.accountingMethod, statement.income.length, statement.totals.netIncome, statement.otherExpenses],
    ['accrual', 1, 200, []],
  );
  const sheet = (await client.get(`${portal}/reports/balance-sheet?asOfDate=${today}`)).body;
  const { totalAssets, totalLiabilities, totalEquity } = sheet.totals;
  assert.equal(totalAssets, totalLiabilities + totalEquity);
  // Has the same address but belongs to another company, so the invoice looks missing both for
  // reading and for paying.
  const foreign = await letIn(await openPortal(), 'emil@example.org');
  assert.equal((await foreign.get(`${portal}/client/invoices/${late}`)).status, 404);
  assert.equal((await foreign.post(`${portal}/client/invoices/${late}/pay`, { amount: 1 })).status, 404);
});
