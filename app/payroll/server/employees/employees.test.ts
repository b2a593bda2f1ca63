/*
 * Drives the employee routes over HTTP against a test server and looks into the database only for
 * what is checked in its stored form. The tests share one company, `books`, and one employee,
 * Anna, whose record is created while the file loads. They depend on their order: the list test
 * expects nobody but Anna beside its own Carl, and the test on who sees pay needs the hourly rate
 * that the pay change later replaces. A second company, `stranger`, stands for requests from
 * outside.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { decrypt } from '../../../frame/server/encryption.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
/**
 * Belongs to the same owner as `books`, so what it is refused is refused because of the company
 * and not because of the user.
 */
const stranger = await owner.createCompany();

const hire = async (record: object): Promise<number> => (await books.post('/api/employees', record)).body.id;
const names = async (filter = '') =>
  (await books.get(`/api/employees${filter}`)).body.employees.map((each: any) => each.first_name);

const anna = await hire({
  first_name: 'Anna',
  last_name: 'Berg',
  employee_number: 'E-17',
  email: 'anna@harbour.example',
  job_title: 'Baker',
  department: 'Kitchen',
  employment_type: 'full-time',
  pay_type: 'hourly',
  pay_rate: '21.50',
  ssn: '123-45-6789',
});
const record = `/api/employees/${anna}`;

test('the list finds people by name, address and number, and leaves out those who have gone', async () => {
  const carl = await hire({ first_name: 'Carl', last_name: 'Abt', department: 'Yard' });
  const count = async () => (await books.get('/api/employees/count')).body.count;
  assert.equal(await count(), 2);
  // Puts an earlier last day on file, so that the check below can tell that archiving writes the
  // current date over whatever stood there.
  await books.put(`/api/employees/${carl}`, { termination_date: '2020-01-01' });
  await books.delete(`/api/employees/${carl}`);
  const { employee } = (await books.get(`/api/employees/${carl}`)).body;
  assert.notEqual(employee.termination_date, '2020-01-01');
  // Each key is a query string, each value the first names in the order of the answer: Abt comes
  // before Berg. Letter case does not count in a search, and a part is enough, so 'e-1' finds
  // E-17. The search for 'baker' stays empty because the job title is not searched. A status of
  // 'inactive' wins over includeInactive.
  const cases = {
    '': ['Anna'],
    '?includeInactive=true': ['Carl', 'Anna'],
    '?status=inactive&includeInactive=true': ['Carl'],
    '?search=HARBOUR': ['Anna'],
    '?search=e-1': ['Anna'],
    '?search=baker': [],
    '?department=Yard&includeInactive=true': ['Carl'],
  };
  for (const [filter, expected] of Object.entries(cases)) assert.deepEqual(await names(filter), expected, filter);
  // Carl is archived and missing from the list itself, yet his department is still offered as a
  // choice.
  assert.deepEqual((await books.get('/api/employees')).body.departments, ['Kitchen', 'Yard']);
  assert.equal(await count(), 1);
  // Coming back clears the last day. The department was not in the body and is still there.
  const restored = (await books.put(`/api/employees/${carl}`, { is_active: true })).body.employee;
  assert.deepEqual([restored.is_active, restored.termination_date, restored.department], [true, null, 'Yard']);
  assert.equal(
    (await books.delete(`/api/employees/${carl}?permanent=true`)).body.message,
    'Employee permanently deleted',
  );
  await expectRefusal(books.get(`/api/employees/${carl}`), 404, 'Employee not found');
});

test('an identity number is stored encrypted, and nobody gets it back', async () => {
  // Reads the column itself, because the answers of the routes hold no more than a mask.
  const stored = async () => (await query('SELECT ssn FROM employees WHERE id = $1', [anna])).rows[0].ssn as string;
  const [before, { employee }] = [await stored(), (await books.get(record)).body];
  assert.deepEqual([employee.ssn, decrypt(before)], ['***-**-6789', '123456789']);
  // Sends the record back as it was read, mask included, as a form would. The mask of the number
  // on file counts as no change, so the stored text must stay the very same. The company is not
  // among the columns a body may fill and is passed over.
  await books.put(record, { ...employee, phone: '555 0100', company_id: stranger.companyId });
  assert.equal(await stored(), before);
  // The first is a mask, but not the one of the number on file, which ends in 6789, so it is
  // judged as a number and fails. The others have five digits, and eight with a letter.
  for (const ssn of ['***-**-1111', '12345', '12345678x'])
    await expectRefusal(books.put(record, { ssn }), 400, 'The identity number must have nine digits');
  await books.put(record, { ssn: '987 65 4321' });
  assert.equal((await books.get(record)).body.employee.ssn, '***-**-4321');
  // Takes the whole log of the company as text: neither the last digits of the old and the new
  // number nor the hourly rate may turn up in it.
  const { rows } = await query('SELECT changes::text FROM accounting_audit_log WHERE company_id = $1', [
    books.companyId,
  ]);
  assert.doesNotMatch(JSON.stringify(rows), /4321|6789|21\.50/);
});

test('pay, birthdays and papers are for those who run the payroll, and for the employee', async () => {
  const [manager, clerk] = [await books.addMember('manager'), await books.addMember('bookkeeper')];
  const listed = (await clerk.get('/api/employees')).body.employees[0];
  // Compares the complete set of keys, so a column added to what everybody may see fails here
  // until it is listed on purpose.
  assert.deepEqual(Object.keys(listed).toSorted(), [
    'department',
    'employee_name',
    'employee_number',
    'first_name',
    'id',
    'is_active',
    'job_title',
    'last_name',
  ]);
  // Only Anna's address contains this word. A hit would tell the clerk something about a column
  // that the list does not show.
  assert.deepEqual((await clerk.get('/api/employees?search=harbour')).body.employees, []);
  assert.equal((await manager.get('/api/employees')).body.employees[0].pay_rate, '21.50');
  assert.equal((await clerk.get(record)).status, 403);
  assert.equal((await clerk.put(record, { pay_rate: 99 })).status, 403);
  // A registered user without a place in this company cannot be linked to one of its records.
  const outsider = { user_id: (await server.register()).userId };
  await expectRefusal(books.put(record, outsider), 400, /must be a member/);
  // The link alone opens the record: the same request by the same clerk was answered with 403 a
  // few lines above.
  await books.put(record, { user_id: clerk.userId });
  assert.equal((await clerk.get(record)).body.employee.pay_rate, '21.50');
});

test('there is one primary contact, whoever names another one at the same time', async () => {
  const path = `${record}/emergency-contacts`;
  const add = (name: string) => books.post(path, { name, is_primary: true });
  // Sends the three requests together, so that they compete for the one primary place. All must
  // succeed, and the flags are compared afterwards.
  const added = await Promise.all(['Bo', 'Cy', 'Di'].map(add));
  assert.deepEqual(
    added.map((answer) => answer.status),
    [200, 200, 200],
  );
  const contacts = async () => (await books.get(record)).body.emergency_contacts as any[];
  // The primary contact is sorted to the front, so the expected flags hold whichever request came
  // last.
  const [primary, second, third] = await contacts();
  assert.deepEqual([primary.is_primary, second.is_primary, third.is_primary], [true, false, false]);
  await expectRefusal(books.put(`${path}/0`, { name: 'X', is_primary: true }), 404, 'Contact not found');
  await books.put(`${path}/${third.id}`, { name: third.name, is_primary: true });
  assert.deepEqual(
    (await contacts()).filter((contact) => contact.is_primary).map((contact) => contact.id),
    [third.id],
  );
  await books.delete(`${path}/${third.id}`);
  assert.equal((await contacts()).length, 2);
});

test('new pay counts at once and stays in the history', async () => {
  // The effective date is kept in the history, while the record shows the new pay right after the
  // request. The reason is mere text: the job title stays 'Baker'.
  const raise = { effective_date: '2030-01-01', pay_type: 'salary', pay_rate: 52_000, reason: 'Head baker' };
  assert.equal((await books.post(`${record}/pay-change`, raise)).body.message, 'Pay change recorded');
  // One rate is below zero, the other has five decimals where four are allowed. The single row
  // expected in the history below also shows that neither left a trace.
  for (const pay_rate of [-1, 17.35555])
    await expectRefusal(books.post(`${record}/pay-change`, { ...raise, pay_rate }), 400, /pay rate/);
  const { employee, pay_history: history } = (await books.get(record)).body;
  assert.deepEqual([employee.pay_type, employee.pay_rate, employee.job_title], ['salary', '52000.00', 'Baker']);
  assert.deepEqual(
    history.map((each: any) => [each.effective_date, each.reason, each.created_by]),
    [['2030-01-01', 'Head baker', owner.userId]],
  );
  // A plain change of the record takes pay as well. Two decimals are the least, not the limit, so
  // 17.355 keeps its third.
  await books.put(record, { pay_type: 'hourly', pay_rate: 17.355 });
  assert.equal((await books.get(record)).body.employee.pay_rate, '17.355');
});

test('papers come back as files of their name, and only within their record', async () => {
  const path = `${record}/documents`;
  // The default name has letters outside ASCII and double quotes, both of which need encoding in
  // the download header.
  const form = (name = 'Größe "1".html') => {
    const data = new FormData();
    data.append('file', new Blob(['<b>hi</b>'], { type: 'text/html' }), name);
    return data;
  };
  const { status, body: document } = await books.post(path, form());
  // The content `<b>hi</b>` is nine bytes long, and a form that names no type gets 'Other'.
  assert.deepEqual([status, document.document_type, document.file_size], [201, 'Other', 9]);
  await expectRefusal(books.post(path, new FormData()), 400, 'No file uploaded');
  const large = new FormData();
  // One byte more than 10 MB, the smallest size that must be refused.
  large.append('file', new Blob([new Uint8Array(10 * 1024 * 1024 + 1)]), 'large.pdf');
  await expectRefusal(books.post(path, large), 400, /Maximum size is 10MB/);
  const download = await books.get(`${path}/${document.id}`);
  assert.equal(download.body, '<b>hi</b>');
  // The name must come percent-encoded as UTF-8: ö is %C3%B6 and ß is %C3%9F. As an attachment,
  // the HTML is saved by the browser instead of being shown as a page.
  assert.match(download.headers.get('Content-Disposition')!, /^attachment; .*filename\*=UTF-8''Gr%C3%B6%C3%9Fe/);
  // Dora is in the same company, so this refusal shows that the paper is looked up by its employee
  // too, not by its own id alone.
  const other = await hire({ first_name: 'Dora', last_name: 'Fell' });
  await expectRefusal(books.get(`/api/employees/${other}/documents/${document.id}`), 404, 'Document not found');
  await expectRefusal(stranger.get(`${path}/${document.id}`), 404, 'Employee not found');
  await expectRefusal(stranger.post(path, form()), 404, 'Employee not found');
  assert.equal((await books.delete(`${path}/${document.id}`)).status, 200);
  await expectRefusal(books.delete(`${path}/${document.id}`), 404, 'Document not found');
  // The answer is not looked at, because archiving a record that is not found raises no error.
  // What counts is that Anna is still active.
  await stranger.delete(record);
  assert.equal((await books.get(record)).body.employee.is_active, true);
});
