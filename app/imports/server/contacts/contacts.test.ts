/*
 * Runs the imports of vendors, customers and sales reps through HTTP against a test server: a file
 * is previewed, the entries it offers are committed, sometimes with bad ones added, and the lists
 * are read back. All tests share one session and company, so records stay from one test to the
 * next. The first test expects exactly three vendors and must therefore run before others add
 * some.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const session = await (await (await startTestServer()).register()).createCompany();

/**
 * The file name matters for sales reps, where the tests also send `.iif` and `.txt`.
 */
function preview(list: string, text: string, name = 'list.csv') {
  const form = new FormData();
  form.append('file', new File([text], name));
  return session.post(`/api/${list}/import-bulk/preview`, form);
}

test('new names of a spreadsheet are added, and those on file stay as they are', async () => {
  await session.post('/api/vendors', { vendorName: 'Harbor Bakery', email: 'old@example.com' });
  const template = await session.get('/api/vendors/import-bulk/template');
  assert.match(String(template.body), /^Vendor,Email,Phone,Address,City,State,Zip,Country,Notes\n[^\n]+\n$/);

  // Five rows below the headings: one has no name, which leaves 4. "HARBOR BAKERY" is on file
  // despite its capitals, so 3 are new, with Mill & Sons counted twice.
  const file = `Payee,E-Mail,Phone Number,Postal Code
HARBOR BAKERY,new@example.com,1,04101
Mill & Sons,mill@example.com,555-01,04102
Mill & Sons,again@example.com,,
,lost@example.com,,
Long Street,,,`;
  const { body } = await preview('vendors', file);
  assert.deepEqual(
    [body.total_in_file, body.to_create_count, body.already_exists_count, body.detected.blank_name_rows],
    [4, 3, 1, 1],
  );
  // The zip keeps its leading zero because cells stay text.
  assert.deepEqual([body.already_exists[0].existing_email, body.to_create[0].zip], ['old@example.com', '04102']);

  const [first, again, long] = body.to_create;
  // The city of 51 letters is there for the database to refuse, and the blank name to be left out
  // before the insert.
  const entries = [first, again, { ...long, city: 'x'.repeat(51) }, { name: '  ' }, { name: 'Gone', is_active: false }];
  const { status, body: done } = await session.post('/api/vendors/import-bulk/commit', { to_create: entries });
  // Created are Mill & Sons and Gone. The second Mill & Sons and the blank name are skipped, and
  // Long Street is the error: 5 - 2 - 1 = 2.
  assert.deepEqual([status, done.created, done.skipped, done.errors.length], [201, 2, 2, 1]);
  assert.equal(done.errors[0].name, 'Long Street');
  const vendors = (await session.get('/api/vendors?includeInactive=true')).body;
  // Of two rows with the same name the first wins, hence mill@ and not again@; the vendor on file
  // keeps its old email.
  assert.deepEqual(
    vendors.map((vendor: any) => [vendor.vendor_name, vendor.email, vendor.is_active]),
    [
      ['Gone', null, false],
      ['Harbor Bakery', 'old@example.com', true],
      ['Mill & Sons', 'mill@example.com', true],
    ],
  );
  await expectRefusal(
    session.post('/api/vendors/import-bulk/commit', { to_create: [] }),
    400,
    'to_create[] is required',
  );
});

test('customers have the names that their parts make, and a file without any says what it has', async () => {
  const { body } = await preview('customers', 'First Name,Last Name,Company\nAna,Rivera,Rivera LLC');
  assert.deepEqual(
    [body.to_create[0].name, body.to_create[0].company_name, body.to_create[0].last_name],
    ['Ana Rivera', 'Rivera LLC', 'Rivera'],
  );
  // Headings alone count as empty, unlike the next file, which has a row but no column for a name.
  const empty = await preview('customers', 'Customer,Email\n');
  assert.deepEqual(
    [empty.status, empty.body.error],
    [400, 'No customers found in file. The file appears to be empty.'],
  );
  const nameless = await preview('customers', 'Shoe size,Email\n42,a@example.com');
  assert.equal(
    nameless.body.error,
    'No customers found in file. Found 1 row(s) but none had a name. Columns seen: Shoe size, Email. ' +
      'Add a "Customer" or "Name" column (or First Name + Last Name).',
  );
});

test('sales reps come with the vendors through whom they are paid', async () => {
  await session.post('/api/sales-reps', { name: 'Ann', initials: 'AN' });
  await session.post('/api/sales-reps', { name: 'Bob', initials: 'BB' });
  await session.post('/api/vendors', { vendorName: 'Dora' });
  // Ann matches in name and initials whatever their case, while Bob is on file with other
  // initials. Cid's name tests doubled quotes, and his HIDDEN flag makes him inactive.
  const list = `!SALESREP\tNAME\tREFNUM\tTIMESTAMP\tINITS\tSRTYPE\tHIDDEN
SALESREP\tann\t1\t1\tan\t1\tN
SALESREP\tBob\t2\t1\tBO\t1\tN
SALESREP\t"Cid ""C"" Low"\t3\t1\tCL\t1\tY
SALESREP\tDora\t4\t1\tDO\t1\tN
`;
  const { body } = await preview('sales-reps', list, 'reps.iif');
  const namesOf = (reps: { name: string }[]) => reps.map(({ name }) => name);
  assert.deepEqual(
    [namesOf(body.already_exists), namesOf(body.conflicts), namesOf(body.to_create)],
    [['ann'], ['Bob'], ['Cid "C" Low', 'Dora']],
  );
  assert.equal(body.conflicts[0].existing_initials, 'BB');

  // Eve's commission of 5000 percent must be refused without stopping the others, and the blank
  // name is skipped.
  const request = { to_create: [...body.to_create, { name: 'Eve', default_commission_percent: 5000 }, { name: ' ' }] };
  const commit = async () =>
    (await session.post('/api/sales-reps/import-bulk/commit', { ...request, create_matching_vendors: true })).body;
  const done = await commit();
  // Two reps but one new vendor: Dora already is a vendor, so only Cid gets one.
  assert.deepEqual([done.created, done.vendors_created, done.skipped, done.errors[0].rep], [2, 1, 1, 'Eve']);
  // Runs the commit twice more. Cid and Dora are now on file and skipped with the blank name,
  // which makes 3.
  assert.deepEqual([(await commit()).created, (await commit()).skipped], [0, 3]);
  const reps = (await session.get('/api/sales-reps')).body;
  const cid = reps.find((rep: any) => rep.name === 'Cid "C" Low');
  assert.deepEqual([cid.is_active, cid.initials, cid.linked_vendor_is_1099], [false, 'CL', true]);
  // A vendor of the same name that was there before isn't linked to the rep.
  assert.equal(reps.find((rep: any) => rep.name === 'Dora').vendor_id, null);
});

test('a file without sales reps says what is missing', async () => {
  // Each key is the text of a file and each value what its error must say. All are sent as
  // `list.txt`, so the content has to tell an IIF export from a table.
  const cases = {
    '!CUSTNAMEDICT\tINDEX\n': /no `!SALESREP` header line was found\. Headers I did see: !CUSTNAMEDICT\. /,
    '!SALESREP\tNAME\tINITS\n': /the list is empty in QuickBooks\.$/,
    '!SALESREP\tWHO\tINITS\nSALESREP\tAnn\tA\n': /^No .*Found 1 SALESREP row\(s\) .* columns seen: who, inits\.$/,
    'Initials,Email\nA,a@example.com\n': /Expected CSV columns: Sales Rep \/ Name/,
  };
  for (const [text, expected] of Object.entries(cases)) {
    const { status, body } = await preview('sales-reps', text, 'list.txt');
    assert.equal(status, 400);
    assert.match(body.error, expected);
  }
  // "7.5%" is read as the number 7.5 and "No" as false.
  const { body } = await preview('sales-reps', 'Sales Rep,Commission %,Active\nFay,7.5%,No\n');
  assert.deepEqual([body.to_create[0].default_commission_percent, body.to_create[0].is_active], [7.5, false]);
});
