/*
 * Runs the time clock from end to end against one test server, mostly through its HTTP routes and
 * with direct queries where a state can't be reached quickly. Kiosks, personal links and logins
 * punch in and out; managers then approve, correct and reject, and payroll files are drawn from
 * the result. The tests share one company with its settings and its first kiosk, so their order
 * matters: the first one removes that kiosk, and later ones leave changed rules behind. Employees
 * are hired per test, which keeps their punches and weeks apart. Several tests send requests at
 * the same moment to show that locks and unique rows hold.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { callFrom, hire, photo, position } from '../../../../tools/testing/time-clock.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { networkAddresses } from '../../../frame/server/secure/own-address.ts';
import { closePunch } from './punches.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
/**
 * A second company of the same owner, used to show that a kiosk doesn't reach across companies.
 */
const stranger = await owner.createCompany();

const pair = async (company = books) =>
  (await company.post('/api/time-clock/kiosk/pair', { device_name: ' Front door ' })).body;
/**
 * A client that knows nothing but its device token, as a kiosk on the wall would.
 */
const at = (token: string) => ({
  get: (path: string) => callFrom(server.url, { 'X-Kiosk-Device-Token': token }, 'GET', path),
  post: (path: string, body: object) => callFrom(server.url, { 'X-Kiosk-Device-Token': token }, 'POST', path, body),
});
/**
 * Usable in the first test only, which deletes this device at its end. Others have to pair their
 * own.
 */
const { device, device_token } = await pair();
const kiosk = at(device_token);
const verify = (employee_id: number, pin: string, where = kiosk) =>
  where.post('/api/time-clock/verify-pin', { employee_id, pin });

/** A closed punch of that many hours, as if it had been made then. */
async function worked(employeeId: number, from: string, hours: number): Promise<number> {
  // Written straight into the table, since a punch over HTTP would start now. The time has no zone
  // and is read as local time. No status is given, and the tests rely on such a punch waiting for
  // approval.
  const start = new Date(from);
  const { rows } = await query<{ id: number }>(
    `INSERT INTO time_clock_punches (company_id, employee_id, punch_in_at, punch_out_at, duration_minutes, punch_in_source)
     VALUES ($1, $2, $3, $4, $5, 'kiosk') RETURNING id`,
    [books.companyId, employeeId, start, new Date(start.getTime() + hours * 3_600_000), hours * 60],
  );
  return rows[0]!.id;
}
/**
 * One triple of hours, regular and overtime per booked entry, or an empty list when the punch has
 * none. The casts make them numbers that deepEqual can compare.
 */
const splitOf = async (punchId: number) => {
  const { rows } = await query(
    'SELECT hours::float, regular_hours::float, overtime_hours::float FROM time_entries WHERE punch_id = $1',
    [punchId],
  );
  return rows.map((row: any) => [row.hours, row.regular_hours, row.overtime_hours]);
};

test('a kiosk takes a punch from whoever knows their PIN, and from nobody else', async () => {
  const anna = await hire(books, 'Anna');
  // Leading zeros have to survive from the request to the comparison, which they do only as text.
  await books.post(`/api/employees/${anna}/time-clock-pin`, { pin: '0042' });
  const { employees } = (await kiosk.get('/api/time-clock/kiosk/employees')).body;
  assert.deepEqual([employees[0].first_name, employees[0].has_pin, employees[0].is_clocked_in], ['Anna', true, false]);
  const { pin_token, settings } = (await verify(anna, '0042')).body;
  assert.equal(settings.require_photo, true);
  const punchIn = (body: object, where = kiosk) => where.post('/api/time-clock/punch-in', { pin_token, ...body });
  // Each of these two lacks exactly one thing, so the refusal shows which rule applied.
  await expectRefusal(punchIn({ ...position }), 400, 'Photo required at clock-in');
  await expectRefusal(punchIn({ photo }), 400, 'Location required at clock-in');
  // Only the label of the data URL changes, the bytes stay the same. This is refused by the
  // pattern and not by the look at the bytes.
  const png = photo.replace('jpeg', 'png');
  await expectRefusal(punchIn({ photo: png, ...position }), 400, 'Invalid or oversized photo (max 2MB)');
  // The PIN token was issued at the first kiosk and is bound to it, so a second kiosk of the same
  // company can't use it.
  const other = at((await pair()).device_token);
  await expectRefusal(punchIn({ photo, ...position }, other), 401, 'Please enter your PIN again.');
  // All four may pass the first look for an open punch before any of them has inserted. The unique
  // index lets one through.
  const answers = await Promise.all([1, 2, 3, 4].map(() => punchIn({ photo, ...position })));
  assert.deepEqual(answers.map(({ status }) => status).sort(), [200, 409, 409, 409]);
  const { punch } = answers.find(({ status }) => status === 200)!.body;
  // The losers must name the winner's punch, also when they lost only at the insert and had to
  // look again.
  for (const { status, body } of answers) if (status === 409) assert.equal(body.punch_id, punch.id);

  // Fetched without the helper, because the answer is a picture and its raw bytes are counted.
  const picture = await fetch(`${server.url}/api/time-clock/punches/${punch.id}/photo`, {
    headers: { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) },
  });
  assert.deepEqual([picture.headers.get('content-type'), (await picture.bytes()).length], ['image/jpeg', 6]);
  // Both find the punch open at first; the second has to wait for the employee and then gets the
  // 409.
  const outs = await Promise.all([1, 2].map(() => kiosk.post('/api/time-clock/punch-out', { pin_token })));
  assert.deepEqual(outs.map(({ status }) => status).sort(), [200, 409]);

  const [listed] = (await books.get('/api/time-clock/punches')).body.punches;
  // The latitude of 0 must arrive as 0 and not as null, which a test by truth in the code would
  // break.
  assert.deepEqual([listed.punch_in_latitude, listed.has_photo, listed.approval_status], [0, true, 'pending']);
  await books.delete(`/api/time-clock/devices/${device.id}`);
  await expectRefusal(verify(anna, '0042'), 401, 'Invalid kiosk device token');
});

test('wrong PINs lock the PIN, also when they come all at once', async () => {
  const carl = await hire(books, 'Carl');
  // A kiosk of its own, since the shared one was removed by the test before.
  const door = at((await pair()).device_token);
  const { pin } = (await books.post(`/api/employees/${carl}/time-clock-pin`, {})).body;
  // No punch exists yet; the PIN alone is enough to prevent deleting the employee for good.
  await expectRefusal(books.delete(`/api/employees/${carl}?permanent=true`), 400, /time records/);
  // A drawn PIN lies between 1000 and 9999, so its first digit is never 0.
  assert.match(pin, /^[1-9]\d{3}$/);
  // Eight digits can't equal a drawn PIN of four, so all twelve guesses are surely wrong.
  const guesses = await Promise.all(Array.from({ length: 12 }, () => verify(carl, '00000000', door)));
  // The limit is 5 here: five guesses are compared and refused as wrong, the other seven meet the
  // lock. Counting only after the comparison would let more of them through.
  assert.equal(guesses.filter(({ status }) => status === 401).length, 5);
  // Each of the five saw a different count, from 4 remaining down to 0. Answers of locked attempts
  // have no such field and fall out in flatMap.
  assert.deepEqual(guesses.flatMap(({ body }) => body.attempts_remaining ?? []).sort(), [0, 1, 2, 3, 4]);
  // Even the right PIN is refused while the lock lasts, and isn't compared at all.
  await expectRefusal(verify(carl, pin, door), 423, 'PIN locked. Try again later.');
  // Moves the end of the lock into the past instead of waiting for it.
  await query("UPDATE time_clock_pins SET locked_until = now() - interval '1 second' WHERE employee_id = $1", [carl]);
  assert.equal((await verify(carl, '1', door)).status, 400);
  // The count still stands at 5 after the lock has run out. This attempt makes it 6, so the
  // remaining ones are held at 0 and the PIN is locked again at once.
  assert.equal((await verify(carl, '99999999', door)).body.attempts_remaining, 0);
  await expectRefusal(verify(carl, pin, door), 423, 'PIN locked. Try again later.');
  // Setting a PIN, even the same one, clears the count and the lock.
  await books.post(`/api/employees/${carl}/time-clock-pin`, { pin });
  assert.equal((await verify(carl, pin, door)).status, 200);
  // A kiosk of another company gets the same answer as for an employee without a PIN, so it
  // doesn't learn that this one exists.
  const foreign = at((await pair(stranger)).device_token);
  await expectRefusal(verify(carl, pin, foreign), 401, 'No PIN set for this employee');
});

test('a personal link opens the clock for one employee, until it is replaced or they leave', async () => {
  const dora = await hire(books, 'Dora', { employment_type: 'contractor' });
  const link = `/api/employees/${dora}/time-clock-self-punch-link`;
  await expectRefusal(books.post(link), 400, 'Set a PIN for this employee before generating a self-punch link.');
  // Gives the employee a photo rule of their own, while nothing is said about the location.
  await books.post(`/api/employees/${dora}/time-clock-pin`, { pin: '1234', require_photo: false });
  const first = (await books.post(link)).body;
  assert.match(first.punch_url, new RegExp(`/punch/${first.self_punch_token}$`));
  // A phone can't open an address that means the server itself. Where the machine has a network
  // address, the link must use it; without one there is nothing to check.
  if (networkAddresses().length > 0) assert.doesNotMatch(first.punch_url, /localhost|127\.0/);
  // A second link replaces the first, which must then stop working.
  const second = (await books.post(link)).body.self_punch_token;
  assert.equal((await books.get(link)).body.self_punch_token, second);
  const phone = (method: string, path: string, body?: object) => callFrom(server.url, {}, method, path, body);
  const page = `/api/time-clock/self-punch/${second}`;
  const former = page.replace(second, first.self_punch_token);
  await expectRefusal(phone('GET', `${former}/info`), 401, 'Punch link not found or revoked');
  const { settings, active_punch } = (await phone('GET', `${page}/info`)).body;
  // The photo rule is the employee's own false, the location rule falls back to the company's
  // true.
  assert.deepEqual([settings.require_photo, settings.require_geo, active_punch], [false, true, null]);
  const { pin_token } = (await phone('POST', `${page}/verify-pin`, { pin: '1234' })).body;
  // The photo can be left out because of that rule. The link's token goes in the body, as the
  // guard looks for it there.
  const punch = { self_punch_token: second, pin_token, ...position };
  assert.equal((await phone('POST', '/api/time-clock/punch-in', punch)).status, 200);
  await books.delete(`/api/employees/${dora}`);
  // Link and PIN token were both accepted a moment ago; the employee's state is read again at each
  // punch and now refuses.
  await expectRefusal(phone('POST', '/api/time-clock/punch-out', punch), 403, 'Employee record disabled');
  const { rows } = await query('SELECT self_punch_token FROM time_clock_pins WHERE employee_id = $1', [dora]);
  // The column must not contain the token as plain text, although managers can read the link again
  // over the route above.
  assert.ok(!rows[0].self_punch_token.includes(second));
});

test('a viewer who works here clocks in and out by their login, and does nothing else', async () => {
  const viewer = await books.addMember('viewer');
  // A login without an employee behind it has nobody to punch for.
  await expectRefusal(viewer.post('/api/time-clock/punch-in'), 403, /not linked/);
  const emil = await hire(books, 'Emil', { user_id: viewer.userId });
  const company_id = books.companyId;
  // Neither a PIN token nor a kiosk is involved: the login alone names the employee. The company's
  // rules for photo and location still apply.
  assert.equal((await viewer.post('/api/time-clock/punch-in', { company_id, photo, ...position })).status, 200);
  const mine = (await viewer.get('/api/time-clock/my-active')).body;
  assert.deepEqual([mine.employee.id, mine.settings.require_geo, mine.punch.project_id], [emil, true, null]);
  const [active] = (await viewer.get('/api/time-clock/active')).body.active.filter(
    (each: any) => each.employee_id === emil,
  );
  // The position was sent when punching in, but somebody with this role must not see it.
  assert.equal(active.punch_in_longitude, null);
  assert.equal((await viewer.post('/api/time-clock/punch-out', { company_id })).status, 200);
  // Working here widens the role by the own clock and nothing more: writing entries and listing
  // punches stay refused.
  assert.equal((await viewer.post('/api/time-entries', { entry_date: '2026-03-02', hours: 1 })).status, 403);
  assert.equal((await viewer.get('/api/time-clock/punches')).status, 403);
});

test('approved weeks are split into regular hours and overtime, which corrections follow', async () => {
  const fred = await hire(books, 'Fred', { employee_number: '17' });
  const approve = (punch_ids: unknown[]) => books.post('/api/time-clock/punches/bulk-approve', { punch_ids });
  // 36 hours from Monday 06:00, reaching into Tuesday evening. With Thursday's 8 the week has 44
  // hours; the 9 of the next week start a new count.
  const monday = await worked(fred, '2026-03-02T06:00:00', 36);
  const thursday = await worked(fred, '2026-03-05T08:00:00', 8);
  const nextWeek = await worked(fred, '2026-03-09T08:00:00', 9);
  // One id is unknown and one appears twice. Neither keeps the others from being approved, and the
  // double one counts once.
  const { approved, errors } = (await approve([monday, thursday, nextWeek, 999_999, monday])).body;
  assert.deepEqual([approved, errors.map((each: any) => each.punch_id)], [3, [999_999]]);
  // 36 hours are used up by Monday's punch, so 4 of these 8 still fit under 40 and 4 are overtime.
  assert.deepEqual(await splitOf(thursday), [[8, 4, 4]]);
  assert.deepEqual(await splitOf(nextWeek), [[9, 9, 0]]);
  await expectRefusal(books.post(`/api/time-clock/punches/${monday}/approve`), 409, 'This punch was reviewed already');

  const correct = (id: number, body: object) => books.patch(`/api/time-clock/punches/${id}`, body);
  // An end equal to the start is refused too, not only one before it.
  await expectRefusal(
    correct(monday, { punch_out_at: new Date('2026-03-02T06:00:00').toISOString() }),
    400,
    'Clock-out must be after clock-in',
  );
  // A mistyped year gives a punch of a whole year, which the limit of a week catches.
  await expectRefusal(correct(monday, { punch_out_at: new Date('2027-03-02T12:00:00') }), 400, /a week at most/);
  // The new start would lie inside Monday's punch, which runs until Tuesday evening.
  await expectRefusal(
    correct(thursday, { punch_in_at: new Date('2026-03-02T07:00:00') }),
    409,
    /overlap another punch/,
  );
  // From 06:00 to 12:20 on the next day are 30 hours and 20 minutes: 30 × 60 + 20 = 1820.
  assert.equal(
    (await correct(monday, { punch_out_at: new Date('2026-03-03T12:20:00') })).body.punch.duration_minutes,
    1820,
  );
  assert.deepEqual(await splitOf(monday), [[30.3333, 30.3333, 0]]);
  // The correction of Monday reaches Thursday as well: 30.3333 + 8 stay below 40, so its 4 hours
  // of overtime turn regular.
  assert.deepEqual(await splitOf(thursday), [[8, 8, 0]]);

  const entry = (await books.get('/api/time-entries?start_date=2026-03-05&end_date=2026-03-05')).body.timeEntries[0];
  assert.deepEqual([entry.user_name, entry.billable], ['Fred Berg', false]);
  // The entry belongs to its punch. It goes away by rejecting the punch, not by deleting the
  // entry.
  await expectRefusal(books.delete(`/api/time-entries/${entry.id}`), 409, /time clock/);

  // With mark_exported, drawing the file closes these punches for later changes, on which the rest
  // of this test depends.
  const period = 'start_date=2026-03-02&end_date=2026-03-08&mark_exported=true';
  const accountant = await books.addMember('accountant');
  const file = await accountant.get(`/api/time-clock/export-csv?${period}&format=gusto`);
  // 30.3333 + 8 rounded to two decimals. Next week's punch lies outside the period and is missing
  // here.
  assert.equal(file.body, 'last_name,first_name,regular_hours,overtime_hours\r\nBerg,Fred,38.33,0.00\r\n');
  // What was exported once isn't handed out again, so a second run finds nothing.
  await expectRefusal(accountant.get(`/api/time-clock/export-csv?${period}`), 409, /no approved hours/);
  const [kept] = (await accountant.get('/api/time-clock/payroll-files')).body.files;
  // The file is kept as it was, so a lost download can be repeated without paying anybody twice.
  assert.equal((await accountant.get(`/api/time-clock/payroll-files/${kept.id}`)).body, file.body);
  // Not even a note can be added after the export.
  await expectRefusal(correct(monday, { manager_note: 'x' }), 409, 'Cannot edit: already exported to payroll');
  await expectRefusal(books.post(`/api/time-clock/punches/${monday}/reject`), 409, /exported to payroll/);

  // What comes after the export takes the overtime that the week has by then.
  const sunday = await worked(fred, '2026-03-08T08:00:00', 3);
  await approve([sunday]);
  // 38.3333 hours are taken already, so 1.6667 remain up to 40 and the other 1.3333 are overtime.
  assert.deepEqual(await splitOf(sunday), [[3, 1.6667, 1.3333]]);
  // Payroll has only the other punches of this week; this one came later and can still be
  // rejected, which removes its entry.
  await books.post(`/api/time-clock/punches/${sunday}/reject`, { reason: 'Was not here' });
  assert.deepEqual(await splitOf(sunday), []);
});

test('overtime is what was worked last, and follows new rules until payroll has the week', async () => {
  const olaf = await hire(books, 'Olaf', { employee_number: '18' });
  // Four days of 11 hours make 44, so the last day should carry the 4 hours of overtime.
  const week = (monday: string) =>
    Promise.all([0, 1, 2, 3].map((day) => worked(olaf, `${addDays(monday, day)}T08:00:00`, 11)));
  // The first week will be exported, the second stays open, so both can be compared after each
  // change of the rules.
  const [paid, open] = [await week('2026-06-01'), await week('2026-06-08')];
  // The page lists the newest first.
  await books.post('/api/time-clock/punches/bulk-approve', { punch_ids: [...paid, ...open].toReversed() });
  const regularOf = async (ids: number[]) => (await Promise.all(ids.map(splitOf))).map(([split]) => split![1]);
  // 11 + 11 + 11 are 33, which leaves 7 regular hours on the fourth day. Although the punches were
  // approved newest first, the overtime still falls on the last one worked.
  const upTo40 = [11, 11, 11, 7];
  assert.deepEqual([await regularOf(paid), await regularOf(open)], [upTo40, upTo40]);
  await books.get('/api/time-clock/export-csv?start_date=2026-06-01&end_date=2026-06-07&mark_exported=true');

  const change = (body: object) => books.put('/api/time-clock/settings', body);
  await change({ ot_threshold_weekly_hours: 30 });
  // With 30 hours, the third day has 8 left and the fourth none. The exported week keeps the split
  // by which it was paid.
  assert.deepEqual([await regularOf(paid), await regularOf(open)], [upTo40, [11, 11, 8, 0]]);
  // From Wednesday to Tuesday: the first two days belong to the week of which payroll has a part.
  await change({ workweek_starts_on: 3 });
  // Monday and Tuesday share their new week with days that were exported, so they stay as they
  // are. Wednesday and Thursday start a new one with 22 hours, below the limit of 30.
  assert.deepEqual(await regularOf(open), [11, 11, 11, 11]);
  // Both rules change in one request and one new split. The tests below count on 40 hours and
  // weeks from Monday again.
  await change({ ot_threshold_weekly_hours: 40, workweek_starts_on: 1 });
  assert.deepEqual(await regularOf(open), upTo40);
});

test('managers who approve the same week at once leave its overtime right', async () => {
  const people = await Promise.all(['Ines', 'Jan', 'Kim', 'Lea', 'Max', 'Nora'].map((name) => hire(books, name)));
  // Two shifts of 22 hours per person make 44 in the week, so neither has overtime alone, but both
  // together do.
  const shifts = await Promise.all(
    people.flatMap((id) => [worked(id, '2026-05-11T08:00:00', 22), worked(id, '2026-05-13T08:00:00', 22)]),
  );
  // Each approval is a request of its own, and all run at once. If two for the same person didn't
  // wait for each other, each could miss the other's 22 hours and book them all as regular.
  await Promise.all(shifts.map((id) => books.post(`/api/time-clock/punches/${id}/approve`)));
  // Summed per person, because it doesn't matter here which of the two shifts carries the
  // overtime.
  const { rows } = await query(
    `SELECT sum(regular_hours)::float AS regular, sum(overtime_hours)::float AS overtime
     FROM time_entries WHERE employee_id = ANY ($1) GROUP BY employee_id`,
    [people],
  );
  assert.deepEqual(
    rows,
    people.map(() => ({ regular: 40, overtime: 4 })),
  );
});

test('ADP gets the numbers of employees, and whoever has none is named', async () => {
  const gina = await hire(books, 'Gina');
  const punch = await worked(gina, '2026-04-06T08:00:00', 7.5);
  await books.post(`/api/time-clock/punches/${punch}/approve`);
  const path = '/api/time-clock/export-csv?start_date=2026-04-06&end_date=2026-04-12&format=adp&company_code=ABC';
  // The refusal has to name the person, so that whoever draws the file knows which number is
  // missing.
  await expectRefusal(books.get(path), 400, /Gina Berg/);
  // The leading zeros must reach the file, so the number is handled as text all the way.
  await books.put(`/api/employees/${gina}`, { employee_number: '000123' });
  // The batch is the last day of the period, 2026-04-12, written as 260412.
  const file = 'Co Code,Batch ID,File #,Reg Hours,O/T Hours\r\nABC,260412,000123,7.50,0.00\r\n';
  assert.equal((await books.get(path)).body, file);
});

test('short shifts are approved at once where the company wants that', async () => {
  // An unknown name is ignored, and a body with nothing else changes nothing, which is refused.
  await expectRefusal(books.put('/api/time-clock/settings', { color: 'red' }), 400, 'No fields to update');
  // Null is a value of its own here: it clears the setting, where leaving the name out would keep
  // it.
  const rules = { auto_approve_under_minutes: 30, require_photo: false, require_geo: null, pin_lockout_attempts: null };
  assert.equal((await books.put('/api/time-clock/settings', rules)).body.settings.require_geo, null);
  const member = await books.addMember('manager');
  const hugo = await hire(books, 'Hugo', { user_id: member.userId });
  const context = { company_id: books.companyId, employee_id: hugo, source: 'app', device_id: null } as const;
  // The limit is 30 minutes: 29 are below it, 30 are not, and 0 are left for a manager to look at
  // although they are below too. Only the approved punch gets a time entry.
  for (const [minutes, status, entries] of [
    [0, 'pending', 0],
    [29, 'auto_approved', 1],
    [30, 'pending', 0],
  ] as const) {
    const { punch } = (await member.post('/api/time-clock/punch-in', position)).body;
    // The end is calculated from the stored start, and closePunch is called with it directly. That
    // way the shift has an exact length and nobody has to wait for it.
    const end = new Date(Date.parse(punch.punch_in_at) + minutes * 60_000);
    // Each round closes its punch, as the next clock-in would otherwise be refused.
    const closed = await transaction((client) => closePunch(client, context, end, { ...position, notes: null }));
    assert.deepEqual([closed?.duration_minutes, closed?.approval_status], [minutes, status]);
    assert.equal((await splitOf(punch.id)).length, entries);
  }
});
