// A shop's week: people clock in at the tablet and on their phones, a manager reviews the hours, payroll and a customer get
// theirs.
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { hire } from '../../../tools/testing/time-clock.ts';
import { query } from '../../frame/server/database.ts';

/**
 * Runs a whole shop week through real browser pages against one test server and one company. The
 * tests share that state and build on each other in the order they stand: punches, settings and
 * devices left by one are what the next one finds. Most steps act on the page as a person would,
 * while books sets things up or reads the outcome through the API and query goes to the database
 * directly. Moving or skipping a test can therefore break a later one.
 */
const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const anna = await hire(books, 'Anna', { employee_number: '7' });
const ben = await hire(books, 'Ben', { employment_type: 'contractor' });
// She gets no PIN, unlike the two before her, and the kiosk test expects her button to be
// disabled.
await hire(books, 'Maximiliane-Theodora');
await books.post(`/api/employees/${anna}/time-clock-pin`, { pin: '004217' });
// This personal rule is met again twice: his phone asks for no photo, and the dialog that resets
// his PIN still shows 'false'.
await books.post(`/api/employees/${ben}/time-clock-pin`, { pin: '1234', require_photo: false });
// The invoice test relies on this rate: 2.5 hours at 80 make the 200 it expects.
await books.post('/api/projects', { name: 'Harbour Hotel kitchen', code: 'HH-1', hourly_rate: 80 });

/** A closed punch of that many hours, as if it had been made on that day of this week, counted from Monday. */
async function worked(employeeId: number, day: number, hours: number): Promise<void> {
  const start = new Date();
  // getDay counts from Sunday as 0, so adding 6 modulo 7 gives the days since Monday: Wednesday is
  // 3, and 9 % 7 = 2; Sunday is 0 and gives 6. Going back that far lands on Monday, and day is
  // added from there. setDate carries over the ends of months by itself.
  start.setDate(start.getDate() - ((start.getDay() + 6) % 7) + day);
  // The half minute is there in the stored time, but not in the edit form, which shows 08:00.
  start.setHours(8, 0, 30, 0);
  // Written past the API, so the duration has to be supplied to match the two times: 10 hours are
  // 36,000,000 milliseconds and 600 minutes.
  await query(
    `INSERT INTO time_clock_punches (company_id, employee_id, punch_in_at, punch_out_at, duration_minutes, punch_in_source)
     VALUES ($1, $2, $3, $4, $5, 'kiosk')`,
    [books.companyId, employeeId, start, new Date(start.getTime() + hours * 3_600_000), hours * 60],
  );
}

/** What kiosks and phones say goes by itself after seconds, so the test looks out for it before it acts. */
const seeing = (page: Page, sentence: string, act: () => Promise<void>) =>
  Promise.all([page.getByText(sentence).waitFor(), act()]);

// Covers the kiosk from pairing to losing its pairing again, with a wrong token, a wrong PIN and a
// lost answer on the way. The punch it leaves for Anna is counted again when her week is approved.
test('at the kiosk people clock in with a photo and out with a note', async () => {
  const { page, screenshot } = await openBrowser({ width: 1024, height: 768, hasCamera: true });
  // Because of this rule, Clock In stays disabled below until a project is chosen. The next test
  // has to switch it off again.
  await books.put('/api/time-clock/settings', { require_project: true });
  const { device, device_token: token } = (await books.post('/api/time-clock/kiosk/pair', { device_name: 'Door' }))
    .body;
  await page.goto('/kiosk');
  const pair = () => page.getByRole('button', { name: 'Pair Kiosk' }).click();
  await seeing(page, 'Paste the device token first', pair);
  // Has the form of a real token, 64 hexadecimal digits, so it is refused for being unknown and
  // not for its shape.
  await page.getByLabel('Device token').fill('f'.repeat(64));
  await seeing(page, 'Invalid kiosk device token', pair);
  await screenshot('kiosk-pair');
  await page.getByLabel('Device token').fill(token);
  await page.keyboard.press('Enter');
  await page.getByText('3 employees · 0 clocked in').waitFor();
  assert.equal(await page.getByRole('button', { name: 'Maximiliane' }).isDisabled(), true);
  await screenshot('kiosk-employees');

  await page.getByRole('button', { name: 'Anna Berg' }).click();
  // The name must match exactly, as Playwright otherwise also accepts buttons whose name merely
  // contains the digit.
  for (const digit of '9999') await page.getByRole('button', { name: digit, exact: true }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByText('Incorrect PIN').waitFor();
  await page.keyboard.type('004217');
  // Six is the length of 004217 alone, so this also shows that the four digits of the refused PIN
  // are gone and that the leading zeros count.
  assert.equal(await page.locator('#pinDisplay .filled').count(), 6);
  await screenshot('kiosk-pin');
  await page.keyboard.press('Enter');
  await page.getByText('Clocking In — Anna').waitFor();
  await page.getByText('Captured', { exact: true }).waitFor();
  const clockIn = page.getByRole('button', { name: 'Clock In' });
  // The photo is captured by now; what still holds the button back is the missing project.
  assert.equal(await clockIn.isDisabled(), true);
  await page.getByLabel('Project').selectOption('[HH-1] Harbour Hotel kitchen');
  await screenshot('kiosk-capture');
  // The punch arrives, its answer doesn't: who wanted to clock in is told so.
  await page.route('**/punch-in', async (route) => {
    // Carries out the request for real, so the server has the punch before abort gives the page a
    // network error. The route stays in place, and a repeated request from this page would lose
    // its answer too.
    await route.fetch();
    await route.abort();
  });
  await seeing(page, 'Clocked in — Anna', () => clockIn.click());
  await screenshot('kiosk-confirm');
  // The list has to agree with the server: the punch counts although its answer never arrived.
  await page.getByText('3 employees · 1 clocked in').waitFor();

  await page.getByRole('button', { name: 'Anna Berg' }).click();
  await page.keyboard.type('004217');
  await page.keyboard.press('Enter');
  await page.getByLabel('Notes').fill('Opened the shop');
  await page.getByText(/^00:\d\d:\d\d$/).waitFor();
  await screenshot('kiosk-punchout');
  await seeing(page, 'Clocked out — Anna', () => page.getByRole('button', { name: 'Clock Out' }).click());
  // One record holds both halves: photo, position and project from clocking in, the note from
  // clocking out.
  const [punch] = (await books.get('/api/time-clock/punches')).body.punches;
  assert.deepEqual(
    [punch.first_name, punch.has_photo, punch.punch_in_latitude, punch.project_code, punch.punch_out_notes],
    ['Anna', true, 40.75, 'HH-1', 'Opened the shop'],
  );

  // The device is removed behind the kiosk's back. Going to the employee list must then end at the
  // pairing screen, with nothing left in localStorage.
  await books.delete(`/api/time-clock/devices/${device.id}`);
  await page.evaluate(() => (window as any).kiosk.toEmployees());
  await page.getByRole('heading', { name: 'Pair this device' }).waitFor();
  assert.equal(await page.evaluate(() => localStorage.length), 0);
});

// Needs no sign-in: the token in the address says who it is, and the PIN confirms it. Ben's punch
// is closed again at the end.
test('a contractor clocks in on a phone, by a link of their own', async () => {
  const { page, screenshot } = await openBrowser({ width: 390, height: 780, hasCamera: true });
  await page.emulateMedia({ colorScheme: 'dark' });
  // Takes back the project rule of the kiosk test, as no project is chosen here, and asks for
  // notes, which the first attempt to clock out runs into.
  await books.put('/api/time-clock/settings', { require_project: false, require_notes_on_clockout: true });
  const link = (await books.post(`/api/employees/${ben}/time-clock-self-punch-link`, {})).body;
  await page.goto(`/punch/${link.self_punch_token}`);
  await page.getByText('Off the clock').waitFor();
  await screenshot('punch-home');
  await page.getByRole('button', { name: 'Clock In' }).click();
  await page.keyboard.type('1234');
  await page.getByRole('button', { name: 'Continue' }).click();
  // His own rule holds, not the company's.
  await page.getByText('Not required').waitFor();
  await page.getByText(/Captured \(±\d+m\)/).waitFor();
  await screenshot('punch-capture');
  await seeing(page, 'Have a great shift!', () => page.getByRole('button', { name: 'Clock In' }).click());
  await page.getByText('On the clock').waitFor();
  await screenshot('punch-clocked-in');
  await page.getByRole('button', { name: 'Clock Out' }).click();
  await page.keyboard.type('1234');
  await page.keyboard.press('Enter');
  const clockOut = () => page.getByRole('button', { name: 'Clock Out' }).click();
  // The notes are still empty, so this click must be refused; the same button works once they are
  // filled in.
  await seeing(page, 'Notes required at clock-out', clockOut);
  await page.getByLabel('Notes').fill('Shelves');
  await seeing(page, 'Thanks for your work today.', clockOut);
  await books.delete(`/api/employees/${ben}/time-clock-self-punch-link`);
  // The open page still holds the revoked link, and only going home again shows that it has
  // stopped working.
  await page.evaluate(() => (window as any).sp.toHome());
  await page.getByText('Punch link not found or revoked').waitFor();
});

// Sets up through the settings pages what the earlier tests did through the API. The overtime
// threshold it leaves behind decides the payroll figures of the next test.
test('a manager pairs a tablet, hands out PINs and links, and sets the rules', async () => {
  const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });
  await signIn(books, '/?view=settings');
  await page.getByRole('button', { name: 'Time Clock', exact: true }).click();
  await page.getByLabel('Overtime begins after').fill('0');
  await page.getByLabel('Notes at clock-out').uncheck();
  await screenshot('clock-rules');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Time clock settings saved');
  const { settings } = (await books.get('/api/time-clock/settings')).body;
  // The 0 typed above does not stay: 40 comes back as the threshold. Number accepts it whether the
  // API sends a number or a string.
  assert.deepEqual([Number(settings.ot_threshold_weekly_hours), settings.require_notes_on_clockout], [40, false]);

  await page.getByRole('tab', { name: 'Kiosks' }).click();
  await page.getByRole('button', { name: 'Pair New Device' }).click();
  await page.getByLabel('Device name *').fill('Front desk');
  await page.getByRole('button', { name: 'Generate Token' }).click();
  const token = await page.locator('#tcsPairResult .punch-url').textContent();
  assert.match(token!, /^[0-9a-f]{64}$/);
  await screenshot('clock-paired');
  // The token was shown in the dialog, and the new device must appear in the table once that is
  // closed.
  await page.locator('#pairKioskModal [data-close]').click();
  await page.getByRole('cell', { name: 'Front desk' }).waitFor();
  // What the QR code opens on the tablet.
  const tablet = await openBrowser();
  await tablet.page.goto(`/kiosk#token=${token}&name=Front+desk`);
  await tablet.page.getByText('employees ·').waitFor();
  assert.equal(await tablet.page.locator('#deviceName').textContent(), 'Front desk');
  // The token came in the part after the hash, which browsers don't send to the server. It must be
  // gone from the address afterwards, so a copied address no longer carries it.
  assert.equal(new URL(tablet.page.url()).hash, '');

  await page.getByRole('tab', { name: 'PINs and links' }).click();
  await page.getByRole('button', { name: 'Reset PIN: Ben Berg' }).click();
  // What was agreed with him stays.
  assert.equal(await page.getByLabel('Photo at clock-in').last().inputValue(), 'false');
  await page.getByRole('button', { name: 'Set PIN', exact: true }).click();
  // No PIN was typed, so the four digits shown are generated ones.
  assert.match((await page.locator('.tcs-pin-shown').textContent())!, /^\d{4}$/);
  await screenshot('clock-pin');
  await page.locator('#clockPinModal [data-close]').click();
  await page.getByRole('button', { name: 'Punch Link: Ben Berg' }).click();
  await page.getByRole('button', { name: 'Generate Punch Link' }).click();
  await page.getByRole('button', { name: 'Show QR Code' }).click();
  await page.getByAltText('QR code').waitFor();
  await screenshot('clock-link');
});

// Takes Anna's week from raw punches to a payroll file. Her hours are chosen so that one shift is
// too long at first and the corrected week passes the overtime threshold by a round figure.
test('the week is corrected, approved and handed to payroll', async () => {
  // However long the kiosk's test took, its punch adds no minute.
  await query('UPDATE time_clock_punches SET punch_out_at = punch_in_at, duration_minutes = 0');
  // Four days of 10 hours make 40. The fifth punch has 20 and is cut to 4 further down, so the
  // week ends at 44.
  for (const day of [0, 1, 2, 3]) await worked(anna, day, 10);
  await worked(anna, 4, 20);
  const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });
  await signIn(books, '/?view=time-tracking');
  await page.getByRole('tab', { name: 'Time clock' }).click();
  const week = page.getByRole('region', { name: 'Anna Berg' });
  await week.getByText('Forgot to clock out?').waitFor();
  // A blob address shows that the picture itself was loaded by the page, not just its frame drawn.
  await page.locator('.tca-photo-thumb[src^="blob:"]').first().waitFor();
  await screenshot('approvals');
  await page.setViewportSize({ width: 390, height: 780 });
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await page.locator('.tca-photo-thumb').first().scrollIntoViewIfNeeded();
  await screenshot('approvals-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await week.getByRole('button', { name: /^Approve all/ }).click();
  // The one is the punch of 20 hours. Cancelling here leaves the whole week unapproved, so it can
  // still be edited.
  await page.getByText('Longer than the longest shift: 1').waitFor();
  await page.getByRole('button', { name: 'Cancel', exact: true }).click();
  const forgotten = week.getByRole('row').filter({ hasText: 'Forgot' });
  await forgotten.getByRole('button', { name: 'Edit' }).click();
  const begin = await page.locator('#tcaEditIn').inputValue();
  // Keeps the date and changes only the hour. The replacement finds T08:00 only if browser and
  // test process share a time zone. The untouched start keeps its 30 seconds, so the shift is half
  // a minute short of four hours, yet payroll must show 4.00.
  await page.locator('#tcaEditOut').fill(begin.replace('T08:00', 'T12:00'));
  await page.getByLabel('Manager Note').fill('Went home at noon');
  await screenshot('punch-edit');
  await page.getByRole('button', { name: 'Save' }).click();
  await notice('Punch updated');
  await week.getByRole('button', { name: /^Approve all/ }).click();
  await page.getByRole('button', { name: 'Approve', exact: true }).click();
  // Five punches inserted above and the one Anna made at the kiosk, which now has no minutes.
  await notice('Approved 6 of 6');
  await page.getByRole('button', { name: 'Export to payroll' }).click();
  await screenshot('payroll-export');
  // The wait begins before the click, as a quick download could otherwise be over before anybody
  // listens.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'Download CSV' }).click(),
  ]);
  const file = await readFile(await download.path(), 'utf8');
  // 44 hours split at the threshold of 40. Ben has no line: his week was not approved here and his
  // punch was set to no minutes.
  assert.deepEqual(file.trim().split('\r\n'), [
    'last_name,first_name,regular_hours,overtime_hours',
    'Berg,Anna,40.00,4.00',
  ]);
  await notice('Export complete');
  // Waits until no Edit button is left in the week, since exported punches can't be changed from
  // here any more.
  await week.getByRole('button', { name: 'Edit' }).first().waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Export to payroll' }).click();
  await page.locator('#tcaExpLast button').first().waitFor();

  // The installation of a client tells an accountant of no punches.
  await page.evaluate(() => Object.assign(window, { remoteClientMode: true }));
  // Draws the approvals again in the same page, so that the flag just set takes effect.
  await page.evaluate(() => (window as any).showTimeTrackingView('approvals'));
  await page.getByText('The company itself reviews its punches').waitFor();
});

// Follows hours from the form to a draft invoice, with a timer and an old entry alongside to show
// that only the ticked row is billed.
test('hours worked for a customer reach their invoice', async () => {
  const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });
  await books.post('/api/customers', { customerName: 'Harbour Hotel & Sons International Catering' });
  await signIn(books, '/?view=time-tracking');
  // The signed-in user has no employee record yet; the last test hires one for the same user.
  await page.getByText('Time Clock not set up').waitFor();
  await page.getByRole('button', { name: 'New entry' }).first().click();
  // The clock in the header, which loads by itself, has fields of the same names.
  const entry = page.locator('#timeEntryModal:not([aria-busy])');
  await entry.getByRole('combobox', { name: 'Customer' }).fill('Harbour');
  await page.locator('.cs-list-item', { hasText: 'Harbour Hotel & Sons' }).waitFor();
  await page.keyboard.press('Enter');
  await entry.getByLabel('Project', { exact: true }).selectOption('Harbour Hotel kitchen (HH-1)');
  await page.getByLabel('Hours', { exact: true }).fill('2.5');
  await page.getByLabel('Description').fill('Menus for the summer');
  // Nobody typed a rate: choosing the project brought its 80, and 2.5 × 80 is 200.
  assert.equal(await page.locator('#timeEntryTotalDisplay').textContent(), '$200.00');
  await screenshot('time-entry');
  await page.locator('#timeEntryModal').getByRole('button', { name: 'Save' }).click();
  await notice('Time entry saved');
  await page.getByRole('button', { name: 'New entry' }).first().click();
  // The form is filled after it opens, so typing waits until it is no longer busy; otherwise the
  // filling could overwrite the text.
  await page.locator('#timeEntryModal:not([aria-busy])').waitFor();
  await page.getByLabel('Description').fill('On the phone');
  await page.locator('#timeEntryRate').fill('95');
  await page.getByRole('button', { name: 'Start timer' }).click();
  await page.locator('#activeTimerWidget').getByText('On the phone').waitFor();
  await screenshot('time-tracking');
  await page.setViewportSize({ width: 390, height: 780 });
  await screenshot('time-tracking-phone');
  await page.setViewportSize({ width: 1280, height: 900 });
  await page.getByRole('tab', { name: 'Timesheet' }).click();
  await page.getByRole('cell', { name: 'Total' }).waitFor();
  await screenshot('timesheet');
  // Years old on purpose: the unbilled list below must show it without any change of period.
  await books.post('/api/time-entries', { entry_date: '2020-02-29', hours: 1, description: 'Forgotten for years' });
  await page.locator('#activeTimerWidget').getByRole('button', { name: 'Stop', exact: true }).click();
  // Stopping offers the rate that the timer was started with.
  assert.equal(await page.locator('#__promptUserModal input').inputValue(), '95');
  await page.locator('#__promptUserModal').getByRole('button', { name: 'Stop' }).click();
  await notice('Timer stopped successfully');
  await page.getByRole('tab', { name: 'Unbilled' }).click();
  await page.getByRole('row').filter({ hasText: 'Forgotten for years' }).waitFor();
  await page.getByRole('row').filter({ hasText: 'Menus for the summer' }).getByRole('checkbox').check();
  await screenshot('unbilled');
  await page.getByRole('button', { name: 'Create invoice' }).click();
  await notice('created from 1 time entry');
  await page.locator('#newInvoiceModal').waitFor();
  await screenshot('time-invoice');
  // The cast to float matters, as the driver returns numeric columns as strings. Subtracting two
  // dates in PostgreSQL gives whole days.
  const { rows } = await query(
    'SELECT total_amount::float, status, due_date - invoice_date AS days FROM invoices WHERE company_id = $1',
    [books.companyId],
  );
  // Comparing all rows also proves that the company has exactly one invoice.
  assert.deepEqual(rows, [{ total_amount: 200, status: 'draft', days: 30 }]);
});

test('who is signed in clocks in without a PIN, and their record has the time clock too', async () => {
  const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280, hasCamera: true });
  const { userId } = books;
  // Linking the record to the signed-in user is what makes the header's clock ready, where it was
  // not set up before.
  const olga = await hire(books, 'Olga', { user_id: userId });
  await signIn(books, '/?view=time-tracking');
  await page.getByText('Ready to clock in').waitFor();
  await page.getByRole('button', { name: 'Clock In' }).click();
  await page.locator('#clockInModal').getByText('Captured', { exact: true }).waitFor();
  await screenshot('clock-in-dialog');
  await page.locator('#tcmInSubmit').click();
  await notice('Clocked in!');
  await page.getByRole('button', { name: 'Clock Out' }).click();
  await page.locator('#tcmOutSubmit').click();
  await notice('Clocked out!');
  await page.getByText('Ready to clock in').waitFor();

  // Replaces the page's content with a bare panel and draws the employee tab in it. The id is
  // handed over as an argument, because the function runs in the browser and can't see this scope.
  await page.evaluate((id) => {
    document.querySelector('#timeTracking .content-body')!.innerHTML = '<div id="empTimeClockPanel"></div>';
    return (window as any).EmpTimeClockTab.render(id);
  }, olga);
  await page.getByText('Set a PIN first').waitFor();
  await page.getByRole('button', { name: 'Set PIN' }).click();
  // Two digits are too few, and the dialog must stay open for the second attempt.
  await page.locator('#tcsNewPin').fill('12');
  await page.locator('#tcsPinSubmit').click();
  await page.getByText('PIN must be 4-8 digits').waitFor();
  await page.locator('#tcsNewPin').fill('2468');
  await page.locator('#tcsPinSubmit').click();
  await page.locator('#clockPinModal [data-close]').click();
  await page.getByRole('button', { name: 'Generate Punch Link' }).click();
  await page.getByRole('button', { name: 'Copy URL' }).waitFor();
  await screenshot('employee-tab');
});
