/*
 * Checks the tax code routes through a test server, from creation to the Canadian presets. What
 * the requests leave behind is read back with listCodes, which turns the answer into short
 * strings, so one comparison covers order, marks, rates and account names. The first two tests
 * share the company `books`, so the second starts from the codes that the first one left and
 * compares before with after. The other two make a company of their own, since they expect exact
 * lists. Direct SQL is used where the routes can't show or bring about a state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const user = await (await startTestServer()).register();
/**
 * Two companies of one user: a refusal between them comes from the company that a session works
 * in, not from who is signed in.
 */
const books = await user.createCompany();
const elsewhere = await user.createCompany();

/** The listed codes in short: 'BC 12: GST 5 → GST/HST Payable, GST/HST Paid (ITC)'. */
async function listCodes(session = books): Promise<string[]> {
  return (await session.get('/api/tax-codes')).body.map((code: any) => {
    const components = code.components.map((component: any) => {
      const { name, rate, account_name: account, itc_account_name: credit } = component;
      // A component that isn't recoverable has no credit account, and the filter then leaves the
      // payable account alone, without a comma.
      return `${name} ${rate} → ${[account, credit].filter(Boolean).join(', ')}`;
    });
    const marks = `${code.is_default ? '*' : ''}${code.is_active ? '' : ' (inactive)'}`;
    return `${code.code}${marks} ${code.total_rate}: ${components.join('; ')}`;
  });
}

test('a code is kept with its components and the accounts that they post to', async () => {
  const components = [
    { name: ' HST ', rate: '9.975', account: 'gst/hst payable', recoverable: true },
    { name: 'City', rate: 0.1 },
    { name: 'State', rate: 0.2, account: 'GST/HST Payable', itcAccount: 'Unused', recoverable: 'true' },
  ];
  // Code and component names come with spaces around them, and the code in small letters, to show
  // that they are stored as 'HST'.
  const { status, body } = await books.post('/api/tax-codes', { code: ' hst ', name: 'Harmonized', components });
  const path = `/api/tax-codes/${body.id}`;
  assert.equal(status, 201);
  // The first component names no credit account and gets one from its own name. 'State' finds the
  // account that the first one made, whatever the case of the letters, and its itcAccount is
  // ignored because the text 'true' isn't the boolean. The rates add up to 9.975 + 0.1 + 0.2 =
  // 10.275.
  const stored = 'HST 9.975 → gst/hst payable, HST Paid (ITC); City 0.1 → City Payable; State 0.2 → gst/hst payable';
  assert.deepEqual(await listCodes(), [`HST 10.275: ${stored}`]);

  const taken = 'A tax code with that code already exists';
  await expectRefusal(books.post('/api/tax-codes', { code: 'Hst', name: 'Again' }), 400, taken);
  const other = (await elsewhere.post('/api/tax-codes', { code: 'HST', name: 'Own' })).body.id;
  await expectRefusal(books.put(`/api/tax-codes/${other}`, { name: 'Theirs' }), 404, 'Tax code not found');
  await expectRefusal(books.delete(`/api/tax-codes/${other}`), 404, 'Tax code not found');

  // A blank code counts as not given, and without a list the components stay.
  await books.put(path, { code: '', name: 'Renamed' });
  assert.deepEqual(await listCodes(), [`HST 10.275: ${stored}`]);
  await books.put(path, { code: 'hst2', components: [{ name: 'HST', rate: 130, account: 'City Payable' }] });
  await books.delete(path);
  assert.deepEqual(await listCodes(), ['HST2 (inactive) 130: HST 130 → City Payable']);
  // An empty list is still a list: it removes the components, where a missing one would keep them.
  await books.put(path, { is_active: true, components: [] });
  assert.deepEqual(await listCodes(), ['HST2 0: ']);
});

test('a refused code leaves nothing behind', async () => {
  const foreign = (await query('SELECT min(id) AS id FROM accounts WHERE company_id = $1', [elsewhere.companyId])).rows;
  const rateRefusal = 'Component "A" needs a rate between 0 and 100';
  const cases: [fields: object, error: string][] = [
    [{ code: ' ' }, 'Code and name are required'],
    [{ components: [{ name: ' ', rate: 5 }] }, 'Every tax component needs a name'],
    ...[100.5, -1, undefined, 'much', null].map((rate): [object, string] => [
      { components: [{ name: 'A', rate }] },
      rateRefusal,
    ]),
  ];
  const before = await listCodes();
  for (const [fields, error] of cases)
    await expectRefusal(books.post('/api/tax-codes', { code: 'X', name: 'X', ...fields }), 400, error);
  // The order matters: the first component needs a new account, 'New Payable', before the second
  // is refused for an account of the other company. So there is something to roll back.
  const components = [
    { name: 'New', rate: 5 },
    { name: 'A', rate: 5, liability_account_id: foreign[0].id },
  ];
  await expectRefusal(books.post('/api/tax-codes', { code: 'X', name: 'X', components }), 404, 'Account not found');
  assert.deepEqual(await listCodes(), before);
  // Counts in all companies, so the account can't have landed elsewhere either.
  assert.equal((await query("SELECT FROM accounts WHERE account_name = 'New Payable'")).rowCount, 0);
});

test('one code at most is the default', async () => {
  const session = await user.createCompany();
  const create = async (code: string) => (await session.post('/api/tax-codes', { code, name: code })).body.id;
  const [a, b] = [await create('A'), await create('B')];
  const mark = (id: number | string, body = {}) => session.put(`/api/tax-codes/${id}/default`, body);
  // Sent at once so that the changes compete. Which code wins is left open; only the number of
  // marks is checked.
  await Promise.all([mark(a), mark(b), mark(a), mark(b)]);
  assert.equal((await listCodes(session)).filter((code) => code.includes('*')).length, 1);
  assert.deepEqual((await mark(b)).body, { ok: true, is_default: true });
  assert.deepEqual(await listCodes(session), ['A 0: ', 'B* 0: ']);
  // Taking the mark from a code that doesn't have it must not touch the one that does.
  await mark(a, { is_default: false });
  assert.deepEqual(await listCodes(session), ['A 0: ', 'B* 0: ']);
  await mark(b, { is_default: false });
  assert.deepEqual(await listCodes(session), ['A 0: ', 'B 0: ']);
  await expectRefusal(mark('x'), 400, 'Invalid tax code id');
  await expectRefusal(mark(a + 1000), 404, 'Tax code not found');
});

test('a Canadian company gets the codes of all provinces, and keeps what it changed', async () => {
  const session = await user.createCompany();
  const seed = async () => (await session.post('/api/tax-codes/seed-canadian')).body;
  const change = (sql: string) => query(sql, [session.companyId]);
  assert.deepEqual(await seed(), { success: true, created: 9, skipped: 0 });
  const gst = 'GST 5 → GST/HST Payable, GST/HST Paid (ITC)';
  const all = [
    `BC 12: ${gst}; PST (BC) 7 → PST Payable`,
    `GST 5: ${gst}`,
    'HST-15 15: HST 15 → GST/HST Payable, GST/HST Paid (ITC)',
    'HST-NS 14: HST 14 → GST/HST Payable, GST/HST Paid (ITC)',
    'HST-ON 13: HST 13 → GST/HST Payable, GST/HST Paid (ITC)',
    `MB 12: ${gst}; RST (MB) 7 → RST Payable`,
    `QC 14.975: ${gst}; QST 9.975 → QST Payable, QST Paid (ITC)`,
    `SK 11: ${gst}; PST (SK) 6 → PST Payable`,
    'ZERO 0: ',
  ];
  assert.deepEqual(await listCodes(session), all);

  // A company of an earlier version: another name, and no credit for QST.
  await change(
    "UPDATE tax_codes SET name = 'GST only (AB/NT/NU/YT)', description = NULL WHERE company_id = $1 AND code = 'GST'",
  );
  await change("UPDATE tax_codes SET name = 'Mine', is_active = FALSE WHERE company_id = $1 AND code = 'BC'");
  await change(
    "UPDATE tax_code_components SET recoverable = FALSE, itc_account_id = NULL WHERE company_id = $1 AND name = 'QST'",
  );
  // Codes that exist count as skipped even where seeding mends them, so all 9 are skipped although
  // two are repaired below.
  assert.deepEqual(await seed(), { success: true, created: 0, skipped: 9 });
  // Only BC differs from the first list: it stays inactive, while QST has its credit account back.
  assert.deepEqual(await listCodes(session), all.with(0, all[0]!.replace('BC', 'BC (inactive)')));
  const { body } = await session.get('/api/tax-codes');
  // The list is sorted by code, so BC comes first and GST second. The name 'Mine' survives, and
  // the old preset name of GST is replaced.
  assert.deepEqual([body[0].name, body[1].name], ['Mine', 'GST only - no provincial tax']);
  assert.match(body[1].description, /^GST at 5%/);
});
