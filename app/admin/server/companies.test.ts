/*
 * Follows companies over HTTP from creation to archiving and back, with their settings, and looks
 * into the database where an answer alone would prove too little. All tests share one server, its
 * database and two people registered at the start, while each test creates the companies it
 * changes. They have to run one after another, since one of them compares the number of all
 * companies before and after.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { untilSeenAtWork } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
const administrator = await server.register('root');
const owner = await server.register('owner');

/**
 * A query parameter cannot stand for a table, so the name goes into the statement as text. Pass
 * fixed names only.
 */
const countOf = async (table: string, companyId: number) =>
  (await query(`SELECT 1 FROM ${table} WHERE company_id = $1`, [companyId])).rowCount;

test('a new company can be worked in at once, with the default accounts or without', async () => {
  const books = await owner.createCompany('  Müller & Co ', { fiscal_year_end: '06-30', country: 'Austria' });
  const bare = await owner.createCompany('Bare', { createDefaultAccounts: false });
  const { body } = await books.get('/api/companies/current');
  assert.equal(body.currentCompany.name, 'Müller & Co');
  assert.equal(body.currentCompany.fiscal_year_end, '06-30');
  assert.equal(body.currentCompany.role_name, 'admin');
  assert.equal(await countOf('tracking_dimensions', books.companyId), 2);
  assert.ok((await countOf('accounts', books.companyId)) > 20);
  // Declining the default chart does not mean empty books: two accounts are there all the same.
  assert.equal(await countOf('accounts', bare.companyId), 2);
});

test('a company whose answer was lost is created once', async () => {
  const body = { companyName: 'Lovelace Bakery', request_key: 'first-company' };
  // Three equal requests race. `findCreated` takes a lock for this user and key that lasts until
  // the transaction ends, so the later ones wait and then find the company of the first. One
  // distinct pair of status and id means that all three were answered alike.
  const answers = await Promise.all([1, 2, 3].map(() => owner.post('/api/companies/create', body)));
  assert.equal(new Set(answers.map(({ status, body }) => `${status} ${body.companyId}`)).size, 1);
  const stranger = await server.register();
  // A key alone does not identify a request: creator and content must match as well. The same key
  // with another name, or from another person, therefore creates a company of its own, which makes
  // three ids.
  const others = [owner.post('/api/companies/create', { ...body, companyName: 'Lovelace Mill' })];
  others.push(stranger.post('/api/companies/create', body));
  const ids = [answers[0], ...(await Promise.all(others))].map((answer) => answer!.body.companyId);
  assert.equal(new Set(ids).size, 3);
});

test('a refused creation leaves nothing behind', async () => {
  const before = (await query('SELECT 1 FROM companies')).rowCount;
  // In turn: no name, a blank name, a day that no year has, and a name that is too long.
  for (const body of [
    {},
    { companyName: ' ' },
    { companyName: 'A', fiscal_year_end: '02-30' },
    { companyName: 'x'.repeat(300) },
  ])
    assert.equal((await owner.post('/api/companies/create', body)).status, 400);
  // This one fails late. The company row is already inserted when `storeDetails` checks the
  // account, so the unchanged count proves that the transaction was rolled back.
  const foreign = { companyName: 'A', default_income_account_id: 1 };
  assert.equal((await owner.post('/api/companies/create', foreign)).status, 404);
  assert.equal((await query('SELECT 1 FROM companies')).rowCount, before);
});

test('people see and open their own companies only', async () => {
  const stranger = await server.register();
  const books = await stranger.createCompany('Secret');
  // `inCompany` only states a company and makes nobody a member. Asking for the current company
  // then gives null, while opening it explicitly is refused.
  const foreign = owner.inCompany(books.companyId);
  assert.equal((await foreign.get('/api/companies/current')).body.currentCompany, null);
  const refused = await owner.post('/api/companies/open', { companyId: books.companyId });
  assert.equal(refused.status, 403);
  assert.equal(refused.body.error, 'Access denied to this company');
  // The id may also arrive as text.
  const opened = await stranger.post('/api/companies/open', { companyId: String(books.companyId) });
  assert.equal(opened.body.company.name, 'Secret');
  const names = (answer: { body: { companies: { name: string }[] } }) => answer.body.companies.map(({ name }) => name);
  assert.deepEqual(names(await stranger.get('/api/companies')), ['Secret']);
  assert.ok(names(await administrator.get('/api/companies/all')).includes('Secret'));
  // Being an administrator of the installation widens only the list under `/all`. The plain list
  // follows memberships, and here there are none.
  assert.deepEqual(names(await administrator.get('/api/companies')), []);
});

test('an administrator archives a company when nobody works in it, and brings it back', async () => {
  const books = await owner.createCompany('Winding up');
  const clerk = await books.addMember('bookkeeper');
  const archive = `/api/companies/${books.companyId}/archive`;
  const restore = `/api/companies/${books.companyId}/unarchive`;
  const record = `/api/companies/${books.companyId}/info`;
  // Archiving looks for live sessions that belong to this company, so the clerk has to be seen at
  // work there first. Without the wait the 409 below could fail to come.
  await clerk.get(record);
  await untilSeenAtWork(clerk);
  assert.equal((await clerk.put(archive)).status, 403);

  // `archiveWithin` deactivates the company before it looks at the sessions, so this refusal also
  // has to undo that. The owner is at work too but isn't listed, because the caller's own sessions
  // don't count.
  const busy = await books.put(archive);
  assert.equal(busy.status, 409);
  assert.equal(busy.body.code, 'USERS_LOGGED_IN');
  assert.deepEqual(busy.body.loggedInUsers, [{ username: clerk.username }]);

  // Force ends the clerk's session, hence the 401. The owner's session survives, and only the
  // company is closed to it.
  assert.equal((await books.put(archive, { force: true })).status, 200);
  assert.equal((await clerk.get('/api/validate-token')).status, 401);
  assert.equal((await books.get(record)).body.code, 'COMPANY_UNAVAILABLE');
  // The list under `/all` keeps archived companies, which is how one finds them again to restore
  // them.
  const all = (await owner.get('/api/companies/all')).body.companies;
  assert.equal(all.find((company: { id: number }) => company.id === books.companyId).is_active, false);

  const restored = await owner.post(restore);
  assert.equal(restored.body.company.name, 'Winding up');
  assert.equal((await books.get(record)).status, 200);
});

test("the company's record is changed by its managers and never shows the mail password", async () => {
  const books = await owner.createCompany('Mail');
  const path = `/api/companies/${books.companyId}`;
  const accountant = await books.addMember('accountant');
  const manager = await books.addMember('manager');
  const settings = { email_method: 'smtp', smtp_host: 'mail.example.com', smtp_password: 'secret', smtp_secure: false };
  assert.equal(
    (await accountant.put(`${path}/email-settings`, settings)).body.error,
    'Only admins and managers can update email settings',
  );
  // Each is wrong by a single field: an unknown method, an object where text belongs, and a port
  // above 65535, the highest there is.
  for (const unusable of [{ email_method: 'fax' }, { smtp_host: { name: 'mail' } }, { smtp_port: 70_000 }]) {
    assert.equal((await manager.put(`${path}/email-settings`, unusable)).status, 400);
  }
  // Forms send empty text for fields left blank, even for the port and the switch. The second
  // round stores the password that the rest of the test relies on.
  for (const usable of [{ email_method: '', smtp_port: '', smtp_secure: '' }, settings])
    assert.equal((await manager.put(`${path}/email-settings`, usable)).status, 200);
  const stored = async () =>
    (await query('SELECT smtp_password FROM companies WHERE id = $1', [books.companyId])).rows[0].smtp_password;
  // Kept to compare with later: as long as the stored text is identical, no request has touched
  // the password.
  const encrypted = await stored();
  assert.doesNotMatch(encrypted, /secret/);
  // An empty password means "leave it as it is". The request repeats all other settings too, yet
  // the log names only the port, the one value that differs.
  await manager.put(`${path}/email-settings`, { ...settings, smtp_port: 465, smtp_password: '' });
  assert.equal(await stored(), encrypted);
  const { body: log } = await books.get('/api/audit-log?entity_type=company&action=update');
  assert.equal(log.entries[0].changes.summary, 'Company settings changed: smtp_port');
  // A server of one's own would be told the password.
  const elsewhere = { ...settings, smtp_host: 'mail.elsewhere.example', smtp_password: '' };
  // Switching to another method in between doesn't loosen the password from its server: with a new
  // host an empty password is refused, with the former host it is accepted and the stored one
  // stays.
  assert.equal((await manager.put(`${path}/email-settings`, { email_method: 'relay' })).status, 200);
  assert.equal((await manager.put(`${path}/email-settings`, elsewhere)).status, 400);
  assert.equal((await manager.put(`${path}/email-settings`, { ...settings, smtp_password: '' })).status, 200);
  assert.equal(await stored(), encrypted);

  // Mixes editable fields with two that this route doesn't take, `is_active` and `smtp_password`.
  // The request succeeds without them: the company stays active and the stored password the same.
  const change = { name: 'Post', reporting_standard: 'ifrs', phone: '', is_active: false, smtp_password: 'x' };
  assert.equal((await accountant.put(path, change)).status, 403);
  assert.equal((await manager.put(path, change)).status, 200);
  assert.equal((await manager.put(path, { default_income_account_id: 2_000_000 })).status, 404);
  const { body: record } = await accountant.get(`${path}/info`);
  // Tests for the key itself, since even an empty `smtp_password` field has no place in the
  // record.
  assert.deepEqual(
    [record.name, record.reporting_standard, record.is_active, record.smtp_secure, 'smtp_password' in record],
    ['Post', 'ifrs', true, false, false],
  );
  assert.equal(await stored(), encrypted);
});

test('reminders have usual settings until others are saved', async () => {
  const books = await owner.createCompany();
  const path = `/api/companies/${books.companyId}/reminder-settings`;
  assert.deepEqual((await books.get(path)).body, { enabled: false, days_before_due: 3, days_after_due: [7, 14, 30] });
  await books.put(path, { enabled: true, days_before_due: 0, days_after_due: [] });
  // An empty list is a choice of its own and doesn't fall back to the usual 7, 14 and 30 days.
  assert.deepEqual((await books.get(path)).body, { enabled: true, days_before_due: 3, days_after_due: [] });
  assert.equal((await books.put(path, { days_after_due: ['soon'] })).status, 400);
});
